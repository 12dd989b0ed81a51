/*
 * Simulates a POWERLINK interface and owns the drives on it, which are created on first use and
 * kept by node number. Each `run_cycle` steps all of them and sets the next cycle boundary. A
 * broadcast reaches the drives at once, yet counts as outstanding until two more cycles have run.
 */
#include "powerlink/plk_bus.h"

#include "runtime/scheduler.h"

namespace platform::powerlink
{
namespace
{

constexpr const char* coupling_channel = "DRX40_MC_BROADCAST";
constexpr uint16_t coupling_bits = 8 * 256;
constexpr uint8_t to_the_node = 2;
constexpr uint8_t all_nodes = 255;
constexpr int cycles_of_a_broadcast = 2;

} // namespace

PlkBus::PlkBus(std::string name, uint32_t bus_number, uint32_t cycle_time)
    : interface_name(std::move(name)), number(bus_number), cycle(cycle_time),
      next_cycle_((run_time_usec() / cycle_time + 1) * cycle_time)
{
    channels[{interface_name, coupling_channel}] = {0, coupling_bits, to_the_node, all_nodes};
}

SimulatedDrive& PlkBus::drive(uint16_t node)
{
    auto& drive = drives_[node];
    if (!drive)
        drive = std::make_unique<SimulatedDrive>(node);
    return *drive;
}

SimulatedDrive* PlkBus::find(uint16_t node)
{
    const auto found = drives_.find(node);
    return found != drives_.end() ? found->second.get() : nullptr;
}

void PlkBus::run_cycle(uint64_t now)
{
    // The next multiple of the cycle strictly after `now`, so `cycle` must not be 0: with 2000,
    // both 6000 and 7999 give 8000.
    next_cycle_ = (now / cycle + 1) * cycle;
    if (broadcast_cycles_ > 0)
        --broadcast_cycles_;
    for (auto& [node, drive] : drives_)
        drive->run_cycle(now, cycle);
}

void PlkBus::send_to_all(const void* frame, uint32_t length)
{
    for (auto& [node, drive] : drives_)
        drive->receive_broadcast(frame, length);
    broadcast_cycles_ = cycles_of_a_broadcast;
}

} // namespace platform::powerlink
