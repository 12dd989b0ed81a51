// The controller's software for drives: which drive gets what, on which way, and what becomes of one that doesn't take it.

#include "error_numbers.h"
#include "parameter_ids.h"
#include "support/drive_images.h"
#include "support/drive_startup.h"
#include "support/network_trace_reader.h"

#include <gmock/gmock.h>

using namespace test_support;
using testing::ElementsAre;

namespace
{

// Starts drives whose software differs from the modules in the controller, and checks what is
// downloaded and which drives come up. A test sets the versions in the simulated drives, adds a
// module, starts the controller and then looks at three things: the phase of the axis, where 90 is
// a running drive and 0 one that stays out, the message on the axis, and the writes the drive has
// received. Modules, configuration and scripted answers have to be in place before the start,
// apart from tests that change them later on purpose.
constexpr uint16_t net_phase_entry = 65449;

// Inherits the constructors, so fixtures built on this one can still hand their own times to the
// startup fixture.
class DriveDownload : public DriveStartup
{
protected:
    using DriveStartup::DriveStartup;
};

/// What is written to the drive from the announcement of the software to the reset that makes it current.
std::vector<std::pair<uint16_t, std::string>> download_of(const SimulatedDrive& drive)
{
    std::vector<std::pair<uint16_t, std::string>> writes;
    for (const auto& request : drive.requests()) {
        // The write of this parameter announces the length and opens the download. Reads are left
        // out, and so are writes that come before it.
        const bool begins = request.par_id == parid::system_module_operating_system;
        if (request.write && (begins || !writes.empty()))
            writes.emplace_back(request.par_id, request.data);
        // The reset is the last entry, and a second download after it is not looked at. Without an
        // announcement the result is empty.
        if (!writes.empty() && request.par_id == parid::system_sw_reset)
            break;
    }
    return writes;
}

/// All frames of a download have the full length, that of the last byte, too.
auto segment(uint16_t par_id) { return testing::Pair(par_id, testing::SizeIs(252)); }

TEST_F(DriveDownload, DifferentOperatingSystemIsDownloaded)
{
    add_drive(3);
    SimulatedDrive& other = add_drive(4);
    // The module below has an image for the common type only, so this drive finds none for itself.
    other.type = 4;
    drive.software.operating_system.version = 0x5230;
    plc.add(system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 757, 0x5241, type}}));
    ASSERT_TRUE(start());

    EXPECT_EQ(drive.software.operating_system.version, 0x5241);
    EXPECT_EQ(drive.software.operating_system.length, 757u);
    // The length 757 is 0x02F5, sent with the low byte first. It takes three segments of 252
    // bytes, which make 756, and a last one for the one byte left. The string needs its explicit
    // length of 4, because it would otherwise end at the first zero byte.
    EXPECT_THAT(download_of(drive),
                ElementsAre(std::pair(parid::system_module_operating_system, std::string("\xF5\x02\0\0", 4)),
                            segment(parid::write_block_segment), segment(parid::write_block_segment),
                            segment(parid::write_block_segment), segment(parid::write_last_block_segment),
                            std::pair(parid::system_module_burn, ""), std::pair(parid::system_sw_reset, "")));
    // A drive that gets a download passes phase 40. The other one below passes 41 in its place and
    // has the same phases otherwise.
    EXPECT_THAT(traced_values<uint8_t>(node_information(3), net_phase_entry),
                ElementsAre(1, 9, 20, 10, 40, 50, 60, 70, 80, 90));
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[0]->message.errors, 0);

    EXPECT_EQ(other.written(parid::write_block_segment), 0);
    EXPECT_THAT(traced_values<uint8_t>(node_information(4), net_phase_entry),
                ElementsAre(1, 9, 20, 10, 41, 50, 60, 70, 80, 90));
    EXPECT_EQ(axes[1]->network.phase, 90) << "there is no image for it, but its version fits";
    // The message does not keep the drive from running: its phase is 90 all the same.
    EXPECT_EQ(axes[1]->message.shown.number, error::startup_system_without_this_hardware);
}

// One way for a download to go wrong. The name becomes part of the test's name, so it has to be
// unique and made of letters and digits. The function is a plain pointer, so its lambda cannot
// capture and gets all it may change as arguments; the error is what the axis must show
// afterwards.
struct FailedDownload
{
    const char* name;
    void (*prepare)(platform::powerlink::DriveSoftware& software, SimulatedDrive& drive,
                    nc_cfg_header& configuration);
    uint16_t error;
};

class DownloadFails : public DriveDownload, public testing::WithParamInterface<FailedDownload>
{
protected:
    DownloadFails() : DriveDownload(10ms, 10ms) {}
};

TEST_P(DownloadFails, OneDriveStaysOutAndTheOtherStarts)
{
    add_drive(3);
    add_drive(4);
    drive.software.operating_system.version = 0x5230;
    // The second drive already has the version and length of the image, so it needs no download
    // and has to start whatever happens to the first.
    bus.drive(4).software.operating_system = {757, 0x5241, {1, 2, 3, 4, 5}};
    plc.add(system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 757, 0x5241, type}}));
    // The fault has to be in place before the start, since the download begins with it.
    GetParam().prepare(drive.software, drive, configuration());
    // Some of the cases end only when a time limit has run out, so the start gets much longer than
    // usual.
    ASSERT_TRUE(start(200s));

    EXPECT_EQ(axes[0]->message.shown.number, GetParam().error);
    EXPECT_EQ(axes[0]->network.phase, 0);
    EXPECT_EQ(axes[1]->network.phase, 90);
    EXPECT_EQ(axes[1]->message.errors, 0);
}

// The cases fail at different steps: the announcement, a segment, the burning, the version read
// afterwards and the reset. For example, the drive reports 0x5242 after burning where the image
// has 0x5241, and the axis shows that the data differ.
INSTANTIATE_TEST_SUITE_P(
    DriveDownload, DownloadFails,
    testing::Values(
        FailedDownload{"BurnError", [](auto& software, auto&, auto&) { software.burning_fails = true; },
                       error::burn_failed},
        FailedDownload{"OtherVersionAfterwards",
                       [](auto& software, auto&, auto&) { software.version_after_burning = 0x5242; },
                       error::download_data_differ},
        FailedDownload{"BurnsForEver", [](auto& software, auto&, auto&) { software.burn_time = 100'000'000; },
                       error::burn_timeout},
        FailedDownload{"SegmentRefused",
                       [](auto&, auto& drive, auto&) { drive.refuse(parid::write_block_segment, 19); },
                       error::download_segment_refused},
        FailedDownload{"AnnouncementRefused",
                       [](auto&, auto& drive, auto&) {
                           // Only writes are refused. A read of the same parameter leaves the
                           // answer untouched and returns false.
                           drive.script(parid::system_module_operating_system,
                                        [](const auto& request, auto& answer) {
                                            if (request.write)
                                                answer.error = 5;
                                            return request.write;
                                        });
                       },
                       error::download_init_failed},
        FailedDownload{"RestartByHandNeeded",
                       [](auto&, auto&, auto& configuration) { configuration.software_reset = 0; },
                       error::manual_restart_necessary}),
    [](const auto& test) { return std::string(test.param.name); });

/// Its start is tried again all the time, and its flash memory wears out.
TEST_F(DriveDownload, DriveThatDoesNotTakeItsSoftwareIsNotBurntForEver)
{
    add_drive(3);
    drive.software.operating_system.version = 0x5230;
    // The image has 0x5241, so the version never fits after burning and each attempt looks like a
    // failure.
    drive.software.version_after_burning = 0x5242;
    const auto module = [](uint16_t version) {
        return system_module("drx40sys", 0x5240,
                             {{parid::system_module_operating_system, 757, version, type}});
    };
    plc.add(module(0x5241));
    ASSERT_TRUE(start());
    // Returns the burns since its last call: the total now less the total kept in before, which
    // exchange replaces in the same step. The first call counts from 0 and so includes the burns
    // during the start.
    auto burns_in_a_minute = [&, before = 0]() mutable {
        plc.run(60s);
        const int burns = static_cast<int>(drive.written(parid::system_module_burn));
        return burns - std::exchange(before, burns);
    };
    EXPECT_EQ(burns_in_a_minute(), 3);
    // Three attempts are the limit. In the second minute the drive stays out and is not written
    // again.
    EXPECT_EQ(burns_in_a_minute(), 0);
    EXPECT_EQ(axes[0]->message.shown.number, error::download_data_differ);
    EXPECT_EQ(axes[0]->network.phase, 0);

    // A command by hand allows a single further attempt, not another three.
    act(axes[0]->head, ncNETWORK, ncINIT);
    EXPECT_EQ(burns_in_a_minute(), 1) << "somebody has asked for it";
    // Switching the drive off and on starts the count anew.
    drive.power_off();
    plc.run(1s);
    drive.power_on(platform::powerlink::boot_state::boot_loader);
    EXPECT_EQ(burns_in_a_minute(), 3) << "it may be another drive";
    // So does another version of the module, although the drive still reports 0x5242 after each
    // burn.
    plc.add(module(0x5244));
    EXPECT_EQ(burns_in_a_minute(), 3) << "the controller has got other software for it";
}

/// The one is burnt each time that the other has failed, so that each seems to be new.
TEST_F(DriveDownload, BootLoaderAndSystemAreNotBurntInTurnForEver)
{
    add_drive(3);
    auto& software = drive.software;
    // A copy, as software refers to the living state of the drive, whose version changes with each
    // burn.
    const uint16_t old_boot_loader = software.boot_loader.version;
    software.operating_system.version = 0x5230;
    // Called at each burn. With the old boot loader in place the burn succeeds and brings the new
    // one. The next burn, that of the system, then finds a changed boot loader, fails, and puts
    // the old one back. After that the boot loader seems to need its update again, and the two
    // could go on in turn.
    drive.script(parid::system_module_burn, [&](const auto&, auto&) {
        software.burning_fails = software.boot_loader.version != old_boot_loader;
        software.boot_loader.version = old_boot_loader;
        return false;
    });
    plc.add(system_module("drx40bsl", 0x5240, {{parid::system_module_boot_loader, 757, 0x2402, type}}));
    plc.add(system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 757, 0x5241, type}}));
    ASSERT_TRUE(start());
    plc.run(60s);
    // The total after the first minute must not grow in the second. The exact number is left open,
    // with 6 as the least.
    const auto burns = drive.written(parid::system_module_burn);
    EXPECT_GE(burns, 6) << "each may fail twice";
    plc.run(60s);
    EXPECT_EQ(drive.written(parid::system_module_burn), burns);
    EXPECT_EQ(axes[0]->network.phase, 0);
}

TEST_F(DriveDownload, DriveThatFallsBackToItsOldSoftwareStaysOut)
{
    add_drive(3);
    // A reference, so the scripts below see what a burn has just written and can set it back.
    uint16_t& version = drive.software.operating_system.version;
    version = 0x5241;
    bool has_crashed = false;
    // The assignment is also the result, so the script clears the flag and returns false.
    drive.script(parid::drive_identification, [&](const auto&, auto&) { return has_crashed = false; });
    // Plays a system that crashes when it is started. With 0x5242 burnt, the change of state falls
    // back to 0x5241 and is refused with error 5. It stays refused until the drive is identified
    // again, which clears the flag.
    drive.script(parid::system_change_boot_state, [&](const auto&, auto& answer) {
        has_crashed |= version == 0x5242;
        version = 0x5241;
        if (has_crashed)
            answer.error = 5;
        return has_crashed;
    });
    plc.add(system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 757, 0x5242, type}}));
    ASSERT_TRUE(start());
    plc.run(200s);
    // The old version is back after each attempt, so the software seems to be due each time. The
    // count of burns has to end this, at three.
    EXPECT_EQ(drive.written(parid::system_module_burn), 3);
    EXPECT_EQ(axes[0]->network.phase, 0);
}

// The parameter is the startup mode of the network, so the same course is checked for a drive that
// starts with the others and for one that starts alone.
class DriveThatMayNotBeReset : public DriveDownload, public testing::WithParamInterface<uint8_t>
{};

TEST_P(DriveThatMayNotBeReset, WaitsToBeSwitchedOff)
{
    add_drive(3);
    drive.software.operating_system.version = 0x5230;
    drive.software.burn_time = 5'000'000;
    plc.add(system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 757, 0x5241, type}}));
    // Without a reset by software, new software becomes current only when the drive is switched
    // off and on.
    configuration().software_reset = 0;
    configuration().network_startup = GetParam();
    ASSERT_TRUE(start());
    plc.run(30s);
    EXPECT_EQ(axes[0]->message.shown.number, error::manual_restart_necessary);
    // Within these 30 s the drive still waits for the restart. It must not be burnt a second time
    // meanwhile.
    EXPECT_EQ(drive.written(parid::system_module_burn), 1);

    drive.power_off();
    plc.run(1s);
    // The drive comes back in its boot loader and has to reach phase 90 from there without any
    // command by the user.
    drive.power_on(platform::powerlink::boot_state::boot_loader);
    EXPECT_TRUE(plc.run_until([&] { return axes[0]->network.phase == 90; }, 30s));
    EXPECT_EQ(drive.software.operating_system.version, 0x5241);
}

/// With the others, or by itself.
INSTANTIATE_TEST_SUITE_P(DriveDownload, DriveThatMayNotBeReset,
                         testing::Values(network_startup_mode::at_once, network_startup_mode::off));

TEST_F(DriveDownload, DriveThatDoesNotKnowItsBurnStatusComesBack)
{
    // No module is added, so nothing is to be downloaded. The refused burn status must not be
    // taken for a burn that still waits for a restart, neither at the start nor after the drive
    // has been switched off and on.
    add_drive(3);
    drive.refuse(parid::system_module_burn_status, 5);
    configuration().software_reset = 0;
    ASSERT_TRUE(start());
    EXPECT_EQ(axes[0]->network.phase, 90);
    drive.power_off();
    plc.run(1s);
    drive.power_on(platform::powerlink::boot_state::boot_loader);
    EXPECT_TRUE(plc.run_until([&] { return axes[0]->network.phase == 90; }, 30s));
}

// One way to spoil a module that would fit otherwise. The function changes the raw bytes in place,
// and the error is what the axis must show.
struct UnfitModule
{
    const char* name;
    void (*spoil)(std::string& module);
    uint16_t error;
};

class ModuleDoesNotFit : public DriveDownload, public testing::WithParamInterface<UnfitModule>
{};

TEST_P(ModuleDoesNotFit, DriveStaysOutAndKeepsItsSystem)
{
    add_drive(3);
    drive.software.operating_system.version = 0x5230;
    auto module =
        system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 757, 0x5241, type}});
    // Has to come before the module is added, so that the controller gets the spoilt bytes.
    GetParam().spoil(module.raw);
    plc.add(module);
    ASSERT_TRUE(start());
    EXPECT_EQ(axes[0]->message.shown.number, GetParam().error);
    EXPECT_EQ(axes[0]->network.phase, 0);
    // The module is rejected before anything is burnt, so the drive still has its old system.
    EXPECT_EQ(drive.written(parid::system_module_burn), 0);
}

/// The drive tries to start again and again, and comes when the controller gets another module.
TEST_F(DriveDownload, ModuleThatDoesNotFitIsLoggedOnce)
{
    add_drive(3);
    drive.software.operating_system.version = 0x5230;
    // The version of the module varies here, while the image inside stays at 0x5241.
    const auto module = [](uint16_t version) {
        return system_module("drx40sys", version,
                             {{parid::system_module_operating_system, 757, 0x5241, type}});
    };
    plc.add(module(0x5340));
    ASSERT_TRUE(start());
    plc.run(10s);
    // Compares the whole logbook: in 10 s of repeated starts there may be this one entry and no
    // other.
    EXPECT_EQ(plc.logbook().text(), "10560 (0) error: NCSYS 'drx40sys': Error occured\n");

    // The drive is not switched off and gets no command; the module that fits is enough to bring
    // it up.
    plc.add(module(0x5240));
    EXPECT_TRUE(plc.run_until([&] { return axes[0]->network.phase == 90; }, 10s));
    EXPECT_EQ(drive.software.operating_system.version, 0x5241);
}

// Where the first image begins in the raw bytes of a module made by system_module.
constexpr uint32_t first_image = 512;

// Each case changes one byte or the length and leaves the rest as it was. For the image that is
// cut off, 512 + 600 = 1112 bytes are left, while the image of 757 bytes would end at 1269, so its
// last 157 are missing.
INSTANTIATE_TEST_SUITE_P(
    DriveDownload, ModuleDoesNotFit,
    testing::Values(
        UnfitModule{"OtherKind", [](auto& module) { module[2] = 'X'; }, error::system_module_without_system},
        UnfitModule{"OtherVersion", [](auto& module) { module[ImageBlock::information_at + 4] = 0x53; },
                    error::target_system_version_incompatible},
        UnfitModule{"InformationOutside", [](auto& module) { module[36] = 0x7F; },
                    error::system_module_unreadable},
        UnfitModule{"WithoutImages", [](auto& module) { module[17] = 0; }, error::system_module_unreadable},
        UnfitModule{"ImageCutOff", [](auto& module) { module.resize(first_image + 600); },
                    error::system_module_unreadable},
        UnfitModule{"ForOtherDrives",
                    [](auto& module) { module[first_image + ImageBlock::information_at + 33] = 4; },
                    error::system_module_without_this_hardware}),
    [](const auto& test) { return std::string(test.param.name); });

TEST_F(DriveDownload, DriveWithAFittingSystemRunsWithoutItsImage)
{
    add_drive(3);
    auto module = system_module("drx40sys", 0x5240,
                                {{parid::system_module_operating_system, 757, 0x5241, type},
                                 {parid::system_module_operating_system, 757, 0x5241, 4}});
    // Cuts at 512 + 757 + 100 = 1369 bytes: the first image is whole, the second is not. The
    // drive's version is not changed in this test and already fits, so it has to run without a
    // burn and only shows a message.
    module.raw.resize(first_image + 757 + 100);
    plc.add(module);
    ASSERT_TRUE(start());
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[0]->message.shown.number, error::startup_system_without_this_hardware);
    EXPECT_EQ(drive.written(parid::system_module_burn), 0);
}

TEST_F(DriveDownload, SystemGoesToAllDrivesAtOnce)
{
    SimulatedDrive* const drives[] = {&add_drive(3), &add_drive(4)};
    for (SimulatedDrive* each : drives)
        each->software.operating_system.version = 0x5230;
    // 5000 bytes make 19 full segments of 252, which are 4788, and a last one with the other 212.
    // The last has its own parameter, so the count of block segments for each drive below is 19.
    plc.add(system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 5000, 0x5241, type}}));
    configuration().broadcast_download = 1;
    ASSERT_TRUE(start());

    EXPECT_THAT(traced_values<uint8_t>(6000, 65444), ElementsAre(1));
    for (const SimulatedDrive* each : drives) {
        EXPECT_EQ(each->software.operating_system.version, 0x5241);
        EXPECT_EQ(each->written(parid::write_block_segment), 19);
    }
    for (const DRX40AXIS_typ* axis : axes)
        EXPECT_EQ(axis->network.phase, 90);
}

TEST_F(DriveDownload, NetworkThatTakesNoBroadcastsKeepsOnlyItsOwnDrivesOut)
{
    add_drive(3);
    // A second network with a drive of its own, so that a fault there can be told from one in the
    // first.
    PlkBus& second = plc.bus("IF2", 2ms);
    SimulatedDrive& other = second.drive(5);
    auto& other_axis = powerlink_axis(plc, "gOther", second, 5, {.simulation = "OFF"});
    // Both drives need the same download, so only the state of their networks makes the
    // difference.
    for (SimulatedDrive* each : {&drive, &other}) {
        each->type = type;
        each->software.operating_system.version = 0x5230;
    }
    plc.add(system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 5000, 0x5241, type}}));
    configuration().broadcast_download = 1;
    // The download by broadcast gets stuck on this network alone. The first one has to finish all
    // the same.
    second.broadcasts_stuck = true;
    ASSERT_TRUE(start());

    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(drive.software.operating_system.version, 0x5241);
    EXPECT_EQ(other_axis.message.shown.number, error::download_segment_failed);
    // The segments did not get through, so the drive must not be told to burn what it has.
    EXPECT_EQ(other.written(parid::system_module_burn), 0);
}

/// Some tools put another head before the module, which tells where it begins.
TEST_F(DriveDownload, ModuleMayStandBehindAnotherHead)
{
    // Hides the constant of the same purpose in ImageBlock, since this module has its information
    // at another place.
    constexpr uint32_t information_at = 200;
    add_drive(3);
    drive.software.operating_system.version = 0x5230;
    std::string image = image_bytes({parid::system_module_operating_system, 757, 0x5241, type});
    image[2] = 'O';
    // Tells the place set above. The cast is needed because 200 is more than a signed char can
    // hold; the byte stays 0xC8.
    image[39] = static_cast<char>(information_at);
    image[information_at + 4] = 0x52;
    image[information_at + 10] = 0x40;
    ImageBlock head;
    // The 512 tells where the module begins behind this head, so the head has to come first when
    // the two are joined below.
    head.byte(2, 'A').word(40, 512);
    plc.add({.name = "drx40sys", .version = 0x5240, .raw = head.bytes() + image});
    ASSERT_TRUE(start());
    EXPECT_EQ(drive.software.operating_system.version, 0x5241);
    EXPECT_EQ(drive.software.operating_system.length, 757u);
    EXPECT_EQ(axes[0]->network.phase, 90);
}

} // namespace
