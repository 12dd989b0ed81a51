/// One whole controller in a few lines, for tests and for the sample machines:
///
///     Controller plc;
///     plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
///     plc.program(2, [&] { plc.call(power); });
///     plc.start();
///     ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s));
///
/// The caller is the task "Test", the least urgent one: everything else has done its work whenever it goes on. All time
/// is virtual. Misuse that the platform notices fails the test at its end, unless `expect_complaint` announced it.
#pragma once

#include "framework/framework.h"
#include "powerlink/driver.h"
#include "runtime/clock.h"
#include "runtime/network.h"
#include "runtime/stores.h"
#include "task_classes/cycles.h"

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace bench
{

using namespace std::chrono_literals;
using Usec = std::chrono::microseconds;

using platform::Client;
using platform::EventLog;
using platform::Files;
using platform::Framework;
using platform::Logbook;
using platform::ModuleImage;
using platform::Network;
using platform::ProgramInfo;
using platform::TaskInfo;
using platform::powerlink::PlkBus;
using platform::powerlink::SimulatedDrive;
using Modules = platform::ModuleTable;

/// What the controller is like; the defaults are those of every test that does not say otherwise.
struct Settings
{
    std::string version = "A460"; ///< of the operating system
    uint16_t target_kind = 1;     ///< 3 = simulated hardware
    bool service_mode = false;
    bool network_time = true;
    std::map<int, Usec> cycles = {{1, 1ms}, {2, 2ms}, {3, 10ms}, {4, 100ms}}; ///< by task class
    std::map<int, Usec> tolerance = {};
    CalendarTime start = {2026, 3, 1, 0, 14, 25, 30, 70, 0};
    int16_t time_offset = 0;               ///< local time minus UTC, minutes
    std::vector<int> phase_one_order = {}; ///< places of the loaded modules, from 0; those left out follow
    bool host_network = false;             ///< its servers are reached from outside, for paced runs
    uint16_t port_offset = 0;              ///< added to each TCP port that is opened on the host
};

/// The virtual clock, as a test looks at it and sets it.
class Clock
{
public:
    /// Returns the time since the controller exists. Looking does not move the clock.
    Usec now() const { return Usec(platform::run_time_usec()); }
    CalendarTime calendar() const { return platform::calendar_now(); }
    /// Returns what the I/O system's clocks, data points and time stamps show.
    uint32_t io_time() const;
    /// In cycles of that task ("Cyclic #1"), each reading of the clock finds so much time passed since the one before.
    void set_reading_cost(const std::string& task, Usec cost);
};

/// A controller with its modules. A process has one at a time. The destructor stops it and reports the complaints.
class Controller
{
public:
    explicit Controller(Settings settings = {});
    ~Controller();
    Controller(const Controller&) = delete;
    Controller& operator=(const Controller&) = delete;

    // Before the start.
    void load(const std::vector<std::string>& deliverables);
    /// Installs a data module.
    void add(const ModuleImage& module);
    /// Returns a process variable, zeroed; the same one for the same name.
    template <class T>
    T& variable(const std::string& name);
    template <class T>
    T* array(const std::string& name, uint32_t dimension);
    /// Returns a POWERLINK interface; `bus(...).drive(3)` is a drive on it. Until it is called, that station doesn't exist.
    PlkBus& bus(const std::string& interface_name, Usec cycle);

    // Life.
    void start();
    void stop();
    /// Stops and starts the modules; memory, kernel objects and the system's record stay. That is no power cycle, and
    /// no drive starts behind it: a new `Controller` is one.
    void restart_modules();
    /// These let the machine run while the test sleeps.
    void run(Usec time);
    void cycles(int count, int task_class = 1);
    /// Runs until the condition holds; it is asked after every cycle of class 1. Returns false when the limit has passed.
    bool run_until(const std::function<bool()>& condition, Usec limit);
    /// Runs in real time, `factor` times as fast, while `go_on` returns true after every cycle of class 1.
    void run_paced(double factor, const std::function<bool()>& go_on);

    // User programs and function blocks.
    /// Runs `body` once in each cycle; with `early` before the programs of modules, where a test plays the I/O. Returns
    /// the program's id.
    int program(int task_class, std::function<void()> body, bool early = false);
    void end_program(int id);
    /// Runs `body` once, in the next cycle, and returns afterwards. An exception comes out here.
    void in_cycle(int task_class, const std::function<void()>& body);
    /// Calls the function that the record names, in whichever module exports it.
    template <class Block>
    void call(Block& block);
    /// Returns an exported function of a module; "" = of any. Throws when it is missing.
    template <class Function>
    Function* function(const char* module, const char* exported_name);
    std::vector<ProgramInfo> programs() const;

    // Steering the platform. Calls are counted from now on.
    void hide(const char* symbol);
    void replace(const char* symbol, void* function);
    void fail(const char* function, Status status, int from_call = 1, int times = 1);
    /// The action may run or block other tasks.
    void before(const char* function, int nth_call, std::function<void()> action);
    /// Returns the number of calls since the controller exists.
    int calls_of(const char* function) const;
    void hold(const char* task);
    void release(const char* task);
    std::vector<TaskInfo> tasks() const;
    /// Returns the bytes that wait in a FIFO. Throws when there is none of that name.
    uint32_t fifo_filling(const char* name) const;

    // Looking.
    Logbook& logbook() { return platform::stores().logbook; }
    EventLog& event_log(const std::string& name) { return platform::stores().event_logs.log(name); }
    Modules& modules() { return platform::stores().modules; }
    Files& files(const std::string& device = "USER") { return platform::stores().files.device(device); }
    /// Clients of the servers in the controller; user roles.
    Network& network() { return platform::network(); }
    /// Components, units, texts and the other services of the component framework.
    Framework& framework() { return platform::framework(); }
    Clock& clock() { return clock_; }
    /// Returns an NC object, as `ncalloc` finds it. Throws when the answer is not the expected one.
    template <class T = void>
    T* nc(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, uint16_t expected = 0);

    /// Sends a request of the web diagnostics, waits for its end and returns the XML text, that of the error if it failed.
    std::string web(uint32_t action, uint32_t ident = 0, const std::string& request_xml = "");

    /// The test expects a complaint that contains this text.
    void expect_complaint(const std::string& part);
    const std::vector<std::string>& complaints() const;

private:
    class ModuleEntryPriority;

    void sleep_to_next_cycle(int task_class);
    void report_leftovers();
    void report_complaints();
    void* function_address(const char* module, const char* exported_name);
    void* block_function(const char* exported_name);
    void* nc_object(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, uint16_t expected);

    Settings settings_;
    std::vector<std::string> deliverables_;
    /// The key is the address of the name, which each record type has once.
    std::map<const char*, void*> block_functions_;
    std::vector<std::string> expected_complaints_;
    Clock clock_;
};

/// How complaints that nobody expected reach the test framework. Without one they go to the standard error output.
inline void (*report_failure)(const std::string& text) = nullptr;

template <class T>
T& Controller::variable(const std::string& name)
{
    return *static_cast<T*>(platform::stores().variables.add(name, sizeof(T)));
}

template <class T>
T* Controller::array(const std::string& name, uint32_t dimension)
{
    return static_cast<T*>(platform::stores().variables.add(name, sizeof(T) * dimension, dimension));
}

template <class Block>
void Controller::call(Block& block)
{
    reinterpret_cast<void (*)(Block*)>(block_function(Block::exported_name))(&block);
}

template <class Function>
Function* Controller::function(const char* module, const char* exported_name)
{
    return reinterpret_cast<Function*>(function_address(module, exported_name));
}

template <class T>
T* Controller::nc(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, uint16_t expected)
{
    return static_cast<T*>(nc_object(kind, node, type, channel, expected));
}

} // namespace bench
