// What one simulated cycle costs the host: for the empty controller and for one with a moving axis. Figures of different
// machines compare by the reference loop, which is timed in the same run.

#include "timing.h"

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"
#include "nc_interface_calls.h"
#include "selectors.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <deque>

using namespace bench;

namespace
{

constexpr Usec simulated = 5s;
constexpr Usec start_up = 20s; ///< in which the axis has to begin to move

void print_cycle(const char* what, Controller& plc)
{
    const double seconds = best_seconds([&] { plc.run(simulated); });
    const double cycles = std::chrono::duration<double>(simulated).count() * 1000;
    std::printf("%-28s %8.1f us a cycle  %6.0f x real time\n", what, seconds * 1e6 / cycles,
                std::chrono::duration<double>(simulated).count() / seconds);
}

void empty_controller()
{
    Controller plc;
    plc.start();
    print_cycle("empty controller", plc);
}

/// A user program of 100 idle blocks, as most are in most cycles, and 10 that work.
void function_blocks(Controller& plc, DRX40AXIS_typ& axis)
{
    const auto move = plc.function<void(MC_MoveAbsolute_typ*)>("", "MC_MoveAbsolute");
    const auto read = plc.function<void(MC_ReadActualPosition_typ*)>("", "MC_ReadActualPosition");
    std::vector<MC_MoveAbsolute_typ> idle(100, {.Axis = &axis});
    std::vector<MC_ReadActualPosition_typ> working(10, {.Axis = &axis, .Enable = true});

    constexpr int cycles = 10'000;
    const double seconds = best_seconds([&] {
        for (int i = 0; i < cycles; ++i) {
            for (auto& block : idle)
                move(&block);
            for (auto& block : working)
                read(&block);
        }
    });
    std::printf("%-28s %8.1f us a cycle\n", "100 idle, 10 working blocks", seconds * 1e6 / cycles);
}

/// An emulated axis that moves to and fro.
class MovingAxis
{
public:
    MovingAxis(Controller& plc, const std::string& name) : axis(emulated_axis(plc, name)) {}

    void cycle(Controller& plc)
    {
        home.Execute = power.Status;
        if (move.Done && move.Execute) {
            move.Execute = false;
            move.Position = move.Position == 0 ? 5000 : 0;
        } else {
            move.Execute = home.Done;
        }
        plc.call(power);
        plc.call(home);
        plc.call(move);
    }

    DRX40AXIS_typ& axis;
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis, .HomingMode = home_mode::direct};
    MC_MoveAbsolute_typ move{
        .Axis = &axis, .Velocity = 10'000, .Acceleration = 50'000, .Deceleration = 50'000};
};

/// Every parameter request, action and error leaves an entry, in whatever task it happens.
void network_trace(Controller& plc)
{
    net_trace_data_function* enter = nullptr;
    ncalloc(ncalloc_network_kind, ncalloc_any, ncalloc_any, NCALLOC_NET_TRACE_PARDAT6B_FN,
            reinterpret_cast<void**>(&enter));
    constexpr int entries = 100'000;
    const uint8_t data[6] = {};
    double seconds = 0;
    plc.in_cycle(1, [&] {
        seconds = best_seconds([&] {
            for (int i = 0; i < entries; ++i)
                enter(nullptr, 2, 0, 0, 65495, data);
        });
    });
    std::printf("%-28s %8.2f us\n", "entry in the network trace", seconds * 1e6 / entries);
}

void moving_axes(int count)
{
    Controller plc;
    std::deque<MovingAxis> axes;
    for (int i = 1; i <= count; ++i)
        axes.emplace_back(plc, "gAxis" + std::to_string(i));
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.program(2, [&] {
        for (MovingAxis& axis : axes)
            axis.cycle(plc);
    });
    plc.start();
    const auto all_move = [&] {
        return std::ranges::all_of(axes, [](auto& axis) { return axis.move.Busy; });
    };
    if (!plc.run_until(all_move, start_up))
        throw std::runtime_error("the axes do not move\n" + plc.logbook().text());
    print_cycle((std::to_string(count) + (count == 1 ? " moving axis" : " moving axes")).c_str(), plc);
    if (count == 1) {
        function_blocks(plc, axes.front().axis);
        network_trace(plc);
    }
}

} // namespace

int main()
{
    print_reference_loop();
    try {
        empty_controller();
        for (int count : {1, 8, 32})
            moving_axes(count);
    } catch (const std::exception& failure) {
        std::printf("%s\n", failure.what());
        return 1;
    }
}
