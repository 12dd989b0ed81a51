/*
 * Runs each configured task class as a kernel task that repeats its cycle on a fixed time grid. A
 * cycle copies the inputs, runs the programs stage by stage, wakes subscribed kernel tasks on the
 * way and copies the outputs. Programs can be added or ended from inside a cycle, so ending one
 * there only marks it, and the stage removes it after its loop. Classes have to be configured
 * before start, which creates tasks only for those with a cycle time. The POWERLINK buses have a
 * task of their own, which ends when no bus cycle is due any more.
 */
#include "task_classes/cycles.h"

#include "powerlink/driver.h"
#include "runtime/complaints.h"

#include <algorithm>
#include <exception>

namespace platform
{

namespace
{

constexpr int cycles_to_end = 1000; ///< that a program in progress may take when the controller stops

} // namespace

TaskClasses task_classes;

// ---- configuration and life

void TaskClasses::configure(int task_class, uint32_t cycle, uint32_t tolerance)
{
    classes_[task_class].cycle = cycle;
    classes_[task_class].tolerance = tolerance;
}

const char* TaskClasses::name(int task_class) const
{
    static constexpr const char* names[highest] = {"Cyclic #1", "Cyclic #2", "Cyclic #3", "Cyclic #4",
                                                   "Cyclic #5", "Cyclic #6", "Cyclic #7", "Cyclic #8"};
    // Numbers outside 1 to 8 count as not configured, so the index stays within 0 to 7.
    return configured(task_class) ? names[task_class - 1] : nullptr;
}

uint32_t TaskClasses::cycle(int task_class) const
{
    return task_class >= 1 && task_class <= highest ? classes_[task_class].cycle : 0;
}

uint32_t TaskClasses::tolerance(int task_class) const
{
    return task_class >= 1 && task_class <= highest ? classes_[task_class].tolerance : 0;
}

void TaskClasses::start()
{
    started_ = true;
    for (int number = 1; number <= highest; ++number) {
        Class& starting = classes_[number];
        if (!starting.cycle)
            continue;
        // The first cycle begins one full cycle time after the start, not at once.
        starting.next_start = kernel.now() + starting.cycle;
        // The task gets the address of its array element, from which run_class works out the class
        // number; that is why classes_ must not move.
        kernel.create_task(name(number), priority_of(number), false, run_class, &starting, &starting.task);
    }
}

void TaskClasses::stop()
{
    // A second call finds false and does nothing. Clearing the flag first also makes each class
    // task park itself once its present cycle is over.
    if (!std::exchange(started_, false))
        return;
    for (Class& ending : classes_) {
        if (!ending.task)
            continue;
        // Waiting gives the class task time to finish; run_class clears in_cycle. A cycle that
        // never ends is given up after 1000 cycle times, with a complaint.
        for (int i = 0; ending.in_cycle && i < cycles_to_end; ++i)
            kernel.wait(WaitFor::time, nullptr, kernel.now() + ending.cycle);
        if (ending.in_cycle)
            complain("task class %d does not end its cycle", int(&ending - classes_));
        kernel.delete_task(*kernel.find<Task>(std::exchange(ending.task, 0)));
    }
    // Comes after the class tasks are deleted, since their cycles copy the data points.
    powerlink::driver().end_data_points();
}

// ---- cycles

void TaskClasses::run_class(void* argument)
{
    Class& running = *static_cast<Class*>(argument);
    const int number = int(&running - task_classes.classes_);
    Task& task = kernel.current();
    for (;;) {
        if (kernel.now() < running.next_start)
            kernel.wait(WaitFor::cycle, nullptr, running.next_start);
        // The planned start is kept rather than the present time, so a late beginning does not
        // shift the following cycles.
        const uint64_t start = running.next_start;
        running.in_cycle = true;
        kernel.begin_cycle(task);
        task_classes.run_cycle(number, start);
        kernel.end_cycle(task);
        running.in_cycle = false;
        // Starts that were missed are left out.
        const uint64_t late = std::max(kernel.now(), start + running.cycle) - start;
        // Rounds up to the next start on the grid. With a cycle of 2000 and a start at 10000, an
        // end at 10500 gives late = 2000 and the next start 12000. An end at 15000 gives late =
        // 5000, rounded up to 6000, so the next start is 16000, and 12000 and 14000 are skipped.
        running.next_start = start + (late + running.cycle - 1) / running.cycle * running.cycle;
        // A task that has finished its last cycle must not begin another; it rests here until stop
        // deletes it.
        if (!task_classes.started_)
            kernel.wait(WaitFor::for_good, nullptr, never);
    }
}

void TaskClasses::run_cycle(int number, uint64_t start)
{
    Class& running = classes_[number];
    powerlink::driver().copy_inputs(uint32_t(number), start);
    run_stage(running, Stage::early);
    run_stage(running, Stage::dynamic);
    set_events(number);
    run_stage(running, Stage::user);
    powerlink::driver().copy_outputs(uint32_t(number));
}

void TaskClasses::run_stage(Class& running, Stage stage)
{
    Programs& programs = running.stages[size_t(stage)];
    if (programs.empty())
        return;
    Task& task = kernel.current();
    bool some_ended = false;
    // Programs may add and end others, and themselves; what they add begins with the next cycle.
    for (size_t i = 0, count = programs.size(); i < count; ++i) {
        // The copy keeps the program alive and reachable when its body adds another one and the
        // vector reallocates. Indices stay valid because end_program does not erase while the
        // class is in its cycle.
        const std::shared_ptr<Program> program = programs[i];
        if (!program->ended) {
            // Marks whose code is running: TcGetCurrentProgramId reports it, and
            // update_cycle_events leaves a task with a program in its cycle.
            task.program = program->id;
            try {
                program->body();
            } catch (const std::exception& failure) {
                complain("program \"%s\" ended with: %s", program->name.c_str(), failure.what());
                // A program that throws is taken out for good, while the others of the class go
                // on.
                program->ended = true;
            }
            task.program = 0;
        }
        some_ended |= program->ended;
    }
    // Erasing inside the loop would shift the programs not yet visited.
    if (some_ended)
        std::erase_if(programs, [](const auto& program) { return program->ended; });
}

void TaskClasses::serve_buses()
{
    // The id doubles as the sign that the task exists. run_buses sets it back to 0 when it ends,
    // so a bus added later can start the task again.
    if (!bus_task_)
        kernel.create_task("I/O system", io_priority, false, run_buses, nullptr, &bus_task_);
}

void TaskClasses::run_buses(void*)
{
    Task& task = kernel.current();
    for (uint64_t due; (due = powerlink::driver().next_bus_cycle()) != never;) {
        if (kernel.now() < due)
            kernel.wait(WaitFor::cycle, nullptr, due);
        kernel.begin_cycle(task);
        powerlink::driver().run_bus_cycle(kernel.now());
        kernel.end_cycle(task);
    }
    task_classes.bus_task_ = 0;
}

// ---- programs

uint32_t TaskClasses::add_program(int task_class, Stage stage, std::function<void()> body,
                                  const std::string& name)
{
    if (!configured(task_class) || !body)
        return 0;
    // Programs and subscriptions draw their ids from the same counter, which begins at 1 and
    // leaves 0 free to mean failure.
    const uint32_t id = ++last_id_;
    classes_[task_class].stages[size_t(stage)].push_back(
        std::make_shared<Program>(Program{id, name, std::move(body)}));
    return id;
}

bool TaskClasses::end_program(uint32_t id)
{
    for (Class& owner : classes_) {
        for (Programs& programs : owner.stages) {
            const auto found = std::find_if(programs.begin(), programs.end(), [&](const auto& program) {
                return program->id == id && !program->ended;
            });
            if (found == programs.end())
                continue;
            (*found)->ended = true;
            // In a cycle the marked program stays in the list until run_stage clears it out;
            // lookups and lists pass over it meanwhile.
            if (!owner.in_cycle)
                programs.erase(found);
            return true;
        }
    }
    return false;
}

int TaskClasses::class_of_program(uint32_t id) const
{
    // Asked in cycles, at every NC action: no list of the programs is made for it.
    for (int number = 1; number <= highest; ++number)
        for (const auto& stage : classes_[number].stages)
            for (const auto& program : stage)
                if (program->id == id && !program->ended)
                    return number;
    return 0;
}

std::vector<ProgramInfo> TaskClasses::programs() const
{
    std::vector<ProgramInfo> list;
    for (int number = 1; number <= highest; ++number)
        for (const Stage stage : {Stage::early, Stage::dynamic, Stage::user})
            for (const auto& program : classes_[number].stages[size_t(stage)])
                if (!program->ended)
                    list.push_back({program->id, number, program->name, stage == Stage::dynamic});
    return list;
}

std::vector<std::string> TaskClasses::drop_dynamic_programs()
{
    std::vector<std::string> dropped;
    // The list is emptied before the names are collected; programs that had already ended are
    // dropped without being reported.
    for (Class& owner : classes_)
        for (const auto& program : std::exchange(owner.stages[size_t(Stage::dynamic)], {}))
            if (!program->ended)
                dropped.push_back(program->name);
    return dropped;
}

// ---- kernel tasks in step with a class

uint32_t TaskClasses::subscribe(int task_class, uint32_t task, uint32_t mask)
{
    if (!configured(task_class) || !mask || !kernel.find<Task>(task))
        return 0;
    subscriptions_.push_back({++last_id_, task_class, task, mask});
    update_cycle_events(task);
    return last_id_;
}

bool TaskClasses::unsubscribe(uint32_t id)
{
    const auto found = std::find_if(subscriptions_.begin(), subscriptions_.end(),
                                    [&](const Subscription& subscription) { return subscription.id == id; });
    if (found == subscriptions_.end())
        return false;
    // Copied first, because erasing invalidates the iterator.
    const uint32_t task = found->task;
    subscriptions_.erase(found);
    update_cycle_events(task);
    return true;
}

void TaskClasses::update_cycle_events(uint32_t id)
{
    Task* task = kernel.find_task(id);
    if (!task)
        return;
    // The mask is rebuilt from the subscriptions that remain, since several may share a bit. With
    // masks 1 and 3, removing the second must leave 1; clearing its bits would leave 0.
    task->cycle_events = 0;
    for (const Subscription& subscription : subscriptions_)
        if (subscription.task == id)
            task->cycle_events |= subscription.mask;
    if (!task->cycle_events && !task->program)
        kernel.end_cycle(*task); // it is no longer in step with anything
}

void TaskClasses::set_events(int task_class)
{
    bool woken = false;
    for (size_t i = 0; i < subscriptions_.size(); ++i) {
        const Subscription& subscription = subscriptions_[i];
        if (subscription.task_class != task_class)
            continue;
        Task* task = kernel.find_task(subscription.task);
        if (!task)
            continue;
        // The bits are kept even if the task is waiting for something else or not at all. It is
        // woken only when it waits for events and at least one awaited bit is in the mask.
        task->events |= subscription.mask;
        if (task->wait_for == WaitFor::event && (task->awaited_events & subscription.mask)) {
            kernel.begin_cycle(*task);
            kernel.wake(*task, status::done);
            woken = true;
        }
    }
    // Yields once after all subscriptions are handled, so that the woken tasks get their turn
    // before the user programs.
    if (woken)
        kernel.give_way();
}

} // namespace platform
