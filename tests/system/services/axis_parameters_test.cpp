// Groups of parameters and PLCopen parameters, and what the drive has afterwards.

#include "../transfers/two_drives.h"

#include "axis_errors.h"
#include "axis_parameters.h"
#include "homing.h"
#include "moves.h"
#include "parameter_lists.h"
#include "parid_access.h"

#include "error_numbers.h"
#include "parameter_ids.h"

#include <cmath>

namespace services::parameters
{

namespace number = plcopen_parameter;

/// Axis `a` has 10 drive units to the user unit.
template <class Drives>
class WithUnits : public Drives
{
protected:
    // Each test starts with the factor 10, so a user value of 11 is 110 in the drive. The calls
    // need this-> because the base class depends on the template parameter.
    void SetUp() override
    {
        Drives::SetUp();
        ASSERT_EQ(this->execute(MC_KQ_InitModPos_typ{.Axis = &this->a, .Factor = 10}), 0);
    }

    /// Returns the value, or the error as a negative number.
    float read(int16_t parameter, DRX40AXIS_typ* axis = nullptr)
    {
        MC_ReadParameter_typ block{
            .Axis = axis ? axis : &this->a, .ParameterNumber = parameter, .Enable = true};
        EXPECT_TRUE(this->call_until([&] { return block.Valid || block.Error; }, block));
        // An error such as 29204 comes back as -29204, which the tests for wrong numbers compare
        // with.
        return block.Error ? -block.ErrorID : block.Value;
    }

    // Returns 0 or the error number of the block, as init() does.
    int write(int16_t parameter, float value)
    {
        return this->execute(MC_WriteParameter_typ{&this->a, parameter, value});
    }
    int init(uint16_t subject) { return this->execute(MC_KQ_InitAxisSubjectPar_typ{&this->a, subject}); }

    // Asks the drive itself and not the axis structure. Value must have the type of the parameter,
    // since the block gets just an address: int32_t for a software end, float for a speed.
    template <class Value = float>
    Value in_drive(uint16_t par_id)
    {
        Value value = {};
        EXPECT_EQ(this->execute(MC_KQ_ReadParID_typ{&this->a, par_id, &value, any_data_type}), 0);
        return value;
    }

    // Homing follows once the power is reported as on. A failed ASSERT leaves this helper, not the
    // test that called it.
    void switch_on_and_home()
    {
        ASSERT_TRUE(this->call_until([&] { return power.Status; }, power));
        ASSERT_EQ(this->execute(MC_Home_typ{.Axis = &this->a, .HomingMode = home_mode::direct}), 0);
    }

    // Moves by one user unit. The velocity is in user units too, so 100 reaches the drive as 1000.
    int move_at(float velocity)
    {
        return this->execute(MC_MoveAdditive_typ{.Axis = &this->a,
                                                 .Distance = 1,
                                                 .Velocity = velocity,
                                                 .Acceleration = 9000,
                                                 .Deceleration = 9000});
    }

    // A member, so that the block still exists after switch_on_and_home() has returned.
    MC_Power_typ power{.Axis = &this->a, .Enable = true};
};

using AxisParameters = WithUnits<transfers::EmulatedDrives>;
using AxisParametersOnTheBus = WithUnits<transfers::BusDrives>;

TEST_F(AxisParameters, WrittenValuesReachDriveStructureAndReader)
{
    const struct
    {
        int16_t parameter;
        float value;
        uint16_t par_id;
        float in_drive;
        // A reference, so the loop compares what the structure holds after the write and not what
        // it held when the table was built.
        const float& in_structure;
    } rows[] = {
        {number::max_position_lag, 70, parid::lag_error_stop, 700, a.limits.lag_stop},
        {number::basis_speed_pos, 11, parid::move_speed_positive, 110, a.basis_move.speed_pos},
        {number::basis_speed_neg, 12, parid::move_speed_negative, 120, a.basis_move.speed_neg},
        {number::basis_acceleration_pos, 40, parid::move_acceleration_positive, 400, a.basis_move.accel_pos},
        {number::basis_deceleration_pos, 50, parid::move_deceleration_positive, 500, a.basis_move.decel_pos},
        {number::basis_acceleration_neg, 60, parid::move_acceleration_negative, 600, a.basis_move.accel_neg},
        {number::basis_deceleration_neg, 80, parid::move_deceleration_negative, 800, a.basis_move.decel_neg},
        {number::max_velocity_appl, 900, parid::max_speed_negative, 9000, a.limits.speed_neg},
        {number::max_acceleration_appl, 1000, parid::max_acceleration_negative, 10'000, a.limits.accel_neg},
        {number::max_deceleration_appl, 2000, parid::max_deceleration_negative, 20'000, a.limits.decel_neg},
        {number::max_jerk, 10'000, parid::jolt_time, 0.1F, a.limits.jolt_time},
    };
    // The order of the rows matters for the last one: the jolt time is acceleration divided by
    // jerk, and 1000 / 10,000 = 0.1 s needs the acceleration limit from its earlier row.
    for (const auto& row : rows) {
        SCOPED_TRACE(row.parameter);
        ASSERT_EQ(write(row.parameter, row.value), 0);
        EXPECT_NEAR(in_drive(row.par_id), row.in_drive, 1e-3);
        EXPECT_FLOAT_EQ(row.in_structure, row.in_drive);
        EXPECT_EQ(read(row.parameter), row.value);
    }
    // The jolt time stays at 0.1 s, so the jerk read back becomes 500 / 0.1 = 5000.
    ASSERT_EQ(write(number::max_acceleration_appl, 500), 0);
    EXPECT_FLOAT_EQ(read(number::max_jerk), 5000) << "in the same jolt time";
    // In drive units this is -2.5, which is rounded away from zero to -3.
    ASSERT_EQ(write(number::sw_limit_neg, -0.25F), 0);
    EXPECT_EQ(in_drive<int32_t>(parid::software_end_negative), -3);
    EXPECT_EQ(a.limits.sw_end_neg, -3);
    // The override is taken over without the factor 10.
    ASSERT_EQ(write(number::velocity_override, 20'000), 0);
    EXPECT_EQ(a.basis_move.speed_override, 20'000);
    // A mode is a whole number, so 2.6 is rounded to 3 and not cut off to 2.
    ASSERT_EQ(write(number::stop_mode, 2.6F), 0);
    EXPECT_EQ(read(number::stop_mode), 3);
    EXPECT_EQ(read(number::units_factor), 10);
    EXPECT_EQ(read(number::configured_units_factor), 1);
    EXPECT_EQ(read(number::network_cycle_time), 1000);
}

TEST_F(AxisParameters, PositionsAreNewInTheCycleOfDone)
{
    MC_ReadActualPosition_typ actual{.Axis = &a, .Enable = true};
    MC_ReadParameter_typ commanded{.Axis = &a, .ParameterNumber = number::commanded_position, .Enable = true};
    // Calls both readers along with the block until it is done, so the pair holds what they show
    // in that very cycle. A reader that lagged one cycle behind would return the old position.
    const auto positions_after = [&](auto&& block) {
        block.Execute = true;
        EXPECT_TRUE(call_until([&] { return block.Done; }, block, actual, commanded)) << block.ErrorID;
        return std::pair(actual.Position, commanded.Value);
    };
    positions_after(MC_KQ_InitModPos_typ{.Axis = &a, .Period = 3600, .Factor = 10});
    switch_on_and_home();
    EXPECT_EQ(
        positions_after(MC_Home_typ{.Axis = &a, .Position = 150, .HomingMode = home_mode::set_position}),
        std::pair(150.0F, 150.0F));

    MC_MoveAbsolute_typ move{
        .Axis = &a, .Position = 350, .Velocity = 100, .Acceleration = 9000, .Deceleration = 9000};
    move.Execute = true;
    // The speed is in drive units, where the move aims at 100 * 10 = 1000. Stopping above 900
    // means that the axis is well under way but has not reached 350.
    call_until([&] { return a.status.speed > 900; }, move);
    ASSERT_EQ(execute(MC_Halt_typ{.Axis = &a, .Deceleration = 9000}), 0);
    // The factor changes from 10 to 100, so both positions have to be worked out anew. The
    // commanded one must follow the place where the axis was halted and not the abandoned target.
    const auto [stands_at, target] =
        positions_after(MC_KQ_InitModPos_typ{.Axis = &a, .Period = 3600, .Factor = 100});
    EXPECT_EQ(target, stands_at) << "not the one that it did not reach";
}

TEST_F(AxisParameters, WrongNumbersAndValuesChangeNothing)
{
    ASSERT_EQ(execute(MC_KQ_InitModPos_typ{.Axis = &a, .Period = 3600, .Factor = 10}), 0);
    // Several values lie just outside what is allowed: 20,000 is accepted as an override
    // elsewhere, 20,000.5 is not. The limit 3e8 becomes 3e9 drive units, more than an int32_t can
    // hold, and 256 does not fit into a byte.
    const std::pair<int16_t, float> invalid[] = {
        {number::velocity_override, 20'000.5F}, {number::velocity_override, NAN}, {number::sw_limit_mode, 2},
        {number::sw_limit_pos, 3e8F},           {number::sw_limit_pos, NAN},      {number::max_jerk, 0},
        {number::max_velocity_appl, NAN},       {number::max_velocity_appl, -1},  {number::move_window, -1},
        {number::position_interpolation, 3},    {number::stop_mode, 256}};
    for (const auto& [parameter, value] : invalid) {
        // Read before the write, so the test also sees whether a refused value has left a trace.
        const float before = read(parameter);
        EXPECT_EQ(write(parameter, value), error::plcopen_parameter_value_invalid)
            << parameter << " = " << value;
        EXPECT_EQ(read(parameter), before);
    }
    // The commanded position can be read but not written, and the switch for the limit is not
    // served by the block for numeric values.
    EXPECT_EQ(write(number::commanded_position, 0), error::parameter_number_invalid);
    EXPECT_EQ(read(number::enable_limit_pos), -error::parameter_number_invalid);
    EXPECT_EQ(read(number::sw_limit_pos, &virtual_a), -error::parameter_number_invalid);
    // A virtual axis tells two cases apart: the velocity limit is not a parameter of it, while the
    // stop configuration mode is one but refuses the value 1.
    EXPECT_EQ(execute(MC_WriteParameter_typ{&virtual_a, number::max_velocity_appl, 1}),
              error::parameter_number_invalid);
    EXPECT_EQ(execute(MC_WriteParameter_typ{&virtual_a, number::stop_config_mode, 1}),
              error::plcopen_parameter_value_invalid);
}

TEST_F(AxisParameters, BoolParametersAreOnlyRead)
{
    EXPECT_EQ(execute(MC_WriteBoolParameter_typ{&a, number::enable_limit_pos}),
              error::parameter_number_invalid);
    // The refusal is reported by the block alone and leaves no message on the axis.
    EXPECT_EQ(a.message.fb_errors, 0);
    MC_ReadBoolParameter_typ block{.Axis = &a, .ParameterNumber = number::enable_limit_pos, .Enable = true};
    call(block);
    EXPECT_TRUE(block.Valid && block.Value);
    // The number changes while Enable stays set. The next call must notice this and drop the
    // earlier true instead of keeping it beside the error.
    block.ParameterNumber = number::sw_limit_pos;
    call(block);
    EXPECT_EQ(std::tie(block.Valid, block.Value, block.ErrorID), std::tuple(false, false, 29204));
}

TEST_F(AxisParameters, EachSubjectRenewsOnlyItsOwnCopiesAndNoMode)
{
    // Written first and read again after all the initialisations, which must leave this mode as it
    // is.
    ASSERT_EQ(write(number::sw_limit_mode, 3), 0);
    const auto copies = [&] {
        return std::pair(read(number::max_velocity_appl), read(number::basis_speed_pos));
    };
    // Changes the structure alone. The values returned by copies() should move once the matching
    // subject is initialised.
    const auto change = [&](float limit, float basis) {
        a.limits.speed_pos = limit, a.basis_move.speed_pos = basis;
    };
    // 50,000 drive units are 5000 user units. The basis speed stays at 1000 although the structure
    // already says 500, as its subject has not been initialised.
    change(50'000, 500);
    ASSERT_EQ(init(axis_subject::limits), 0);
    EXPECT_EQ(copies(), std::pair(5000.0F, 1000.0F));
    change(40'000, 400);
    // Now the basis speed follows with 400 / 10 = 40, and the limit keeps 5000 despite the 40,000
    // in the structure.
    ASSERT_EQ(init(axis_subject::basis_move), 0);
    EXPECT_EQ(copies(), std::pair(5000.0F, 40.0F));
    change(30'000, 300);
    ASSERT_EQ(init(axis_subject::all), 0);
    EXPECT_EQ(copies(), std::pair(3000.0F, 30.0F));
    change(20'000, 200);
    ASSERT_EQ(execute(MC_KQ_InitAxisPar_typ{&a}), 0);
    EXPECT_EQ(copies(), std::pair(2000.0F, 20.0F));
    EXPECT_EQ(in_drive(parid::max_speed_positive), 20'000);
    EXPECT_EQ(read(number::sw_limit_mode), 3);

    using namespace axis_subject;
    a.homing.search_speed = a.homing.trigger_speed = a.homing.accel = 100;
    a.trigger_stop.event = trigger_source::trigger1;
    for (const uint16_t subject : {digital_inputs, encoder, controller, homing, trigger_stop, stop})
        EXPECT_EQ(init(subject), 0) << subject;
    EXPECT_EQ(init(ncMOVE), error::subject_invalid);
    // A virtual axis refuses the encoder as a single subject, yet accepts the initialisation of
    // the whole axis in the next line.
    EXPECT_EQ(execute(MC_KQ_InitAxisSubjectPar_typ{&virtual_a, encoder}), error::axis_type_not_supported);
    EXPECT_EQ(execute(MC_KQ_InitAxisPar_typ{&virtual_a}), 0);
    // The same calls succeeded earlier on this axis; after switching on and homing they are
    // refused because of its state.
    switch_on_and_home();
    EXPECT_EQ(init(encoder), error::axis_state_not_allowed);
    EXPECT_EQ(execute(MC_KQ_InitAxisPar_typ{&a}), error::axis_state_not_allowed);
}

TEST_F(AxisParameters, AMoveSendsItsSpeedAgainAfterAGroupThatFailedHalfWay)
{
    switch_on_and_home();
    // Leaves 1000 in the drive as the speed last sent for a move.
    ASSERT_EQ(move_at(100), 0);
    a.basis_move.speed_pos = 7000;
    // The negative deceleration makes the group fail after the positive speed has already gone
    // out, so the drive is left with 7000.
    a.basis_move.decel_neg = -1;
    ASSERT_EQ(init(axis_subject::basis_move), error::data_initialization_failed);
    ASSERT_EQ(in_drive(parid::move_speed_positive), 7000);
    ASSERT_EQ(execute(MC_Reset_typ{.Axis = &a}), 0);
    // Asks for the same speed as the first move. If the speed were skipped as unchanged since
    // then, the axis would move with 7000.
    ASSERT_EQ(move_at(100), 0);
    EXPECT_EQ(in_drive(parid::move_speed_positive), 1000);
}

TEST_F(AxisParameters, AFailureIsSeenAlsoAfterAnotherCommandHasClearedItsByte)
{
    a.basis_move.decel_neg = -1;
    MC_KQ_InitAxisSubjectPar_typ block{.Axis = &a, .Subject = axis_subject::basis_move, .Execute = true};
    // A single call starts the block, which is then left alone for 100 ms while the initialisation
    // fails in the background.
    call(block);
    plc.run(std::chrono::milliseconds(100));
    // This command runs to its end before the first block is called again, so that block cannot
    // rely on finding the failure still shown in the axis.
    ASSERT_EQ(execute(MC_KQ_CommandError_typ{&a, error_command::warning}), 0); // it needs no list lock
    ASSERT_TRUE(call_until([&] { return !block.Busy; }, block));
    EXPECT_EQ(block.ErrorID, error::data_initialization_failed);
}

TEST_F(AxisParameters, WhatIsSavedComesBackWithALoad)
{
    // Set in the structure without an initialisation, as saving takes the values from there.
    a.limits.speed_pos = 12'345;
    MC_KQ_SaveAxisPar_typ save{&a, "mine"};
    ASSERT_EQ(execute(save), 0);
    EXPECT_NE(save.DataObjectIdent, 0U);
    // The ident lasts while Execute is set and is cleared by the first call without it.
    save.Execute = false;
    call(save);
    EXPECT_EQ(save.DataObjectIdent, 0U);

    // Another value is put in, so that finding 12,345 afterwards proves that the load has written
    // it.
    a.limits.speed_pos = 1;
    ASSERT_EQ(execute(MC_KQ_LoadAxisPar_typ{&a, "mine"}), 0);
    EXPECT_EQ(a.limits.speed_pos, 12'345);
    EXPECT_EQ(execute(MC_KQ_LoadAxisPar_typ{&a, "missing"}), error::init_parameter_load_failed);
    EXPECT_EQ(execute(MC_KQ_SaveAxisPar_typ{&a, "drx40cfg"}), error::init_parameter_save_failed);
    EXPECT_EQ(execute(MC_KQ_SaveAxisPar_typ{&a}), error::data_object_name_missing);
}

TEST_F(AxisParametersOnTheBus, TheTorqueIsReadOnceAndKeptByEachInstance)
{
    constexpr uint16_t torque = parid::torque_limiter_max_acceleration_torque_positive;
    MC_ReadParameter_typ first{
        .Axis = &a, .ParameterNumber = number::max_acceleration_torque, .Enable = true};
    drive_a.set(torque, 2.5F);
    ASSERT_TRUE(call_until([&] { return first.Valid; }, first));
    // read() uses a new block and gets 4, which shows that the drive does hold the new value. The
    // first block, still enabled, goes on showing its 2.5.
    drive_a.set(torque, 4.0F);
    EXPECT_EQ(read(number::max_acceleration_torque), 4);
    call(first);
    EXPECT_EQ(first.Value, 2.5F);
    // A new number makes the same instance read again without a new edge of Enable.
    first.ParameterNumber = number::units_factor;
    call(first);
    EXPECT_EQ(first.Value, 10);
}

TEST_F(AxisParametersOnTheBus, ALoadThatHasFailedWithItsDriveChangesNothingLater)
{
    ASSERT_EQ(execute(MC_KQ_SaveAxisPar_typ{&a, "mine"}), 0);
    // Differs from what was saved, so a load that still took effect would be seen in the last
    // line.
    a.limits.speed_pos = 12'345;
    // Holding the idle task keeps the load unfinished until the drive has gone and the block has
    // reported its error.
    plc.hold("Drx40NcIdleTask");
    MC_KQ_LoadAxisPar_typ load{&a, "mine"};
    load.Execute = true;
    call(load);
    drive_a.power_off();
    ASSERT_TRUE(call_until([&] { return load.Error; }, load));
    // Work left waiting in the idle task can now go on. Its late result must not reach the
    // structure, because the user has already been told that the load failed.
    plc.release("Drx40NcIdleTask");
    plc.run(std::chrono::milliseconds(100));
    EXPECT_EQ(a.limits.speed_pos, 12'345);
}

} // namespace services::parameters
