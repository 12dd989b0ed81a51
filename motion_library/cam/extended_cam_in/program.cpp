/*
 * Turns the inputs that a block keeps in Internal into parameter lists, with which the slave's
 * drive runs the cam coupling by itself. add_application sets up a chain of drive blocks that
 * watches for the lead-out position, and add_program writes the automat's states and the events
 * between them. Updates, starts and ends then change parts of that program and steer it with
 * signals. What the drive already holds is kept in shadows on the slave's axis object, which the
 * instances on that slave share. The order of entries within a list matters, above all for
 * signals, which are reset before the change they belong to and set after it.
 */
#include "cam/extended_cam_in/program.h"

#include "frame/drive_block_modes.h"

#include "function_block_ids.h"

namespace motion_library::extended_cam_in
{

namespace
{

using namespace wiring;

// ---- The drive blocks

constexpr auto exit_armed = dfx::var::variable0_i4;
// Holds leave_now_signal, which add_application stores here once, so that an event writer can copy
// it to the automat without help from the controller.
constexpr auto exit_signal = dfx::var::variable0_ui1;
constexpr auto place_in_state = dfx::arith::result_value_i4[0];
// The sum is 1.0 * place_in_state + LeadInShift * actual cam type. With a place of 500, a shift of
// -200 and a cam type of 1 it gives 300; with a cam type of 0 it stays 500.
constexpr auto place_in_cam = dfx::arith::result_value_r4[1];
constexpr auto past_exit = dfx::cmp::result_value;
constexpr auto not_waiting = dfx::mux::output_value_i4;
constexpr auto exit_due = dfx::logic::result_value;

/// The second one takes the length of the lead-in off while a compensation runs.
constexpr Wire places[] = {{dfx::arith::mode[0], difference},
                           {dfx::arith::parid_input2[0], Slot::automat_cam_offset},
                           {dfx::arith::parid_input1[1], place_in_state},
                           {dfx::arith::factor1[1], 1.0F},
                           {dfx::arith::parid_input2[1], Slot::automat_actual_cam_type},
                           {dfx::arith::mode[1], weighted_sum}};

// The threshold is missing here because it differs by instance: add_exit_inputs sets it from
// ExitPosition.
constexpr Wire exit_comparator[] = {{dfx::cmp::parid_input, place_in_cam}, {dfx::cmp::mode, at_or_above}};

// The automat's state number selects the input. No input is wired for state 0, in which the slave
// still waits and has no place in the cam.
constexpr Wire coupled_states[] = {{dfx::mux::parid_selector_input, Slot::automat_actual_state},
                                   {dfx::mux::max_selector_value, 2},
                                   {dfx::mux::parid_input1, one},
                                   {dfx::mux::parid_input2, one},
                                   {dfx::mux::mode, select_input}};

// The mode wants all four inputs, so the spare fourth one is tied to one. Without exit_armed the
// signal would come in every cam that passes the exit position, even if no end was requested.
constexpr Wire exit_condition[] = {{dfx::logic::parid_input1, past_exit},
                                   {dfx::logic::parid_input2, not_waiting},
                                   {dfx::logic::parid_input3, exit_armed},
                                   {dfx::logic::parid_input4, one},
                                   {dfx::logic::mode, all_four}};

// Both writers act on the same rising edge: the first sends the signal, the second clears
// exit_armed. That makes exit_due fall again, so one request gives one signal, and arming anew
// produces a new edge.
constexpr Wire exit_writers[] = {{dfx::evwr::parid_event_input[0], exit_due},
                                 {dfx::evwr::parid_input[0], exit_signal},
                                 {dfx::evwr::parid_output_value[0], Slot::automat_set_signal},
                                 {dfx::evwr::mode[0], when_event_begins},
                                 {dfx::evwr::parid_event_input[1], exit_due},
                                 {dfx::evwr::parid_input[1], zero},
                                 {dfx::evwr::parid_output_value[1], exit_armed},
                                 {dfx::evwr::mode[1], when_event_begins}};

/// Each reads only earlier ones.
constexpr DriveBlockRow application[] = {{DriveBlockKind::var},
                                         {DriveBlockKind::bit, 1, packed_status::wires},
                                         {DriveBlockKind::arith, 2, places},
                                         {DriveBlockKind::cmp, 1, exit_comparator},
                                         {DriveBlockKind::mux, 1, coupled_states},
                                         {DriveBlockKind::logic, 1, exit_condition},
                                         {DriveBlockKind::evwr, 2, exit_writers}};

// Belongs to the slave and not to the block, so another instance on the same slave finds and
// changes the same values. The block may be const, but the shadow can be written.
CamInShadow& shadow_of(const Block& block) { return object_of(block.Internal.SlaveLatch).camCouplings.camIn; }

void add_exit_inputs(const Block& block, const DriveBlocks& blocks, ParameterList& list)
{
    const auto& kept = block.Internal;
    list.set_changed(blocks(dfx::arith::factor2[1]), kept.LeadInShift, shadow_of(block).leadInShift);
    list.set_changed(blocks(dfx::cmp::threshold), kept.ExitPosition, shadow_of(block).exitPosition);
}

// Adds the master's source to the exit inputs. An update calls add_exit_inputs alone, so a change
// of master needs add_program.
void add_application_inputs(const Block& block, const DriveBlocks& blocks, ParameterList& list)
{
    list.set_changed(blocks(dfx::arith::parid_input1[0]), master_of(block).source(),
                     shadow_of(block).masterParId);
    add_exit_inputs(block, blocks, list);
}

// ---- The automat

struct Sets : TwoSets<Sets, passes, waiting>
{
    static uint8_t state_of(uint8_t set, Turn turn) { return passes.states[set][turn]; }

    // Gives the pass that a state should hold for the present inputs. Both add_set and
    // holds_inputs use it, so what is written and what is compared can't drift apart.
    static CamPass pass_of(const Block& block, Turn turn)
    {
        const auto& kept = block.Internal;
        const auto by_cam = [](const StretchedCam& cam) {
            return CamPass{cam.Index, cam.MasterFactor, cam.SlaveFactor};
        };
        CamPass pass = by_cam(kept.Cam);
        if (turn == leading_in && kept.LeadInCam.Index != cam_index::none) {
            pass = by_cam(kept.LeadInCam);
        } else if (turn == leading_in) {
            // Without a cam of its own, the lead-in stays in the main cam's pass and puts a
            // compensation before it. That is why the place in the state has to be corrected by
            // LeadInShift before it is compared with the exit position.
            pass.masterDistance = kept.LeadInMaster;
            pass.slaveDistance = kept.LeadInSlave;
            pass.entryDistance = kept.LeadInEntry;
        } else if (turn == leading_out && kept.LeadOutCam.Index != cam_index::none) {
            pass = by_cam(kept.LeadOutCam);
        } else if (turn == leading_out) {
            // Without a cam of its own, the lead-out is a point with slave factor 0, and its
            // distances alone describe the movement.
            pass = {cam_index::point, kept.Cam.MasterFactor, 0, kept.LeadOutMaster, kept.LeadOutSlave};
        }
        return pass;
    }

    // Compares with the shadow of the automat, not with the drive itself. A single differing turn
    // is enough for false.
    static bool holds_inputs(const Block& block, uint8_t set)
    {
        for (const Turn turn : {leading_in, repeating, leading_out})
            if (pass_in(program_of(block).state[state_of(set, turn)]) != pass_of(block, turn))
                return false;
        return true;
    }

    static void add_set(const Block& block, AutomatList& automat, uint8_t set)
    {
        for (const Turn turn : {repeating, leading_in, leading_out})
            add_pass(automat, state_of(set, turn), pass_of(block, turn));
    }

    /// The table of what leads where.
    static void lead_to(const Block& block, AutomatList& automat, uint8_t set, bool stays)
    {
        using namespace automat_event;
        using namespace event_attribute;
        constexpr uint8_t end = automat_state::end;
        const uint16_t mode = block.Internal.Mode;
        // Both sets get their events, since the slave may be in either one. With set 1 and stays
        // false, states 2 and 5 both go on to state 5, so a running slave changes over at the end
        // of its pass. With stays true, state 2 repeats itself.
        for (const uint8_t each : {set, other_set(set)}) {
            const uint8_t next_pass = state_of(stays ? each : set, repeating);
            const AutomatEvent run_back = {before_state, at_once, next_pass};
            const AutomatEvent pass_ends = {state_end, at_state_end, next_pass};
            // Taken from each and not from set: a slave that leaves before it has changed over
            // uses the lead-out that belongs to the cam it is in.
            const uint8_t lead_out = state_of(each, leading_out);
            const uint8_t after_cam = has_lead_out(mode) ? lead_out : end;
            // The end request waits for the end of the pass here, while left_now below breaks off
            // in the middle of it.
            const AutomatEvent left_at_end = {signal_2, at_state_end, after_cam};
            const AutomatEvent left_now = {signal_4, at_once,
                                           mode == cam_coupling_mode::direct ? end : lead_out};
            automat.state(state_of(each, repeating))
                .events({{both_next, at_once, after_cam}, left_at_end, run_back, left_now, pass_ends});
            automat.state(state_of(each, leading_in)).events({left_at_end, pass_ends, left_now});
            // A start request during the lead-out is answered at its end, and goes to the new set
            // even if the lead-out belonged to the old one.
            const uint8_t again = leads_in_from_lead_out(block) ? state_of(set, leading_in) : end;
            automat.state(lead_out).events({{signal_1, at_state_end, again}, {state_end, at_state_end, end}});
        }
        // The signal only counts at the end of the state, which never comes: so it waits for the start position.
        automat.state(waiting).events(
            {{both_next, at_once, state_of(set, has_lead_in(mode) ? leading_in : repeating)},
             {signal_1, at_state_end, waiting},
             {start_position, at_once, waiting},
             {signal_2, at_once, end},
             {signal_3, at_once, waiting}});
        // A direct start skips state 0, and with it the wait for a start position.
        automat.set(aut::start_state, starts_directly(mode) ? state_of(set, repeating) : waiting);
    }

    /// A drive refuses another compensation while its automat runs. It is only asked for where the coupling would use it.
    static void add_compensations(const Block& block, AutomatList& automat)
    {
        const auto& kept = block.Internal;
        const bool started = status_of(block).status != automat_status::stopped;
        const auto add = [&](Turn turn, const StretchedCam& by_cam, bool needed) {
            // While the automat runs, a compensation that the mode has no use for is left out, so
            // that the drive has nothing to refuse. When it is stopped, both turns are set
            // whatever the mode is.
            if (started && !needed)
                return;
            for (const auto& states : passes.states)
                automat.state(states[turn])
                    .set(aut::compensation, by_cam.Index != cam_index::none ? compensation_mode::none
                                                                            : compensation_mode::distances);
        };
        add(leading_in, kept.LeadInCam, has_lead_in(kept.Mode));
        add(leading_out, kept.LeadOutCam, has_lead_out(kept.Mode));
    }
};

/// Returns where the lead-in begins in the master's period.
int32_t entry_in_period(const Block& block)
{
    const auto& kept = block.Internal;
    // With a start position of 1000 and a lead-in of 300 the result is 700. It can be negative:
    // 100 and 300 give -200.
    return kept.StartPosition - (has_lead_in(kept.Mode) ? kept.LeadInLength : 0);
}

void add_start_conditions(const Block& block, AutomatList& automat)
{
    const auto& kept = block.Internal;
    const MasterLink link = master_of(block);
    automat.set(aut::max_master_speed, link.max_speed(kept.MasterSpeed));
    // The speed limit above holds for every mode, but a direct coupling has no start position or
    // interval to set.
    if (starts_directly(kept.Mode))
        return;
    add_start_position(automat, link, entry_in_period(block), kept.Period);
    automat.set(aut::start_interval, kept.Period);
}

/// Returns whether the coupling can begin at other positions of the master than the drive knows.
bool moves_grid(const Block& block)
{
    const int32_t period = block.Internal.Period;
    const CamAutParShadow& drive = program_of(block);
    const int32_t way = next_start(block) - drive.startPosition; // wraps
    // Two grids are the same if their intervals are equal and their starts lie whole periods
    // apart. With a period of 360, starts at 100 and 820 differ by 720 and match; 100 and 830
    // leave a rest of 10, so the grid moves.
    return !starts_directly(block.Internal.Mode) && (drive.startInterval != period || way % period != 0);
}

/// Returns how far into the cam the master's value is.
int32_t start_distance(const Block& block)
{
    const auto& kept = block.Internal;
    const int32_t rest = (kept.MasterValue - kept.StartPosition) % kept.Period;
    // The remainder takes the sign of the dividend, so a master before the start position gives a
    // negative one. A value of 50, a start of 100 and a period of 360 give -50, which becomes 310.
    // Period must not be 0, in direct modes either.
    return rest < 0 ? rest + kept.Period : rest;
}

} // namespace

// Tells the kind of block only; is_loaded tells which instance the values came from.
bool has_program(const Block& block)
{
    return object_of(block.Internal.SlaveLatch).autParFbId == fb_id::MC_KQ_CamIn;
}

bool is_loaded(const Block& block) { return shadow_of(block).loadedBy == &block; }

void note_loaded(const Block& block) { shadow_of(block).loadedBy = &block; }

// Reads the word at the place that add_application stored in StatusParID. A missing cyclic value
// and a foreign program give the same default status, so callers can't tell them apart.
AutomatStatus status_of(const Block& block)
{
    const auto& kept = block.Internal;
    const std::optional<uint16_t> word =
        cyclic_value<uint16_t>(kept.SlaveLatch, kept.StatusParID, kept.StatusOffset);
    return word && has_program(block) ? packed_status::unpack(*word) : AutomatStatus{};
}

bool is_in(const AutomatStatus& status, Turn turn)
{
    // State 0 belongs to neither set, so a waiting slave is in no turn. States 2 and 5 both count
    // as repeating.
    const auto place = passes.find(status.state);
    return status.runs() && place && place->turn == turn;
}

DriveBlocks drive_blocks_of(const Block& block)
{
    return {block.Internal.SlaveLatch, fb_id::MC_KQ_CamIn, application};
}

void add_application(Block& block, const DriveBlocks& blocks, ParameterList& list)
{
    // Has to be asked before create_all, which puts the missing blocks on the list.
    if (!blocks.created(DriveBlockKind::arith, 1))
        void_shadow(shadow_of(block).leadInShift); // a new drive block's factor is not 0
    blocks.create_all(list);
    add_application_inputs(block, blocks, list);
    // The values now belong to nobody: is_loaded is false for every instance until note_loaded is
    // called.
    shadow_of(block).loadedBy = nullptr;
    blocks.set(list, exit_signal, leave_now_signal);
    block.Internal.StatusParID = blocks(dfx::bit::result_value1_ui2);
}

int32_t next_start(const Block& block)
{
    return master_of(block).start_position(entry_in_period(block), block.Internal.Period);
}

bool leads_in_from_lead_out(const Block& block)
{
    const auto& kept = block.Internal;
    // Summed in 64 bits, so that two long ways can't overflow. With a period of 360, a lead-out of
    // 200 and a lead-in of 160 make one whole period and the cam begins on its grid; with a
    // lead-in of 100 the rest is 300, and the coupling has to end first.
    const int64_t way = int64_t{kept.LeadOutLength} + (has_lead_in(kept.Mode) ? kept.LeadInLength : 0);
    return !starts_directly(kept.Mode) && way % kept.Period == 0;
}

bool has_to_follow(const Block& block)
{
    const AutomatStatus status = status_of(block);
    return status.runs() && Sets::has_to_follow(block, status.state);
}

void add_program(const Block& block, AutomatList& automat)
{
    // Chosen once, before anything is added, so that the passes and the events that lead to them
    // name the same set.
    const uint8_t set = Sets::next_set(block);
    automat.master(master_of(block).source());
    add_start_conditions(block, automat);
    Sets::add_compensations(block, automat);
    Sets::add_set(block, automat, set);
    Sets::lead_to(block, automat, set, false);
    add_application_inputs(block, drive_blocks_of(block), automat.list());
    automat.reset_signals(automat_signal::all);
}

void add_update(const Block& block, AutomatList& automat)
{
    // A slave that waits for a start position that moves does not set off before it has the whole update.
    const AutomatStatus status = status_of(block);
    // Worked out before add_start_conditions, because moves_grid compares with the start position
    // and interval that the drive had until now.
    const bool waits_anew = status.runs() && status.state == waiting && moves_grid(block);
    if (waits_anew)
        automat.reset_signals(enter_signal);
    add_start_conditions(block, automat);
    Sets::add_compensations(block, automat);
    Sets::update(block, automat);
    add_exit_inputs(block, drive_blocks_of(block), automat.list());
    // Comes last: the new-grid signal makes state 0 begin again, and by then the start position,
    // passes and events are all in the list.
    if (waits_anew)
        automat.set_signals(enter_signal | new_grid_signal);
}

void add_new_grid(const Block& block, AutomatList& automat)
{
    // The same order as in add_update: the slave may not enter while start position and interval
    // are changed one after the other.
    automat.reset_signals(enter_signal)
        .set(aut::start_position, block.Internal.GridStart)
        .set(aut::start_interval, block.Internal.Period)
        .set_signals(enter_signal | new_grid_signal);
}

void add_stay(const Block& block, AutomatList& automat) { Sets::stay(block, automat); }

void add_start(const Block& block, AutomatList& automat, bool running)
{
    disarm_exit(block, automat.list()); // first, so that its signal can't come after the reset
    // A halted automat goes on watching the master, and would use the signal up before it is started anew.
    if (!running && is_real(*block.Internal.SlaveLatch))
        automat.command(ncSTOP);
    if (starts_directly(block.Internal.Mode))
        automat.reset_signals(automat_signal::all); // nothing else takes back those of the last end
    else
        automat.reset_signals(automat_signal::all & ~enter_signal).set_signals(enter_signal);
    // Tells the automat how far the master already is in the cam, so it has to stand before the
    // start command.
    automat.set(aut::start_distance, start_distance(block));
    // A running automat already has its grid, and the enter signal is enough for it. Otherwise
    // ncSTART closes the list, after everything it relies on.
    if (!running)
        automat.set(aut::start_position, block.Internal.GridStart).command(ncSTART);
}

void add_end(const Block& block, AutomatList& automat)
{
    const auto& kept = block.Internal;
    const uint8_t signal =
        kept.Mode == cam_coupling_mode::direct ? leave_now_signal : leave_at_cam_end_signal;
    // Also takes back a start request that is still pending, as enter_signal is among the signals
    // reset. The chosen signal is left out of the reset, so repeating the request does not
    // withdraw it for a moment.
    automat.reset_signals(automat_signal::all & ~signal).set_signals(signal);
    // Last: the drive blocks may give their signal at once, and it must not be reset.
    if (has_lead_out(kept.Mode) && kept.ExitPosition > 0 && kept.LeadOutCam.Index == cam_index::none)
        drive_blocks_of(block).set(automat.list(), exit_armed, 1);
}

void disarm_exit(const Block& block, ParameterList& list) { drive_blocks_of(block).set(list, exit_armed, 0); }

} // namespace motion_library::extended_cam_in
