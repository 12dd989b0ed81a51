/*
 * Runs one controller on the virtual-time kernel. The constructor renews the state that the whole
 * process shares and begins the kernel; start() opens the modules and calls their init entries
 * before the task classes run, and stop() takes this down in the opposite order. Methods that let
 * time pass sleep in kernel.wait(), most of them cycle by cycle, and leave early when the kernel
 * reports that the run has ended. Complaints gather in the platform meanwhile and are judged at
 * the very end of the destructor, so those raised during the shutdown count too.
 */
#include "bench/controller.h"

#include "kernel.h"
#include "nc_interface_calls.h"
#include "powerlink.h"
#include "runtime/clock.h"
#include "runtime/complaints.h"
#include "runtime/fifos.h"
#include "runtime/loader.h"
#include "runtime/steering.h"
#include "runtime/symbol_table.h"
#include "runtime/watchdog.h"
#include "selectors.h"
#include "web_request.h"

#include <algorithm>
#include <cstdio>
#include <exception>
#include <stdexcept>

using namespace platform;

namespace bench
{
namespace
{

constexpr uint32_t module_entry_priority = 221;
constexpr Usec web_answer_limit = 10s;
constexpr uint64_t step_without_cycles = 1000; ///< µs between two looks while no task class runs

} // namespace

/// Module entries are called by the one who starts or stops the controller, above all ordinary tasks.
class Controller::ModuleEntryPriority
{
public:
    // Holds the calling task at the raised priority for as long as the object lives; the
    // destructor restores the old one, also when a module entry throws.
    ModuleEntryPriority() { kernel.set_priority(task_, module_entry_priority); }
    ~ModuleEntryPriority() { kernel.set_priority(task_, own_priority_); }

private:
    Task& task_ = kernel.current();
    // Initialised after task_ but before the constructor's body, so it keeps the priority from
    // before the raise.
    uint32_t own_priority_ = task_.priority;
};

uint32_t Clock::io_time() const { return uint32_t(io_time_base + run_time_usec()); }

void Clock::set_reading_cost(const std::string& task, Usec cost)
{
    kernel.set_reading_cost(task, uint64_t(cost.count()));
}

PlkBus& Controller::bus(const std::string& interface_name, Usec cycle)
{
    PlkBus& bus = powerlink::driver().add_bus(interface_name, uint32_t(cycle.count()));
    task_classes.serve_buses();
    return bus;
}

// ---- life

Controller::Controller(Settings settings) : settings_(std::move(settings))
{
    // Must stay ahead of the renewals below, which would wipe the state of the controller that is
    // still running. As the constructor throws, no destructor runs for this object, and the other
    // controller isn't stopped either.
    if (kernel.running())
        throw std::logic_error("a process has one controller at a time");
    platform::complaints().clear();
    Steering::reset();
    restore_symbols();
    renew_stores();
    powerlink::renew_driver();
    renew_network(settings_.host_network, settings_.port_offset);
    platform::framework().renew();
    if (!settings_.network_time)
        powerlink::driver().refused_actions[pl_action::get_task_class_information] = status::not_implemented;
    kernel.begin();
    // The task classes outlive a controller, so the configuration of an earlier one is dropped
    // before this one's is entered.
    task_classes = TaskClasses();
    for (const auto& [task_class, cycle] : settings_.cycles) {
        // A class without an entry gets a tolerance of 0. With the default settings class 1 is
        // configured with 1000 µs and 0. A tolerance for a class that is missing in `cycles` has
        // no effect.
        const auto tolerance = settings_.tolerance.find(task_class);
        task_classes.configure(task_class, uint32_t(cycle.count()),
                               tolerance == settings_.tolerance.end() ? 0
                                                                      : uint32_t(tolerance->second.count()));
    }
    set_calendar_start(settings_.start);
    set_time_offset(settings_.time_offset);
    renew_system_globals(settings_.version, settings_.target_kind, settings_.service_mode);
    start_watchdog();
}

Controller::~Controller()
{
    // Also right after an explicit stop(): the loader is empty by then, and the call returns
    // early.
    stop();
    stop_watchdog();
    kernel.end();
    report_complaints();
}

void Controller::load(const std::vector<std::string>& deliverables)
{
    // Only notes the names; start() opens them. The list is kept after a stop, so that
    // restart_modules() loads the same set again.
    deliverables_.insert(deliverables_.end(), deliverables.begin(), deliverables.end());
}

void Controller::add(const ModuleImage& module) { stores().modules.add(module); }

void Controller::start()
{
    {
        // The inner block ends the raised priority before the task classes start.
        const ModuleEntryPriority priority;
        for (const std::string& deliverable : deliverables_)
            loader.open(deliverable);
        loader.call_init(settings_.phase_one_order);
    }
    task_classes.start();
}

void Controller::stop()
{
    // Comes first, so that the task classes are at rest while the modules run their exit entries.
    task_classes.stop();
    if (loader.empty())
        return;
    {
        // The order matters here: leftovers can be told only after the exit entries had their
        // chance to clean up, and only while the loader still knows which addresses belong to
        // modules.
        const ModuleEntryPriority priority;
        loader.call_exit();
        report_leftovers();
    }
    // These addresses point into the modules that are closed next. After a restart they must be
    // looked up anew, as a module may then lie elsewhere.
    block_functions_.clear();
    loader.close();
    platform::framework().drop_orphans();
    stores().check();
}

void Controller::restart_modules()
{
    stop();
    start();
}

/// Tasks, locks and programs that the modules have left behind. Their code goes now, so none of them may run again.
void Controller::report_leftovers()
{
    for (const std::string& program : task_classes.drop_dynamic_programs())
        complain("program \"%s\" is still installed after the exit of the modules", program.c_str());
    for (const auto& object : kernel.objects()) {
        if (!object || object->kind != ObjectKind::task)
            continue;
        Task& task = static_cast<Task&>(*object);
        // Tasks whose body lies outside the loaded modules, such as the caller's own, are no
        // leftovers.
        if (!loader.contains(reinterpret_cast<const void*>(task.body)))
            continue;
        complain("task \"%s\" still exists after the exit of the modules", task.name.c_str());
        for (const Section* section : task.sections)
            complain("and it holds section \"%s\"", section->name.c_str());
        kernel.park(task);
    }
}

// ---- running

void Controller::run(Usec time)
{
    kernel.wait(WaitFor::time, nullptr, kernel.now() + uint64_t(time.count()));
    kernel.take_run_ended();
}

void Controller::sleep_to_next_cycle(int task_class)
{
    // Before the start no class has a next cycle, so time moves on in steps of 1000 µs.
    const uint64_t next =
        task_classes.started() ? task_classes.next_start(task_class) : kernel.now() + step_without_cycles;
    // Keeps the deadline from lying in the past when the next start is already due.
    kernel.wait(WaitFor::time, nullptr, std::max(next, kernel.now()));
}

void Controller::cycles(int count, int task_class)
{
    // Refused at the door, as such a class has no cycles to wait for.
    if (!task_classes.configured(task_class))
        throw std::invalid_argument("task class " + std::to_string(task_class) + " is not configured");
    // A count of 0 or less returns without letting time pass. When the run ends early, fewer
    // cycles than asked for have gone by, and the caller isn't told.
    for (int i = 0; i < count && !kernel.take_run_ended(); ++i)
        sleep_to_next_cycle(task_class);
}

bool Controller::run_until(const std::function<bool()>& condition, Usec limit)
{
    const uint64_t end = kernel.now() + uint64_t(limit.count());
    // The condition is asked before the limit, so one that holds already succeeds even with a
    // limit of 0. The limit is looked at only between cycles: from a cycle start, with class 1 at
    // 1000 µs and a limit of 1500 µs, the checks fall at 0, 1000 and 2000 µs, and the one at 2000
    // can still succeed.
    while (!condition()) {
        if (kernel.now() >= end || kernel.take_run_ended())
            return false;
        sleep_to_next_cycle(1);
    }
    return true;
}

void Controller::run_paced(double factor, const std::function<bool()>& go_on)
{
    kernel.set_pace(factor);
    while (!kernel.take_run_ended() && go_on())
        sleep_to_next_cycle(1);
    kernel.set_pace(0);
}

// ---- user programs and function blocks

int Controller::program(int task_class, std::function<void()> body, bool early)
{
    const uint32_t id = task_classes.add_program(task_class, early ? Stage::early : Stage::user,
                                                 std::move(body), "user program");
    // An id of 0 stands for a refusal, so the ids handed out are never 0.
    if (!id)
        throw std::invalid_argument("task class " + std::to_string(task_class) + " is not configured");
    return int(id);
}

void Controller::end_program(int id) { task_classes.end_program(uint32_t(id)); }

// Installs a program for the one call and sleeps until it has run. The program works with
// references to the locals here, so it must be gone before this method returns.
void Controller::in_cycle(int task_class, const std::function<void()>& body)
{
    bool done = false;
    std::exception_ptr failure;
    const int id = program(task_class, [&] {
        // The program stays installed until the caller gets to run again and may be called in
        // further cycles by then; this keeps `body` to a single run.
        if (done)
            return;
        // Set before the call, so that a body that throws counts as done and the loop below ends.
        done = true;
        try {
            body();
        } catch (...) {
            // The exception must not leave the program into the task that runs the cycle. It is
            // carried over and thrown again in the caller's task.
            failure = std::current_exception();
        }
    });
    while (!done && !kernel.take_run_ended())
        sleep_to_next_cycle(task_class);
    end_program(id);
    if (failure)
        std::rethrow_exception(failure);
}

std::vector<ProgramInfo> Controller::programs() const { return task_classes.programs(); }

void* Controller::function_address(const char* module, const char* exported_name)
{
    void* function = loader.function(module, exported_name);
    if (!function)
        throw std::runtime_error(std::string("no loaded module exports ") + exported_name);
    return function;
}

void* Controller::block_function(const char* exported_name)
{
    // A reference into the map: a new entry starts as null and is filled on first use, so later
    // calls skip the search. If the search throws, the entry stays null and the next call searches
    // again.
    void*& function = block_functions_[exported_name];
    if (!function)
        function = function_address("", exported_name);
    return function;
}

void* Controller::nc_object(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, uint16_t expected)
{
    void* object = nullptr;
    const uint16_t answer = ncalloc(kind, node, type, channel, &object);
    // A test that provokes a refusal passes its number as `expected` and gets whatever pointer
    // ncalloc left, null if it set none.
    if (answer != expected)
        throw std::runtime_error("ncalloc answered " + std::to_string(answer) + " for kind " +
                                 std::to_string(kind) + ", node " + std::to_string(node) + ", type " +
                                 std::to_string(type) + ", channel " + std::to_string(channel));
    return object;
}

std::string Controller::web(uint32_t action, uint32_t ident, const std::string& request_xml)
{
    auto* send = reinterpret_cast<web_action_function*>(
        nc_object(ncalloc_hvc_network_kind, ncalloc_any, ncalloc_any, NCALLOC_HVC_ACTION_FN, 0));
    // The request and the text it points to must live until the answer is there. Both do, because
    // this method doesn't return while the code is `busy`, unless it throws.
    web_request request{};
    request.text = request_xml.empty() ? nullptr : request_xml.c_str();
    request.length = uint32_t(request_xml.size());
    if (const uint32_t failure = send(ident, action, &request))
        throw std::runtime_error("the web diagnostics refused action " + std::to_string(action) + " with " +
                                 std::to_string(failure));
    // Also fails when the run ends before the answer arrives, not only after the 10 s.
    if (!run_until([&] { return request.code != web_code::busy; }, web_answer_limit))
        throw std::runtime_error("no answer to action " + std::to_string(action) + " of the web diagnostics");
    return request.code == web_code::done ? std::string(request.answer, request.answer_length)
                                          : std::string(request.error_answer, request.error_answer_length);
}

// ---- steering

void Controller::hide(const char* symbol) { hide_symbol(symbol); }
void Controller::replace(const char* symbol, void* function) { replace_symbol(symbol, function); }

void Controller::fail(const char* function, Status status, int from_call, int times)
{
    Steering::fail(function, status, uint32_t(from_call), uint32_t(times));
}

void Controller::before(const char* function, int nth_call, std::function<void()> action)
{
    Steering::before(function, uint32_t(nth_call), std::move(action));
}

int Controller::calls_of(const char* function) const { return int(Steering::calls_of(function)); }
void Controller::hold(const char* task) { kernel.hold(task, true); }
void Controller::release(const char* task) { kernel.hold(task, false); }
std::vector<TaskInfo> Controller::tasks() const { return kernel.task_list(); }

uint32_t Controller::fifo_filling(const char* name) const
{
    const KernelObject* object = kernel.find_by_name(name);
    // The kind is checked before the cast: a task or another object of that name is refused like a
    // missing one.
    if (!object || object->kind != ObjectKind::fifo)
        throw std::invalid_argument(std::string("no FIFO is called ") + name);
    return static_cast<const Fifo*>(object)->filling;
}

// ---- complaints

void Controller::expect_complaint(const std::string& part) { expected_complaints_.push_back(part); }

const std::vector<std::string>& Controller::complaints() const { return platform::complaints(); }

/// Each expectation stands for any number of complaints, but for one at least.
void Controller::report_complaints()
{
    std::string text;
    std::vector<bool> met(expected_complaints_.size());
    for (const std::string& complaint : platform::complaints()) {
        bool expected = false;
        // Goes through all expectations without stopping at the first match, since one complaint
        // may meet several. With "task" and "section" expected, the complaint `task "A" still
        // exists` meets the first only, and "section" is reported as missing below.
        for (size_t i = 0; i < expected_complaints_.size(); ++i) {
            if (complaint.find(expected_complaints_[i]) == std::string::npos)
                continue;
            expected = true;
            met[i] = true;
        }
        if (!expected)
            text += "complaint of the platform: " + complaint + "\n";
    }
    for (size_t i = 0; i < met.size(); ++i)
        if (!met[i])
            text += "the platform did not complain as expected: " + expected_complaints_[i] + "\n";
    if (text.empty())
        return;
    if (report_failure)
        report_failure(text);
    else
        std::fputs(text.c_str(), stderr);
}

} // namespace bench
