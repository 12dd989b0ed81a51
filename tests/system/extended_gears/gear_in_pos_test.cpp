// How an emulated slave moves under MC_GearInPos.

#include "coupled_axes.h"
#include "gears.h"

#include "error_numbers.h"
#include "parameter_ids.h"

namespace
{

/// A gear of 5 to 2 that starts at master position 1000 and is in gear at 1500, with the slave at 625.
class SyncMachine : public CoupledMachine
{
public:
    explicit SyncMachine(const MachineSetup& setup = {}) : CoupledMachine(setup)
    {
        start();
        use(gear);
    }
    // The controller stops before gear is destroyed, since a destructor's body runs ahead of that
    // of its members.
    ~SyncMachine() { plc.stop(); }

    /// Returns when the automat waits for the master, or the block has ended.
    void arm()
    {
        // Makes a new edge even if Execute is still set from an earlier call, so arm() can be used
        // in a loop.
        raise(gear.Execute);
        // A refused start ends the wait too, because Busy falls. Callers have to look at ErrorID
        // or InSync to tell the two apart.
        EXPECT_TRUE(until(
            [&] { return slave.axis->plcopen_state == plcopen_state::synchronized_motion || !gear.Busy; }));
        plc.cycles(20);
    }

    // The slave position of 625 fits an even ramp from standstill: over the 500 master units the
    // ratio averages half of 2.5, and 1.25 * 500 is 625. From 0 the slave thus needs no
    // compensation on top.
    MC_GearInPos_typ gear{.Master = master,
                          .Slave = slave,
                          .RatioNumerator = 5,
                          .RatioDenominator = 2,
                          .MasterSyncPosition = 1500,
                          .SlaveSyncPosition = 625,
                          .MasterStartDistance = 500,
                          .Velocity = 50'000,
                          .Acceleration = 100'000,
                          .MasterMaxVelocity = 2000};
};

TEST(GearInPos, TheSlaveIsInGearAtItsSyncPositionWithEveryKindOfMaster)
{
    const struct
    {
        const char* name;
        MasterOn master;
        uint16_t parameter;
    } rows[] = {
        {"same drive", MasterOn::same_drive},
        {"other drive", MasterOn::other_drive},
        {"parameter of the slave's drive", MasterOn::same_drive, parid::vax_position},
        {"parameter of another drive", MasterOn::other_drive, parid::position_controller_set_position},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        SyncMachine machine({.master = row.master});
        MC_GearInPos_typ& gear = machine.gear;
        gear.MasterParID = row.parameter;
        // A parameter of the slave's own drive is found without a master axis.
        if (row.parameter == parid::vax_position)
            gear.Master = nullptr;
        const auto at = [&](float master_position, uint8_t direction = move_direction::positive) {
            machine.move_to(machine.master, master_position, 2000, direction);
            return std::tuple(machine.slave.position(), gear.StartSync, gear.InSync);
        };
        machine.arm();

        // The start point is 1500 - 500 = 1000, so at 990 the slave has not moved yet.
        EXPECT_EQ(at(990), std::tuple(0, false, false));
        at(1250);
        EXPECT_TRUE(gear.StartSync && !gear.InSync && machine.slave.position() > 0);
        // 504 units past the sync position: 625 + 504 * 2.5 = 1885.
        EXPECT_EQ(at(2004), std::tuple(1885, false, true));
        // Once in gear, the slave stays so even behind the start point: 625 - 1000 * 2.5 = -1875.
        EXPECT_EQ(at(500, move_direction::negative), std::tuple(-1875, false, true));
        // The master's 2000 units/s make 5 slave units a cycle, plus one for rounding. A jump at
        // the start or at the sync position would be longer.
        EXPECT_LE(machine.slave.longest_step, 6) << "5000 units/s";
        EXPECT_EQ(machine.slave.first_error(), 0);

        // Taking Execute away clears the outputs StartSync and InSync but not the coupling: the
        // slave still follows to 625 and Busy stays.
        gear.Execute = false;
        EXPECT_EQ(at(1500), std::tuple(625, false, false));
        EXPECT_TRUE(gear.Busy);
    }
}

TEST(GearInPos, LimitsThatDoNotSufficeAreExceededWithAWarning)
{
    SyncMachine machine;
    // In gear the slave needs 2.5 * 2000 = 5000 units/s. The block warns but still goes on to the
    // right place: 625 + 100 * 2.5 = 875.
    machine.gear.Velocity = 100;
    machine.arm();
    machine.move_to(machine.master, 1600, 2000);
    EXPECT_EQ(machine.slave.first_error(), error::compensation_limits_exceeded_warning);
    EXPECT_EQ(machine.slave.position(), 875);
    EXPECT_TRUE(machine.gear.InSync);
}

TEST(GearInPos, APeriodicSlaveTakesTheWayOfItsMode)
{
    const struct
    {
        const char* name;
        uint8_t mode;
        float from, to;
        // The signed way from the start to the sync position with a period of 1000. From 900 to
        // 100 it is 200 across the end but -800 within the period. At exactly half a period the
        // shortest way goes backwards.
        int way;
    } rows[] = {
        {"shortest, across the end", sync_mode::shortest_way, 900, 100, 200},
        {"shortest, across the start", sync_mode::shortest_way, 100, 900, -200},
        {"shortest, half a period", sync_mode::shortest_way, 600, 100, -500},
        {"positive", sync_mode::positive, 300, 100, 800},
        {"negative", sync_mode::negative, 100, 300, -800},
        {"same period", sync_mode::same_period, 900, 100, -800},
    };
    // Ten units of the master's drive make one of its positions, so the period is 3600 positions.
    // With a ratio of 1 to 10 the slave then moves one unit for each master position.
    SyncMachine machine({.master_axis = {.period = 36'000, .units = 10}, .slave_axis = {.period = 1000}});
    MC_GearInPos_typ& gear = machine.gear;
    gear.RatioNumerator = 1;
    gear.RatioDenominator = 10;
    // 100 - 300 is -200, which is 3400 in the period before.
    gear.MasterSyncPosition = 100; // the start point lies in the period before
    gear.MasterStartDistance = 300;
    gear.MasterMaxVelocity = 2000;
    machine.move_to(machine.master, 3500, 4000); // and has just been passed
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        machine.move_to(machine.slave, row.from);
        // Taken after the move, since the slave's position also counts whole periods and the ways
        // are compared with it.
        const int start = machine.slave.position();
        gear.SyncMode = row.mode;
        gear.SlaveSyncPosition = row.to;
        machine.arm();
        // Ten positions short of the start point, the slave must still stand. In the first round
        // the master goes nearly a whole period to get here, because 3500 was already past 3400.
        machine.move_to(machine.master, 3390, 4000);
        EXPECT_EQ(machine.slave.position(), start);
        machine.move_to(machine.master, 150, 2000);
        // The master is 50 positions past its sync position, which adds 50 to the way of the mode.
        EXPECT_EQ(machine.slave.position() - start, row.way + 50);
        EXPECT_TRUE(gear.InSync) << gear.ErrorID << " " << machine.slave.first_error();
        // Ends the coupling, as the next round has to start from standstill.
        machine.stop(machine.slave);
        EXPECT_TRUE(gear.CommandAborted && !gear.InSync);
    }
}

TEST(GearInPos, AMasterBehindItsStartPointIsTooLate)
{
    const struct
    {
        const char* name;
        float master;
        uint16_t parameter;
        // Whether the slave is coupled at all, even if only for a moment before the error. At the
        // sync position itself the block refuses without trying.
        bool coupled;
        uint16_t error;
    } rows[] = {
        {"just behind", 1001, 0, true, error::master_sync_position_unreachable},
        {"at the sync position", 1500, 0, false, error::master_sync_position_unreachable},
        {"far behind", 1.5e9F, 0, true, error::master_sync_position_unreachable},
        {"parameter just behind", 1001, parid::vax_position, true, error::master_sync_position_unreachable},
        {"parameter at the sync position", 1500, parid::vax_position, false,
         error::master_sync_position_unreachable},
        {"at the start point", 1000, 0, true, 0},
    };
    SyncMachine machine;
    bool coupled = false;
    // Looks in every cycle and keeps what it saw, because a coupling that is taken back may be
    // gone by the time arm() returns.
    machine.plc.program(1, [&] { coupled |= machine.slave.axis->movement.subject != 0; });
    // The row that succeeds has to come last: its coupling is still needed after the loop, and a
    // further start would not find the slave at standstill.
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        machine.make_ready(machine.master, row.master);
        machine.gear.MasterParID = row.parameter;
        coupled = false;
        machine.arm();
        machine.plc.cycles(50);
        EXPECT_EQ(std::pair(machine.gear.ErrorID, coupled), std::pair(row.error, row.coupled));
        EXPECT_EQ(machine.state_of(machine.slave),
                  row.error != 0 ? plcopen_state::standstill : plcopen_state::synchronized_motion);
    }
    machine.move_to(machine.master, 1600, 2000);
    EXPECT_EQ(machine.slave.position(), 875);
}

/// Whenever the edge comes, the slave is either in gear at the right place or stopped with an error.
TEST(GearInPos, AMasterThatPassesItsStartPointDuringTheStartNeverCouplesLate)
{
    SyncMachine machine;
    MC_GearInPos_typ& gear = machine.gear;
    machine.run_at(machine.master, 2000);
    int missed = 0;
    int met = 0;
    for (int lead = 0; lead < 60; lead += 2) {
        // The start point lies 500 before this, so exactly lead units ahead of the master. At 2
        // units a cycle that is 0 to 29 cycles for the start to finish in.
        gear.MasterSyncPosition = static_cast<float>(machine.master.position() + 500 + lead);
        // Keeps the slave's way at 625 from wherever the last round left it.
        gear.SlaveSyncPosition = static_cast<float>(machine.slave.position() + 625);
        machine.raise(gear.Execute);
        ASSERT_TRUE(machine.until([&] { return gear.InSync || !gear.Busy; }));
        if (gear.Error) {
            ++missed;
            EXPECT_EQ(gear.ErrorID, error::master_sync_position_unreachable);
            EXPECT_EQ(machine.slave.speed(), 0);
            continue;
        }
        ++met;
        const float exact =
            gear.SlaveSyncPosition + 2.5F * (machine.master.position() - gear.MasterSyncPosition);
        // The slave makes 5 units a cycle, so 8 allows for less than two cycles of delay between
        // the axes.
        EXPECT_NEAR(machine.slave.position(), exact, 8) << "lead " << lead;
        machine.stop(machine.slave);
    }
    // Both outcomes must occur. If not, the leads no longer span the moment at which the start
    // becomes too late, and the test would prove little.
    EXPECT_TRUE(missed > 0 && met > 0) << missed << " missed, " << met << " met";
}

TEST(GearInPos, BothAxesMayWrapOnTheirWayToTheSyncPositions)
{
    constexpr float before_end = 2'147'482'624.0F; // 1024 before 2^31
    // 2^20 divides 2^31, so a period begins just where the 32-bit position wraps. Both axes stand
    // 1024 before that.
    SyncMachine machine({.master_axis = {.period = 1 << 20}, .slave_axis = {.period = 1 << 20}});
    machine.make_ready(machine.master, before_end);
    machine.make_ready(machine.slave, before_end);
    const int32_t master_start = machine.master.position();
    const int32_t slave_start = machine.slave.position();
    machine.gear.SyncMode = sync_mode::positive;
    machine.gear.MasterSyncPosition = 200;
    // The start point is at -800, which is 224 units ahead of the master and still before the
    // wrap.
    machine.gear.MasterStartDistance = 1000;
    machine.gear.SlaveSyncPosition = 100;
    machine.arm();
    machine.move_to(machine.master, 1200, 2000);
    EXPECT_EQ(machine.master.position() - master_start, 1024 + 1200);
    // 1024 to the wrap, 100 to the sync position, and 2.5 times the 1000 units that the master
    // goes beyond its own.
    EXPECT_EQ(machine.slave.position() - slave_start, 1024 + 100 + 2500);
    EXPECT_TRUE(machine.gear.InSync);
}

/// Master and slave pass 2^31 in both directions.
TEST(GearInPos, ItNeverDrifts)
{
    SyncMachine machine({.master_axis = {.period = 3600, .speed_limit = 2e8F, .acceleration_limit = 1e10F},
                         .slave_axis = {.period = 1000, .speed_limit = 2e9F, .acceleration_limit = 1e11F}});
    machine.gear.RatioNumerator = -11;
    machine.gear.RatioDenominator = 7;
    // The slave goes backwards from 0 to 625 in a period of 1000, so it is in gear at -375. The
    // formula below starts from there.
    machine.gear.SyncMode = sync_mode::negative;
    machine.arm();
    machine.move_to(machine.master, 1600, 2000);
    // The master stands at 1600, 100 past its sync position. This and last must match that place
    // when the program below begins to count.
    int64_t beyond_sync = 100;
    int32_t last = 1600;
    machine.plc.program(1, [&] {
        beyond_sync += machine.master.position() - std::exchange(last, machine.master.position());
    });
    for (const float speed : {1.9e8F, -1.7e8F}) {
        machine.run_at(machine.master, speed);
        // The bounds lie on either side of 2^31, about 2.147e9, so the master passes it on the way
        // out and again on the way back.
        ASSERT_TRUE(machine.until(
            [&] { return speed > 0 ? beyond_sync > 2'200'000'000 : beyond_sync < 2'000'000'000; }));
        machine.stop(machine.master);
        machine.move_to(machine.master, 1000, 1e5F); // a stop ends between two units
        EXPECT_LE(std::abs(machine.slave.position() - static_cast<int32_t>(-375 + beyond_sync * -11 / 7)), 1);
    }
    EXPECT_TRUE(machine.gear.InSync);
}

TEST(GearInPos, ItStartsOnlyFromStandstillAndHaltsItsSlaveAtANewEdge)
{
    SyncMachine machine;
    machine.run_at(machine.slave, 100);
    machine.raise(machine.gear.Execute);
    EXPECT_EQ(machine.gear.ErrorID, error::movement_not_allowed);
    // Brings the slave to rest at 0, from where the default sync positions fit again.
    machine.move_to(machine.slave, 0);

    machine.arm();
    machine.run_at(machine.master, 2000);
    ASSERT_TRUE(machine.until([&] { return machine.gear.InSync; }));
    // Far ahead of the master, so the refusal cannot come from a position that is out of reach.
    machine.gear.MasterSyncPosition = 100'000;
    machine.raise(machine.gear.Execute);
    ASSERT_TRUE(machine.until([&] { return machine.gear.Error; }));
    EXPECT_EQ(machine.gear.ErrorID, error::movement_not_allowed);
    // The new edge also ends the old coupling: the slave is at rest although the master runs on.
    EXPECT_EQ(machine.slave.speed(), 0);
}

/// The second time the automat is neither reset nor stopped.
TEST(GearInPos, AVirtualSlaveIsCoupledAgainAtOtherPositions)
{
    SyncMachine machine;
    MC_GearInPos_typ& gear = machine.gear;
    // The fixture's slave now leads and its master follows, so the names below are the wrong way
    // round.
    std::swap(gear.Master, gear.Slave);
    for (const float shift : {0.0F, 2000.0F}) {
        gear.MasterSyncPosition = 1500 + shift;
        gear.SlaveSyncPosition = 625 + shift;
        machine.raise(gear.Execute);
        // arm() cannot be used, as it watches the state of the fixture's slave, which is the
        // leading axis here.
        machine.plc.cycles(150);
        EXPECT_FALSE(gear.InSync || gear.StartSync);
        machine.move_to(machine.slave, 2000 + shift, 2000);
        // 500 past the sync position: 625 + 500 * 2.5 = 1875. In the second round everything lies
        // 2000 further on.
        EXPECT_EQ(machine.master.position(), 1875 + shift);
        EXPECT_TRUE(gear.InSync);
        // Stopping the follower ends the coupling, so the next edge finds it at standstill.
        machine.stop(machine.master);
    }
}

} // namespace
