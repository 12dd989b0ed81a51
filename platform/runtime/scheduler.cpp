/*
 * Runs tasks as fibers, one at a time, on a simulated clock. A task keeps running until it calls
 * the kernel; then run_next picks the most urgent task that is ready, and if there is none,
 * let_time_pass moves the clock to the next due moment. wait takes a task out of ready_ and wake
 * puts it back, while tasks_ keeps both kinds. objects_ owns tasks and other objects alike. The
 * test is itself a task, which begin must set up before others are created.
 */
#include "scheduler.h"

#include "complaints.h"
#include "watchdog.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <poll.h>
#include <time.h>

namespace platform
{
namespace
{

// A higher number is more urgent, so tasks with a priority above 1 run before the test gets on.
constexpr uint32_t test_priority = 1;
constexpr uint64_t longest_turn = 1000; ///< µs that a sleep of 0 lets pass at most
constexpr uint32_t clock_reads_without_wait = 10'000;
constexpr int64_t host_lag_limit = 100'000; ///< µs; a host that is later than this does not catch up

// The monotonic clock does not jump when somebody sets the host's time.
int64_t host_now()
{
    timespec time{};
    clock_gettime(CLOCK_MONOTONIC, &time);
    return int64_t(time.tv_sec) * 1'000'000 + time.tv_nsec / 1000;
}

const char* kind_name(ObjectKind kind)
{
    switch (kind) {
    case ObjectKind::task: return "task";
    case ObjectKind::fifo: return "FIFO";
    case ObjectKind::section: return "section";
    case ObjectKind::semaphore: return "semaphore";
    }
    return "";
}

std::string describe(const KernelObject& object)
{
    return std::string(kind_name(object.kind)) + " " +
           (object.name.empty() ? std::to_string(object.id) : "\"" + object.name + "\"");
}

std::string describe_wait(const Task& task)
{
    switch (task.wait_for) {
    case WaitFor::nothing: return "ready";
    case WaitFor::time: return "sleep";
    case WaitFor::turn: return "sleep of 0";
    case WaitFor::cycle: return "next cycle";
    case WaitFor::event: return "event";
    case WaitFor::for_good: return "nothing any more";
    case WaitFor::fifo:
    case WaitFor::section:
    case WaitFor::semaphore: break;
    }
    return task.wait_object ? describe(*task.wait_object) : "";
}

// Among equally urgent tasks the one with the older turn goes first; wait and wake hand out new
// turns, which puts a task behind its equals.
bool goes_first(const Task& one, const Task& other)
{
    return one.urgency != other.urgency ? one.urgency > other.urgency : one.turn < other.turn;
}

} // namespace

Kernel kernel;

// ---- life

void Kernel::begin()
{
    auto test = std::make_unique<Task>();
    test->priority = test->urgency = test_priority;
    test->fiber = std::make_unique<Fiber>();
    test_ = current_ = test.get();
    tasks_ = ready_ = {test_};
    uint32_t id = 0;
    add("Test", std::move(test), &id);
}

void Kernel::end()
{
    current_ = nullptr;
    *this = Kernel();
}

// ---- objects

Status Kernel::add(const char* name, std::unique_ptr<KernelObject> object, uint32_t* id)
{
    if (!running())
        return status::no_such_object;
    if (!id)
        return status::wrong_argument;
    object->name = name ? name : "";
    if (!object->name.empty() && find_by_name(object->name))
        return status::name_exists;
    // An id is the place in objects_ plus 1. Removed objects leave an empty place behind, so ids
    // are not used again and 0 stays invalid.
    object->id = uint32_t(objects_.size()) + 1;
    *id = object->id;
    objects_.push_back(std::move(object));
    return status::done;
}

// Complains about an id that is out of use or belongs to another kind, but returns NULL silently
// for 0; find_task never complains itself.
KernelObject* Kernel::find(uint32_t id, ObjectKind kind)
{
    if (id == 0 || !running())
        return nullptr;
    KernelObject* object = find_any(id);
    if (object && object->kind == kind)
        return object;
    complain("id %u is not, or no longer, a %s", id, kind_name(kind));
    return nullptr;
}

Task* Kernel::find_task(uint32_t id)
{
    KernelObject* object = find_any(id);
    return object && object->kind == ObjectKind::task ? static_cast<Task*>(object) : nullptr;
}

KernelObject* Kernel::find_by_name(const std::string& name)
{
    for (const auto& object : objects_)
        if (object && object->name == name)
            return object.get();
    return nullptr;
}

void Kernel::remove(KernelObject& object)
{
    // Must come before the reset, because waking the waiters still counts down in the object.
    wake_all(object, status::no_such_object);
    objects_[object.id - 1].reset();
}

// ---- tasks

Status Kernel::create_task(const char* name, uint32_t priority, bool suspended, void (*body)(void*),
                           void* argument, uint32_t* id)
{
    if (!body)
        return status::wrong_argument;
    Task* task = nullptr;
    if (const Status failure = create<Task>(name, id, &task))
        return failure;
    task->priority = task->urgency = priority;
    task->suspended = suspended;
    // hold and set_reading_cost may have been called for this name before the task existed.
    task->held = held_names_.contains(task->name);
    if (const auto cost = reading_costs_.find(task->name); cost != reading_costs_.end())
        task->reading_cost = cost->second;
    task->body = body;
    task->argument = argument;
    task->fiber = std::make_unique<Fiber>(run_task);
    task->turn = ++turns_;
    tasks_.push_back(task);
    ready_.push_back(task);
    // A more urgent new task runs before create_task returns, unless switching is barred.
    give_way();
    return status::done;
}

void Kernel::run_task()
{
    Fiber::arrived();
    Task& task = kernel.current();
    // A body that returns ends its task: delete_task switches away from this stack for good.
    task.body(task.argument);
    kernel.delete_task(task);
    std::abort(); // a task that has ended never runs again
}

void Kernel::delete_task(Task& task)
{
    if (&task == test_) {
        complain("the test itself cannot be deleted");
        return;
    }
    if (!task.sections.empty())
        complain("task \"%s\" is deleted while it holds %s", task.name.c_str(),
                 describe(*task.sections.front()).c_str());
    for (Section* section : task.sections)
        section->owner = nullptr; // stays taken: nobody can leave it any more
    end_cycle(task);
    // The task must be out of tasks_ before the owner's urgency is worked out below, or it would
    // still count as a waiter.
    std::erase(tasks_, &task);
    std::erase(ready_, &task);
    if (task.wait_object) {
        --task.wait_object->waiters;
        if (task.wait_for == WaitFor::section)
            if (Task* owner = static_cast<Section*>(task.wait_object)->owner)
                update_urgency(*owner);
    }
    // A task that deletes itself still runs on its own stack, so its memory is kept here until
    // switch_to comes back in another task. Other tasks are freed at once.
    ended_.emplace_back(static_cast<Task*>(objects_[task.id - 1].release()));
    if (&task == current_)
        run_next();
    else
        ended_.clear();
}

void Kernel::park(Task& task)
{
    end_cycle(task);
    // Undoes a running wait, so that the object's count of waiters stays right; the task then
    // leaves ready_ again.
    wake(task, status::done);
    std::erase(ready_, &task);
    task.wait_for = WaitFor::for_good;
}

void Kernel::set_priority(Task& task, uint32_t priority)
{
    task.priority = priority;
    update_urgency(task);
    give_way();
}

// Lends a section's owner the urgency of its waiters. With priority 10 and a waiter of urgency 50
// it gets 50, and falls back to 10 when that waiter is gone. If the owner waits for a section too,
// the change travels on to that section's owner, and the chain ends where nothing changes.
void Kernel::update_urgency(Task& task)
{
    uint32_t urgency = task.priority;
    for (const Section* section : task.sections)
        if (section->waiters)
            urgency = std::max(urgency, most_urgent_waiter(*section)->urgency);
    if (urgency == task.urgency)
        return;
    task.urgency = urgency;
    if (task.wait_for == WaitFor::section)
        if (Task* owner = static_cast<Section*>(task.wait_object)->owner)
            update_urgency(*owner);
}

// Applies to present tasks and to those created later under this name. Holding the current task
// switches away from it at once, unless switching is barred.
void Kernel::hold(const std::string& name, bool held)
{
    if (held)
        held_names_.insert(name);
    else
        held_names_.erase(name);
    for (Task* task : tasks_)
        if (task->name == name)
            task->held = held;
    give_way();
}

void Kernel::set_reading_cost(const std::string& name, uint64_t usec)
{
    reading_costs_[name] = usec;
    for (Task* task : tasks_)
        if (task->name == name)
            task->reading_cost = usec;
}

std::vector<TaskInfo> Kernel::task_list()
{
    std::vector<TaskInfo> list;
    for (const Task* task : tasks_) {
        TaskInfo info{task->name, task->priority, describe_wait(*task), {}};
        // The running task shows as such even if it is held or suspended, and being held hides
        // being suspended.
        if (task == current_)
            info.state = "running";
        else if (task->held)
            info.state = "held";
        else if (task->suspended)
            info.state = "suspended";
        for (const Section* section : task->sections)
            info.sections.push_back(section->name);
        list.push_back(std::move(info));
    }
    return list;
}

// ---- waiting and switching

Status Kernel::wait(WaitFor reason, KernelObject* object, uint64_t wake_time)
{
    Task& task = *current_;
    if (no_switch_)
        complain("waits inside a call that must not change tasks");
    // Waiting for a section neither breaks a cycle nor counts as a pause for a task that keeps
    // reading the clock.
    if (reason != WaitFor::section) {
        if (task.in_cycle) {
            complain("waits in a cycle");
            if (!task.program) // the cycle of a kernel task lasts until it waits
                end_cycle(task);
        }
        task.clock_reads = 0;
    }
    task.wait_for = reason;
    task.wait_object = object;
    task.wake_time = wake_time;
    task.turn = ++turns_;
    if (object)
        ++object->waiters;
    // Keeps next_due_ from lying after any wake time, on which the short way out in spend relies.
    next_due_ = std::min(next_due_, wake_time);
    std::erase(ready_, &task);
    if (reason == WaitFor::section) // its owner runs on with the urgency of those who wait
        if (Task* owner = static_cast<Section*>(object)->owner)
            update_urgency(*owner);
    run_next();
    // Whoever woke the task has left the result there; run_next returns only when this task goes
    // on.
    return task.wait_result;
}

// Only makes the task ready and does not switch; the caller decides when others may run. A task
// that is not waiting is left alone.
void Kernel::wake(Task& task, Status result)
{
    if (task.wait_for == WaitFor::nothing)
        return;
    if (task.wait_object)
        --task.wait_object->waiters;
    task.wait_for = WaitFor::nothing;
    task.wait_object = nullptr;
    task.wake_time = never;
    task.wait_result = result;
    task.turn = ++turns_;
    ready_.push_back(&task);
}

Task* Kernel::most_urgent_waiter(const KernelObject& object)
{
    Task* first = nullptr;
    for (Task* task : tasks_)
        if (task->wait_object == &object && (!first || goes_first(*task, *first)))
            first = task;
    return first;
}

void Kernel::wake_all(KernelObject& object, Status result)
{
    // Each wake lowers the count by one. The count must match the tasks that wait for the object,
    // or no waiter would be found here.
    while (object.waiters)
        wake(*most_urgent_waiter(object), result);
}

Task* Kernel::most_urgent_ready()
{
    Task* first = nullptr;
    for (Task* task : ready_) {
        // Suspended and held tasks stay in ready_ and are merely passed over, so clearing the flag
        // is enough to let them run.
        if (task->suspended || task->held)
            continue;
        if (!first || goes_first(*task, *first))
            first = task;
    }
    return first;
}

// Lets a more urgent task run. While switching is barred it only notes the wish, which read_clock
// makes good later.
void Kernel::give_way()
{
    ++activity_;
    if (no_switch_) {
        switch_pending_ = true;
        return;
    }
    run_next();
}

void Kernel::run_next()
{
    switch_pending_ = false;
    Task* next = most_urgent_ready();
    // Waking may yield only held or suspended tasks, so time passes until one can run. That may be
    // the current task, and then no switch is needed.
    while (!next) {
        let_time_pass();
        next = most_urgent_ready();
    }
    if (next != current_)
        switch_to(*next);
}

void Kernel::switch_to(Task& next)
{
    ++activity_;
    Task& previous = *current_;
    current_ = &next;
    // True when the previous task has just deleted itself and its fiber will not be resumed.
    const bool ended = !ended_.empty() && ended_.back().get() == &previous;
    previous.fiber->switch_to(*next.fiber, ended);
    ended_.clear(); // runs on the stack of a task that goes on
}

// ---- cycles

void Kernel::begin_cycle(Task& task)
{
    // Beginning twice counts once, so the counter equals the number of tasks in a cycle.
    if (!std::exchange(task.in_cycle, true))
        ++cycles_in_progress_;
    task.has_read = false;
}

void Kernel::end_cycle(Task& task)
{
    if (std::exchange(task.in_cycle, false))
        --cycles_in_progress_;
}

// ---- time

uint64_t Kernel::read_clock()
{
    if (!running())
        return now_;
    ++activity_;
    Task& task = *current_;
    if (task.in_cycle) {
        // The first read in a cycle is free and each later one costs time: at a cost of 50, three
        // reads move the clock by 100 µs.
        if (std::exchange(task.has_read, true) && task.reading_cost)
            spend(task.reading_cost);
    } else if (++task.clock_reads > clock_reads_without_wait && !no_switch_) {
        // wait sets the count to 0. Putting it back makes every further read give up the turn too,
        // until the task really waits, so a loop that polls the clock cannot stop the others.
        const uint32_t reads = task.clock_reads;
        wait(WaitFor::turn, nullptr, never);
        task.clock_reads = reads;
    } else if (cycles_in_progress_ == 0) {
        spend(1);
    }
    if (switch_pending_)
        give_way();
    return now_;
}

void Kernel::spend(uint64_t usec)
{
    now_ += usec;
    // The usual case needs no search through the tasks. next_due_ may be too early, since wake
    // leaves it alone; wake_due_tasks then corrects it.
    if (now_ < next_due_)
        return;
    wake_due_tasks();
    give_way();
}

/// Every task waits: on to the next due moment, or to the end of the turn of those who sleep for 0.
void Kernel::let_time_pass()
{
    ++activity_;
    postpone_watchdog();
    std::vector<Task*> sleepers;
    uint64_t due = never;
    for (Task* task : tasks_) {
        due = std::min(due, task->wake_time);
        if (task->wait_for == WaitFor::turn)
            sleepers.push_back(task);
    }
    // At 5000 with the next task due at 5300, the clock goes to 5300; with that task due at 9000
    // it goes only to 6000.
    if (!sleepers.empty())
        due = std::min(due, now_ + longest_turn);
    else if (due == never)
        dead_end();

    move_clock(due);
    wake_due_tasks();
    // wake hands out new turns, so this order keeps the sleepers in the order in which they went
    // to sleep, behind the tasks that were due.
    std::sort(sleepers.begin(), sleepers.end(),
              [](const Task* a, const Task* b) { return a->turn < b->turn; });
    for (Task* task : sleepers)
        wake(*task, status::done);
}

void Kernel::move_clock(uint64_t time)
{
    if (time <= now_)
        return;
    // Without a pace the clock jumps and the run takes no host time for waiting.
    if (pace_ > 0)
        wait_for_host(time);
    now_ = time;
}

void Kernel::wake_due_tasks()
{
    due_.clear();
    next_due_ = never;
    for (Task* task : tasks_) {
        if (task->wake_time <= now_)
            due_.push_back(task);
        else
            next_due_ = std::min(next_due_, task->wake_time);
    }
    // Tasks are woken by due time, then by turn, because the order of waking decides among equally
    // urgent ones.
    std::sort(due_.begin(), due_.end(), [](const Task* a, const Task* b) {
        return a->wake_time != b->wake_time ? a->wake_time < b->wake_time : a->turn < b->turn;
    });
    for (Task* task : due_) {
        // For a sleep or a cycle the due moment is what the task waited for; for every other wait
        // it means that the time ran out.
        const bool as_asked = task->wait_for == WaitFor::time || task->wait_for == WaitFor::cycle;
        wake(*task, as_asked ? status::done : status::time_out);
    }
}

// Takes the present moment on both clocks as the origin. A factor of 2 lets 10 simulated seconds
// take 5 on the host.
void Kernel::set_pace(double factor)
{
    pace_ = factor;
    pace_start_ = now_;
    pace_start_host_ = host_now();
}

void Kernel::wait_for_host(uint64_t time)
{
    const int64_t due = pace_start_host_ + int64_t(double(time - pace_start_) / pace_);
    int64_t left = due - host_now();
    // When the host is 300 ms late, the origin moves on by 300 ms and the lag is forgotten. A lag
    // of up to 100 ms stays and is made up by shorter waits.
    if (left < -host_lag_limit)
        pace_start_host_ -= left;
    // A signal can end ppoll early, so the rest is worked out anew each time.
    for (; left > 0; left = due - host_now()) {
        const timespec span{time_t(left / 1'000'000), long(left % 1'000'000 * 1000)};
        ppoll(nullptr, 0, &span, nullptr);
    }
}

// ---- runs that cannot go on

void Kernel::dead_end()
{
    std::fputs("platform: every task waits and nothing is due\n", stderr);
    for (const TaskInfo& task : task_list())
        std::fprintf(stderr, "  %3u %-32s %s\n", task.priority, task.name.c_str(), task.state.c_str());
    std::abort();
}

// Does not return to its caller: in the test or without a running kernel it aborts, and in another
// task it parks that task for good.
void Kernel::end_run(const std::string& reason)
{
    complain("ended the run: %s", reason.c_str());
    if (!running() || current_ == test_) {
        std::fprintf(stderr, "platform: the run ended: %s\n", reason.c_str());
        std::abort();
    }
    // Otherwise the wait below would complain about waiting in a cycle.
    end_cycle(*current_);
    run_ended_ = true;
    // Cuts the test's sleep short so that it can go on at once.
    if (test_->wait_for == WaitFor::time)
        wake(*test_, status::done);
    // The loop puts the task back to waiting should something wake it.
    for (;;)
        wait(WaitFor::for_good, nullptr, never);
}

// ---- for the other parts of the runtime

const char* current_task_name() { return kernel.running() ? kernel.current().name.c_str() : ""; }

uint64_t run_time_usec() { return kernel.now(); }

void end_run(const std::string& reason) { kernel.end_run(reason); }

} // namespace platform
