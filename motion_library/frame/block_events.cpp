/*
 * Carries the events of blocks to the manager's trace and error functions, and computes checksums.
 * `writeNetTraceInfo` does nothing until the trace function is known, and uses
 * `IsGlobalPointerAvailable` to find a substitute object for errors without an axis. The checksum
 * shares no state with the rest and works from a table built at compile time.
 */
#include "frame/block_events.h"

#include "frame/axis_checks.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include "actions.h"

#include <array>

namespace motion_library
{

namespace
{

// The trace function makes an entry for the node of an axis, or for all nodes.
constexpr uint16_t with_axis = 0;
constexpr uint16_t without_axis = 2;

// Each entry is the remainder of one byte after eight shifts, lowest bit first. For 0x80, seven
// shifts leave 1, and the eighth gives 0 ^ 0xEDB88320, so the entry is 0xEDB88320.
constexpr std::array<uint32_t, 256> crc_table = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < table.size(); ++byte) {
        uint32_t crc = byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = (crc & 1) != 0 ? (crc >> 1) ^ 0xEDB88320 : crc >> 1;
        table[byte] = crc;
    }
    return table;
}();

} // namespace

bool IsGlobalPointerAvailable(uint16_t kind)
{
    if (p_mc_list == nullptr)
        return false;
    const bool locks = p_mc_list->traceLocks != nullptr;
    switch (kind) {
    case 0: return true;
    case message_text_service: return p_mc_list->msgRecord->textFunction != nullptr;
    case nc_object_type::multi_axis_trace: return p_mc_list->multiAxTrace != nullptr && locks;
    case nc_object_type::manager: return p_mc_list->netGlobal != nullptr && locks;
    case ncDATA_MODULE_SERVICE: return p_mc_list->parStructRecord != nullptr && locks;
    default: return false;
    }
}

void writeNetTraceInfo(uint32_t code, DRX40AXIS_typ* axis, uint32_t info)
{
    if (p_NetTraceInfo_MC_FB == nullptr)
        return;
    // The casts cut out the halves: 0x0005FFD7 is block id 5 with the event 0xFFD7,
    // `MC_TRC_FB_DONE`.
    const auto fb_id = static_cast<uint16_t>(code >> 16);
    const auto event = static_cast<uint16_t>(code);
    const auto number = static_cast<uint16_t>(info);

    nc_user_head* object = nullptr;
    // `all_axes()` stands for no single axis, so `object` stays null and the event goes to all
    // nodes. An error with a null axis is entered for the manager if there is one.
    if (axis != nullptr && axis != all_axes())
        object = &axis->head;
    else if (axis == nullptr && event == MC_TRC_FB_ERROR && IsGlobalPointerAvailable(nc_object_type::manager))
        object = &p_mc_list->netGlobal->head;
    const uint16_t kind = object != nullptr ? with_axis : without_axis;

    switch (event) {
    case MC_TRC_FB_DONE: p_NetTraceInfo_MC_FB(p_nc_list, object, kind, event, fb_id, 0, 0); break;
    case MC_TRC_FB_INFO:
        p_NetTraceInfo_MC_FB(p_nc_list, object, kind, event, fb_id,
                             object != nullptr ? static_cast<uint16_t>(info >> 16) : 0, 0);
        break;
    case MC_TRC_FB_ERROR: {
        if (object != nullptr) {
            const nc_err_rec record = {.par_id = 0, .number = number, .info = fb_id};
            p_EnterErrorRecord(p_nc_list, reinterpret_cast<DRX40AXIS_typ*>(object), &record);
        }
        p_NetTraceInfo_MC_FB(p_nc_list, object, kind, event, fb_id, number, 0);
        break;
    }
    default: break;
    }
}

uint32_t CalculateChecksum(const void* data, uint32_t length)
{
    const auto* bytes = static_cast<const uint8_t*>(data);
    // Starting with all ones makes leading zero bytes count. With length 0 no byte is read and the
    // result is ~0xFFFFFFFF, which is 0.
    uint32_t crc = 0xFFFFFFFF;
    for (uint32_t i = 0; i < length; ++i)
        crc = (crc >> 8) ^ crc_table[(crc ^ bytes[i]) & 0xFF];
    return ~crc;
}

} // namespace motion_library
