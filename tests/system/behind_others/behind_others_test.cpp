// A block behind another one does what it does alone. Nobody can write down the right result of each block behind each other one,
// so the test compares: a block works, then another one or the same with other inputs, and then it works again from the same place
// with the inputs that it had before. It has to show the same outputs, and both axes the same states, errors and ways, cycle by cycle
// and until they stand. What it does first is no measure: it creates things in the drive that stay there.
//
// Only this order finds what one block leaves to the next, for a drive gets only what differs from the values that it has.
//
// For a longer search:
//     PAIR_SEEDS="100 500" PAIR_ROUNDS=10 system_tests --gtest_filter='*BehindOthers*'
// PAIR_DIARY=200 shows so many of the last events with a failure.

#include "compared_runs.h"
#include "interludes.h"
#include "search_settings.h"

namespace behind_others
{
namespace
{

using badly_treated::Drive;

/// Does what may leave something behind, and returns what that was.
std::string do_something_else(Workshop& workshop, ComparedRuns& runs, const std::string& block, Dice& dice)
{
    const int seed = dice.below(1'000'000);
    if (dice.one_in(10))
        return write_parameters(workshop, seed);
    if (dice.one_in(20)) {
        const std::string what = lose_drive(workshop, seed);
        runs.run(block, seed); // creates in the drive again what the next run finds there
        return what;
    }
    return disturb_by(workshop, dice.one_in(4) ? block : workshop.any_block(dice, false), seed);
}

/// Behind others a command is a longer list. By these cycles a slave may miss a start position or the end of a pass, and go on a whole
/// period later. An input that changes all the time may do so before the master sets off. Both happen alone, too, when the button is
/// pressed or the master started later.
bool is_only_late(ComparedRuns& runs, const std::string& block, int inputs, const Course& alone,
                  const Course& behind)
{
    constexpr int longest_delay = 8; // cycles
    if (!alone.has_commands || !difference(alone, runs.run(block, inputs)).empty())
        return false;
    int delay = 1;
    while (delay <= longest_delay && !difference(runs.run(block, inputs, {.delay = delay}), behind).empty())
        ++delay;
    return delay <= longest_delay;
}

class BehindOthers : public testing::TestWithParam<int>
{};

TEST_P(BehindOthers, ABlockDoesWhatItDoesAlone)
{
    constexpr int others = 3;
    constexpr Drive drive_by_seed[] = {Drive::emulated, Drive::emulated, Drive::on_bus};
    const int seed = GetParam();
    badly_treated::Diary diary(search_setting("PAIR_DIARY", 0));
    Workshop workshop(seed, drive_by_seed[seed % std::size(drive_by_seed)], diary);
    ComparedRuns runs(workshop);
    Dice dice(seed);
    for (int round = 0; round < search_setting("PAIR_ROUNDS", 2) && !HasFailure(); ++round) {
        const std::string block = workshop.any_block(dice, true);
        const int inputs = dice.below(1'000'000);
        runs.run(block, inputs);
        const Course alone = runs.run(block, inputs);
        std::string story;
        for (int other = 0; other < others && !HasFailure(); ++other) {
            story = do_something_else(workshop, runs, block, dice) + (story.empty() ? "" : ", before that ") +
                    story;
            // The inputs of this one change all the time, so it matters when its axis sets off.
            const bool in_company = dice.one_in(4) && block != "MC_KQ_OffsetVelocity";
            const Course behind = runs.run(block, inputs, {.in_company = in_company});
            // A drive that was lost has room again.
            if (alone.lacks_room() || behind.lacks_room() ||
                alone.helper_lacks_room() != behind.helper_lacks_room())
                break;
            const std::string different = difference(alone, behind);
            const std::string events = diary.report();
            // A lost drive forgets drive blocks that a list has to switch off, so from then on `alone` may be the late one.
            const bool is_same =
                different.empty() || is_only_late(runs, block, inputs, alone, behind) ||
                (workshop.drive_was_lost && is_only_late(runs, block, inputs, behind, alone));
            EXPECT_TRUE(is_same && !diary.has_fault())
                << "With seed " << seed << ", " << block << " does not do the same as before, "
                << (in_company ? "in company and " : "") << "behind " << story << ":\n"
                << different << (diary.has_fault() ? diary.report() : events) << "On "
                << workshop.machine.construction.text();
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Machines, BehindOthers,
                         testing::Range(search_setting("PAIR_SEEDS", 1),
                                        search_setting("PAIR_SEEDS", 12, 1) + 1));

} // namespace
} // namespace behind_others
