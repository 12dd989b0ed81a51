// MC_KQ_CamTransition. Each pass of the cam but the first has a compensation in front of it, which closes the gap that the
// pass before has left of its interval. So new factors come into force in a state of their own, with the old gap in front
// of the new cam; a signal sends the automat through it.
//
// The automat runs on while lists arrive, and its lock holds factors back but no cam. So whenever a pass ends, it has to find
// something whole: the repeated state gets a new cam only behind the signal, and no update is sent while the signal is set.

#include "cam_transition.h"

#include "cam/cam_lengths.h"
#include "cam/requests/cam_exit.h"
#include "frame/unit_conversion.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace motion_library::transition
{

namespace
{

using namespace requests;
using Block = MC_KQ_CamTransition_typ;

enum AutomatState : uint8_t
{
    first_pass = waiting + 1, ///< with the lead-in
    repeating,
    leading_out,
    pausing, ///< between a lead-out and the next start position
    changing,
    before_lead_in, ///< takes one drive unit of the lead-in's master distance
    state_count,
    foreign_state = state_count
};

enum FurtherList : uint8_t
{
    new_factor = first_further_list,
    release_change,  ///< gives the signal, and the repeated state its new cam
    withdraw_signal, ///< because the automat has left the cam
    make_way         ///< withdraws the signal for a further update
};

constexpr uint8_t change_signal = automat_signal::signal_1;

// ---- The drive blocks

constexpr auto in_a_pass = dfx::mux::output_value_i4;
constexpr auto in_cam_part = dfx::logic::result_value[0];
constexpr ExitEvents exit_events = {.first = 1};

/// The state before the lead-in is none of them: an event that rose there would be lost with the change of state.
constexpr Wire pass_states[] = {{dfx::mux::parid_selector_input, Slot::automat_actual_state},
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
constexpr auto writers = exit_writers(in_a_pass);

/// Its derivative part is the speed of a `MasterParID`.
constexpr Wire speed_meter[] = {{dfx::pid::gain_factor, 1.0F},
                                {dfx::pid::time_delay_constant, 0.0F},
                                {dfx::pid::derivative_action_time, 1.0F},
                                {dfx::pid::parid_enable_input, one}};

constexpr DriveBlockRow transition_blocks[] = {{DriveBlockKind::arith, 1, cam_place},
                                               {DriveBlockKind::cmp, 3, cam_comparators},
                                               {DriveBlockKind::mux, 1, pass_states},
                                               {DriveBlockKind::evwr, 4, writers},
                                               {DriveBlockKind::var},
                                               {DriveBlockKind::logic, 4, events},
                                               {DriveBlockKind::pid, 1, speed_meter}};

// ---- Inputs

bool has(const Block& block, uint16_t option) { return (block.OptionsLatch & option) != 0; }
bool follows_speed(const Block& block) { return block.AutoFactorLatch == auto_factor_mode::by_speed; }
bool measures_speed(const Block& block) { return follows_speed(block) && block.MasterParIDLatch != 0; }
int32_t cam_length(const Block& block) { return block.MasterPeriod * block.DriveMasterFactor; }

/// Returns the master factor with which a pass lasts its time at the master's present speed.
int32_t automatic_factor(const Block& block)
{
    const float speed =
        measures_speed(block)
            ? cyclic_value<float>(block.SlaveLatch, block.SpeedParID, block.SpeedOffset).value_or(0)
            : block.MasterLatch->status.speed;
    const float exact = speed * block.PassTime / static_cast<float>(block.MasterPeriod);
    if (!(exact > 1))
        return 1;
    const int32_t largest = std::max(longest_master_length / block.MasterPeriod, 1);
    int32_t factor = largest;
    to_master_factor(exact, factor);
    return std::min(factor, largest);
}

/// The time is too short when the drive can't run a pass in it.
bool take_pass_time(Block& block)
{
    constexpr float least_cycles = 5;
    block.PassTime = block.AutoFactorTime;
    return block.PassTime >= least_cycles * object_of(block.SlaveLatch).mcNode->cycleTime &&
           std::isfinite(block.PassTime);
}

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

bool take_factors(Block& block, const NamedCam& cam)
{
    block.CamIndex = cam.index;
    block.MasterPeriod = cam.masterPeriod;
    if (follows_speed(block))
        block.DriveMasterFactor = automatic_factor(block);
    else if (!to_master_factor(block.MasterFactor, block.DriveMasterFactor))
        return false;
    int32_t length = 0;
    if (!stretch(cam.masterPeriod, block.DriveMasterFactor, length) ||
        !to_slave_factor(block.SlaveFactor, block.DriveSlaveFactor))
        return false;
    const int64_t slave_gap = block.DriveSlaveInterval - int64_t{cam.slavePeriod} * block.DriveSlaveFactor;
    block.NewGap = {block.DriveMasterInterval - length, static_cast<int32_t>(slave_gap)};
    return std::in_range<int32_t>(slave_gap);
}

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
    block.DriveLeadOutPosition = std::max(block.DriveLeadOutPosition,
                                          follows_speed(block) ? longest_master_length : cam_length(block));
    return true;
}

// ---- From the factors in force to new ones

enum ChangeOver : uint8_t
{
    settled,
    signal_due, ///< the drive holds new factors back
    signalled,
    withdrawn ///< the signal has been reset, unless the automat had taken it by then
};

/// Where the automat was seen last since the signal, as far as that tells when it takes it.
enum Place : uint8_t
{
    elsewhere,
    in_repeated_gap,
    in_repeated_cam,
    in_change
};

bool is_out_of_cam(uint8_t state) { return state == waiting || state == leading_out; }

const CamAutParShadow& drive_of(const Block& block) { return object_of(block.SlaveLatch).automat; }

/// Moves `NextEntry` on with the master, as the drive does with its start position.
void follow_entries(Block& block)
{
    const int32_t interval = drive_of(block).startInterval;
    const int32_t beyond = block.MasterLatch->status.position - block.NextEntry; // wraps
    if (beyond >= 0)
        block.NextEntry += (beyond / interval + 1) * interval;
}

/// Returns whether a master axis reaches an entry before a list could be through, or has passed one that the cyclic values
/// may not show yet.
bool master_is_near_entry(const Block& block)
{
    constexpr float time_for_list = 0.25F; // s, with room for a slow bus and a slow task
    const int32_t interval = drive_of(block).startInterval;
    const float reach =
        std::min(block.MasterLatch->status.speed * time_for_list, static_cast<float>(interval) / 2);
    const int32_t ahead = block.NextEntry - block.MasterLatch->status.position;
    return static_cast<float>(ahead) < reach ||
           (ahead <= interval && static_cast<float>(interval - ahead) < reach / 4);
}

struct CamTransition : WithCamExit<Hooks<Block, CamTransition>, exit_events>
{
    static constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::application, Stage::reads,
                                       Stage::program};
    static constexpr CouplingKind kind = kind_of(fb_id::MC_KQ_CamTransition, stages, state_count);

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
        block.DriveLeadOutPosition = 0;
        block.SpeedParID = 0;
        block.ChangeOver = settled;
        block.UpdateIsOpen = block.ChangesCam = block.EntryAsked = false;
        const uint16_t error = convert_all(block);
        block.GapInForce = block.NewGap;
        return error;
    }

    static void notice(Block& block) { notice_requests(block, block.EnterCam, block.LeaveCam); }

    // ---- Setting up

    static RequestShadow& shadow(const Block& block)
    {
        return object_of(block.SlaveLatch).camCouplings.camTransition;
    }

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
        WithCamExit::reads(block, request);
        if (measures_speed(block))
            request.entry[2] = {
                .parId = block.SpeedParID, .size = sizeof(float), .valueOffset = &block.SpeedOffset};
    }

    // ---- The automat

    static int32_t start_interval(const Block& block) { return block.DriveMasterInterval; }
    static uint8_t entry_state(const Block& block)
    {
        return has(block, coupling_option::lead_in) ? before_lead_in : first_pass;
    }

    /// Returns whether a lead-in that follows the lead-out at once would miss the intervals.
    static bool needs_pause(const Block& block)
    {
        const int64_t way = int64_t{block.DriveLeadOutMaster} + block.DriveLeadInMaster + cam_length(block);
        return way % block.DriveMasterInterval != 0;
    }

    static void add_gap(AutomatList& automat, Block::Gap gap)
    {
        automat.set(aut::master_distance, gap.Master).set(aut::slave_distance, gap.Slave);
    }

    /// The values that an update may change, for each of the three states with the cam.
    static void add_first_pass(const Block& block, AutomatList& automat)
    {
        add_cam(block, automat.state(first_pass)).set(aut::entry_distance, block.DriveLeadInEntry);
        if (has(block, coupling_option::lead_in))
            add_gap(automat, {block.DriveLeadInMaster - 1, block.DriveLeadInSlave});
    }

    static void add_later_pass(const Block& block, AutomatList& automat, uint8_t state)
    {
        add_cam(block, automat.state(state));
        if (has(block, coupling_option::transitions))
            add_gap(automat, state == changing ? block.GapInForce : block.NewGap);
    }

    static void end_pass_state(const Block& block, AutomatList& automat, uint16_t compensated_by,
                               AutomatEvent own)
    {
        using namespace automat_event;
        using namespace event_attribute;
        const uint8_t after_cam = has(block, coupling_option::lead_out) ? uint8_t{leading_out} : waiting;
        automat.set(aut::compensation,
                    has(block, compensated_by) ? compensation_mode::distances : compensation_mode::none);
        automat.events({{parameter_3, at_state_end, after_cam}, {parameter_2, at_once, after_cam}, own});
    }

    static void add_states(const Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        using namespace event_attribute;
        using event_action::take_parameters;

        automat.state(before_lead_in).set(aut::cam, cam_index::line).set(aut::slave_factor, 0);
        automat.events({{state_end, at_state_end, first_pass}});

        add_first_pass(block, automat);
        end_pass_state(block, automat, coupling_option::lead_in,
                       {state_end, at_state_end, block.DriveState7Selector > 0 ? foreign_state : repeating});

        add_later_pass(block, automat, repeating);
        end_pass_state(block, automat, coupling_option::transitions,
                       {signal_1, at_state_end, changing, take_parameters});

        if (has(block, coupling_option::lead_out)) {
            const uint8_t again = needs_pause(block) ? uint8_t{pausing} : entry_state(block);
            add_lead_out_curve(block, automat.state(leading_out));
            automat.events(
                {{parameter_1, at_state_end, again, take_parameters}, {state_end, at_state_end, waiting}});

            automat.state(pausing)
                .set(aut::cam, cam_index::line)
                .set(aut::master_factor, block.DriveMasterInterval);
            automat.set(aut::slave_factor, 0).events({{start_position, at_once, before_lead_in}});
        }
        if (has(block, coupling_option::transitions)) {
            add_later_pass(block, automat, changing);
            end_pass_state(block, automat, coupling_option::transitions,
                           {state_end, at_state_end, repeating});
            if (shadow(block).used != 0) // a coupling may have ended with its signal set
                automat.reset_signals(change_signal);
        }
    }

    // ---- Changes while it runs

    static void begin_change(const Block& block, AutomatList& automat)
    {
        automat.begin_change(has(block, coupling_option::transitions) ? automat_lock::until_action
                                                                      : automat_lock::until_next_state);
    }

    /// Returns whether the automat has something new. The old gap alone is nothing new: only a change uses it.
    static bool end_change(const Block& block, AutomatList& automat)
    {
        if (automat.list().count() != 0 && has(block, coupling_option::transitions))
            add_later_pass(block, automat, changing);
        return automat.end_change();
    }

    /// With transitions the cam follows later, with `release_change`.
    static void add_repeated_pass(const Block& block, AutomatList& automat)
    {
        if (!has(block, coupling_option::transitions))
            return add_later_pass(block, automat, repeating);
        automat.state(repeating)
            .set(aut::master_factor, block.DriveMasterFactor)
            .set(aut::slave_factor, block.DriveSlaveFactor);
        add_gap(automat, block.NewGap);
    }

    static bool add_update(const Block& block, AutomatList& automat)
    {
        begin_change(block, automat);
        add_first_pass(block, automat);
        add_repeated_pass(block, automat);
        if (has(block, coupling_option::lead_out)) {
            add_lead_out_distances(block, automat.state(leading_out));
            automat.event(0).set(aut::next_state, needs_pause(block) ? pausing : first_pass);
            automat.state(pausing).set(aut::master_factor, block.DriveMasterInterval);
        }
        const bool changed = end_change(block, automat);
        add_exit_position(block, drive_blocks(block), automat.list());
        return changed;
    }

    static bool add_factor(const Block& block, AutomatList& automat)
    {
        begin_change(block, automat);
        automat.state(first_pass).set(aut::master_factor, block.DriveMasterFactor);
        add_repeated_pass(block, automat);
        return end_change(block, automat);
    }

    /// Returns whether it has given the signal. Out of the cam, the next entry takes the new factors, and a signal would
    /// bring the old gap back after that.
    static bool add_release(Block& block, AutomatList& automat)
    {
        const uint8_t state = actual_state(block);
        block.LastPlace = state == changing ? in_change : elsewhere;
        if (!is_out_of_cam(state))
            automat.set_signals(change_signal);
        automat.state(repeating).set(aut::cam, drive_of(block).state[changing].camDataIndex);
        return !is_out_of_cam(state);
    }

    /// State and cam type need not be of one cycle, so the repeated cam counts only behind its gap.
    static Place place_of(const Block& block, uint8_t before)
    {
        const uint8_t state = actual_state(block);
        if (state != repeating)
            return state == changing ? in_change : elsewhere;
        if (compensates(block))
            return in_repeated_gap;
        return before == in_repeated_gap || before == in_repeated_cam ? in_repeated_cam : elsewhere;
    }

    /// Returns whether the automat has taken the signal. A slow task may miss the state of the change itself.
    static bool has_changed_over(Block& block)
    {
        const Place now = place_of(block, block.LastPlace);
        const uint8_t before = std::exchange(block.LastPlace, now);
        const bool pass_has_ended = before == in_repeated_cam && block.ChangeOver == signalled;
        return now != before && (now == in_change || pass_has_ended);
    }

    static void settle(Block& block)
    {
        block.ChangeOver = settled;
        block.ChangesCam = false;
        block.GapInForce = block.SentGap;
    }

    static Wish follow_change(Block& block)
    {
        if (block.ChangeOver == settled)
            return {};
        const bool out_of_cam = is_out_of_cam(actual_state(block));
        if (block.ChangeOver == signal_due && (!out_of_cam || block.ChangesCam))
            return Wish::list(release_change);
        if (block.ChangeOver == signalled && out_of_cam)
            return Wish::list(withdraw_signal, ListKind::movement_no_shadows);
        if (out_of_cam || has_changed_over(block))
            settle(block);
        return {};
    }

    /// Returns whether the automat might enter the cam while a list is on its way. Nothing would tell then whether the
    /// entry has taken the new factors.
    static bool may_enter_soon(const Block& block)
    {
        const uint8_t state = actual_state(block);
        if (!has(block, coupling_option::transitions) || !is_out_of_cam(state) ||
            (!block.EntryAsked && block.StartParIDLatch == 0) || !master_of(block).is_axis() ||
            stands(*block.MasterLatch))
            return false;
        return state == leading_out || master_is_near_entry(block);
    }

    static Wish follow_speed(Block& block)
    {
        // An update that waits may have been converted already.
        if (!follows_speed(block) || block.ChangeOver != settled || edge::waits(block.UpdateLatch) ||
            may_enter_soon(block))
            return {};
        block.DriveMasterFactor = automatic_factor(block);
        block.NewGap.Master = block.DriveMasterInterval - cam_length(block);
        return block.DriveMasterFactor != block.SentMasterFactor ? Wish::list(new_factor) : Wish{};
    }

    static void show_update(Block& block)
    {
        if (block.ChangeOver != signal_due && std::exchange(block.UpdateIsOpen, false))
            block.ParametersUpdated = !edge::waits(block.UpdateLatch);
    }

    /// Another cam waits while the next change of state is one that takes no new factors: it would run with those of the
    /// old one. For the same reason its signal is not withdrawn for a further update.
    static bool holds_update_back(const Block& block)
    {
        if (!has(block, coupling_option::transitions))
            return false;
        const uint8_t state = actual_state(block);
        const bool other_cam = cam_index_of(block.CamTableID).value_or(block.CamIndex) !=
                               drive_of(block).state[repeating].camDataIndex;
        return block.ChangesCam || may_enter_soon(block) ||
               (other_cam && state != repeating && !is_out_of_cam(state));
    }

    static Wish watch(Block& block)
    {
        const uint8_t state = actual_state(block);
        block.EntryAsked = block.EntryAsked && is_out_of_cam(state);
        follow_entries(block);
        Wish wish = follow_change(block);
        show_update(block);
        if (wish.what == Wish::For::nothing)
            wish = holds_update_back(block) ? watch_commands(block) : Hooks::watch(block);
        if (wish.id == update && block.ChangeOver == signalled)
            return Wish::list(make_way, ListKind::movement_no_shadows);
        if (wish.id == commands && object_of(block.SlaveLatch).axisState != kind.axis_state)
            return Wish::halt(error::init_axis_coupling_active);
        return wish.what == Wish::For::nothing ? follow_speed(block) : wish;
    }

    static uint16_t change(Block& block, AutomatList& automat, uint8_t wanted)
    {
        block.ListChangesAutomat = false;
        switch (wanted) {
        case update: block.ListChangesAutomat = add_update(block, automat); break;
        case new_factor: block.ListChangesAutomat = add_factor(block, automat); break;
        case release_change: block.ListChangesAutomat = add_release(block, automat); break;
        case make_way:
        case withdraw_signal: automat.reset_signals(change_signal); break;
        default: add_commands(block, automat.list()); break;
        }
        return 0;
    }

    static void sent(Block& block, uint8_t wanted)
    {
        block.EntryAsked = block.EntryAsked || (wanted == commands && edge::waits(block.StartLatch));
        Hooks::sent(block, wanted);
        if (wanted == list_id::program || wanted == update || wanted == new_factor) {
            block.SentMasterFactor = block.DriveMasterFactor;
            block.SentGap = block.NewGap;
        }
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
        const CamAutParShadow& drive = drive_of(block);
        if (wanted == list_id::program) {
            block.NextEntry = drive.startPosition;
        } else if (wanted == release_change && block.ListChangesAutomat) {
            block.ChangeOver = signalled;
        } else if (wanted == make_way) {
            block.ChangeOver = withdrawn;
        } else if (wanted == release_change || wanted == withdraw_signal) {
            settle(block);
        } else if (wanted != commands && has(block, coupling_option::transitions) &&
                   (block.ListChangesAutomat || block.ChangeOver == withdrawn)) {
            block.ChangeOver = signal_due;
            block.ChangesCam = drive.state[changing].camDataIndex != drive.state[repeating].camDataIndex;
        }
        block.UpdateIsOpen = block.UpdateIsOpen || wanted == update;
        show_update(block);
        return {};
    }

    // ---- Outputs

    static void show(Block& block, Phase phase)
    {
        const uint8_t state = show_activity(block, phase);
        const bool later_pass = state == repeating || state == changing;
        const bool in_pass = later_pass || state == first_pass;
        block.InCam = in_pass && !compensates(block);
        block.InTransition = later_pass && !block.InCam;
        block.InLeadIn = (state == first_pass && !block.InCam) || state == before_lead_in;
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
