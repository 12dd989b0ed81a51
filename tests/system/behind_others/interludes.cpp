/*
 * Leaves traces on a workshop between two compared runs: a block at work under changing
 * conditions, parameters written directly, or a lost drive. The choices made here come from dice
 * with the given seed, so the order of the draws is part of what a seed means, and one more draw
 * changes all that follow. Two of the three ways end by putting the workshop in order, while
 * written parameters simply stay. Overrides and units outlast the blocks that set them and are
 * therefore set back explicitly.
 */
#include "interludes.h"

#include "../disturbances/held_locks.h"
#include "cams.h"
#include "parameter_lists.h"

#include "parameter_ids.h"

namespace behind_others
{

using namespace badly_treated;

namespace
{

// Draws the axis first and then one of three troubles. The returned words become part of the
// story.
std::string cause_trouble(Workshop& workshop, Dice& script)
{
    WatchedAxis& victim = *workshop.machine.axes()[script.below(2)];
    switch (script.below(3)) {
    case 0: workshop.machine.cause_error(victim); return "an error of " + victim.name;
    case 1: workshop.machine.switch_off(victim); return victim.name + " switched off";
    default: workshop.machine.raise(victim.axis.home.Execute); return "a homing of " + victim.name;
    }
}

/// Scales all movements of the slave.
void set_override(Workshop& workshop, float factor)
{
    MC_SetOverride_typ block = {
        .Axis = workshop.machine.slave, .VelFactor = factor, .AccFactor = factor, .Enable = true};
    const int program = workshop.machine.use(block);
    workshop.diary.expect(workshop.machine.within(500, [&] { return block.Enabled; }),
                          "no other override: error " + std::to_string(block.ErrorID));
    // The block is a local variable, so its program has to end before this function returns.
    workshop.plc.end_program(program);
}

/// Both in drive units.
void set_units(Workshop& workshop, MachineAxis& axis, uint32_t period, uint32_t unit)
{
    MC_KQ_InitModPos_typ block = {.Axis = axis, .Period = period, .Factor = unit};
    const int error = execute_to_result(workshop.plc, block);
    workshop.diary.expect(error == 0, "no other units: error " + std::to_string(error));
}

/// As when a program is loaded anew: nobody calls the blocks any more, and the axes have been switched off.
void leave_blocks(Workshop& workshop)
{
    workshop.diary.note("the program is gone");
    // With the list empty, the cyclic program calls none of these blocks from here on, and putting
    // in order neither releases their buttons nor waits for their end. The instances themselves
    // stay in the workshop.
    workshop.working.clear();
    for (WatchedAxis* watched : workshop.machine.axes()) {
        forget_calls(*watched->axis.axis);
        watched->axis.power.Enable = false;
    }
    // Waits until both power blocks have finished switching off. Putting in order switches the
    // axes on again later.
    workshop.machine.within(
        1000, [&] { return !workshop.machine.slave.power.Busy && !workshop.machine.master.power.Busy; });
}

} // namespace

// Surroundings come first, then the helper, the master and the block, then one to six rounds of
// random events, and at last everything is undone.
std::string disturb_by(Workshop& workshop, const std::string& name, int seed)
{
    // The slower cast has 0.6 of the usual top speed, so the block leaves other values behind than
    // a compared run needs.
    OperatedBlock& block = workshop.engage(name, workshop.slower);
    Dice script(seed);
    const bool is_scaled = script.one_in(5);
    const bool has_other_units = script.one_in(5);
    if (is_scaled)
        set_override(workshop, script.between(20, 80) / 100);
    // Each axis draws its own units, before anything moves.
    if (has_other_units)
        for (WatchedAxis* axis : workshop.machine.axes())
            set_units(workshop, axis->axis, script.of({0U, 1000U, 3600U}), script.of({1U, 5U}));

    // Each call draws a new speed, and about one in three is negative, which turns the master's
    // direction round.
    const auto any_speed = [&] {
        return workshop.slower.master.pace.any_speed(script) * script.of({1.F, 1.F, -1.F});
    };
    workshop.start_helper(block, workshop.slower, script, seed);
    // A block that ends a coupling always gets a running master, others that need one only in
    // about half of the cases.
    if (ends_coupling(block) || (needs_master(block) && script.one_in(2)))
        workshop.run_master(any_speed());
    workshop.start(block, seed);
    std::string story = name;
    // A draw of 3 gives four rounds, as part 0 counts too. Each round begins with 1 to 150 cycles
    // in which the blocks work undisturbed.
    for (int part = script.below(6); part >= 0; --part) {
        workshop.plc.cycles(1 + script.below(150));
        if (script.one_in(8)) {
            // Blocks that can't be compared are allowed here, since only what they leave behind
            // matters.
            const std::string other = workshop.any_block(script, false);
            workshop.start(workshop.engage(other, workshop.slower), seed);
            story += " and " + other;
        }
        if (script.one_in(12))
            story += " with " + cause_trouble(workshop, script);
        // A block may have no buttons, and there would be nothing to draw from. A button that
        // stays pressed is released when the workshop is put in order.
        if (!block.buttons.empty()) {
            bool* const button = block.buttons[script.below(static_cast<int>(block.buttons.size()))];
            *button = !*button;
        }
        // The cyclic program brings this level to the trigger and to the event's variable in the
        // cycles that follow.
        workshop.wanted_level = script.below(2);
        if (script.one_in(4))
            workshop.run_master(any_speed());
    }
    // A program that is loaded anew has to end touch probes, cam switches and load limits before, and finds a kept shift.
    const bool is_left = std::ranges::none_of(workshop.working,
                                              [](const OperatedBlock* working) {
                                                  return working->traits.role == Role::none;
                                              }) &&
                         !keeps_shift(*workshop.machine.slave.axis) && script.one_in(4);
    if (is_left)
        leave_blocks(workshop);
    // Override and units are set back only after this, when no block works and both axes stand.
    workshop.put_in_order();
    if (is_scaled)
        set_override(workshop, 1);
    if (has_other_units)
        for (WatchedAxis* axis : workshop.machine.axes())
            set_units(workshop, axis->axis, axis->setup.period, axis->setup.units);
    return story + (is_scaled ? " with another override" : "") + (has_other_units ? " in other units" : "") +
           (is_left ? " whose program is gone" : "");
}

std::string write_parameters(Workshop& workshop, int seed)
{
    constexpr uint16_t speeds_and_ramps = 6; // with numbers in a row
    Dice script(seed);
    const WatchedAxis& axis = script.one_in(3) ? workshop.slower.master : workshop.slower.slave;
    const uint16_t first = axis.is_real() ? parid::move_speed_positive : parid::vax_move_speed_positive;
    // The first two numbers are speeds and the other four are ramps, so each group has its own
    // limit.
    for (uint16_t par_id = first; par_id < first + speeds_and_ramps; ++par_id) {
        const float highest = par_id < first + 2 ? axis.setup.speed_limit : axis.setup.acceleration_limit;
        // A limit of 5000 and a draw of 37 give 1850. Without a fraction, the number and its text
        // below mean the same value.
        float value = std::floor(highest * script.between(1, 100) / 100);
        par_entry_text9 entry = {par_id};
        std::snprintf(entry.text, sizeof entry.text, "%.0f", value);
        const ParList list = {.length = sizeof entry, .entries = &entry, .mode = par_list_mode::text9};
        MC_KQ_WriteParID_typ by_number = {
            .Axis = axis, .ParID = par_id, .DataAddress = &value, .DataType = any_data_type};
        MC_KQ_InitParList_typ by_list = {.Axis = axis, .ParList = &list};
        // Both blocks are prepared, but only one is executed. They point to local variables, which
        // stay valid because the result is awaited here.
        const int error = script.one_in(2) ? execute_to_result(workshop.plc, by_number)
                                           : execute_to_result(workshop.plc, by_list);
        workshop.diary.expect(error == 0, "parameter " + std::to_string(par_id) + " is not written: error " +
                                              std::to_string(error));
    }
    return "speeds and ramps written by their numbers";
}

std::string lose_drive(Workshop& workshop, int seed)
{
    workshop.diary.note("the drive is lost");
    workshop.drive_was_lost = true;
    // The machine and the blocks share these dice, so what they draw while the drive comes back
    // can be repeated as well.
    workshop.seed_inputs(seed);
    workshop.machine.lose_drive(workshop.machine.watched_slave);
    workshop.put_in_order();
    // The drive gets its equipment again, as at the construction of the workshop, once the axes
    // are ready.
    workshop.machine.equip_slave_drive();
    return "a drive that was lost";
}

} // namespace behind_others
