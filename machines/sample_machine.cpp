/// A machine with one emulated axis that is switched on, homed, moved, jogged, stopped and reset, in real time until
/// Ctrl-C. Once in each round it is sent too far, and shows the error with its number and its text.
/// Display clients find the axis as the object "gAxis1" on TCP port 4213.
/// It is written as a machine builder would write it; only the emulated drive and the clock are ours.

#include "axis_object.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "machine_run.h"
#include "motion_blocks.h"

#include <cmath>
#include <cstdio>
#include <functional>
#include <utility>
#include <vector>

using namespace bench;

namespace
{

/// Goes through the same steps for as long as the machine runs: each shows another function block at work.
class Shuttle
{
public:
    explicit Shuttle(DRX40AXIS_typ& axis) : axis_(axis) {}

    /// The user program: called once in every cycle of its task class.
    void cycle(Controller& plc)
    {
        home_.Execute = power_.Status && !has_failed();
        if (home_.Done)
            go_on(plc.clock().now());
        plc.call(power_);
        plc.call(home_);
        plc.call(move_);
        plc.call(jog_);
        plc.call(stop_);
        plc.call(reset_);
        axis_.message.format = text_format::terminated_lines;
        plc.call(error_);
    }

    /// Holds from the next movement on. Returns false when that is not possible.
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
        return steps_[step_].activity;
    }

    void print_status()
    {
        std::printf("position %6d   speed %7.0f   %s", int(axis_.status.position), double(axis_.status.speed),
                    activity());
        if (!error_.Valid || std::exchange(error_shown_, error_.AxisErrorID) == error_.AxisErrorID ||
            error_shown_ == 0)
            return;
        std::printf("\nerror %u:\n", error_shown_);
        for (const auto& line : error_text_)
            if (line[0] != '\0')
                std::printf("    %s\n", line);
    }

private:
    struct Step
    {
        const char* activity;
        std::function<void()> begin;
        std::function<bool()> has_ended;
    };

    /// One error belongs to the round.
    bool has_failed() const
    {
        const bool sent_too_far = move_.Error && move_.Position == beyond_the_end;
        return power_.Error || home_.Error || (move_.Error && !sent_too_far) || jog_.Error || stop_.Error ||
               reset_.Error;
    }

    /// Between two steps all blocks are without a command for one cycle: each begins with a rising edge.
    void go_on(Usec now)
    {
        if (!running_) {
            steps_[step_].begin();
            begun_at_ = now;
        } else if (now - begun_at_ >= readable && steps_[step_].has_ended()) {
            move_.Execute = stop_.Execute = reset_.Execute = false;
            step_ = (step_ + 1) % std::size(steps_);
        } else
            return;
        running_ = !running_;
    }

    void move_to(float position)
    {
        move_.Position = position;
        move_.Execute = true;
    }

    static constexpr Usec readable = 1s; ///< the shortest time that a step is shown
    static constexpr float farthest = 5000;
    static constexpr float beyond_the_end = 9'000'000;
    static constexpr double highest_speed = 10'000;

    DRX40AXIS_typ& axis_;
    MC_Power_typ power_{.Axis = &axis_, .Enable = true};
    MC_Home_typ home_{.Axis = &axis_};
    MC_MoveAbsolute_typ move_{.Axis = &axis_, .Velocity = 2000, .Acceleration = 4000, .Deceleration = 4000};
    MC_KQ_JogVelocity_typ jog_{
        .Axis = &axis_, .Velocity = 500, .Acceleration = 4000, .Deceleration = 4000, .Enable = true};
    MC_Stop_typ stop_{.Axis = &axis_, .Deceleration = 8000};
    MC_Reset_typ reset_{.Axis = &axis_};
    uint16_t error_shown_ = 0;
    char error_text_[3][80] = {};
    MC_ReadAxisError_typ error_{.Axis = &axis_,
                                .DataAddress = error_text_[0],
                                .DataLength = sizeof error_text_,
                                .DataObjectName = BUILT_IN_ERROR_TEXTS,
                                .Enable = true};

    const std::vector<Step> steps_ = {
        {"moving out", [&] { move_to(farthest); }, [&] { return move_.Done; }},
        {"jogging back", [&] { jog_.JogNegative = true; }, [&] { return axis_.status.position < 4500; }},
        {"button released", [&] { jog_.JogNegative = false; }, [&] { return !jog_.Jogging; }},
        {"moving back", [&] { move_to(0); }, [&] { return axis_.status.position < 2000; }},
        {"stopping", [&] { stop_.Execute = true; }, [&] { return stop_.Done; }},
        {"sent too far", [&] { move_to(beyond_the_end); }, [&] { return move_.Error; }},
        {"resetting the error", [&] { reset_.Execute = true; }, [&] { return reset_.Done; }},
    };
    size_t step_ = 0;
    Usec begun_at_{};
    bool running_ = false; ///< the step has begun
};

/// The data server ends in its first step when it cannot listen.
void tell_if_data_server_has_ended(Controller& plc)
{
    constexpr uint32_t server_ended_event = 0xC09003F2;
    plc.run(20ms);
    if (plc.event_log("$hxlogconn").has(server_ended_event))
        std::puts("Display clients are not served: TCP port 4213 is not free. Does another machine run?");
}

} // namespace

int main(int argc, char** argv)
{
    const MachineRun run(argc, argv);
    Controller plc({.host_network = run.is_in_real_time()});
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1");
    Shuttle shuttle(axis);
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC", "VtServer", "VtCom"});
    plc.program(2, [&] { shuttle.cycle(plc); });
    plc.logbook().watch([](const platform::LogEntry& entry) { std::printf("\n%s\n", entry.line().c_str()); });

    std::puts("The sample machine starts. Ctrl-C stops it.");
    plc.start();
    tell_if_data_server_has_ended(plc);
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
        run.show(plc, [&] { shuttle.print_status(); });
    }
    plc.stop();
}
