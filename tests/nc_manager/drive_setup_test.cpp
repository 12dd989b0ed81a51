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

TEST_F(DriveSetup, DoesNotBeginAfterAStop)
{
    for (const uint16_t subject : {ncSETUP, ncMOVE}) {
        drive.requests.clear();
        axis.setup_phasing.mode = 1;
        ASSERT_EQ(start(setup_kind::phasing), action_status::accepted);
        ASSERT_EQ(drive.act(subject, ncSTOP), action_status::accepted);
        ASSERT_TRUE(drive.finish());
        EXPECT_EQ(drive.requests.size(), 1u) << "only the stop";
        EXPECT_EQ(axis.setup.active, 0);
        EXPECT_EQ(axis.setup_phasing.error, 1);
        EXPECT_EQ(axis.setup_phasing.running_mode, 0);
    }
}

TEST_F(DriveSetup, EndsWithAStopWhateverHasBegun)
{
    drive.set_value(parid::identification_quality, 1.0f); // of an earlier identification
    for (const int cycles : {2, 10}) {                    // in the middle of the list, and when it runs
        drive.requests.clear();
        set_state(runs);
        axis.setup_phasing.mode = 1;
        ASSERT_EQ(start(setup_kind::phasing), action_status::accepted);
        drive.cycle(cycles);
        ASSERT_EQ(drive.act(ncSETUP, ncSTOP), action_status::accepted);
        ASSERT_TRUE(drive.finish());
        const Request& stop = drive.requests.back();
        EXPECT_EQ(stop.par_id, parid::identification_command);
        EXPECT_EQ(stop.value<uint16_t>(), ncSTOP);
        set_state(failed);
        poll();
        EXPECT_EQ(axis.setup.active, 0);
        EXPECT_EQ(axis.setup_phasing.error, 1);
        EXPECT_EQ(axis.setup_phasing.done, 0);
        EXPECT_EQ(record.identification_running, 0);
    }
}

TEST_F(DriveSetup, DoesNotShowAStopForEver)
{
    ASSERT_EQ(drive.act(ncSETUP, ncSTOP), action_status::accepted);
    EXPECT_EQ(axis.setup.active, 1);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(axis.setup.active, 0);
    EXPECT_EQ(axis.setup.kind, 0);
}

TEST_F(DriveSetup, SavesWhatWasAskedForAlsoAfterAStop)
{
    drive.module_object.hprio_lock = 1; // there is no idle task to hand the save to
    ASSERT_EQ(drive.act(ncLIMITS, ncINIT, &drive.virtual_axis_object), action_status::accepted);
    drive.cycle(); // the save waits behind it
    ASSERT_EQ(drive.act(ncSETUP + setup_kind::phasing, ncSAVE), action_status::accepted);
    ASSERT_EQ(drive.act(ncSETUP, ncSTOP), action_status::accepted);
    drive.cycle(10);
    EXPECT_EQ(record.setup_save_running, 1);
    EXPECT_EQ(record.setup_kind, setup_kind::phasing) << "with none the save does nothing and is done";
}

TEST_F(DriveSetup, LeavesTheControllerModeToTheNextInitialisation)
{
    constexpr uint16_t measure_only = 31;
    axis.setup_controller.mode = measure_only;
    drive.set_value(parid::identification_quality, 1.0f);
    ASSERT_EQ(start(setup_kind::controller), action_status::accepted);
    axis.controller.mode = controller_mode::u_f;
    ASSERT_TRUE(drive.finish());
    poll();
    ASSERT_EQ(axis.setup_controller.done, 1);
    drive.requests.clear();
    ASSERT_EQ(drive.act(ncCONTROLLER, ncINIT), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(drive.par_ids().front(), parid::controller_mode) << "the drive does not have it yet";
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
