// Sequences that a badly treated machine has shown to be dangerous.

#include "event_moves.h"
#include "gears.h"
#include "shifts.h"
#include "triggered_axes.h"

#include "parameter_ids.h"

namespace badly_treated
{

TEST(FoundFaults, AShiftedSlaveDoesNotJumpWhileAnEventMoveWaits)
{
    MC_GearIn_typ gear = {.RatioNumerator = 1, .RatioDenominator = 1, .MasterMaxVelocity = 5000};
    MC_KQ_Offset_typ offset = {
        .Shift = 500, .Velocity = 5000, .Acceleration = 50'000, .Mode = shift_mode::in_time, .Enable = true};
    MC_KQ_EventMoveAdditive_typ event_move = {
        .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
        .Distance = 100,
        .Velocity = 1000,
        .Acceleration = 50'000,
        .Deceleration = 50'000,
        .Mode = event_move_mode::always};
    TriggeredMachine machine;
    gear.Master = machine.master;
    gear.Slave = offset.Axis = event_move.Axis = machine.slave;
    machine.use(gear);
    machine.use(offset);
    machine.use(event_move);

    machine.raise(gear.Execute);
    ASSERT_TRUE(machine.until([&] { return offset.Valid; }));
    machine.raise(offset.StartShift);
    ASSERT_TRUE(machine.until([&] { return offset.ShiftDone; }));
    machine.raise(event_move.Execute);
    ASSERT_TRUE(machine.until([&] { return event_move.Active; }));
    machine.plc.cycles(50);
    EXPECT_EQ(machine.slave.position(), 500);

    machine.raise(gear.Execute);
    machine.plc.cycles(200);
    EXPECT_EQ(machine.slave.position(), 500);
}

} // namespace badly_treated
