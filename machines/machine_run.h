/// Lets an example machine work and shows what it does: in real time until Ctrl-C, or, when the program was given a number,
/// for so many seconds of machine time as fast as the host can.
#pragma once

#include "bench/controller.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <unistd.h>

class MachineRun
{
public:
    MachineRun(int argc, char** argv) : seconds_(argc > 1 ? std::atoi(argv[1]) : 0)
    {
        for (const int signal : {SIGINT, SIGTERM})
            std::signal(signal, [](int) { stop_requested_ = 1; });
    }

    bool is_in_real_time() const { return seconds_ <= 0; }

    /// `print_status` prints one line without its end. On a terminal that line is written over; elsewhere there is a new one
    /// every second.
    void show(bench::Controller& plc, const std::function<void()>& print_status) const
    {
        using namespace std::chrono_literals;
        const bool terminal = isatty(STDOUT_FILENO) != 0;
        bench::Usec next{};
        const auto go_on = [&] {
            if (const bench::Usec now = plc.clock().now(); now >= next) {
                next = now + (terminal ? 100ms : 1s);
                std::printf("%s%7.1f s   ", terminal ? "\r" : "", double(now.count()) / 1e6);
                print_status();
                std::fputs(terminal ? "\033[K" : "\n", stdout);
                std::fflush(stdout);
            }
            return stop_requested_ == 0;
        };
        if (is_in_real_time())
            plc.run_paced(1, go_on);
        else
            plc.run_until([&] { return !go_on(); }, std::chrono::seconds(seconds_));
        std::puts("\nThe machine stops.");
    }

private:
    static inline volatile std::sig_atomic_t stop_requested_ = 0;
    int seconds_;
};
