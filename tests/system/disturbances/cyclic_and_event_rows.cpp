// Cyclic moves, event moves and touch probes under disturbances.

#include "disturbances.h"

#include "cyclic_moves.h"
#include "event_moves.h"
#include "touch_probes.h"

#include "parameter_ids.h"

namespace disturbances::cyclic_and_event_rows
{

// Puts blocks that move an axis cyclically or at an event, and the touch probes, through the
// common trials. Two helpers fill in the inputs that their blocks share and set the conditions,
// while each test adds its own inputs and the choice of drives. The probes command no movement and
// go to disturb() directly.
constexpr float hard = 500'000;

/// The set values of a block come from the NC task class.
template <class Block>
void disturb_cyclic(Block inputs, Drives drives)
{
    inputs.Velocity = 1000;
    inputs.Acceleration = inputs.Deceleration = hard;
    // In task class 1 the blocks are also not held back for untimely moments in the run beside a
    // display.
    disturb<Block>({.inputs = inputs, .drives = drives, .task_class = 1});
}

TEST(Disturbed, MC_KQ_MoveCyclicPosition)
{
    disturb_cyclic(MC_KQ_MoveCyclicPosition_typ{.CyclicPosition = {3000}}, Drives::emulated);
}

TEST(Disturbed, MC_KQ_MoveCyclicVelocity) { disturb_cyclic(MC_KQ_MoveCyclicVelocity_typ{}, Drives::both); }

TEST(Disturbed, MC_KQ_MoveCyclicPositionExt)
{
    disturb_cyclic(
        MC_KQ_MoveCyclicPositionExt_typ{.SetValueParID = parid::vax_position, .DisableOverride = 1},
        Drives::both);
}

TEST(Disturbed, MC_KQ_MoveCyclicVelocityExt)
{
    disturb_cyclic(MC_KQ_MoveCyclicVelocityExt_typ{.UseStopCommand = 1}, Drives::emulated);
}

template <class Block>
void disturb_event(Block inputs, Drives drives)
{
    inputs.EventInput = {.SourceParID = parid::digital_inputs_status_trigger1};
    inputs.Velocity = 1000;
    inputs.Acceleration = inputs.Deceleration = hard;
    // With moving set, another block first brings the axis to a steady speed, so that the event
    // finds it under way. As long as that block is Busy, an axis that moves on after an error is
    // not counted against this one.
    disturb<Block>({.inputs = inputs, .drives = drives, .moving = true});
}

TEST(Disturbed, MC_KQ_EventMoveAbsolute)
{
    disturb_event(MC_KQ_EventMoveAbsolute_typ{.Position = 3000, .Mode = event_move_mode::once},
                  Drives::emulated);
}

TEST(Disturbed, MC_KQ_EventMoveAdditive)
{
    disturb_event(MC_KQ_EventMoveAdditive_typ{.Distance = 3000, .Mode = event_move_mode::always},
                  Drives::both);
}

TEST(Disturbed, MC_KQ_EventMoveVelocity)
{
    disturb_event(MC_KQ_EventMoveVelocity_typ{.Mode = event_move_mode::once}, Drives::emulated);
}

/// Only a trigger ends the block, so the simulated drive has a new result at once.
TEST(Disturbed, MC_TouchProbe)
{
    const auto other_result = [](Machine& machine) {
        constexpr uint16_t result_of_first_latch = 0x9E67;
        // The machine is a local of the caller and gone when the set-up ends, so the program keeps
        // its own copy of the drive's pointer.
        machine.plc.program(1, [drive = machine.drive] { drive->set<int32_t>(result_of_first_latch, 5); });
    };
    // The probe does not command the axis, so goes_on lets it move after an error. With
    // outlives_program the trial with a newly loaded instance is left out.
    disturb<MC_TouchProbe_typ>({.inputs = {.TriggerInput = {trigger_source::trigger1, trigger_edge::rising,
                                                            probe_position::actual, 1}},
                                .drives = Drives::simulated,
                                .after_error = AfterError::goes_on,
                                .fresh_drive = true,
                                .set_up = other_result,
                                .outlives_program = true});
}

TEST(Disturbed, MC_KQ_TouchProbe)
{
    disturb<MC_KQ_TouchProbe_typ>({.inputs = {.TriggerParID = parid::digital_inputs_status_trigger1,
                                              .PositionParID = parid::position_controller_actual_position,
                                              .Flags = probe_flag::without_window},
                                   .after_error = AfterError::goes_on,
                                   .outlives_program = true});
}

} // namespace disturbances::cyclic_and_event_rows
