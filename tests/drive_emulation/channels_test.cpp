// Cyclic user data, monitor values and positions between axes.

#include "emulated_drive_bench.h"

#include <gtest/gtest.h>

using namespace drive_emulation;

namespace
{

// Copies the bytes of the value as they lie in memory, to any address, aligned or not. The type
// decides how many bytes are written, so callers spell it out: a bare 5000 would be an int and
// spill over into the two bytes behind a 16-bit entry.
template <class T>
void put(uint8_t* to, T value)
{
    std::memcpy(to, &value, sizeof(value));
}

// The index selects the entry that the second write fills, so the order is fixed. Only the answer
// of the second write is returned.
uint16_t configure_todrv(EmulatedDriveBench& drive, int index, uint16_t par_id)
{
    drive.write(parid::cyclic_to_drive_index, index);
    return drive.write(parid::cyclic_to_drive_parid, par_id).error();
}

// Byte 0 is the counter and the entries follow from byte 2 without padding, in the order of their
// index: four values of 4 bytes at 2, 6, 10 and 14, then the override at 18.
TEST(DataToDrive, IsWrittenWithoutGapsWhenTheCounterChanges)
{
    EmulatedDriveBench drive;
    const uint16_t users[] = {
        parid::function_block_user_i4_variable1, parid::function_block_user_i4_variable2,
        parid::function_block_user_r4_variable1, parid::function_block_user_r4_variable2};
    for (int k = 0; k < 4; k++)
        EXPECT_EQ(configure_todrv(drive, k, users[k]), 0);
    EXPECT_EQ(configure_todrv(drive, 4, parid::basis_movements_speed_override), 0); // 18 bytes
    // The five entries fill the 18 bytes that are allowed, so a sixth is refused for its length. A
    // parameter that cannot be a target gets its own error even though the list is full.
    EXPECT_EQ(configure_todrv(drive, 5, parid::manager_test_index), error::cyclic_data_too_long);
    EXPECT_EQ(configure_todrv(drive, 5, parid::position_controller_set_position), error::target_invalid);

    uint8_t* data = drive.output().user_data;
    put(data + 2, int32_t{-3});
    put(data + 6, int32_t{70000});
    put(data + 10, 1.5F);
    put(data + 14, -2.5F);
    put(data + 18, int16_t{5000});
    drive.cycle();
    EXPECT_EQ(drive.axis().service.user_i4[0], 0); // the counter stands still
    // The new counter value makes the drive take over the data, so it is set after the data are
    // complete. The drive returns the counter as its acknowledgement.
    data[0] = 1;
    drive.cycle();
    EXPECT_EQ(drive.axis().service.user_i4[0], -3);
    EXPECT_EQ(drive.axis().service.user_i4[1], 70000);
    EXPECT_EQ(drive.axis().service.user_r4[0], 1.5F);
    EXPECT_EQ(drive.axis().service.user_r4[1], -2.5F);
    EXPECT_EQ(drive.read(parid::basis_movements_speed_override).u2(), 5000);
    EXPECT_EQ(drive.input().user_data[0], 1);

    // Entry 4 keeps its configuration, but the bytes at 18 are no longer taken, and the override
    // stays at 5000 despite the 6000 lying there.
    configure_todrv(drive, 3, 0); // ends the list: entry 4 is dead as well
    put(data + 2, int32_t{8});
    put(data + 18, int16_t{6000});
    data[0] = 2;
    drive.cycle();
    EXPECT_EQ(drive.axis().service.user_i4[0], 8);
    EXPECT_EQ(drive.read(parid::basis_movements_speed_override).u2(), 5000);
}

// The record number is itself cyclic data: it arrives as entry 0 at byte 2, and the answer in the
// same cycle already comes from the chosen record.
TEST(DataFromDrive, ComesFromTheRecordThatTheDataToDriveChoose)
{
    EmulatedDriveBench drive;
    configure_todrv(drive, 0, parid::cyclic_from_drive_record_index);
    // Record, then index, then parameter: each write narrows the selection for the next one.
    const auto configure = [&](int record, int index, uint16_t par_id) {
        drive.write(parid::cyclic_from_drive_record_index, record);
        drive.write(parid::cyclic_from_drive_index, index);
        return drive.write(parid::cyclic_from_drive_parid, par_id);
    };
    drive.write(parid::function_block_user_i4_variable1, 0x11223344);
    drive.write(parid::function_block_user_i4_variable2, 0x55667788);
    EXPECT_EQ(configure(0, 0, parid::function_block_user_i4_variable1).error(), 0);
    EXPECT_EQ(configure(3, 0, parid::boot_state).error(), 0);
    EXPECT_EQ(configure(3, 1, parid::function_block_user_i4_variable2).error(), 0);
    // The error record hands out an error once, as the test of the life sign shows, and is not
    // accepted as a cyclic source. The refused writes leave entry 2 free for the loop below.
    EXPECT_EQ(configure(3, 2, parid::drive_error_record).error(), error::source_invalid);
    EXPECT_EQ(configure(3, 2, parid::system_variable0).error(), error::source_invalid);
    // Two bytes of boot state and four values of 4 bytes are 18, the full length; the entry after
    // them does not fit.
    for (int k = 2; k < 5; k++)
        EXPECT_EQ(configure(3, k, parid::function_block_user_i4_variable2).error(), 0);
    EXPECT_EQ(configure(3, 5, parid::function_block_user_i4_variable2).error(), error::cyclic_data_too_long);

    uint8_t* to = drive.output().user_data;
    const uint8_t* from = drive.input().user_data;
    // The configuration left the record index at 3, but byte 2 still holds 0, so this cycle
    // selects record 0. The value 0x11223344 shows its lowest byte, 0x44, first.
    to[0] = 1;
    drive.cycle();
    EXPECT_EQ(from[2], 0x44);
    to[2] = 3;
    to[0] = 2;
    drive.cycle();
    EXPECT_EQ(from[0], 2);
    EXPECT_EQ(from[2], 16); // boot state
    EXPECT_EQ(from[4], 0x88);
    to[2] = 99; // no such record: the last one stays
    to[0] = 3;
    drive.cycle();
    EXPECT_EQ(from[2], 16);
}

// The time is given in units of which 15625 make a cycle. 46875 is therefore three cycles, and
// 10000 is refused as less than one.
TEST(DataToDrive, ItsLostLifeSignStopsTheAxisOnce)
{
    EmulatedDriveBench drive;
    EXPECT_EQ(drive.write(parid::cyclic_to_drive_life_sign_time, 10000).error(), error::i4_below_min);
    EXPECT_EQ(drive.write(parid::cyclic_to_drive_life_sign_time, 46875).error(), 0); // three cycles
    // Five cycles without a new counter exceed the time, but it is only watched while the
    // controller is on.
    drive.cycle(5);
    EXPECT_FALSE(drive.status() & drive_status::ERROR); // the controller is off
    drive.switch_on();
    // The counter is a byte and wraps from 255 to 0; that does no harm, since a change counts and
    // not the size of the number.
    drive.before_cycle = [&] { drive.output().user_data[0]++; };
    drive.cycle(10);
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
    drive.before_cycle = nullptr;
    // Twenty cycles are several times the limit, yet the second read of the record finds nothing:
    // the loss is reported once and the axis is switched off.
    drive.cycle(20);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::cyclic_life_sign_lost);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), 0);
    EXPECT_FALSE(drive.status() & drive_status::CONTROLLER_ON);
}

// Monitor value 1 appears in place of the set speed. The refused boot state, which has only two
// bytes, must not displace the source chosen before it, as the last line shows.
TEST(MonitorData, ShowAnyFourByteValue)
{
    EmulatedDriveBench drive;
    drive.write(parid::cyclic_monitor_index, 1);
    EXPECT_EQ(drive.write(parid::cyclic_monitor_parid, parid::function_block_user_r4_variable1).error(), 0);
    EXPECT_EQ(drive.write(parid::cyclic_monitor_parid, parid::boot_state).error(), error::source_invalid);
    drive.write(parid::function_block_user_r4_variable1, 12.5);
    EXPECT_EQ(drive.set_speed(), 12.5F);
}

// Nodes are numbered 1 and 2, while the bench counts its axes from 0: axis 1 is node 2. The
// additional info of an unknown station is the node that was asked for.
TEST(MasterPositions, FollowAnotherAxisInTheSameCycle)
{
    EmulatedDriveBench drive({.nodes = {1, 2}});
    const auto configure = [&](int axis, uint16_t node, uint16_t par_id) {
        return drive.write(parid::receive_config_master1, {double(node), double(par_id)}, axis);
    };
    const Answer absent = configure(1, 3, parid::send_data_master1);
    EXPECT_EQ(absent.error(), error::station_unknown);
    EXPECT_EQ(absent.info(), 3U);
    EXPECT_EQ(configure(1, 256, parid::send_data_master1).error(), error::value_not_allowed);
    EXPECT_EQ(configure(1, 1, parid::boot_state).error(), error::value_not_allowed);

    // Each axis first chooses what it sends as its master position; the receivers then refer to
    // that parameter of the other node.
    drive.write(parid::send_data_master1, parid::function_block_user_i4_variable1, 0);
    drive.write(parid::send_data_master1, parid::function_block_user_i4_variable1, 1);
    EXPECT_EQ(configure(1, 1, parid::send_data_master1).error(), 0);
    EXPECT_EQ(configure(0, 2, parid::send_data_master1).error(), 0);
    drive.axis(0).service.user_i4[0] = 100;
    drive.axis(1).service.user_i4[0] = 200;
    drive.cycle();
    EXPECT_EQ(drive.axis(1).network.receive[0].output.units, 100); // node 1 has run before
    // Node 2 runs after node 1, so axis 0 still finds the value from before the cycle. It lags by
    // one cycle and sees 200 in the next one.
    EXPECT_EQ(drive.axis(0).network.receive[0].output.units, 0);
    drive.cycle();
    EXPECT_EQ(drive.axis(0).network.receive[0].output.units, 200);
    EXPECT_EQ(drive.read(parid::received_position_master1, 0).i4(), 200);
    // Node 0 together with parameter 0 removes the coupling, and the status says so at once.
    EXPECT_EQ(configure(1, 0, 0).error(), 0);
    EXPECT_EQ(drive.read(parid::coupling_error_status1, 1).u1(), channel_status::not_configured);
}

/// A data point of the interface's receive area with a counter, written every second cycle.
TEST(MasterPositions, AreInterpolatedBetweenDataAndTimeOut)
{
    EmulatedDriveBench drive;
    // The offset counts bits but has to fall on a whole byte. 64 bits are the 8 bytes that are
    // added to the receive area further down.
    EXPECT_EQ(drive.write(parid::receive_data_bit_offset, 12).error(), error::value_not_allowed);
    EXPECT_EQ(drive.write(parid::receive_data_bit_offset, 64).error(), 0);
    EXPECT_EQ(drive.write(parid::receive_data_type, 8).error(), error::value_not_allowed);
    EXPECT_EQ(drive.write(parid::receive_data_type, 65).error(), 0);
    // 31250 is twice the 15625 of a cycle. A new position is therefore spread over two cycles, and
    // the step from 0 to 10 passes through 5.
    EXPECT_EQ(drive.write(parid::receive_data_cycle_time, 31250).error(), 0);
    EXPECT_EQ(drive.write(parid::interpolation_mode_master2, 3).error(), error::value_not_allowed);
    // Naming the offset as the source puts the settings into effect, so they are written before it
    // and this is called again after a change.
    const auto configure = [&] {
        return drive.write(parid::receive_config_master2, {0, double(parid::receive_data_bit_offset)});
    };
    EXPECT_EQ(configure().error(), 0);

    uint8_t* item = drive.receive_area + 8;
    const axis_position& position = drive.axis().network.receive[1].output;
    put(item, int32_t{10});
    // The counter behind the position marks the data as new. It is not touched again, so after six
    // more cycles the status is timed_out.
    item[8] = 1;
    drive.cycle();
    EXPECT_EQ(position.units, 5);
    drive.cycle();
    EXPECT_EQ(position.units, 10);
    drive.cycle(6);
    EXPECT_EQ(drive.read(parid::coupling_error_status2).u1(), channel_status::timed_out);

    // The whole item must lie inside the area.
    drive.write(parid::receive_data_bit_offset, 8 * 23);
    const Answer outside = configure();
    EXPECT_EQ(outside.error(), error::limiting_parameter_exceeded);
    EXPECT_EQ(outside.info(), parid::receive_data_bit_offset);
    drive.write(parid::receive_data_bit_offset, 8 * 22);
    EXPECT_EQ(configure().error(), 0);
}

/// A time stamp ahead of the cycle belongs to a later one.
TEST(MasterPositions, WaitForTheTimeOfTheirStamp)
{
    EmulatedDriveBench drive;
    drive.write(parid::receive_data_type, 66);
    // Without interpolation the position is taken over whole, so the second cycle can expect 40.5
    // at once.
    drive.write(parid::interpolation_mode_master1, 0);
    EXPECT_EQ(drive.write(parid::receive_config_master1, {0, double(parid::receive_data_bit_offset)}).error(),
              0);
    const axis_position& position = drive.axis().network.receive[0].output;
    put(drive.receive_area, int32_t{40});
    put(drive.receive_area + 4, 0.5F);
    // The stamp keeps the low 16 bits of a time that advances by 15625 per cycle, so it wraps
    // after little more than four cycles. It is taken directly before the two cycles, because any
    // cycle in between would make it due sooner.
    put(drive.receive_area + 8, static_cast<uint16_t>(drive.system_time + 2 * 15625));
    drive.cycle();
    EXPECT_EQ(position.units, 0);
    drive.cycle();
    EXPECT_EQ(position, (axis_position{40, 0.5F}));
}

// The link has to point somewhere before it can serve as a source, since the monitor checks the
// parameter behind it. The axis number is a node: 2 is the axis with the index 1 that receives the
// 77.
TEST(Crosslink, ReadsAParameterOfAnotherAxis)
{
    EmulatedDriveBench drive({.nodes = {1, 2}});
    drive.write(parid::cyclic_monitor_index, 0);
    const Answer without = drive.write(parid::cyclic_monitor_parid, parid::axis_crosslink_parid);
    EXPECT_EQ(without.error(), error::source_invalid);
    EXPECT_EQ(without.info(), parid::axis_crosslink_parid);
    drive.write(parid::axis_crosslink_axis_number, 2);
    drive.write(parid::axis_crosslink_parid, parid::function_block_user_i4_variable1);
    EXPECT_EQ(drive.write(parid::cyclic_monitor_parid, parid::axis_crosslink_parid).error(), 0);
    drive.write(parid::function_block_user_i4_variable1, 77, 1);
    drive.cycle();
    EXPECT_EQ(drive.set_position(0), 77);
}

// The mailbox holds a single answer. While that has not been collected, a new request stays
// pending and the old answer stays readable, here for two cycles.
TEST(Mailbox, WaitsUntilItsAnswerIsCollected)
{
    EmulatedDriveBench drive;
    PXC_AcycMailbox& mailbox = drive.mailbox_of();
    EXPECT_EQ(drive.mailbox(parid::boot_state, false).u2(), 16);
    // The request is filled in before pending is set, so the drive cannot pick up half of it.
    mailbox.request.par_id = parid::function_block_user_i4_variable1;
    mailbox.pending = 1; // the last answer has not been read
    drive.cycle(2);
    EXPECT_EQ(mailbox.pending, 1U);
    EXPECT_EQ(mailbox.response.par_id, parid::boot_state);
    // Clearing ready says that the answer has been collected. The waiting request is then served
    // in the very next cycle without being made again.
    mailbox.ready = 0;
    drive.cycle();
    EXPECT_EQ(mailbox.pending, 0U);
    EXPECT_EQ(mailbox.response.par_id, parid::function_block_user_i4_variable1);
}

} // namespace
