/*
 * Aborts the process when the activity counters stand still over four looks in a row.
 * start_watchdog arms a repeating SIGPROF timer, and its handler compares the counters with the
 * sum it saw last. A look_period of 0 marks the watchdog as stopped, so that postpone_watchdog
 * does not arm the timer again.
 */
#include "watchdog.h"

#include "scheduler.h"
#include "steering.h"

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <sys/time.h>
#include <unistd.h>

namespace platform
{
namespace
{

using namespace std::chrono_literals;
using std::chrono::microseconds;

constexpr int looks_without_activity = 4;
constexpr uint32_t calls_per_postponement = 64;

microseconds look_period{}; ///< of processor time; 0 = nobody looks
uint32_t postponing_calls = 0;
uint32_t seen_activity = 0;
int idle_looks = 0;

void write_text(const char* text)
{
    // Runs inside the signal handler, where write is allowed but buffered stdio is not.
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text, std::strlen(text));
}

void look(int)
{
    const uint32_t activity = kernel.activity() + Steering::activity();
    if (activity != seen_activity) {
        seen_activity = activity;
        idle_looks = 0;
    } else if (++idle_looks == looks_without_activity) {
        write_text("platform: task \"");
        write_text(current_task_name());
        write_text("\" runs on and on without a platform call\n");
        std::abort();
    }
}

/// The timer runs only while the process does, so a busy host makes no task late.
void set_timer(microseconds period)
{
    const timeval time{time_t(period / 1s), suseconds_t((period % 1s).count())};
    // The second value makes the timer repeat; a period of zero disarms it.
    const itimerval timer{time, time};
    setitimer(ITIMER_PROF, &timer, nullptr);
}

} // namespace

void start_watchdog(std::chrono::milliseconds longest_run)
{
    struct sigaction action
    {};
    action.sa_handler = look;
    action.sa_flags = SA_RESTART;
    sigaction(SIGPROF, &action, nullptr);
    idle_looks = 0;
    look_period = microseconds(longest_run) / looks_without_activity;
    set_timer(look_period);
}

void stop_watchdog()
{
    look_period = {};
    set_timer(look_period);
}

void postpone_watchdog()
{
    // Setting the timer starts its period afresh; doing so only at every 64th call saves system
    // calls.
    if (look_period.count() != 0 && ++postponing_calls % calls_per_postponement == 0)
        set_timer(look_period);
}

} // namespace platform
