// MC_GearIn. Signal 1 takes a new ratio over by catching up again.

#include "gears.h"

#include "gear/gear_hooks.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

// The program is sent once and starts the automat; a later edge of Execute only changes the ratio
// in it. InGearLatch links the two: watch sets it when the automat is in gear, and until then
// takes_edge holds the next edge back.
struct GearIn : GearHooks<MC_GearIn_typ>
{
    static constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::reads, Stage::program};
    static constexpr CouplingKind kind = {.fb_id = fb_id::MC_GearIn,
                                          .axis_state = state_gear_coupling,
                                          .start_states = uncoupled_states,
                                          .stages = stages,
                                          .automat_states = 3,
                                          .takes_over = true};

    static uint16_t take_inputs(Block& block)
    {
        // Cleared before the checks, so that even an edge with refused inputs no longer shows the
        // old ratio as reached.
        block.InGearLatch = false;
        block.InGearShown = false;
        if (const uint16_t error = take_standard_ratio(block))
            return error;
        block.DriveAcceleration = acceleration_or_limit(block);
        block.DriveDeceleration = to_drive_speed(object_of(block.SlaveLatch).modulo, block.Deceleration);
        // Acceleration is checked before and after its conversion: minus infinity would turn into
        // the slave's limit, and the converted value alone would look valid.
        return all_finite(block.DriveMasterSpeed, block.Acceleration, block.DriveAcceleration,
                          block.DriveDeceleration)
                   ? 0
                   : error::input_parameter_invalid;
    }

    // Writes to the state chosen last, so callers select the state first. The jolt time is the
    // slave's limit, as this block has no input for it in use here.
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

        automat.state(catching_up).set(aut::cam, cam_index::point);
        add_factors(block, automat).set(aut::compensation, compensation_mode::online_speed);
        add_ramp(block, automat).set(aut::min_master_distance, 0);
        // No signal is heard while the slave catches up. A master that runs back out of the state
        // ends the ramp early and puts the slave into gear.
        automat.events({{state_end, at_state_end, in_gear}, {before_state, at_once, in_gear}});

        automat.state(in_gear).set(aut::cam, cam_index::line);
        // Signal 1 goes back to catching_up with the parameters that change has sent, so the slave
        // ramps from the old ratio to the new one.
        add_factors(block, automat)
            .events({{signal_1, at_once, catching_up, take_parameters},
                     {before_state, at_once, in_gear},
                     {signal_2, at_once, in_gear, take_parameters}});
    }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        if (master_of(block)
                .runs_backwards()) // since the edge; the drive does not catch up with such a master
            return error::master_velocity_invalid;
        // The order matters: the start conditions, then the states, then the start command that
        // sets the finished automat going.
        add_online_start(block, automat);
        add_states(block, automat);
        add_start(block, automat);
        return 0;
    }

    /// The only change is that of the ratio, by a new edge.
    static uint16_t change(Block& block, AutomatList& automat, uint8_t)
    {
        const MasterLink link = master_of(block);
        if (link.runs_backwards())
            return error::master_velocity_invalid;

        // The factors of both states change under one lock, so the automat cannot catch up with
        // one ratio and go into gear with another.
        automat.begin_change(automat_lock::until_action);
        add_master_speed(block, automat);
        add_ramp(block, add_factors(block, automat.state(catching_up)));
        add_factors(block, automat.state(in_gear));
        // If nothing has changed, no signal is sent and the slave stays in gear without a new
        // ramp.
        if (automat.end_change()) {
            automat.set_signals(automat_signal::signal_1);
            note_ratio_sent(link.slave);
        }
        return 0;
    }

    static Wish watch(Block& block)
    {
        // Seeing the state is the proof that the ratio sent last is in force, so later lists may
        // again enter only the factors that differ.
        if (!block.InGearLatch && actual_state(block) >= in_gear) {
            block.InGearLatch = true;
            note_ratio_in_force(block.SlaveLatch);
        }
        return {};
    }

    /// One ratio is in force before the next is sent, also by another instance. The automat would else pass its state
    /// `in_gear` on the way from the one to the other.
    static bool takes_edge(const Block& block) { return block.InGearLatch; }
    // Asks the automat and not InGearLatch, so the answer rests on what the drive does and not on
    // what this block has noted.
    static bool is_ready_for_take_over(const Block& block) { return actual_state(block) >= in_gear; }

    /// Behind a new edge, `InGear` would be taken for the new ratio.
    static void show(Block& block, Phase phase)
    {
        block.InGear = shows_reached(block.InGearLatch, block.Execute, block.InGearShown) &&
                       phase == Phase::coupled && !edge::waits(block.ExecuteLatch);
    }

    static void halt(Block& block, AutomatList& automat)
    {
        // The signals are reset in the same list, ahead of the shared halt, so none for a new
        // ratio stays set.
        CouplingHooks::halt(block, automat.reset_signals(automat_signal::all));
    }
};

} // namespace
} // namespace motion_library

void MC_GearIn(MC_GearIn_typ* block) { motion_library::run_coupling<motion_library::GearIn>(*block); }
