// MC_KQ_InitAutData: walks through the chosen parts of a record and sends what has changed, in as many lists as that takes.

#include "cam/automat/automat_run.h"
#include "cam/automat/data_writer.h"

#include "function_block_ids.h"

#include <bit>
#include <utility>

namespace motion_library::automat
{

namespace
{

using Block = MC_KQ_InitAutData_typ;
using Call = BlockCall<Block>;

// Any value without a case in step is handed to link_master as channel setup, so a state added
// here needs its own case there.
enum : uint8_t
{
    sending = 10,
    part_answer,
    last_answer,
    // Follows the last list only when one of the lists has locked the drive.
    releasing_start_state,
    start_state_answer,
    // No step leads here; run_block gets this value as the state to halt in.
    unlocking,
    unlock_answer
};

// The choice of one run, kept as raw bytes in block.Selected between the calls. Its size must
// equal that of the latch, and take_inputs fills it by position, so the order of the fields
// counts.
struct Selection
{
    uint8_t common, state, event, state_count, lock_mode, force;

    // Keeps first_state and a single event inside their arrays. Choosing only events for all
    // states at once is refused; a state_count of 0 passes and means no limit.
    bool is_valid() const
    {
        using namespace automat_select;
        return (common == common_part || common == none) && (state < automat_states || state == all) &&
               (event < automat_events || event >= none) && !(event == events_only && state == all) &&
               state_count < automat_states && lock_mode <= automat_lock::until_action;
    }
    // A single event index, like events_only, leaves the parameters of the state alone.
    bool has_parameters() const { return event == automat_select::all || event == automat_select::none; }
    bool has_event(uint8_t index) const { return event == index || event >= automat_select::events_only; }
    // True only for a walk that replaces the parameters of the whole automat. Then masters can be
    // taken back ahead of the walk, because no state is left out by the selection.
    bool writes_all_states() const
    {
        return state == automat_select::all && state_count == 0 && has_parameters();
    }
    uint8_t first_state() const { return state == automat_select::all ? 0 : state; }
    // One past the last state: a choice of state 3 gives the range 3 to 4 and so one pass of the
    // loop.
    uint8_t end_of_states() const { return state == automat_select::all ? automat_states : state + 1; }
};

/// What is to be entered next.
struct Progress
{
    bool common_part;
    uint8_t state;
    int8_t event; ///< -1 = the state's parameters
    uint8_t states_done;
};

// Reads the latched choice and not the inputs, which the caller may have changed since the first
// list.
Selection selection_of(const Block& block) { return std::bit_cast<Selection>(block.Selected); }

void store(Progress progress, Block& block) { std::memcpy(block.Progress, &progress, sizeof(progress)); }

// Asked on the start of the block and again before a data list, since the axis state can change in
// between. A running automat may be written only when it already holds its own data.
bool may_be_written(const McObj& slave)
{
    return !is_coupled_by_block(slave.axisState) &&
           (slave.axisState != state_cam_automat || has_own_data(slave));
}

// Latches choice and record, so that lists sent over several calls all come from the same data,
// and sets the walk to its beginning.
Step take_inputs(Call& call, Block& block)
{
    block.MasterLatch = nullptr;
    block.DriveLocked = block.HasReset = false;
    if (!may_be_written(call.object()))
        return call.fail(error::init_axis_coupling_active);
    const Selection selection = {block.CommonSelect, block.StateSelect, block.EventSelect,
                                 block.StateCount,   block.LockMode,    block.Force};
    if (!selection.is_valid())
        return call.fail(error::input_parameter_invalid);
    const CamAutData_typ* const data = block.AutData;
    if (data == nullptr)
        return call.fail(error::data_address_invalid);
    std::memcpy(block.Selected, &selection, sizeof(selection));
    block.Data = *data;

    CamAutCommon_typ& common = block.Data.Common;
    const bool with_common = selection.common == automat_select::common_part;
    // The master is replaced only when the common part is not to be written. Otherwise an invalid
    // one stays in the record for take_common_part to judge.
    if (uint16_t unused = 0; !with_common && !axisValid(common.Master, nullptr, unused))
        common.Master = block.SlaveLatch; // only its units count
    if (const uint16_t error = take_common_part(common, block.SlaveLatch, block.MasterLatch))
        return call.fail(error);
    // For state 3 the walk begins at state 3, event -1, with no state done. The link to the master
    // is needed only when the common part is sent.
    store({.common_part = with_common, .state = selection.first_state(), .event = -1}, block);
    return call.go(with_common ? channel_setup::sender : uint8_t{sending});
}

void add_common_part(const Block& block, const MasterLink& master, AutomatList& automat, DataWriter& writer)
{
    const CamAutCommon_typ& common = block.Data.Common;
    // On CAN the additive axes are entered even without Force; the other values still follow the
    // mode of the list.
    const bool forced =
        selection_of(block).force != 0 || master.slave->head.interface_type == interface_type::can;
    automat.master(master.source());
    writer.start_position(writer.start_in_period(common));
    writer.start_mode(common);
    writer.intervals(common);
    automat.set(aut::start_state, common.StartState);
    writer.start_distance_and_speed(common);
    writer.additive_axes(common.AddMasterParID, common.AddSlaveParID,
                         forced ? Entering::everything : Entering::changes);
    writer.sources(common);
}

/// Goes on in the state that `at` names. Returns false when the list is full.
bool add_state(const Block& block, Progress& at, AutomatList& automat, DataWriter& writer)
{
    const Selection selection = selection_of(block);
    const CamAutState_typ& state = block.Data.State[at.state];
    const CamAutStateShadow& drive = object_of(block.SlaveLatch).automat.state[at.state];
    // A state without a cam is still written when the drive holds one, so that the old cam does
    // not stay. Skipped states return before the count and do not use up StateCount.
    if (state.Skip == 1 || (at.state != 0 && state.CamDataIndex == 0 && drive.camDataIndex == 0))
        return true;
    // Needed on resuming too: the writer is new for this list and knows neither the state nor its
    // units.
    writer.choose(at.state, state);
    if (at.event < 0) {
        // Asks for room for the whole state first, so its parameters are not split. The event
        // stays -1 and the next list tries again.
        if (!automat.has_room(AutomatPart::state))
            return false;
        if (at.state != 0 && selection.has_parameters())
            writer.parameters(state, PlainEntry::at_begin);
        // Notes that the parameters are in. If the list fills up at event 2, the next one goes on
        // with event 2 and does not enter them again.
        at.event = 0;
    }
    for (; at.event < automat_events; ++at.event) {
        const CamAutEvent_typ& event = state.Event[at.event];
        // An event that is empty in the record but set in the drive counts as in use, so it gets
        // overwritten.
        const bool in_use =
            event.Type != automat_event::none || drive.event[at.event].type != automat_event::none;
        if (!in_use || !selection.has_event(at.event))
            continue;
        if (!automat.has_room(AutomatPart::event))
            return false;
        writer.event(at.event, event);
    }
    ++at.states_done;
    return true;
}

/// Returns false when the list is full.
bool add_states(const Block& block, Progress& at, AutomatList& automat, DataWriter& writer)
{
    const Selection selection = selection_of(block);
    // Holds only at the beginning of the walk. A list that resumes in a later state must not take
    // back masters that were entered meanwhile.
    if (at.state == 0 && at.event < 0 && selection.writes_all_states())
        writer.release_state_masters(block.Data);
    for (; at.state < selection.end_of_states(); ++at.state, at.event = -1) {
        // With a count of 2 and state 1 skipped, states 0 and 2 are written and the walk ends
        // before state 3.
        if (selection.state_count != 0 && at.states_done == selection.state_count)
            break;
        if (!add_state(block, at, automat, writer))
            return false;
    }
    return true;
}

/// Returns the lock that the data need: none before the first start. A halted automat goes on from state to state while its master
/// moves, and a restarted pass needs values that belong together.
uint8_t needed_lock(const Block& block, const McObj& slave)
{
    // A lock without writerLock is not one that this block has noted as its own, so it counts as
    // the user's.
    const bool locked_by_user = slave.automat.lock != automat_lock::none && !slave.automat.writerLock;
    return slave.automat.wasStarted || locked_by_user ? selection_of(block).lock_mode : automat_lock::none;
}

// Builds one list per pass from the latched data and the stored progress. Progress is stored only
// on acceptance, so a list that was not accepted is built again from the same place.
Step send_next_list(Call& call, Block& block)
{
    if (!call.axis_initialised())
        return Step::wait;
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    if (!may_be_written(call.object()))
        return call.fail(error::init_axis_coupling_active);
    const bool changes_data = has_own_data(call.object());
    // The reset travels in a list of its own, and its answer leads back here. HasReset lets the
    // data follow even while has_own_data still returns false.
    if (!changes_data && !block.HasReset) {
        AutomatList(list, call.axis()).reset_for_data_of_user();
        const Step step = call.send(list, ListKind::setup, part_answer);
        block.HasReset = block.State == part_answer;
        return step;
    }

    const Selection selection = selection_of(block);
    const CamAutCommon_typ& common = block.Data.Common;
    const MasterLink master = {block.MasterLatch, block.SlaveLatch, common.MasterParID, block.ReceiveChannel};
    AutomatList automat(list, call.axis(), selection.force != 0 ? Entering::everything : Entering::changes);
    DataWriter writer(automat, master, call.object().axisState == state_cam_automat);

    auto at = std::bit_cast<Progress>(block.Progress);
    // Cleared in the local copy, which is stored on acceptance: the common part goes into one
    // accepted list and not into those after it.
    const bool with_common = std::exchange(at.common_part, false);
    const uint8_t lock = needed_lock(block, call.object());
    if (!block.DriveLocked)
        automat.release_left_lock().begin_change(lock);
    if (with_common)
        add_common_part(block, master, automat, writer);
    const bool last = add_states(block, at, automat, writer);
    if (!writer.all_converted())
        return call.fail(error::input_parameter_invalid);
    // If an earlier list has locked the drive and end_change returns false for the last one, the
    // unlocking is entered here.
    if (last && !automat.end_change() && block.DriveLocked)
        automat.lock(automat_lock::none);

    const auto publish_master = [&] {
        if (with_common)
            publish(master, writer.start_in_period(common), master.to_speed(common.MaxMasterSpeed));
    };
    // Nothing differs from what the drive has, so there is no answer to wait for. Master and start
    // position are published all the same.
    if (list.count() == 0) {
        publish_master();
        return data_done(call);
    }
    return send_data(call, list, last ? last_answer : part_answer, changes_data, [&] {
        publish_master();
        store(at, block);
        // Must not be a plain assignment. Once writerLock is set, needed_lock no longer sees a
        // user's lock and may return none for the next list, although the drive is still locked.
        block.DriveLocked |= lock != automat_lock::none;
        call.object().automat.writerLock = block.DriveLocked;
    });
}

/// The next state comes too late for the one that a start begins with: somebody else may write before, and then nobody knows its
/// values.
Step release_start_state(Call& call, const Block& block)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    AutomatList automat(list, call.axis());
    if (selection_of(block).lock_mode == automat_lock::until_next_state && !automat_has_axis(call.object()))
        put_start_state_in_force(automat, call.object().automat);
    // With nothing to put in force, the block is done without another list.
    return list.count() == 0 ? data_done(call) : call.send(list, ListKind::setup, start_state_answer);
}

/// A drive that stayed locked would take the next data without effect.
Step unlock_drive(Call& call)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    AutomatList(list, call.axis()).lock(automat_lock::none);
    return call.send(list, ListKind::setup_no_shadows, unlock_answer);
}

Step step(Call& call, Block& block)
{
    switch (block.State) {
    case idle_state: return take_inputs(call, block);
    case sending: return send_next_list(call, block);
    case part_answer: return after_data(call, sending);
    case last_answer:
        return after_data(call, block.DriveLocked ? uint8_t{releasing_start_state} : done_state);
    case releasing_start_state: return release_start_state(call, block);
    case start_state_answer: return after_data(call, done_state);
    case unlocking: return unlock_drive(call);
    // A refusal or an error ends the halt as well; only a pending answer keeps the block waiting.
    case unlock_answer: return call.take_answer() == ListAnswer::pending ? Step::wait : call.halted();
    default: return link_master(call, block.Data.Common.MasterParID, sending);
    }
}

} // namespace
} // namespace motion_library::automat

void MC_KQ_InitAutData(MC_KQ_InitAutData_typ* block)
{
    using namespace motion_library;
    // The way through unlocking is asked for only when the block is busy and has locked the drive.
    run_block(
        *block,
        {.fb_id = fb_id::MC_KQ_InitAutData,
         .on_edge = OnEdge::wait,
         .halt_state = automat::unlocking,
         .must_halt = [](const MC_KQ_InitAutData_typ& b) { return b.State != idle_state && b.DriveLocked; }},
        automat::step);
}
