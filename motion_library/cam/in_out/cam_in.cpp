// MC_CamIn. Its automat waits in state 0 and has room for three cams: one runs, another may wait for the end of its period,
// and the third is free for the next change (see `cam_pass.h`).
//
// Every transition but the one out of state 0 ends a period. So the drive's count of them tells of periods that have ended
// before or between the block's looks.

#include "cam_in_out.h"

#include "cam/cam_inputs.h"
#include "cam/cam_pass.h"
#include "coupling/coupling.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/move_target.h"
#include "single_axis/moves/movement_entries.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <utility>

namespace motion_library
{

namespace
{

/// The places of the three cams, and the two states of each. A periodic cam only uses the first.
constexpr uint8_t places = 3;
constexpr uint8_t period_of(uint8_t place) { return 1 + 2 * place; }
/// Is the period that lies before a single one, for a master that moves backwards.
constexpr uint8_t period_before(uint8_t place) { return 2 + 2 * place; }
constexpr uint8_t state_count = 1 + 2 * places;

/// Returns the place of a state. State 0, and a shadow that has been reset, count as the first.
constexpr uint8_t place_of(uint8_t state) { return state == 0 ? 0 : (state - 1) / 2; }

struct CamIn : CouplingHooks<MC_CamIn_typ>
{
    static constexpr uint8_t waiting = 0; ///< state of the automat

    /// The indices of the events by which a period is left.
    enum Exit : uint8_t
    {
        forwards,
        backwards
    };

    /// What the block has seen of the automat. Its cyclic values need not be of one cycle, so they get time to agree.
    enum Progress : uint8_t
    {
        nothing_seen,
        counting,
        ending
    };

    static constexpr uint16_t start_states[] = {state_standstill,
                                                state_discrete_motion,
                                                state_discrete_by_drive,
                                                state_discrete_update_error,
                                                state_continuous_motion,
                                                state_event_move,
                                                state_torque_control,
                                                state_cam_approach,
                                                state_cyclic_without_override};
    static constexpr Stage stages[] = {Stage::claim,    Stage::link,         Stage::reads,
                                       Stage::approach, Stage::master_value, Stage::program};
    static constexpr CouplingKind kind = {.fb_id = fb_id::MC_CamIn,
                                          .axis_state = state_cam_coupling,
                                          .start_states = start_states,
                                          .stages = stages,
                                          .automat_states = state_count,
                                          .function_mode = function_mode::runs_before_cam_start,
                                          .takes_over = true,
                                          .errors = {.error_stop_at_answer = error::input_parameter_invalid,
                                                     .start_at_rest = error::input_parameter_invalid}};

    // ---- Inputs

    static bool take_cam(Block& block)
    {
        const uint8_t id = block.CamTableID;
        if (id == cam_in_table::line_once || id == cam_in_table::line_periodic) {
            block.CamIndex = cam_index::line;
            block.Periodic = id == cam_in_table::line_periodic;
            return true;
        }
        if (id < 1 || id > cam_index::last_loaded)
            return false;
        block.CamIndex = id;
        block.Periodic = object_of(block.SlaveLatch).mcMod->camProfile[id - 1].periodic != 0;
        return true;
    }

    static bool take_offsets_and_scalings(Block& block)
    {
        const MasterLink link = master_of(block);
        return link.to_position(block.MasterOffset, block.DriveMasterOffset) &&
               to_drive_position(object_of(link.slave).modulo, block.SlaveOffset, block.DriveSlaveOffset) &&
               block.MasterScaling >= link.units().reciprocal &&
               to_master_factor(block.MasterScaling, block.MasterFactor) && block.MasterFactor >= 1 &&
               to_slave_factor(block.SlaveScaling, block.SlaveFactor);
    }

    static uint16_t take_inputs(Block& block)
    {
        block.InSyncLatch = false;
        block.InSyncShown = false;
        if (!take_offsets_and_scalings(block))
            return error::input_parameter_invalid;
        if (!take_cam(block))
            return error::cam_table_id_invalid;
        const uint8_t mode = block.StartModeLatch = block.StartMode;
        const bool known = mode == cam_in_start::absolute || mode == cam_in_start::relative ||
                           mode == cam_in_start::within_cam;
        return known ? 0 : error::input_parameter_invalid;
    }

    /// The automat has no compensation that would need it.
    static float max_master_speed(const Block&) { return 0; }

    // ---- The start

    static bool needs(const Block& block, Stage stage)
    {
        if (stage == Stage::approach)
            return block.StartModeLatch != cam_in_start::within_cam;
        if (stage == Stage::master_value)
            return block.StartModeLatch == cam_in_start::relative && !master_of(block).is_axis();
        return true;
    }

    static void reads(Block& block, CyclicReadRequest& request)
    {
        request.entry[0] = read_of_state(block);
        request.entry[1] = {.parId = transition_count(*block.SlaveLatch),
                            .size = sizeof(uint32_t),
                            .valueOffset = &block.TransitionsOffset};
    }

    /// Belongs in front of the first start, be it that of the approach or of the automat.
    static void end_torque_control(const Block& block, ParameterList& list)
    {
        if (object_of(block.SlaveLatch).axisState == state_torque_control)
            leave_torque_control(list, *block.SlaveLatch, halt_deceleration(*block.SlaveLatch));
    }

    static uint16_t approach(Block& block, ParameterList& list)
    {
        McObj& slave = object_of(block.SlaveLatch);
        const PeriodicPosition now = position_of(slave.modulo);
        const int32_t from = now.base + now.inside;
        const bool relative = block.StartModeLatch == cam_in_start::relative;
        const int64_t way = int64_t{block.DriveSlaveOffset} - (relative ? 0 : now.inside);
        if (!is_reachable(slave, from, way))
            return error::input_parameter_invalid;

        const MovementValues values = limits_of(*block.SlaveLatch, limit_set::basis_movements);
        end_torque_control(block, list);
        add_speeds_to_target(list, slave, values);
        add_accelerations(list, slave, values);
        list.set(par_id(slave, Slot::start_absolute), StartValue{.value = static_cast<int32_t>(from + way)});
        return 0;
    }

    static uint16_t master_value(Block& block, int32_t position)
    {
        block.MasterValue = position;
        return 0;
    }

    /// Only the absolute offset counts from the master's periods.
    static bool awaits_start(const Block& block)
    {
        return block.StartModeLatch == cam_in_start::absolute && actual_state(block) == waiting;
    }

    static void place_start(const Block& block, AutomatList& automat)
    {
        const MasterLink link = master_of(block);
        int32_t position = block.DriveMasterOffset;
        if (block.StartModeLatch == cam_in_start::relative)
            position += link.is_axis() ? link.units().actual : block.MasterValue;
        if (block.StartModeLatch == cam_in_start::absolute)
            add_start_position(automat, link, position);
        else
            automat.set(aut::start_position, position);
        automat.set(aut::start_interval, link.start_interval());
    }

    // ---- The cams

    /// Returns the place of the cam that was written last. It runs, or it is the next to do so.
    static uint8_t last_written(const Block& block)
    {
        return place_of(program_of(block).state[waiting].event[0].nextState);
    }

    static CamPass pass_of(const Block& block)
    {
        return {block.CamIndex, block.MasterFactor, block.SlaveFactor};
    }

    static void set_exits(AutomatList& automat, uint8_t state, uint8_t next, uint8_t before)
    {
        automat.state(state).event(forwards).set(aut::next_state, next);
        automat.event(backwards).set(aut::next_state, before);
    }

    /// Returns the state in which a master enters the block's cam that runs backwards.
    static uint8_t entry_backwards(const Block& block)
    {
        return block.Periodic ? period_of(block.Place) : period_before(block.Place);
    }

    /// Writes the block's cam to its place.
    static void add_cam(const Block& block, AutomatList& automat)
    {
        const uint8_t period = period_of(block.Place);
        add_pass(automat, period, pass_of(block));
        set_exits(automat, period, block.Periodic ? period : automat_state::end, entry_backwards(block));
        if (!block.Periodic) {
            add_pass(automat, period_before(block.Place), pass_of(block));
            set_exits(automat, period_before(block.Place), period, automat_state::end);
        }
    }

    /// Has the cam at another place followed by the block's. Only a single cam has filled the period before.
    static void lead_on(const Block& block, AutomatList& automat, uint8_t place)
    {
        set_exits(automat, period_of(place), period_of(block.Place), entry_backwards(block));
        if (program_of(block).state[period_before(place)].event[forwards].nextState != waiting)
            set_exits(automat, period_before(place), period_of(block.Place), entry_backwards(block));
    }

    /// Returns whether a place holds the block's cam already, and will go on repeating it.
    static bool repeats_cam(const Block& block, uint8_t place)
    {
        const CamAutStateShadow& period = program_of(block).state[period_of(place)];
        return block.Periodic && period.event[forwards].nextState == period_of(place) &&
               pass_in(period) == pass_of(block);
    }

    /// A running automat takes no new kinds of events.
    static void add_kinds_of_exits(AutomatList& automat)
    {
        using namespace automat_event;
        for (uint8_t state = period_of(0); state < state_count; ++state) {
            automat.state(state).event(forwards).set(aut::type, state_end);
            automat.set(aut::attribute, event_attribute::at_state_end);
            automat.event(backwards).set(aut::type, before_state);
        }
    }

    static uint32_t first_period_number(uint8_t start_state) { return start_state == waiting ? 1 : 0; }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        const MasterLink link = master_of(block);
        const bool within_cam = block.StartModeLatch == cam_in_start::within_cam;
        block.Place = last_written(block);
        const uint8_t start_state = within_cam ? period_of(block.Place) : waiting;

        automat.master(link.source());
        place_start(block, automat);
        automat.set(aut::start_state, start_state);
        automat.set(aut::start_distance, within_cam ? block.DriveMasterOffset : 0);
        automat.state(waiting).events(
            {{automat_event::start_position, event_attribute::at_once, period_of(block.Place)}});
        add_kinds_of_exits(automat);
        add_cam(block, automat);
        end_torque_control(block, automat.list());
        automat.command(ncSTART);
        block.Progress = nothing_seen;
        block.FirstPeriodNumber = block.PeriodNumber = first_period_number(start_state);
        return 0;
    }

    // ---- While coupled

    static bool runs_cam(const Block& block)
    {
        return actual_state(block) != waiting && actual_state(block) < state_count;
    }

    static uint32_t transitions(const Block& block)
    {
        return cyclic_value<uint32_t>(block.SlaveLatch, transition_count(*block.SlaveLatch),
                                      block.TransitionsOffset)
            .value_or(block.PeriodNumber);
    }

    static bool has_ended(const Block& block, uint32_t period_number)
    {
        return static_cast<int32_t>(transitions(block) - period_number) > 0; // wraps
    }

    /// The only change is that of the cam, by a new edge.
    static uint16_t change(Block& block, AutomatList& automat, uint8_t)
    {
        const uint32_t count = transitions(block);
        const uint32_t running = count != 0 ? count : first_period_number(program_of(block).startState);
        block.FirstPeriodNumber = running + 1;
        if (block.Progress == nothing_seen)
            block.PeriodNumber = running;

        const uint8_t last = last_written(block);
        block.Place = last;
        if (repeats_cam(block, last))
            return 0;
        const uint8_t present = runs_cam(block) ? place_of(actual_state(block)) : last;
        while (block.Place == last || block.Place == present)
            block.Place = (block.Place + 1) % places;
        add_cam(block, automat);
        lead_on(block, automat, present);
        if (last != present)
            lead_on(block, automat, last);
        automat.state(waiting).event(0).set(aut::next_state, period_of(block.Place));
        return 0;
    }

    static void follow_periods(Block& block)
    {
        if (block.Progress == nothing_seen)
            block.Progress = counting;
        if (!has_ended(block, block.PeriodNumber))
            return;
        block.PeriodNumber = transitions(block);
        block.EndOfProfile = true;
    }

    /// A short cam may be over before any of its states has been read.
    static bool has_reached_cam(const Block& block)
    {
        if (!runs_cam(block))
            return !block.Periodic && has_ended(block, block.FirstPeriodNumber);
        return place_of(actual_state(block)) == block.Place;
    }

    static Wish watch(Block& block)
    {
        follow_periods(block);
        block.InSyncLatch = block.InSyncLatch || has_reached_cam(block);

        if (coupling::moves(*block.SlaveLatch))
            return {};
        if (block.Progress != ending) {
            block.Progress = ending;
            block.ProgressMark = cyclic_mark(block.SlaveLatch);
            return {};
        }
        const bool all_shown = !block.EndOfProfile && block.InSyncShown == block.InSyncLatch;
        if (!all_shown || !every_record_served(block.SlaveLatch, block.ProgressMark))
            return {};
        // A change may reach the drive only after the last period has ended.
        return {.what = Wish::For::end, .error = block.InSyncLatch ? uint16_t{0} : kind.errors.wrong_state};
    }

    static void notice(Block& block) { block.EndOfProfile = false; }

    static void show(Block& block, Phase phase)
    {
        block.InSync =
            shows_reached(block.InSyncLatch, block.Execute, block.InSyncShown) && phase == Phase::coupled;
        if (phase == Phase::off)
            block.Progress = nothing_seen;
    }
};

} // namespace
} // namespace motion_library

void MC_CamIn(MC_CamIn_typ* block) { motion_library::run_coupling<motion_library::CamIn>(*block); }
