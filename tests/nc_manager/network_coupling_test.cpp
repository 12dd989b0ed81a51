/*
 * Checks how values travel from one axis to another. The first tests run a coupling request
 * through the action interface and look at the parameters that reach the drive. The later ones let
 * drnwc_init_copy_rec_data reserve a place in a broadcast frame and enter a copy record, which
 * nw_coupling_copy_records then carries out. The places of a frame are shared by all who ask for
 * one, so the order of the calls decides who gets which place and when the frame is full.
 */
#include "core/commands/broadcast_slots.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "network/interfaces/coupling_copy.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

using ParIds = std::vector<uint16_t>;

struct NetworkCoupling : testing::Test
{
    ManagedDrive drive;
    /// This axis is on the second channel of the same drive.
    DRX40AXIS_typ& other_axis = axis_structure(axis_of(drive.node, 1));
    // A valid request for both directions; the tests change single fields of it.
    NetCouplingRequest request{.master_axis = &other_axis,
                               .par_id = 428,
                               .send_channel = 1,
                               .receive_channel = 2,
                               .interpolation_mode = 4};

    NetworkCoupling()
    {
        for (channel_record& channel : drive.node.channel_state)
            channel.exists = 1;
        nc_net_Init_Basic_PDO_Mapping(drive.node);
        // The action finds its parameters through this address, so changes to the request take
        // effect with the next call of couple().
        drive.axis().service.data_address = &request;
    }

    // Runs one coupling action to its end and returns the number of the message shown, 0 for
    // success. The command itself must be accepted even for a bad request, because faults appear
    // as a message. Exactly one of done and error must be set afterwards.
    uint16_t couple(uint16_t action)
    {
        drive.requests.clear();
        request.done = 0;
        request.error = 0;
        EXPECT_EQ(drive.act(ncNET_COUPLING, action), action_status::accepted);
        EXPECT_TRUE(drive.finish());
        // Read before the acknowledgement, which is there to clear the message for the next call.
        const uint16_t number = drive.axis().message.shown.number;
        drive.act(ncMESSAGE, ncACKNOWLEDGE);
        EXPECT_EQ(request.done, number == 0);
        EXPECT_EQ(request.error, number != 0);
        return number;
    }
};

TEST_F(NetworkCoupling, ADriveSendsAndAnotherListens)
{
    EXPECT_EQ(couple(ncSEND), 0);
    // An assertion that stops the test, since the next line reads the first request.
    ASSERT_EQ(drive.par_ids(), ParIds{parid::send_data_master1});
    EXPECT_EQ(drive.requests[0].value<uint16_t>(), 428);

    EXPECT_EQ(couple(ncRECEIVE), 0);
    ASSERT_EQ(drive.par_ids(), (ParIds{parid::interpolation_mode_master2, parid::receive_config_master2}));
    EXPECT_EQ(drive.requests[0].data[0], 4);
    // The upper half, 0x01E4, is parameter 484; below it follow one byte for the channel and one
    // for the node.
    EXPECT_EQ(drive.requests[1].value<uint32_t>(), 0x01E40103u) << "node 3, channel 1, parameter 484";
    EXPECT_EQ(request.result_par_id, parid::received_position_master2);

    // With 255 no interpolation mode is written, and the drive keeps the one it has: a single
    // request goes out in place of two.
    request.interpolation_mode = 255;
    EXPECT_EQ(couple(ncRECEIVE), 0);
    EXPECT_EQ(drive.par_ids(), ParIds{parid::receive_config_master2});
}

TEST_F(NetworkCoupling, RefusesWhatIsNotThere)
{
    struct Case
    {
        // Lambdas without captures convert to this plain function pointer.
        void (*change)(NetCouplingRequest&);
        uint16_t action;
        uint16_t number;
    };
    const Case cases[] = {
        {[](auto& r) { r.par_id = 0; }, ncSEND, error::coupling_parameter_id_zero},
        {[](auto& r) { r.send_channel = 4; }, ncSEND, error::coupling_send_channel_invalid},
        {[](auto& r) { r.receive_channel = 6; }, ncRECEIVE, error::coupling_receive_channel_invalid},
        {[](auto& r) { r.master_axis = nullptr; }, ncRECEIVE, error::coupling_sender_invalid},
    };
    const NetCouplingRequest good = request;
    for (const Case& c : cases) {
        // Starting from the valid request each time leaves one fault per case, so the number can
        // only come from that fault.
        request = good;
        c.change(request);
        EXPECT_EQ(couple(c.action), c.number);
        // The check comes before the first transfer: a refused coupling leaves the drive
        // untouched.
        EXPECT_TRUE(drive.requests.empty());
    }
}

/// A receiver on an interface of its own: the manager passes the values on.
TEST_F(NetworkCoupling, ForwardedValuesTakeThePlacesOfTheBroadcastFrame)
{
    // Room for two values of 8 bytes, matched by two entries in the table.
    uint8_t frame[16] = {};
    copy_entry table[2] = {};
    nc_bcast_if broadcast{
        .cycle_us = 1000, .length = sizeof frame, .buffer = frame, .entry_count = 2, .table = table};
    broadcast.task_class[0] = {
        .task_class = 1, .cycle_us = 1000, .coupling = {.entry_size = 8, .kind = 64}, .copies = table};
    // One past the last entry: the second task class starts with no records of its own.
    broadcast.task_class[1].copies = table + 2;
    auto receiver = std::make_unique<drive_node>();
    receiver->virtual_kind = virtual_drive::emulated;
    receiver->broadcast = &broadcast;
    drive.node.network_cycle_us = 1000;
    drive.node.multiplex_prescale = 1;
    drive.node.slot[0].input.drive_to_drive[1].position = 4711;

    const forwarded_value value{drive.node, 0, 1};
    broadcast_place place{};
    for (int start = 0; start < 40; ++start) { // a value that has a place keeps it
        // Slots 0 and 1 take turns, so 40 calls ask for just two values. If each call took a new
        // place, the third would find the frame full.
        const uint8_t slot = start % 2;
        EXPECT_EQ(drnwc_init_copy_rec_data(drive.manager, *receiver, {drive.node, 0, slot}, place).number, 0);
        EXPECT_EQ(place.bit_offset, 64 * slot);
    }
    // The same slot on channel 1 is a third value, and both places are taken.
    EXPECT_EQ(drnwc_init_copy_rec_data(drive.manager, *receiver, {drive.node, 1, 1}, place).number,
              error::coupling_broadcast_full);
    EXPECT_EQ(broadcast.task_class[0].copy_count, 2);

    nw_coupling_copy_records(broadcast.task_class[0]);
    int32_t position = 0;
    // Slot 1 has its place at bit 64, which is byte 8 of the frame.
    std::memcpy(&position, frame + 8, sizeof position);
    EXPECT_EQ(position, 4711);

    // 1500 us and the 1000 us of the frame have no whole ratio. The value is refused although it
    // already has a place.
    drive.node.network_cycle_us = 1500;
    EXPECT_EQ(drnwc_init_copy_rec_data(drive.manager, *receiver, value, place).number,
              error::coupling_cycle_times_incompatible);
}

/// The frame has four places; emulated drives of a second task class forward values into it too.
TEST_F(NetworkCoupling, BroadcastPointsShareTheFrameWithForwardedValues)
{
    // Typed as position pairs of 8 bytes, so that a place can be compared as an element of the
    // array.
    position_pair frame[4] = {};
    copy_entry table[4] = {};
    nc_bcast_if broadcast{.cycle_us = 1000,
                          .length = sizeof frame,
                          .offset = 100,
                          .buffer = reinterpret_cast<uint8_t*>(frame),
                          .entry_count = 4,
                          .table = table};
    const nc_bcast_tc::data_point plain{.entry_size = 8, .kind = 64};
    broadcast.task_class[0] = {.task_class = 1, .wide = plain, .coupling = plain, .copies = table};
    broadcast.task_class[1] = {.task_class = 2, .wide = plain, .coupling = plain, .copies = table + 4};
    drive.node.broadcast = &broadcast;
    const auto sender = std::make_unique<drive_node>();
    sender->virtual_kind = virtual_drive::emulated;
    sender->emulation_task_class = 2;
    sender->network_cycle_us = 1000;
    sender->multiplex_prescale = 1;
    sender->broadcast = &broadcast;

    nc_broadcast_req point{};
    // From here on the action reads and fills in this request, not the one of the fixture.
    drive.axis().service.data_address = &point;
    const auto ask = [&](nc_broadcast_req wanted) {
        // The action works on point itself, so the address and the offset of the place can be read
        // there after the call.
        point = wanted;
        EXPECT_EQ(drive.act(ncNET_COUPLING, ncBROADCAST), action_status::accepted);
        EXPECT_TRUE(drive.finish());
        const uint16_t number = drive.axis().message.shown.number;
        drive.act(ncMESSAGE, ncACKNOWLEDGE);
        EXPECT_EQ(point.done, number == 0);
        EXPECT_EQ(point.error, number != 0);
        return number;
    };
    // The emulated node serves as sender and receiver at once; slot 0 carries position 10 and slot
    // 1 carries 11.
    const auto forward = [&](uint8_t slot) {
        broadcast_place place{};
        sender->slot[0].input.drive_to_drive[slot].position = 10 + slot;
        EXPECT_EQ(drnwc_init_copy_rec_data(drive.manager, *sender, {*sender, 0, slot}, place).number, 0);
    };

    // Neither task class of this frame is number 3.
    EXPECT_EQ(ask({.task_class = 3}), error::broadcast_point_not_in_emulation_class);
    ASSERT_EQ(ask({.task_class = 1}), 0);
    // Places are given out from the end of the frame: this point gets 3, the forwarded value 2,
    // the next point 1 and the last value 0.
    EXPECT_EQ(point.data, &frame[3]);
    // The offset counts from the start of the whole frame: 100 bytes before this part and three
    // places of 8 bytes, in bits.
    EXPECT_EQ(point.bit_offset, (100 + 24) * 8);
    EXPECT_EQ(point.data_bits, 64);
    EXPECT_EQ(point.data_type, 64);
    forward(0);
    ASSERT_EQ(ask({.task_class = 1}), 0);
    EXPECT_EQ(point.data, &frame[1]);
    forward(1);
    // The request still holds the place from the call before, which tells it apart from a new one.
    EXPECT_EQ(ask(point), 0) << "who has a place keeps it";
    EXPECT_EQ(point.data, &frame[1]);
    EXPECT_EQ(ask({.task_class = 1}), error::coupling_broadcast_full);

    // Values written by the owners of the two points. The copy run must fill places 0 and 2 only
    // and leave these as they are.
    frame[1].position = 1;
    frame[3].position = 3;
    nw_coupling_copy_records(broadcast.task_class[1]);
    EXPECT_EQ(frame[0].position, 11);
    EXPECT_EQ(frame[1].position, 1);
    EXPECT_EQ(frame[2].position, 10);
    EXPECT_EQ(frame[3].position, 3);
}

/// Where the receiver's cycle differs from the sender's, a time stamp tells which values are new.
TEST_F(NetworkCoupling, ForwardedValuesTellTheirAge)
{
    constexpr uint16_t plain = 64, stamped_by_sender = 65, stamped_by_record = 66;
    const uint32_t task_time = 0;
    const uint32_t* const sender_time = &drive.node.frame_counter;
    // Each row pairs a sender and a receiver with the copy record expected for them. In the second
    // row, for instance, a real sender and an emulated receiver give the task time as extra value
    // and the sender's frame counter as counter.
    const struct
    {
        virtual_drive sender;
        virtual_drive receiver;
        uint16_t kind;
        const uint32_t* extra;
        const uint32_t* counter;
        uint8_t copied;
    } cases[] = {
        {virtual_drive::none, virtual_drive::none, stamped_by_sender, sender_time, nullptr, 1},
        {virtual_drive::none, virtual_drive::emulated, stamped_by_record, &task_time, sender_time, 2},
        // Values of an emulated drive are new in every cycle.
        {virtual_drive::emulated, virtual_drive::none, stamped_by_sender, &task_time, nullptr, 1},
        {virtual_drive::emulated, virtual_drive::simulated, stamped_by_record, &task_time, nullptr, 4},
        {virtual_drive::simulated, virtual_drive::simulated, plain, nullptr, nullptr, 4},
    };
    nc_plk_fkt_tab driver{};
    // A stub that reports success, for receivers that are real drives.
    driver.plCECreate = [](const char*, void*, uint32_t, uint32_t*) -> Status { return 0; };
    for (const auto& c : cases) {
        // Two entries of 12 bytes, 8 for the value and 4 for the time stamp.
        uint8_t frame[24] = {};
        copy_entry table[2] = {};
        nc_bcast_if broadcast{.cycle_us = 1000,
                              .extended = c.kind != plain,
                              .length = sizeof frame,
                              .buffer = frame,
                              .entry_count = 2,
                              .table = table};
        broadcast.task_class[0] = {.task_class = 1,
                                   .cycle_us = 1000,
                                   .coupling = {.entry_size = 12, .kind = c.kind},
                                   .coupling_time_source = c.kind == plain ? nullptr : &task_time,
                                   .copies = table};
        broadcast.task_class[1].copies = table + 2;
        auto receiver = std::make_unique<drive_node>();
        receiver->virtual_kind = c.receiver;
        receiver->broadcast = &broadcast;
        receiver->powerlink = &driver;
        drive.node.virtual_kind = c.sender;
        drive.node.network_cycle_us = 1000;
        drive.node.multiplex_prescale = 1;
        // The manager outlives the pass, so the mode left by the case before has to go.
        drive.manager.network_coupling.nc_copy_mode = 0;

        broadcast_place place{};
        EXPECT_EQ(drnwc_init_copy_rec_data(drive.manager, *receiver, {drive.node, 0, 0}, place).number, 0);
        EXPECT_EQ(place.data_type, c.kind);
        EXPECT_EQ(table[0].extra, c.extra);
        EXPECT_EQ(table[0].counter, c.counter);
        EXPECT_EQ(drive.manager.network_coupling.nc_copy_mode, c.copied);
    }
}

} // namespace
} // namespace nc_manager
