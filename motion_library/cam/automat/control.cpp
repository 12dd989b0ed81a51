// MC_KQ_AutControl: writes the whole automat with a list for each state, and commands it.

#include "cam/automat/automat_run.h"
#include "cam/automat/data_writer.h"
#include "frame/axis_rest.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/limits.h"

namespace motion_library::automat
{

namespace
{

using Block = MC_KQ_AutControl_typ;
using Call = BlockCall<Block>;

// The block sends the common part first and then one list for each state: every data_answer leads
// back to sending_state until send_next_state() finds no further state.
enum : uint8_t
{
    clearing = 30,
    clear_answer,
    sending_common_part,
    sending_state,
    data_answer
};

// The index here also selects ValueOffset in set_up_values() and the output in show_values(), so
// the order must be the same in all three.
constexpr Slot values_read[] = {Slot::automat_status, Slot::automat_actual_state,
                                Slot::automat_actual_cam_type};

// Decides how much of the data may be written: events, for instance, are left out while the
// automat is active.
bool is_active(const Block& block) { return block.Status >= automat_status::running; }

/// Returns whether the slave follows the automat of a coupling, also when it only does so until the event of another block comes.
bool is_coupled(const Block& block)
{
    const McObj& slave = object_of(block.SlaveLatch);
    // An automat of a coupling that is only standing by does not count, so its data and signals
    // may still be written. It counts from the status running on, if an event may still come.
    return is_coupled_by_block(slave.axisState) ||
           (slave.automatOfCoupling && may_have_event(slave) && is_active(block));
}

// Converted anew for each start and halt, so a changed Deceleration input counts for the next
// command without a new `Enable`.
float deceleration_of(const Block& block)
{
    float deceleration = to_drive_speed(object_of(block.SlaveLatch).modulo, block.Deceleration);
    CopyDecelLimit(block.SlaveLatch, deceleration);
    return deceleration;
}

void note_inputs(Block& block)
{
    note_start(block, block.Start, block.Restart);
    edge::note(block.StopLatch, block.Stop);
    // DataInitialized falls in the very call in which the edge comes, before the block's state has
    // done anything about it.
    if (edge::note(block.InitLatch, block.InitAutData))
        block.DataInitialized = false;
    const auto signals =
        static_cast<uint8_t>(block.Signal1 | block.Signal2 << 1 | block.Signal3 << 2 | block.Signal4 << 3);
    // Collects changes until a list can carry them. If Signals was 1 and the inputs now give 2,
    // bit 2 is added to SignalsToSet and bit 1 to SignalsToReset. Bits of earlier calls stay until
    // they are sent.
    block.SignalsToSet |= signals & ~block.Signals;
    block.SignalsToReset |= block.Signals & ~signals;
    block.Signals = signals;
}

// ---- From `Enable` to `Valid`

Step begin(Call& call, Block& block)
{
    // Runs with each call until the axis is initialised, and forgets the previous run each time.
    // Edges from before that moment are therefore not collected.
    block.MasterLatch = nullptr;
    block.StartLatch = block.StopLatch = block.RestartLatch = block.InitLatch = 0;
    block.Signals = block.SignalsToSet = block.SignalsToReset = 0;
    // Matches what clear_signals() sends to the drive. If the LockMode input asks for anything
    // else, watch() sees the difference and sends it.
    block.LockLatch = automat_lock::none;
    block.StartToken = 0;
    // Has to follow the clearing: with Signals at 0 a signal input that is already set counts as
    // risen and will be sent once the block is valid.
    note_inputs(block);
    return call.axis_initialised() ? call.go(clearing) : Step::wait;
}

Step clear_signals(Call& call)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // A slave that is already coupled keeps its lock and signals, since clearing them would
    // interfere with the running movement.
    if (is_coupled_by_block(call.object().axisState))
        return call.go(cyclic_setup::read);
    // Brings the drive to the state that begin() has assumed: no lock and no signal set.
    AutomatList(list, call.axis()).lock(automat_lock::none).reset_signals(automat_signal::all);
    return call.send(list, ListKind::setup_no_shadows, clear_answer);
}

Step set_up_values(Call& call, Block& block)
{
    CyclicReadRequest request = read_request(call);
    for (size_t i = 0; i < std::size(values_read); ++i)
        request.entry[i] = automat_read<uint8_t>(block.SlaveLatch, values_read[i], block.ValueOffset[i]);
    // Taken before the reading is set up. The state fresh_values waits until every record has been
    // served since this mark, and only then lets watch() set `Valid`.
    block.CyclicMark = cyclic_mark(block.SlaveLatch);
    return set_up_reading(call, request, fresh_values);
}

/// Returns false when the drive has been restarted since the block was last called.
bool show_values(Block& block)
{
    // Same order as values_read. The values are copied one by one, so the first outputs may
    // already be new when a later value turns out to be missing.
    uint8_t* const shown[] = {&block.Status, &block.ActualStateIndex, &block.ActualCamType};
    for (size_t i = 0; i < std::size(values_read); ++i) {
        const uint16_t parameter = par_id(object_of(block.SlaveLatch), values_read[i]);
        const auto value = cyclic_value<uint8_t>(block.SlaveLatch, parameter, block.ValueOffset[i]);
        if (!value)
            return false;
        *shown[i] = *value;
    }
    return true;
}

// ---- The data

MasterLink master_link(const Block& block)
{
    // Built anew at each use, because take_data() may choose another master and ReceiveChannel
    // belongs to the linking that follows it.
    return {block.MasterLatch, block.SlaveLatch, block.Data.Common.MasterParID, block.ReceiveChannel};
}

// Starts the transfer of new data: copy, check, then the link to the master, which ends in
// sending_common_part.
Step take_data(Call& call, Block& block)
{
    block.DataInitialized = false;
    const CamAutData_typ* const data = block.AutData;
    if (data == nullptr)
        return call.fail(error::data_address_invalid);
    // Sending takes many calls, one list after the other. The copy keeps the lists consistent even
    // if the user changes his structure meanwhile, and the corrections below don't reach the
    // user's data.
    block.Data = *data;
    CamAutCommon_typ& common = block.Data.Common;
    if (const uint16_t error = take_common_part(common, block.SlaveLatch, block.MasterLatch))
        return call.fail(error);
    // A smaller speed, also 0 or a negative one, is raised to 1.
    common.MaxMasterSpeed = std::max(common.MaxMasterSpeed, 1.0F);
    if (is_coupled(block))
        return call.fail(error::movement_not_allowed);
    return call.go(channel_setup::sender);
}

void add_common_part(const Block& block, AutomatList& automat, DataWriter& writer)
{
    const CamAutCommon_typ& common = block.Data.Common;
    automat.master(master_link(block).source());
    writer.start_position(writer.start_in_period(common));
    writer.intervals(common);
    writer.start_distance_and_speed(common);
    automat.set(aut::start_state, common.StartState);
    writer.additive_axes(common.AddMasterParID, common.AddSlaveParID, Entering::everything);
    writer.sources(common);
    writer.start_mode(common);
    writer.release_state_masters(block.Data);
}

void add_state(const Block& block, AutomatList& automat, DataWriter& writer)
{
    const CamAutState_typ& state = block.Data.State[block.NextState];
    writer.choose(block.NextState, state);
    automat.enter_state_index();
    // State 0 has no cam or compensation of its own here; only its events are written.
    if (block.NextState != 0)
        writer.parameters(state, PlainEntry::as_written);
    // Events are entered only while the automat is not active. A state marked with Skip keeps the
    // events that the drive has.
    for (uint8_t index = 0; index < automat_events && !is_active(block) && state.Skip == 0; ++index)
        writer.event(index, state.Event[index]);
}

Step send_part(Call& call, Block& block)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // take_data() has checked this already, but the slave may have been coupled between two lists.
    if (is_coupled(block))
        return call.fail(error::movement_not_allowed);
    const bool is_common = block.State == sending_common_part;
    const MasterLink master = master_link(block);
    AutomatList automat(list, call.axis(), Entering::everything);
    automat.release_left_lock();
    McObj& slave = call.object();
    const bool is_virtual = !is_real(call.axis());
    const bool follows_others = is_common && !has_own_data(slave);
    if (follows_others && !is_active(block) && (is_virtual || slave.automatOfCoupling))
        automat.set_function_mode_of_user();
    if (follows_others && slave.automatOfCoupling) // its last command may still wait for the end of a pass
        automat.reset_signals(automat_signal::all & ~block.Signals);
    // The last argument tells the writer that the automat is active. It then leaves out by itself
    // the parameters that it does not enter in that case.
    DataWriter writer(automat, master, is_active(block));
    if (is_common)
        add_common_part(block, automat, writer);
    else
        add_state(block, automat, writer);
    // The writer goes on after a failed conversion and only remembers it, so this question must
    // come after the last entry and before sending.
    if (!writer.all_converted())
        return call.fail(error::input_parameter_invalid);
    // NextState moves on inside the callback and not here, so that a list that is not yet sent is
    // built again for the same state.
    return send_data(call, list, data_answer, changes_parts(slave), [&] {
        const CamAutCommon_typ& common = block.Data.Common;
        // Without a reset: that of an earlier writer may have reached the shadows but never the drive. The states of a virtual
        // slave have the limits of its last movement.
        if (follows_others && (is_virtual || slave.autParFbId != 0))
            distrust_states(slave.automat);
        if (is_common)
            publish(master, writer.start_in_period(common), master.to_speed(common.MaxMasterSpeed));
        // The common part is followed by state 0, then 1, 2 and so on.
        block.NextState = is_common ? 0 : block.NextState + 1;
    });
}

// Looks for the next state to send, and finishes the transfer when there is none.
Step send_next_state(Call& call, Block& block)
{
    const auto is_used = [](const CamAutState_typ& state) {
        return state.CamDataIndex != 0 && state.Skip == 0;
    };
    // State 0 is sent in any case. From 1 on unused states are passed over: if 3 and 4 have no cam
    // and 5 has one, NextState goes from 3 to 5.
    while (block.NextState != 0 && block.NextState < automat_states &&
           !is_used(block.Data.State[block.NextState]))
        ++block.NextState;
    if (block.NextState < automat_states)
        return send_part(call, block);
    // Marks the data as written by this block. refusal_of_start() relies on it through
    // has_user_data(), and it is set only after the last list has been answered.
    call.object().autParFbId = call.fb_id();
    call.release_list();
    // If InitAutData has risen again during the transfer, the data just sent are already out of
    // date and are not reported as initialised.
    block.DataInitialized = !edge::waits(block.InitLatch);
    call.report(MC_TRC_FB_DONE);
    return call.go(watching, Step::wait);
}

// ---- Commands

/// Returns 0, or why the slave does not take the start or restart.
uint16_t refusal_of_start(const Block& block, bool restarts)
{
    const McObj& slave = object_of(block.SlaveLatch);
    if (slave.axisState == state_error_stop)
        return error::drive_error;
    if (slave.axisState == state_stopping)
        return error::aborted_by_other_block;
    // A restart needs a real axis without the automat of a coupling, either at standstill or with
    // its automat standing by. A start is judged by may_start() alone.
    const bool may_restart = is_real(*block.SlaveLatch) && !slave.automatOfCoupling &&
                             (slave.axisState == state_standstill || block.Status == automat_status::standby);
    if (!(restarts ? may_restart : may_start(slave)))
        return error::movement_not_allowed;
    return has_user_data(slave) ? 0 : error::automat_data_not_initialized;
}

Step send_pending_commands(Call& call, Block& block)
{
    const bool starts = edge::waits(block.StartLatch);
    const bool restarts = edge::waits(block.RestartLatch);
    if (starts || restarts) {
        // Only movements need the controller on and the axis homed; signals and the lock are sent
        // without that.
        if (!call.ready(check::controller_on | check::homed))
            return Step::wait;
        if (const auto step = hindrance_by_master(call))
            return *step;
    }
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    if (starts || restarts) {
        if (const uint16_t error = refusal_of_start(block, restarts))
            return call.fail(error);
    }
    // Holds for signals and the lock as well, not only for a start.
    if (is_coupled(block))
        return call.fail(error::axis_state_not_allowed);

    // A signal that has risen and fallen again is reset by the next list.
    const uint8_t lock_mode = block.LockMode;
    // If a signal rose and fell before a list was free, Signals is 0 and both collections hold 1.
    // Then set = 1 and reset = 1 & ~(1 & ~0) = 0, so the pulse is not lost, and the reset follows
    // with the next list. If it fell and rose, Signals is 1 and both go out together.
    const uint8_t set = block.SignalsToSet;
    const uint8_t reset = block.SignalsToReset & ~(set & ~block.Signals);
    AutomatList automat(list, call.axis());
    if (lock_mode != block.LockLatch)
        add_lock(automat, call.axis(), lock_mode, starts || restarts);
    // Comes before the set: a signal that has fallen and risen again is in both masks and must end
    // up set.
    if (reset != 0)
        automat.reset_signals(reset);
    if (set != 0)
        automat.set_signals(set);
    std::optional<ShiftReset> shifts;
    if (starts && !(shifts = ResetPhaseAndOffsetShift(&call.axis(), list)))
        return Step::wait;
    if (starts || restarts)
        add_start(automat, call.axis(), starts ? ncSTART : automat_restart, deceleration_of(block));
    if (list.count() == 0)
        return Step::wait;

    const Step step = send_commands(call, list, starts || restarts ? ListKind::movement : ListKind::setup,
                                    starts || restarts);
    if (!was_sent(block))
        return step;
    if (shifts)
        note_shift_reset(&call.axis(), *shifts);
    block.LockLatch = lock_mode;
    // Only the bits that were in this list are removed. A reset held back above stays and gives
    // watch() a reason to send again.
    block.SignalsToSet &= ~set;
    block.SignalsToReset &= ~reset;
    edge::take(block.StartLatch);
    edge::take(block.RestartLatch);
    return step;
}

Step watch(Call& call, Block& block)
{
    const bool has_axis = automat_has_axis(call.object());
    if (!call.enabled())
        return shut_down(call);
    block.Valid = true;
    // The error that ends an automat also takes its status back.
    if (call.object().axisState == state_error_stop && (is_active(block) || block.StartToken != 0))
        return call.fail(error::drive_error);
    // Without the axis the last start is over. A later error stop is then no longer reported as an
    // error of this block's movement, unless the automat is still active.
    if (!has_axis)
        block.StartToken = 0;

    const int commands = edge::waits(block.StopLatch) + edge::waits(block.InitLatch) +
                         edge::waits(block.StartLatch) + edge::waits(block.RestartLatch);
    if (commands > 1)
        return call.fail(error::multiple_commands_not_possible);
    if (edge::waits(block.InitLatch)) {
        // InitLatch stays waiting here. The list with the lock goes first, LockLatch then equals
        // LockMode, and the next pass through watch() takes the data.
        if (block.LockMode != block.LockLatch) // it counts for the data that come with it
            return send_pending_commands(call, block);
        edge::take(block.InitLatch);
        return take_data(call, block);
    }
    if (edge::waits(block.StopLatch)) {
        // The stop keeps its latch until the axis is ready, and is not lost.
        if (!call.ready(check::controller_on | check::homed))
            return Step::wait;
        edge::take(block.StopLatch);
        return has_axis ? call.go(halting) : call.fail(error::movement_not_allowed);
    }
    // Stop and init have returned above, so commands can only stand for a start or restart here.
    const bool has_entries = commands != 0 || (block.SignalsToSet | block.SignalsToReset) != 0 ||
                             block.LockMode != block.LockLatch;
    return has_entries ? send_pending_commands(call, block) : Step::wait;
}

Step step(Call& call, Block& block)
{
    if ((block.Valid || block.State == watching) && !show_values(block))
        return call.fail_at_once(error::connection_lost);
    switch (block.State) {
    case idle_state: return begin(call, block);
    case clearing: return clear_signals(call);
    case clear_answer: return call.after_list(cyclic_setup::read, error::drive_error);
    // Named one by one, because default belongs to the linking of the master in this block.
    case cyclic_setup::read:
    case cyclic_setup::read_list:
    case cyclic_setup::read_confirmation: return set_up_values(call, block);
    case fresh_values:
        return every_record_served(block.SlaveLatch, block.CyclicMark) ? call.go(watching) : Step::wait;
    case watching: return watch(call, block);
    case sending_common_part: return send_part(call, block);
    case sending_state: return send_next_state(call, block);
    case data_answer: return after_data(call, sending_state);
    case command_answer:
    case start_answer: return take_command_answer(call);
    case halting:
        return send_halt(call,
                         [&](ParameterList& list) { add_halt(list, call.axis(), deceleration_of(block)); });
    case halt_answer: return take_halt_answer(call);
    case coming_to_rest: return come_to_rest(call);
    default: return link_master(call, block.Data.Common.MasterParID, sending_common_part);
    }
}

} // namespace
} // namespace motion_library::automat

void MC_KQ_AutControl(MC_KQ_AutControl_typ* block)
{
    using namespace motion_library;
    unless_idle(*block, [=] {
        automat::note_inputs(*block);
        run_block(*block, automat::run_rules<MC_KQ_AutControl_typ>(fb_id::MC_KQ_AutControl), automat::step,
                  block->DataInitialized);
        // While the axis is still being brought to rest the outputs already fall, either because
        // `Enable` has gone or because an error waits to be shown. The comparison depends on the
        // numeric order of the states.
        if (block->State >= automat::halting && (!block->Enable || block->DeferredError != 0))
            block->Valid = block->DataInitialized = false;
        if (!block->Valid)
            block->ActualStateIndex = block->ActualCamType = 0;
    });
}
