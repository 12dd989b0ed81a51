// MC_KQ_GearIn. Signal 1 takes a new ratio over by catching up again, signal 2 goes into gear at once. Signal 3 leads to a
// fourth state, which catches up with a ratio of 0 and then ends the automat.

#include "gears.h"

#include "gear/gear_hooks.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

// The hooks are static, so what lasts between calls lies in the block. While coupled, watch turns
// an edge of Update into a wish for the list update, change fills that list, sent and taken settle
// the flags, and show derives the outputs from them.
struct ExtendedGearIn : GearHooks<MC_KQ_GearIn_typ>
{
    // in_gear is 2, so this state is 3 and the automat has 4 states.
    static constexpr uint8_t ramping_down = in_gear + 1;
    static constexpr uint8_t update = 1; ///< the block's only list of its own
    static constexpr float jolt_time_limit = 10;

    static constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::reads, Stage::program};
    static constexpr CouplingKind kind = {
        .fb_id = fb_id::MC_KQ_GearIn,
        .axis_state = state_gear_coupling,
        .start_states = uncoupled_states,
        .stages = stages,
        .automat_states = ramping_down + 1,
        .again = Again::stop_or_reset,
        .shows_lost_halt = true,
        .always_checked = coupling::can_move,
        .errors = {.wrong_state = error::axis_state_not_allowed, .halt = error::drive_error}};

    // ---- Inputs

    /// Inputs that are refused leave the way of decoupling as it was.
    static uint16_t convert(Block& block)
    {
        const MasterLink link = master_of(block);
        // The denominator is a divisor in the scaling and becomes the master factor, so a negative
        // ratio has to come from the numerator.
        if (block.RatioDenominator < 1)
            return error::input_parameter_invalid;
        const float master_speed = link.to_speed(block.MasterMaxVelocity);
        if (const uint16_t error =
                scale_ratio(block, master_speed != 0 ? master_speed : highest_speed(*link.master)))
            return error;

        const float acceleration = acceleration_or_limit(block);
        const float deceleration = to_drive_speed(object_of(link.slave).modulo, block.Deceleration);
        // The comparison is negated so that a NaN in JoltTime is refused too; the limit itself is
        // already out of range. The raw Acceleration is checked as well because minus infinity
        // would be replaced by the slave's limit and pass unnoticed.
        if (block.Options > gear_option::all || !(block.JoltTime >= 0 && block.JoltTime < jolt_time_limit) ||
            !all_finite(master_speed, block.Acceleration, acceleration, deceleration))
            return error::input_parameter_invalid;
        // Stored only after all checks, since run_out and halt work with the option and the
        // deceleration latched here.
        block.OptionsLatch = block.Options;
        block.JoltTimeUsed = block.JoltTime != 0 ? block.JoltTime : link.slave->limits.jolt_time;
        block.DriveMasterSpeed = master_speed;
        block.DriveAcceleration = acceleration;
        block.DriveDeceleration = deceleration;
        return 0;
    }

    /// An `Update` that is set at `Enable` is served by the program.
    static uint16_t take_inputs(Block& block)
    {
        // The level state is no waiting edge, so watch asks for no list, and taken reports
        // UpdateDone together with the start.
        block.UpdateLatch = block.Update ? edge::level : 0;
        block.UpdateWaits = false;
        block.SignalWanted = false;
        block.Started = false;
        block.InGearLatch = false;
        return convert(block);
    }

    static void notice(Block& block)
    {
        edge::note_request(block.UpdateLatch, block.Update, block.UpdateDone);
    }

    // ---- Lists

    static float deceleration(const Block& block)
    {
        // Works on a copy, so DriveDeceleration keeps the converted input while the ramp down and
        // the halt get what CopyDecelLimit leaves.
        float limited = block.DriveDeceleration;
        CopyDecelLimit(block.SlaveLatch, limited);
        return limited;
    }

    static bool has_option(const Block& block, uint8_t option) { return (block.OptionsLatch & option) != 0; }

    static AutomatList& add_ramp(const Block& block, AutomatList& automat, float acceleration)
    {
        return automat.set(aut::jolt_time, block.JoltTimeUsed).set(aut::max_acceleration_1, acceleration);
    }

    // Enters the master factor alone, for the state that ramps down: its slave factor is 0 and not
    // that of the gear.
    static AutomatList& add_master_factor(const Block& block, AutomatList& automat)
    {
        return automat.set(aut::master_factor, block.MasterFactor, entering_of_ratio(block.SlaveLatch));
    }

    static void add_states(const Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        using namespace event_attribute;
        constexpr AutomatEvent catch_up = {signal_1, at_once, catching_up, event_action::take_parameters};
        constexpr AutomatEvent skip_ramp = {signal_2, at_once, in_gear, event_action::take_parameters};
        constexpr AutomatEvent ramp_down = {signal_3, at_once, ramping_down};
        constexpr AutomatEvent backwards = {before_state, at_once, in_gear};

        automat.state(catching_up).set(aut::cam, cam_index::point);
        add_factors(block, automat).set(aut::compensation, compensation_mode::online_speed);
        add_ramp(block, automat, block.DriveAcceleration).set(aut::min_master_distance, 0);
        // The event catch_up leads back into this same state, so a ratio that changes during the
        // ramp starts the ramp anew.
        automat.events({{state_end, at_state_end, in_gear}, backwards, skip_ramp, catch_up, ramp_down});

        // This state has no event at its end, so the slave stays in gear until a signal comes; a
        // master that runs back out of the state only enters it again.
        automat.state(in_gear).set(aut::cam, cam_index::line);
        add_factors(block, automat).events({catch_up, skip_ramp, ramp_down, backwards});

        automat.state(ramping_down).set(aut::cam, cam_index::point);
        add_master_factor(block, automat).set(aut::slave_factor, 0);
        automat.set(aut::compensation, compensation_mode::online_speed);
        add_ramp(block, automat, deceleration(block)).set(aut::min_master_distance, 0);
        automat.events(
            {{state_end, at_state_end, automat_state::end}, {before_state, at_once, automat_state::end}});
    }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        add_online_start(block, automat);
        add_states(block, automat);
        // Comes last because it ends with ncSTART, and the states have to be entered by then.
        add_start(block, automat, has_option(block, gear_option::start_without_ramp));
        return 0;
    }

    static uint16_t change(Block& block, AutomatList& automat, uint8_t)
    {
        automat.begin_change(automat_lock::until_action);
        add_master_speed(block, automat);
        add_ramp(block, add_factors(block, automat.state(catching_up)), block.DriveAcceleration);
        add_factors(block, automat.state(in_gear));
        add_ramp(block, add_master_factor(block, automat.state(ramping_down)), deceleration(block));
        // Without a change to send there is no signal either, and InGearLatch stays as it is.
        if (!automat.end_change())
            return 0;

        note_ratio_sent(block.SlaveLatch);
        // A new Acceleration with the same unscaled ratio gets here without SignalWanted: its
        // values go out, but the automat keeps its state.
        if (block.SignalWanted) {
            const bool at_once = has_option(block, gear_option::update_without_ramp);
            automat.set_signals(at_once ? automat_signal::signal_2 : automat_signal::signal_1);
            // InGear has to be earned again: watch must see the automat in gear after the signal.
            block.InGearLatch = false;
        }
        return 0;
    }

    static void sent(Block& block, uint8_t)
    {
        // The flags are cleared here and not in change, so a list that is built again before it is
        // sent still carries its signal.
        block.UpdateWaits = false;
        block.SignalWanted = false;
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
        block.Started = true;
        // An update counts as done only if no newer edge waits behind it. For the program it is
        // done if Update was already set at Enable and has stayed so.
        block.UpdateDone =
            wanted == update ? !edge::waits(block.UpdateLatch) : block.UpdateLatch == edge::level;
        return {};
    }

    // ---- While coupled

    static bool factors_are_the_ratio(const Block& block)
    {
        // True only for a ratio that needed no scaling. Inputs of 2 and 3 match the factors 2 and
        // 3, but not 100 and 150, so an Update of a scaled ratio brings a signal even when the
        // ratio is the same.
        return block.RatioDenominator == block.MasterFactor && block.RatioNumerator == block.SlaveFactor;
    }

    static Wish watch(Block& block)
    {
        // Compares for equality because ramping_down is the higher state and is not in gear.
        if (!block.InGearLatch && actual_state(block) == in_gear) {
            block.InGearLatch = true;
            note_ratio_in_force(block.SlaveLatch);
        }
        if (edge::take(block.UpdateLatch)) {
            block.UpdateWaits = true;
            // Compares the new inputs with the factors still in use, so it must precede convert,
            // which overwrites them. The wish is accumulated, as an earlier update may not have
            // been sent yet.
            block.SignalWanted |= !factors_are_the_ratio(block);
            if (const uint16_t error = convert(block))
                return Wish::halt(error);
            block.SignalWanted |= !factors_are_the_ratio(block); // a faster master has scaled them up
        }
        // The wish is repeated at each call until sent clears UpdateWaits.
        return block.UpdateWaits ? Wish::list(update) : Wish{};
    }

    static void show(Block& block, Phase phase)
    {
        block.Active = phase != Phase::off && block.Started;
        // InGear drops as soon as an edge with another ratio waits, before watch has taken it, so
        // that it is not read as the answer to the new ratio.
        const bool ratio_waits =
            block.SignalWanted || (edge::waits(block.UpdateLatch) && !factors_are_the_ratio(block));
        block.InGear = phase == Phase::coupled && block.InGearLatch && !ratio_waits;
        block.UpdateDone &= block.Active;
    }

    // ---- The end

    /// After a start that has failed, no automat would hear the signal.
    static void run_out(Block& block, AutomatList& automat)
    {
        if (block.Started && has_option(block, gear_option::end_by_ramp))
            automat.set_signals(automat_signal::signal_3);
    }

    // Both events of ramping_down lead to this end state, so it is reached whether the master runs
    // on or back.
    static bool has_run_out(const Block& block) { return actual_state(block) == automat_state::end; }

    static void halt(Block& block, AutomatList& automat)
    {
        add_halt(automat.list(), *block.SlaveLatch, deceleration(block));
    }
};

} // namespace
} // namespace motion_library

void MC_KQ_GearIn(MC_KQ_GearIn_typ* block)
{
    motion_library::run_coupling<motion_library::ExtendedGearIn>(*block);
}
