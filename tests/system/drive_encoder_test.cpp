// A second encoder of a drive behind POWERLINK: it is homed by the drive, and its position outlives a power cycle.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"

#include "block_parameter.h"
#include "parameter_ids.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>

using namespace bench;
using platform::powerlink::Answer;
using platform::powerlink::Request;

namespace
{

constexpr uint8_t drive_with_one_encoder = 8;

/// An encoder that counts 16 revolutions of 1000 units, and the drive's part in its homing.
struct Encoder
{
    int64_t way = 0; ///< true units
    // The way at which the count is zero, a whole multiple of the range after start().
    int64_t counted_from = 0;
    int32_t offset = 0;
    bool homed = false;
    int32_t units = 1000; ///< of a revolution, as the drive tells

    static constexpr int64_t range = 16'000;
    // The second modulo keeps the place between 0 and 15 999 for a negative way too: -700 gives 15
    // 300.
    int32_t place() const { return int32_t((way % range + range) % range); }
    int32_t position() const { return int32_t(way - counted_from) + offset; }

    // What a power cycle does to the encoder: the turns beyond the range are forgotten together
    // with the homing. At a way of 48 300 the place is 300, so the count begins at 300, from 48
    // 000.
    void start()
    {
        counted_from = way - place();
        offset = 0;
        homed = false;
    }
    // With the mode for absolute encoders the value is the offset itself, added to a count that
    // begins anew at the place. In the other modes the value is the position at this very spot:
    // homed to 100 at a count of 5300, the offset becomes -5200.
    void home(int32_t value, uint8_t mode)
    {
        if (mode == homing_mode::absolute_encoder)
            start();
        offset = mode == homing_mode::absolute_encoder ? value : value - int32_t(way - counted_from);
        homed = true;
    }
    std::string position_data() const
    {
        // The divisor is fixed at 1000 and `units` is only passed on, so a test can change the
        // scale that is told without moving the encoder. A place of 5300 is told as 300 in
        // revolution 5.
        const int32_t data[] = {place() % 1000, place() / 1000, position(), 16, 1, units, 1000, 0};
        return platform::powerlink::bytes_of(data);
    }
};

// One life of the machine between power on and power off. The encoder and the recorded position
// belong to the test and are only referred to, so a second instance on the same two is the machine
// after a power cycle.
class DriveWithEncoder
{
public:
    DriveWithEncoder(Encoder& encoder, EndlessPosDrxEnc_typ& position) : encoder_(encoder)
    {
        encoder_.start();
        drive.type = drive_with_one_encoder;
        drive.script(parid::encoder1_command_start_homing_procedure, [&](const Request& request, Answer&) {
            // When this is off, the encoder keeps its state, and a first homing finds no home bit
            // to end on.
            if (takes_homing)
                encoder_.home(request.value<int32_t>(), uint8_t(request.data[4]));
            return false;
        });
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.program(
            1, [&] { answer(); }, true);
        // The record is called beside the homing blocks all the time, because it has to follow the
        // encoder while it turns.
        plc.program(2, [&] {
            plc.call(record);
            plc.call(home);
            plc.call(other);
        });
        record.DataAddress = &position;
        plc.start();
        // The start of the drive leaves the registration alone.
        plc.run_until([&] { return axis.hw_info.valid == 1; }, 60s);
        record.Execute = true;
        EXPECT_TRUE(plc.run_until([&] { return record.Done || record.Error; }, 60s));
        EXPECT_EQ(record.ErrorID, 0);
    }
    // The programs use the members of this object, and `plc`, declared first, is destroyed last.
    // So it has to stop before the blocks go.
    ~DriveWithEncoder() { plc.stop(); }

    // Leaves Execute set. For another homing the caller has to reset it and let some cycles pass,
    // or the block sees no edge. If the homing has been started already, this only waits for its
    // end.
    uint16_t home_encoder(uint8_t mode, float position = 0)
    {
        home.HomingMode = mode;
        home.Position = position;
        home.Execute = true;
        EXPECT_TRUE(plc.run_until([&] { return home.Done || home.Error || home.CommandAborted; }, 60s))
            << int(home.State);
        plc.run(20ms);
        return home.ErrorID;
    }
    // Small steps, so that the place can be followed across the end of the range: 50 000 units are
    // 500 in each step, far below 16 000. A way that is no multiple of 100 loses its remainder.
    void turn(int64_t way)
    {
        for (int step = 0; step < 100; ++step) {
            encoder_.way += way / 100;
            plc.run(4ms);
        }
    }

    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    MC_KQ_InitEndlessPosDrxEnc_typ record{.Axis = &axis, .Encoder = 1};
    MC_KQ_HomeDrxEncoder_typ home{.Axis = &axis, .Encoder = 1};
    MC_KQ_HomeDrxEncoder_typ other = home;
    bool takes_homing = true;

private:
    /// The values that the block asks for: one byte with the home bits, then the position.
    void answer()
    {
        constexpr uint16_t home_bits =
            block_parameter(drive_block::Type::bit, drive_block::bit::result_value1_ui1, 15);
        drive.set<uint8_t>(home_bits, encoder_.homed ? 1 << 1 : 0);
        drive.set(parid::encoder1_actual_position, encoder_.position());
        const auto encoder_asked_for = drive.get<uint16_t>(parid::encoder_index_position_data_block);
        drive.block(parid::encoder_position_data_block) =
            encoder_asked_for == 1 ? encoder_.position_data() : std::string();
        drive.set(parid::encoder1_homing_offset, encoder_.offset);
    }

    Encoder& encoder_;
};

TEST(DriveEncoder, PositionOutlivesAPowerCycle)
{
    Encoder encoder{.way = 5'300};
    EndlessPosDrxEnc_typ position = {};
    {
        DriveWithEncoder machine(encoder, position);
        EXPECT_FALSE(machine.record.DataValid);
        ASSERT_EQ(machine.home_encoder(11), 29297);
        machine.home.Execute = false;
        machine.plc.run(20ms);
        ASSERT_EQ(machine.home_encoder(1, 100), 0);
        EXPECT_EQ(encoder.position(), 100);
        EXPECT_EQ(machine.home.HomingOffset, 100 - 5'300);
        machine.turn(50'000);
    }
    // Moved while it is off. The place goes from 7300 to 300, which could also be 9000 forwards;
    // the position expected below takes the shorter way, so the test stays under half the range.
    encoder.way -= 7'000;
    DriveWithEncoder machine(encoder, position);
    EXPECT_TRUE(machine.record.DataValid);
    ASSERT_EQ(machine.home_encoder(11), 0);
    EXPECT_EQ(encoder.position(), 100 + 50'000 - 7'000);
    machine.turn(-30'000);
    // The record holds the raw place and not the homed position: a way of 18 300 is 2300 within
    // the range.
    EXPECT_EQ(position.copy[0].data.positionLow, uint32_t(encoder.place()));
}

/// Its units have been corrected since.
TEST(DriveEncoder, ThePositionOfAnotherScaleIsRefused)
{
    Encoder encoder{.way = 5'300};
    EndlessPosDrxEnc_typ position = {};
    {
        DriveWithEncoder machine(encoder, position);
        ASSERT_EQ(machine.home_encoder(home_mode::direct, 100), 0);
    }
    // Only the scale that is told changes, not the count. The old record then gets the same error
    // as an empty one.
    encoder.units = 2000;
    DriveWithEncoder machine(encoder, position);
    EXPECT_EQ(machine.home_encoder(home_mode::restore), 29297);
}

TEST(DriveEncoder, AHomingThatFailsAtItsEndLeavesNoOldPosition)
{
    Encoder encoder{.way = 5'300};
    EndlessPosDrxEnc_typ position = {};
    {
        DriveWithEncoder machine(encoder, position);
        ASSERT_EQ(machine.home_encoder(home_mode::direct, 100), 0);
        machine.home.Execute = false;
        machine.plc.run(20ms);
        // Refused when the drive has homed already, so the encoder is at 700 while the block
        // reports an error. The record of the first homing would restore a position that is 600
        // too low.
        machine.drive.refuse(parid::encoder1_homing_offset, 7);
        EXPECT_NE(machine.home_encoder(home_mode::direct, 700), 0);
        EXPECT_EQ(encoder.position(), 700);
    }
    DriveWithEncoder machine(encoder, position);
    EXPECT_FALSE(machine.record.DataValid);
}

/// The drive refuses it, or is lost for a moment.
TEST(DriveEncoder, AHomingThatComesToNothingLeavesTheRecordInUse)
{
    const struct
    {
        const char* name;
        uint8_t mode;
        int lost_after; ///< cycles, 0 = the drive refuses
    } rows[] = {{"refused", home_mode::direct, 0},
                {"refused to restore", home_mode::restore, 0},
                {"lost before the restoring", home_mode::restore, 3},
                {"lost behind it", home_mode::restore, 8}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        Encoder encoder{.way = 5'300};
        EndlessPosDrxEnc_typ position = {};
        {
            DriveWithEncoder machine(encoder, position);
            ASSERT_EQ(machine.home_encoder(home_mode::direct, 100), 0);
            machine.home.Execute = false;
            machine.plc.run(20ms);
            machine.home.HomingMode = row.mode;
            machine.home.Execute = true;
            // With 0 nothing runs here, so the refusal is in place before the block sees its edge.
            machine.plc.cycles(row.lost_after);
            if (row.lost_after != 0)
                machine.drive.faults.lost_frames = 100;
            else
                machine.drive.refuse(parid::encoder1_command_start_homing_procedure, 7);
            // Execute is set already, so this gives no second edge and only waits for the end.
            EXPECT_NE(machine.home_encoder(row.mode), 0);
            machine.plc.run(500ms);
            // The record has to go on counting after the failure, or the restored position would
            // lack these turns.
            machine.turn(50'000);
        }
        DriveWithEncoder machine(encoder, position);
        ASSERT_EQ(machine.home_encoder(home_mode::restore), 0);
        EXPECT_EQ(encoder.position(), 100 + 50'000);
    }
}

TEST(DriveEncoder, NextHomingEndsTheOneBefore)
{
    Encoder encoder;
    EndlessPosDrxEnc_typ position = {};
    DriveWithEncoder machine(encoder, position);
    machine.home.HomingMode = home_mode::reference_pulse;
    machine.takes_homing = false; // waits for the reference pulse
    machine.home.Execute = true;
    ASSERT_TRUE(machine.plc.run_until([&] { return machine.home.State == 40; }, 60s)) << machine.home.ErrorID;
    machine.takes_homing = true;
    machine.other.HomingMode = home_mode::absolute_encoder;
    machine.other.ReferenceOffset = 700;
    machine.other.Execute = true;
    EXPECT_TRUE(machine.plc.run_until([&] { return machine.other.Done; }, 5s)) << machine.other.ErrorID;
    EXPECT_TRUE(machine.home.CommandAborted);
    EXPECT_FALSE(machine.home.Busy || machine.home.Done);
    EXPECT_EQ(encoder.position(), 700);
    // The second homing uses the function block that the first one has created in the drive.
    EXPECT_EQ(machine.drive.written(parid::function_block_create), 1);
}

} // namespace
