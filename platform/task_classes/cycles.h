/// The task classes: their cycles, the programs in them and the kernel tasks that run in step. One cycle is: input data
/// points, early user programs (for tests that play the I/O), dynamic programs, subscribed kernel tasks, user programs,
/// output data points.
#pragma once

#include "runtime/scheduler.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform
{

/// A cyclic program as a list shows it.
struct ProgramInfo
{
    uint32_t id;
    int task_class;
    std::string name;
    bool dynamic;
};

enum class Stage : uint8_t
{
    early,
    dynamic,
    user
};

class TaskClasses
{
public:
    static constexpr int highest = 8;
    /// The task of a class is this much less urgent for each higher number; kernel tasks in step are one above it.
    static constexpr uint32_t priority_of(int task_class) { return uint32_t(254 - 4 * task_class); }
    static constexpr uint32_t io_priority = 254;

    // Configuration, before the start. A cycle time of 0 = not configured.
    void configure(int task_class, uint32_t cycle, uint32_t tolerance);
    bool configured(int task_class) const { return cycle(task_class) != 0; }
    uint32_t cycle(int task_class) const;
    uint32_t tolerance(int task_class) const;
    /// "Cyclic #1", also the name of its task; NULL = not configured.
    const char* name(int task_class) const;

    void start();
    /// Lets the cycles in progress end. The caller must not be one of them.
    void stop();
    bool started() const { return started_; }
    /// Returns the run time at which the class begins its next cycle.
    uint64_t next_start(int task_class) const { return classes_[task_class].next_start; }
    /// Starts the task that serves the POWERLINK buses. To be called after a bus was added.
    void serve_buses();

    /// Returns the program's id, 0 = the class is not configured.
    uint32_t add_program(int task_class, Stage stage, std::function<void()> body, const std::string& name);
    bool end_program(uint32_t id);
    /// Returns the class of a program, or 0 when there is no such program.
    int class_of_program(uint32_t id) const;
    std::vector<ProgramInfo> programs() const;
    /// Takes out what modules have left behind, while no cycle runs; returns the names.
    std::vector<std::string> drop_dynamic_programs();

    /// Returns the subscription, 0 = failed.
    uint32_t subscribe(int task_class, uint32_t task, uint32_t mask);
    bool unsubscribe(uint32_t subscription);

private:
    struct Program
    {
        uint32_t id;
        std::string name;
        std::function<void()> body;
        bool ended = false;
    };
    using Programs = std::vector<std::shared_ptr<Program>>;
    struct Subscription
    {
        uint32_t id;
        int task_class;
        uint32_t task;
        uint32_t mask;
    };
    struct Class
    {
        uint32_t cycle = 0;
        uint32_t tolerance = 0;
        uint32_t task = 0;
        bool in_cycle = false;
        uint64_t next_start = 0;
        Programs stages[3];
    };

    static void run_class(void* number);
    static void run_buses(void*);
    void run_cycle(int task_class, uint64_t start);
    void run_stage(Class& running, Stage stage);
    void set_events(int task_class);
    void update_cycle_events(uint32_t task);

    Class classes_[highest + 1];
    std::vector<Subscription> subscriptions_;
    uint32_t last_id_ = 0;
    uint32_t bus_task_ = 0;
    bool started_ = false;
};

extern TaskClasses task_classes;

} // namespace platform
