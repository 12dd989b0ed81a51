// A master and its slave whose blocks are commanded at random, while the axes are stopped and switched off and their drives
// fail. Nobody knows what each command should do then, so the test checks what always holds: `WatchedAxis` for the
// movements, `SyncWatch` for the couplings, `Operator` for the outputs, and this file for the end of each round. A display polls
// parameters all the time, and some blocks are no longer called in the middle of their work.
//
// For a longer search:
//     MACHINE_SEEDS="100 500" MACHINE_ROUNDS=50 system_tests --gtest_filter='*BadlyTreated*'
// MACHINE_DIARY=200 shows so many of the last events with a failure. MACHINE_TALLY=1 shows what each block has achieved.

#include "catalogue.h"
#include "operator.h"
#include "treated_machine.h"

#include "../disturbances/held_locks.h"
#include "cams.h"
#include "polling_display.h"
#include "search_settings.h"

#include <iostream>
#include <optional>

namespace badly_treated
{
namespace
{

using namespace std::chrono_literals;

/// Each round uses a few of the blocks, and ends with the machine being put in order.
class Rounds
{
public:
    Rounds(const Construction& construction, Dice& dice, Diary& diary)
        : dice_(dice), diary_(diary), machine_(construction, dice, diary), plc_(machine_.plc),
          master_(machine_.watched_master), slave_(machine_.watched_slave),
          operator_(dice, diary, machine_.pace, all_blocks({plc_, dice, master_, slave_})), sync_(diary)
    {
        diary.situation = [this] {
            return "[" + std::to_string(master_.axis.position()) + " " +
                   std::to_string(slave_.axis.position()) + "]";
        };
        plc_.program(1, [this] { watch(); });
        for (const int task_class : {1, 2, 3})
            plc_.program(task_class, [this, task_class] { operator_.operate(task_class); });
        for (WatchedAxis* axis : machine_.axes())
            home_anywhere(*axis);
        displays_[0].emplace(plc_, master_, 1, dice.of({1, 2, 3}));
        displays_[1].emplace(plc_, slave_, 2, dice.of({1, 2, 3}));
    }
    ~Rounds()
    {
        for (std::optional<PollingDisplay>& display : displays_)
            display.reset();
        plc_.stop();
    }

    void play()
    {
        machine_.equip_slave_drive();
        operator_.choose_blocks();
        if (!dice_.one_in(8))
            drive_master();
        treat_badly();
        if (!diary_.has_fault())
            put_in_order();
    }

private:
    void watch()
    {
        ++diary_.cycle;
        master_.watch(false);
        slave_.watch(operator_.has_coupling_at_work());
        const bool counts =
            master_.position_counts() && slave_.position_counts() && !slave_.is_close_to_its_end();
        sync_.watch(counts ? operator_.shown_sync() : ShownSync{}, std::llround(master_.travel()),
                    std::llround(slave_.travel()));
    }

    void drive_master()
    {
        MC_MoveVelocity_typ& run = master_.axis.run;
        run.Velocity = machine_.pace.any_speed(dice_);
        run.Acceleration = run.Deceleration = machine_.pace.ramp();
        diary_.note("the master sets off");
        machine_.raise(run.Execute);
    }

    /// Only a master that stands and that nobody follows takes another position.
    void home_master()
    {
        if (dice_.one_in(2))
            stop(master_);
        MC_Home_typ& home = master_.axis.home;
        diary_.note("the master is homed");
        home.Position = dice_.between(0, 500);
        machine_.raise(home.Execute);
        machine_.within(50, [&] { return !home.Busy; });
        ++diary_.tally["homing of the master: " + (home.Done ? "success" : std::to_string(home.ErrorID))];
    }

    void treat_badly()
    {
        diary_.note("the round begins");
        operator_.mood = Operator::Mood::pressing;
        for (int part = 0; part < 4 && !diary_.has_fault(); ++part) {
            plc_.cycles(1 + dice_.below(600));
            if (dice_.one_in(3))
                home_master();
            if (dice_.one_in(3)) {
                plc_.cycles(dice_.below(100));
                drive_master();
            }
            WatchedAxis& victim = dice_.one_in(3) ? master_ : slave_;
            if (dice_.one_in(8))
                stop_and_wait(victim);
            else if (dice_.one_in(10))
                machine_.switch_off(victim);
            else if (dice_.one_in(15))
                machine_.cause_error(victim);
            else if (dice_.one_in(victim.drive == Drive::on_bus ? 5 : 25))
                machine_.lose_drive(victim);
            for (WatchedAxis* axis : machine_.axes())
                if (axis->state() == plcopen_state::error_stop || axis->axis.power.Error)
                    if (!dice_.one_in(3))
                        machine_.revive(*axis);
        }
    }

    /// Gives the axis a stop of any length, down to one call. Returns whether that has brought it to rest.
    bool stop(WatchedAxis& watched)
    {
        MC_Stop_typ& stop = watched.axis.stop;
        stop.Deceleration = machine_.pace.ramp();
        stop.Execute = true;
        const int edge = diary_.cycle + 1;
        const int length = dice_.of({1, 1, 5, 50});
        diary_.note(watched.name + " is stopped for " + std::to_string(length) + " cycles");
        bool done = false;
        const auto has_ended = [&] {
            stop.Execute = diary_.cycle < edge + length - 1;
            done |= stop.Done;
            return !stop.Execute && !stop.Busy;
        };
        plc_.cycles(1);
        diary_.expect(has_ended() || machine_.within(4000, has_ended), watched.name + " does not stop");
        if (done)
            watched.last_stop = std::max(watched.last_stop, edge);
        return done;
    }

    /// A command whose edge came before a stop never starts after it.
    void stop_and_wait(WatchedAxis& watched)
    {
        operator_.mood = Operator::Mood::waiting;
        watched.must_stand = stop(watched);
        plc_.cycles(120);
        watched.must_stand = false;
        operator_.mood = Operator::Mood::pressing;
    }

    /// Every block ends, no lock stays held, no setting stays bent, and both axes take a plain move.
    void put_in_order()
    {
        diary_.note("the round ends");
        operator_.mood = Operator::Mood::leaving;
        plc_.cycles(dice_.of({1, 20, 200}));
        // An axis refuses the stop while another one holds it, and under velocity control.
        bool was_disabled = false;
        for (WatchedAxis* watched : machine_.axes()) {
            for (int tries = 0; tries < 20 && !stop(*watched) && watched->state() != plcopen_state::disabled;
                 ++tries)
                plc_.cycles(20);
            was_disabled |= watched->state() == plcopen_state::disabled;
        }
        MC_AbortTrigger_typ abort = {.Axis = slave_, .TriggerInput = probe_input};
        for (int tries = 0; tries < 40 && !operator_.blocks_at_work().empty(); ++tries) {
            execute_to_result(plc_, abort);
            machine_.within(100, [this] { return operator_.blocks_at_work().empty(); });
            if (tries == 20 && was_disabled) // a command that has waited for its drive may have begun since
                stop(slave_);
        }
        diary_.expect(operator_.blocks_at_work().empty(),
                      "blocks do not end: " + operator_.blocks_at_work() +
                          "; held locks: " + held_locks(*slave_.axis.axis));

        for (WatchedAxis* watched : machine_.axes())
            if (!diary_.has_fault())
                prove(*watched);
        diary_.expect(machine_.bent_settings().empty(), "settings stay bent: " + machine_.bent_settings());
    }

    /// An axis without an end can pass that of its counter.
    void home_anywhere(WatchedAxis& watched)
    {
        const float way = dice_.of({256.F, 1024.F, 2048.F});
        const bool has_ends = watched.end() != HUGE_VAL;
        const float end =
            has_ends ? static_cast<float>(watched.end()) : 0x1p31F / static_cast<float>(watched.setup.units);
        const float near_end = end - way * (has_ends ? dice_.of({1.F, 100.F, 100.F}) : 1);
        machine_.make_ready(watched.axis, dice_.of({0.F, near_end, near_end, -near_end}));
        diary_.expect(!testing::Test::HasFatalFailure(), watched.name + " does not get ready");
    }

    void prove(WatchedAxis& watched)
    {
        MachineAxis& axis = watched.axis;
        diary_.note(watched.name + " is proved");
        machine_.raise(axis.reset.Execute);
        diary_.expect(machine_.until([&] { return !axis.reset.Busy; }), watched.name + " keeps its errors");
        axis.reset.Execute = false;
        plc_.cycles(2); // the axis structure shows the state a little later
        // When the drive has refused to switch on, the block says so only after a minute.
        if (!machine_.within(200, [&] { return axis.power.Status; }))
            machine_.raise(axis.power.Enable);
        diary_.expect(machine_.until([&] { return axis.power.Status; }),
                      watched.name + " gets no power: error " + std::to_string(axis.power.ErrorID));
        for (std::optional<PollingDisplay>& display : displays_)
            diary_.expect(display->pause(), "the display gets no answer");
        diary_.expect(held_locks(*axis.axis).empty(), "locks are held: " + held_locks(*axis.axis));
        for (std::optional<PollingDisplay>& display : displays_)
            display->go_on();
        if (axis.axis->homing.homed == 0 || dice_.one_in(2))
            home_anywhere(watched);

        const int32_t start = axis.position();
        const float distance = start > 0 && watched.setup.period == 0 ? -20 : 20;
        MC_MoveAdditive_typ move = {.Axis = axis,
                                    .Distance = distance,
                                    .Velocity = machine_.pace.top_speed,
                                    .Acceleration = machine_.pace.ramp(),
                                    .Deceleration = machine_.pace.ramp()};
        const int error = execute_to_result(plc_, move);
        plc_.cycles(5);
        const int32_t way = axis.position() - start; // wraps
        const float expected = distance * static_cast<float>(watched.setup.units);
        diary_.expect(error == 0 && std::abs(static_cast<float>(way) - expected) <= 1,
                      watched.name + " takes no plain move: error " + std::to_string(error) + " and " +
                          std::to_string(axis.first_error()) + ", way " + std::to_string(way));
    }

    Dice& dice_;
    Diary& diary_;
    TreatedMachine machine_;
    bench::Controller& plc_;
    WatchedAxis& master_;
    WatchedAxis& slave_;
    Operator operator_;
    SyncWatch sync_;
    std::optional<PollingDisplay> displays_[2]; ///< of the master and the slave
};

class BadlyTreated : public testing::TestWithParam<int>
{};

TEST_P(BadlyTreated, TheMachineStaysSound)
{
    constexpr Drive drive_by_seed[] = {Drive::emulated, Drive::emulated, Drive::on_bus, Drive::with_motor};
    const int seed = GetParam();
    Dice dice(seed);
    Diary diary(search_setting("MACHINE_DIARY", 40));
    const Construction construction = Construction::any(dice, drive_by_seed[seed % std::size(drive_by_seed)]);
    Rounds rounds(construction, dice, diary);
    for (int round = 0; round < search_setting("MACHINE_ROUNDS", 6) && !diary.has_fault(); ++round)
        rounds.play();

    EXPECT_FALSE(diary.has_fault()) << "seed " << seed << ": " << diary.report() << construction.text();
    if (search_setting("MACHINE_TALLY", 0) != 0) {
        std::cout << construction.text();
        for (const auto& [what, count] : diary.tally)
            std::cout << what << " x " << count << "\n";
    }
}

INSTANTIATE_TEST_SUITE_P(Machines, BadlyTreated,
                         testing::Range(search_setting("MACHINE_SEEDS", 1),
                                        search_setting("MACHINE_SEEDS", 4, 1) + 1));

} // namespace
} // namespace badly_treated
