// The library starts in phase 1, when the manager has laid out its records: it checks that it understands them, makes its
// own memory, binds every axis, and hands the manager its two hooks. Without a manager it stays idle.

#include "frame/axis_rest.h"
#include "frame/cyclic_data/packing.h"
#include "module/begin_hook/begin_hook.h"
#include "single_axis/homing/homing_modes.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include "actions.h"
#include "error_numbers.h"
#include "logbook.h"
#include "memory.h"
#include "module_entry.h"
#include "nc_interface_calls.h"
#include "publish.h"
#include "symbols.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

namespace motion_library
{

namespace
{

constexpr int32_t acting_phase = 1;
constexpr uint32_t start_failed = 128; ///< info of the logbook entry
constexpr uint16_t list_revision = 2;
constexpr uint16_t last_version_without_library = 4360;
constexpr uint16_t manager_version = 0x5240;
constexpr uint16_t version_bits = 0xFFF0; ///< the last four may differ

/// Longest period of an axis, and its software end positions without one.
constexpr int32_t last_position = 8388607;
constexpr int32_t first_position = -8388608;

// The numbers depend on each other: recordEntries is the sum of the one-byte and two-byte entries,
// 4 + 2 = 6, and readSlots is records times recordEntries, 16 * 6 = 96. The stride is two bytes
// longer than a record.
constexpr McCycLayout powerlink_layout = {.records = 16,
                                          .recordBytes = 18,
                                          .recordStride = 20,
                                          .recordEntries = 6,
                                          .oneByteEntries = 4,
                                          .twoByteEntries = 2,
                                          .readSlots = 96,
                                          .writeBytes = 18,
                                          .writeSlots = 6};
// Used for nodes with an emulated interface. The same relations hold: 8 + 4 = 12 entries, 16 * 12
// = 192 slots, 38 + 2 = 40 bytes of stride.
constexpr McCycLayout emulated_layout = {.records = 16,
                                         .recordBytes = 38,
                                         .recordStride = 40,
                                         .recordEntries = 12,
                                         .oneByteEntries = 8,
                                         .twoByteEntries = 4,
                                         .readSlots = 192,
                                         .writeBytes = 30,
                                         .writeSlots = 10};

/// Writes the reason into the logbook; the start ends with the result.
uint16_t abort_start(const char* text, uint32_t info)
{
    // The logbook gets two entries for a failed start: this one with the reason, and one from Init
    // with the returned number.
    ER_write_string(error::library_details, info, platform::severity::warning, 0, text);
    return error::library_aborted;
}

void log_axis(const char* text) { ER_write_string(error::log_text, 0, platform::severity::warning, 0, text); }

/// Result 0 = found. A missing function is reported with severity 1 for mode 1, 2 for others, and not for mode 0.
uint32_t GetFPAsLib(const char* name, void** slot, uint32_t mode)
{
    uint32_t info = 0;
    const uint32_t status = SystemGotSearch(name, slot, &info);
    if (status != 0 && mode != 0) {
        const uint16_t severity = mode == 1 ? platform::severity::error : platform::severity::warning;
        char text[80];
        std::snprintf(text, sizeof(text), "Function %s not found", name);
        ER_write_string(error::library_details, status, severity, 0, text);
    }
    return status;
}

template <class Service>
uint16_t fetch(uint16_t node, uint16_t type, uint16_t channel, Service*& out)
{
    void* address = nullptr;
    // The status is kept in the shared alloc_status as well, so that a caller can still report it
    // after usable() has reduced it to yes or no.
    alloc_status = ncalloc(ncalloc_network_kind, node, type, channel, &address);
    out = reinterpret_cast<Service*>(address);
    return alloc_status;
}

template <class Service>
uint16_t fetch(uint16_t selector, Service*& out)
{
    // Node and type are left open; the selector alone says what is wanted and goes in the place of
    // the channel.
    return fetch(ncalloc_any, ncalloc_any, selector, out);
}

/// A manager in its own initialisation error hands its records out all the same.
bool usable(uint16_t status) { return status == 0 || status == action_status::init_error; }

// The last four bits are ignored: 0x5240 to 0x524F fit, 0x5250 does not.
bool fits_manager(uint16_t version) { return (version & version_bits) == manager_version; }

uint16_t find_manager()
{
    fetch(NCALLOC_NC_LIST, p_nc_list);
    // No manager is a normal case and leaves no logbook entry, neither here nor in Init.
    if (alloc_status == action_status::no_manager)
        return alloc_status;
    if (alloc_status != 0)
        return abort_start("DRX40_MC: Error when accessing DRX40MAN NcConfig", alloc_status);
    const uint16_t version = p_nc_list->manager_version;
    if (p_nc_list->revision != list_revision)
        return abort_start("wrong revision MC_NC_LIST_REV", p_nc_list->revision);
    // Tested before the comparison below, so that an old manager gets its own text: 4360 ends
    // here, 0x5230 ends as a mismatch, and 0x5247 passes.
    if (version <= last_version_without_library)
        return abort_start("NC-Man not supporting MC-lib", version);
    if (!fits_manager(version))
        return abort_start("NC-Man, MC-Lib version mismatch", version);
    if (p_nc_list->module_count == 0)
        return abort_start("no NC-objects found", 0);
    return 0;
}

/// Takes one area after the other from the library's memory; without memory it only counts.
class Areas
{
public:
    explicit Areas(uint8_t* memory) : memory_(memory) {}

    template <class Record>
    Record* take(uint32_t count = 1)
    {
        // Without memory the result is null, but the size still grows. A first pass can thus
        // measure what a second one hands out.
        uint8_t* area = memory_ != nullptr ? memory_ + size_ : nullptr;
        // Rounds up to the next multiple of 8, so that each area begins aligned if the memory
        // does. Three records of 20 bytes take 60, and (60 + 7) / 8 * 8 = 64.
        size_ += (count * sizeof(Record) + alignment - 1) / alignment * alignment;
        return reinterpret_cast<Record*>(area);
    }
    uint32_t size() const { return size_; }

private:
    static constexpr uint32_t alignment = 8;
    uint8_t* memory_;
    uint32_t size_ = 0;
};

/// The order of the areas.
uint32_t lay_out(uint8_t* memory, const McList& counts)
{
    // Called twice with the same counts: without memory for the size, then with it for the
    // addresses. Both passes must take the same areas in the same order, or the size would not
    // fit.
    Areas areas(memory);
    McList head = counts;
    // The head has to be the first area, because the start of the memory is used as the McList and
    // is also what gets freed.
    areas.take<McList>();
    head.nodes = areas.take<McNode>(counts.nodeCount);
    head.mods = areas.take<McMod>(counts.channelCount);
    // Two for each channel, the real and the virtual axis.
    head.objs = areas.take<McObj>(2 * counts.channelCount);
    head.parIds = areas.take<McParIdTable>();
    head.ifStations = areas.take<InterfaceStations>(counts.interfaceCount);
    head.traceLocks = areas.take<McTraceLockArea>();
    head.msgRecord = areas.take<McMsgRecord>();
    head.parStructRecord = areas.take<McParStructRecord>();
    head.equSysArea = areas.take<McEquSysArea>();
    // Kept for exitMCLibrary, which needs the size to free the memory.
    head.size = areas.size();
    if (memory != nullptr)
        *reinterpret_cast<McList*>(memory) = head;
    return head.size;
}

uint16_t make_memory()
{
    McList counts = {.nodeCount = p_nc_list->module_count,
                     .powerlinkLayout = powerlink_layout,
                     .emulatedLayout = emulated_layout};
    const nc_module* node = p_nc_list->first_module;
    // Stops at the count or at the end of the chain, whichever comes first.
    for (int i = 0; i < counts.nodeCount && node != nullptr; ++i, node = node->next) {
        counts.channelCount += node->channel_count;
        // The stations are indexed by the interface, so the highest index counts and not the
        // number of different ones: indices 0 and 2 need 3 places.
        counts.interfaceCount = std::max<uint8_t>(counts.interfaceCount, node->interface_index + 1);
    }

    void* memory = nullptr;
    const uint32_t size = lay_out(nullptr, counts);
    if (const Status status = TMP_alloc(size, &memory))
        return abort_start("error allocating global memory", status);
    // Has to come before the second pass, which writes the head into this memory. Flags such as
    // notAvailable rely on starting at 0.
    std::memset(memory, 0, size);
    lay_out(static_cast<uint8_t*>(memory), counts);
    p_mc_list = static_cast<McList*>(memory);

    // The tables must be filled before the axes are bound, since each axis then points into them.
    fill_parameter_table(p_mc_list->parIds->realAxis, p_mc_list->parIds->virtualAxis);
    set_automat_defaults(p_mc_list->parIds->automatDefaults);
    return 0;
}

uint16_t fetch_services()
{
    McList& list = *p_mc_list;
    // Mode 0: a missing function is neither reported nor a reason to end the start.
    GetFPAsLib("plAction", &list.plAction, 0);

    if (!usable(fetch(1, nc_object_type::manager, 1, list.netGlobal)))
        return abort_start("DRX40_MC: DRX40MAN pNetGlobal not available", alloc_status);
    const nc_user_head& manager = list.netGlobal->head;
    // A different size means that the manager lays out this record in another way, and its members
    // would be read from wrong places.
    if (manager.size != sizeof(ncNET_GLOBAL))
        return abort_start("ncNET_GLOBAL, invalid size", manager.size);
    if (!fits_manager(manager.manager_version))
        return abort_start("NC-Man, MC-Lib version mismatch", manager.manager_version);

    // Here the address is tested as well as the status.
    if (!usable(fetch(NCALLOC_MESSAGE_TEXT_FN, list.msgRecord->textFunction)) ||
        list.msgRecord->textFunction == nullptr)
        return abort_start("DRX40_MC: DRX40MAN pMessageText not available", alloc_status);

    if (!usable(fetch(1, nc_object_type::multi_axis_trace, 1, list.multiAxTrace)))
        return abort_start("DRX40_MC: DRX40MAN pMultiAxTrace not available", alloc_status);
    const nc_user_head& trace = list.multiAxTrace->head;
    if (trace.size != sizeof(MultiAxTrace))
        return abort_start("ncNET_GLOBAL, invalid size", trace.size);
    // The exclusive or leaves the bits that differ, and the mask drops the last four. 0x5240 and
    // 0x5243 leave 0 and pass; 0x5240 and 0x5250 leave 0x10 and do not.
    if (((trace.manager_version ^ manager.manager_version) & version_bits) != 0)
        return abort_start("NC-Man, MC-Lib version mismatch", trace.manager_version);

    if (!usable(fetch(NCALLOC_NET_TRACE_MC_FB_FN, p_NetTraceInfo_MC_FB)))
        return abort_start("DRX40_MC: DRX40MAN p_NetTraceInfo_MC_FB not available", alloc_status);
    // Stricter than the others: a manager in its initialisation error is not accepted for this
    // one.
    if (fetch(NCALLOC_PARSTRUCT_ACTION_FN, p_McNcaction_pParStruct) != 0)
        return abort_start("DRX40_MC: DRX40MAN p_McNcaction_pParStruct not available", alloc_status);
    if (!usable(fetch(NCALLOC_ENTER_ERROR_RECORD_FN, p_EnterErrorRecord)))
        return abort_start("DRX40_MC: DRX40MAN p_EnterErrorRecord not available", alloc_status);
    return 0;
}

/// The manager has a real and a virtual axis for every channel.
nc_object* getP_ObjEle(const nc_module& node, uint16_t object_type, uint16_t channel)
{
    // Both type and channel must match, since a channel number occurs once for each type. The
    // result is null when the chain has no such object.
    nc_object* object = node.first_object;
    while (object != nullptr && (object->object_type != object_type || object->channel != channel))
        object = object->next;
    return object;
}

void set_period(McObj& object, DRX40AXIS_typ& axis)
{
    const nc_axis_record& record = *object.ncObject->axis_record;
    // A period of 0 or above 8388607 counts as none, and a units factor of 0 as 1.
    const bool has_period = record.period >= 1 && record.period <= static_cast<uint32_t>(last_position);
    set_period_and_units(object.modulo, has_period ? record.period : 0,
                         record.units_factor != 0 ? record.units_factor : 1);

    axis_limits& limits = axis.limits;
    // With a period the end positions are left alone. Without one, only those outside the range
    // are pulled back to its ends, each with an entry in the logbook.
    if (has_period || (limits.sw_end_pos <= last_position && limits.sw_end_neg >= first_position))
        return;
    log_axis(axis.head.name);
    log_axis("PLCopen MC axis period is zero");
    if (limits.sw_end_pos > last_position) {
        limits.sw_end_pos = last_position;
        log_axis("POS_SW_END adjusted to 8388607");
    }
    if (limits.sw_end_neg < first_position) {
        limits.sw_end_neg = first_position;
        log_axis("NEG_SW_END adjusted to -8388608");
    }
}

uint16_t bind_axis(McObj& object, McNode& node, McMod& channel, nc_object* nc)
{
    object.mcList = p_mc_list;
    object.mcNode = &node;
    object.mcMod = &channel;
    if (nc == nullptr) {
        // One missing axis takes the whole channel out of use, and the start still goes on with
        // the others.
        channel.notAvailable = 1;
        return 0;
    }
    object.ncObject = nc;
    nc->mc_obj = &object;
    // The real axis is bound first, so when it is not available the virtual one ends here too. In
    // the other direction the real axis has already been bound completely.
    if (nc->plcopen_disabled != 0 || channel.notAvailable != 0) {
        channel.notAvailable = 1;
        return 0;
    }

    DRX40AXIS_typ& axis = axis_of(object);
    // The size has to be right before further members of the structure are read.
    if (axis.head.size != sizeof(DRX40AXIS_typ))
        return abort_start("DRX40AXIS_typ, invalid size", axis.head.size);
    object.parIdColumn = is_virtual(axis) ? p_mc_list->parIds->virtualAxis : p_mc_list->parIds->realAxis;
    object.autParDefaults = &p_mc_list->parIds->automatDefaults;
    node.layout = axis.head.interface_type == interface_type::emulated ? &p_mc_list->emulatedLayout
                                                                       : &p_mc_list->powerlinkLayout;
    set_period(object, axis);
    setPLCopenParameters(object, axis);
    std::copy(std::begin(axis.message.text_module), std::end(axis.message.text_module),
              object.errorTextModule);
    // From here on the manager's record points into the library's memory, and unbind has to take
    // that back before the memory is freed.
    nc->axis_record->state_word = &object.axisState;
    object.endless.homingModeDefault = axis.homing.mode;
    object.endless.homingFlagDefault = axis.homing.mode_flag[reference_pulse_flag];
    return 0;
}

uint16_t bind_axes()
{
    // Channel and object run on from node to node and are not set back, so they use up exactly the
    // places that make_memory has counted.
    McMod* channel = p_mc_list->mods;
    McObj* object = p_mc_list->objs;
    nc_module* module = p_nc_list->first_module;

    for (int i = 0; i < p_mc_list->nodeCount && module != nullptr; ++i, module = module->next) {
        McNode& node = p_mc_list->nodes[i];
        node = {.mcList = p_mc_list,
                .ncModule = module,
                .layout = &p_mc_list->powerlinkLayout,
                .firstMod = channel};
        bool available = false;

        for (uint16_t k = 0; k < module->channel_count; ++k, ++channel) {
            channel->realAxisObj = object;
            std::ranges::fill(channel->trigger, TriggerSlot{.owner = free_trigger_slot});
            // The order matters: the real axis comes first and the virtual one directly behind it,
            // which is how the rest of the library finds it from realAxisObj.
            for (const uint16_t type : {ncAXIS, ncV_AXIS}) {
                if (const uint16_t error =
                        bind_axis(*object++, node, *channel, getP_ObjEle(*module, type, k)))
                    return error;
            }
            if (channel->notAvailable == 0) {
                module->cyclic[k].plcopen = 1;
                available = true;
            }
        }
        // A node without a usable channel gets no station number. The others on the same interface
        // are numbered 0, 1, 2 in the order of the manager's list.
        if (available)
            node.station = p_mc_list->ifStations[module->interface_index].count++;
    }
    return 0;
}

void write_hooks()
{
    // The arguments are in place before the functions are published, since a hook may be called as
    // soon as its address is visible.
    p_nc_list->begin_argument = p_mc_list;
    p_nc_list->cyclic_data_argument = p_mc_list;
    publish(p_nc_list->begin_hook, cyclicBeginFunction);
    publish(p_nc_list->cyclic_data_hook, TcFunctCyclicPlkData);
}

/// 0, 10690 without a manager, or `error::library_aborted`.
uint16_t initMCLibrary()
{
    // Each step needs what the ones before it have set up, and the first error ends the start.
    // Memory that has been made by then stays until exitMCLibrary frees it.
    for (const auto step : {find_manager, make_memory, fetch_services, bind_axes}) {
        if (const uint16_t error = step())
            return error;
    }
    write_hooks();
    return 0;
}

void unbind()
{
    // The reverse order of write_hooks: the functions go before their arguments, so that no hook
    // finds an argument already gone.
    p_nc_list->begin_hook = nullptr;
    p_nc_list->begin_argument = nullptr;
    p_nc_list->cyclic_data_hook = nullptr;
    p_nc_list->cyclic_data_argument = nullptr;
    // The start may have ended before there was any memory; then no object has been bound.
    if (p_mc_list == nullptr)
        return;
    // Includes axes that were linked but not bound completely, since bind_axis sets mc_obj before
    // it looks whether the channel is available.
    for (const McObj& own : all_objects(*p_mc_list)) {
        nc_object* object = own.ncObject;
        if (object == nullptr)
            continue;
        object->mc_obj = nullptr;
        object->axis_record->state_word = nullptr; // stands in the memory that goes now
    }
}

} // namespace
} // namespace motion_library

extern "C" {

int32_t Init(int32_t phase)
{
    using namespace motion_library;
    if (phase != acting_phase)
        return 0;
    // A failed start does not show in the return value, which is 0 all the same; it is kept in
    // initError.
    if (const uint16_t status = initMCLibrary()) {
        initError = 1;
        if (status != action_status::no_manager)
            ER_write_string(status, start_failed, platform::severity::warning, 0, nullptr);
    }
    return 0;
}

int32_t exitMCLibrary(int32_t phase)
{
    using namespace motion_library;
    if (phase != acting_phase)
        return 0;
    // Comes before the memory is freed, because it goes through the objects in it. Without a
    // manager there is nothing to undo.
    if (p_nc_list != nullptr)
        unbind();
    if (p_mc_list != nullptr)
        TMP_free(p_mc_list->size, p_mc_list);
    // Blocks that are called once more find no library and say so.
    p_nc_list = nullptr;
    // Also keeps a second call from freeing the memory again.
    p_mc_list = nullptr;
    return 0;
}

// Version and revision put together give 0x5240, the same as manager_version.
const ModuleDescription platform_module_description = {.name = "drx40_mc", .version = 0x52, .revision = 0x40};

} // extern "C"

PLATFORM_MODULE_ENTRIES(Init, exitMCLibrary)
