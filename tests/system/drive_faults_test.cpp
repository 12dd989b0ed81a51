// A drive that fails in any way at any time: its neighbour doesn't notice, and when the faults are over it is started again.

#include "parameter_ids.h"
#include "support/drive_startup.h"

#include <random>

using namespace bench;
using namespace test_support;

namespace
{

// The test parameter is the seed from which the faults, their sizes and the pauses are drawn, so a
// failure can be repeated under its number. The neighbour is axes[0] and the spoiled drive
// axes[1], in the order of add_drive().
class DriveFaults : public DriveStartup, public testing::WithParamInterface<unsigned>
{
protected:
    // spoil() draws from this list and repair() goes through it, so no refusal outlives the
    // repair.
    static constexpr uint16_t refused[] = {
        parid::boot_state,           parid::general_status,  parid::trace_max_length,
        parid::live_sign_time,       parid::system_sw_reset, parid::system_module_version,
        parid::drive_identification,
    };

    unsigned any(unsigned count) { return random() % count; }

    /// Returns what it has done, for the message of a failed test.
    std::string spoil(SimulatedDrive& drive)
    {
        switch (any(8)) {
        case 0: drive.power_off(); return "off";
        case 1: drive.power_on(any(2) ? 16 : 32); return "on";
        case 2: drive.faults.silent = !drive.faults.silent; return "silent";
        case 3: drive.force_state(any(9)); return "state";
        case 4: drive.faults.lost_frames = any(3000); return "frames lost";
        case 5: drive.faults.answer_cycles = 1 + any(400); return "slow";
        // The error is at least 1, because 0 takes a refusal back, as in repair().
        case 6: drive.refuse(refused[any(std::size(refused))], 1 + any(20), 0, 1 + any(5)); return "refuses";
        default:
            act(axes[1]->head, ncNETWORK, any(2) ? ncSINGLE_INIT : ncINIT_WITHOUT_DOWNLOAD);
            return "start";
        }
    }

    static void repair(SimulatedDrive& drive)
    {
        drive.faults = {};
        drive.release_state();
        for (uint16_t par_id : refused)
            drive.refuse(par_id, 0, 0, 0);
        // Comes last, so that the drive boots with the faults already gone.
        drive.power_on();
    }

    std::mt19937 random{GetParam()};
};

TEST_P(DriveFaults, EndWithBothDrivesInOperation)
{
    add_drive(3);
    SimulatedDrive& faulty = add_drive(4);
    plc.load(modules);
    plc.start();
    std::string story;
    bool was_ready = false;
    const auto neighbour_fails = [&] {
        // Before its first start the neighbour isn't initialised either, which is no failure.
        was_ready |= axes[0]->network.initialised != 0;
        return was_ready && axes[0]->network.initialised == 0;
    };
    for (unsigned steps = 5 + any(10); steps > 0; --steps) {
        // Short pauses let the faults overlap, long ones let a start get further before the next
        // fault.
        ASSERT_FALSE(plc.run_until(neighbour_fails, std::chrono::milliseconds(any(any(2) ? 300 : 6000))))
            << story;
        story += spoil(faulty) + ", ";
    }
    repair(faulty);
    EXPECT_TRUE(plc.run_until(
        [&] { return axes[0]->network.initialised != 0 && axes[1]->network.initialised != 0; }, 600s))
        << story;
}

// The end of the range is excluded: the seeds are 96 to 103.
INSTANTIATE_TEST_SUITE_P(Any, DriveFaults, testing::Range(96u, 104u));

} // namespace
