// A block may get its next update or command while the one before is on its way to the drive. What it then confirms is the last
// one.

#include "coupled_axes.h"
#include "disturbances/held_locks.h"

#include "automat_control.h"
#include "axis_parameters.h"
#include "cross_cutter.h"
#include "gears.h"
#include "parid_access.h"
#include "shifts.h"

#include "parameter_ids.h"

namespace confirmed_updates
{

// Gives a block the value 1 and shortly after it the value 2, and checks that the drive has 2 once
// the block confirms. expect_last() does this with growing pauses between the two requests; the
// tests hand it the block, its request and confirmation, the input, and a function that finds out
// what the drive has. That function reads a parameter or derives the value from the slave's speed
// or position. It runs after the block's program has ended, so it sees the state at the
// confirmation and no later repair.
struct ConfirmedUpdates : CoupledAxes
{
    ConfirmedUpdates()
        : CoupledAxes(
              {.master_axis = {.units = 1000}, .slave_axis = {.period = 3600, .acceleration_limit = 1e7F}})
    {}

    template <class Value>
    Value parameter(uint16_t id)
    {
        Value value = 0;
        MC_KQ_ReadParID_typ read{
            .Axis = slave, .ParID = id, .DataAddress = &value, .DataType = any_data_type, .Execute = true};
        const int program = use(read);
        EXPECT_TRUE(until([&] { return read.Done; })) << read.ErrorID;
        // The program calls a block and fills a value that are both local, so it must end before
        // they go out of scope.
        plc.end_program(program);
        return value;
    }

    /// `input` goes to 1 and then to 2. Behind the confirmation the block is no longer called, so nothing can arrive late.
    template <class Block, class Input, class DriveHas>
    void expect_last(Block& block, bool& request, const bool& confirmation, Input& input, DriveHas drive_has)
    {
        // The pause grows from 1 to 12 cycles so that the second request meets the first at
        // different stages of its way to the drive.
        for (int pause = 1; pause <= 12; ++pause) {
            const int program = use(block);
            plc.cycles(20);
            input = 1;
            pulse(request);
            plc.cycles(pause);
            input = 2;
            request = true;
            // At least one cycle passes before the confirmation is looked at, because the one for
            // the value 1 may still be showing. The count ends the wait for a block that never
            // confirms, and the check below then fails.
            int cycles = 0;
            do
                plc.cycles(1);
            while (!confirmation && ++cycles < 5000);
            EXPECT_TRUE(confirmation && !list_on_its_way(*slave.axis)) << pause;
            plc.end_program(program);
            EXPECT_EQ(drive_has(), 2) << pause << ", error " << block.ErrorID;
            // Taken back so that the next round can begin with a new edge.
            request = false;
        }
    }
};

TEST_F(ConfirmedUpdates, OfParameterGroups)
{
    MC_KQ_InitAxisSubjectPar_typ group{.Axis = slave, .Subject = axis_subject::basis_move};
    // The input is a field of the axis structure and not of the block, which is merely told which
    // group to send.
    expect_last(group, group.Execute, group.Done, slave.axis->basis_move.accel_pos,
                [&] { return parameter<float>(parid::move_acceleration_positive); });
}

TEST_F(ConfirmedUpdates, OfGears)
{
    MC_KQ_GearIn_typ gear{.Master = master,
                          .Slave = slave,
                          .RatioNumerator = 1,
                          .RatioDenominator = 1,
                          .Acceleration = 1e6F,
                          .Enable = true};
    // One master unit is 1000 in the drive, so the slave runs at 1000 with a numerator of 1 and at
    // 2000 with 2; divided by 1000, the speed is the numerator.
    run_at(master, 1);
    expect_last(gear, gear.Update, gear.UpdateDone, gear.RatioNumerator, [&] {
        plc.cycles(100);
        return std::lround(slave.speed() / 1000);
    });
}

TEST_F(ConfirmedUpdates, OfCutters)
{
    MC_KQ_CrossCutterControl_typ cutter{.Master = master,
                                        .Slave = slave,
                                        .SyncMasterDistance = 0.4F,
                                        .SyncSlaveDistance = 360,
                                        .ProductLength = 1,
                                        .MasterMaxVelocity = 10,
                                        .Enable = true};
    // The block itself names the parameter that holds the length. A length of 2 with 1000 units is
    // 2000 there, hence the division.
    expect_last(cutter, cutter.Update, cutter.DataUpdated, cutter.ProductLength,
                [&] { return parameter<int32_t>(cutter.Internal.LengthParID) / 1000; });
}

TEST_F(ConfirmedUpdates, OfShifts)
{
    MC_GearIn_typ gear{
        .Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1, .Execute = true};
    use(gear);
    // The shift needs a running coupling. The master stands still, so the slave's position is the
    // shift alone.
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    MC_KQ_Offset_typ offset{
        .Axis = slave, .Velocity = 1000, .Acceleration = 1e6F, .Mode = shift_mode::in_time, .Enable = true};
    // The position must be 2 in all twelve rounds, so shifts are expected to replace one another
    // and not to add up.
    expect_last(offset, offset.StartShift, offset.ShiftStarted, offset.Shift, [&] {
        plc.cycles(20);
        return slave.position();
    });
}

TEST_F(ConfirmedUpdates, OfTheAutomat)
{
    MC_KQ_AutCommand_typ command{.Slave = slave, .Enable = true};
    expect_last(command, command.SetLock, command.LockDone, command.LockMode,
                [&] { return int{parameter<uint8_t>(parid::automat_parameter_lock)}; });

    // A start tells which data the drive has.
    run_at(master, 10);
    CamAutData_typ data = {.Common = {.Master = master, .StartInterval = 1, .MaxMasterSpeed = 20}};
    data.State[0].Event[0] = {.Type = automat_event::start_position, .NextState = 1};
    data.State[1] = {.CamDataIndex = cam_index::line, .MasterFactor = 100};
    data.State[1].Event[0] = {
        .Type = automat_event::state_end, .Attribute = event_attribute::at_state_end, .NextState = 1};
    MC_KQ_AutControl_typ control{.Slave = slave, .AutData = &data, .Enable = true};
    command.SetLock = false;
    // The master runs at 10 * 1000 units/s; with factors of 2 to 100 the slave makes 200, and 200
    // / 100 gives back the 2. The speed is rounded before this integer division, since 199.9 cut
    // off to 199 would give 1.
    expect_last(control, control.InitAutData, control.DataInitialized, data.State[1].SlaveFactor, [&] {
        const int program = use(command);
        plc.cycles(20);
        pulse(command.Start);
        plc.cycles(200);
        const long speed = std::lround(slave.speed());
        // Halted after the speed has been taken, so that the next round starts the automat from
        // rest again.
        pulse(command.Halt);
        plc.cycles(100);
        plc.end_program(program);
        return speed / 100;
    });
}

} // namespace confirmed_updates
