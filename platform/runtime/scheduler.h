/// The stand-in kernel: tasks, the virtual clock, and the objects that tasks wait for.
///
/// The ready task with the highest priority runs, among equals the one that became ready first. Tasks change only
/// where a call waits, makes a more urgent task ready, or reads the clock when something has fallen due. Time is
/// virtual, in microseconds, and moves when every task waits. The same start always gives the same run.
#pragma once

#include "fiber.h"
#include "status_numbers.h"

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace platform
{

inline constexpr uint64_t never = UINT64_MAX;

enum class ObjectKind : uint8_t
{
    task,
    fifo,
    section,
    semaphore
};

/// What has an id and a name: tasks, FIFOs, critical sections and semaphores share one name space.
struct KernelObject
{
    explicit KernelObject(ObjectKind object_kind) : kind(object_kind) {}
    virtual ~KernelObject() = default;

    ObjectKind kind;
    uint32_t id = 0;
    uint32_t waiters = 0; ///< tasks that wait for it
    std::string name;
};

struct Task;

struct Section final : KernelObject
{
    static constexpr ObjectKind own_kind = ObjectKind::section;
    Section() : KernelObject(own_kind) {}

    Task* owner = nullptr;
    uint32_t depth = 0; ///< how often the owner has entered it
};

enum class WaitFor : uint8_t
{
    nothing, ///< the task is ready
    time,
    turn, ///< a sleep of 0: until all others have run
    cycle,
    event,
    fifo,
    section,
    semaphore,
    for_good,
};

struct Task final : KernelObject
{
    static constexpr ObjectKind own_kind = ObjectKind::task;
    Task() : KernelObject(own_kind) {}

    uint32_t priority = 0;
    /// The priority, raised while somebody more urgent waits for a section that the task holds.
    uint32_t urgency = 0;
    uint64_t turn = 0; ///< order in which tasks became ready

    WaitFor wait_for = WaitFor::nothing;
    KernelObject* wait_object = nullptr;
    uint64_t wake_time = never;
    Status wait_result = 0;

    bool suspended = false;
    bool held = false;     ///< a test keeps it from running
    bool in_cycle = false; ///< the clock stands still until its cycle ends
    uint32_t program = 0;  ///< id of the cyclic program that runs on it, 0 = none
    uint32_t events = 0;   ///< set and not yet received
    uint32_t awaited_events = 0;
    uint32_t cycle_events = 0; ///< events of the task classes that it subscribes
    uint32_t clock_reads = 0;  ///< since it last waited
    uint64_t reading_cost = 0; ///< µs that a test lets pass between two clock readings of one cycle
    bool has_read = false;     ///< the clock, in this cycle
    std::vector<Section*> sections;

    void (*body)(void*) = nullptr;
    void* argument = nullptr;
    std::unique_ptr<Fiber> fiber;
};

/// A task as the task list shows it.
struct TaskInfo
{
    std::string name;
    uint32_t priority;
    std::string state; ///< "running", "ready", "suspended", "held" or what it waits for: "FIFO \"name\""
    std::vector<std::string> sections;
};

class Kernel
{
public:
    /// Makes the caller the task "Test", the least urgent one.
    void begin();
    /// Forgets all tasks and objects. Tasks that have not ended never run again.
    void end();
    bool running() const { return current_ != nullptr; }

    // Objects. `find` returns nullptr for id 0 and complains about an id that is not valid any more.
    template <class Object>
    Object* find(uint32_t id);
    /// Does the same without a complaint.
    KernelObject* find_any(uint32_t id)
    {
        return id && id <= objects_.size() ? objects_[id - 1].get() : nullptr;
    }
    Task* find_task(uint32_t id);
    KernelObject* find_by_name(const std::string& name);
    template <class Object>
    Status create(const char* name, uint32_t* id, Object** created = nullptr);
    void remove(KernelObject& object);
    const std::vector<std::unique_ptr<KernelObject>>& objects() const { return objects_; }

    // Tasks.
    Task& current() { return *current_; }
    Status create_task(const char* name, uint32_t priority, bool suspended, void (*body)(void*),
                       void* argument, uint32_t* id);
    void delete_task(Task& task);
    /// The task never runs again, but keeps its name and what it holds.
    void park(Task& task);
    void set_priority(Task& task, uint32_t priority);
    /// Keeps every task of that name from running, also one that is created later.
    void hold(const std::string& name, bool held);
    /// In cycles of that task, each reading of the clock finds so much time passed since the one before.
    void set_reading_cost(const std::string& name, uint64_t usec);
    std::vector<TaskInfo> task_list();

    // Waiting. Every change of tasks goes through one of these two.
    Status wait(WaitFor reason, KernelObject* object, uint64_t wake_time);
    /// Lets a more urgent ready task run first.
    void give_way();
    void wake(Task& task, Status result);
    /// Wakes all tasks that wait for the object, the most urgent one first.
    void wake_all(KernelObject& object, Status result);
    Task* most_urgent_waiter(const KernelObject& object);
    /// After a change of who waits for the sections of the task.
    void update_urgency(Task& task);

    // Cycles: while one is in progress, reading the clock does not move it.
    void begin_cycle(Task& task);
    void end_cycle(Task& task);

    // Time.
    uint64_t now() const { return now_; }
    uint64_t deadline(int32_t timeout) const { return timeout < 0 ? never : now_ + uint32_t(timeout); }
    uint64_t read_clock();
    /// Time that passes while the caller works.
    void spend(uint64_t usec);
    /// Ties the clock to real time; 0 = runs as fast as it can.
    void set_pace(double factor);

    /// Wakes the test from its run with a complaint. The caller never runs again.
    [[noreturn]] void end_run(const std::string& reason);
    bool take_run_ended() { return std::exchange(run_ended_, false); }

    /// Changes whenever the kernel does something; the watchdog looks at it.
    uint32_t activity() const { return activity_; }

private:
    friend class NoTaskSwitch;
    static void run_task();

    Status add(const char* name, std::unique_ptr<KernelObject> object, uint32_t* id);
    KernelObject* find(uint32_t id, ObjectKind kind);
    Task* most_urgent_ready();
    void run_next();
    void switch_to(Task& next);
    void let_time_pass();
    void move_clock(uint64_t time);
    void wake_due_tasks();
    void wait_for_host(uint64_t time);
    [[noreturn]] void dead_end();

    std::vector<std::unique_ptr<KernelObject>> objects_; ///< by id; ids are never used again
    std::vector<Task*> tasks_;
    std::vector<Task*> ready_;                 ///< the running one too
    std::vector<std::unique_ptr<Task>> ended_; ///< their stacks go when somebody else runs
    std::set<std::string> held_names_;
    std::map<std::string, uint64_t> reading_costs_;
    std::vector<Task*> due_; ///< those that `wake_due_tasks` has found; kept to spare allocations
    Task* current_ = nullptr;
    Task* test_ = nullptr;
    uint64_t turns_ = 0;
    uint32_t cycles_in_progress_ = 0;
    uint32_t no_switch_ = 0;
    bool switch_pending_ = false;
    bool run_ended_ = false;
    uint32_t activity_ = 0;

    uint64_t now_ = 0;
    uint64_t next_due_ = never; ///< nothing is due before
    double pace_ = 0;
    uint64_t pace_start_ = 0;
    int64_t pace_start_host_ = 0;
};

extern Kernel kernel;

/// While one exists, calls make tasks ready but never switch to them. For services that modules may call where a task
/// switch would do harm: what they wake starts at the caller's next switch point.
class NoTaskSwitch
{
public:
    NoTaskSwitch() { ++kernel.no_switch_; }
    ~NoTaskSwitch() { --kernel.no_switch_; }
    NoTaskSwitch(const NoTaskSwitch&) = delete;
    NoTaskSwitch& operator=(const NoTaskSwitch&) = delete;
};

// For the other parts of the runtime. None of these moves the clock or changes tasks, but the last.

/// Valid until the task ends; empty when no controller exists.
const char* current_task_name();
/// Returns the virtual microseconds since the controller exists.
uint64_t run_time_usec();
/// Parks the calling task for good; the run fails with this text.
[[noreturn]] void end_run(const std::string& reason);

template <class Object>
Object* Kernel::find(uint32_t id)
{
    return static_cast<Object*>(find(id, Object::own_kind));
}

template <class Object>
Status Kernel::create(const char* name, uint32_t* id, Object** created)
{
    auto object = std::make_unique<Object>();
    if (created)
        *created = object.get();
    return add(name, std::move(object), id);
}

} // namespace platform
