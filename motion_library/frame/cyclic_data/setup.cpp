#include "frame/cyclic_data/setup.h"

#include "frame/axis_request.h"
#include "frame/cyclic_data/slots.h"
#include "frame/cyclic_data/values.h"
#include "frame/hand_over.h"
#include "frame/parameter_list.h"
#include "frame/service_request.h"
#include "state/library_records.h"

#include "cyclic_data.h"
#include "error_numbers.h"
#include "function_block_ids.h"
#include "parameter_ids.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <span>

namespace motion_library
{

namespace
{

/// Blocks that command the axis: they lose the set-up with it.
constexpr uint16_t commanding_blocks[] = {
    fb_id::MC_CamIn,
    fb_id::MC_GearIn,
    fb_id::MC_GearInPos,
    fb_id::MC_KQ_EventMoveAbsolute,
    fb_id::MC_KQ_EventMoveAdditive,
    fb_id::MC_KQ_EventMoveVelocity,
    fb_id::MC_KQ_CamDwell,
    fb_id::MC_KQ_AutoCamDwell,
    fb_id::MC_KQ_CamTransition,
    fb_id::MC_TorqueControl,
    fb_id::MC_KQ_TorqueControl,
    fb_id::MC_KQ_CrossCutterControl,
    fb_id::MC_KQ_GearIn,
};

/// Blocks that end a set-up when their trigger falls.
constexpr uint16_t releasing_blocks[] = {
    fb_id::MC_KQ_AutControl,    fb_id::MC_DigitalCamSwitch,     fb_id::MC_ReadActualTorque,
    fb_id::MC_ReadDigitalInput, fb_id::MC_ReadDigitalOutput,    fb_id::MC_KQ_Offset,
    fb_id::MC_KQ_Phasing,       fb_id::MC_KQ_TouchProbe,        fb_id::MC_KQ_CamDwell,
    fb_id::MC_KQ_AutoCamDwell,  fb_id::MC_KQ_RegMarkCapture001, fb_id::MC_KQ_CyclicRead,
    fb_id::MC_KQ_CamTransition, fb_id::MC_KQ_TorqueControl,     fb_id::MC_KQ_CrossCutterControl,
    fb_id::MC_KQ_GearIn,        fb_id::MC_KQ_OffsetVelocity,    fb_id::MC_KQ_OffsetZone,
    fb_id::MC_LimitLoad,
};

/// Blocks whose parameters come from the user program: type and length are asked from the drive's tables.
constexpr uint16_t user_parameter_blocks[] = {fb_id::MC_KQ_InitCyclicRead, fb_id::MC_KQ_CyclicRead,
                                              fb_id::MC_KQ_InitCyclicWrite, fb_id::MC_KQ_CyclicWrite};

/// Blocks for which a refused list means a wrong input.
constexpr uint16_t input_error_blocks[] = {fb_id::MC_KQ_InitCyclicRead,  fb_id::MC_KQ_CyclicRead,
                                           fb_id::MC_KQ_InitCyclicWrite, fb_id::MC_KQ_CyclicWrite,
                                           fb_id::MC_ReadDigitalInput,   fb_id::MC_ReadDigitalOutput};

bool is_one_of(std::span<const uint16_t> blocks, uint16_t fb_id)
{
    return std::ranges::find(blocks, fb_id) != blocks.end();
}

uint16_t list_error(uint16_t fb_id)
{
    return is_one_of(input_error_blocks, fb_id) ? error::input_parameter_invalid
                                                : error::parameter_list_failed;
}

template <class Request>
void release_locks(Request& request)
{
    unlockMcObjParArray(request.axis, request.listKey);
    unlockCyclData(request.axis, request.cyclicKey);
}

template <class Request>
SetupResult fail(Request& request, uint16_t error)
{
    request.errorId = error;
    return SetupResult::error;
}

/// Returns the entries before the first one without a parameter.
template <class Request>
auto entries(Request& request)
{
    auto end = std::ranges::find(request.entry, 0, [](const auto& entry) { return entry.parId; });
    return std::span(std::begin(request.entry), end);
}

void take_back(const CyclicReadRequest& request)
{
    for (int i = setup_entries - 1; i >= 0; --i) {
        if (request.entry[i].parId != 0)
            CyclicReadDealloc(request.axis, request.entry[i].parId, request.mode);
    }
}

void take_back(const CyclicWriteRequest& request)
{
    for (int i = setup_entries - 1; i >= 0; --i) {
        if (request.entry[i].parId != 0)
            CyclicWriteDealloc(request.axis, request.entry[i].parId);
    }
}

/// Looks the user's parameter up and takes its size. Returns nothing when the set-up may go on.
template <class Request>
std::optional<SetupResult> check_user_parameter(Request& request)
{
    DRX40AXIS_typ* axis = request.axis;
    auto& entry = request.entry[0];
    if (object_of(axis).mcMod->cyclic.cyclicConfigured != CyclicSetup::done)
        return SetupResult::busy;
    if (entry.parId == 0)
        return fail(request, error::input_parameter_invalid);

    const AxisRequest access(axis, request.listKey);
    const std::optional<ParameterType> type = access ? parameter_type(axis, entry.parId) : std::nullopt;
    if (!type)
        return SetupResult::busy;
    if (!type->matches(request.expectedType))
        return fail(request, error::parid_type_wrong);
    if (type->length > sizeof(uint32_t))
        return fail(request, error::parid_size_not_supported);
    entry.size = static_cast<uint8_t>(type->length);
    return std::nullopt;
}

/// Returns nothing while the block has the claim, or an earlier command to look after; else the result that ends its set-up.
std::optional<SetupResult> check_command(CyclicReadRequest& request, uint16_t fb_id)
{
    const McObj& object = object_of(request.axis);
    if (object.axisState == state_error_stop)
        return fail(request, error::drive_error);
    if (!is_claimed(object, fb_id, request.token) && !is_commanded(object, fb_id, request.token))
        return SetupResult::aborted;
    return std::nullopt;
}

/// Books the entry and adds what the drive does not know yet.
uint16_t book(const CyclicReadRequest& request, CyclicReadEntry& entry, ParameterList& list)
{
    ReadPlace place = {};
    const uint16_t error =
        CyclicReadAlloc(request.axis, entry.parId, entry.size, entry.destination, place, request.mode);
    if (error != 0)
        return error;
    entry.valid = place.valid;
    if (entry.valueOffset != nullptr)
        *entry.valueOffset = place.valueOffset;
    if (entry.recordIndex != nullptr)
        *entry.recordIndex = place.record;
    if (entry.entryIndex != nullptr)
        *entry.entryIndex = place.entry;
    if (entry.valid != 0)
        return 0;
    if (request.mode != cyclic_read_mode::every_cycle) {
        add_read_entry(list, place.record, place.entry, entry.parId);
        return 0;
    }
    const McObj& object = object_of(request.axis);
    const McCycLayout& layout = *object.mcNode->layout;
    for (uint8_t record = 0; record < layout.records; ++record) {
        const CyclicReadSlot* slots = &object.mcMod->cyclic.readSlot[record * layout.recordEntries];
        const CyclicReadSlot* slot = std::find_if(slots, slots + layout.recordEntries,
                                                  [&](auto& s) { return s.parId == entry.parId; });
        add_read_entry(list, record, static_cast<uint8_t>(slot - slots), entry.parId);
    }
    return 0;
}

uint16_t book(const CyclicWriteRequest& request, CyclicWriteEntry& entry, ParameterList& list)
{
    uint8_t slot = 0;
    const uint16_t error =
        CyclicWriteAlloc(request.axis, entry.parId, entry.size, entry.source, slot, entry.valid);
    if (error != 0)
        return error;
    if (entry.slotIndex != nullptr)
        *entry.slotIndex = slot;
    if (entry.valid == 0) {
        list.set(parid::cyclic_to_drive_index, slot);
        list.set(parid::cyclic_to_drive_parid, entry.parId);
    }
    return 0;
}

/// Books all entries and sends the list. Both keyed locks stay held while the list is on its way.
template <class Request>
SetupResult configure(Request& request, uint16_t fb_id, uint8_t next_state)
{
    ParameterList list(request.axis, request.listKey);
    if (!list || !begin_booking(request.axis, request.cyclicKey))
        return SetupResult::busy;

    SetupResult result = SetupResult::busy;
    for (auto& entry : entries(request)) {
        if (const uint16_t error = book(request, entry, list)) {
            result = fail(request, error);
            break;
        }
    }
    if (result == SetupResult::busy && list.count() == 0) {
        result = SetupResult::done;
    } else if (result == SetupResult::busy) {
        const ListKind kind = request.asMovement ? ListKind::movement_no_shadows : ListKind::setup_no_shadows;
        switch (list.send(kind, fb_id)) {
        case Sent::accepted: request.state = next_state; return SetupResult::busy;
        case Sent::later: break;
        case Sent::axis_stopped:
            result = object_of(request.axis).axisState == state_error_stop ? fail(request, error::drive_error)
                                                                           : SetupResult::aborted;
            break;
        default: result = fail(request, list.error()); break;
        }
    }
    if (result != SetupResult::done)
        take_back(request);
    unlockCyclData(request.axis, request.cyclicKey);
    return result;
}

/// Ends a set-up whose list the drive has not taken.
template <class Request>
SetupResult list_failed(Request& request, uint16_t fb_id, ListAnswer answer)
{
    take_back(request);
    release_locks(request);
    return answer == ListAnswer::refused ? SetupResult::aborted : fail(request, list_error(fb_id));
}

SetupResult configure_read(CyclicReadRequest& request, uint16_t fb_id)
{
    if (!request.triggerHeld && is_one_of(releasing_blocks, fb_id))
        return SetupResult::released;
    if (!request.startLatch && request.triggerLevel)
        return SetupResult::restart;
    std::optional<SetupResult> refused;
    if (is_one_of(user_parameter_blocks, fb_id))
        refused = check_user_parameter(request);
    if (!refused && is_one_of(commanding_blocks, fb_id))
        refused = check_command(request, fb_id);
    return refused ? *refused : configure(request, fb_id, cyclic_setup::read_list);
}

SetupResult wait_for_read_list(CyclicReadRequest& request, uint16_t fb_id)
{
    AxisLock lock(request.axis);
    const ListAnswer answer = lock ? list_answer(request.axis) : ListAnswer::pending;
    if (answer == ListAnswer::pending)
        return SetupResult::busy;
    if (answer != ListAnswer::done)
        return list_failed(request, fb_id, answer);

    unlockMcObjParArray(request.axis, request.listKey);
    CyclicDataArea& data = object_of(request.axis).mcMod->cyclic;
    data.confirmationMark = cyclic_mark(request.axis);
    request.state = cyclic_setup::read_confirmation;
    return SetupResult::busy;
}

/// The slots count once the drive has served every record with the new contents.
SetupResult wait_for_confirmation(CyclicReadRequest& request, uint16_t fb_id)
{
    CyclicDataArea& data = object_of(request.axis).mcMod->cyclic;
    if (!request.triggerHeld && is_one_of(releasing_blocks, fb_id)) {
        take_back(request);
        unlockCyclData(request.axis, request.cyclicKey);
        return SetupResult::released;
    }
    if (!every_record_served(request.axis, data.confirmationMark))
        return SetupResult::busy;

    SetupResult result = SetupResult::done;
    for (const CyclicReadEntry& entry : entries(request)) {
        if (const uint16_t error = CyclicReadValid(request.axis, entry.parId, request.mode))
            result = fail(request, error);
    }
    unlockCyclData(request.axis, request.cyclicKey);
    return result;
}

SetupResult wait_for_write_list(CyclicWriteRequest& request, uint16_t fb_id)
{
    AxisLock lock(request.axis);
    const ListAnswer answer = lock ? list_answer(request.axis) : ListAnswer::pending;
    if (answer == ListAnswer::pending)
        return SetupResult::busy;
    if (answer != ListAnswer::done)
        return list_failed(request, fb_id, answer);

    SetupResult result = SetupResult::done;
    for (const CyclicWriteEntry& entry : entries(request)) {
        if (const uint16_t error = CyclicWriteValid(request.axis, entry.parId))
            result = fail(request, error);
    }
    release_locks(request);
    return result;
}

} // namespace

void add_read_entry(ParameterList& list, uint8_t record, uint8_t place, uint16_t par_id)
{
    list.set(parid::cyclic_from_drive_record_index, record);
    list.set(parid::cyclic_from_drive_index, place);
    list.set(parid::cyclic_from_drive_parid, par_id);
}

SetupResult CyclicReadInit(CyclicReadRequest& request, uint16_t fb_id)
{
    switch (request.state) {
    case cyclic_setup::read: return configure_read(request, fb_id);
    case cyclic_setup::read_list: return wait_for_read_list(request, fb_id);
    case cyclic_setup::read_confirmation: return wait_for_confirmation(request, fb_id);
    default: return SetupResult::busy;
    }
}

SetupResult CyclicWriteInit(CyclicWriteRequest& request, uint16_t fb_id)
{
    if (request.state == cyclic_setup::write_list)
        return wait_for_write_list(request, fb_id);
    if (request.state != cyclic_setup::write)
        return SetupResult::busy;
    if (is_one_of(user_parameter_blocks, fb_id)) {
        if (const auto refused = check_user_parameter(request))
            return *refused;
    }
    return configure(request, fb_id, cyclic_setup::write_list);
}

} // namespace motion_library
