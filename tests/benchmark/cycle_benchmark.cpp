// What one simulated cycle costs the host: empty, and with axes that move, control a motor or follow a master. The blocks
// are called in the NC task class, in every cycle. Figures of different machines compare by the reference loop, which is
// timed in the same run. The program fails when an axis has not moved, or a module has taken memory in a cycle.

#include "timing.h"

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "cams.h"
#include "function_block_names.h"
#include "motion_blocks.h"
#include "nc_interface_calls.h"
#include "selectors.h"
#include "servo_motor.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <deque>
#include <optional>

using namespace bench;

namespace
{

constexpr int nc_class = 1;
constexpr Usec simulated = 2s;
constexpr Usec start_up = 20s; ///< in which the axis has to begin to move

int allocations(Controller& plc)
{
    int calls = 0;
    for (const char* function :
         {"RtkAllocateMemory", "TMP_alloc", "tlsf_malloc", "tlsf_calloc", "tlsf_realloc"})
        calls += plc.calls_of(function);
    return calls;
}

/// Prints and returns the µs of one cycle.
double measure_cycle(const std::string& what, Controller& plc)
{
    const int allocated = allocations(plc);
    const double seconds = best_seconds([&] { plc.run(simulated); });
    if (allocations(plc) != allocated)
        throw std::runtime_error(what + ": memory was taken in a cycle");
    const double machine_seconds = std::chrono::duration<double>(simulated).count();
    const double usec = seconds * 1000 / machine_seconds;
    std::printf("%-36s %8.1f us a cycle  %6.0f x real time\n", what.c_str(), usec, machine_seconds / seconds);
    return usec;
}

void empty_controller()
{
    Controller plc;
    plc.start();
    measure_cycle("empty controller", plc);
}

/// Prints and returns the µs of a user program's calls.
double measure_calls(const char* what, const std::function<void()>& program)
{
    constexpr int cycles = 10'000;
    const double seconds = best_seconds([&] {
        for (int i = 0; i < cycles; ++i)
            program();
    });
    std::printf("%-36s %8.1f us a cycle\n", what, seconds * 1e6 / cycles);
    return seconds * 1e6 / cycles;
}

void print_ratio(const char* what, double ratio, const char* aim)
{
    std::printf("%-36s %8.2f    (aim: %s)\n", what, ratio, aim);
}

/// A block that has never been started: its record is all zeros.
struct IdleBlock
{
    static constexpr size_t largest_record = 16 * 1024;

    void (*function)(void*);
    std::vector<uint64_t> record = std::vector<uint64_t>(largest_record / sizeof(uint64_t));

    void call() { function(record.data()); }
    double nanoseconds()
    {
        constexpr int calls = 20'000;
        return 1e9 / calls * best_seconds([&] {
                   for (int i = 0; i < calls; ++i)
                       call();
               });
    }
};

/// Most blocks are idle in most cycles. They are compared one by one, and in a row as a program calls them; the row also
/// pays for a call whose target changes every time.
void idle_blocks(Controller& plc)
{
    const auto idle = [&](const std::string& name) {
        return IdleBlock{plc.function<void(void*)>("DRX40_MC", name.c_str())};
    };
    std::vector<IdleBlock> blocks;
    std::vector<std::pair<double, std::string>> ratios;
    IdleBlock move = idle("MC_MoveAbsolute");
    for (const char* name : function_block_names) {
        blocks.push_back(idle(name));
        ratios.emplace_back(blocks.back().nanoseconds() / move.nanoseconds(), name);
    }
    std::vector<IdleBlock> moves(blocks.size(), move);
    measure_calls("every block once, idle", [&] { std::ranges::for_each(blocks, &IdleBlock::call); });
    measure_calls("as many idle MC_MoveAbsolute", [&] { std::ranges::for_each(moves, &IdleBlock::call); });
    std::ranges::sort(ratios);
    double sum = 0;
    for (const auto& [ratio, name] : ratios)
        sum += ratio;
    print_ratio("idle block : idle MC_MoveAbsolute", sum / ratios.size(), "about 1");
    std::printf("%-36s %8.2f    (%s)\n", "the dearest one", ratios.back().first,
                ratios.back().second.c_str());
}

void working_blocks(Controller& plc, DRX40AXIS_typ& axis)
{
    const auto read = plc.function<void(MC_ReadActualPosition_typ*)>("", "MC_ReadActualPosition");
    std::vector<MC_ReadActualPosition_typ> working(10, {.Axis = &axis, .Enable = true});
    measure_calls("10 working MC_ReadActualPosition", [&] {
        for (auto& block : working)
            read(&block);
    });
}

enum class Work : uint8_t
{
    moving,       ///< to and fro, in simulation
    with_motor,   ///< the same on I/O variables; the cost of the motor's model is in the figure
    geared,       ///< to an axis on another drive that moves to and fro
    on_short_cam, ///< likewise
    on_long_cam
};

/// A rising curve of so many polynomials.
CamProfile_typ wavy_cam(uint32_t pieces)
{
    constexpr uint32_t period = 1024;
    const float length = float(period) / float(pieces);
    CamProfile_typ cam = {{period, period, pieces}};
    for (uint32_t i = 0; i < pieces; ++i)
        cam.polynomial[i] = {{float(i) * length, 0.5F, 1.5F / length, -1 / (length * length)},
                             float(i + 1) * length};
    return cam;
}

/// An emulated axis with its program.
class WorkingAxis
{
public:
    WorkingAxis(Controller& plc, const std::string& name, Work work, DRX40AXIS_typ* master = nullptr)
        : axis(work == Work::with_motor
                   ? emulated_axis(plc, name, {.simulation = "OFF", .parameters = set_motor_parameters})
                   : emulated_axis(plc, name)),
          work_(work), cam_(wavy_cam(work == Work::on_long_cam ? most_cam_polynomials : 1))
    {
        gear_.Master = follow_.Master = master;
        if (work == Work::with_motor)
            motor_.emplace(plc, 0, name);
    }

    void cycle(Controller& plc)
    {
        home_.Execute = power_.Status;
        plc.call(power_);
        plc.call(home_);
        if (work_ == Work::geared) {
            gear_.Execute = home_.Done;
            plc.call(gear_);
        } else if (work_ < Work::geared) {
            if (move_.Done)
                move_.Position = move_.Position == 0 ? 5000 : 0;
            move_.Execute = home_.Done && may_move && !move_.Done;
            plc.call(move_);
        } else if (download_.Done) {
            plc.call(follow_);
        } else {
            download_.Execute = home_.Done;
            plc.call(download_);
        }
        travel += std::abs(axis.status.position - last_position_);
        last_position_ = axis.status.position;
    }

    bool is_ready() const { return work_ >= Work::geared ? gear_.InGear || follow_.InSync : home_.Done; }

    DRX40AXIS_typ& axis;
    bool may_move = false;
    int64_t travel = 0;

private:
    Work work_;
    CamProfile_typ cam_;
    std::optional<ServoMotor> motor_;
    int32_t last_position_ = 0;
    MC_Power_typ power_{.Axis = &axis, .Enable = true};
    MC_Home_typ home_{.Axis = &axis};
    MC_MoveAbsolute_typ move_{
        .Axis = &axis, .Position = 5000, .Velocity = 10'000, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_GearIn_typ gear_{.Slave = &axis, .RatioNumerator = 3, .RatioDenominator = 2};
    MC_KQ_DownloadCamProfileData_typ download_{
        .Axis = &axis, .DataAddress = &cam_.head, .Index = 1, .Periodic = true};
    MC_CamIn_typ follow_{.Slave = &axis,
                         .MasterScaling = 1,
                         .SlaveScaling = 1,
                         .StartMode = cam_in_start::within_cam,
                         .CamTableID = 1,
                         .Execute = true};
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
    std::printf("%-36s %8.2f us\n", "entry in the network trace", seconds * 1e6 / entries);
}

/// Returns the µs of a cycle. Slaves have one master besides.
double working_axes(int count, Work work, const std::string& what)
{
    Controller plc;
    std::deque<WorkingAxis> axes;
    DRX40AXIS_typ* master =
        work >= Work::geared ? &axes.emplace_back(plc, "gMaster", Work::moving).axis : nullptr;
    for (int i = 1; i <= count; ++i)
        axes.emplace_back(plc, "gAxis" + std::to_string(i), work, master);
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.program(nc_class, [&] {
        for (WorkingAxis& axis : axes)
            axis.cycle(plc);
    });
    plc.start();
    if (!plc.run_until([&] { return std::ranges::all_of(axes, &WorkingAxis::is_ready); }, start_up))
        throw std::runtime_error(what + ": not ready\n" + plc.logbook().text());
    for (WorkingAxis& axis : axes)
        axis.may_move = true;

    const double usec = measure_cycle(std::to_string(count) + " " + what, plc);
    constexpr int64_t least_travel = 5000 * rounds * (simulated / 1s); // at half the speed
    if (std::ranges::any_of(axes, [](const WorkingAxis& axis) { return axis.travel < least_travel; }))
        throw std::runtime_error(what + ": an axis has not moved all the time");
    if (count == 1) {
        idle_blocks(plc);
        working_blocks(plc, axes.front().axis);
        network_trace(plc);
    }
    return usec;
}

} // namespace

int main()
{
    print_reference_loop();
    try {
        empty_controller();
        working_axes(8, Work::moving, "moving axes");
        const double moving = working_axes(32, Work::moving, "moving axes");
        working_axes(32, Work::with_motor, "axes on I/O variables");
        const double geared = working_axes(32, Work::geared, "geared slaves");
        const double short_cam = working_axes(32, Work::on_short_cam, "slaves, cam of 1 polynomial");
        const double long_cam = working_axes(32, Work::on_long_cam, "slaves, cam of 128 polynomials");
        constexpr double without_master = 32.0 / 33;
        print_ratio("geared slave : moving axis", geared * without_master / moving, "at most 1.5");
        print_ratio("slave on a cam : moving axis", short_cam * without_master / moving, "at most 1.5");
        print_ratio("128 polynomials : 1", long_cam / short_cam, "at most 1.1");
        working_axes(1, Work::moving, "moving axis");
    } catch (const std::exception& failure) {
        std::printf("%s\n", failure.what());
        return 1;
    }
}
