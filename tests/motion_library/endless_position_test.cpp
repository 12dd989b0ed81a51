// A machine is homed once, runs, is switched off, moved by hand and switched on again: it must know where it is.

#include "library_test.h"
#include "single_axis/position_records/further_encoder_record.h"
#include "single_axis/position_records/record_copies.h"

#include "actions.h"
#include "drive_status.h"
#include "error_numbers.h"

#include <bit>
#include <cmath>

using namespace motion_library;

namespace
{

constexpr int increments = 1000; ///< of a revolution

/// An absolute encoder and the drive behind it. The drive counts on when the encoder's range is over, but after a start
/// it knows only the place in the range.
struct Drive
{
    int revolutions; ///< range of the encoder
    int units;       ///< for `load_revolutions`
    int load_revolutions;
    int direction = 1;

    int64_t way = 0; ///< true increments, counted for ever
    int64_t counted_from = 0;
    int32_t offset = 0;

    // With 1000 units for 3 revolutions, 6000 increments are 6000 * 1000 / 3 / 1000 = 2000 units.
    // The calculation in double keeps the fraction, so the true position is not rounded on the
    // way.
    double units_of(int64_t way_made) const
    {
        return static_cast<double>(direction) * way_made * units / load_revolutions / increments;
    }
    int64_t range() const { return int64_t{revolutions} * increments; }
    // The remainder of a negative number is negative in C++, so the range is added once more: a
    // way of -1 with a range of 64000 gives 63999.
    int64_t place() const { return ((way % range()) + range()) % range(); }
    int32_t absolute() const
    {
        // The position may exceed 32 bits, and converting such a double directly would be
        // undefined. The step through 64 bits lets it wrap around instead, as the drive's counter
        // does.
        return static_cast<int32_t>(static_cast<int64_t>(std::floor(units_of(way - counted_from))));
    }
    int32_t position() const { return absolute() + offset; }

    // Takes off all whole ranges: at a way of 70000 with a range of 64000 the drive counts from
    // 64000 and knows only the 6000 behind it. This loss is what the record has to make good.
    void start() { counted_from = way - place(); }
    void home(axis_homing& homing)
    {
        // With the absolute encoder the given position is itself the offset, and the count starts
        // anew in the range. Otherwise the offset is chosen so that the present place reads as the
        // given position: at 2000 with a wanted 100 it is -1900.
        if (homing.mode == homing_mode::absolute_encoder)
            start();
        offset =
            homing.mode == homing_mode::absolute_encoder ? homing.position : homing.position - absolute();
        homing.offset = offset;
    }
    EncoderData data() const
    {
        return {.fine = static_cast<uint32_t>(place() % increments),
                .count = static_cast<uint32_t>(place() / increments),
                .position = position(),
                .countingRange = static_cast<uint32_t>(revolutions),
                .divisor = load_revolutions,
                .multiplier = units,
                .fineRange = increments,
                .direction = direction < 0 ? counts_negative : 0};
    }
};

/// From switching on to switching off.
class PoweredAxis
{
public:
    // `drive` and `record` belong to the caller and outlive this object, as the machine and its
    // permanent memory outlive a power cycle. The rest starts from nothing.
    PoweredAxis(Drive& drive, EndlessPosition_typ& record, uint32_t period) : drive_(drive)
    {
        drive_.start();
        // The request is only accepted here. `home_drive` carries it out after `homing_cycles`
        // calls, so a stop can come in between.
        manager.handlers[{ncHOMING, FakeManager::any_action}] = [this](const SentCommand&) {
            axis.homing.homed = 0;
            axis.movement = {ncHOMING, 0};
            homing_request() = homing_request::accepted;
            cycles_left_ = homing_cycles;
        };
        set_period_and_units(object.modulo, period, 1);
        axis.simulation.mode = 0;
        manager.power_up();
        // Cleared after `power_up`, so that each session starts with an axis that is not homed and
        // has to restore its position.
        axis.homing.homed = 0;
        manager.cycle();
        MC_KQ_InitEndlessPosition_typ init = {.Axis = &axis, .DataAddress = &record, .Execute = true};
        for (int i = 0; i < 3 && !init.Done; ++i)
            MC_KQ_InitEndlessPosition(&init);
        EXPECT_TRUE(init.Done) << init.ErrorID;
    }

    /// Returns 0 or the error. `MC_Stop` comes in the call `stopped`.
    uint16_t home(uint8_t mode, float position = 0, int stopped = -1)
    {
        MC_Home_typ block = {.Axis = &axis, .Position = position, .HomingMode = mode, .Execute = true};
        MC_Stop_typ stop = {.Axis = &axis};
        for (int i = 0; i < 50 && !block.Done && !block.Error && !block.CommandAborted; ++i) {
            MC_Home(&block);
            // `MC_Stop` is called in each cycle, but `Execute` rises in the call `stopped`; the
            // default of -1 means no stop.
            stop.Execute = i >= stopped && stopped >= 0;
            MC_Stop(&stop);
            home_drive();
            follow();
            manager.cycle();
        }
        EXPECT_TRUE(block.Done || block.Error || block.CommandAborted);
        stop.Execute = false;
        // The drive may still be busy with a homing that the block has given up. These cycles let
        // it finish and let the stop end, so the test sees the final state.
        for (int i = 0; i < 5 + homing_cycles; ++i) {
            MC_Stop(&stop);
            home_drive();
            follow();
            manager.cycle();
        }
        return block.ErrorID;
    }

    void move(int64_t way, int64_t step)
    {
        // The last step is shortened to what is left, so the sum is exact. The library gets a
        // cycle after each step and can follow the passing of the range's end.
        for (int64_t left = std::abs(way); left > 0; left -= step) {
            drive_.way += (way < 0 ? -1 : 1) * std::min(left, step);
            follow();
            manager.cycle();
        }
    }

    /// The drive answers the request for a homing after some cycles, whatever happens meanwhile.
    void home_drive()
    {
        // Zero means that no request is pending. With 4 cycles the first three calls only count
        // down and the fourth one acts.
        if (cycles_left_ == 0 || --cycles_left_ != 0)
            return;
        // A refused homing leaves the offset as it was, yet the axis is reported as homed
        // afterwards. The library must therefore not take this flag as proof of a new position.
        if (!refuses_homing)
            drive_.home(axis.homing);
        homing_request() = refuses_homing ? homing_request::not_started : homing_request::none;
        manager.object(axis).module->channel[0].status_block->status_word |= drive_status::HOMED;
        axis.homing.homed = 1;
        axis.movement = {};
    }

    void follow()
    {
        // Position and encoder data are set together, so both belong to the same way when the next
        // cycle reads them.
        axis.status.position = drive_.position();
        manager.position_data = drive_.data();
    }

    struct StartedManager : FakeManager
    {
        // The library starts inside the constructor, and so before the initialiser of `object`
        // asks for its library object.
        StartedManager() { start_library(); }
    };

    StartedManager manager;
    DRX40AXIS_typ& axis = manager.axis();
    McObj& object = manager.library_object(axis);
    int homing_cycles = 1;
    bool refuses_homing = false;

private:
    uint8_t& homing_request() { return manager.object(axis).axis_record->homing_request; }

    Drive& drive_;
    int cycles_left_ = 0;
};

struct Machine
{
    const char* name;
    uint32_t period;
    Drive drive;
    double home = 0.33; ///< in encoder ranges, like the ways made running and switched off
    double way = 40.2;
    // Must stay below half a range. An absolute encoder shows only the place, so after a longer
    // way the shorter one in the other direction would look the same.
    double way_while_off = 0.45;
};

class EndlessPositions : public testing::TestWithParam<Machine>
{
protected:
    /// As an older version of the library has left it.
    static void take_out_mark(EndlessPosition_typ& record, const Drive& drive)
    {
        EndlessPosition_typ::Data data = record.copy[0].data;
        // For 3 load revolutions `bit_ceil` gives 4 and the mask is 3, which keeps the fractions 0
        // to 2 and clears the bits above.
        data.phaseFrac &= std::bit_ceil(unsigned(drive.load_revolutions)) - 1; // the fraction is below that
        write_record(record, data);
    }

    /// The position after all ways, compared with the true one.
    void run_machine(int64_t way, int64_t while_off, bool older_record)
    {
        constexpr float home_position = 100;
        const uint32_t period = GetParam().period;
        Drive drive = GetParam().drive;
        EndlessPosition_typ record = {};
        const auto home = static_cast<int64_t>(GetParam().home * drive.range());
        drive.way = home;
        {
            PoweredAxis axis(drive, record, period);
            ASSERT_EQ(axis.home(1, home_position), 0);
            // A step of at most 1/32 of the range keeps the direction clear when the end of the
            // range is passed between two cycles.
            axis.move(way, std::min<int64_t>(drive.range() / 32, 900));
        }
        // No axis exists at this point, so nothing sees this way. The new session can find it only
        // by comparing the encoder with the record.
        drive.way += while_off;
        if (older_record)
            take_out_mark(record, drive);

        PoweredAxis axis(drive, record, period);
        ASSERT_EQ(axis.home(11), 0);
        const double expected = home_position + drive.units_of(drive.way - home);
        if (period == 0) {
            EXPECT_NEAR(axis.axis.status.position, expected, 3);
            return;
        }
        const int32_t inside = axis.object.modulo.inside;
        EXPECT_TRUE(inside >= 0 && inside < static_cast<int32_t>(period)) << inside;
        // `remainder` rounds to the nearest multiple, so both sides of the period's end count as
        // close: 3599 against 0.4 gives -1.4 and not 3598.6.
        EXPECT_NEAR(std::remainder(inside - expected, period), 0, 3);
        EXPECT_NEAR(std::remainder(axis.axis.status.position - expected, period), 0, 3);
    }
};

TEST_P(EndlessPositions, OutliveManyRangesAndAPowerCycle)
{
    const auto range = static_cast<double>(GetParam().drive.range());
    for (const double way : {0.0, GetParam().way, -GetParam().way}) {
        for (const double while_off : {0.0, GetParam().way_while_off, -GetParam().way_while_off}) {
            SCOPED_TRACE(std::to_string(way) + " ranges, then " + std::to_string(while_off));
            for (const bool older_record : {false, true})
                run_machine(static_cast<int64_t>(way * range), static_cast<int64_t>(while_off * range),
                            older_record);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(
    Machines, EndlessPositions,
    testing::Values(Machine{"linear", 0, {64, 1000, 3}}, Machine{"linear_negative", 0, {64, 1000, 3, -1}},
                    Machine{"periodic", 3600, {64, 1000, 3}},
                    Machine{"periodic_negative", 3600, {64, 1000, 3, -1}},
                    // The encoder's range has more units than a DINT.
                    Machine{"linear_large", 0, {4096, 1'000'000, 1}, 0.99, 0.002, 0.02},
                    Machine{"periodic_large", 1'000'000, {4096, 1'000'000, 1}, 0.99, 0.6, 0.2}),
    [](const auto& info) { return std::string(info.param.name); });

struct StoppedHoming
{
    const char* drive;
    int cycles; ///< that the drive needs for it
    bool refused;
    uint8_t mode;
};

class StoppedHomings : public testing::TestWithParam<StoppedHoming>
{
protected:
    void stop_homing(uint32_t period, int moment)
    {
        // Only a direct homing that the drive carries out can move its offset away from the
        // record. In that case the record may become invalid; in the others the old position must
        // survive.
        const bool gives_up = GetParam().mode == home_mode::direct && !GetParam().refused;
        Drive drive{64, 1000, 3};
        EndlessPosition_typ record = {};
        int32_t shown = 0;
        {
            PoweredAxis axis(drive, record, period);
            const int32_t& position = axis.object.modulo.inside;
            ASSERT_EQ(axis.home(home_mode::direct, 100), 0);
            ASSERT_EQ(axis.home(home_mode::set_position, 1000), 0);
            const int32_t before = position;
            // Set after the first two homings, which must succeed at once to give a known position
            // of 1000.
            axis.homing_cycles = GetParam().cycles;
            axis.refuses_homing = GetParam().refused;
            axis.home(GetParam().mode, 700, moment);
            EXPECT_TRUE(std::abs(position - before) <= 1 || (gives_up && position == 700)) << position;
            // The way of 100000 is more than one range of 64000, so a wrong count of ranges would
            // show the next day. `shown` keeps the value because `position` refers into the axis
            // that ends here.
            axis.move(100'000, 900);
            shown = position;
        }
        PoweredAxis axis(drive, record, period);
        if (const uint16_t error = axis.home(home_mode::restore)) {
            // An error is accepted only as an invalid record, and only where the position could be
            // given up. Coming up with another position without an error is never accepted.
            EXPECT_EQ(error, error::permanent_variable_invalid);
            EXPECT_TRUE(gives_up);
        } else {
            EXPECT_NEAR(axis.object.modulo.inside, shown, 3);
        }
    }
};

/// A stop may come at any moment, and the drive homes the axis nevertheless, or does not. The next day the axis is where it
/// said it was, or it has to be homed.
TEST_P(StoppedHomings, LeaveNoOtherPositionForTheNextDay)
{
    for (const uint32_t period : {3600, 0}) {
        for (int moment = 0; moment < 30; ++moment) {
            SCOPED_TRACE("period " + std::to_string(period) + ", stopped in call " + std::to_string(moment));
            stop_homing(period, moment);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Drives, StoppedHomings,
                         testing::Values(StoppedHoming{"quick", 1, false, home_mode::direct},
                                         StoppedHoming{"slow", 10, false, home_mode::direct},
                                         StoppedHoming{"refusing", 4, true, home_mode::direct},
                                         StoppedHoming{"quick_restoring", 1, false, home_mode::restore},
                                         StoppedHoming{"slow_restoring", 10, false, home_mode::restore},
                                         StoppedHoming{"refusing_restoring", 4, true, home_mode::restore}),
                         [](const auto& info) { return std::string(info.param.drive); });

/// A homing that was stopped in its first cycles lets the drive get all parameters anew.
TEST(EndlessPosition, OutlivesALostConnection)
{
    for (const uint8_t parameters_sent : {1, 0}) {
        SCOPED_TRACE(int(parameters_sent));
        constexpr uint32_t period = 3600;
        Drive drive{64, 1000, 3};
        EndlessPosition_typ record = {};
        int32_t shown = 0;
        {
            PoweredAxis axis(drive, record, period);
            const int32_t& position = axis.object.modulo.inside;
            ASSERT_EQ(axis.home(home_mode::direct, 100), 0);
            ASSERT_EQ(axis.home(home_mode::set_position, 1000), 0);
            // The connection is lost for 5 cycles and comes back with or without the parameters
            // still marked as sent. The position must stay 1000 either way, and the record must
            // remain usable after further moves.
            axis.axis.network.initialised = 0;
            axis.manager.cycle(5);
            axis.axis.global_init_done = parameters_sent;
            axis.axis.network.initialised = 1;
            axis.manager.cycle(30);
            EXPECT_EQ(position, 1000);
            axis.move(100'000, 900);
            shown = position;
        }
        PoweredAxis axis(drive, record, period);
        ASSERT_EQ(axis.home(home_mode::restore), 0);
        EXPECT_NEAR(axis.object.modulo.inside, shown, 3);
    }
}

TEST(EndlessPosition, OfAnotherPeriodIsRefused)
{
    Drive drive{64, 1000, 3};
    EndlessPosition_typ record = {};
    {
        PoweredAxis axis(drive, record, 3600);
        ASSERT_EQ(axis.home(home_mode::direct, 100), 0);
        axis.move(100'000, 900);
    }
    // A smaller period, a larger one and none at all are refused. The final restore with 3600
    // shows that the refusals have not altered the record.
    for (const uint32_t period : {2500, 5000, 0}) {
        PoweredAxis axis(drive, record, period);
        EXPECT_EQ(axis.home(home_mode::restore), error::permanent_variable_invalid) << period;
    }
    PoweredAxis axis(drive, record, 3600);
    EXPECT_EQ(axis.home(home_mode::restore), 0);
}

TEST(DriveEncoderPosition, BothEndsOfTheRangeBelongToIt)
{
    struct
    {
        uint32_t direction;
        // The range is 64 * 1000 / 3 = 21333 1/3 units. So 21333 is still inside, while 21334 lies
        // beyond and comes back at 1, and -1 goes to 21332. With direction 255 the range runs down
        // from 0 and the cases are mirrored.
        int64_t position, stays;
    } const cases[] = {{0, 21'333, 21'333},     {0, 21'334, 1},     {0, -1, 21'332},
                       {255, -21'333, -21'333}, {255, -21'334, -1}, {255, 1, -21'332}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.position);
        DrxEncEndless encoder = {.endlessPosition = c.position,
                                 .encData = {.countingRange = 64,
                                             .divisor = 3,
                                             .multiplier = 1000,
                                             .fineRange = 1000,
                                             .direction = c.direction}};
        ASSERT_TRUE(scale_encoder(encoder));
        HandleEncoderOverflowExtEncoder(encoder);
        EXPECT_EQ(encoder.endlessPosition - (encoder.refOffsetFrac == 2), c.stays);
        // The offset may change only when the position was shifted by a range; a position inside
        // must leave it at 0.
        EXPECT_EQ(encoder.refOffset == 0, c.position == c.stays);
    }
}

} // namespace
