/// What the gear blocks share. Their automat waits in state 0, catches up with the master in state 1 and is in gear in
/// state 2; the blocks follow it by reading its state.
#pragma once

#include "coupling/coupling.h"
#include "frame/unit_conversion.h"
#include "gear/gear_factors.h"
#include "single_axis/motor.h"
#include "single_axis/moves/limits.h"

#include <algorithm>

namespace motion_library
{

template <class Record>
struct GearHooks : CouplingHooks<Record>
{
    using Block = Record;

    enum AutomatState : uint8_t
    {
        waiting,
        catching_up,
        in_gear
    };

    /// The states out of which a slave can catch up at the speed that it has.
    static constexpr uint16_t uncoupled_states[] = {state_standstill,        state_discrete_motion,
                                                    state_discrete_by_drive, state_discrete_update_error,
                                                    state_continuous_motion, state_event_move,
                                                    state_torque_control,    state_cyclic_without_override};

    /// Takes the ratio and the master's speed of the two standard blocks. Their factors suit the speed limit of a master
    /// axis, and a higher `MasterMaxVelocity`: a virtual axis may be moved faster than its limit says.
    static uint16_t take_standard_ratio(Block& block)
    {
        const MasterLink link = master_of(block);
        if (link.runs_backwards())
            return error::master_velocity_invalid;
        if (block.RatioDenominator == 0)
            return error::input_parameter_invalid;
        block.DriveMasterSpeed = link.to_speed(block.MasterMaxVelocity);
        const float limit = link.is_axis() ? highest_speed(*link.master) : 0;
        return scale_ratio(block, std::max(limit, block.DriveMasterSpeed));
    }

    /// The factors also suit the speed that a master axis has already.
    static uint16_t scale_ratio(Block& block, float fastest_master)
    {
        const MasterLink link = master_of(block);
        if (link.is_axis())
            fastest_master = std::max(fastest_master, commanded_speed(*link.master));
        return CalculateGearFactors(block.SlaveLatch, fastest_master, block.RatioDenominator,
                                    block.RatioNumerator, block.MasterFactor, block.SlaveFactor);
    }

    /// Returns the acceleration for catching up in drive units; the slave's limit stands in for none.
    static float acceleration_or_limit(const Block& block)
    {
        const float acceleration = to_drive_speed(object_of(block.SlaveLatch).modulo, block.Acceleration);
        return static_cast<double>(acceleration) <= least_acceleration
                   ? limits_in_force(*block.SlaveLatch).accelPos
                   : acceleration;
    }

    static float max_master_speed(const Block& block) { return block.DriveMasterSpeed; }

    static void reads(Block& block, CyclicReadRequest& request) { request.entry[0] = read_of_state(block); }

    static void add_master_speed(const Block& block, AutomatList& automat)
    {
        automat.set(aut::max_master_speed, master_of(block).max_speed(block.DriveMasterSpeed),
                    entering_of_ratio(block.SlaveLatch));
    }

    static AutomatList& add_factors(const Block& block, AutomatList& automat)
    {
        return add_ratio(automat, block.SlaveLatch, block.MasterFactor, block.SlaveFactor);
    }

    /// Enters all that stands in front of state 1 in a gear that catches up. The slave always starts at the speed that it
    /// has, also next to a master that stands: nobody knows whether that still stands when the program has arrived.
    static void add_online_start(const Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        using event_attribute::at_once;
        automat.master(master_of(block).source());
        add_master_speed(block, automat);
        automat.set(aut::start_distance, online_start).set(aut::start_state, catching_up);
        automat.state(waiting).events({{signal_2, at_once, in_gear}, {state_end, at_once, catching_up}});
    }

    /// Enters the start of such a gear. Without a ramp, signal 2 takes the slave into gear at once.
    static void add_start(const Block& block, AutomatList& automat, bool without_ramp = false)
    {
        automat.reset_signals(automat_signal::all);
        if (without_ramp)
            automat.set_signals(automat_signal::signal_2);
        if (object_of(block.SlaveLatch).axisState == state_torque_control)
            leave_torque_control(automat.list(), *block.SlaveLatch, block.DriveDeceleration);
        automat.command(ncSTART);
    }
};

} // namespace motion_library
