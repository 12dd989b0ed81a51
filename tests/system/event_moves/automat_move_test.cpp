// `MC_MoveAbsolute` with the directions that make a real axis move by its cam automat.

#include "coupled_axes.h"

// Moves a real slave axis by its cam automat, once for each direction on a new machine, and checks
// its end, its longest step and that it stands without errors.
TEST(MoveWithAutomat, RealAxisReachesItsTargetInEachDirection)
{
    const struct
    {
        const char* name;
        uint32_t period;
        uint8_t direction;
        float position;
        // Counted on from the start at 0 and not reduced to the period: backwards to 600 ends at
        // 600 - 3600 = -3000, and the shortest way to 3000 at -600.
        int end;
    } cases[] = {
        {"linear", 0, move_direction::positive, -700, -700},
        {"forwards", 3600, move_direction::positive, 3000, 3000},
        {"backwards", 3600, move_direction::negative, 600, -3000},
        {"shortest way", 3600, move_direction::shortest_way, 3000, -600},
        {"beyond the period", 3600, move_direction::beyond_period, 4000, 4000},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        CoupledMachine machine({.slave_axis = {.period = row.period}});
        machine.start();
        machine.move_to(machine.slave, row.position, 10'000, move_direction::with_automat + row.direction);
        EXPECT_EQ(machine.slave.position(), row.end);
        EXPECT_LE(machine.slave.longest_step, 11);
        EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);
        EXPECT_FALSE(machine.slave.has_errors()) << machine.slave.first_error();
        machine.plc.stop();
    }
}
