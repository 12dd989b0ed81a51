// A machine whose axes work at random, in programs of several task classes at the same time. What each command has to
// do is known, so every step is checked. For a longer search, raise the number of machines or their time.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"

#include <gtest/gtest.h>

#include <cmath>
#include <coroutine>
#include <memory>
#include <optional>
#include <random>
#include <utility>
#include <vector>

using namespace bench;

namespace
{

// Awaiting it hands control back to Job::step, and the next step continues behind it.
constexpr std::suspend_always next_cycle;

/// Work that takes many cycles, written down as it happens: `co_await next_cycle` where the program waits.
class Job
{
public:
    struct promise_type
    {
        Job get_return_object() { return Job(std::coroutine_handle<promise_type>::from_promise(*this)); }
        // A new job does nothing until its first step, so creating one does not yet touch the
        // blocks.
        std::suspend_always initial_suspend() noexcept { return {}; }
        // Stopping at the end keeps the coroutine's frame alive. Without it the frame would free
        // itself, and both done() and the destructor would use freed memory.
        std::suspend_always final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { std::terminate(); }
    };

    explicit Job(std::coroutine_handle<promise_type> steps) : steps_(steps) {}
    // The source is left empty, so only one Job destroys the frame.
    Job(Job&& other) noexcept : steps_(std::exchange(other.steps_, nullptr)) {}
    // The old coroutine passes to the other Job and is destroyed with it. That is how a finished
    // job is freed when the next is assigned.
    Job& operator=(Job&& other) noexcept
    {
        std::swap(steps_, other.steps_);
        return *this;
    }
    ~Job()
    {
        if (steps_)
            steps_.destroy();
    }

    /// One cycle's part. False: that was the last one.
    bool step()
    {
        // A finished coroutine must not be resumed, so the caller has to replace the job once this
        // returns false.
        steps_.resume();
        return !steps_.done();
    }

private:
    std::coroutine_handle<promise_type> steps_;
};

struct AxisKind
{
    const char* name;
    int task_class;
    float units; ///< drive units in a unit
    // In units; 0 means an axis without a period.
    float period;
    AxisOptions options = {};
};

// The period in the attributes is in drive units and must agree with the fields: 360 units of 10
// make the 3600 of gTable. The last two axes share node 20, one real and one virtual.
const AxisKind kinds[] = {
    {"gLinear", 2, 1, 0},
    {"gTable", 1, 10, 360, {.attributes = R"(PLCopen_ModPos="3600,10")"}},
    {"gVirtual", 2, 1, 0, {.type = ncV_AXIS}},
    {"gSlow", 3, 1, 0, {.node = 20}},
    {"gSlowMaster", 3, 1, 1000, {.node = 20, .type = ncV_AXIS, .attributes = R"(PLCopen_ModPos="1000,1")"}},
};

// One axis with its blocks and its user program. Jobs only set inputs and read outputs; cycle()
// calls the blocks. Both the blocks and the jobs keep pointers into this object, so it must stay
// in its place.
class WorkingAxis
{
public:
    // The start-up counts as the first job.
    int jobs_done = 0;

    WorkingAxis(Controller& plc, const AxisKind& kind, unsigned seed)
        : plc_(plc), kind_(kind), axis_(emulated_axis(plc, kind.name, kind.options)), random_(seed)
    {
        position_.Enable = true;
        job_ = start_up();
    }

    std::string state() const
    {
        return std::string(kind_.name) + " " + job_name_ + ", at " + std::to_string(axis_.status.position) +
               " with speed " + std::to_string(axis_.status.speed);
    }

    /// The user program. It ends with the first failure, so that this stays the last one.
    void cycle()
    {
        // HasFailure looks at the whole test, so a failure on one axis ends the work of the others
        // as well.
        if (testing::Test::HasFailure())
            return;
        SCOPED_TRACE(std::string(kind_.name) + ", " + job_name_);
        // The order matters: the blocks run, their outputs are checked against the inputs they ran
        // with, and only then does the job change inputs for the next cycle. If the job came
        // before the check, an Execute just set would have no output yet.
        call_blocks();
        check_outputs(home_, move_, other_, further_, run_, halt_, stop_);
        EXPECT_FALSE(power_.Error) << power_.ErrorID;
        // begin_job sets the counter back, so the limit holds for a single job and turns an
        // endless wait into a failure.
        EXPECT_LT(++cycles_, 100'000) << "the job does not end";
        if (job_->step())
            return;
        ++jobs_done;
        begin_job();
    }

private:
    // From 0 to count - 1, and count must not be 0. The plain remainder gives the same choices for
    // a seed with each standard library, which the standard distributions do not promise.
    int any(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    /// Cycles until something else happens: half of the time while the command is still on its way.
    int moment() { return any(any(2) == 0 ? 5 : 100); }
    // Chosen in whole drive units and then converted, so the axis can reach it exactly. gTable
    // gets 0 to 359.9 in steps of 0.1, an axis without a period 0 to 3999.
    float any_position()
    {
        const auto range = static_cast<int>(kind_.period != 0 ? kind_.period * kind_.units : 4000);
        return static_cast<float>(any(range)) / kind_.units;
    }
    float any_of(std::initializer_list<float> values) { return values.begin()[any(int(values.size()))]; }

    void call_blocks()
    {
        // The fold calls the blocks from left to right. position_ is last, so it reads after the
        // commands of the same cycle.
        const auto call = [&](auto&... blocks) { (plc_.call(blocks), ...); };
        call(power_, home_, move_, other_, further_, run_, halt_, stop_, jog_, position_);
    }

    /// While `Execute` is set, exactly one output is; commands that are possible never fail.
    template <class... Blocks>
    void check_outputs(const Blocks&... blocks)
    {
        const auto check = [](const auto& block) {
            int outputs = block.Busy + block.CommandAborted + block.Error;
            // The velocity block has no Done, so for that type the line is left out when
            // compiling.
            if constexpr (requires { block.Done; })
                outputs += block.Done;
            EXPECT_FALSE(block.Error) << block.exported_name << " " << block.ErrorID;
            // Without Execute no output is fine, but so is one: a command goes on after Execute
            // has fallen and still reports its end.
            EXPECT_TRUE(outputs == 1 || (outputs == 0 && !block.Execute))
                << block.exported_name << " shows " << outputs << " outputs";
        };
        (check(blocks), ...);
    }

    void begin_job()
    {
        struct
        {
            const char* name;
            Job (WorkingAxis::*start)();
        } const jobs[] = {
            {"moves to a position", &WorkingAxis::move_to_position},
            {"moves by a distance", &WorkingAxis::move_by_distance},
            {"gets a command for one cycle", &WorkingAxis::command_for_one_cycle},
            {"gets a new target", &WorkingAxis::new_target},
            {"is taken over", &WorkingAxis::take_over},
            {"runs and halts", &WorkingAxis::run_and_halt},
            {"runs and is stopped", &WorkingAxis::run_and_stop},
            {"turns round", &WorkingAxis::turn_round},
            {"jogs", &WorkingAxis::jog},
            {"is switched off in a movement", &WorkingAxis::switch_off},
            {"is homed", &WorkingAxis::home},
        };
        // The next cycle calls the blocks with these inputs before the new job takes its first
        // step. So old outputs are gone by then, and the first Execute of the job is a rising
        // edge.
        home_.Execute = move_.Execute = other_.Execute = further_.Execute = false;
        run_.Execute = halt_.Execute = stop_.Execute = false;
        for (auto* block : {&move_, &other_}) {
            set_speed(*block);
            block->Position = any_position();
            block->Direction = static_cast<uint8_t>(any(4));
        }
        set_speed(further_);
        set_speed(run_);
        set_speed(jog_);
        // The difference of two positions can be negative or 0, so both directions and an empty
        // movement occur.
        further_.Distance = any_position() - any_position();
        // Only 0 or 1, which turn_round relies on when it swaps the direction.
        run_.Direction = static_cast<uint8_t>(any(2));
        halt_.Deceleration = stop_.Deceleration = run_.Deceleration;

        const auto& next = jobs[any(std::size(jobs))];
        job_name_ = next.name;
        // The finished job is destroyed here, which is allowed because cycle() has already left
        // it.
        job_ = (this->*next.start)();
        cycles_ = 0;
    }

    template <class Block>
    void set_speed(Block& block)
    {
        // The values are in drive units and are divided for the block: 20'000 becomes 2000 on
        // gTable and stays 20'000 on gLinear.
        block.Velocity = any_of({4000, 20'000}) / kind_.units;
        block.Acceleration = any_of({200'000, 800'000}) / kind_.units;
        block.Deceleration = any_of({200'000, 800'000}) / kind_.units;
    }

    void expect_at(float position)
    {
        // On a periodic axis only the shortest way round counts: at 359.995 with target 0 and
        // period 360, the remainder is -0.005. The tolerance is a tenth of a drive unit, 0.01 on
        // gTable.
        const float distance = position_.Position - position;
        EXPECT_NEAR(kind_.period != 0 ? std::remainder(distance, kind_.period) : distance, 0,
                    0.1F / kind_.units);
        expect_standing();
    }
    void expect_standing() { EXPECT_EQ(axis_.status.speed, 0); }
    void expect_speed()
    {
        // The status gives the speed in drive units and with a sign, while the block takes a
        // velocity in units and a separate direction.
        const float speed = run_.Velocity * kind_.units;
        EXPECT_NEAR(axis_.status.speed, run_.Direction == move_direction::negative ? -speed : speed, 1);
    }

    Job start_up()
    {
        power_.Enable = true;
        while (!power_.Status)
            co_await next_cycle;
        // The mode stays set, so the later job that homes the axis uses it too.
        home_.HomingMode = home_mode::direct;
        home_.Execute = true;
        while (!home_.Done)
            co_await next_cycle;
    }

    Job move_to_position()
    {
        const int start = axis_.status.position;
        move_.Execute = true;
        while (!move_.Done)
            co_await next_cycle;
        expect_at(move_.Position);
        // The status position counts on across the period, so the sign of the difference shows
        // which way the axis turned. Without a period the target alone decides the direction, and
        // nothing is checked.
        const int way = axis_.status.position - start;
        if (kind_.period != 0 && move_.Direction == move_direction::positive) {
            EXPECT_GE(way, 0);
        } else if (kind_.period != 0 && move_.Direction == move_direction::negative) {
            EXPECT_LE(way, 0);
        }
    }

    Job move_by_distance()
    {
        const int start = axis_.status.position;
        further_.Execute = true;
        while (!further_.Done)
            co_await next_cycle;
        // Rounding removes the float error of the conversion, after which the distance must be
        // exact to the drive unit.
        EXPECT_EQ(axis_.status.position - start, std::lround(further_.Distance * kind_.units));
    }

    Job command_for_one_cycle()
    {
        move_.Execute = true;
        co_await next_cycle;
        move_.Execute = false;
        // The command must run to its end although Execute is gone. Done then shows for one cycle
        // only, which the last two lines check.
        while (!move_.Done)
            co_await next_cycle;
        expect_at(move_.Position);
        co_await next_cycle;
        EXPECT_FALSE(move_.Done);
    }

    Job new_target()
    {
        move_.Execute = true;
        // The loop also waits at 0, so the new target comes after 1 to 100 cycles, before or after
        // the first one is reached.
        for (int wait = moment(); wait >= 0; --wait)
            co_await next_cycle;
        move_.Execute = false;
        co_await next_cycle;
        move_.Position = any_position();
        move_.Execute = true;
        // Waits once before looking: the first movement may have ended just while Execute was
        // false, and its Done would be taken for that of the new target.
        do
            co_await next_cycle;
        while (!move_.Done);
        expect_at(move_.Position);
    }

    Job take_over()
    {
        move_.Execute = true;
        for (int wait = moment(); wait >= 0; --wait)
            co_await next_cycle;
        // move_.Execute stays set, so a Done reached before the takeover must remain. Otherwise
        // the movement may still have finished in the meantime or been aborted.
        const bool was_done = move_.Done;
        other_.Execute = true;
        while (!other_.Done)
            co_await next_cycle;
        expect_at(other_.Position);
        EXPECT_TRUE(was_done ? move_.Done : move_.Done || move_.CommandAborted);
    }

    Job run_and_halt()
    {
        run_.Execute = true;
        while (!run_.InVelocity)
            co_await next_cycle;
        expect_speed();
        halt_.Execute = true;
        while (!halt_.Done)
            co_await next_cycle;
        expect_standing();
        // run_ is called before halt_ in each cycle, so it gets another call to show that it was
        // aborted.
        co_await next_cycle;
        EXPECT_TRUE(run_.CommandAborted);
    }

    Job run_and_stop()
    {
        run_.Execute = true;
        // From 6 to 105 cycles, so the stop may come during the acceleration or at full speed.
        for (int wait = 5 + any(100); wait >= 0; --wait)
            co_await next_cycle;
        stop_.Execute = true;
        while (!stop_.Done)
            co_await next_cycle;
        // stop_.Execute is still set, and the axis has to stay at rest as long as it is held.
        for (int wait = any(20); wait >= 0; --wait) {
            expect_standing();
            co_await next_cycle;
        }
        EXPECT_TRUE(run_.CommandAborted);
    }

    Job turn_round()
    {
        run_.Execute = true;
        for (int wait = any(50); wait >= 0; --wait)
            co_await next_cycle;
        run_.Execute = false;
        co_await next_cycle;
        // The block gets the new direction together with a new rising edge, while the axis may
        // still be moving the other way.
        run_.Direction = 1 - run_.Direction;
        run_.Execute = true;
        // As in new_target, one cycle passes first, so that InVelocity cannot belong to the old
        // direction.
        do
            co_await next_cycle;
        while (!run_.InVelocity);
        expect_speed();
        halt_.Execute = true;
        while (!halt_.Done)
            co_await next_cycle;
    }

    Job jog()
    {
        jog_.Enable = true;
        bool& button = any(2) == 0 ? jog_.JogPositive : jog_.JogNegative;
        button = true;
        while (!jog_.Jogging)
            co_await next_cycle;
        for (int wait = moment(); wait >= 0; --wait)
            co_await next_cycle;
        button = false;
        while (jog_.Jogging)
            co_await next_cycle;
        expect_standing();
        EXPECT_FALSE(jog_.Error) << jog_.ErrorID;
        // begin_job does not clear the inputs of jog_, so the job has to leave the block switched
        // off and idle itself.
        jog_.Enable = false;
        while (jog_.Busy)
            co_await next_cycle;
    }

    Job switch_off()
    {
        move_.Execute = true;
        for (int wait = moment(); wait >= 0; --wait)
            co_await next_cycle;
        power_.Enable = false;
        // The block has to see the new Enable before its Busy tells anything about switching off.
        co_await next_cycle;
        while (power_.Busy)
            co_await next_cycle;
        co_await next_cycle;
        EXPECT_TRUE(move_.Done || move_.CommandAborted);
        expect_standing();
        EXPECT_EQ(axis_.controller.on, 0);
        // Later jobs need an axis with power and do not switch it on themselves.
        power_.Enable = true;
        while (!power_.Status)
            co_await next_cycle;
    }

    Job home()
    {
        home_.Position = any_position();
        home_.Execute = true;
        while (!home_.Done)
            co_await next_cycle;
        // One more cycle, so that position_ reads the axis after homing has set the new position.
        co_await next_cycle;
        expect_at(home_.Position);
    }

    Controller& plc_;
    const AxisKind& kind_;
    DRX40AXIS_typ& axis_;
    // Each axis has its own generator, so its choices do not depend on the order in which the axes
    // are called.
    std::mt19937 random_;
    const char* job_name_ = "starts";
    // Empty until the constructor body, as a Job cannot exist without a coroutine.
    std::optional<Job> job_;
    int cycles_ = 0;

    // The blocks take the address of the axis, so they are declared after axis_.
    MC_Power_typ power_{.Axis = &axis_};
    MC_Home_typ home_{.Axis = &axis_};
    MC_MoveAbsolute_typ move_{.Axis = &axis_};
    MC_MoveAbsolute_typ other_{.Axis = &axis_};
    MC_MoveAdditive_typ further_{.Axis = &axis_};
    MC_MoveVelocity_typ run_{.Axis = &axis_};
    MC_Halt_typ halt_{.Axis = &axis_};
    MC_Stop_typ stop_{.Axis = &axis_};
    MC_KQ_JogVelocity_typ jog_{.Axis = &axis_};
    MC_ReadActualPosition_typ position_{.Axis = &axis_};
};

// The parameter is the seed, so a failed run can be repeated by its number.
class MachineAtWork : public testing::TestWithParam<unsigned>
{};

TEST_P(MachineAtWork, EveryCommandDoesWhatItShould)
{
    SCOPED_TRACE("seed " + std::to_string(GetParam()));
    Controller plc;
    std::vector<std::unique_ptr<WorkingAxis>> axes;
    for (const AxisKind& kind : kinds) {
        // The size is read before the new axis is added, so seed 1 gives 100 to 104 for the five
        // axes. Behind the pointer each axis keeps its address when the vector grows, which the
        // program's captured pointer needs.
        axes.push_back(std::make_unique<WorkingAxis>(plc, kind, GetParam() * 100 + axes.size()));
        plc.program(kind.task_class, [axis = axes.back().get()] { axis->cycle(); });
    }
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.start();
    plc.run(20s);
    // Ends the programs before the axes they call are destroyed.
    plc.stop();
    // Catches an axis that hangs or hardly works without a failed check; its state tells in which
    // job.
    for (const auto& axis : axes)
        EXPECT_GT(axis->jobs_done, 10) << axis->state();
    EXPECT_EQ(plc.logbook().text().find("error"), std::string::npos) << plc.logbook().text();
}

// The end is not included: the seeds are 1 to 5.
INSTANTIATE_TEST_SUITE_P(Seeds, MachineAtWork, testing::Range(1U, 6U));

} // namespace
