// MC_KQ_CamTransition. Each pass of the cam but the first has a compensation in front of it, which closes the gap that the
// pass before has left of its interval. So new factors begin with a pass of their own, with the old gap in front of the new
// cam.

#include "cam_transition.h"

#include "cam/cam_lengths.h"
#include "cam/cam_pass.h"
#include "cam/requests/cam_exit.h"
#include "cam/transition/automatic_factor.h"
#include "frame/unit_conversion.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace motion_library::transition
{

namespace
{

using namespace requests;
using Block = MC_KQ_CamTransition_typ;

// The automat states that belong to no pass. Together with the six numbers in passes they fill 1
// to 10 without a gap, so a further state needs a number that neither place uses.
enum AutomatState : uint8_t
{
    leading_out = 3,
    pausing = 4,        ///< between a lead-out and the next start position
    before_lead_in = 6, ///< takes one drive unit of the lead-in's master distance
    foreign_state = 7
};

/// The states of a pass. Either set holds one cam with its factors.
enum Turn : uint8_t
{
    first, ///< with the lead-in
    repeated,
    changed, ///< the first one after a pass of the other set
    turns
};
// The outer index is the set and the inner one the Turn: set 0 uses states 1, 2 and 5, set 1 uses
// 8, 9 and 10. With two sets, a new cam can be written into one while a pass of the other still
// runs.
constexpr PassSets<turns> passes = {{{1, 2, 5}, {8, 9, 10}}};

// The list that wish_for_factor asks for when another speed of the master calls for another
// factor, although no input has changed.
constexpr uint8_t new_factor = first_further_list;

// ---- The drive blocks

constexpr auto in_a_pass = dfx::mux::output_value_i4;
// True while the selector reports a pass and the type of the actual cam is zero, which tells the
// cam from the compensation in front of it.
constexpr auto in_cam_part = dfx::logic::result_value[0];
// Logic part 0 already makes in_cam_part, so the parts for the exit begin at 1.
constexpr ExitEvents exit_events = {.first = 1};

/// The state before the lead-in is none of them: an event that rose there would be lost with the change of state.
constexpr Wire pass_selector[] = {{dfx::mux::parid_selector_input, Slot::automat_actual_state},
                                  {dfx::mux::max_selector_value, foreign_state},
                                  {dfx::mux::parid_input1, one},
                                  {dfx::mux::parid_input2, one},
                                  {dfx::mux::parid_input5, one},
                                  {dfx::mux::parid_input7, one},
                                  {dfx::mux::mode, select_input}};

constexpr auto events =
    joined(std::to_array<Wire>({{dfx::logic::parid_input1[0], in_a_pass},
                                {dfx::logic::parid_input2[0], Slot::automat_actual_cam_type},
                                {dfx::logic::mode[0], first_not_second}}),
           exit_events.wires(in_cam_part));

/// An end request is served when the automat has left its passes, be it at the exit position or at the end of the cam.
constexpr auto writers = exit_writers(in_a_pass, in_a_pass);

/// Its derivative part is the speed of a `MasterParID`.
constexpr Wire speed_meter[] = {{dfx::pid::gain_factor, 1.0F},
                                {dfx::pid::time_delay_constant, 0.0F},
                                {dfx::pid::derivative_action_time, 1.0F},
                                {dfx::pid::parid_enable_input, one}};

constexpr DriveBlockRow transition_blocks[] = {{DriveBlockKind::arith, 1, cam_place},
                                               {DriveBlockKind::cmp, 2, cam_comparators},
                                               {DriveBlockKind::mux, 1, pass_selector},
                                               {DriveBlockKind::evwr, 4, writers},
                                               {DriveBlockKind::var},
                                               {DriveBlockKind::logic, 4, events},
                                               {DriveBlockKind::pid, 1, speed_meter}};

// ---- Inputs

bool has(const Block& block, uint16_t option) { return (block.OptionsLatch & option) != 0; }
// A plain 32-bit product, so it may be used only after take_factors has passed the same period and
// factor through stretch. Later automatic factors stay in range because automatic_factor caps them
// by longest_master_length.
int32_t cam_length(const Block& block) { return block.MasterPeriod * block.DriveMasterFactor; }

// Converts the intervals and positions to drive units and stops at the first that does not fit, so
// a failure leaves the later fields as they were. DriveMasterInterval is the divisor in
// after_lead_out, so an interval below the least one must not get through.
bool take_intervals(Block& block)
{
    const MasterLink link = master_of(block);
    const ModuloRecord& slave = object_of(link.slave).modulo;
    block.DriveMasterSpeed = link.to_speed(block.MaxMasterSpeed);
    return block.MasterInterval >= link.units().reciprocal &&
           link.to_distance(block.MasterInterval, block.DriveMasterInterval) &&
           link.to_distance(block.MasterStartPosition, block.DriveStartPosition) &&
           to_drive_position(slave, block.SlaveInterval, block.DriveSlaveInterval) &&
           to_drive_position(slave, block.State7Selector, block.DriveState7Selector) &&
           std::isfinite(block.DriveMasterSpeed);
}

// MasterPeriod has to be stored first, because automatic_factor and cam_length read it from the
// block. For an automatic factor, PassSpeed is raised to the expected speed before it is used: a
// speed of 90000, a time of 2 and a period of 36000 give the factor 5.
bool take_factors(Block& block, const NamedCam& cam)
{
    block.CamIndex = cam.index;
    block.MasterPeriod = cam.masterPeriod;
    if (follows_speed(block)) {
        expect_speed(block);
        block.DriveMasterFactor = automatic_factor(block);
    } else if (!to_master_factor(block.MasterFactor, block.DriveMasterFactor))
        return false;
    int32_t length = 0;
    if (!stretch(cam.masterPeriod, block.DriveMasterFactor, length) ||
        !to_slave_factor(block.SlaveFactor, block.DriveSlaveFactor))
        return false;
    // Calculated in 64 bits because the stretched slave period may leave the 32-bit range. The
    // narrowed value in NewGap counts only if the range check at the end succeeds. Either gap is
    // negative when the stretched cam is longer than its interval.
    const int64_t slave_gap = block.DriveSlaveInterval - int64_t{cam.slavePeriod} * block.DriveSlaveFactor;
    block.NewGap = {block.DriveMasterInterval - length, static_cast<int32_t>(slave_gap)};
    return std::in_range<int32_t>(slave_gap);
}

// Without the option the three distances are zero and the inputs are not looked at, so a useless
// value there is no error. pass_with relies on the zero, as it takes the entry distance of a first
// pass without asking for the option.
bool take_lead_in(Block& block)
{
    const MasterLink link = master_of(block);
    block.DriveLeadInMaster = block.DriveLeadInSlave = block.DriveLeadInEntry = 0;
    return !has(block, coupling_option::lead_in) ||
           (link.to_distance(block.LeadInMasterDistance, block.DriveLeadInMaster) &&
            link.to_distance(block.LeadInEntryDistance, block.DriveLeadInEntry) &&
            to_drive_position(object_of(link.slave).modulo, block.LeadInSlaveDistance,
                              block.DriveLeadInSlave));
}

bool take_lead_out(Block& block)
{
    const MasterLink link = master_of(block);
    if (has(block, coupling_option::lead_out)) {
        return link.to_distance(block.LeadOutMasterDistance, block.DriveLeadOutMaster) &&
               link.to_distance(block.LeadOutMasterPosition, block.DriveLeadOutPosition) &&
               to_drive_position(object_of(link.slave).modulo, block.LeadOutSlaveDistance,
                                 block.DriveLeadOutSlave);
    }
    // No pass is left before its end: neither one that is longer later, nor one that still runs with the old factor.
    block.DriveLeadOutMaster = block.DriveLeadOutSlave = 0;
    // The greatest position since take_inputs is kept. If an update shortens the cam from 720000
    // to 360000, the position stays at 720000, since the old pass may still be running. An
    // automatic factor can grow without a new conversion, so the longest possible length is taken
    // at once.
    block.DriveLeadOutPosition = std::max(block.DriveLeadOutPosition,
                                          follows_speed(block) ? longest_master_length : cam_length(block));
    return true;
}

// The hooks through which run_coupling works this block. convert_all turns inputs into the Drive
// fields, pass_with makes a CamPass of these, add_set writes the passes into automat states, and
// lead_to joins the states by events. The functions are static: what has to last between calls is
// in the block or in the shadows of the axis object.
struct CamTransition : WithCamExit<Hooks<Block, CamTransition>, exit_events>
{
    // Stage::application stands before Stage::reads because it fills SpeedParID, which the read
    // request then names.
    static constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::application, Stage::reads,
                                       Stage::program};
    static constexpr CouplingKind kind =
        kind_of(fb_id::MC_KQ_CamTransition, stages, foreign_state, passes.states[1]);

    using Sets = TwoSets<CamTransition, passes, before_lead_in>;

    // The order of the conversions matters. The pass time and DriveMasterSpeed must be there
    // before take_factors can make an automatic factor, the intervals before it can calculate the
    // gap, and the factor before take_lead_out asks for the length of the cam.
    static uint16_t convert_all(Block& block)
    {
        NamedCam cam;
        if (const uint16_t error = find_cam(block.SlaveLatch, block.CamTableID, cam))
            return error;
        const bool valid = (!follows_speed(block) || take_pass_time(block)) && take_intervals(block) &&
                           take_factors(block, cam) && take_lead_in(block) && take_lead_out(block);
        return valid ? 0 : error::input_parameter_invalid;
    }

    static uint16_t take_inputs(Block& block)
    {
        if (block.CouplingOptions > coupling_option::all || block.AutoFactorMode > auto_factor_mode::by_speed)
            return error::input_parameter_invalid;
        latch_request_inputs(block, block.EnterCamParID, block.LeaveCamParID);
        block.OptionsLatch = block.CouplingOptions;
        block.AutoFactorLatch = block.AutoFactorMode;
        // What an earlier run has left must go before convert_all, because take_lead_out and
        // expect_speed keep the greater of the old and the new value.
        block.DriveLeadOutPosition = 0;
        block.SpeedParID = 0;
        // No comparison with NAN is true, so the first follow_speed finds the speed changed and
        // starts a new interval of waiting.
        block.SteadySpeed = NAN;
        block.PassSpeed = 0;
        return convert_all(block);
    }

    static void notice(Block& block) { notice_requests(block, block.EnterCam, block.LeaveCam); }

    // ---- Setting up

    static RequestShadow& shadow(const Block& block)
    {
        return object_of(block.SlaveLatch).camCouplings.camTransition;
    }

    // Decided from latched inputs, so the set of blocks is the same when the application is made
    // and when add_update asks again. The speed meter is needed just for a master that is a
    // parameter; for an axis, speed_of_master reads the status.
    static DriveBlocks drive_blocks(const Block& block)
    {
        DriveBlocks blocks(block.SlaveLatch, kind.fb_id, transition_blocks);
        if (!measures_speed(block))
            blocks.leave_out(DriveBlockKind::pid);
        return blocks;
    }

    static void application(Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        create_exit_blocks(blocks, list);
        if (measures_speed(block)) {
            blocks.create(list, dfx::pid::parid_enable_input);
            list.set_changed(blocks(dfx::pid::parid_input), master_of(block).source(),
                             object_of(block.SlaveLatch).camCouplings.transitionSpeedParId);
            block.SpeedParID = blocks(dfx::pid::result_dt1_part);
        }
        add_exit_inputs(block, blocks, list);
    }

    static void reads(Block& block, CyclicReadRequest& request)
    {
        // The base fills its entries first. Entries 2 and 3 belong to this block, so the base must
        // not come to need them.
        WithCamExit::reads(block, request);
        if (follows_speed(block))
            request.entry[2] = {.parId = transition_count(*block.SlaveLatch),
                                .size = sizeof(uint32_t),
                                .valueOffset = &block.TransitionsOffset};
        if (measures_speed(block))
            request.entry[3] = {
                .parId = block.SpeedParID, .size = sizeof(float), .valueOffset = &block.SpeedOffset};
    }

    // ---- The automat

    static int32_t start_interval(const Block& block) { return block.DriveMasterInterval; }

    static uint8_t state_of(uint8_t set, Turn turn) { return passes.states[set][turn]; }

    static uint8_t entry_to(const Block& block, uint8_t set)
    {
        return has(block, coupling_option::lead_in) ? uint8_t{before_lead_in} : state_of(set, first);
    }

    /// A lead-in that followed the lead-out at once would mostly miss the intervals.
    static uint8_t after_lead_out(const Block& block, uint8_t set)
    {
        // The pause can be left out only if lead-out, lead-in and cam together take whole
        // intervals. With an interval of 1000000, 200000 + 80000 + 720000 leaves no remainder and
        // goes straight to the entry; with a lead-out of 100000 the remainder is 900000 and the
        // automat pauses. The sum is made in 64 bits, as three distances may exceed 32.
        const int64_t way = int64_t{block.DriveLeadOutMaster} + block.DriveLeadInMaster + cam_length(block);
        return way % block.DriveMasterInterval != 0 ? uint8_t{pausing} : entry_to(block, set);
    }

    // The gap is used only for a repeated or changed pass with the option transitions; a first
    // pass has its lead-in there, which is why callers give it an empty gap.
    static CamPass pass_with(const Block& block, Turn turn, Block::Gap gap)
    {
        CamPass pass = {block.CamIndex, block.DriveMasterFactor, block.DriveSlaveFactor};
        if (turn == first)
            pass.entryDistance = block.DriveLeadInEntry;
        if (turn == first && has(block, coupling_option::lead_in)) {
            // The state before_lead_in has already taken one unit: a distance of 50000 becomes 1 +
            // 49999.
            pass.masterDistance = block.DriveLeadInMaster - 1;
            pass.slaveDistance = block.DriveLeadInSlave;
        } else if (turn != first && has(block, coupling_option::transitions)) {
            pass.masterDistance = gap.Master;
            pass.slaveDistance = gap.Slave;
        }
        return pass;
    }

    // Compares the shadows of a set with what the present inputs would write. The changed pass is
    // left out, because its gap comes from the other set and says nothing about these inputs.
    static bool holds_inputs(const Block& block, uint8_t set)
    {
        const auto& states = program_of(block).state;
        return pass_in(states[state_of(set, first)]) == pass_with(block, first, {}) &&
               pass_in(states[state_of(set, repeated)]) == pass_with(block, repeated, block.NewGap);
    }

    static void add_set(const Block& block, AutomatList& automat, uint8_t set)
    {
        // The old gap has to come from the shadow of the other set, since NewGap already belongs
        // to the new factors. With an interval of 1000000 and a period of 180000, going from
        // factor 4 to 5 gives one changed pass with the old gap of 280000, and then repeated
        // passes with 100000.
        const CamAutStateShadow& before = program_of(block).state[state_of(other_set(set), repeated)];
        const Block::Gap old_gap = {before.compMasterDistance, before.compSlaveDistance};
        add_pass(automat, state_of(set, first), pass_with(block, first, {}));
        add_pass(automat, state_of(set, repeated), pass_with(block, repeated, block.NewGap));
        add_pass(automat, state_of(set, changed), pass_with(block, changed, old_gap));
    }

    /// The table of what leads where.
    static void lead_to(const Block& block, AutomatList& automat, uint8_t set, bool stays)
    {
        using namespace automat_event;
        using namespace event_attribute;
        const uint8_t after_cam = has(block, coupling_option::lead_out) ? uint8_t{leading_out} : waiting;
        for (const uint8_t each : {set, other_set(set)}) {
            for (const Turn turn : {repeated, first, changed}) {
                // Only the first pass goes on to foreign_state, and only for a selector above
                // zero; later passes repeat.
                const bool leaves = turn == first && block.DriveState7Selector > 0;
                const bool repeats = stays || each == set;
                // If set 1 is the new one, states 1, 2 and 5 end in 10, while 8, 9 and 10 end in
                // 9. With stays, each set goes on to its own repeated pass, so nothing crosses
                // over.
                const uint8_t next = repeats ? state_of(each, repeated) : state_of(set, changed);
                automat.state(state_of(each, turn))
                    .events({{parameter_3, at_state_end, after_cam},
                             {parameter_2, at_once, after_cam},
                             {state_end, at_state_end, leaves ? uint8_t{foreign_state} : next}});
            }
        }
        automat.state(before_lead_in).events({{state_end, at_state_end, state_of(set, first)}});
        add_entry(automat, entry_to(block, set));
        if (!has(block, coupling_option::lead_out))
            return;
        const uint8_t again =
            stays ? uint8_t{pausing} : after_lead_out(block, set); // a pause is always right
        automat.state(leading_out)
            .events({{parameter_1, at_state_end, again, event_action::take_parameters},
                     {state_end, at_state_end, waiting}});
    }

    static void add_states(const Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        // Both sets get their compensation mode here, though only one gets a cam, because add_set
        // writes no mode when it fills the other set later.
        for (const auto& states : passes.states) {
            for (uint8_t turn = first; turn < turns; ++turn) {
                const uint16_t option =
                    turn == first ? coupling_option::lead_in : coupling_option::transitions;
                automat.state(states[turn])
                    .set(aut::compensation,
                         has(block, option) ? compensation_mode::distances : compensation_mode::none);
            }
        }
        // With a slave factor of zero the slave stands while the master goes on.
        automat.state(before_lead_in).set(aut::cam, cam_index::line).set(aut::slave_factor, 0);
        if (has(block, coupling_option::lead_out)) {
            add_lead_out_curve(block, automat.state(leading_out));
            automat.state(pausing).set(aut::cam, cam_index::line).set(aut::slave_factor, 0);
            // This still belongs to the state pausing, which the line before has chosen. The pause
            // is one master interval long, so a start position comes up within it.
            automat.set(aut::master_factor, block.DriveMasterInterval)
                .events({{start_position, event_attribute::at_once, before_lead_in}});
        }
        const uint8_t set = Sets::next_set(block);
        add_set(block, automat, set);
        lead_to(block, automat, set, false);
    }

    // ---- Changes while it runs

    static void add_update(const Block& block, AutomatList& automat)
    {
        // The lock is held back until a distance really differs, so an update that leaves the
        // lead-out alone enters none. Until the next state, a running lead-out is not disturbed by
        // half of the new distances.
        if (has(block, coupling_option::lead_out)) {
            automat.begin_change(automat_lock::until_next_state);
            add_lead_out_distances(block, automat.state(leading_out));
            automat.state(pausing).set(aut::master_factor, block.DriveMasterInterval).end_change();
        }
        Sets::update(block, automat);
        add_exit_position(block, drive_blocks(block), automat.list());
    }

    // Asks for a new list when the expected speed gives another factor than the one in the
    // shadows. It holds still while a change of sets is unfinished, so that one change of factor
    // does not run into another.
    static Wish wish_for_factor(Block& block)
    {
        // An update that waits may have been converted already.
        if (!follows_speed(block) || Sets::has_to_follow(block, actual_state(block)) ||
            edge::waits(block.UpdateLatch))
            return {};
        const int32_t old = program_of(block).state[state_of(Sets::next_set(block), repeated)].masterFactor;
        block.DriveMasterFactor = automatic_factor(block);
        // Only the master gap depends on the master factor; the slave gap from take_factors stays
        // valid.
        block.NewGap.Master = block.DriveMasterInterval - cam_length(block);
        return block.DriveMasterFactor != old ? Wish::list(new_factor) : Wish{};
    }

    static Wish watch(Block& block)
    {
        // Comes first, so that wish_for_factor below works with the speed of this call. A new
        // factor is asked for only when nothing else is wished.
        if (follows_speed(block))
            follow_speed(block);
        const Wish wish = Hooks::watch(block);
        if (wish.id == commands && object_of(block.SlaveLatch).axisState != kind.axis_state)
            return Wish::halt(error::init_axis_coupling_active);
        return wish.what == Wish::For::nothing ? wish_for_factor(block) : wish;
    }

    // ---- Outputs

    static void show(Block& block, Phase phase)
    {
        const uint8_t state = show_activity(block, phase);
        // Empty for a state outside both sets. Within a pass, compensation counts as lead-in
        // before the first cam and as transition before a later one, so InSync stays false until
        // the first cam itself begins.
        const auto pass = passes.find(state);
        block.InCam = pass && !compensates(block);
        block.InTransition = pass && pass->turn != first && !block.InCam;
        block.InLeadIn = (pass && pass->turn == first && !block.InCam) || state == before_lead_in;
        block.InLeadOut = state == leading_out;
        block.InSync = block.InCam || block.InTransition;
        block.SpareStatus = false;
    }
};

} // namespace
} // namespace motion_library::transition

void MC_KQ_CamTransition(MC_KQ_CamTransition_typ* block)
{
    motion_library::run_coupling<motion_library::transition::CamTransition>(*block);
}
