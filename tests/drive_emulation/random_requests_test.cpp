// Whatever a request carries, the drive answers it and goes on. The sanitizer build finds what a plain one survives.

#include "hardware_bench.h"

#include "emulated_parameters.h"

#include <cmath>
#include <random>

using namespace drive_emulation;

namespace
{

/// Values that often break something, between random ones.
class Values
{
public:
    // The same seed gives the same sequence, so a failing run can be repeated.
    explicit Values(uint32_t seed) : random_(seed) {}

    // Answers 0 to limit - 1; the limit must not be 0.
    uint32_t below(uint32_t limit) { return random_() % limit; }
    std::vector<uint8_t> bytes()
    {
        std::vector<uint8_t> data(8);
        for (int word = 0; word < 2; word++) {
            const uint32_t value = next();
            std::memcpy(&data[static_cast<size_t>(4 * word)], &value, 4);
        }
        return data;
    }

private:
    uint32_t next()
    {
        // Limits of the integer types and bit patterns that are special as a float, such as
        // 0x7F800000 for infinity and 0x7FC00000 for NaN, since the same bytes may be read as
        // either.
        static constexpr uint32_t odd[] = {
            0,          1,          2,          0x7F,       0xFF,       258,        0x7FFF,
            0x8000,     0xFFFF,     0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x7F800000, 0xFF800000,
            0x7FC00000, 0x7F7FFFFF, 0x00000001, 0x3F800000, 0x42C80000, 0xC2C80000, 0x4B189680};
        switch (below(3)) {
        case 0: return odd[below(std::size(odd))];
        case 1: return below(2000);
        default: return random_();
        }
    }
    std::mt19937 random_;
};

// The requests depend only on the seed, the parameter table and the number of axes. An additional
// draw anywhere in the loop changes all requests after it.
void send_random_requests(EmulatedDriveBench& drive, uint32_t seed, int count)
{
    Values values(seed);
    const auto& rows = emulated_drive::rows;
    for (int k = 0; k < count; k++) {
        // About one request in 20 takes any 16-bit number, which mostly hits no row of the table.
        const uint16_t par_id = values.below(20) != 0 ? rows[values.below(std::size(rows))].par_id
                                                      : static_cast<uint16_t>(values.below(0x10000));
        const int axis = static_cast<int>(values.below(static_cast<uint32_t>(drive.axes.size())));
        const std::vector<uint8_t> data = values.bytes();
        SCOPED_TRACE("request " + std::to_string(k) + ", parameter " + std::to_string(par_id));
        // Two of the four draws end in the default, so half of the requests are writes.
        switch (values.below(4)) {
        case 0: drive.read(par_id, axis); break;
        case 1: drive.mailbox(par_id, values.below(2) != 0, data, axis); break;
        default: drive.write_bytes(par_id, data, axis);
        }
        // One request in 50 on average, some 40 in a run of 2000; random values alone would hardly
        // switch an axis on and home it.
        if (values.below(50) == 0) { // often enough that movements start
            drive.write(parid::system_change_boot_state, 24, axis);
            drive.write(parid::simulation_command, 258, axis);
            drive.write(parid::controller_command, 258, axis);
            drive.write(parid::start_homing, {0, 0, 0}, axis);
        }
        // NaN or infinity in a position would spread through later sums, so it is caught at the
        // request that brought it in. A failed ASSERT leaves only this function; the caller goes
        // on with the next seed.
        ASSERT_TRUE(std::isfinite(drive.axis(axis).generator.profile.output.fraction));
        ASSERT_TRUE(std::isfinite(drive.axis(axis).virtual_axis.profile.output.fraction));
        ASSERT_TRUE(std::isfinite(drive.axis(axis).loop.set_position.fraction));
    }
}

TEST(RandomRequests, DoNoHarmToSimulatedAxes)
{
    for (uint32_t seed = 1; seed <= 20; seed++) {
        // Odd seeds run with the short cycle, even ones with the long.
        EmulatedDriveBench drive({.nodes = {1, 2}, .cycle_us = seed % 2 ? 1000U : 15625U});
        send_random_requests(drive, seed, 2000);
    }
}

/// Modules that fail now and then, and an encoder that jumps.
void disturb(HardwareBench& drive, Values& values)
{
    const auto seldom = [&] { return values.below(100) == 0; };
    if (seldom())
        drive.encoder.counter = static_cast<uint16_t>(values.below(0x10000));
    if (seldom())
        drive.encoder.mark_counter++;
    // Flips the switch, which then stays so until the next flip, unlike the two states below,
    // which are written at every call.
    if (seldom())
        drive.inputs.positive_limit ^= 1;
    drive.encoder.status = !seldom();
    drive.drive16.drive_ok = !seldom();
}

TEST(RandomRequests, DoNoHarmToAxesWithHardware)
{
    static constexpr AX_HwPv kinds[] = {
        servo,
        stepper,
        {.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SM16_PCTRL, .DiDoIf_Typ = ncPXC_DIDO},
    };
    for (uint32_t seed = 1; seed <= 20; seed++) {
        HardwareBench drive(kinds[seed % std::size(kinds)]);
        // A generator of its own keeps the requests independent of how many cycles the drive runs.
        Values disturbances(seed);
        // Disturbs after the bench's own hook has run, so that the hook cannot overwrite the
        // faults in the same cycle.
        drive.before_cycle = [&, play = drive.before_cycle] {
            play();
            disturb(drive, disturbances);
        };
        send_random_requests(drive, seed, 2000);
    }
}

} // namespace
