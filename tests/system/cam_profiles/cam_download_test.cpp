// Cam profiles on their way into a drive and into data objects.

#include "cams.h"

#include "bench/emulated_axis.h"
#include "cam_calculation.h"
#include "power_and_status.h"

#include "error_numbers.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace bench;

namespace
{

// Two axes, one real and one virtual, share a simulated drive and thereby its cam memory. Each
// stored cam is built with its own number, so the bytes that in_drive reads back tell which one
// arrived. `selection` is a single block that select() starts again and again.
class CamDownloads : public testing::Test
{
protected:
    void SetUp() override
    {
        for (int i = 1; i <= 15; ++i)
            add_cam_object(plc, name_of(i), line_cam(1000, i));
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
    }
    void TearDown() override { plc.stop(); }

    static std::string name_of(int number) { return "CAM_" + std::to_string(number); }

    /// Returns the index, or the error.
    int select(const std::string& name, bool periodic = false)
    {
        std::strcpy(selection.CamTable, name.c_str());
        selection.Periodic = periodic;
        const uint16_t failure = execute_to_result(plc, selection);
        return failure != 0 ? failure : selection.CamTableID;
    }

    std::string in_drive(uint16_t index) { return drive.block(parid::cam_data, index); }

    Controller plc;
    PlkBus& bus = plc.bus("IF1", 2ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    DRX40AXIS_typ& vax = powerlink_axis(plc, "gVirtual1", bus, 3, {.type = ncV_AXIS, .simulation = "OFF"});
    MC_CamTableSelect_typ selection{.Slave = &axis};
    const CamProfile_typ cam = cam_of(100, 200, {{{0, 1}, 50}, {{50, 3}, 100}});
};

TEST_F(CamDownloads, ReachTheDriveUnderTheirIndex)
{
    // The cam arrives under 5: the top bit of 0x8005 does not count here, though the block for
    // data objects refuses 0x8001 in the next test.
    EXPECT_EQ(download_cam(plc, axis, 0x8005, cam), 0);
    EXPECT_EQ(in_drive(5), bytes_of_cam(cam));

    MC_KQ_DownloadCamProfileObj_typ by_name{.Axis = &vax, .DataObjectName = "CAM_7", .Index = 20};
    EXPECT_EQ(execute_to_result(plc, by_name), 0);
    EXPECT_EQ(in_drive(20), bytes_of_cam(line_cam(1000, 7)));
}

TEST_F(CamDownloads, RefuseWrongInputs)
{
    CamProfile_typ too_long = cam;
    too_long.head.polynomial_count = 129;
    EXPECT_EQ(download_cam(plc, axis, 0, cam), error::data_object_index_invalid);
    EXPECT_EQ(download_cam(plc, axis, 21, cam), error::data_object_index_invalid);
    EXPECT_EQ(download_cam(plc, axis, 1, too_long), error::cam_polynomial_count_invalid);
    MC_KQ_DownloadCamProfileData_typ without_data{.Axis = &axis, .Index = 1};
    EXPECT_EQ(execute_to_result(plc, without_data), error::data_address_invalid);
    MC_KQ_DownloadCamProfileObj_typ by_name{.Axis = &axis, .DataObjectName = "CAM_1", .Index = 0x8001};
    EXPECT_EQ(execute_to_result(plc, by_name), error::data_object_index_invalid);
    EXPECT_EQ(select(""), error::cam_name_missing);
    EXPECT_EQ(select("ELEVEN_LONG"), error::cam_name_missing);
}

TEST_F(CamDownloads, SelectionFindsItsIndexAgainUntilTheTableIsFull)
{
    // An index belongs to a name together with the periodic flag, so CAM_1 comes back as 1 but
    // takes 3 when periodic.
    EXPECT_EQ(select("CAM_1"), 1);
    EXPECT_EQ(select("CAM_2"), 2);
    EXPECT_EQ(select("CAM_1"), 1);
    EXPECT_EQ(select("CAM_1", true), 3);
    EXPECT_EQ(select("MISSING"), error::cam_download_failed);
    EXPECT_EQ(selection.CamTableID, 0);
    EXPECT_EQ(download_cam(plc, axis, 5, cam), 0);
    EXPECT_EQ(select("CAM_4"), 4) << "a download that failed keeps no index";
    // The direct download has occupied index 5, so after 4 the selection goes on with 6.
    for (int i = 6; i <= 14; ++i)
        EXPECT_EQ(select(name_of(i)), i);
    // Indexes 1 to 14 are now taken and none is left for a new name, while a known one is still
    // found.
    EXPECT_EQ(select("CAM_15"), error::cam_download_failed);
    EXPECT_EQ(select("CAM_14"), 14);
}

TEST_F(CamDownloads, BothAxesOfAChannelSelectAtOnce)
{
    ASSERT_EQ(download_cam(plc, vax, 20, cam), 0);
    // All three blocks see `Execute` rise in the same cycle. The last asks for the same cam as the
    // second, through the other axis, and has to end up with the same index.
    MC_CamTableSelect_typ blocks[] = {{.Slave = &axis, .CamTable = "CAM_8", .Execute = true},
                                      {.Slave = &vax, .CamTable = "CAM_9", .Execute = true},
                                      {.Slave = &axis, .CamTable = "CAM_9", .Execute = true}};
    plc.program(2, [&] {
        for (auto& block : blocks)
            plc.call(block);
    });
    ASSERT_TRUE(plc.run_until([&] { return blocks[0].Done && blocks[1].Done && blocks[2].Done; }, 10s));
    EXPECT_EQ(in_drive(blocks[0].CamTableID), bytes_of_cam(line_cam(1000, 8)));
    EXPECT_EQ(in_drive(blocks[1].CamTableID), bytes_of_cam(line_cam(1000, 9)));
    EXPECT_EQ(blocks[2].CamTableID, blocks[1].CamTableID);
}

/// The next recipe is chosen while the cam of the one before is on its way.
TEST_F(CamDownloads, TheLastCamThatWasAskedForCounts)
{
    // Asks for cam 1 and then, pause + 1 cycles later, for cam 2, so the second request meets the
    // download of the first at another stage each time. Whatever has been sent by then, `Done` has
    // to mean that cam 2 is in the drive.
    const auto ask_twice = [&](auto& block, auto choose, auto in_drive) {
        const int program = plc.program(2, [&] { plc.call(block); });
        for (int pause = 1; pause < 8; ++pause) {
            for (const int number : {1, 2}) {
                block.Execute = false;
                plc.cycles(pause, 2);
                choose(number);
                block.Execute = true;
                plc.cycles(1, 2);
            }
            EXPECT_TRUE(plc.run_until([&] { return block.Done; }, 10s))
                << block.exported_name << " " << pause;
            EXPECT_EQ(in_drive(), bytes_of_cam(line_cam(1000, 2))) << block.exported_name << " " << pause;
        }
        plc.end_program(program);
    };
    const CamProfile_typ cams[] = {line_cam(1000, 1), line_cam(1000, 2)};
    MC_KQ_DownloadCamProfileData_typ data{.Axis = &axis, .Index = 20};
    ask_twice(
        data, [&](int number) { data.DataAddress = &cams[number - 1].head; }, [&] { return in_drive(20); });
    MC_KQ_DownloadCamProfileObj_typ by_name{.Axis = &axis, .Index = 19};
    ask_twice(
        by_name, [&](int number) { std::strcpy(by_name.DataObjectName, name_of(number).c_str()); },
        [&] { return in_drive(19); });
    // The selection chooses its index itself, so the index can be read only after `Done`; that is
    // why in_drive is passed as a function.
    ask_twice(
        selection, [&](int number) { std::strcpy(selection.CamTable, name_of(number).c_str()); },
        [&] { return in_drive(selection.CamTableID); });
}

TEST_F(CamDownloads, APulseDoesTheWholeDownloadWhateverTheAxisInputBecomes)
{
    // Takes index 1, so the two selections below get 2 and 3.
    ASSERT_EQ(select("CAM_1"), 1);
    MC_CamTableSelect_typ pulsed{.Slave = &axis, .CamTable = "CAM_2", .Execute = true};
    MC_CamTableSelect_typ next{.Slave = &axis, .CamTable = "CAM_3", .Execute = true};
    int results = 0;
    plc.program(2, [&] {
        plc.call(pulsed);
        plc.call(next);
        // From the second cycle on the block sees no `Execute` and another axis. It has to finish
        // all the same and to show its result for exactly one call, which `results` counts.
        pulsed.Execute = false;
        pulsed.Slave = &vax;
        results += pulsed.Done || pulsed.Error;
    });
    ASSERT_TRUE(plc.run_until([&] { return next.Done; }, 10s));
    EXPECT_EQ(results, 1);
    EXPECT_EQ(in_drive(2), bytes_of_cam(line_cam(1000, 2)));
    EXPECT_EQ(in_drive(3), bytes_of_cam(line_cam(1000, 3)));
}

TEST_F(CamDownloads, EachPulseMayComeWithTheResultOfTheOneBefore)
{
    const char* const names[] = {"CAM_1", "MISSING", "CAM_2", "CAM_3"};
    std::vector<int> results;
    plc.program(2, [&] {
        // Rises in the call right after a result, because Busy is down again by then, and falls
        // while the block is busy, which makes room for the next edge. The size keeps `names` from
        // being read past its end.
        selection.Execute = !selection.Busy && results.size() < std::size(names);
        if (selection.Execute)
            std::strcpy(selection.CamTable, names[results.size()]);
        plc.call(selection);
        if (selection.Done || selection.Error)
            results.push_back(selection.Done ? selection.CamTableID : selection.ErrorID);
    });
    ASSERT_TRUE(plc.run_until([&] { return results.size() >= std::size(names); }, 10s));
    plc.cycles(5, 2);
    EXPECT_EQ(results, (std::vector<int>{1, error::cam_download_failed, 2, 3}));
    EXPECT_EQ(in_drive(3), bytes_of_cam(line_cam(1000, 3)));
}

TEST_F(CamDownloads, ALostDriveLeavesNeitherLockNorIndexTaken)
{
    ASSERT_EQ(select("CAM_1"), 1);
    MC_CamTableSelect_typ lost{.Slave = &vax, .CamTable = "CAM_2", .Execute = true};
    plc.program(2, [&] { plc.call(lost); });
    ASSERT_TRUE(plc.run_until([&] { return lost.Busy; }, 1s));
    drive.power_off();
    // The wait for 0 comes first; otherwise the wait for 1 below could end on the state from
    // before the power cut.
    ASSERT_TRUE(plc.run_until([&] { return lost.Error && axis.network.initialised == 0; }, 10s));

    drive.power_on();
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 1; }, 60s));
    for (MC_Reset_typ reset : {MC_Reset_typ{.Axis = &axis}, {.Axis = &vax}})
        ASSERT_EQ(execute_to_result(plc, reset), 0);
    // CAM_2 was on its way when the drive went, and the index 2 it would have had is free again,
    // while CAM_1 keeps 1. The selection through vax below could not finish if the lost one still
    // held a lock.
    EXPECT_EQ(select("CAM_3"), 2);
    selection.Slave = &vax;
    EXPECT_EQ(select("CAM_4"), 3);
}

TEST_F(CamDownloads, ASavedCamIsFoundByItsName)
{
    // The version is stored with one hexadecimal digit for each decimal one, 9999 as 0x9999; 10000
    // would need a fifth digit and is refused in the next test.
    MC_KQ_SaveCamProfileObj_typ first{
        .DataObjectName = "MINE", .DataAddress = &cam.head, .Version = 9999, .Execute = true};
    const CamProfile_typ other = line_cam(10, 10);
    MC_KQ_SaveCamProfileObj_typ second{
        .DataObjectName = "OTHER", .DataAddress = &other.head, .Execute = true};
    const int program = plc.program(2, [&] {
        plc.call(first);
        plc.call(second);
    });
    ASSERT_TRUE(plc.run_until([&] { return first.Done && second.Done; }, 10s));
    // `first` is run again below by execute_to_result, so the program must no longer call it.
    plc.end_program(program);
    EXPECT_EQ(first.Ident, plc.modules().find("MINE")->handle);
    EXPECT_EQ(second.Ident, plc.modules().find("OTHER")->handle);
    EXPECT_EQ(platform::ImageReader(plc.modules().find("MINE")->image).version(), 0x9999);

    // Master 60 lies in the second piece: 50 + 3 * (60 - 50) = 80.
    MC_KQ_GetCamSlavePosition_typ read{
        .DataObjectName = "MINE", .MasterPosition = 60, .MasterFactor = 1, .SlaveFactor = 1};
    EXPECT_EQ(execute_to_result(plc, read), 0);
    EXPECT_EQ(read.SlavePosition, 80);
    EXPECT_EQ(in_drive(select("MINE")), bytes_of_cam(cam));

    // The name already has an index in the drive, yet selecting it must bring the new contents and
    // not settle for the old ones.
    first.DataAddress = &other.head;
    EXPECT_EQ(execute_to_result(plc, first), 0);
    EXPECT_EQ(in_drive(select("MINE")), bytes_of_cam(other));
}

TEST_F(CamDownloads, SavingTellsWhyItFails)
{
    // No name is set yet either, so this also shows that the version is checked first.
    MC_KQ_SaveCamProfileObj_typ save{.DataAddress = &cam.head, .Version = 10000};
    EXPECT_EQ(execute_to_result(plc, save), error::input_parameter_invalid);
    save.Version = 1;
    EXPECT_EQ(execute_to_result(plc, save), error::see_error_record);
    // ErrorID says just that there is a record; the cause stands in the record, and a later
    // success clears it.
    EXPECT_EQ(save.ErrorRecord.Number, error::data_object_name_zero);
    EXPECT_EQ(save.Ident, 0U);
    std::strcpy(save.DataObjectName, "MINE");
    EXPECT_EQ(execute_to_result(plc, save), 0);
    EXPECT_EQ(save.ErrorRecord.Number, 0);
}

} // namespace
