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

constexpr int look_period = 5; ///< seconds of host time
constexpr int looks_without_activity = 4;
constexpr uint32_t calls_per_postponement = 64;

bool watching = false;
uint32_t postponing_calls = 0;
uint32_t seen_activity = 0;
int idle_looks = 0;

void write_text(const char* text)
{
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text, std::strlen(text));
}

void look(int)
{
    const uint32_t activity = kernel.activity() + Steering::activity();
    if (activity != seen_activity) {
        seen_activity = activity;
        idle_looks = 0;
    } else if (++idle_looks == looks_without_activity) {
        write_text("platform: no platform call for 20 s from task \"");
        write_text(current_task_name());
        write_text("\"\n");
        std::abort();
    }
}

void set_timer(int seconds)
{
    const itimerval period{{seconds, 0}, {seconds, 0}};
    setitimer(ITIMER_REAL, &period, nullptr);
}

} // namespace

void start_watchdog()
{
    const char* setting = std::getenv("PLATFORM_WATCHDOG");
    if (setting && std::strcmp(setting, "off") == 0)
        return;
    struct sigaction action
    {};
    action.sa_handler = look;
    action.sa_flags = SA_RESTART;
    sigaction(SIGALRM, &action, nullptr);
    idle_looks = 0;
    watching = true;
    set_timer(look_period);
}

void stop_watchdog()
{
    watching = false;
    set_timer(0);
}

void postpone_watchdog()
{
    if (watching && ++postponing_calls % calls_per_postponement == 0)
        set_timer(look_period);
}

} // namespace platform
