/// The POWERLINK driver behind powerlink.h: it knows the buses, gives out idents for what has a name, and copies the
/// cyclic data points. It serves the controller's own time also when there is no bus.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "powerlink/plk_bus.h"
#include "status_numbers.h"

namespace platform::powerlink
{

/// Memory of a module that is copied to or from a frame in each cycle of a task class.
struct DataPoint
{
    std::string name;
    uint8_t* memory;
    uint32_t task_class;
    uint8_t* frame; ///< its place there; NULL = the time of the cycle
    uint32_t length;
    bool output;
};

enum class TargetKind
{
    interface,
    node,
    tree_node,
    node_requests, ///< acyclic channels from here on
    broadcast_requests,
    messages
};

/// What an ident or a handle stands for.
struct Target
{
    TargetKind kind;
    PlkBus* bus;
    SimulatedDrive* drive; ///< NULL when it is not about one drive
};

class Driver
{
public:
    PlkBus& add_bus(const std::string& interface_name, uint32_t cycle_time);
    const std::vector<std::unique_ptr<PlkBus>>& buses() const { return buses_; }
    PlkBus* find_bus(const std::string& interface_name);
    PlkBus* find_bus(uint32_t number);

    /// "PL1", "PL1/3" or, in the hardware tree, "IF1.ST3". 0 = nothing has this name.
    uint32_t ident_of(const std::string& name);
    /// "PL1/3/253", "PL1/255/253" or "PL1/252/252".
    uint32_t open_channel(const std::string& name);
    const Target* find(uint32_t ident) const;

    /// In the order of creation.
    const std::vector<DataPoint>& data_points() const { return data_points_; }
    Status create_data_point(const std::string& name, void* memory, uint32_t task_class, uint32_t& handle);

    /// Answers of plAction that a test wants: code → status.
    std::map<uint32_t, Status> refused_actions;

    // For the task classes. Times are microseconds of the run.

    /// Before and after the programs of a cycle.
    void copy_inputs(uint32_t task_class, uint64_t cycle_start);
    void copy_outputs(uint32_t task_class);
    /// Returns the next due cycle of a bus, UINT64_MAX when there is none.
    uint64_t next_bus_cycle() const;
    /// All buses whose cycle is due; comes before the task classes of the same moment.
    void run_bus_cycle(uint64_t now);
    /// When the task classes stop.
    void end_data_points() { data_points_.clear(); }

private:
    uint32_t ident_of(const Target& target);
    Status find_place(const std::string& name, DataPoint& point);

    std::vector<std::unique_ptr<PlkBus>> buses_;
    std::vector<Target> targets_; // ident = index + 1
    std::vector<DataPoint> data_points_;
    uint32_t last_handle_ = 0;
};

/// Returns the driver of the controller. Like the stores, it outlives a restart of the modules.
Driver& driver();

/// For a new controller, which has no buses yet.
void renew_driver();

} // namespace platform::powerlink
