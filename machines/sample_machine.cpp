/// A machine with one emulated axis that is switched on, homed and then moves to and fro, in real time until Ctrl-C.
/// Display clients find the axis as the object "gAxis1" on TCP port 4213.
/// It is written as a machine builder would write it; only the emulated drive and the clock are ours.

#include "axis_object.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"

#include <cmath>
#include <csignal>
#include <cstdio>
#include <unistd.h>

using namespace bench;

namespace
{

volatile std::sig_atomic_t stop_requested = 0;

/// Two positions, one after the other, for as long as the machine runs.
class Shuttle
{
public:
    explicit Shuttle(DRX40AXIS_typ& axis) : axis_(axis) {}

    /// The user program: called once in every cycle of its task class.
    void cycle(Controller& plc)
    {
        home_.Execute = power_.Status && !has_failed();
        if (home_.Done && !move_.Execute)
            move_.Execute = true;
        else if (move_.Done) {
            move_.Execute = false;
            move_.Position = move_.Position > 0 ? 0.0f : farthest;
        }
        plc.call(power_);
        plc.call(home_);
        plc.call(move_);
    }

    bool has_failed() const { return power_.Error || home_.Error || move_.Error; }

    /// Holds from the next movement on. False = not possible.
    bool set_speed(double speed)
    {
        if (!(speed >= 1 && speed <= highest_speed))
            return false;
        move_.Velocity = static_cast<float>(speed);
        return true;
    }

    const char* activity() const
    {
        if (has_failed())
            return "stopped with an error";
        if (!power_.Status)
            return "switching on";
        if (!home_.Done)
            return "homing";
        return move_.Position > 0 ? "moving out" : "moving back";
    }

private:
    static constexpr float farthest = 5000;
    static constexpr double highest_speed = 10'000;

    DRX40AXIS_typ& axis_;
    MC_Power_typ power_{.Axis = &axis_, .Enable = true};
    MC_Home_typ home_{.Axis = &axis_};
    MC_MoveAbsolute_typ move_{
        .Axis = &axis_, .Position = farthest, .Velocity = 2000, .Acceleration = 4000, .Deceleration = 4000};
};

/// One line that is written over on a terminal, one a second elsewhere.
void show(const DRX40AXIS_typ& axis, const Shuttle& shuttle, Usec now)
{
    static const bool terminal = isatty(STDOUT_FILENO);
    static Usec next{};
    if (now < next)
        return;
    next = now + (terminal ? 100ms : 1s);
    std::printf("%s%7.1f s   position %6d   speed %7.0f   %-24s%s", terminal ? "\r" : "",
                double(now.count()) / 1e6, int(axis.status.position), double(axis.status.speed),
                shuttle.activity(), terminal ? "" : "\n");
    std::fflush(stdout);
}

} // namespace

int main()
{
    std::signal(SIGINT, [](int) { stop_requested = 1; });
    std::signal(SIGTERM, [](int) { stop_requested = 1; });

    Controller plc({.host_network = true});
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1");
    Shuttle shuttle(axis);
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC", "VtServer"});
    plc.program(2, [&] { shuttle.cycle(plc); });
    plc.logbook().watch([](const platform::LogEntry& entry) { std::printf("\n%s\n", entry.line().c_str()); });

    std::puts("The sample machine starts. Ctrl-C stops it.");
    plc.start();
    {
        const AxisObject object(
            plc, "gAxis1",
            [&](vorta::View::IDataSet& out) {
                out.node()
                    .key("position")
                    .value(axis.status.position)
                    .key("speed")
                    .value(std::lround(axis.status.speed));
                out.key("state").value(shuttle.activity()).endNode();
            },
            [&](double speed) { return shuttle.set_speed(speed); });
        plc.run_paced(1, [&] {
            show(axis, shuttle, plc.clock().now());
            return !stop_requested;
        });
    }
    plc.stop();
    std::puts("\nThe machine has stopped.");
}
