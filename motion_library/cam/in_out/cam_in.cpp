// MC_CamIn. Its automat waits in state 0 and repeats a cam in state 1; signal 3 ends it there after one period. A cam that
// takes over for one period runs in state 2, which signal 1 leads to, and signal 2 leads back to state 1. State 3 is the
// period that lies before a single one, for a master that moves backwards. Every transition but the one out of state 0 ends a
// period, so the drive's count of them tells of periods that have ended before or between the block's looks.

#include "cam_in_out.h"

#include "cam/cam_inputs.h"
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

/// Returns false when the lock is taken already. The end of a period opens it.
bool lockCamInSync(uint8_t& lock) { return std::exchange(lock, 1) == 0; }
bool unlockCamInSync(uint8_t& lock) { return std::exchange(lock, 0) != 0; }
/// What the lock holds from the list of new scalings until the cyclic values are newer than that list.
constexpr uint8_t change_on_its_way = 2;

struct CamIn : CouplingHooks<MC_CamIn_typ>
{
    enum AutomatState : uint8_t
    {
        waiting,
        repeating,
        last_period,
        period_before,
        state_count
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

    static uint16_t transition_count(const Block& block)
    {
        return is_real(*block.SlaveLatch) ? parid::automat_transition_count
                                          : parid::vax_automat_transition_count;
    }

    static void reads(Block& block, CyclicReadRequest& request)
    {
        const DRX40AXIS_typ* slave = block.SlaveLatch;
        request.entry[0] = automat_read<uint8_t>(slave, Slot::automat_actual_state, block.StateOffset);
        request.entry[1] =
            automat_read<uint16_t>(slave, Slot::automat_actual_cam_index, block.CamIndexOffset);
        request.entry[2] = {.parId = transition_count(block),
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

    static int32_t master_start(const Block& block)
    {
        const MasterLink link = master_of(block);
        switch (block.StartModeLatch) {
        case cam_in_start::absolute: return link.start_position(block.DriveMasterOffset);
        case cam_in_start::relative:
            return block.DriveMasterOffset + (link.is_axis() ? link.units().actual : block.MasterValue);
        default: return block.DriveMasterOffset;
        }
    }

    static AutomatList& add_cam(const Block& block, AutomatList& automat, uint8_t state)
    {
        return automat.state(state)
            .set(aut::cam, block.CamIndex)
            .set(aut::master_factor, block.MasterFactor)
            .set(aut::slave_factor, block.SlaveFactor);
    }

    static void add_states(const Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        using namespace event_attribute;
        using automat_state::end;
        constexpr AutomatEvent once_more = {signal_1, at_state_end, last_period};
        constexpr AutomatEvent repeat = {signal_2, at_state_end, repeating};

        automat.forget_choice().state(waiting).events({{start_position, at_once, repeating}});
        add_cam(block, automat, repeating)
            .events({once_more,
                     {both_next, at_once, period_before},
                     {signal_3, at_state_end, end},
                     {before_state, at_once, repeating}});
        add_cam(block, automat, last_period)
            .events({once_more,
                     {both_next, at_once, repeating},
                     repeat,
                     {before_state, at_once, period_before},
                     {state_end, at_state_end, end}});
        add_cam(block, automat, period_before)
            .events(
                {repeat, once_more, {state_end, at_state_end, last_period}, {before_state, at_once, end}});
    }

    static uint32_t first_period_number(uint8_t start_state) { return start_state == waiting ? 1 : 0; }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        const MasterLink link = master_of(block);
        const bool within_cam = block.StartModeLatch == cam_in_start::within_cam;
        automat.master(link.source());
        automat.set(aut::start_position, master_start(block)).set(aut::start_interval, link.start_interval());
        automat.set(aut::start_state, within_cam ? repeating : waiting);
        automat.set(aut::start_distance, within_cam ? block.DriveMasterOffset : 0);
        add_states(block, automat);

        automat.reset_signals(automat_signal::all);
        if (!block.Periodic)
            automat.set_signals(automat_signal::signal_3);
        end_torque_control(block, automat.list());
        automat.command(ncSTART);
        forget_progress(block);
        object_of(block.SlaveLatch).coupling.scalingsWait = false;
        block.FirstPeriodNumber = block.PeriodNumber = first_period_number(within_cam ? repeating : waiting);
        return 0;
    }

    // ---- While coupled

    static uint8_t actual_state(const Block& block)
    {
        return automat_value<uint8_t>(block.SlaveLatch, Slot::automat_actual_state, block.StateOffset);
    }

    static bool runs_cam(const Block& block)
    {
        return actual_state(block) >= repeating && actual_state(block) <= period_before;
    }

    static uint32_t transitions(const Block& block)
    {
        return cyclic_value<uint32_t>(block.SlaveLatch, transition_count(block), block.TransitionsOffset)
            .value_or(block.PeriodNumber);
    }

    static bool has_ended(const Block& block, uint32_t period_number)
    {
        return static_cast<int32_t>(transitions(block) - period_number) > 0; // wraps
    }

    static void forget_progress(Block& block)
    {
        block.Progress = nothing_seen;
        unlockCamInSync(block.SyncLock);
    }

    /// The only change is that of the cam, by a new edge.
    static uint16_t change(Block& block, AutomatList& automat, uint8_t)
    {
        const CamAutStateShadow& old =
            object_of(block.SlaveLatch).automat.state[block.Periodic ? repeating : last_period];
        bool& rescales = object_of(block.SlaveLatch).coupling.scalingsWait; // perhaps for another instance
        rescales |= old.masterFactor != block.MasterFactor || old.slaveFactor != block.SlaveFactor;
        if (block.Periodic) {
            add_cam(block, automat, repeating);
        } else {
            add_cam(block, automat, last_period);
            add_cam(block, automat, period_before);
        }
        const uint32_t count = transitions(block);
        const uint32_t running =
            count != 0 ? count : first_period_number(object_of(block.SlaveLatch).automat.startState);
        block.FirstPeriodNumber = running + 1;
        if (block.Progress == nothing_seen)
            block.PeriodNumber = running;
        // The cam's index would not tell new scalings from the old ones.
        if (rescales)
            block.SyncLock = change_on_its_way;
        else if (runs_cam(block) && automat.list().count() != 0)
            lockCamInSync(block.SyncLock);
        const uint8_t signal = block.Periodic ? automat_signal::signal_2 : automat_signal::signal_1;
        automat.set_signals(signal).reset_signals(automat_signal::all & ~signal);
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
        unlockCamInSync(block.SyncLock);
    }

    /// A short cam may be over before any of its states has been read.
    static bool has_reached_cam(const Block& block)
    {
        if (!runs_cam(block))
            return !block.Periodic && has_ended(block, block.FirstPeriodNumber);
        return automat_value<uint16_t>(block.SlaveLatch, Slot::automat_actual_cam_index,
                                       block.CamIndexOffset) == block.CamIndex;
    }

    static Wish watch(Block& block)
    {
        // A period that has begun while the list was on its way may still have the old values.
        const bool has_changed = block.SyncLock == change_on_its_way;
        follow_periods(block);
        if (has_changed)
            block.SyncLock = runs_cam(block);
        if (block.SyncLock == 0)
            object_of(block.SlaveLatch).coupling.scalingsWait = false;
        if (!block.InSyncLatch && has_reached_cam(block))
            block.InSyncLatch = lockCamInSync(block.SyncLock);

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
            forget_progress(block);
    }

    static void halt(Block& block, AutomatList& automat)
    {
        CouplingHooks::halt(block, automat.reset_signals(automat_signal::all));
    }
};

} // namespace
} // namespace motion_library

void MC_CamIn(MC_CamIn_typ* block) { motion_library::run_coupling<motion_library::CamIn>(*block); }
