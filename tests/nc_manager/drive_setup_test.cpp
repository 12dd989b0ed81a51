#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

using ParIds = std::vector<uint16_t>;

constexpr uint32_t runs = 1;
constexpr uint32_t failed = 2;

struct DriveSetup : testing::Test
{
    ManagedDrive drive;
    DRX40AXIS_typ& axis = drive.axis();
    nc_axis_record& record = *drive.axis_object.axis_record;

    uint16_t start(uint16_t kind) { return drive.act(ncSETUP + kind, ncSTART); }
    void set_state(uint32_t state) { drive.set_value(parid::identification_state_bits, state); }
    /// Longer than the pause between two looks at the drive's state.
    void poll() { drive.cycle(150); }
};

TEST_F(DriveSetup, IdentifiesAnInductionMotor)
{
    axis.setup_induction = {.mode = 1, .rated_voltage = 400, .max_speed = 0, .rated_torque = 12};
    set_state(runs);
    ASSERT_EQ(start(setup_kind::induction_motor), action_status::accepted);
    EXPECT_EQ(axis.setup.active, 1);
    EXPECT_EQ(axis.setup.kind, setup_kind::induction_motor);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(drive.par_ids(), (ParIds{995, 1125, 1125, 975, 977, 986, 979, 990, 989, 1283, 982, 997}))
        << "optional data only when they are set";
    EXPECT_EQ(drive.requests.back().value<uint16_t>(), ncSTART);
    EXPECT_EQ(axis.setup.accepted, 1);
    poll();
    EXPECT_EQ(axis.setup_induction.done, 0);

    set_state(0);
    drive.set_value(parid::identification_quality, 0.75f);
    poll();
    EXPECT_EQ(axis.setup_induction.done, 1);
    EXPECT_EQ(axis.setup_induction.quality, 0.75f);
    EXPECT_EQ(axis.setup_induction.running_mode, 0);
    EXPECT_EQ(axis.setup.active, 0);
}

TEST_F(DriveSetup, RunsOneFunctionAtATime)
{
    set_state(runs);
    axis.setup_controller.mode = 1;
    ASSERT_EQ(start(setup_kind::controller), action_status::accepted);
    ASSERT_TRUE(drive.finish());

    axis.setup_induction.mode = 1;
    ASSERT_EQ(start(setup_kind::induction_motor), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(axis.message.shown.number, error::setup_is_active);
    EXPECT_EQ(axis.setup_induction.error, 1);
    EXPECT_EQ(axis.setup_induction.running_mode, 0);
    EXPECT_EQ(axis.setup.active, 1);
    EXPECT_EQ(axis.setup.kind, setup_kind::controller);

    set_state(0);
    drive.set_value(parid::identification_quality, 1.0f);
    drive.set_value(parid::position_gain, 55.0f);
    poll();
    EXPECT_EQ(axis.setup_controller.done, 1);
    EXPECT_EQ(axis.controller.pos_gain, 55.0f) << "the results are read back";
}

TEST_F(DriveSetup, AutotuningHoldsTheOverride)
{
    set_state(runs);
    axis.setup_controller.mode = 2;
    axis.setup_controller.option1 = 1;
    ASSERT_EQ(start(setup_kind::controller), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    const ParIds sent = drive.par_ids();
    ASSERT_GE(sent.size(), 2u);
    EXPECT_EQ(sent[sent.size() - 2], parid::override);
    EXPECT_EQ(sent.back(), parid::identification_command);
    axis.basis_move.speed_override = 3000;
    poll();
    EXPECT_EQ(drive.requests.back().par_id, parid::identification_state_bits);

    set_state(failed);
    poll();
    poll();
    EXPECT_EQ(axis.setup_controller.error, 1);
    EXPECT_EQ(drive.requests.back().par_id, parid::override) << "the axis has its own override again";
    EXPECT_EQ(drive.requests.back().value<uint16_t>(), 3000);
}

TEST_F(DriveSetup, NeedsAMode)
{
    axis.setup_ripple.mode = 0;
    ASSERT_EQ(start(setup_kind::torque_ripple), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(axis.message.shown.number, error::setup_mode_zero);
    EXPECT_EQ(axis.setup_ripple.error, 1);
    EXPECT_EQ(axis.setup.active, 0);
    EXPECT_TRUE(drive.requests.empty());
}

TEST_F(DriveSetup, IsNotServedByVirtualAxes)
{
    ASSERT_EQ(drive.act(ncSETUP, ncSTART, &drive.virtual_axis_object), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(drive.virtual_axis().message.shown.number, error::not_for_this_object_type);
}

} // namespace
} // namespace nc_manager
