/*
 * Checks two function blocks over several calls: calculating a cam from points while another
 * holder has the equation lock, and downloading a cam to the drive. The first must wait and keep
 * the options it was started with. The second must make the cam's periods known to both axes, but
 * not before the data request is done.
 */
#include "cams.h"
#include "motion_library/library_test.h"

#include "cam/profiles/cam_objects.h"
#include "cam/profiles/linear_equations.h"
#include "cam_calculation.h"

#include "actions.h"
#include "error_numbers.h"

using namespace motion_library;

namespace
{

using CamBlocks = LibraryTest;

TEST_F(CamBlocks, ACalculationWaitsForTheEquationsWithTheOptionsItWasStartedWith)
{
    const float slaves[] = {0, 50, 100};
    CamProfile_typ cam{};
    MC_KQ_CalcCamFromPoints_typ block{nullptr, slaves, 3, &cam.head, {.masterPeriod = 200}};
    {
        const EquationLock other_task;
        block.Execute = true;
        MC_KQ_CalcCamFromPoints(&block);
        block.Execute = false;
        // Zeroed while the block waits, so the period of 200 below can only come from options kept
        // at the start.
        block.Options.masterPeriod = 0;
        MC_KQ_CalcCamFromPoints(&block);
        EXPECT_TRUE(block.Busy);
    }
    MC_KQ_CalcCamFromPoints(&block);
    EXPECT_TRUE(block.Done);
    EXPECT_EQ(cam.head.master_period, 200U);
    // The temporary lock succeeds only if the block has released its own.
    EXPECT_TRUE(EquationLock());
}

TEST_F(CamBlocks, BothAxesKnowThePeriodsOfACamOnceTheDriveHasIt)
{
    // The handler does nothing, so the download stays open until the test sets done itself.
    manager.handlers[{ncCAM_DATA, ncDOWNLOAD}] = [](const auto&) {};
    const CamProfile_typ cam = line_cam(1000, -500);
    MC_KQ_DownloadCamProfileData_typ block{
        .Axis = &axis, .DataAddress = &cam.head, .Index = 4, .Execute = true, .Periodic = true};
    int32_t master_period = 0;
    int32_t slave_period = 0;
    EXPECT_FALSE(call_until(MC_KQ_DownloadCamProfileData, block, [&] { return !block.Busy; }));
    EXPECT_EQ(getCamMasterSlavePeriod(&vax, 4, &master_period, &slave_period), error::cam_table_id_invalid);

    object.dataObjectRequest.done = 1;
    ASSERT_TRUE(call_until(MC_KQ_DownloadCamProfileData, block, [&] { return block.Done; }));
    EXPECT_EQ(getCamMasterSlavePeriod(&vax, 4, &master_period, &slave_period), 0);
    EXPECT_EQ(master_period, 1000);
    EXPECT_EQ(slave_period, -500);
    // Index 4 is entry 3, as the index counts from 1.
    EXPECT_EQ(object.mcMod->camProfile[3].periodic, 1);
    for (const uint16_t index : {0, 3, 21})
        EXPECT_EQ(getCamMasterSlavePeriod(&axis, index, nullptr, nullptr), error::cam_table_id_invalid);
}

} // namespace
