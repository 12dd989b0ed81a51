// The three blocks that only show what the manager knows of a drive or a parameter.

#include "drive_state.h"

#include "frame/block_frame.h"

#include "drive_status.h"
#include "function_block_ids.h"

#include <cstring>

namespace motion_library
{

namespace
{

// Copies what the manager's structures hold about a drive, its hardware or a parameter into the
// caller's data. Each exported function passes a step function to `run_block`; the step takes and
// checks its inputs in `idle_state` and then works in `reading`. The drive status is refreshed for
// as long as the block runs, while the other two end in `done_state` after one answer. Once
// `run_block` has returned, the exported function clears results that no longer hold.
constexpr uint8_t reading = 1;

DriveStatusData status_of(const DRX40AXIS_typ& axis)
{
    const McObj& object = object_of(&axis);
    const axis_digital_inputs& inputs = axis.digital_inputs;
    // The status block is found through the module and channel of the axis object. It may be null,
    // and `BrakeReleased` is then false.
    const nc_status_block* status = object.ncObject->module->channel[object.ncObject->channel].status_block;
    // `Homed` needs more than the homed flag: while the axis is in `state_homing` it stays false,
    // even if the flag is still set from an earlier homing.
    return {.Simulation = axis.simulation.on != 0,
            .NetworkInitialised = axis.network.initialised != 0,
            .ReferenceSwitch = inputs.reference_switch != 0,
            .PosHWLimit = inputs.positive_limit != 0,
            .NegHWLimit = inputs.negative_limit != 0,
            .Trigger1 = inputs.trigger1 != 0,
            .Trigger2 = inputs.trigger2 != 0,
            .EnableInput = inputs.enable != 0,
            .ControllerReady = axis.controller.ready != 0,
            .ControllerOn = axis.controller.on != 0,
            .Homed = axis.homing.homed != 0 && object.axisState != state_homing,
            .AxisError = any(axis.message.errors, axis.message.warnings),
            .LagWarning = axis.status.lag_warning != 0,
            .Restarted = object.restartSeen != 0,
            .BrakeReleased = status != nullptr && (status->status_word & drive_status::BRAKE_RELEASED) != 0};
}

Step read_drive_status(BlockCall<MC_KQ_ReadDriveStatus_typ>& call, MC_KQ_ReadDriveStatus_typ& block)
{
    // This runs at every call, so the program may move its structure while the block works. A null
    // input keeps the last address. Reading the input once makes the tested and the latched value
    // the same.
    if (DriveStatusData* const address = block.DataAddress)
        block.DataAddressLatch = address;
    if (block.State == idle_state) {
        if (block.DataAddressLatch == nullptr)
            return call.fail(error::data_address_invalid);
        call.report(MC_TRC_FB_DONE);
        return call.go(reading);
    }
    const DRX40AXIS_typ& axis = call.axis();
    *block.DataAddressLatch = status_of(axis);
    // The structure has been written by now whatever these flags say, so the program has to look
    // at `Valid` before it relies on the contents.
    block.Valid = axis.network.initialised == 1 && axis.global_init_done == 1;
    return Step::wait;
}

Step get_hardware_info(BlockCall<MC_KQ_GetHardwareInfo_typ>& call, MC_KQ_GetHardwareInfo_typ& block)
{
    if (block.State == idle_state) {
        if (call.axis().head.interface_type == interface_type::can)
            return call.fail(error::not_available_on_can);
        call.report(MC_TRC_FB_DONE);
        return call.go(reading);
    }
    // The record may not be filled in yet. The block then stays busy and looks again at the next
    // call instead of failing.
    const nc_hw_record& record = call.object().ncObject->module->hardware;
    if (!call.axis_initialised() || record.valid == 0)
        return Step::wait;
    // The copy takes everything from `drive` to the end of the record in one piece. The assertion
    // stops the build if a field is added on one side only, but it compares sizes, not the order
    // of members: both types must be changed alike.
    constexpr size_t first_text = offsetof(nc_hw_record, drive);
    static_assert(first_text + sizeof(HardwareInfoData) == sizeof(record));
    std::memcpy(&block.HardwareInfo, reinterpret_cast<const uint8_t*>(&record) + first_text,
                sizeof(HardwareInfoData));
    return call.go(done_state);
}

/// Returns the manager's status.
uint16_t GetParIDInfo(MC_NC_LIST* list, mc_par_info_req& request, uint16_t fb_id)
{
    // The call wants the address of a second variable, whose content is not needed. The answer is
    // read from `request`.
    uint32_t unused = 0;
    return p_McNcaction_pParStruct(list, &request, &unused, ncPAR_INFO, ncINFO, fb_id);
}

Step get_parid_info(BlockCall<MC_KQ_GetParIDInfo_typ>& call, MC_KQ_GetParIDInfo_typ& block)
{
    if (block.State == idle_state) {
        if (p_mc_list == nullptr)
            return call.fail(error::initialization_failed);
        // The number is latched so that a change of the input cannot switch parameters between two
        // tries.
        block.ParIDLatch = block.ParID;
        if (block.ParIDLatch == 0)
            return call.fail(error::input_parameter_invalid);
        call.report(MC_TRC_FB_DONE);
        return call.go(reading);
    }
    constexpr uint16_t unknown = 0xFFFF;
    // The request is built afresh at each call, so a busy manager leaves nothing behind for the
    // next try.
    mc_par_info_req request = {.par_id = block.ParIDLatch};
    const uint16_t status = GetParIDInfo(p_nc_list, request, 0);
    if (status == action_status::busy)
        return Step::wait;
    // An accepted request is not enough: a type or length of 0xFFFF also means that the parameter
    // has no usable description.
    if (status != action_status::accepted || request.type == unknown || request.length == unknown)
        return call.fail(error::input_parameter_invalid);
    block.DataLength = request.length;
    // For text the type depends on the length, so it is derived from both; other type codes pass
    // through unchanged.
    block.DataType = request.type == parameter_type_code::text ? text_type(request.length) : request.type;
    return call.go(done_state);
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_ReadDriveStatus(MC_KQ_ReadDriveStatus_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_ReadDriveStatus, .lost_drive = LostDrive::ignored},
              read_drive_status);
    // When the block stops, the program's structure is set to zero once. Dropping the address
    // afterwards keeps later calls from writing to memory that the program may use for something
    // else.
    if (!block->Busy && block->DataAddressLatch != nullptr) {
        *block->DataAddressLatch = {};
        block->DataAddressLatch = nullptr;
    }
}

void MC_KQ_GetHardwareInfo(MC_KQ_GetHardwareInfo_typ* block)
{
    // `Done` has to be read before `run_block` can change it. Only its fall from true to false
    // clears the record, so idle calls do not write it again and again.
    const bool shown = block->Done;
    run_block(*block,
              {.fb_id = fb_id::MC_KQ_GetHardwareInfo, .lost_drive = LostDrive::ignored, .always_checked = 0},
              get_hardware_info);
    if (shown && !block->Done)
        block->HardwareInfo = {};
}

void MC_KQ_GetParIDInfo(MC_KQ_GetParIDInfo_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_GetParIDInfo}, get_parid_info);
    if (!block->Done)
        block->DataType = block->DataLength = 0;
}
