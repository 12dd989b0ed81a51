// Changes of the cam at every moment of a pass. However they come, each pass is wholly the old one or wholly the new one.

#include "cam_machine.h"
#include "cam_values.h"

#include "cam_dwell.h"
#include "cam_in_out.h"
#include "cam_transition.h"
#include "extended_cam_in.h"

#include <random>

namespace cam_couplings::whole_passes
{

constexpr uint8_t short_wave = 3; ///< periodic, 20 for the master and 10 for the slave
constexpr uint8_t short_line = 4; ///< periodic, 10 for both

const CamProfile_typ& profile_of(uint8_t cam)
{
    // The cubic is 10 * (3u² - 2u³) with u = x / 20: it rises from 0 to 10, is flat at both ends
    // and steepest in the middle, at 0.75. The profiles are static because a reference to them is
    // returned.
    static const CamProfile_typ wave_cam = cam_of(20, 10, {{{0, 0, 3 * 10 / 400.F, -2 * 10 / 8000.F}, 20}});
    static const CamProfile_typ line = line_cam(10, 10);
    return cam == short_wave ? wave_cam : line;
}

/// What a change brings. No two share a value, so a mixture fits none of them.
struct Format
{
    uint8_t cam;
    int master_factor;
    int slave_factor;

    int length() const { return static_cast<int>(profile_of(cam).head.master_period) * master_factor; }
    double slave_at(double way) const
    {
        // Halfway through format 1, at 30 of 60, the cam is read at 30 / 3 = 10, where it is 5, so
        // the slave is at 5 * 5 = 25.
        return slave_factor * cam_value(profile_of(cam), way / master_factor);
    }
};
// The passes last 40, 60, 70 and 40 units of the master and move the slave by 20, 50, -30 and -40,
// so one round of all four brings it back to where it was.
constexpr Format formats[] = {
    {short_line, 4, 2}, {short_wave, 3, 5}, {short_line, 7, -3}, {short_wave, 2, -4}};

/// Both positions are shown as whole units, and the steepest slope is 1.5.
constexpr double tolerance = 2.6;

/// Follows a slave from pass to pass without asking the block which one it runs: it tries all that may come, and one of them
/// has to fit in every cycle.
class PassWatch
{
public:
    int dwell = 0;

    void begin(int master, int slave, int format)
    {
        guesses_ = {{format, master, static_cast<double>(slave)}};
    }

    /// Returns false when the slave is in no possible pass.
    bool watch(int master, int slave)
    {
        std::vector<Guess> now;
        for (const Guess& guess : guesses_)
            follow(guess, master, now);
        std::erase_if(
            now, [&](const Guess& guess) { return std::abs(slave - slave_in(guess, master)) > tolerance; });
        // Once the list is empty it stays so, because new guesses grow only out of old ones; each
        // later call then returns false.
        guesses_ = now;
        return !guesses_.empty();
    }

    /// Returns whether this format runs for certain.
    bool is_in(int format) const
    {
        // The empty list needs its own test, because all_of() is true for it.
        return !guesses_.empty() &&
               std::ranges::all_of(guesses_, [&](const Guess& guess) { return guess.format == format; });
    }

    /// Returns how far the master is in the pass that runs.
    int place(int master) const { return guesses_.empty() ? 0 : master - guesses_.front().master; }

private:
    struct Guess
    {
        int format;
        int master;
        double slave; ///< both where the pass begins

        bool operator==(const Guess& other) const
        {
            // The same pass can be reached by different routes whose sums differ by rounding,
            // hence the margin.
            return format == other.format && master == other.master && std::abs(slave - other.slave) < 0.01;
        }
    };

    static double slave_in(const Guess& guess, int master)
    {
        const Format& format = formats[guess.format];
        // The clamp holds the slave at the end of the pass during the dwell: format 0 with a dwell
        // of 30 gives 20 for each way from 40 to 70.
        return guess.slave + format.slave_at(std::clamp(master - guess.master, 0, format.length()));
    }

    void follow(const Guess& guess, int master, std::vector<Guess>& now) const
    {
        const auto add = [&](const Guess& next) {
            if (std::ranges::find(now, next) == now.end())
                now.push_back(next);
        };
        const int length = formats[guess.format].length();
        const int way = master - guess.master;
        // Both limits belong to the pass, so at a border the old pass and its neighbours are all
        // kept until the slave tells them apart.
        if (way >= 0 && way <= length + dwell)
            add(guess);
        // Every format may come next, since the watch is not told of the changes. For a master
        // that goes back, the other pass must end where this one begins, so its whole way is
        // subtracted.
        for (int next = 0; next < static_cast<int>(std::size(formats)); ++next) {
            const Format& format = formats[next];
            // With format 0 begun at 100 and no dwell, a master at 140 adds all four formats from
            // 140, with the slave 20 further. A call steps over one pass at most, so the master
            // has to be watched at least once per pass.
            if (way >= length + dwell)
                add({next, guess.master + length + dwell, slave_in(guess, guess.master + length)});
            else if (way <= 0 && dwell == 0)
                add({next, guess.master - format.length(), guess.slave - format.slave_at(format.length())});
        }
    }

    std::vector<Guess> guesses_;
};

constexpr int start = 100; ///< of the first pass
constexpr int lead_in_way = 10;

template <class Block>
Block coupling()
{
    // The blocks differ in their inputs. Each `requires` asks whether the type has one, and the
    // branch that does not fit is discarded, so one function serves them all.
    Block block = {};
    if constexpr (requires { block.MasterOffset; })
        block.MasterOffset = start;
    else
        block.MasterStartPosition = start;
    if constexpr (requires { block.MasterInterval; })
        block.MasterInterval = start;
    if constexpr (requires { block.DwellMasterDistance; }) {
        block.DwellMasterDistance = 30;
        block.LeadInMasterDistance = 40;
        block.LeadInSlaveDistance = lead_in_way;
    }
    return block;
}

// Runs one block with a PassWatch beside it. The constructor couples the slave with format 0 and
// waits before it sets the master going; from then on a program checks every cycle, and the tests
// only ask for changes.
template <class Block>
struct Machine : CamMachine<Block>
{
    using CamMachine<Block>::block, CamMachine<Block>::slave, CamMachine<Block>::master,
        CamMachine<Block>::plc;

    explicit Machine(int task_class = 1)
        : CamMachine<Block>(coupling<Block>(), {.slave_axis = {.acceleration_limit = 1e7F}}, task_class),
          task_class(task_class)
    {
        for (const uint8_t cam : {short_wave, short_line})
            EXPECT_EQ(download_cam(plc, *slave.axis, cam, profile_of(cam), true), 0);
        choose(0);
        if constexpr (requires { block.Execute; }) {
            give(block.Execute);
        } else {
            block.Enable = true;
            EXPECT_TRUE(this->until([&] { return block.Active; })) << block.ErrorID;
            if constexpr (requires { block.EnterCam; })
                give(block.EnterCam);
            else
                give(block.StartCoupling);
        }
        plc.cycles(300);
        if constexpr (requires { block.DwellMasterDistance; })
            passes.dwell = static_cast<int>(block.DwellMasterDistance);
        // The watch needs its first guess before the program below uses it. With a dwell there is
        // a lead-in too, so the first pass finds the slave at 10 and not at 0.
        passes.begin(start, passes.dwell != 0 ? lead_in_way : 0, 0);
        plc.program(1, [this] {
            const int position = master.position();
            // Before `start` nothing is compared. A failure stays: once `is_whole` is false,
            // watch() is not called again.
            is_whole = is_whole && (position < start || passes.watch(position, slave.position()));
        });
        this->run_at(master, 1000);
        plc.cycles(start);
    }

    void choose(int format)
    {
        block.CamTableID = formats[format].cam;
        if constexpr (requires { block.MasterScaling; }) {
            block.MasterScaling = static_cast<float>(formats[format].master_factor);
            block.SlaveScaling = static_cast<float>(formats[format].slave_factor);
        } else {
            block.MasterFactor = static_cast<decltype(block.MasterFactor)>(formats[format].master_factor);
            block.SlaveFactor = static_cast<decltype(block.SlaveFactor)>(formats[format].slave_factor);
        }
    }

    void give(bool& input)
    {
        input = true;
        plc.cycles(1, task_class);
        input = false;
        // A cycle with the input off lets the block see a new edge next time, however soon that
        // comes.
        plc.cycles(1, task_class);
    }

    void change_to(int format)
    {
        choose(format);
        if constexpr (requires { block.Execute; })
            give(block.Execute);
        else
            give(block.UpdateParameters);
    }

    /// At the beginning of a pass it may still be any.
    bool comes_into(int format)
    {
        // The longest pass, 70 and a dwell of 30, takes 100 ms at this speed, so the limit leaves
        // room for a new one to begin and show itself.
        return this->until([&] { return passes.is_in(format); }, std::chrono::milliseconds(150));
    }

    const int task_class;
    PassWatch passes;
    bool is_whole = true;
};

template <class Block>
struct WholePasses : testing::Test
{};
using Blocks = testing::Types<MC_CamIn_typ, MC_KQ_CamIn_typ, MC_KQ_CamDwell_typ, MC_KQ_CamTransition_typ>;
TYPED_TEST_SUITE(WholePasses, Blocks);

TYPED_TEST(WholePasses, AChangeAtEveryMoment)
{
    Machine<TypeParam> m;
    int format = 0;
    for (int moment = 0; moment < 100; ++moment) {
        const int length = formats[format].length() + m.passes.dwell;
        // The length includes the dwell, so the change falls into that as well. Format and moment
        // move on together: format 0 is left at the moments 0, 4, 8 and so on, format 1 at 1, 5,
        // 9.
        ASSERT_TRUE(m.until([&] { return m.passes.place(m.master.position()) % length == moment % length; }));
        format = (format + 1) % static_cast<int>(std::size(formats));
        m.change_to(format);
        m.plc.cycles(300);
        ASSERT_TRUE(m.is_whole) << "format " << format << " at " << moment % length << " of " << length;
        ASSERT_TRUE(m.comes_into(format)) << "format " << format << " at " << moment % length;
    }
    EXPECT_EQ(m.block.ErrorID + m.slave.first_error(), 0);
}

TYPED_TEST(WholePasses, ManyChangesSoonAfterEachOther)
{
    for (const int task_class : {1, 3}) {
        Machine<TypeParam> m(task_class);
        std::minstd_rand random;
        int format = 0;
        for (int round = 0; round < 200; ++round) {
            format = static_cast<int>(random() % std::size(formats));
            m.change_to(format);
            // About half of the pauses are below 20 cycles, so changes come in bunches within one
            // pass.
            m.plc.cycles(static_cast<int>(random() % (random() % 2 == 0 ? 20 : 150)));
            ASSERT_TRUE(m.is_whole) << "class " << task_class << ", round " << round;
        }
        m.plc.cycles(500);
        EXPECT_TRUE(m.comes_into(format));
        EXPECT_EQ(m.block.ErrorID + m.slave.first_error(), 0);
    }
}

template <class Block>
void turn_round_and_change()
{
    Machine<Block> m;
    std::minstd_rand random;
    m.run_at(m.master, 1000);
    // This gives room for going back. The 30 backward legs of five rounds take at most about 30 *
    // 5 * 101 = 15,150 units, so the master stays beyond `start`, where the watch works.
    m.plc.cycles(20'000);
    for (int round = 0; round < 300; ++round) {
        if (round % 5 == 0)
            m.run_at(m.master, round % 2 == 0 ? -1000.F : 1000.F);
        m.change_to(static_cast<int>(random() % std::size(formats)));
        m.plc.cycles(static_cast<int>(random() % 100));
        ASSERT_TRUE(m.is_whole) << "round " << round;
    }
    EXPECT_EQ(m.block.ErrorID + m.slave.first_error(), 0);
}

/// The other two hold their slave at the start of a pass.
TEST(WholePassesBothWays, AMasterThatTurnsRoundWhileTheCamChanges)
{
    turn_round_and_change<MC_CamIn_typ>();
    turn_round_and_change<MC_KQ_CamIn_typ>();
}

/// The update gives the next pass twice the length, and half the dwell: passes begin at 1000, 4000, 7000 throughout.
TEST(WholePassesBothWays, AMasterThatReturnsFromTheDwellBehindAnUpdateFindsThePassItKnows)
{
    CamMachine<MC_KQ_CamDwell_typ> m({.LeadOutMasterDistance = 100,
                                      .LeadOutMasterPosition = 900,
                                      .MasterStartPosition = 1000,
                                      .DwellMasterDistance = 2000,
                                      .MasterFactor = 1,
                                      .SlaveFactor = 1,
                                      .CamTableID = wave});
    m.enable();
    m.command(m.block.StartCoupling);
    EXPECT_SLAVE_AT(m, 1500, 250);
    m.block.MasterFactor = 2;
    m.block.DwellMasterDistance = 1000;
    m.update();
    EXPECT_SLAVE_AT(m, 2500, 500);
    // The pass from 1000 keeps its old length, so 1500 is again its middle.
    EXPECT_SLAVE_AT(m, 1500, 250);
    // The second pass begins at 4000 with a length of 2000, so 5000 is its middle: 500 + 250.
    EXPECT_SLAVE_AT(m, 5000, 750);
    EXPECT_SLAVE_AT(m, 11'000, 1750);
}

/// The master is in the period before a single cam. Only the last of the changes counts at its end.
TEST(WholePassesBothWays, ChangesInFrontOfASingleCam)
{
    CamMachine<MC_CamIn_typ> m(
        {.MasterOffset = start, .MasterScaling = 1, .SlaveScaling = 1, .CamTableID = slope});
    EXPECT_EQ(download_cam(m.plc, *m.slave.axis, short_line, profile_of(short_line), true), 0);
    m.pulse(m.block.Execute);
    m.plc.cycles(300);
    m.move_to(m.master, 2 * start);
    m.run_at(m.master, -1000);
    ASSERT_TRUE(m.until([&] { return m.master.position() < 0; }));
    m.block.CamTableID = short_line;
    for (const float scaling : {2.F, -5.F}) {
        m.block.SlaveScaling = scaling;
        m.pulse(m.block.Execute);
        m.plc.cycles(40);
    }
    constexpr int before = start - 1000;
    ASSERT_TRUE(m.until([&] { return m.master.position() <= before - 7; }));
    // The slope has taken the slave to -500 when the master is at -900. From there the last
    // scaling of -5 counts: 7 units backwards are 35 upwards, while a scaling of 2 would give
    // -514.
    EXPECT_NEAR(m.slave.position(), -500 + 5 * 7, 5);
}

} // namespace cam_couplings::whole_passes
