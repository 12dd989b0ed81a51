// MC_GearIn. Its automat waits in state 0, catches up with the master in state 1 and is in gear in state 2. Signal 1 takes
// a new ratio over by catching up again, signal 2 goes into gear at once.

#include "gears.h"

#include "coupling/coupling.h"
#include "frame/unit_conversion.h"
#include "gear/gear_factors.h"
#include "single_axis/moves/limits.h"

#include "function_block_ids.h"

#include <cmath>

namespace motion_library
{

namespace
{

struct GearIn : CouplingHooks<MC_GearIn_typ>
{
    static constexpr uint16_t start_states[] = {state_standstill,        state_discrete_motion,
                                                state_discrete_by_drive, state_discrete_update_error,
                                                state_continuous_motion, state_event_move,
                                                state_torque_control,    state_cyclic_without_override};
    static constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::reads, Stage::program};
    static constexpr CouplingKind kind = {.fb_id = fb_id::MC_GearIn,
                                          .axis_state = state_gear_coupling,
                                          .start_states = start_states,
                                          .stages = stages,
                                          .automat_states = 3,
                                          .takes_over = true};

    enum AutomatState : uint8_t
    {
        waiting,
        catching_up,
        in_gear
    };

    static uint16_t take_inputs(Block& block)
    {
        const MasterLink link = master_of(block);
        block.InGearLatch = false;
        block.InGearShown = false;
        if (link.runs_backwards())
            return error::master_velocity_invalid;
        if (block.RatioDenominator == 0)
            return error::input_parameter_invalid;

        block.DriveMasterSpeed = link.to_speed(block.MasterMaxVelocity);
        const float fastest = link.is_axis() ? limits_by_type(*link.master).speedPos : block.DriveMasterSpeed;
        if (const uint16_t error =
                CalculateGearFactors(link.slave, fastest, block.RatioDenominator, block.RatioNumerator,
                                     block.MasterFactor, block.SlaveFactor))
            return error;

        const ModuloRecord& units = object_of(link.slave).modulo;
        block.DriveAcceleration = to_drive_speed(units, block.Acceleration);
        block.DriveDeceleration = to_drive_speed(units, block.Deceleration);
        if (!std::isfinite(block.DriveMasterSpeed) || !std::isfinite(block.DriveAcceleration) ||
            !std::isfinite(block.DriveDeceleration))
            return error::input_parameter_invalid;
        if (static_cast<double>(block.DriveAcceleration) <= least_acceleration)
            block.DriveAcceleration = limits_in_force(*link.slave).accelPos;
        return 0;
    }

    static float max_master_speed(const Block& block) { return block.DriveMasterSpeed; }

    static void reads(Block& block, CyclicReadRequest& request)
    {
        request.entry[0] =
            automat_read<uint8_t>(block.SlaveLatch, Slot::automat_actual_state, block.StateOffset);
    }

    /// Nobody knows whether the parameter of a `MasterParID` stands.
    static bool both_stand(const MasterLink& link)
    {
        return link.is_axis() && stands(*link.master) && stands(*link.slave);
    }

    static void add_master_speed(const Block& block, AutomatList& automat)
    {
        automat.set(aut::max_master_speed, master_of(block).max_speed(block.DriveMasterSpeed),
                    entering_of_ratio(block.SlaveLatch));
    }

    static AutomatList& add_factors(const Block& block, AutomatList& automat)
    {
        return add_ratio(automat, block.SlaveLatch, block.MasterFactor, block.SlaveFactor);
    }

    static AutomatList& add_ramp(const Block& block, AutomatList& automat)
    {
        return automat.set(aut::jolt_time, block.SlaveLatch->limits.jolt_time)
            .set(aut::max_acceleration_1, block.DriveAcceleration);
    }

    static void add_states(const Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        using namespace event_attribute;
        using event_action::take_parameters;

        automat.state(waiting).events({{signal_2, at_once, in_gear}, {state_end, at_once, catching_up}});

        automat.state(catching_up).set(aut::cam, cam_index::point);
        add_factors(block, automat).set(aut::compensation, compensation_mode::online_speed);
        add_ramp(block, automat).set(aut::min_master_distance, 0);
        automat.events({{state_end, at_state_end, in_gear}});

        automat.state(in_gear).set(aut::cam, cam_index::line);
        add_factors(block, automat)
            .events({{signal_1, at_once, catching_up, take_parameters},
                     {before_state, at_once, in_gear},
                     {signal_2, at_once, in_gear, take_parameters}});
    }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        const MasterLink link = master_of(block);
        const bool master_runs = link.is_axis() && link.master->status.speed >= standstill_speed;
        const bool moving = master_runs || !stands(*link.slave);

        automat.lock(automat_lock::none).master(link.source());
        add_master_speed(block, automat);
        automat.set(aut::start_distance, moving ? online_start : 0);
        automat.set(aut::start_state, moving ? catching_up : waiting);
        add_states(block, automat);

        automat.reset_signals(automat_signal::all);
        if (both_stand(link))
            automat.set_signals(automat_signal::signal_2);
        if (object_of(link.slave).axisState == state_torque_control)
            leave_torque_control(automat.list(), *link.slave, block.DriveDeceleration);
        automat.command(ncSTART);
        return 0;
    }

    /// The only change is that of the ratio, by a new edge.
    static uint16_t change(Block& block, AutomatList& automat, uint8_t)
    {
        const MasterLink link = master_of(block);
        if (link.runs_backwards())
            return error::master_velocity_invalid;

        automat.begin_change(automat_lock::until_action);
        add_master_speed(block, automat);
        add_ramp(block, add_factors(block, automat.state(catching_up)));
        add_factors(block, automat.state(in_gear));
        if (automat.end_change()) {
            automat.set_signals(both_stand(link) ? automat_signal::signal_2 : automat_signal::signal_1);
            note_ratio_sent(link.slave);
        }
        return 0;
    }

    static Wish watch(Block& block)
    {
        if (!block.InGearLatch && automat_value<uint8_t>(block.SlaveLatch, Slot::automat_actual_state,
                                                         block.StateOffset) >= in_gear) {
            block.InGearLatch = true;
            note_ratio_in_force(block.SlaveLatch);
        }
        return {};
    }

    /// One ratio is in force before the next is sent.
    static bool takes_edge(const Block& block) { return block.InGearLatch; }

    static void show(Block& block, Phase phase)
    {
        block.InGear = phase == Phase::coupled && block.InGearLatch && (block.Execute || !block.InGearShown);
        block.InGearShown = block.InGearLatch;
    }

    static void halt(Block& block, AutomatList& automat)
    {
        CouplingHooks::halt(block, automat.reset_signals(automat_signal::all));
    }
};

} // namespace
} // namespace motion_library

void MC_GearIn(MC_GearIn_typ* block) { motion_library::run_coupling<motion_library::GearIn>(*block); }
