// How the manager finds its way to the drives: timing of requests, places in the frames, broadcast channel, and what an
// emulated axis gets in place of a network.

#include "actions.h"
#include "core/channels/emulation_mailbox.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "network/interfaces/broadcast_channel.h"
#include "network/interfaces/data_points.h"
#include "network/interfaces/interface_setup.h"
#include "network/interfaces/node_access.h"
#include "network/interfaces/safety_frames.h"
#include "network/interfaces/virtual_interfaces.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

using testing::ElementsAre;

/// One real drive on a simulated bus.
class RealNode : public testing::Test
{
protected:
    // The bus belongs to the simulated controller in drive, so drive must be declared, and thereby
    // built, before it. The interface records are members too, and the manager only gets their
    // addresses.
    explicit RealNode(std::chrono::microseconds cycle = std::chrono::milliseconds(2))
        : bus(drive.plc.bus("IF1", cycle))
    {
        bus.drive(3).type = 12;
        std::strcpy(configuration.name, "IF1");
        drive.manager.interfaces.powerlink_count = 1;
        drive.manager.interfaces.powerlink = &configuration;
        drive.manager.network_coupling.interfaces = &interface;
        drive.manager.network_coupling.powerlink = &broadcast;
        // As with the other calls checked this way, a true result means failure.
        EXPECT_FALSE(nc_net_read_plk_fkt(drive.manager));
        for (channel_record& channel : node.channel_state)
            channel.exists = 1;
    }

    ManagedDrive drive{ManagedDrive::powerlink_kind};
    drive_node& node = drive.node;
    bench::PlkBus& bus;
    nc_cfg_plk_if configuration{};
    nc_plk_if_info interface {};
    nc_bcast_if broadcast{};
};

// The first four fields set up the network and the station; the last three are the values expected
// from them.
struct Timing
{
    uint32_t network_us;
    uint32_t node_us;
    uint32_t prescale;
    uint32_t station_flags;
    uint16_t delay;
    uint16_t timeout;
    uint32_t acyclic_us;
};

class NodeTiming : public RealNode, public testing::WithParamInterface<Timing>
{
protected:
    // The base class needs the cycle time while it is being built. GetParam is static, so it can
    // be called this early.
    NodeTiming() : RealNode(std::chrono::microseconds(GetParam().network_us)) {}
};

TEST_P(NodeTiming, FollowsTheNetwork)
{
    const Timing& expected = GetParam();
    node.cycle_us = expected.node_us;
    bus.prescale = expected.prescale;
    bus.drive(3).station_flags = expected.station_flags;
    // The interface comes first, then the identification of the stations, and the node's timing
    // last, because it depends on both.
    ASSERT_FALSE(nc_net_if_init(drive.manager, 0));
    nc_net_GetPlActionIdentAllNcMod(drive.manager);
    nc_err_rec error{};
    ASSERT_FALSE(nc_net_properties_NcMod(node, error));
    EXPECT_EQ(node.cyclic_response_delay, expected.delay);
    EXPECT_EQ(node.cyclic_timeout_cycles, expected.timeout);
    EXPECT_EQ(node.acyclic_timeout_us, expected.acyclic_us);
    ASSERT_FALSE(nc_net_properties_NcMod(node, error)); // with each start of the drive there is a cycle more
    // A station with the flag set is served only once in prescale cycles. In the fourth row a
    // further start thus adds 4 * 2000 = 8000 us, in the fifth, without the flag, just 2000 us.
    const uint32_t turn = expected.station_flags != 0 ? expected.prescale : 1;
    EXPECT_EQ(node.acyclic_timeout_us, expected.acyclic_us + turn * expected.network_us);
}

// The fourth and fifth rows differ only in the station flags. The multiplexed station gets 26
// cycles in place of 16, and 6000 us more for acyclic requests, which is three further cycles.
INSTANTIATE_TEST_SUITE_P(Network, NodeTiming,
                         testing::Values(Timing{2000, 2000, 1, 0, 3, 16, 802000},
                                         Timing{400, 800, 1, 0, 2, 11, 416400},
                                         Timing{10000, 10000, 1, 0, 3, 16, 5530000},
                                         Timing{2000, 2000, 4, 0x20, 9, 26, 808000},
                                         Timing{2000, 2000, 4, 0, 3, 16, 802000}));

// Network cycle.

TEST_F(RealNode, NetworkCycleNeedsAnIntegralRatio)
{
    drive.axis_object.deployed = 1;
    drive.manager.network_cycle.enabled = 1;
    // 3000 us against a network cycle of 2000 us is no whole ratio in either direction.
    drive.manager.network_cycle.tick_us = 3000;
    drive.manager.network_cycle.mode = 2;
    interface.cycle_us = 2000;
    // The call itself succeeds. The network cycle just stays off for this node, and the axis shows
    // the reason with the tick as info.
    EXPECT_FALSE(nc_net_if_init_nc_net_cyc(drive.manager, interface, "IF1"));
    EXPECT_EQ(node.net_cycle_enabled, 0);
    EXPECT_EQ(drive.axis().message.shown.number, error::cycle_ratio_not_integral);
    EXPECT_EQ(drive.axis().message.shown.info, 3000u);

    // 2000 / 400 = 5, a whole ratio, so the same interface is now accepted.
    drive.manager.network_cycle.tick_us = 400;
    EXPECT_FALSE(nc_net_if_init_nc_net_cyc(drive.manager, interface, "IF1"));
    EXPECT_EQ(node.net_cycle_enabled, 1);
    EXPECT_EQ(interface.network_cycle_us, 400u);
}

TEST_F(RealNode, MultiplexedStationHasTimeForItsAnswers)
{
    drive.manager.network_cycle.enabled = 1;
    drive.manager.network_cycle.tick_us = 400;
    drive.manager.network_cycle.mode = 2;
    node.cycle_us = 2000;
    // Every fourth cycle of 2000 us belongs to the station, so its turn comes once in 8000 us.
    bus.prescale = 4;
    bus.drive(3).station_flags = 0x20;
    ASSERT_FALSE(nc_net_if_init(drive.manager, 0));
    nc_net_GetPlActionIdentAllNcMod(drive.manager);
    nc_err_rec error{};
    ASSERT_FALSE(nc_net_properties_NcMod(node, error));
    EXPECT_EQ(node.net_cycle_enabled, 1);
    // 26 * 2000 us = 52000 us, and 52000 / 400 = 130.
    EXPECT_EQ(node.net_cycle_timeout, 130) << "26 cycles of 2000 us, counted in cycles of 400 us";
    // 40 * 400 us = 16000 us, the time of two turns.
    EXPECT_EQ(node.net_cycle_factor, 40) << "every second turn, one turn in 8000 us";
}

// Frames.

TEST_F(RealNode, MappedObjectsReplaceTheBasicLayout)
{
    auto& layout = bus.drive(3).layout;
    layout.told = true;
    // Each object is given as offset and length in bytes.
    layout.channel[1].output[0] = {100, 12};
    layout.channel[1].input[2] = {200, 200}; // longer than its place in the image
    // The third channel loses its input objects, so it cannot be served.
    layout.channel[2].input = {};
    drive.axis_object.depl_rec = nullptr;
    // A pointer to an unrelated object that must never be followed. It marks the channel as
    // deployed, so that its missing objects count as an error.
    node.first_object[2].depl_rec = reinterpret_cast<nc_depl_rec*>(&node); // only its presence counts
    drive.plc.start();
    drive.plc.run(std::chrono::milliseconds(100));

    nc_err_rec error{};
    ASSERT_FALSE(nc_net_Init_PDO_Mapping(drive.manager, node, error));
    EXPECT_EQ(node.pdo_mapping_defined, 1);
    // The first channel has no objects of its own in the layout and keeps its basic places.
    EXPECT_EQ(node.mapping[0].part.response.offset, 0);
    EXPECT_EQ(node.mapping[1].part.request.offset, 100);
    EXPECT_EQ(node.mapping[1].part.monitor.offset, 200);
    // The offset is taken over, but the length of 200 is limited to the 16 bytes that the image
    // has for it.
    EXPECT_EQ(node.mapping[1].part.monitor.length, 16);
    EXPECT_EQ(node.mapping[1].variable_layout, 1);
    // A channel without its objects is taken out of use, and the message goes to the axis of that
    // channel, not to the first one.
    EXPECT_EQ(node.channel_state[2].exists, 0);
    EXPECT_EQ(axis_structure(node.first_object[2]).message.shown.number, error::channel_without_pdo);
    EXPECT_EQ(drive.axis().message.errors, 0);
}

// The vectors have one element for each of the three channels of the node.
struct SafetyCase
{
    uint16_t out_length, in_length;
    std::vector<int> out_status, out_offset, in_status, in_length_of_channel;
    int in_mode;
};

class SafetyFrames : public RealNode, public testing::WithParamInterface<SafetyCase>
{};

TEST_P(SafetyFrames, AreSharedByTheChannels)
{
    const SafetyCase& expected = GetParam();
    constexpr uint16_t offset = 40;
    // The bus gives offset and length in bits, the expected values are in bytes.
    bus.channels[{"IF1.ST3.CustosDrive1", "CustosOUT"}] = {8 * offset, uint16_t(8 * expected.out_length), 2,
                                                           7};
    bus.channels[{"IF1.ST3.CustosDrive1", "CustosIN"}] = {8 * offset, uint16_t(8 * expected.in_length), 1, 3};
    nc_net_Init_KTF_PDO_Mapping(drive.manager, node);

    // Collected first and compared as whole lists, so that a failure shows the values of all
    // channels at once.
    std::vector<int> out_status, out_offset, in_status, in_length;
    for (const channel_mapping& mapping : node.mapping) {
        out_status.push_back(mapping.safety_out.status);
        out_offset.push_back(mapping.safety_out.data_offset);
        in_status.push_back(mapping.safety_in.status);
        in_length.push_back(mapping.safety_in.data_length);
    }
    EXPECT_EQ(out_status, expected.out_status);
    EXPECT_EQ(out_offset, expected.out_offset);
    EXPECT_EQ(in_status, expected.in_status);
    EXPECT_EQ(in_length, expected.in_length_of_channel);
    EXPECT_EQ(node.mapping[0].safety_in.mode, expected.in_mode);
    EXPECT_EQ(drive.manager.safety_frames_present, 1);
}

// A channel for which the frame has no share left gets this status while the others work. The
// status invalid, in contrast, goes to all channels, since the frame as a whole cannot be divided.
constexpr int no_share = 20923;
constexpr int invalid = action_status::safety_block_invalid;

// An output frame of 19 bytes serves one channel and one of 27 bytes two, so a further share takes
// 8 bytes, and 23 lies in between. The data of the first channel begin 4 bytes into the frame, at
// 40 + 4 = 44, those of the second at 48.
INSTANTIATE_TEST_SUITE_P(
    Network, SafetyFrames,
    testing::Values(
        SafetyCase{27, 37, {0, 0, no_share}, {44, 48, 0}, {0, no_share, no_share}, {12, 0, 0}, 3},
        SafetyCase{19, 53, {0, no_share, no_share}, {44, 0, 0}, {0, 0, no_share}, {10, 10, 0}, 2},
        // Neither frame holds whole shares; a frame without room for its own head is none.
        SafetyCase{
            23, 5, {invalid, invalid, invalid}, {0, 0, 0}, {invalid, invalid, invalid}, {0, 0, 0}, 2}));

TEST_F(RealNode, SafetyDataStayWhenTheDriveIsStartedAgain)
{
    bus.channels[{"IF1.ST3.SS1", "CustosIN"}] = {0, 8 * 31, 1, 3};
    drive.manager.nc_task_class = 2;
    node.bus = 1;
    safety_frame& frame = node.mapping[0].safety_in;
    // The second pass stands for another start of the drive: mapping and creation meet a frame
    // that exists already and must again end with status 0.
    for (int start = 0; start < 2; ++start) {
        nc_net_Init_KTF_PDO_Mapping(drive.manager, node);
        nc_CECreate_KTF(drive.manager, node);
        EXPECT_EQ(frame.status, 0);
        EXPECT_EQ(frame.created, 1);
        frame.data[0] = 7;
    }
    EXPECT_EQ(frame.data[0], 7);
}

// Broadcast channel.

struct BroadcastCase
{
    // Becomes part of the test's name, so it may hold only letters, digits and underscores.
    const char* name;
    uint32_t nc_cycle_us;
    uint8_t extended;
    bool network_time;
    uint16_t length;
    uint8_t direction;
    // An error of the channel is also found at the data point. An error of the data point alone
    // leaves the channel and its entries usable.
    uint16_t channel_error;
    uint16_t data_point_error;
    uint16_t kind;
    uint32_t cycle_value;
};

class Broadcast : public RealNode, public testing::WithParamInterface<BroadcastCase>
{};

TEST_P(Broadcast, ChannelFitsOrSaysWhyNot)
{
    const BroadcastCase& expected = GetParam();
    drive.manager.nc_cycle_us = expected.nc_cycle_us;
    // Without the network time there is nothing to stamp the values with, which matters only for
    // extended coupling.
    drive.manager.network_coupling.no_network_time = !expected.network_time;
    configuration.extended_coupling = expected.extended;
    // The last value but one is the direction: 2 is an output, and 1, an input, is refused.
    bus.channels[{"IF1", "DRX40_MC_BROADCAST"}] = {0, uint16_t(8 * expected.length), expected.direction, 255};
    ASSERT_FALSE(nc_net_if_init(drive.manager, 0));

    const nc_bcast_tc& timing = broadcast.task_class[0];
    EXPECT_EQ(broadcast.error.number, expected.channel_error);
    EXPECT_EQ(timing.wide.error.number, expected.data_point_error);
    EXPECT_EQ(timing.wide.kind, expected.kind);
    EXPECT_EQ(timing.wide_cycle_us, expected.cycle_value);
    // An entry takes 8 bytes, or 12 with a time stamp: 96 bytes hold 12 or 8 of them. A channel in
    // error has none.
    EXPECT_EQ(broadcast.entry_count,
              expected.channel_error ? 0 : expected.length / (expected.extended ? 12 : 8));
}

// The network runs at 2000 us. Plain values need an NC cycle that matches it, as 4000 us is
// refused. Stamped values also allow 4000 and 1000 us, but not 3000 us, which is no whole ratio.
INSTANTIATE_TEST_SUITE_P(
    Network, Broadcast,
    testing::Values(BroadcastCase{"Plain", 2000, 0, true, 96, 2, 0, 0, 64, 0},
                    BroadcastCase{"OtherCycle", 4000, 0, true, 96, 2, 0,
                                  error::broadcast_point_cycle_times_incompatible, 0, 0},
                    BroadcastCase{"StampedWithOtherCycle", 4000, 1, true, 96, 2, 0, 0, 65, 4000},
                    BroadcastCase{"StampedWithFasterClass", 1000, 1, true, 96, 2, 0, 0, 65, 0},
                    BroadcastCase{"StampedWithOddRatio", 3000, 1, true, 96, 2, 0,
                                  error::broadcast_point_cycle_times_incompatible, 0, 0},
                    BroadcastCase{"StampedWithoutTiming", 2000, 1, false, 96, 2, 0,
                                  error::extended_coupling_needs_tc1_output, 0, 0},
                    BroadcastCase{"Input", 2000, 0, true, 96, 1, error::broadcast_direction_not_output,
                                  error::broadcast_direction_not_output, 0, 0},
                    BroadcastCase{"Empty", 2000, 0, true, 0, 2, error::coupling_broadcast_not_configured,
                                  error::coupling_broadcast_not_configured, 0, 0}),
    [](const auto& test) { return std::string(test.param.name); });

// Emulated axes.

struct VariableName
{
    std::string access_name, given, expected;
    uint16_t error;
};

// An emulated axis has no bus: its configuration and its mailbox are plain structures, which the
// fixture owns and the manager only points to.
class EmulatedNode : public testing::Test
{
protected:
    EmulatedNode()
    {
        drive.manager.interfaces.emulated = &configuration;
        drive.manager.network_coupling.emulated = &broadcast;
        drive.node.channel_state[0].emulated_axis = &axis;
        drive.node.channel_state[0].mailbox = &mailbox;
        drive.node.channel_state[0].user_data_buffer = user_data;
        emulation.cycle_us = 1000;
    }
    // Called by the tests themselves, after they have set their inputs, and again after each
    // change, since it reads the configuration anew.
    void init() { PXC_IF_Init(drive.manager, 0, emulation, interface); }

    ManagedDrive drive;
    nc_cfg_pxc_if configuration{};
    nc_bcast_if broadcast{};
    PXC_NcCfg emulation{};
    PXC_NcCfg_If interface {};
    PXC_NcCfg_Axis axis{};
    PXC_AcycMailbox mailbox{};
    // Room for 32 bytes to the drive and 40 bytes from it.
    uint8_t user_data[72] = {};
};

TEST_F(EmulatedNode, NamesItsHardwareVariable)
{
    // One character more than the longest name allowed. It is an error only where the name of the
    // variable has to be formed from it, not where a name is given.
    const std::string long_name(33, 'a');
    for (const VariableName& test : {VariableName{"gAxis", "", "gAxis_HW", 0},
                                     {"gAxis", "Other", "Other", 0},
                                     {long_name, "", "", error::axis_configuration_name_too_long},
                                     {long_name, "Short", "Short", 0}}) {
        nc_depl_rec deployment{};
        // The name is passed as pointer and length and refers to the string in test, which lives
        // as long as the loop.
        deployment.name = {test.access_name.data(), uint32_t(test.access_name.size())};
        deployment.hardware_variable = {test.given.data(), uint32_t(test.given.size())};
        drive.axis_object.depl_rec = &deployment;
        // Name and message are cleared, so that an empty name or number 0 cannot be a leftover of
        // the case before.
        axis = {};
        drive.axis().message.shown = {};
        init();
        EXPECT_EQ(std::string(axis.hw_pv_name), test.expected);
        EXPECT_EQ(drive.axis().message.shown.number, test.error);
    }
    // The record of the last pass no longer exists; the axis must not keep its address.
    drive.axis_object.depl_rec = nullptr;
}

TEST_F(EmulatedNode, TakesConfiguredTimeouts)
{
    init();
    // Defaults that hold as long as the configuration gives no times.
    EXPECT_EQ(drive.node.acyclic_timeout_us, 10000u);
    EXPECT_EQ(drive.node.cyclic_timeout_cycles, 20);
    emulation.acyclic_timeout_us = 5000;
    emulation.cyclic_timeout_us = 3000;
    init();
    EXPECT_EQ(drive.node.acyclic_timeout_us, 5000u);
    // The configured time is turned into cycles: 3000 us / 1000 us = 3.
    EXPECT_EQ(drive.node.cyclic_timeout_cycles, 3);
}

TEST_F(EmulatedNode, UserDataOfTheLibraryHaveABufferOfTheirOwn)
{
    init();
    // Without the library the user data lie directly in the cyclic frame of the node.
    EXPECT_EQ(axis.todrv, drive.node.slot[0].output.user_data);
    EXPECT_EQ(axis.todrv_length, 20);
    drive.node.cyclic[0].plcopen = 1;
    init();
    EXPECT_EQ(axis.todrv, user_data);
    EXPECT_EQ(axis.todrv_length, 32);
    // Both directions share one buffer: the data from the drive follow the 32 bytes to it.
    EXPECT_EQ(axis.frdrv, user_data + 32);
    EXPECT_EQ(axis.frdrv_length, 40);
}

TEST_F(EmulatedNode, MailboxTakesOneRequestAtATime)
{
    acyc_par_frame frame{.sequence = 7, .command = 1, .par_id = 93};
    uint32_t written = 0;
    EXPECT_EQ(PXC_AcycWrite(drive.node, 0, frame, 6, written), 0u);
    EXPECT_EQ(written, 6u);
    acyc_par_frame other{.sequence = 8, .par_id = 94};
    // The first request has not been fetched yet, so the second is turned away and the mailbox
    // still holds parameter 93.
    EXPECT_EQ(PXC_AcycWrite(drive.node, 0, other, 4, written), mailbox_busy);
    EXPECT_EQ(mailbox.request.par_id, 93);

    // Sent again with its old number: the drive would take it for the request that it has served.
    mailbox.pending = 0;
    drive.node.acyclic.sequence = 7;
    EXPECT_EQ(PXC_AcycWrite(drive.node, 0, frame, 6, written), 0u);
    // Number 7 was the last one used, so the request goes out as 8, and the node's counter moves
    // along with it.
    EXPECT_EQ(mailbox.request.sequence, 8);
    EXPECT_EQ(drive.node.acyclic.sequence, 8);
}

// Task classes of the library's cyclic data.

struct ClassCase
{
    // Task classes are given as text in the deployment of the axes, but as a number in the
    // interface.
    const char *axis, *virtual_axis;
    uint8_t interface_class;
    uint16_t error;
    uint32_t info;
    uint8_t task_class;
};

// The real and the virtual axis of a channel exchange their cyclic data in one task class. Two
// that name the same class agree, two that name different ones are an error, and a class named by
// an axis goes before that of the interface.
TEST_F(RealNode, CyclicDataHaveOneTaskClassForTheChannel)
{
    drive.plc.start();
    for (const ClassCase& test : {ClassCase{"", "", 0, 0, 0, 0},
                                  {"", "", 2, 0, 0, 2},
                                  {"2", "2", 0, 0, 0, 2},
                                  {"", "1", 3, 0, 0, 0}, // the NC task class itself
                                  {"2", "3", 0, error::plcopen_task_classes_differ, 1, 0},
                                  {"4", "", 0, error::plcopen_task_class_out_of_range, 3, 0}}) {
        nc_depl_rec records[2]{};
        records[0].cyclic_data_task_class = {test.axis, uint32_t(std::strlen(test.axis))};
        records[1].cyclic_data_task_class = {test.virtual_axis, uint32_t(std::strlen(test.virtual_axis))};
        drive.axis_object.depl_rec = &records[0];
        drive.virtual_axis_object.depl_rec = &records[1];
        configuration.task_class = test.interface_class;
        drive.manager.task_class[1].cycle_us = 2000; // installed already
        nc_err_rec error{};
        // Set to 0 in each pass, which is also the value expected after an error.
        uint8_t task_class = 0;
        // The result is true on failure; the reason is then in error.
        EXPECT_EQ(bool(init_mc_taskclass_function(drive.manager, node, 0, error, task_class)),
                  test.error != 0);
        EXPECT_EQ(error.number, test.error);
        EXPECT_EQ(error.info, test.info);
        EXPECT_EQ(task_class, test.task_class);
    }
    // The records were local to the loop, so both axes have to let go of them before the fixture
    // is torn down.
    drive.axis_object.depl_rec = drive.virtual_axis_object.depl_rec = nullptr;
}

} // namespace
} // namespace nc_manager
