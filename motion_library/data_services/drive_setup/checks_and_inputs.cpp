// Two blocks that each pack a few switches into one parameter of the drive.

#include "drive_setup.h"

#include "frame/block_frame.h"
#include "frame/service_request.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <span>

namespace motion_library
{

namespace
{

// configure_check passes through sending and waiting once. force_inputs goes round all three while
// it runs, and returns to watching_inputs after each successful answer.
enum : uint8_t
{
    watching_inputs = 1,
    sending = 2,
    waiting = 3
};

/// Returns a word whose bit n is switch n.
uint32_t packed(std::span<const bool> switches)
{
    // Switches 0 and 2 give 1 + 4 = 5. Each switch is widened before the shift so that it can
    // reach bit 31, and a span may hold no more than 32 of them.
    uint32_t word = 0;
    for (size_t n = 0; n < switches.size(); ++n)
        word |= uint32_t{switches[n]} << n;
    return word;
}

Step configure_check(BlockCall<MC_KQ_ConfigPowerStageCheck_typ>& call, MC_KQ_ConfigPowerStageCheck_typ& block)
{
    switch (block.State) {
    case idle_state:
        if (call.axis().head.interface_type == interface_type::emulated || !is_real(call.axis()))
            return call.fail(error::axis_type_not_supported);
        if (call.object().axisState != state_disabled)
            return call.fail(error::axis_state_not_allowed);
        // The word is fixed here, so a change of CheckConfig while the block waits for a list has
        // no effect on what is sent.
        block.TestMode = packed(block.CheckConfig.Switch);
        return call.go(sending);
    case sending: {
        if (!call.axis_initialised())
            return Step::wait;
        ParameterList list = call.list();
        if (!list)
            return Step::wait;
        if (call.object().axisState != state_disabled) // switched on while the block waited
            return call.fail(error::axis_state_not_allowed);
        list.set(parid::motor_test_mode, block.TestMode);
        return call.send(list, ListKind::setup_no_shadows, waiting, with_drive_blocks, 1);
    }
    default: return call.after_list(done_state, error::parameter_list_failed);
    }
}

uint8_t forced_inputs(const MC_KQ_SetHardwareInputs_typ& block)
{
    // The order of this array sets the bits: ReferenceSwitch counts 1, PosHWLimit 2, NegHWLimit 4,
    // Trigger1 8 and Trigger2 16. ReferenceSwitch together with Trigger1 gives 9.
    const bool inputs[] = {block.ReferenceSwitch, block.PosHWLimit, block.NegHWLimit, block.Trigger1,
                           block.Trigger2};
    return static_cast<uint8_t>(packed(inputs));
}

Step force_inputs(BlockCall<MC_KQ_SetHardwareInputs_typ>& call, MC_KQ_SetHardwareInputs_typ& block)
{
    // Five inputs pack to 31 at most, so 255 matches no wanted value. The first pass therefore
    // writes even when all inputs are false.
    constexpr uint8_t nothing_written = 255;
    switch (block.State) {
    case idle_state:
        if (!is_real(call.axis()))
            return call.fail(error::axis_type_not_supported);
        if (!call.ready(check::initialised))
            return Step::wait;
        block.Valid = true;
        block.Forced = nothing_written;
        return call.go(watching_inputs);
    case watching_inputs: {
        // An UpdateDone set with the last answer lasts until the block is back in this state.
        block.UpdateDone = false;
        const uint8_t wanted = forced_inputs(block);
        if (wanted == block.Forced)
            return Step::wait;
        block.Forced = wanted;
        return call.go(sending);
    }
    case sending: {
        // The request holds the address of Forced, so the value stands in the block and is left
        // alone until the answer has come.
        const ServiceRequest request = {
            .action = ncWRITE, .par_id = parid::input_force, .value = &block.Forced};
        const ServiceStart start =
            send_service_request(block.AxisLatch, block.ListLockKey, request, call.fb_id());
        // A start that is not accepted keeps the state, and the next call sends the same value
        // again. Inputs that change meanwhile are picked up after the answer.
        return start == ServiceStart::accepted ? call.go(waiting, Step::wait) : Step::wait;
    }
    default:
        switch (take_service_answer(block.AxisLatch, block.ListLockKey, parid::input_force)) {
        case ServiceAnswer::pending: return Step::wait;
        case ServiceAnswer::error: return call.fail(error::drive_error);
        default:
            block.UpdateDone = block.Forced == forced_inputs(block); // else newer ones are to come
            return call.go(watching_inputs, Step::wait);
        }
    }
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_ConfigPowerStageCheck(MC_KQ_ConfigPowerStageCheck_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_ConfigPowerStageCheck}, configure_check);
}

void MC_KQ_SetHardwareInputs(MC_KQ_SetHardwareInputs_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_SetHardwareInputs}, force_inputs, block->UpdateDone);
}
