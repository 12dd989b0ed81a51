// Two or three blocks in different tasks command one axis within some milliseconds, beside displays that poll it: the last
// command has it. Each command has a speed of its own, by which the axis tells whom it obeys.
//
// ORDER_SEED=100 ORDER_MACHINES=50 searches for longer.

#include "cam_in_out.h"
#include "cams.h"
#include "coupled_axes.h"
#include "cyclic_moves.h"
#include "gears.h"
#include "jog.h"
#include "polling_display.h"
#include "search_settings.h"

#include <memory>
#include <random>
#include <sstream>

namespace random_order
{

using namespace std::chrono_literals;

// At this rate a change of speed by 1000 takes 20 ms, about as long as the longest gap, so a
// command may well come while the axis still ramps for the one before.
constexpr float ramp = 50'000;
constexpr int longest_gap = 20; ///< ms between two commands

struct Command
{
    bench::Usec time;
    float speed;
};

/// A block, and the commands that it has yet to give.
struct Rival
{
    // Must be the block's own exported_name and not a copy of the text, because serve compares it
    // with that of MC_Halt_typ by address.
    const char* name;
    int task_class;
    std::function<void(float speed)> set_speed;
    std::function<void(bool)> trigger;
    std::function<void()> call;
    std::function<bool()> aborted;
    std::function<int()> error;
    std::function<bool()> busy;
    // The level at the trigger input. It starts low, so the first command needs one call; a later
    // one needs two, since the level has to fall first.
    bool triggered = false;
    std::deque<Command> commands = {};
};

// One machine that lives through many trials. A trial deals out blocks and timed commands, compete
// runs each block in a program of its own, and serve notes in last_ and speed_ whose trigger rose
// last. The slave must then hold that speed. The seed fixes the machine and the dice, so the same
// seed deals the same commands again.
class Contest : public CoupledMachine
{
public:
    explicit Contest(unsigned seed)
        : CoupledMachine({.master = seed % 2 == 0 ? MasterOn::same_drive : MasterOn::other_drive}),
          dice_(seed)
    {
        start();
        EXPECT_EQ(download_cam(plc, *slave.axis, 1, line_cam(1000, 1), true), 0);
        // The master keeps this speed through the trials, and a coupling turns it into the speed
        // of its command: a numerator of 700 over the denominator 1000 gives 700.
        run_at(master, 1000);
    }
    ~Contest() { plc.stop(); }

    void trial()
    {
        std::deque<Rival> rivals;
        for (int i = 2 + roll(2); i > 0; --i)
            rivals.push_back(any_block(1 + roll(3)));
        // Leaves time to set up the displays and programs before the first command is due.
        bench::Usec time = plc.clock().now() + 20ms;
        // One command for each rival and two more for rivals drawn at random. With two rivals the
        // planned speeds are 600, 700, 800 and 900.
        for (size_t i = 0; i < rivals.size() + 2; ++i) {
            Rival& rival = rivals[i < rivals.size() ? i : roll(static_cast<int>(rivals.size()))];
            // The gap may be 0, and then two commands are due at the same time.
            rival.commands.push_back({time += 1ms * roll(longest_gap), 600 + 100 * static_cast<float>(i)});
        }
        std::deque<PollingDisplay> displays;
        for (int i = roll(3); i > 0; --i)
            displays.emplace_back(plc, slave, 1 + roll(3), 1 + roll(3));
        compete(rivals);
        stop(slave);
        pulse(slave.reset.Execute);
    }

private:
    // Gives 0 to count - 1, so count must be above 0. The standard fixes the sequence of mt19937
    // but not the results of its distributions, hence the plain remainder.
    int roll(int count) { return static_cast<int>(dice_() % count); }

    template <class Block, class SetSpeed>
    Rival rival(const Block& inputs, int task_class, SetSpeed set_speed)
    {
        // The closures below share this one block, which lives until the last of them is gone.
        const auto block = std::make_shared<Block>(inputs);
        // Blocks without an Execute input are commanded by the level of Enable.
        const auto trigger = [block](bool level) {
            if constexpr (requires { block->Execute; })
                block->Execute = level;
            else
                block->Enable = level;
        };
        return {.name = Block::exported_name,
                .task_class = task_class,
                .set_speed = [=](float speed) { set_speed(*block, speed); },
                .trigger = trigger,
                .call = [=, this] { plc.call(*block); },
                .aborted = [=] { return block->CommandAborted; },
                .error = [=] { return block->ErrorID; },
                .busy = [=] { return block->Busy; }};
    }

    Rival any_block(int task_class)
    {
        const auto velocity = [](auto& block, float speed) { block.Velocity = speed; };
        const auto ratio = [](auto& block, float speed) {
            block.RatioNumerator = static_cast<int16_t>(speed);
        };
        // Runs when the trigger rises, so the offset is the slave's position at the command and
        // not the one at the time the block was made.
        const auto scaling = [this](MC_CamIn_typ& block, float speed) {
            block.SlaveScaling = static_cast<int32_t>(speed);
            block.SlaveOffset = static_cast<float>(slave.position());
        };
#define RAMPS .Acceleration = ramp, .Deceleration = ramp
#define COUPLING .Master = master, .Slave = slave
        switch (roll(8)) {
        case 0: return rival(MC_MoveVelocity_typ{.Axis = slave, RAMPS}, task_class, velocity);
        case 1:
            // Even at 1000 this distance lasts 1000 s, so the move cannot end by itself during a
            // trial.
            return rival(MC_MoveAdditive_typ{.Axis = slave, .Distance = 1e6F, RAMPS}, task_class, velocity);
        case 2:
            return rival(MC_KQ_JogVelocity_typ{.Axis = slave, RAMPS, .JogPositive = true}, task_class,
                         velocity);
        // Stays in class 1, whatever class was rolled.
        case 3: return rival(MC_KQ_MoveCyclicVelocity_typ{.Axis = slave, RAMPS}, 1, velocity);
        case 4: return rival(MC_GearIn_typ{COUPLING, .RatioDenominator = 1000}, task_class, ratio);
        case 5: return rival(MC_KQ_GearIn_typ{COUPLING, .RatioDenominator = 1000}, task_class, ratio);
        case 6:
            return rival(MC_CamIn_typ{COUPLING, .MasterScaling = 1, .CamTableID = 1}, task_class, scaling);
        default:
            return rival(MC_Halt_typ{.Axis = slave, .Deceleration = ramp}, task_class, [](auto&, float) {});
        }
#undef RAMPS
#undef COUPLING
    }

    /// One call of a block. Each of its commands begins with a call in which the trigger is low.
    void serve(Rival& rival)
    {
        if (!rival.commands.empty() && plc.clock().now() >= rival.commands.front().time) {
            // If the trigger is still high from an earlier command, this call only lowers it. The
            // command stays in the queue and is given in the next call.
            rival.triggered = !rival.triggered;
            rival.trigger(rival.triggered);
            if (rival.triggered) {
                // Noted here and not taken from the plan, because the extra low call can put a
                // command behind one that was planned later.
                last_ = &rival;
                // A halt ignores its planned speed, so the axis is expected to stand.
                speed_ = rival.name == MC_Halt_typ::exported_name ? 0 : rival.commands.front().speed;
                rival.set_speed(speed_);
                rival.commands.pop_front();
                story_ << "\n"
                       << plc.clock().now().count() << " us " << rival.name << " in class "
                       << rival.task_class << ": " << speed_;
            }
        }
        rival.call();
    }

    void compete(std::deque<Rival>& rivals)
    {
        story_.str("");
        std::vector<int> programs;
        // The lambda refers to the element of the deque and not to the loop variable, so rivals
        // must outlive the programs.
        for (Rival& rival : rivals)
            programs.push_back(plc.program(rival.task_class, [&] { serve(rival); }));
        ASSERT_TRUE(until(
            [&] { return std::ranges::all_of(rivals, [](auto& rival) { return rival.commands.empty(); }); }));

        // The last block may refuse its command: a coupled slave takes no other coupling.
        int cycles_obeyed = 0;
        // The tolerance of 20 is well below the 100 between two commands, so the speed of another
        // command does not pass.
        const auto obeyed = [&] { return std::abs(slave.speed() - speed_) < 20 && !last_->aborted(); };
        // Wants 100 hits in a row; a single miss starts the count again at 0. An error of the last
        // block ends the wait as well.
        EXPECT_TRUE(until(
            [&] { return (cycles_obeyed = obeyed() ? cycles_obeyed + 1 : 0) == 100 || last_->error() != 0; },
            3s))
            << "at " << slave.speed() << story_.str();

        // The programs go on calling the blocks with a low trigger, so that Busy can fall before
        // they are ended.
        for (Rival& rival : rivals)
            rival.trigger(false);
        stop(slave);
        EXPECT_TRUE(until([&] {
            return std::ranges::none_of(rivals, [](auto& rival) { return rival.busy(); });
        })) << story_.str();
        for (const int program : programs)
            plc.end_program(program);
    }

    std::mt19937 dice_;
    Rival* last_ = nullptr; ///< has given the last command
    float speed_ = 0;       ///< its speed
    std::ostringstream story_;
};

TEST(CommandsOfOneAxis, TheLastOfManyHasTheAxisWhateverTheMoment)
{
    const int first = search_setting("ORDER_SEED", 1);
    // The default seeds 1 and 2 give one machine with the master on the other drive and one with
    // it on the same drive.
    for (int seed = first; seed < first + search_setting("ORDER_MACHINES", 2); ++seed) {
        Contest contest(seed);
        for (int trial = 0; trial < 40 && !HasFailure(); ++trial) {
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", trial " << trial);
            contest.trial();
        }
    }
}

} // namespace random_order
