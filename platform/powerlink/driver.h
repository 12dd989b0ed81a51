/// The POWERLINK driver behind powerlink.h: cyclic data points, and what the scheduler of the task classes has to call
/// for them. It serves the controller's own time also when there is no bus.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "status_numbers.h"

namespace platform::powerlink
{

/// Memory of a module that is copied to or from a frame in each cycle of a task class.
struct DataPoint
{
    std::string name;
    uint8_t* memory;
    uint32_t task_class;
};

class Driver
{
public:
    /// In the order of creation.
    const std::vector<DataPoint>& data_points() const { return data_points_; }
    Status create_data_point(const std::string& name, void* memory, uint32_t task_class, uint32_t& handle);
    void end_data_points() { data_points_.clear(); }

    void copy_inputs(uint32_t task_class, uint64_t cycle_start);

    /// Answers of plAction that a test wants: code → status.
    std::map<uint32_t, Status> refused_actions;

private:
    std::vector<DataPoint> data_points_;
};

// For the scheduler. Times are microseconds of the run.

/// Before and after the programs of a cycle.
void copy_inputs(uint32_t task_class, uint64_t cycle_start);
void copy_outputs(uint32_t task_class);
/// The next due cycle of a bus, UINT64_MAX when there is none.
uint64_t next_bus_cycle();
/// All buses whose cycle is due; comes before the task classes of the same moment.
void run_bus_cycle(uint64_t now);
/// When the task classes stop.
void end_data_points();

} // namespace platform::powerlink
