// The four blocks that write or reset one part of the automat, each with one list. All that they send goes into the shadows too,
// since `MC_KQ_AutControl` and the start rely on them afterwards.

#include "cam/automat/data_writer.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cmath>

namespace motion_library::automat
{

namespace
{

// Shared by all four blocks. Other values, apart from idle_state, fall to the default branch of
// step, where channel setup is done.
enum : uint8_t
{
    sending = 10,
    waiting = 20
};

// ---- The common part

Step take_inputs(BlockCall<MC_KQ_InitAutPar_typ>& call, MC_KQ_InitAutPar_typ& block)
{
    // Converts and checks everything before the first list, so that a wrong input fails without
    // anything having been sent.
    if (!axesLinkable(block.MasterLatch, block.SlaveLatch))
        return call.fail(error::axis_invalid);
    if (is_coupled_by_block(call.object().axisState))
        return call.fail(error::init_axis_coupling_active);
    // Serves for the units only. The receive channel is added in send, after the channel setup.
    const MasterLink master = {block.MasterLatch, block.SlaveLatch, block.MasterParIDLatch};
    // The order of the arguments matters: std::max returns its first argument when that is NaN, so
    // the check for a finite speed below still finds it. The other way round, NaN would become 1.
    block.DriveMasterSpeed = std::max(master.to_speed(block.MaxMasterSpeed), 1.0F);
    if (!master.to_position(block.StartPosition, block.DriveStartPosition) ||
        !master.to_distance(block.StartInterval, block.DriveStartInterval) ||
        !master.to_position(block.StartDistance, block.DriveStartDistance) ||
        !std::isfinite(block.DriveMasterSpeed))
        return call.fail(error::input_parameter_invalid);
    // Works on the converted value: an interval that comes out as 0 or negative in drive units
    // becomes 1.
    block.DriveStartInterval = std::max(block.DriveStartInterval, 1);
    // The list is built in a later call, after the channel setup, so the remaining inputs are
    // latched as well.
    block.StartStateLatch = block.StartState;
    block.AddMasterLatch = block.AddMasterParID;
    block.AddSlaveLatch = block.AddSlaveParID;
    block.SlaveFactorLatch = block.SlaveFactorParID;
    block.EventLatch = block.EventParID;
    block.SlaveLatchParIDLatch = block.SlaveLatchParID;
    return call.go(channel_setup::sender);
}

Step send(BlockCall<MC_KQ_InitAutPar_typ>& call, MC_KQ_InitAutPar_typ& block, AutomatList& automat)
{
    // Checked again, because the axis may have been coupled while the channel was set up.
    if (is_coupled_by_block(call.object().axisState))
        return call.fail(error::init_axis_coupling_active);
    const MasterLink master = {block.MasterLatch, block.SlaveLatch, block.MasterParIDLatch,
                               block.ReceiveChannel};
    // The positions and the speed are in drive units already, so a failed conversion is not asked
    // for here.
    DataWriter writer(automat, master, false);
    automat.master(master.source());
    writer.start_position(block.DriveStartPosition);
    for (const uint8_t number : {1, 2, 3, 4})
        automat.relative_start(number, 0); // the interval may be shorter than the places that the drive has
    automat.set(aut::start_interval, block.DriveStartInterval).set(aut::start_state, block.StartStateLatch);
    automat.set(aut::start_distance, block.DriveStartDistance)
        .set(aut::max_master_speed, block.DriveMasterSpeed);
    writer.additive_axes(block.AddMasterLatch, block.AddSlaveLatch, Entering::everything);
    automat.set(aut::slave_factor_source, block.SlaveFactorLatch);
    // The block has one event source: number 1 gets it, and numbers 2 to 4 are set to 0 so that
    // none is left from earlier data.
    for (const uint8_t number : {1, 2, 3, 4})
        automat.event_source(number, number == 1 ? block.EventLatch : 0);
    automat.set(aut::slave_latch_source, block.SlaveLatchParIDLatch);
    // Publishing waits for the acceptance, so a list that was not accepted leaves the noted master
    // and start position as they were.
    return send_data(call, automat.list(), waiting, changes_parts(call.object()),
                     [&] { publish(master, block.DriveStartPosition, block.DriveMasterSpeed); });
}

// ---- A state

Step take_inputs(BlockCall<MC_KQ_InitAutState_typ>& call, MC_KQ_InitAutState_typ& block)
{
    // Latches the whole state in one call and goes straight to sending: this block does not set up
    // a channel for the master's position.
    if (!axesLinkable(block.MasterLatch, block.SlaveLatch))
        return call.fail(error::axis_invalid);
    // The inputs are gathered in the type that DataWriter takes, so this block and the one for
    // whole records convert a state through the same methods. Fields not named here are zero.
    const CamAutState_typ state = {.CamDataIndex = block.CamDataIndex,
                                   .MasterFactor = block.MasterFactor,
                                   .SlaveFactor = block.SlaveFactor,
                                   .CompMode = block.CompMode,
                                   .CompMasterDistance = block.CompMasterDistance,
                                   .CompSlaveDistance = block.CompSlaveDistance,
                                   .InitialRepetitions = block.InitialRepetitions,
                                   .Repetitions = block.Repetitions,
                                   .CompLimits = block.CompLimits,
                                   .CompMinMasterDistance = block.CompMinMasterDistance,
                                   .CompMinSlaveDistance = block.CompMinSlaveDistance,
                                   .CompMaxSlaveDistance = block.CompMaxSlaveDistance,
                                   .CompMinSlaveVelocity = block.CompMinSlaveVelocity,
                                   .CompMaxSlaveVelocity = block.CompMaxSlaveVelocity,
                                   .CompMaxAccel1 = block.CompMaxAccel1,
                                   .CompMaxAccel2 = block.CompMaxAccel2,
                                   .CompJoltTime = block.CompJoltTime};
    // The latch holds the fields in front of MasterParID, byte for byte. A field added or moved
    // there changes the offset and stops the build instead of shifting values silently.
    static_assert(sizeof(block.StateLatch) == offsetof(CamAutState_typ, MasterParID));
    std::memcpy(block.StateLatch, &state, sizeof(block.StateLatch));
    block.StateIndexLatch = block.StateIndex;
    return call.go(sending);
}

Step send(BlockCall<MC_KQ_InitAutState_typ>& call, MC_KQ_InitAutState_typ& block, AutomatList& automat)
{
    // Read once, so that the check for a coupling and the choice of a lock for a running automat
    // rest on the same state.
    const uint16_t axis_state = call.object().axisState;
    if (is_coupled_by_block(axis_state))
        return call.fail(error::init_axis_coupling_active);
    // MasterParID lies behind the latched bytes, so the copy that follows fills the fields in
    // front of it and leaves it as set here.
    CamAutState_typ state = {.MasterParID = block.MasterParIDLatch};
    std::memcpy(&state, block.StateLatch, sizeof(block.StateLatch));
    const bool runs = axis_state == state_cam_automat;
    DataWriter writer(automat, {block.MasterLatch, block.SlaveLatch}, runs);
    // An automat that is already locked needs no second lock.
    if (runs && !automat.is_locked()) // a pass may begin between any two of the values
        automat.begin_change(automat_lock::until_next_state);
    // Comes before the conversions, since the master of the chosen state gives their units.
    writer.choose(block.StateIndexLatch, state);
    automat.enter_state_index();
    // State 0 has no cam or compensation to enter: its list carries the index without the
    // parameters below.
    if (block.StateIndexLatch != 0) {
        writer.state_master(state);
        automat.set(aut::repetitions, state.Repetitions);
        writer.initial_repetitions(state);
        writer.cam(state);
        writer.compensation(state);
        writer.distances(state);
        writer.entry_distance(state);
        // 0 enters no limits, 1 enters those of the user, and larger values are refused. The
        // refusal comes after the list has been filled but before it is sent, so the drive gets
        // nothing of it.
        if (state.CompLimits == 1)
            writer.own_limits(state);
        if (state.CompLimits > 1 || !writer.all_converted())
            return call.fail(error::input_parameter_invalid);
    }
    automat.end_change();
    // Nothing is published, because a state changes neither the master of the automat nor its
    // start position.
    return send_data(call, automat.list(), waiting, changes_parts(call.object()), [] {});
}

// ---- An event

Step take_inputs(BlockCall<MC_KQ_InitAutEvent_typ>& call, MC_KQ_InitAutEvent_typ& block)
{
    block.StateIndexLatch = block.StateIndex;
    block.EventIndexLatch = block.EventIndex;
    // Filled by position: type, attribute, action, next state.
    block.EventLatch = {block.Type, block.Attribute, block.Action, block.NextState};
    return call.go(sending);
}

Step send(BlockCall<MC_KQ_InitAutEvent_typ>& call, MC_KQ_InitAutEvent_typ& block, AutomatList& automat)
{
    // Stricter than the block for a state: a running automat is refused too, and no lock is taken
    // for the change.
    if (is_coupled_by_block(call.object().axisState) || call.object().axisState == state_cam_automat)
        return call.fail(error::init_axis_coupling_active);
    const CamAutEvent_typ& event = block.EventLatch;
    // Picks the place first; the four values that follow belong to this state and event.
    automat.state(block.StateIndexLatch).event(block.EventIndexLatch);
    automat.set(aut::type, event.Type).set(aut::attribute, event.Attribute);
    automat.set(aut::action, event.Action).set(aut::next_state, event.NextState);
    return send_data(call, automat.list(), waiting, changes_parts(call.object()), [] {});
}

// ---- The reset

bool may_be_reset(const McObj& slave)
{
    // The high byte of the axis state is the PLCopen state. Synchronized motion forbids a reset,
    // with the one cyclic state as the exception.
    return slave.axisState >> 8 != plcopen_state::synchronized_motion ||
           slave.axisState == state_cyclic_without_override;
}

Step take_inputs(BlockCall<MC_KQ_ResetAutPar_typ>& call, MC_KQ_ResetAutPar_typ& block)
{
    using namespace automat_select;
    if (!may_be_reset(call.object()))
        return call.fail(error::axis_state_not_allowed);
    // The low byte chooses the common part and the high byte the states: 0x0305 gives 5 for the
    // common part and 3 for the states.
    const uint16_t select = block.ResetSelect;
    const uint8_t states = block.StatesLatch = static_cast<uint8_t>(select >> 8);
    const uint8_t common = block.CommonLatch = static_cast<uint8_t>(select);
    // Choosing no states is valid only together with the common part, so a reset of nothing at all
    // is refused.
    const bool valid = (common == common_part || common == none) &&
                       (states < automat_states || states == all || (states == none && common != none));
    return valid ? call.go(sending) : call.fail(error::input_parameter_invalid);
}

Step send(BlockCall<MC_KQ_ResetAutPar_typ>& call, MC_KQ_ResetAutPar_typ& block, AutomatList& automat)
{
    if (!may_be_reset(call.object()))
        return call.fail(error::axis_state_not_allowed);
    if (block.CommonLatch == automat_select::common_part)
        automat.reset_common();
    // Resets one state or all of them; when no states are chosen, neither comparison holds and the
    // loop enters nothing.
    for (uint8_t state = 0; state < automat_states; ++state) {
        if (block.StatesLatch == state || block.StatesLatch == automat_select::all)
            automat.reset_state(state);
    }
    // Does without send_data, so the acceptance of the list does not touch autParFbId. It changes
    // in data_done, when the drive has answered.
    return call.send(automat.list(), ListKind::setup_no_shadows, waiting, with_drive_blocks);
}

// ---- All four

template <class Block>
Step step(BlockCall<Block>& call, Block& block)
{
    // Overloads for the type of the block supply take_inputs and send; the sequence itself is the
    // same for all four.
    switch (block.State) {
    case idle_state: return take_inputs(call, block);
    case sending: {
        if (!call.ready(check::initialised))
            return Step::wait;
        ParameterList list = call.list();
        // Without a list the block stays in this state and tries again on the next call.
        if (!list)
            return Step::wait;
        AutomatList automat(list, call.axis(), Entering::everything);
        // A lock left behind is released in the same list, ahead of the values that send enters.
        return send(call, block, automat.release_left_lock());
    }
    case waiting: return after_data(call, done_state);
    default:
        // Decided at compile time: link_master is instantiated only for a block that has a
        // SendChannel, and the others need no channel members.
        if constexpr (requires { block.SendChannel; })
            return link_master(call, block.MasterParIDLatch, sending);
        return Step::wait;
    }
}

} // namespace
} // namespace motion_library::automat

using namespace motion_library;

void MC_KQ_InitAutPar(MC_KQ_InitAutPar_typ* block)
{
    // The only one of the four that sets on_edge, and also the only one whose inputs lead into the
    // channel setup.
    run_block(*block, {.fb_id = fb_id::MC_KQ_InitAutPar, .on_edge = OnEdge::wait},
              automat::step<MC_KQ_InitAutPar_typ>);
}

void MC_KQ_InitAutState(MC_KQ_InitAutState_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_InitAutState}, automat::step<MC_KQ_InitAutState_typ>);
}

void MC_KQ_InitAutEvent(MC_KQ_InitAutEvent_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_InitAutEvent}, automat::step<MC_KQ_InitAutEvent_typ>);
}

void MC_KQ_ResetAutPar(MC_KQ_ResetAutPar_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_ResetAutPar}, automat::step<MC_KQ_ResetAutPar_typ>);
}
