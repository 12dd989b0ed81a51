/*
 * Carries drive errors from the safety controller's log into the error entries of the axes. The
 * start picks one of two log interfaces, binds its functions and notes the newest record in
 * `manager.safety`. Each later read steps from `last_record` to `current_record`, takes text and
 * data of a record out of the shared buffer, finds drive and axis from the text, and enters a
 * number from 35000 up. The start must have come first, because reading uses the buffer, the log
 * handle and the choice of interface that it leaves behind.
 */
#include "core/safety/safety_log.h"

#include "core/runtime/manager_chain.h"
#include "core/runtime/platform_functions.h"
#include "core/state/error_entry.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/state/object_search.h"
#include "publish.h"
#include "selectors.h"
#include "system_globals.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string_view>

namespace nc_manager
{
namespace
{

constexpr const char* older_log_name = "$safety";
/// From this runtime version on, the event log holds the safety errors.
constexpr const char* oldest_event_log = "A460";
// Size of the one buffer that each read overwrites; both readers limit their lengths to it.
constexpr uint32_t buffer_size = 1024;
constexpr int32_t before_first = -1;
// Marks a failed lookup, so that `error_code` can fall back to the low byte of the code.
constexpr uint16_t not_in_table = 0xFFFF;

/// What the safety controller attaches to an error.
struct __attribute__((packed)) safety_data
{
    // The layout is packed: `axis` lies at byte 15 and `info` at byte 17, so the structure is
    // filled by copying bytes and not by pointing into the buffer.
    uint8_t reserved_0[13];
    uint8_t code_low;
    uint8_t code_high;
    uint16_t axis; ///< for texts that don't tell it
    uint32_t info;
};
static_assert(sizeof(safety_data) == 21);

// `text` points into the shared buffer and holds only until the next record is read; `data` is a
// copy.
struct safety_record
{
    std::string_view text;
    safety_data data;
};

// --- Binding

struct wanted_function
{
    const char* name;
    void* slot;
};

// Goes through the whole list even after a miss, so every function that exists is bound. Returns
// true only when none is missing.
bool find_all(std::initializer_list<wanted_function> functions)
{
    bool missing = false;
    for (const auto& [name, slot] : functions)
        if (get_p_hx_function(name, slot, when_missing::silent))
            missing = true;
    return !missing;
}

// The function for the next record is optional, so its result is not looked at: `next_record`
// tests the pointer and counts up by one without it. The other four are required.
bool bind_event_log(HxFunct& functions)
{
    get_p_hx_function("_eventLogNextRecordIdGet", &functions.eventLogNextRecordIdGet, when_missing::silent);
    return find_all({{"_eventLogIdToHandle", &functions.eventLogIdToHandle},
                     {"_eventLogCurrentRecordIdGet", &functions.eventLogCurrentRecordIdGet},
                     {"_eventLogRead", &functions.eventLogRead},
                     {"_eventLogBinaryDataRead", &functions.eventLogBinaryDataRead}});
}

bool bind_older_log(HxFunct& functions)
{
    return find_all({{"_HxLogGetInfo", &functions.HxLogGetInfo},
                     {"_HxLogRead", &functions.HxLogRead},
                     {"_HxLogWrite", &functions.HxLogWrite}});
}

/// Returns true when the log can be read.
bool open_event_log(const HxFunct& functions, safety_log_state& safety)
{
    safety.log = functions.eventLogIdToHandle(platform::safety_event_log);
    if (safety.log == 0) {
        log_error("eventLogIdToHandle(EVENTLOG_ID_SAFETY) not available");
        return false;
    }
    if (const Status status = functions.eventLogCurrentRecordIdGet(safety.log, &safety.current_record)) {
        log_error(log_text("eventLogCurrentRecordIdGet(hSafetyLog) error=%u", static_cast<unsigned>(status)));
        return false;
    }
    log_information(log_text("Custos Logger errors into axis structure = Yes (EventLogRecId=%lu)",
                             static_cast<unsigned long>(safety.current_record)));
    return true;
}

// Unlike the event log, which is bound before it is opened, this log binds its functions here. One
// call then gives both the handle and the newest index.
bool open_older_log(HxFunct& functions, safety_log_state& safety)
{
    if (!bind_older_log(functions)) {
        log_warning("Not all necessary HxLog functions available");
        return false;
    }
    if (const Status status = functions.HxLogGetInfo(older_log_name, &safety.log, &safety.current_record)) {
        log_error(log_text("HxLogInfo(\"$safety\",...) error=%u", static_cast<unsigned>(status)));
        return false;
    }
    log_information(log_text("Custos Logger errors into axis structure = Yes (HxLogIndex=%lu)",
                             static_cast<unsigned long>(safety.current_record)));
    return true;
}

// --- Reading

/// Codes of the safety controller's errors that concern drives.
constexpr bool is_drive_error(uint32_t code_high) { return code_high == 0xC4 || code_high == 0xC8; }

/// Returns whether an error number of the logs is a drive's. These numbers carry the code in their low word.
constexpr bool is_drive_error_number(uint32_t number)
{
    // For 0x0001C40A the high word is 1 and the second byte 0xC4, so it is a drive's error;
    // 0x0002C40A fails on the high word.
    return number >> 16 == 1 && is_drive_error(number >> 8 & 0xFF);
}

// Only severity 3 counts. An event id other than 0 decides alone, by its second byte; the error
// number is asked only when the id is 0.
bool is_drive_error(const EventLogRecord& record)
{
    constexpr int32_t error_severity = 3;
    if (record.severity != error_severity)
        return false;
    return record.eventId != 0 ? is_drive_error(static_cast<uint32_t>(record.eventId) >> 8 & 0xFF)
                               : is_drive_error_number(record.errorNumber);
}

/// Text and data stand in the buffer; a record that doesn't hold both whole is none.
bool take_record(const uint8_t* text, const uint8_t* data, const uint8_t* end, safety_record& record)
{
    // `data > end` must be tested before the subtraction, since a negative distance would turn
    // into a huge unsigned size and pass.
    if (text >= end || data > end || static_cast<size_t>(end - data) < sizeof record.data)
        return false;
    // The search stops at the end of the buffer, so a text without a terminator is refused instead
    // of being read beyond it.
    const void* const terminator = std::memchr(text, '\0', end - text);
    if (terminator == nullptr)
        return false;
    record.text = {reinterpret_cast<const char*>(text),
                   static_cast<size_t>(static_cast<const uint8_t*>(terminator) - text)};
    std::memcpy(&record.data, data, sizeof record.data);
    return true;
}

// Here the text comes first and the data follow its terminator: with 12 characters of text the
// data begin at byte 13, and the record needs at least 34 bytes.
bool read_event_log(const HxFunct& functions, const safety_log_state& safety, int32_t id,
                    safety_record& record)
{
    EventLogRecord entry{};
    if (functions.eventLogRead(safety.log, id, &entry) != 0 || !is_drive_error(entry))
        return false;
    // A longer record is cut to the buffer and still accepted if its text and the 21 data bytes
    // lie within the first 1024 bytes.
    const uint32_t length = std::min(entry.binaryLength, buffer_size);
    if (functions.eventLogBinaryDataRead(safety.log, id, safety.buffer, length) != 0)
        return false;
    const uint8_t* const end = safety.buffer + length;
    const uint8_t* const text_end = std::find(safety.buffer, const_cast<uint8_t*>(end), uint8_t{0});
    // Without a terminator `text_end` equals `end`; that has to be ruled out before stepping one
    // byte further.
    return text_end != end && take_record(safety.buffer, text_end + 1, end, record);
}

// Here a header of 88 bytes comes first, then the data, then the text directly behind them.
bool read_older_log(const HxFunct& functions, const safety_log_state& safety, int32_t index,
                    safety_record& record)
{
    constexpr uint32_t data_length_at = 16, code_at = 20, data_at = 88;
    // Clearing keeps remains of the previous record from being taken for part of this one; a
    // length or code left at 0 is refused below.
    std::memset(safety.buffer, 0, buffer_size);
    if (functions.HxLogRead(safety.log, index, safety.buffer, buffer_size) != 0)
        return false;
    uint32_t data_length = 0, code = 0;
    std::memcpy(&data_length, safety.buffer + data_length_at, sizeof data_length);
    std::memcpy(&code, safety.buffer + code_at, sizeof code);
    // The length comes from the record. Up to 936 bytes fit behind the header, and the limit keeps
    // `data + data_length` inside the buffer.
    if (!is_drive_error_number(code) || data_length > buffer_size - data_at)
        return false;
    const uint8_t* const data = safety.buffer + data_at;
    // `take_record` measures the data only against the end of the buffer, so this check keeps the
    // text from being read as data when fewer than 21 bytes are attached.
    return data_length >= sizeof record.data &&
           take_record(data + data_length, data, safety.buffer + buffer_size, record);
}

/// The record behind `last`, or the newest one when there is no way to it.
int32_t next_record(const HxFunct& functions, const safety_log_state& safety, int32_t last)
{
    // The result lies behind `last` and not beyond the newest record, or it is the newest record
    // itself. With the newest at 10, 7 leads to 8, while a failed call or a number such as 12
    // leads straight to 10. The loop in `read_safety_logger` needs this to come to its end.
    int32_t next = last == before_first ? 1 : last + 1;
    if (!safety.older_logbook && functions.eventLogNextRecordIdGet != nullptr &&
        functions.eventLogNextRecordIdGet(safety.log, last, &next) != 0)
        return safety.current_record;
    return next > last && next <= safety.current_record ? next : safety.current_record;
}

/// Moves on by one record. Returns true when it is a safety error of a drive.
bool get_next_safety_logger_record(const global_block& manager, int32_t& last, safety_record& record)
{
    const safety_log_state& safety = manager.safety;
    // The position moves before the read, so a record that can't be read or is no drive error is
    // passed over and not tried again.
    last = next_record(manager.functions, safety, last);
    return safety.older_logbook ? read_older_log(manager.functions, safety, last, record)
                                : read_event_log(manager.functions, safety, last, record);
}

// --- Finding the axis

bool skip(std::string_view& text, std::string_view expected)
{
    // The text stays untouched when the prefix doesn't match, so callers can try one alternative
    // after the other.
    if (!text.starts_with(expected))
        return false;
    text.remove_prefix(expected.size());
    return true;
}

/// Takes up to three digits. Returns false when there is none.
bool take_number(std::string_view& text, unsigned& number)
{
    // The limit of three digits keeps the number at 999 or less and the conversion inside the
    // view, which needs no terminator.
    const char* const end = text.data() + std::min<size_t>(text.size(), 3);
    const auto [rest, error] = std::from_chars(text.data(), end, number);
    text.remove_prefix(rest - text.data());
    return error == std::errc();
}

/// What a text begins with: "IF3.ST7.SS2:" or "IF3.ST7.CustosDrive1:".
struct safety_place
{
    drive_node* node = nullptr;
    unsigned axis = 0; ///< 0 = the whole drive
};

// Each interface is tried on a copy of the text, and only a full match moves the caller's view.
// With an interface named "IF3", "IF3.ST7.SS2:" gives station 7 and leaves ".SS2:".
drive_node* take_node(const global_block& manager, std::string_view& text)
{
    for (uint8_t i = 0; i < manager.interfaces.powerlink_count; ++i) {
        std::string_view rest = text;
        unsigned number = 0;
        const char* const name = manager.interfaces.powerlink[i].name;
        // The name may fill its array without a terminator, hence `strnlen`. Station numbers above
        // 255 are refused because the cast below would turn 300 into 44.
        if (!skip(rest, {name, strnlen(name, sizeof nc_cfg_plk_if::name)}) || !skip(rest, ".ST") ||
            !take_number(rest, number) || number > UINT8_MAX)
            continue;
        text = rest;
        return findDriveNode(manager, ncalloc_network_kind + interface_type::powerlink, i,
                             static_cast<uint8_t>(number));
    }
    return nullptr;
}

/// Returns false when the record concerns no drive of this manager.
bool get_NcObjects_for_HxLogEntry(const global_block& manager, const safety_record& record, drive_node*& node,
                                  nc_object*& object)
{
    std::string_view text = record.text;
    node = take_node(manager, text);
    object = nullptr;
    if (node == nullptr)
        return false;
    // The axis from the data applies to ".CustosDrive1" texts; a number behind ".SS" replaces it.
    unsigned axis = record.data.axis;
    if (skip(text, ".SS")) {
        if (!take_number(text, axis))
            return false;
    } else if (!skip(text, ".CustosDrive1")) {
        return false;
    }
    if (!skip(text, ":"))
        return false;
    // Axis 0 stands for the whole drive: the result is true while `object` stays null, and the
    // caller must expect that.
    if (axis == 0)
        return true;
    // Texts and data count axes from 1, the objects from 0: "SS2" means the axis object of channel
    // 1.
    object = findObject(*node, ncAXIS, static_cast<uint16_t>(axis - 1));
    return object != nullptr;
}

// --- Entering the error

uint16_t error_code(const global_block& manager, const safety_data& data)
{
    // Codes from 0xC5 on skip the table and are moved up by 256, apart from the one-byte codes:
    // high byte 0xC8 with low byte 10 gives 266, shown as 35266. Below that the table decides, and
    // the low byte serves when it has no entry.
    constexpr uint8_t first_without_table = 0xC5;
    if (data.code_high >= first_without_table)
        return data.code_low + 256;
    const uint16_t code = Custos_error_new_from_table(manager, data.code_low, data.info);
    return code != not_in_table ? code : data.code_low;
}

bool has_safety_data(const channel_mapping& mapping)
{
    return mapping.safety_out.data_length != 0 || mapping.safety_in.data_length != 0;
}

// A null `object` means the whole drive: each channel with safety data mapped gets the error, and
// a single trace entry with type and channel 0 follows for the node.
void write_custos_logger_error(const global_block& manager, const drive_node& node, nc_object* object,
                               const safety_data& data)
{
    constexpr uint16_t first_number = 35000;
    constexpr uint16_t not_reported = 241;
    const uint16_t code = error_code(manager, data);
    // The comparison uses the final code, so an error that the table translates to 241 is dropped
    // as well, before any entry or trace.
    if (code == not_reported)
        return;
    const nc_err_rec error{.number = static_cast<uint16_t>(first_number + code), .info = data.info};
    if (object != nullptr) {
        write_err_rec(*object, error);
        write_err_net_trace(node, error, static_cast<uint8_t>(object->object_type),
                            static_cast<uint8_t>(object->channel));
        return;
    }
    for (unsigned channel = 0; channel < channels_per_node; ++channel) {
        if (has_safety_data(node.mapping[channel]))
            write_err_rec(axis_of(node, channel), error);
    }
    write_err_net_trace(node, error, 0, 0);
}

void transfer_custos_logger_error_to_axis(const global_block& manager, const safety_record& record)
{
    drive_node* node = nullptr;
    nc_object* object = nullptr;
    if (get_NcObjects_for_HxLogEntry(manager, record, node, object))
        write_custos_logger_error(manager, *node, object, record.data);
}

} // namespace

uint16_t Custos_error_new_from_table(const global_block& manager, uint8_t code, uint32_t info)
{
    if (!manager.safety.code_table_present)
        return not_in_table;
    const auto& table = *static_cast<const safety_code_table*>(manager.safety.code_table);
    // Only the low word of the information counts: code 0x12 with information 0x00030045 gives the
    // key 0x00120045.
    const uint32_t key = code * 65536u + (info & 0xFFFF);
    const auto* const end = table.entry + table.count;
    // The binary search relies on the entries being ordered by key. It gives the first key that is
    // not smaller than the wanted one, so equality must still be checked.
    const auto* const found = std::lower_bound(
        table.entry, end, key,
        [](const safety_code_table::translation& entry, uint32_t wanted) { return entry.key < wanted; });
    return found != end && found->key == key ? found->code : not_in_table;
}

void init_Custos_LogErr_To_AxStruct(global_block& manager)
{
    safety_log_state& safety = manager.safety;
    void* buffer = nullptr;
    if (nc_mem_alloc_and_clear(buffer_size, &buffer) != 0)
        return;
    safety.buffer = static_cast<uint8_t*>(buffer);
    // If `older_logbook` is already set, the event log isn't tried at all.
    if (!safety.older_logbook) {
        const bool has_event_log = HX_has_min_version(system_globals()->version, oldest_event_log);
        // Once its functions are bound, the event log is final: if opening it fails, `bound` shows
        // that and the older log isn't tried instead.
        if (has_event_log && bind_event_log(manager.functions)) {
            safety.bound = open_event_log(manager.functions, safety);
            safety.last_record = safety.current_record;
            return;
        }
        if (has_event_log)
            log_warning("Not all necessary EventLog functions available");
        // From here on `next_record` and `get_next_safety_logger_record` take the older log's
        // path, so the flag must agree with the functions bound below.
        safety.older_logbook = 1;
    }
    safety.bound = open_older_log(manager.functions, safety);
    safety.last_record = safety.current_record;
}

void read_safety_logger(global_block& manager)
{
    safety_log_state& safety = manager.safety;
    // A log that has been emptied begins anew.
    if (safety.last_record > safety.current_record)
        safety.last_record = before_first;
    // If the newest record is 3 and the last one read was 12, reading starts over and can pass
    // through 1, 2 and 3.
    while (safety.last_record != safety.current_record) {
        safety_record record{};
        int32_t last = safety.last_record;
        if (get_next_safety_logger_record(manager, last, record))
            transfer_custos_logger_error_to_axis(manager, record);
        safety.last_record = last;
    }
    // The request is cleared only after the loop has caught up with the newest record.
    publish(safety.read_pending, 0);
}

} // namespace nc_manager
