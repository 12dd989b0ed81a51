// Switches the simulation of a drive, and moves its model between the drive and the axis structure.

#include "drive_state.h"

#include "frame/axis_request.h"
#include "frame/block_frame.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

using SimulationCall = BlockCall<MC_KQ_Simulation_typ>;

enum : uint8_t
{
    sending = 10,
    waiting_for_answer = 20,
    waiting_for_status = 30
};

bool is_allowed(uint16_t mode, const DRX40AXIS_typ& axis)
{
    switch (mode) {
    case simulation_mode::on:
    case simulation_mode::off:
    case simulation_mode::read_model:
    case simulation_mode::write_model:
    case simulation_mode::write_model_and_on: return true;
    case simulation_mode::special_on: return axis.hw_info.drive_type < drive_type::emulated;
    default: return false;
    }
}

bool is_shown(uint16_t mode, const axis_simulation& simulation)
{
    if (mode == simulation_mode::read_model || mode == simulation_mode::write_model)
        return simulation.init_done == 1;
    if (mode == simulation_mode::off)
        return simulation.on == 0;
    return simulation.on == 1 || simulation.mode != 0; // a simulation of the deployment has no status bit
}

/// An axis has no state until its drive has started, and is Disabled then.
bool state_allows(uint16_t mode, const McObj& object)
{
    return mode == simulation_mode::read_model || object.axisState <= state_disabled;
}

Step take_inputs(SimulationCall& call, MC_KQ_Simulation_typ& block)
{
    block.ModeLatch = block.Mode;
    if (!is_real(call.axis()))
        return call.fail(error::axis_type_not_supported);
    if (!is_allowed(block.ModeLatch, call.axis()))
        return call.fail(error::input_parameter_invalid);
    if (!state_allows(block.ModeLatch, call.object()))
        return call.fail(error::axis_state_not_allowed);
    return call.go(sending);
}

Step send(SimulationCall& call, MC_KQ_Simulation_typ& block)
{
    if (!call.ready(check::ready))
        return Step::wait;
    const uint16_t mode = block.ModeLatch;
    const McObj& object = call.object();
    if ((mode == object.simulationMode || mode == simulation_mode::off) &&
        is_shown(mode, call.axis().simulation))
        return call.done();

    // Anybody's next command would clear the answer: the list lock keeps the others back until it has been read.
    const nc_axis_record& record = *object.ncObject->axis_record;
    AxisRequest request(block.AxisLatch, block.ListLockKey);
    if (!request)
        return Step::wait;
    if (!state_allows(mode, object)) // switched on while the block waited
        return call.fail(error::axis_state_not_allowed);
    if (!request.send(ncSIMULATION, mode, nullptr, call.fb_id(), record.command_done, record.command_error))
        return Step::wait;
    return call.go(waiting_for_answer, Step::wait);
}

Step take_answer(SimulationCall& call, MC_KQ_Simulation_typ& block)
{
    const nc_object& commanded = *call.object().ncObject;
    const bool manager_works = commanded.command_lock != 0; // before the answer: it may come in between
    const nc_axis_record& record = *commanded.axis_record;
    if (record.command_error != 0)
        return call.fail(error::drive_error);
    const bool answered = record.command_done != 0;
    if (!answered && manager_works)
        return Step::wait;
    call.release_list();
    // A command that needs no list lock, such as that of `MC_Power`, may have cleared the answer. The axis tells it then.
    if (!answered && !is_shown(block.ModeLatch, call.axis().simulation))
        return call.go(sending, Step::wait);
    const bool switched_on =
        block.ModeLatch == simulation_mode::on || block.ModeLatch == simulation_mode::special_on;
    call.object().simulationMode = switched_on ? block.ModeLatch : 0;
    return call.go(waiting_for_status);
}

Step step(SimulationCall& call, MC_KQ_Simulation_typ& block)
{
    switch (block.State) {
    case idle_state: return take_inputs(call, block);
    case sending: return send(call, block);
    case waiting_for_answer: return take_answer(call, block);
    default: return is_shown(block.ModeLatch, call.axis().simulation) ? call.done() : Step::wait;
    }
}

} // namespace
} // namespace motion_library

void MC_KQ_Simulation(MC_KQ_Simulation_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_KQ_Simulation}, step);
}
