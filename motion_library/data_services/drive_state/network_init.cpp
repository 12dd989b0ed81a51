// Asks the manager for the start-up of one drive or of all, and watches it.

#include "drive_state.h"

#include "frame/axis_rest.h"
#include "frame/block_frame.h"

#include "function_block_ids.h"

#include <algorithm>

namespace motion_library
{

namespace
{

using NetworkCall = BlockCall<MC_KQ_NetworkInit_typ>;

enum : uint8_t
{
    requesting = 10,
    watching = 20
};

/// Returns the action of a command, or 0 when there is none for that object.
uint16_t action_of(int16_t command, bool one_drive)
{
    switch (command) {
    case network_command::start: return ncINIT;
    case network_command::stop: return one_drive ? ncSINGLE_INIT : 0;
    case network_command::first_start: return one_drive ? 0 : ncFIRST_INIT;
    default: return 0;
    }
}

Step take_inputs(NetworkCall& call, MC_KQ_NetworkInit_typ& block)
{
    if (!call.has_axis() && !IsGlobalPointerAvailable(nc_object_type::manager))
        return call.fail(error::initialization_failed);
    if (call.has_axis() && !is_real(call.axis()))
        return call.fail(error::axis_type_not_supported);
    block.CommandLatch = block.Command;
    if (action_of(block.CommandLatch, call.has_axis()) == 0)
        return call.fail(error::input_parameter_invalid);
    return call.go(requesting);
}

/// Returns whether nothing goes on in the drive of the block's axis, or in any. A drive that runs is left running, but all
/// blocks lose it: nobody would end what it does.
bool can_start(const NetworkCall& call)
{
    return std::ranges::all_of(all_objects(*p_mc_list), [&](const McObj& object) {
        return (call.has_axis() && object.mcNode != call.object().mcNode) || is_at_rest_and_free(object);
    });
}

Step request(NetworkCall& call, MC_KQ_NetworkInit_typ& block)
{
    if (block.CommandLatch == network_command::start && !can_start(call))
        return call.fail(error::command_not_executable_now);
    const nc_user_head& object = call.has_axis() ? call.axis().head : p_mc_list->netGlobal->head;
    switch (McNcaction(object, ncNETWORK, action_of(block.CommandLatch, call.has_axis()), call.fb_id())) {
    case action_status::accepted: return call.go(watching, Step::wait);
    case action_status::busy: return Step::wait;
    default: return call.fail(error::input_parameter_invalid);
    }
}

Step watch_start(NetworkCall& call, bool runs, const uint8_t& succeeded)
{
    if (succeeded == 1) // read after `runs`: the start-up may end in between
        return call.done();
    return runs ? Step::wait : call.fail(error::drive_error);
}

Step watch(NetworkCall& call, MC_KQ_NetworkInit_typ& block)
{
    if (call.new_edge()) // the start goes on without the block
        return call.go(idle_state);
    const ncNET_GLOBAL& network = *p_mc_list->netGlobal;
    if (!call.has_axis()) {
        const bool runs = block.CommandLatch == network_command::first_start || network.startup_progress != 0;
        return watch_start(call, runs, network.startup_done);
    }
    const axis_network& drive = call.axis().network;
    if (block.CommandLatch == network_command::start)
        return watch_start(call, drive.phase != 0, drive.initialised);
    if (drive.phase == 0)
        return call.done();
    const bool too_late = drive.initialised == 1 || network.startup_done == 1;
    return too_late ? call.fail(error::command_not_executable_now) : Step::wait;
}

Step step(NetworkCall& call, MC_KQ_NetworkInit_typ& block)
{
    switch (block.State) {
    case idle_state: return take_inputs(call, block);
    case requesting: return request(call, block);
    default: return watch(call, block);
    }
}

} // namespace
} // namespace motion_library

void MC_KQ_NetworkInit(MC_KQ_NetworkInit_typ* block)
{
    using namespace motion_library;
    // A drive that is being started is not started once more.
    const bool repeated = block->Axis == block->AxisLatch && block->Command == block->CommandLatch;
    run_block(*block,
              {.fb_id = fb_id::MC_KQ_NetworkInit,
               .on_edge = repeated ? OnEdge::ignore : OnEdge::wait,
               .lost_drive = LostDrive::ignored,
               .axis_input = AxisInput::or_all_axes,
               .always_checked = 0},
              step);
}
