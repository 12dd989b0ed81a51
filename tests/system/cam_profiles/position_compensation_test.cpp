// The compensation of pitch error and backlash, on a simulated drive whose status follows its mode.

#include "cam_values.h"
#include "cams.h"

#include "bench/emulated_axis.h"
#include "homing.h"
#include "position_compensation.h"
#include "power_and_status.h"

#include "error_numbers.h"
#include "parameter_ids.h"

#include <gmock/gmock.h>

#include <cstring>

using namespace bench;
using testing::ElementsAre;

namespace
{

// Runs two instances of the block against a simulated drive, both in one program. That program
// also plays the drive's part: before the blocks are called it sets the backlash status to 0 while
// the mode is 0 and to status_when_on otherwise, so a test steers what they see through that one
// variable.
class PositionCompensation : public testing::Test
{
protected:
    // `axis` is set here and not at its declaration, so that a derived fixture can pass another
    // period. plc and bus are declared above it and therefore exist by now.
    explicit PositionCompensation(const char* period = R"(PLCopen_ModPos="0,100")")
        : axis(powerlink_axis(plc, "gAxis1", bus, 3, {.simulation = "OFF", .attributes = period}))
    {}

    // Of the last instance in the drive; the one before it has each number less 1.
    static constexpr uint16_t variable0 = 0x8827;
    static constexpr uint16_t variable1 = 0x882F;
    static constexpr uint16_t curve_mode = 0x9807;
    static constexpr uint16_t curve_input = 0x980F;
    static constexpr uint16_t curve_cam = 0x9817;
    static constexpr uint16_t curve_result = 0x9847;
    static constexpr uint16_t curve_shift = 0x98C7;

    static constexpr uint16_t running = 6;
    static constexpr uint16_t failed = 9;

    void SetUp() override
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
        plc.program(2, [&] {
            drive.set<uint16_t>(parid::backlash_status, mode() != 0 ? status_when_on : 0);
            plc.call(block);
            plc.call(second);
        });
        ASSERT_TRUE(plc.run_until([&] { return axis.plcopen_state == plcopen_state::disabled; }, 60s));
    }
    void TearDown() override { plc.stop(); }

    uint32_t mode() { return drive.get<uint32_t>(parid::backlash_mode); }

    /// Returns 0 when the block has done its job, or the error.
    uint16_t enable()
    {
        block.Enable = true;
        // Active does not come when the block only calculates, so Info.Calculated ends the wait
        // too.
        EXPECT_TRUE(plc.run_until([&] { return block.Active || block.Error || block.Info.Calculated; }, 10s));
        return block.ErrorID;
    }
    void disable()
    {
        block.Enable = false;
        // Waits for an error to go as well, so that the next enable() starts from an idle block.
        EXPECT_TRUE(plc.run_until([&] { return !block.Busy && !block.Error; }, 10s));
        EXPECT_FALSE(block.Active);
        EXPECT_EQ(mode(), 0U);
    }

    CamProfile_typ cam_in_drive(uint16_t index)
    {
        CamProfile_typ cam{};
        drive.block(parid::cam_data, index).copy(reinterpret_cast<char*>(&cam), sizeof cam);
        return cam;
    }

    /// Returns what was written since the mode was last set to 0.
    std::vector<uint16_t> last_list()
    {
        std::vector<uint16_t> list;
        for (const auto& request : drive.requests()) {
            // The 0 itself is not listed, so a list begins with the first write after it.
            if (request.par_id == parid::backlash_mode && request.value<uint32_t>() == 0)
                list.clear();
            else if (request.write)
                list.push_back(request.par_id);
        }
        return list;
    }

    Controller plc;
    PlkBus& bus = plc.bus("IF1", 2ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis;
    uint16_t status_when_on = running;

    // In drive units, 100 to one, the points are 200, 205 and 215, with deviations of 1, 3 and 2
    // forward and -1, -2 and -4 backward. The curves count from the first point, so the middle one
    // lies at 5 and the period is 15.
    const float positions[3] = {2, 2.05F, 2.15F};
    const float forward[3] = {0.01F, 0.03F, 0.02F};
    const float backward[3] = {-0.01F, -0.02F, -0.04F};
    const MechPosDevCompPar backlash = {
        .Mode = deviation_mode::backlash_by_speed, .MaxFlangeChangeSpeed = 3, .Backlash = 0.5F};
    const MechPosDevCompPar one_table = {deviation_mode::pitch_error, deviation_source::set_position,
                                         positions, forward, 3};
    const MechPosDevCompPar two_tables = {.Mode = deviation_mode::backlash_by_inertia,
                                          .PositivePositions = positions,
                                          .PositiveDeviations = forward,
                                          .PositiveNumberOfPoints = 3,
                                          .NegativePositions = positions,
                                          .NegativeDeviations = backward,
                                          .NegativeNumberOfPoints = 3};
    MC_KQ_MechPosDeviationComp_typ block{.Axis = &axis, .Parameters = backlash};
    MC_KQ_MechPosDeviationComp_typ second{.Axis = &axis, .Parameters = backlash};
};

TEST_F(PositionCompensation, FeedsAConstantBacklashFromTwoVariables)
{
    ASSERT_EQ(enable(), 0);
    // The order of the writes is part of the check. 777 comes in the first run only and is missing
    // from the second list below.
    EXPECT_THAT(last_list(), ElementsAre(777, variable0, variable1, 1514, 1515, 1541, 1510));
    EXPECT_EQ(drive.get<float>(variable0), 0);
    EXPECT_EQ(drive.get<float>(variable1), 50);
    EXPECT_EQ(drive.get<uint16_t>(parid::backlash_parid_positive_arrester), variable0);
    EXPECT_EQ(drive.get<uint16_t>(parid::backlash_parid_negative_arrester), variable1);
    EXPECT_EQ(drive.get<float>(parid::backlash_max_speed_flange_change), 300);
    EXPECT_EQ(mode(), 1U);

    // `second` stays enabled with its error to the end of the test and must not disturb `block`
    // when that is switched off and on again.
    second.Enable = true;
    plc.cycles(2, 2);
    EXPECT_EQ(second.ErrorID, error::block_already_active);
    disable();

    block.Parameters.Mode = deviation_mode::backlash_by_speed_and_time;
    // With this mode and offset the 50 units, 0.5 * 100, sit on the other variable with the sign
    // turned: -50 and 0 in place of 0 and 50.
    block.Parameters.ModeOffset = 2;
    ASSERT_EQ(enable(), 0);
    EXPECT_THAT(last_list(), ElementsAre(variable0, variable1, 1514, 1515, 1541, 1511, 1513, 1510));
    EXPECT_EQ(drive.get<float>(variable0), -50);
    EXPECT_EQ(drive.get<float>(variable1), 0);
    EXPECT_EQ(mode(), 7U);
}

TEST_F(PositionCompensation, TurnsTablesIntoCurves)
{
    block.Parameters = one_table;
    ASSERT_EQ(enable(), 0);
    EXPECT_THAT(last_list(), ElementsAre(777, curve_mode, curve_cam, curve_shift, curve_input, curve_mode,
                                         1514, 1515, 1510));
    EXPECT_EQ(cam_in_drive(16).head.master_period, 15U);
    // The deviation of 3 at the middle point turns into a correction of -3. The shift below is
    // minus the first position, 200.
    EXPECT_NEAR(cam_value(cam_in_drive(16), 5), -3, 1e-3);
    EXPECT_EQ(drive.get<uint16_t>(curve_cam), 16);
    EXPECT_EQ(drive.get<int32_t>(curve_shift), -200);
    EXPECT_EQ(drive.get<uint16_t>(curve_input), parid::position_controller_set_position);
    EXPECT_EQ(drive.get<uint16_t>(curve_mode), 1);
    EXPECT_EQ(drive.get<uint16_t>(parid::backlash_parid_positive_arrester), curve_result);
    EXPECT_EQ(drive.get<uint16_t>(parid::backlash_parid_negative_arrester), 0);
    EXPECT_FLOAT_EQ(block.Info.StartPosition, 2);
    disable();

    // An arbitrary number: the curve input must be what the drive's own parameter names, not a
    // fixed source.
    constexpr uint16_t encoder = 91;
    drive.set(parid::position_controller_encoder_position_parid, encoder);
    block.Parameters = two_tables;
    block.Parameters.PositionSource = deviation_source::encoder_position;
    block.Parameters.Cyclic = true;
    ASSERT_EQ(enable(), 0);
    // With two tables the positive curve takes the instance before the last and cam 16, the
    // negative one the last instance and cam 17. The deviations keep their sign here: 3 and -2.
    EXPECT_EQ(drive.get<uint16_t>(parid::backlash_parid_positive_arrester), curve_result - 1);
    EXPECT_EQ(drive.get<uint16_t>(parid::backlash_parid_negative_arrester), curve_result);
    EXPECT_EQ(drive.get<uint16_t>(curve_cam - 1), 16);
    EXPECT_EQ(drive.get<uint16_t>(curve_cam), 17);
    EXPECT_NEAR(cam_value(cam_in_drive(16), 5), 3, 1e-3);
    EXPECT_NEAR(cam_value(cam_in_drive(17), 5), -2, 1e-3);
    EXPECT_EQ(drive.get<uint16_t>(curve_input), encoder);
    EXPECT_EQ(drive.get<int32_t>(curve_shift), 0);
    EXPECT_EQ(drive.get<uint16_t>(curve_mode), 2);
    EXPECT_FLOAT_EQ(block.Info.MasterPeriod, 0.15F);
    EXPECT_EQ(mode(), 2U);
    disable();

    block.Parameters = one_table;
    // Shifted, each position is counted with its deviation: 200 + 1, 205 + 3 and 215 + 2 give 201,
    // 208 and 217. So the period is 16, the middle point lies at 7 with its deviation of +3, and
    // the shift is -201.
    block.Parameters.Mode += deviation_mode::shifted;
    ASSERT_EQ(enable(), 0);
    EXPECT_EQ(cam_in_drive(16).head.master_period, 16U);
    EXPECT_NEAR(cam_value(cam_in_drive(16), 7), 3, 1e-3);
    EXPECT_EQ(drive.get<int32_t>(curve_shift), -201);
    EXPECT_EQ(mode(), 3U);
}

struct RotaryCompensation : PositionCompensation
{
    // One turn is 3600 drive units, or 36 in the units of the axis.
    RotaryCompensation() : PositionCompensation(R"(PLCopen_ModPos="3600,100")") {}
};

TEST_F(RotaryCompensation, ACyclicCurveBeginsWithThePresentPeriod)
{
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis, .HomingMode = home_mode::direct};
    const int program = plc.program(2, [&] { plc.call(power); });
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s));
    ASSERT_EQ(execute_to_result(plc, home), 0);
    // Ends in the third turn: 8000 is 2 * 3600 + 800, so a curve that begins with the present turn
    // is shifted by -7200.
    for (int position = 0; position <= 8000; position += 1000) {
        drive.input().monitor[0].position = position;
        plc.cycles(5, 2);
    }

    const float turn[] = {0, 9, 18, 27, 36};
    const float deviations[] = {0.02F, 0.05F, 0.02F, -0.01F, 0.02F};
    block.Parameters = {deviation_mode::pitch_error, deviation_source::set_position, turn, deviations, 5};
    block.Parameters.Cyclic = true;
    ASSERT_EQ(enable(), 0);
    EXPECT_EQ(drive.get<uint16_t>(curve_mode), 2);
    EXPECT_EQ(drive.get<int32_t>(curve_shift), -7200);
    EXPECT_EQ(cam_in_drive(16).head.master_period, 3600U);
    EXPECT_NEAR(cam_value(cam_in_drive(16), 900), -5, 1e-3);
    disable();

    block.Parameters.Mode += deviation_mode::shifted;
    ASSERT_EQ(enable(), 0);
    // The first deviation of 0.02 adds 2 units to the 7200.
    EXPECT_EQ(drive.get<int32_t>(curve_shift), -7202);

    home.HomingMode = home_mode::set_position;
    // The axis stands 800 units into its turn, and that place is now called 5, or 500. Zero moves
    // on by 300 units, and the running curve has to follow from -7202 to -7502 without being
    // switched off.
    home.Position = 5;
    ASSERT_EQ(execute_to_result(plc, home), 0);
    plc.run(200ms);
    EXPECT_EQ(drive.get<int32_t>(curve_shift), -7502) << "the axis stands at 8000";
    EXPECT_TRUE(block.Active && mode() != 0);
    plc.end_program(program);
}

TEST_F(PositionCompensation, SavesItsCurvesAndUsesThemAgain)
{
    block.Parameters = two_tables;
    std::strcpy(block.DataObjectName, "FORWARD");
    std::strcpy(block.NegativeDataObjectName, "BACKWARD");
    block.CalculateOnly = true;
    ASSERT_EQ(enable(), 0);
    EXPECT_EQ(block.Info.Ident, plc.modules().find("FORWARD")->handle);
    EXPECT_EQ(block.Info.NegativeIdent, plc.modules().find("BACKWARD")->handle);
    // Calculating alone must leave the drive untouched: no write of the mode and no cam.
    EXPECT_EQ(drive.written(parid::backlash_mode), 0);
    EXPECT_EQ(cam_in_drive(16).head.polynomial_count, 0U);
    disable();
    EXPECT_EQ(enable(), error::input_parameter_invalid) << "there is nothing left to calculate";
    disable();

    block.CalculateOnly = false;
    // Without tables the block takes its curves from the two named data objects.
    block.Parameters = {.Mode = deviation_mode::backlash_by_inertia};
    // Stored curves get their place from this input: -7 becomes a shift of +700.
    block.StartPosition = -7;
    ASSERT_EQ(enable(), 0);
    // Given as tables in TurnsTablesIntoCurves, the same points put 3 into cam 16 and -2 into cam
    // 17; here both order and signs are turned.
    EXPECT_NEAR(cam_value(cam_in_drive(16), 5), 2, 1e-3) << "the negative curve comes first";
    EXPECT_NEAR(cam_value(cam_in_drive(17), 5), -3, 1e-3);
    EXPECT_EQ(drive.get<int32_t>(curve_shift), 700);
    EXPECT_EQ(drive.get<int32_t>(curve_shift - 1), 700);
}

TEST_F(PositionCompensation, SwitchesOffOnEveryWayOut)
{
    // With status 1 the block stays short of Active, so the test waits for the mode instead of
    // calling enable(), and then switches off half way.
    status_when_on = 1;
    block.Enable = true;
    ASSERT_TRUE(plc.run_until([&] { return mode() != 0; }, 10s));
    disable();

    status_when_on = running;
    ASSERT_EQ(enable(), 0);
    status_when_on = failed;
    ASSERT_TRUE(plc.run_until([&] { return block.Error; }, 1s));
    EXPECT_EQ(block.ErrorID, error::drive_error);
    EXPECT_FALSE(block.Active);
    EXPECT_EQ(mode(), 0U);
    disable();

    status_when_on = running;
    ASSERT_EQ(enable(), 0) << "the status of the run before must not count";
    // The input no longer leads to the axis, yet the mode has to be reset on the drive where it
    // was set, so the block must remember that axis.
    block.Axis = nullptr;
    ASSERT_TRUE(plc.run_until([&] { return block.Error; }, 1s));
    EXPECT_EQ(mode(), 0U);
}

TEST_F(PositionCompensation, AnInstanceThatLostItsDriveDoesNotSwitchOffItsSuccessor)
{
    ASSERT_EQ(enable(), 0);
    drive.power_off();
    ASSERT_TRUE(plc.run_until([&] { return block.Error && axis.network.initialised == 0; }, 10s));
    block.Enable = false;
    drive.power_on(platform::powerlink::boot_state::boot_loader);
    MC_Reset_typ reset{.Axis = &axis};
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 60s));
    ASSERT_EQ(execute_to_result(plc, reset), 0);
    second.Enable = true;
    ASSERT_TRUE(plc.run_until([&] { return second.Active; }, 10s)) << second.ErrorID;

    // The old run of `block` is over, so this start must end in an error without touching the
    // mode, which now belongs to `second`.
    block.Axis = nullptr;
    EXPECT_EQ(enable(), error::axis_invalid);
    EXPECT_EQ(mode(), 1U);
}

TEST_F(PositionCompensation, RefusesWrongInputs)
{
    // Each row spoils one thing in a fresh copy of one_table, so its error has a single cause. The
    // arrays hold three points, so a count of 1001 must be refused before the table is read.
    const struct
    {
        const char* name;
        void (*change)(MechPosDevCompPar&);
        uint16_t error;
    } cases[] = {
        {"mode 0", [](auto& p) { p.Mode = deviation_mode::shifted; }, error::input_parameter_invalid},
        {"mode 6", [](auto& p) { p.Mode = 6; }, error::input_parameter_invalid},
        {"source", [](auto& p) { p.PositionSource = 3; }, error::input_parameter_invalid},
        {"backlash without flanks", [](auto& p) { p.Backlash = 1; }, error::input_parameter_invalid},
        {"backlash no number", [](auto& p) { p.Backlash = not_a_number; }, error::input_parameter_invalid},
        {"no table", [](auto& p) { p.Deviations = nullptr; }, error::data_address_invalid},
        {"too many points", [](auto& p) { p.NumberOfPoints = 1001; }, error::input_parameter_invalid},
        {"no points", [](auto& p) { p.NumberOfPoints = 0; }, error::too_few_curve_points},
    };
    for (const auto& row : cases) {
        block.Parameters = one_table;
        row.change(block.Parameters);
        EXPECT_EQ(enable(), row.error) << row.name;
        disable();
    }
}

} // namespace
