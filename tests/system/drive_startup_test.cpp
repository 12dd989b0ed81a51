// Drives on a simulated POWERLINK bus, from power-on to cyclic operation and back.

#include "emulation_config.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "power_and_status.h"
#include "powerlink.h"
#include "runtime/module_image.h"
#include "support/drive_images.h"
#include "support/drive_network.h"
#include "support/drive_startup.h"
#include "support/network_trace_reader.h"

#include <gmock/gmock.h>

using namespace test_support;
using testing::ElementsAre;

namespace
{

// Trace id under which the phase of a node is looked up. The traced values are read as uint8_t,
// for real and emulated drives alike.
constexpr uint16_t net_phase = 65449;

TEST_F(DriveStartup, ColdStartGoesThroughAllPhases)
{
    add_drive(3);
    // Both modules are listed for the drive type of the fixture and have to be added before
    // start(), which is when the controller looks for them.
    plc.add(system_module("drx40bsl", 0x2400, {{parid::system_module_boot_loader, 8192, 0x2400, type}}));
    plc.add(
        system_module("drx40sys", 0x5240, {{parid::system_module_operating_system, 65536, 0x5240, type}}));
    ASSERT_TRUE(start());

    // The whole sequence counts, and it does not rise steadily: 20 comes before 10. Sorting the
    // values or keeping only the highest would lose that step.
    EXPECT_THAT(traced_values<uint8_t>(node_information(3), net_phase),
                ElementsAre(1, 9, 20, 10, 31, 41, 50, 60, 70, 80, 90));
    EXPECT_EQ(axes[0]->network.initialised, 1);
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[0]->message.errors, 0);
    EXPECT_EQ(drive.get<uint32_t>(parid::stop_min_time_drive_event_bit), 8000u);
    EXPECT_EQ(plc.logbook().text(), "");
}

/// Frames that change the boot state, as they go to the drive, without their sequence numbers.
std::vector<std::string> boot_frames;

// Takes the place of plAcycWrite, so its signature has to stay the same: the cast to void* hides a
// mismatch from the compiler. Each frame is passed on unchanged, otherwise the drive would get no
// requests and the start would not finish. A frame needs at least two bytes, since one is cut off
// and the rest is indexed.
Status note_boot_frames(uint32_t handle, const void* frame, uint32_t length, uint32_t* written)
{
    // Byte 0 is skipped because a sequence number would differ from request to request and spoil
    // the comparison. After that, bytes[1] is byte 2 of the original frame.
    const std::string bytes(static_cast<const char*>(frame) + 1, length - 1);
    if (bytes[1] == '\x1A' || bytes[1] == '\x1B')
        boot_frames.push_back(bytes);
    return plAcycWrite(handle, frame, length, written);
}

TEST_F(DriveStartup, RequestsThatChangeTheBootState)
{
    add_drive(3);
    // The list belongs to the namespace, not to the fixture, so frames of an earlier run in the
    // same process would still be in it.
    boot_frames.clear();
    // Must be in place before start(), because the frames to be noted are sent during it.
    plc.replace("plAcycWrite", reinterpret_cast<void*>(note_boot_frames));
    ASSERT_TRUE(start());
    // The second frame ends with a zero byte. A plain literal would be cut off there, hence the
    // explicit length of 5.
    EXPECT_THAT(boot_frames, ElementsAre("\x01\x1A\x04", std::string("\x01\x1B\x04\x18\0", 5)));
}

// Loads and starts the controller itself instead of calling start(), because the progress has to
// be sampled while the start is running.
TEST_F(DriveStartup, ManagerShowsHowFarTheStartIs)
{
    add_drive(3);
    plc.load(modules);
    plc.start();
    const auto* global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
    // The first entry is given, so that back() is valid from the first sample on. The 1 in the
    // expected list is this entry.
    std::vector<uint8_t> progress = {1};
    ASSERT_TRUE(plc.run_until(
        [&] {
            // Only a new maximum is noted. Samples of 1, 9, 20, 10 would leave 1, 9, 20, so a step
            // backwards does not show here.
            if (global->startup_progress > progress.back())
                progress.push_back(global->startup_progress);
            return global->startup_done != 0;
        },
        60s));
    EXPECT_THAT(progress, ElementsAre(1, 9, 10, 50, 60, 70, 80, 90));
    EXPECT_EQ(axes[0]->network.initialised, 0) << "the axis shows it in the next cycle";
    plc.cycles(1);
    EXPECT_EQ(axes[0]->network.initialised, 1);
    EXPECT_EQ(axes[0]->network.phase, 90);
}

// One combination of the manager's control value and the state in which the drive is found, with
// the number of resets that must follow.
struct BootControl
{
    const char* name;
    const char* control; ///< of the manager
    uint16_t running;    ///< software of the drive when the controller starts
    // Expected writes of system_sw_reset, counted on the side of the drive until the start is
    // over.
    int resets;
};

class BootLoader : public DriveStartup, public testing::WithParamInterface<BootControl>
{};

// The drive has to reach phase 90 in every case; what differs is whether it is reset on the way.
TEST_P(BootLoader, IsEnteredWhenNecessary)
{
    add_drive(3).power_on(GetParam().running);
    const std::string control = GetParam().control;
    // The raw string ends inside the attribute, and the last piece closes its quotation mark: a
    // control of 0x4 gives NcManCtrl="0x4".
    plc.add(deployment_table("manager",
                             {R"(Type="ncMANAGER" AccessName="gManager" NcManCtrl=")" + control + "\""}));
    ASSERT_TRUE(start());
    EXPECT_EQ(drive.written(parid::system_sw_reset), GetParam().resets);
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[0]->message.errors, 0);
}

// With control 0 the state decides: 32 costs one reset, 16 none. 0x4 asks for a reset even in
// state 16, and 0x2 leaves it out even in state 32.
INSTANTIATE_TEST_SUITE_P(DriveStartup, BootLoader,
                         testing::Values(BootControl{"FromTheSystem", "0", 32, 1},
                                         BootControl{"Already", "0", 16, 0},
                                         BootControl{"OnceMore", "0x4", 16, 1},
                                         BootControl{"Never", "0x2", 32, 0}),
                         [](const auto& test) { return std::string(test.param.name); });

/// The first network protocol; the configuration wants a note of each repeated request.
TEST_F(DriveStartup, DriveThatMissesItsResetIsAskedAgain)
{
    // The last argument limits the refusal to one request. Without it the refusal has no end, as
    // in the case ResetIsRefusedForEver below.
    add_drive(3).refuse(parid::system_sw_reset, 7, 0, 1);
    bus.protocol_version = 1;
    configuration().note_boot_repeats = 1;
    ASSERT_TRUE(start());
    // The refused write counts as well: one refused and one accepted make 2.
    EXPECT_EQ(drive.written(parid::system_sw_reset), 2);
    EXPECT_EQ(axes[0]->network.phase, 90);
    // The drive is in phase 90 and still shows this number, so here it is a note and not the
    // reason for a failed start.
    EXPECT_EQ(axes[0]->message.shown.number, error::delay_before_reset);
}

TEST_F(DriveStartup, SilentStationDoesNotHoldUpTheOthers)
{
    add_drive(3);
    // The station stays in this state whatever the manager does. start() must succeed all the
    // same, as the common start ends once the wait for this station has run out.
    add_drive(4).force_state(6);
    ASSERT_TRUE(start());

    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[1]->network.phase, 0);
    EXPECT_EQ(axes[1]->message.shown.number, error::acyclic_enable_timeout);
    EXPECT_EQ(axes[1]->message.shown.info, 45u);
    // The order matters: first the cause, then the abort that follows from it. The axis goes on
    // showing the cause.
    EXPECT_THAT(traced_values<uint16_t>(node_error(4), parid::drive_error_record),
                ElementsAre(error::acyclic_enable_timeout, error::basis_init_aborted));
}

TEST_F(DriveStartup, DriveThatIsNeverSynchronousLeavesNoNoteInTheOthers)
{
    // The script runs when the request arrives, so everything before the change of the boot state
    // goes normally. Returning false leaves the answer to the simulated drive.
    add_drive(3).script(parid::system_change_boot_state, [&](const auto&, auto&) {
        drive.faults.lost_frames = 1'000'000;
        return false;
    });
    add_drive(4);
    // Needs a longer limit than usual, because the waits for drive 3 have to run out before the
    // common start is over.
    ASSERT_TRUE(start(100s));
    // Contains is enough here, since other errors may be recorded for the failing drive. The
    // strict check is the error count of 0 on its neighbour.
    EXPECT_THAT(traced_values<uint16_t>(node_error(3), parid::drive_error_record),
                testing::Contains(error::drive_not_synchronous));
    EXPECT_EQ(axes[0]->network.phase, 0);
    EXPECT_EQ(axes[1]->network.phase, 90);
    EXPECT_EQ(axes[1]->message.errors, 0);
}

TEST_F(DriveStartup, MissingStationIsKnownAtOnce)
{
    add_drive(3);
    add_drive(4).power_off();
    // The short limit is the actual check: waiting for the absent station until a timeout would
    // use up the 5 s.
    ASSERT_TRUE(start(5s));
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[1]->message.shown.number, error::powerlink_node_missing);
}

TEST_F(DriveStartup, StationThatTheNetworkDoesNotHaveIsReported)
{
    add_drive(3);
    // Created directly and not through add_drive(), so this axis is not in axes and is checked
    // through its own reference.
    auto& axis = powerlink_axis(plc, "gNowhere", bus, 9);
    platform::powerlink::driver().refused_actions[platform::pl_action::get_pdo_information] =
        platform::status::not_implemented; // else the layout of its frames is missed before
    ASSERT_TRUE(start());
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axis.network.phase, 0);
    EXPECT_EQ(axis.message.shown.number, error::powerlink_ident_failed);
}

TEST_F(DriveStartup, ControllerMayWaitForTheMachineToBeSwitchedOn)
{
    add_drive(3).power_off();
    // With this setting the start stays open while the only drive is off. By default it ends
    // without the missing station, as in MissingStationIsKnownAtOnce.
    configuration().network_startup = 2;
    // Running out of time is the expected result: the manager is still waiting after 20 s.
    ASSERT_FALSE(start(20s));
    drive.power_on();
    const auto* global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
    ASSERT_TRUE(plc.run_until([&] { return global->startup_done != 0; }, 20s));
    // The axis shows its new state a cycle later than startup_done, so the checks must not follow
    // at once.
    plc.cycles(2);
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[0]->message.errors, 0);
}

// The same setting as in the test before, but one of two drives is present. That is enough for the
// start to end, and the absent one is reported as missing.
TEST_F(DriveStartup, PatientStartDoesNotHoldRunningDrives)
{
    add_drive(3);
    add_drive(4).power_off();
    configuration().network_startup = 2;
    ASSERT_TRUE(start(20s));
    ASSERT_EQ(axes[0]->network.phase, 90);
    // The second start goes through the same patient mode with a drive already in operation, which
    // has to be in phase 90 afterwards.
    ASSERT_TRUE(restart(ncINIT));
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[1]->message.shown.number, error::powerlink_node_missing);
}

// The parameter is the action given to the network object to begin the start.
class RequestedStart : public DriveStartup, public testing::WithParamInterface<uint16_t>
{};

TEST_P(RequestedStart, BringsUpTheNetwork)
{
    add_drive(3);
    configuration().network_startup = network_startup_mode::on_request;
    // Nothing begins without a request, so the limit has to run out.
    ASSERT_FALSE(start(5s));
    EXPECT_EQ(axes[0]->network.initialised, 0);
    // A single axis cannot begin the start: its request is turned down until the network itself
    // has been told to come up.
    EXPECT_EQ(act(axes[0]->head, ncNETWORK, ncINIT), action_status::not_ready);

    auto* global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
    // The same subject as for the axis above, but addressed to the head of the network object,
    // which accepts it.
    EXPECT_EQ(act(global->head, ncNETWORK, GetParam()), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return global->startup_done != 0; }, 60s));
    plc.cycles(2);
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[0]->message.errors, 0);
}

INSTANTIATE_TEST_SUITE_P(Actions, RequestedStart, testing::Values(ncINIT, ncFIRST_INIT));

// The request must be made before the common start reaches the drive. start() would only return
// after that, so the controller is loaded and started by hand.
TEST_F(DriveStartup, DriveThatAsksForAStartOfItsOwnComesAfterTheOthers)
{
    add_drive(3);
    add_drive(4);
    plc.load(modules);
    plc.start();
    ASSERT_EQ(act(axes[1]->head, ncNETWORK, ncSINGLE_INIT), action_status::accepted);
    const auto* global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
    ASSERT_TRUE(plc.run_until([&] { return global->startup_done != 0; }, 60s));
    plc.cycles(2);
    EXPECT_EQ(axes[0]->network.initialised, 1);
    // The common start is done without this drive. Its own start follows, and the next wait covers
    // it.
    EXPECT_EQ(axes[1]->network.initialised, 0);
    EXPECT_TRUE(plc.run_until([&] { return axes[1]->network.initialised != 0; }, 60s));
    EXPECT_EQ(axes[1]->message.errors, 0);
}

/// The request of the common start is still open when the drive leaves it.
TEST_F(DriveStartup, DriveLeavesTheCommonStartWhileItIsAsked)
{
    add_drive(3);
    SimulatedDrive& other = add_drive(4);
    // A slow answer keeps the request open long enough for the action to arrive in between.
    other.faults.answer_cycles = 200;
    plc.load(modules);
    plc.start();
    // Waits until the drive has received a request. An action given earlier would not meet an open
    // one.
    ASSERT_TRUE(plc.run_until([&] { return !other.requests().empty(); }, 5s));
    ASSERT_EQ(act(axes[1]->head, ncNETWORK, ncSINGLE_INIT), action_status::accepted);
    // The slow answers stay in force for a while after the action, so that the open request is
    // dealt with under the same conditions. Only then does the drive become quick again.
    plc.run(500ms);
    other.faults.answer_cycles = 2;
    EXPECT_TRUE(plc.run_until([&] { return axes[1]->network.initialised != 0; }, 60s));
    EXPECT_EQ(axes[1]->message.errors, 0);
}

TEST_F(DriveStartup, SettingsOfAnAxisLeaveThoseOfTheConfigurationAlone)
{
    add_drive(3, R"(NetworkInit="BasisInitOn")");
    add_drive(4);
    // Holds for all axes. The attribute of the first axis must not displace it, so the count of
    // writes has to be 0 on both drives, with and without an attribute.
    configuration().keep_live_sign_time = 1;
    ASSERT_TRUE(start());
    plc.run(100ms);
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(drive.written(parid::live_sign_time), 0);
    EXPECT_EQ(bus.drive(4).written(parid::live_sign_time), 0);
}

TEST_F(DriveStartup, AxisOnAChannelThatTheDriveDoesNotHaveIsReported)
{
    add_drive(3);
    // Shares node 3 with the first axis. The drive itself starts, and only the axis with the
    // unsuitable channel may show an error, exactly once.
    auto& third = powerlink_axis(plc, "gThird", bus, 3, {.channel = 3, .simulation = "OFF"});
    ASSERT_TRUE(start());
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[0]->message.errors, 0);
    EXPECT_EQ(third.network.phase, 0);
    EXPECT_EQ(third.message.shown.number, error::axis_channel_not_on_drive);
    EXPECT_EQ(third.message.shown.info, 2u);
    EXPECT_EQ(third.message.errors, 1);
}

TEST_F(DriveStartup, CycleTimeModeIsForDrivesThatHaveIt)
{
    add_drive(3).type = 12;
    // Type 12 needs a drive that tells its layout; otherwise it stops with pdo_mapping_missing, as
    // a case of KindOfDrive shows.
    drive.layout.told = true;
    add_drive(4);
    // The interface record follows the header and one count record. The offset is right only as
    // long as nothing else is placed before the first interface.
    constexpr size_t first_interface = sizeof(nc_cfg_header) + sizeof(nc_cfg_count);
    // Changes the configuration module in place, so it has to happen before start(). The setting
    // applies to the interface and thus to both drives: the first takes it, the second reports
    // that it cannot.
    reinterpret_cast<nc_cfg_plk_if*>(&data_of("drx40cfg")[first_interface])->drive_cycle_mode = 1;
    ASSERT_TRUE(start());
    EXPECT_EQ(drive.get<uint8_t>(parid::drive_cycle_mode), 1);
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[1]->message.shown.number, error::cycle_time_change_not_allowed);
}

/// Data points of node 3 in the order of their creation, with their task class.
std::vector<std::string> data_points()
{
    std::vector<std::string> all;
    // Keeps the names that contain "1.3." and shortens them to the letter at index 1, the text
    // after the node and the task class. A Q point whose name ends in "1.3.0:SINT[12]" in class 1
    // becomes "Q0:SINT[12] 1".
    for (const auto& point : platform::powerlink::driver().data_points())
        if (const size_t node = point.name.find("1.3."); node != std::string::npos)
            all.push_back(point.name[1] + point.name.substr(node + 4) + " " +
                          std::to_string(point.task_class));
    return all;
}

TEST_F(DriveStartup, DataPointsOfTheBootLoaderAndOfTheOperatingSystem)
{
    add_drive(3);
    std::vector<std::string> before_system;
    // Takes the list at the moment the drive is asked to change its boot state, when only the
    // points for the boot loader may exist.
    drive.script(parid::system_change_boot_state, [&](const auto&, auto&) {
        before_system = data_points();
        return false;
    });
    ASSERT_TRUE(start());
    EXPECT_THAT(before_system, ElementsAre("Q0:SINT[12] 1", "I0:SINT[12] 1", "I12:SINT[4] 1"));
    // The three points of the boot loader stay at the front and keep their order. Those of the
    // operating system are appended, which makes eleven.
    EXPECT_THAT(data_points(),
                ElementsAre("Q0:SINT[12] 1", "I0:SINT[12] 1", "I12:SINT[4] 1", "I52:SINT[24] 1",
                            "I16:SINT[16] 1", "Q32:SINT[12] 1", "I76:SINT[12] 1", "I88:SINT[4] 1",
                            "I128:SINT[24] 1", "I92:SINT[16] 1", "INETTIME 1"));
}

TEST_F(DriveStartup, CyclicDataOfTheLibraryMayHaveATaskClassOfTheirOwn)
{
    add_drive(3, "PLCopen_CyclicData_TaskClass=\"1\"");
    // Must differ from the class 1 of the attribute, or the list could not show which points have
    // moved.
    configuration().nc_task_class = 2;
    modules.push_back("DRX40_MC");
    ASSERT_TRUE(start()) << plc.logbook().text();
    EXPECT_EQ(axes[0]->network.phase, 90);
    // Two points come with the library. Q12 with 20 bytes covers 12 to 31 and ends where Q32
    // begins; I32 covers 32 to 51, just before I52. They run in class 1, as does I16, while the
    // others follow the NC class.
    EXPECT_THAT(data_points(),
                ElementsAre("Q0:SINT[12] 2", "I0:SINT[12] 2", "I12:SINT[4] 2", "Q12:SINT[20] 1",
                            "I32:SINT[20] 1", "I52:SINT[24] 2", "I16:SINT[16] 1", "Q32:SINT[12] 2",
                            "I76:SINT[12] 2", "I88:SINT[4] 2", "I128:SINT[24] 2", "I92:SINT[16] 2",
                            "INETTIME 2"));
    EXPECT_TRUE(plc.logbook().has(10561, 0, "Drx40McCycTC1: PLCopen_CyclicData activated"));
}

TEST_F(DriveStartup, DataPointsOfTheSecondChannelAreCreatedOnce)
{
    add_drive(3);
    powerlink_axis(plc, "gSecond", bus, 3,
                   {.channel = 2, .simulation = "OFF", .attributes = "PLCopen_CyclicData_TaskClass=\"1\""});
    configuration().nc_task_class = 1;
    modules.push_back("DRX40_MC");
    ASSERT_TRUE(start()) << plc.logbook().text();
    const std::vector<std::string> points = data_points();
    // The parentheses matter: braces would make a vector of two iterators. The library's points of
    // the second channel fit between the others: Q44 follows the 12 bytes of Q32, and I108 with 20
    // bytes ends before I128.
    EXPECT_THAT(std::vector(points.end() - 8, points.end()),
                ElementsAre("Q32:SINT[12] 1", "I76:SINT[12] 1", "I88:SINT[4] 1", "Q44:SINT[20] 1",
                            "I108:SINT[20] 1", "I128:SINT[24] 1", "I92:SINT[16] 1", "INETTIME 1"));
    ASSERT_TRUE(restart(ncINIT_WITHOUT_DOWNLOAD));
    // The list is in order of creation, so a point created again by the restart would show up as
    // an extra entry.
    EXPECT_EQ(data_points(), points);
}

TEST_F(DriveStartup, RestartLeavesRunningDrivesAlone)
{
    add_drive(3);
    SimulatedDrive& late = add_drive(4);
    late.power_off();
    // Otherwise the late drive would be started as soon as it appears, and the restart would have
    // nothing left to do.
    configuration().automatic_startup = 0;
    ASSERT_TRUE(start());
    ASSERT_EQ(axes[1]->network.phase, 0);
    // Taken after the first start, because the counter of the simulated drive runs on from there.
    const int resets = drive.written(parid::system_sw_reset);

    late.power_on();
    plc.run(1s);
    // ncINIT brings in the late drive and leaves the running one without a reset.
    // ncINIT_WITHOUT_DOWNLOAD resets it, as the next test shows.
    ASSERT_TRUE(restart(ncINIT));
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(drive.written(parid::system_sw_reset), resets);
    EXPECT_EQ(axes[1]->network.phase, 90);
}

TEST_F(DriveStartup, RestartOfAllDrivesResetsThem)
{
    add_drive(3);
    ASSERT_TRUE(start());
    const int resets = drive.written(parid::system_sw_reset);
    ASSERT_TRUE(restart(ncINIT_WITHOUT_DOWNLOAD));
    EXPECT_EQ(drive.written(parid::system_sw_reset), resets + 1);
    EXPECT_EQ(axes[0]->network.phase, 90);
    EXPECT_EQ(axes[0]->message.errors, 0);
}

/// How a drive in operation comes to be left out of the next common start.
struct LeftOut
{
    // Settings of the second axis. They may already keep it out of the common start.
    const char* attributes;
    // Brings the drive into operation on its own, before the common start is repeated.
    uint16_t action;
};

class DriveLeftOut : public DriveStartup, public testing::WithParamInterface<LeftOut>
{};

/// It accepts commands until the start switches it off.
TEST_P(DriveLeftOut, EndsItsCommands)
{
    add_drive(3);
    add_drive(4, GetParam().attributes);
    ASSERT_TRUE(start());
    DRX40AXIS_typ& axis = *axes[1];
    ASSERT_EQ(act(axis.head, ncNETWORK, GetParam().action), action_status::accepted);
    // The drive is in operation now, so it accepts the parameter list although the next common
    // start will pass it over.
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 60s));

    uint32_t value = 0;
    // The list is long so that it is still being read when the restart comes. All 2000 entries
    // read the same parameter into the same variable, as the values do not matter.
    std::vector<par_entry_address> entries(2000, {parid::general_status, 0, &value});
    // The length is in bytes, not in entries. The list is handed over by address, so it, the
    // entries and the variable must live until the command has ended.
    McObjParArray list{.length = static_cast<uint32_t>(entries.size() * sizeof entries[0]),
                       .entries = entries.data(),
                       .mode = par_list_mode::address};
    axis.service.data_address = &list;
    ASSERT_EQ(act(axis.head, ncPAR_LIST, ncREAD), action_status::accepted);
    ASSERT_TRUE(restart(ncINIT_WITHOUT_DOWNLOAD));
    // The command has to end with an error. Left open, it would keep whoever waits for it waiting.
    EXPECT_EQ(list.error, 1);
    EXPECT_EQ(axes[0]->network.initialised, 1);
}

// The names come from the index, because the attributes contain characters that a test name may
// not have.
INSTANTIATE_TEST_SUITE_P(ACommonStart, DriveLeftOut,
                         testing::Values(LeftOut{R"(NetworkInit="BasisInitOff")", ncINIT},
                                         LeftOut{"", ncSINGLE_INIT}),
                         [](const auto& test) { return test.index == 0 ? "ByConfiguration" : "ByRequest"; });

TEST_F(DriveStartup, DriveThatReturnsIsStartedAgain)
{
    add_drive(3);
    ASSERT_TRUE(start());
    drive.power_off();
    // Waits until the loss has been noticed. The old state would otherwise satisfy the later wait
    // for initialised.
    ASSERT_TRUE(plc.run_until([&] { return axes[0]->network.phase == 0; }, 1s));
    plc.run(5s);
    drive.power_on();
    EXPECT_TRUE(plc.run_until([&] { return axes[0]->network.initialised != 0; }, 30s));
    EXPECT_EQ(axes[0]->network.phase, 90);
}

// The drive that is mounted instead of the first one. It is the same simulated object with another
// type and serial number.
struct ExchangedDrive
{
    const char* name;
    uint8_t type;
    uint16_t boot_state; ///< in which it answers first
};

class DriveExchange : public DriveStartup, public testing::WithParamInterface<ExchangedDrive>
{};

/// A drive with one channel was mounted by mistake.
TEST_P(DriveExchange, BringsTheSecondAxis)
{
    add_drive(3).type = 4;
    auto& second = powerlink_axis(plc, "gSecond", bus, 3, {.channel = 2, .simulation = "OFF"});
    modules.push_back("DRX40_MC");
    ASSERT_TRUE(start());
    EXPECT_EQ(second.message.shown.number, error::axis_channel_not_on_drive);
    // live_sign_time is written once when the parameters are sent, so its count tells how often
    // that has happened.
    const int parameters_sent = drive.written(parid::live_sign_time);

    drive.power_off();
    plc.run(1s);
    drive.type = GetParam().type;
    drive.layout.told = drive.type == 12; // it has no usual layout
    // Makes it a different drive for the manager. It is changed while the power is off, as in a
    // real exchange.
    ++drive.hardware[0].serial_number;
    drive.power_on(GetParam().boot_state);
    ASSERT_TRUE(plc.run_until([&] { return second.network.initialised != 0; }, 30s));
    // Exactly one more, although two axes share the drive: the parameters are sent once for the
    // exchange.
    EXPECT_EQ(drive.written(parid::live_sign_time), parameters_sent + 1);

    // The second axis still has its error from the first start, so it is reset before it is
    // switched on.
    MC_Reset_typ reset{.Axis = &second, .Execute = true};
    MC_Power_typ power{.Axis = &second};
    // The program holds references to the two function blocks and calls both in every cycle of
    // task class 2.
    plc.program(2, [&] {
        plc.call(reset);
        plc.call(power);
    });
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 1s));
    power.Enable = true;
    EXPECT_TRUE(plc.run_until([&] { return power.Status; }, 10s)) << power.ErrorID;
    // Ends the calls before reset and power go out of scope.
    plc.stop();
}

INSTANTIATE_TEST_SUITE_P(
    ForOne, DriveExchange,
    testing::Values(ExchangedDrive{"ThatWaitsForItsSystem", 8, platform::powerlink::boot_state::boot_loader},
                    ExchangedDrive{"ThatRuns", 8, platform::powerlink::boot_state::operating_system},
                    ExchangedDrive{"WithALayoutOfItsOwn", 12, platform::powerlink::boot_state::boot_loader}),
    [](const auto& test) { return test.param.name; });

// The same drive returns with its serial number unchanged. One refused reading is enough for its
// parameters to be sent once more.
TEST_F(DriveStartup, DriveThatCannotBeTakenOverGetsItsParametersAgain)
{
    add_drive(3);
    ASSERT_TRUE(start());
    const int parameters_sent = drive.written(parid::live_sign_time);
    drive.power_off();
    ASSERT_TRUE(plc.run_until([&] { return axes[0]->network.phase == 0; }, 1s));
    // Set while the drive is off, so that the refusal meets the first reading after its return.
    drive.refuse(parid::general_status, 7, 0, 1);
    drive.power_on();
    ASSERT_TRUE(plc.run_until([&] { return axes[0]->network.initialised != 0; }, 30s));
    EXPECT_EQ(drive.written(parid::live_sign_time), parameters_sent + 1);
}

/// It is lost again while it is asked who it is.
TEST_F(DriveStartup, SpareDriveWithALooseContactGetsItsParameters)
{
    add_drive(3);
    ASSERT_TRUE(start());
    const int parameters_sent = drive.written(parid::live_sign_time);
    drive.power_off();
    ASSERT_TRUE(plc.run_until([&] { return axes[0]->network.phase == 0; }, 1s));
    ++drive.hardware[0].serial_number;
    // Limits the loss to the first question. Without it the drive would vanish at each new attempt
    // and the start would not come to an end.
    bool asked = false;
    drive.script(parid::fb_eprom_id, [&](const auto&, auto&) {
        if (!asked)
            drive.force_state(platform::powerlink::node_state::absent);
        asked = true;
        return false;
    });
    drive.power_on();
    ASSERT_TRUE(plc.run_until([&] { return asked; }, 20s));
    // The drive stays away for a while, so that the manager meets the loss in the middle of its
    // questions.
    plc.run(700ms);
    drive.release_state();
    ASSERT_TRUE(plc.run_until([&] { return axes[0]->network.initialised != 0; }, 60s));
    // The interrupted attempt must neither suppress the parameters nor send them twice.
    EXPECT_EQ(drive.written(parid::live_sign_time), parameters_sent + 1);
}

TEST_F(DriveStartup, OneDriveIsStartedOnRequest)
{
    add_drive(3);
    add_drive(4);
    ASSERT_TRUE(start());
    const int resets = drive.written(parid::system_sw_reset);
    ASSERT_EQ(act(axes[0]->head, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD), action_status::accepted);
    // Waits for the drive to leave operation first; the next wait would otherwise be met by the
    // state before the action.
    ASSERT_TRUE(plc.run_until([&] { return axes[0]->network.initialised == 0; }, 1s));
    EXPECT_EQ(axes[1]->network.phase, 90);
    ASSERT_TRUE(plc.run_until([&] { return axes[0]->network.initialised != 0; }, 30s));
    EXPECT_EQ(drive.written(parid::system_sw_reset), resets + 1);
}

// A variant of the drive and what the axis shows after the start. An error of 0 means that the
// drive has to start.
struct DriveKind
{
    const char* name;
    // Called after add_drive() and before start(). As a plain function pointer it takes only
    // lambdas without captures, so a case reaches the drive through the argument.
    void (*prepare)(SimulatedDrive& drive);
    uint16_t error;
    uint32_t info;
};

class KindOfDrive : public DriveStartup, public testing::WithParamInterface<DriveKind>
{};

TEST_P(KindOfDrive, StartsOrSaysWhyNot)
{
    add_drive(3);
    GetParam().prepare(drive);
    ASSERT_TRUE(start());
    EXPECT_EQ(axes[0]->message.shown.number, GetParam().error);
    EXPECT_EQ(axes[0]->message.shown.info, GetParam().info);
    EXPECT_EQ(axes[0]->network.phase, GetParam().error == 0 ? 90 : 0);
    // The type is shown only for a drive that has started, but the version is also expected after
    // a failure.
    EXPECT_EQ(axes[0]->hw_info.drive_type, GetParam().error == 0 ? drive.type : 0);
    EXPECT_EQ(axes[0]->head.drive_version, drive.software.operating_system.version);
}

// The two version cases lie next to each other: 0x524F starts, and 0x5250 is rejected with its own
// value as info.
INSTANTIATE_TEST_SUITE_P(
    DriveStartup, KindOfDrive,
    testing::Values(DriveKind{"TellsModulesOverCyclicChannel",
                              [](SimulatedDrive& drive) { drive.has_identification = false; }, 0, 0},
                    DriveKind{"TellsModulesOverAcyclicChannel",
                              [](SimulatedDrive& drive) {
                                  drive.has_identification = false;
                                  // Closes the way over the cyclic channel too, so the modules
                                  // have to be asked for acyclically.
                                  drive.station_value = 0;
                              },
                              0, 0},
                    DriveKind{"OfTheFirstFamily",
                              [](SimulatedDrive& drive) {
                                  drive.has_identification = false;
                                  drive.station_value = 0;
                                  drive.type = 1;
                                  drive.software.boot_loader.version = 1154;
                              },
                              0, 0},
                    DriveKind{"WithoutOperatingSystem",
                              [](SimulatedDrive& drive) { drive.software.operating_system = {}; },
                              error::no_operating_system_on_drive, 0},
                    DriveKind{"WithoutOperatingSystemAndIdentification",
                              [](SimulatedDrive& drive) {
                                  drive.software.operating_system = {};
                                  drive.has_identification = false;
                              },
                              error::no_operating_system_on_drive, 0},
                    DriveKind{"WithOlderRevision",
                              [](SimulatedDrive& drive) { drive.software.operating_system.version = 0x524F; },
                              0, 0},
                    DriveKind{"WithOtherVersion",
                              [](SimulatedDrive& drive) { drive.software.operating_system.version = 0x5250; },
                              error::drive_system_version_incompatible, 0x5250},
                    DriveKind{"ThreeChannelsWithoutMapping", [](SimulatedDrive& drive) { drive.type = 12; },
                              error::pdo_mapping_missing, 12},
                    DriveKind{"ThreeChannelsWithMapping",
                              [](SimulatedDrive& drive) {
                                  drive.type = 12;
                                  // The only difference to the case before, which fails without
                                  // it.
                                  drive.layout.told = true;
                              },
                              0, 0}),
    [](const auto& test) { return std::string(test.param.name); });

// Unlike DriveKind, this gives the phase separately, because a drive with a note may still reach
// 90.
struct SlowDrive
{
    const char* name;
    void (*prepare)(SimulatedDrive& drive);
    uint16_t note;
    uint32_t info;
    uint8_t phase;
};

/// Every wait has an end, and what it leaves is a note: the drive may work all the same.
class SlowStart : public DriveStartup, public testing::WithParamInterface<SlowDrive>
{
protected:
    // A cycle of 10 ms for the NC task and for the network keeps the long waits affordable: 400 s
    // are 40000 cycles.
    SlowStart() : DriveStartup(10ms, 10ms) {}
};

TEST_P(SlowStart, EndsWithANote)
{
    add_drive(3);
    GetParam().prepare(drive);
    // The limit has to be longer than the longest wait under test, since start() must end by
    // itself.
    ASSERT_TRUE(start(400s));
    EXPECT_EQ(axes[0]->message.shown.number, GetParam().note);
    EXPECT_EQ(axes[0]->message.shown.info, GetParam().info);
    EXPECT_EQ(axes[0]->network.phase, GetParam().phase);
}

// The start time is in microseconds: 60000000 are 60 s, which the manager waits out without a
// note. Of the cases with a note, only the encoder's ends in phase 90.
INSTANTIATE_TEST_SUITE_P(
    DriveStartup, SlowStart,
    testing::Values(
        SlowDrive{"StationStartsForAMinute", [](auto& drive) { drive.start_time = 60'000'000; }, 0, 0, 90},
        SlowDrive{"StationStartsForEver", [](auto& drive) { drive.force_state(2); },
                  error::acyclic_enable_timeout, 120, 0},
        SlowDrive{"ResetIsRefusedForEver", [](auto& drive) { drive.refuse(parid::system_sw_reset, 7); },
                  error::boot_state_wrong_after_reset, 32, 0},
        SlowDrive{"EncoderIsNeverInitialised",
                  [](auto& drive) {
                      drive.script(parid::general_status, [](const auto&, auto& answer) {
                          // Returning true sends this answer in place of the drive's own. The
                          // status therefore stays the same at every reading, until the wait runs
                          // out.
                          answer.data = {0x21, 0, 0, 0};
                          return true;
                      });
                  },
                  error::parameter_enable_timeout, 0x20, 90},
        SlowDrive{"StationIsNeverCyclic",
                  [](SimulatedDrive& drive) {
                      drive.station_value = 0; // nor is its boot loader asked over the cyclic channel
                      // The script outlives this function, but the captured reference is to the
                      // drive of the fixture and not to a local variable.
                      drive.script(parid::system_change_boot_state, [&drive](const auto&, auto&) {
                          drive.force_state(4);
                          return false;
                      });
                  },
                  error::startup_cyclic_enable_timeout, 45, 0}),
    [](const auto& test) { return std::string(test.param.name); });

/// The NC task is faster than the network: most of its cycles bring no frame.
class SlowNetwork : public DriveStartup
{
protected:
    // The first time is the cycle of the NC task, the second that of the network.
    SlowNetwork() : DriveStartup(1ms, 2ms) {}
};

TEST_F(SlowNetwork, DriveStaysInOperation)
{
    add_drive(3);
    ASSERT_TRUE(start());
    plc.run(1s);
    EXPECT_EQ(axes[0]->network.phase, 90);
    // A single lost frame has to be tolerated.
    drive.faults.lost_frames = 1;
    plc.run(100ms);
    EXPECT_EQ(axes[0]->network.phase, 90);
    // Ten frames at 2 ms are 20 ms without data, just the time that runs next. This is too long,
    // and the drive must drop out of operation.
    drive.faults.lost_frames = 10;
    plc.run(20ms);
    EXPECT_EQ(axes[0]->network.phase, 0);
    EXPECT_THAT(traced_values<uint16_t>(node_error(3), parid::drive_error_record),
                testing::Contains(error::cyclic_frames_missing));
}

TEST_F(DriveStartup, AnswerToAnEarlierRequestIsNotTaken)
{
    add_drive(3);
    ASSERT_TRUE(start());
    // Set directly in the drive and different from the 0 in the variable, so a value taken from a
    // wrong answer would be seen.
    drive.set<uint32_t>(parid::max_speed_positive, 4711);
    uint32_t value = 0;
    nc_service_req& service = axes[0]->service;
    service.par_id = parid::max_speed_positive;
    service.data_address = &value;
    drive.faults.stale_sequence = true;
    ASSERT_EQ(act(axes[0]->head, ncSERVICE, ncREAD), action_status::accepted);
    plc.run(20ms); // the manager waits for 32 ms
    EXPECT_EQ(service.answer, service_answer::pending);
    EXPECT_EQ(value, 0u);
    drive.faults.stale_sequence = false;
    // 20 ms and 10 ms make 30 ms, still within the wait of 32 ms. The right answer therefore
    // completes the first request without a new one.
    plc.run(10ms);
    // A finished request shows the parameter number as its answer.
    EXPECT_EQ(service.answer, parid::max_speed_positive);
    EXPECT_EQ(value, 4711u);

    drive.faults.silent = true;
    ASSERT_EQ(act(axes[0]->head, ncSERVICE, ncREAD), action_status::accepted);
    // The limit of 50 ms leaves room for the wait of 32 ms, which the message gives in
    // microseconds as 32000.
    ASSERT_TRUE(plc.run_until([&] { return axes[0]->message.errors != 0; }, 50ms));
    EXPECT_EQ(axes[0]->message.shown.number, error::cyclic_read_timeout);
    EXPECT_EQ(axes[0]->message.shown.info, 32000u);
}

/// A second network is there, so that something can go on.
TEST_F(DriveStartup, FailedInterfaceKeepsOnlyItsOwnDrivesOut)
{
    add_drive(3);
    PlkBus& second = plc.bus("IF2", 2ms);
    // This drive does not come from add_drive(), so it is given the type of the fixture here. It
    // has the same node number as the first one, and only the interface tells them apart.
    second.drive(3).type = type;
    auto& other = powerlink_axis(plc, "gOther", second, 3);
    bus.state = 15;
    ASSERT_TRUE(start());
    EXPECT_EQ(axes[0]->message.shown.number, error::powerlink_interface_fatal);
    EXPECT_EQ(axes[0]->network.phase, 0);
    EXPECT_EQ(other.network.phase, 90);
    EXPECT_THAT(plc.logbook().text(), testing::HasSubstr("error: IF1\n10560 (0) error: Fatal PlkIf Error"));
}

TEST_F(DriveStartup, EmulatedDriveGoesThroughItsPhases)
{
    auto& axis = emulated_axis(plc, "gEmulated");
    plc.load({"DRX40MAN", "DRX40PXC"});
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 10s)) << plc.logbook().text();
    // Emulated drives are traced under 2006000 plus their node. Compared with the cold start of a
    // real drive, 20, 31 and 41 are absent.
    EXPECT_THAT(traced_values<uint8_t>(2006000 + axis.head.node, net_phase),
                ElementsAre(1, 9, 10, 50, 60, 70, 80, 90));
    EXPECT_EQ(axis.hw_info.drive_type, drive_type::emulated);
    EXPECT_EQ(axis.message.errors, 0);
}

/// Emulated drives on two interfaces whose task classes a test chooses.
class EmulatedClasses : public testing::Test
{
protected:
    // Class of the NC task. The tests put an interface into this class or into another one.
    static constexpr uint8_t nc_class = 2;

    // Returns a copy of section 2 of a module, zero bytes included, so that it can be cut and
    // extended without touching the image. The module has to exist, as the result of find() is
    // used directly.
    std::string text_of(const char* module)
    {
        void* const image = plc.modules().find(module)->image;
        uint32_t start = 0, length = 0;
        platform::ImageReader(image).section(2, start, length);
        return {static_cast<char*>(image) + start, length};
    }

    // Builds a configuration with two emulated interfaces out of the one with a single interface,
    // moves one axis to the second and waits until both axes are initialised. Returns false if
    // that takes longer than 10 s.
    bool start(uint8_t first_class, uint8_t second_class)
    {
        // The configuration ends with the one interface that all emulated axes have got.
        std::string data = text_of("drx40cfg");
        nc_cfg_pxc_if interface;
        // The record ends at the last multiple of 4, so odd bytes at the end are left out: a size
        // of 103 counts as 100. The name is checked below to make sure that the place is right.
        const size_t place = data.size() / 4 * 4 - sizeof interface;
        std::memcpy(&interface, data.data() + place, sizeof interface);
        EXPECT_STREQ(interface.name, "EMU1");
        data.resize(place);
        // The last byte before the records takes their number, which rises to 2 with the two added
        // below.
        data[place - 1] = 2;
        const auto add_interface = [&](char number, uint8_t task_class) {
            // Only the digit changes, "EMU1" to "EMU2". The rest of the record is copied from the
            // original interface.
            interface.name[3] = number;
            interface.task_class = task_class;
            data.append(reinterpret_cast<const char*>(&interface), sizeof interface);
        };
        add_interface('1', first_class);
        add_interface('2', second_class);
        // Done after the records have been appended, because appending may move the text and make
        // an earlier pointer invalid.
        reinterpret_cast<nc_cfg_header*>(data.data())->nc_task_class = nc_class;
        std::string deployment = text_of("map2");
        // The new name is as long as the old one, so nothing else in the table moves.
        deployment.replace(deployment.find("EMU1"), 4, "EMU2");
        plc.add({.name = "drx40cfg", .nc_type = data_module_type::configuration, .sections = {{2, data}}});
        plc.add({.name = "map2", .nc_type = data_module_type::deployment, .sections = {{2, deployment}}});
        plc.load({"DRX40MAN", "DRX40PXC"});
        plc.start();
        return plc.run_until([&] { return first.network.initialised && second.network.initialised; }, 10s);
    }

    // Must be declared before the two axes, which are created with it. Their creation also
    // provides the modules that start() reads and changes.
    Controller plc;
    DRX40AXIS_typ& first = emulated_axis(plc, "gFirst");
    DRX40AXIS_typ& second = emulated_axis(plc, "gSecond");
};

// Neither interface runs in the NC class 2.
TEST_F(EmulatedClasses, BothInOneOtherClass)
{
    EXPECT_TRUE(start(1, 1)) << plc.logbook().text() << first.message.shown.number;
    plc.run(100ms);
    EXPECT_EQ(first.network.phase, 90);
}

// One interface shares the NC class 2 while the other runs in class 1, so both kinds have to work
// side by side.
TEST_F(EmulatedClasses, EachCopyInItsOwnClass)
{
    EXPECT_TRUE(start(nc_class, 1)) << plc.logbook().text() << first.message.shown.number
                                    << second.message.shown.number;
    plc.run(100ms);
    EXPECT_EQ(first.network.phase, 90);
    EXPECT_EQ(second.network.phase, 90);
}

/// Stands in for the module that simulates real drives: it answers every request of its axes.
class SimulationModule
{
public:
    explicit SimulationModule(Controller& plc)
    {
        // The callbacks below are plain function pointers and cannot carry an object, so they find
        // it here. Only one simulation can be in use at a time.
        current = this;
        plc.add(ModuleImage{.name = "drx40sim", .version = 0x5240});
        // The manager has laid out its records, and no drive has been started yet.
        plc.before("GetTaskclassCycleTime", 1, [this, &plc] {
            configuration = plc.nc<PXC_NcCfg>(0x8000, 0xFFFF, 0xFFF1, 1);
            // The manager calls this to start the simulation. It registers the cyclic function and
            // returns 0 for success.
            configuration->start = [](PXC_NcCfg* cfg, PXC_NcCfg*, const char*, uint32_t) -> uint16_t {
                cfg->cyclic = [] { current->run(); };
                return 0;
            };
        });
    }

    // Null until the hook in the constructor has run.
    PXC_NcCfg* configuration = nullptr;
    std::vector<int> cyclic_requests; ///< channel x 10000 + parameter

private:
    // Runs in every cycle and serves both ways for each axis: the mailbox for acyclic requests and
    // the channel in the cyclic data. Only the first interface is looked at.
    void run()
    {
        for (uint16_t i = 0; i < configuration->axis_count; ++i) {
            PXC_NcCfg_Axis& axis = configuration->interfaces[0].axes[i];
            answer(axis);
            const cyc_par_chan& request = axis.output->request;
            // Equal sequence numbers mean that the request has been answered. Copying the whole
            // request below makes them equal, so each request is noted once.
            if (request.sequence == axis.input->response.sequence)
                continue;
            // Channels count from 0 here: 110 is parameter 110 of the first channel, and 11051 is
            // parameter 1051 of the second.
            cyclic_requests.push_back(axis.sim.channel * 10000 + request.par_id);
            axis.input->response = request;
        }
    }

    void answer(PXC_NcCfg_Axis& axis)
    {
        // Waits until the previous response has been fetched, so that it is not overwritten.
        if (!axis.mailbox_request->pending || axis.mailbox_response->ready)
            return;
        const acyc_par_frame& request = axis.mailbox_request->request;
        acyc_par_frame& response = axis.mailbox_response->response;
        // The response starts as an echo, so it carries the identification of its request. Only a
        // reading of the boot state gets data of its own.
        response = request;
        if (request.par_id == parid::system_change_boot_state)
            boot_state = 32;
        if (request.par_id == parid::boot_state)
            std::memcpy(response.data, &boot_state, sizeof boot_state);
        axis.mailbox_response->response_length = 12;
        axis.mailbox_request->pending = 0;
        // Set last, when the data and the length are complete.
        axis.mailbox_response->ready = 1;
    }

    static SimulationModule* current;
    // One state for all axes, as they share a drive. It goes from 16 to 32 with the first request
    // to change it, whatever that asks for.
    uint16_t boot_state = 16;
};
SimulationModule* SimulationModule::current = nullptr;

class SimulatedNode : public DriveStartup
{
protected:
    SimulatedNode()
    {
        // Both channels belong to node 3. The axes are entered directly, so axes[0] is channel 1
        // and axes[1] is channel 2.
        for (uint16_t channel : {1, 2})
            axes.push_back(&powerlink_axis(plc, "gSim" + std::to_string(channel), bus, 3,
                                           {.channel = channel, .simulation = "COMPLETE"}));
    }
};

TEST_F(SimulatedNode, RunsWithoutTheNetwork)
{
    // Has to exist before start(), as it adds the module and the hook that the manager meets while
    // starting.
    SimulationModule simulation(plc);
    ASSERT_TRUE(start());
    // The drive on the simulated bus must not be asked anything: the answers come from the module
    // alone.
    EXPECT_EQ(drive.requests().size(), 0u);
    for (const DRX40AXIS_typ* axis : axes) {
        EXPECT_EQ(axis->network.phase, 90);
        EXPECT_EQ(axis->hw_info.drive_type, drive_type::simulated);
        EXPECT_EQ(axis->message.errors, 0);
    }
    // Each channel is told that it is simulated; the second one also has to be started.
    EXPECT_THAT(simulation.cyclic_requests, testing::IsSupersetOf({110, 11051, 10110}));
}

TEST_F(SimulatedNode, NeedsTheSimulationModule)
{
    // The start itself succeeds without the module; the axis and the logbook tell what is missing.
    ASSERT_TRUE(start());
    EXPECT_EQ(axes[0]->message.shown.number, error::simulation_object_missing);
    EXPECT_TRUE(plc.logbook().has(10560, 0, "SIM object 'drx40sim' does not exist"));
}

} // namespace
