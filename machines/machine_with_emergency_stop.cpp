// As most machines are: a slow task class decides, a fast one calls the blocks of the axes. A belt runs and a printing head
// follows it, until the operator hits the emergency stop and, some seconds later, the head's drive has an error. Each
// time he acknowledges and starts again.
#include "bench/emulated_axis.h"
#include "machine_run.h"
#include "motion_blocks.h"

namespace
{

/// What the operator presses, and when, in seconds.
struct Operator
{
    double now;

    bool presses(double from, double to) const { return now >= from && now < to; }
    bool start() const { return presses(0, 0.5) || presses(7, 7.5) || presses(14, 14.5); }
    bool emergency_stop() const { return presses(4, 5); }
    bool acknowledge() const { return presses(6, 6.5) || presses(13, 13.5); }
};

/// An axis with the blocks that switch it on and bring it back after a stop or an error.
struct Axis
{
    DRX40AXIS_typ& structure;
    MC_Power_typ power{.Axis = &structure};
    MC_Home_typ home{.Axis = &structure};
    MC_Stop_typ stop{.Axis = &structure, .Deceleration = 8000};
    MC_Reset_typ reset{.Axis = &structure};

    bool in_error_stop() const { return structure.plcopen_state == plcopen_state::error_stop; }
};

class Printer
{
public:
    explicit Printer(bench::Controller& plc)
        : belt_{bench::emulated_axis(plc, "gBelt", {.attributes = R"(PLCopen_ModPos="1000,1")"})},
          head_{bench::emulated_axis(plc, "gHead", {.attributes = R"(PLCopen_ModPos="1000,1")"})}
    {}

    /// Belongs into a fast task class.
    void call_blocks(bench::Controller& plc)
    {
        for (Axis* axis : {&belt_, &head_}) {
            plc.call(axis->power);
            plc.call(axis->home);
            plc.call(axis->stop);
            plc.call(axis->reset);
        }
        plc.call(follow_);
        plc.call(run_);
    }

    /// Belongs into the same task class or a slower one: an `Execute` that is shorter than one cycle of its block's class
    /// is never seen.
    void decide(const Operator& person)
    {
        if (state_ > stopping && (person.emergency_stop() || any(&Axis::in_error_stop)))
            state_ = stopping;
        switch (state_) {
        case waiting:
            if (person.acknowledge())
                state_ = acknowledging;
            else if (person.start() && !person.emergency_stop() && !any(&Axis::in_error_stop))
                state_ = switching_on;
            break;
        case acknowledging:
            if (all([](Axis& axis) { return axis.reset.Done; }))
                state_ = waiting;
            break;
        case stopping: // the head too: it would else stay coupled to the belt, and could not be homed
            if (all([](Axis& axis) { return axis.stop.Done || axis.stop.Error; }))
                state_ = waiting;
            break;
        case switching_on:
            if (all([](Axis& axis) { return axis.power.Status; }))
                state_ = homing;
            break;
        case homing:
            if (all([](Axis& axis) { return axis.home.Done; }))
                state_ = coupling;
            break;
        case coupling:
            if (follow_.InGear)
                state_ = printing;
            break;
        case printing: break;
        }
        // What is commanded follows from the state alone, so nothing stays set after a stop.
        for (Axis* axis : {&belt_, &head_}) {
            axis->power.Enable = state_ >= stopping;
            axis->stop.Execute = state_ == stopping;
            axis->reset.Execute = state_ == acknowledging;
            axis->home.Execute = state_ == homing;
        }
        follow_.Execute = state_ >= coupling;
        run_.Execute = state_ == printing;
    }

    void print_status() const
    {
        std::printf("%-13s   belt %3d   head %3d", names[state_], position_of(belt_), position_of(head_));
    }

    DRX40AXIS_typ& head() { return head_.structure; }

private:
    /// The drives are switched on from `stopping` on.
    enum State
    {
        waiting,
        acknowledging,
        stopping,
        switching_on,
        homing,
        coupling,
        printing
    };
    static constexpr const char* names[] = {"waiting", "acknowledging", "stopping", "switching on",
                                            "homing",  "coupling",      "printing"};

    template <class Test>
    bool all(Test test)
    {
        return test(belt_) && test(head_);
    }
    bool any(bool (Axis::*test)() const) const { return (belt_.*test)() || (head_.*test)(); }
    static int position_of(const Axis& axis) { return axis.structure.status.position % 1000; }

    State state_ = waiting;
    Axis belt_;
    Axis head_;
    MC_GearIn_typ follow_{
        .Master = &belt_.structure, .Slave = &head_.structure, .RatioNumerator = 1, .RatioDenominator = 1};
    MC_MoveVelocity_typ run_{
        .Axis = &belt_.structure, .Velocity = 700, .Acceleration = 2000, .Deceleration = 2000};
};

} // namespace

int main(int argc, char** argv)
{
    const MachineRun run(argc, argv);
    bench::Controller plc;
    Printer printer(plc);
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});

    // In place of a real fault, the head's drive is told to have one.
    MC_KQ_CommandError_typ fault{.Axis = &printer.head(), .Command = error_command::stop_and_switch_off};
    const auto seconds = [&] { return std::chrono::duration<double>(plc.clock().now()).count(); };
    plc.program(1, [&] {
        printer.call_blocks(plc);
        fault.Execute = seconds() >= 11;
        plc.call(fault);
    });
    plc.program(3, [&] { printer.decide({seconds()}); });

    plc.start();
    run.show(plc, [&] { printer.print_status(); });
}
