/*
 * Lets a second task run at chosen instructions of loaded modules by writing breakpoint bytes over
 * them. The constructor keeps the first byte of each listed step and installs the signal handlers;
 * a trap then goes from `on_breakpoint` to the shared `on_step`, which puts the byte back before
 * it acts. A sweep runs the call once with all breakpoints set, to learn which steps it passes,
 * and then once more for each of these with that breakpoint alone. `on_step` and the patched code
 * belong to the whole process, so two sweeps cannot overlap.
 */
#include "steps.h"

#include "runtime/scheduler.h"

#include <gtest/gtest.h>

#include <csignal>
#include <dlfcn.h>
#include <fstream>
#include <sstream>
#include <sys/mman.h>
#include <ucontext.h>

namespace sweep
{

namespace
{

// One byte long, so it fits over the shortest instruction and does not reach into the next.
constexpr uint8_t breakpoint = 0xCC;
constexpr uintptr_t page_size = 4096;
constexpr uint32_t most_urgent = 255;

// Has to be set before a breakpoint is written: calling an empty function would throw inside the
// signal handler.
std::function<void(uint8_t* step)> on_step;

// Not inlined, because `on_breakpoint` is built for general registers alone, while the code
// reached from here may use the others.
[[gnu::noinline]] void stop_at_step(void* context)
{
    // A reference into the saved context, so the change counts when the handler returns: a trap at
    // 0x1000 saves 0x1001, and the task resumes at 0x1000.
    auto& next = static_cast<ucontext_t*>(context)->uc_mcontext.gregs[REG_EIP];
    --next; // the breakpoint has run in place of the step's first byte
    on_step(reinterpret_cast<uint8_t*>(next));
}

/// The emulator neither saves the registers for real numbers when it raises a signal, nor aligns the stack.
[[gnu::target("general-regs-only"), gnu::force_align_arg_pointer]] void on_breakpoint(int, siginfo_t*,
                                                                                      void* context)
{
    // `fxsave` needs 512 bytes aligned to 16; the realigned stack makes `alignas` hold.
    alignas(16) char registers[512];
    __asm__ volatile("fxsave %0" : "=m"(registers));
    stop_at_step(context);
    __asm__ volatile("fxrstor %0" : : "m"(registers));
}

/// Returns a place in a form that `addr2line` understands.
std::string place_of(const void* address)
{
    Dl_info module{};
    dladdr(address, &module);
    std::ostringstream text;
    text << (module.dli_fname != nullptr ? module.dli_fname : "?") << " 0x" << std::hex
         << static_cast<const char*>(address) - static_cast<const char*>(module.dli_fbase);
    return text.str();
}

/// The program ends here, so this has to say which trial it was.
void on_crash(int, siginfo_t* info, void* context)
{
    const auto next = static_cast<ucontext_t*>(context)->uc_mcontext.gregs[REG_EIP];
    ADD_FAILURE() << testing::UnitTest::GetInstance()->current_test_info()->name()
                  << " ends in a crash: address " << info->si_addr << " is used at "
                  << place_of(reinterpret_cast<const void*>(next));
    // Leaves without destructors and exit handlers, which could trip over the state that the crash
    // has left.
    std::_Exit(1);
}

void handle(int signal, void (*handler)(int, siginfo_t*, void*))
{
    struct sigaction action
    {};
    action.sa_flags = SA_SIGINFO | SA_NODEFER; // a task that waits in its handler leaves the signal to others
    action.sa_sigaction = handler;
    sigaction(signal, &action, nullptr);
}

void run_urgent_task(void* body) { (*static_cast<const std::function<void()>*>(body))(); }

/// Returns the task's id.
uint32_t start_urgent_task(const std::function<void()>& body)
{
    uint32_t id = 0;
    // The task gets the address of `body`, not a copy, so the caller keeps the function alive
    // until `wait_for_end` returns.
    platform::kernel.create_task("urgent task", most_urgent, false, run_urgent_task,
                                 const_cast<std::function<void()>*>(&body), &id);
    return id;
}

void wait_for_end(uint32_t task)
{
    while (platform::kernel.find_task(task) != nullptr)
        platform::kernel.wait(platform::WaitFor::turn, nullptr, platform::never);
}

} // namespace

Steps::Steps(std::string task, const std::vector<const void*>& modules) : task_(std::move(task))
{
    for (const void* module : modules)
        add_steps_of(module);
    handle(SIGTRAP, on_breakpoint);
    handle(SIGSEGV, on_crash);
}

void Steps::add_steps_of(const void* module)
{
    Dl_info info{};
    dladdr(module, &info);
    auto* const start = static_cast<uint8_t*>(info.dli_fbase);
    std::ifstream list(info.dli_fname + std::string(".steps"));
    uintptr_t writable_page = 0;
    for (uintptr_t offset; list >> std::hex >> offset;) {
        uint8_t* const step = start + offset;
        code_[step] = *step;
        const uintptr_t page = reinterpret_cast<uintptr_t>(step) & ~(page_size - 1);
        // Steps that follow one another on a page share one call: 0x1ff8 and 0x1ffc both give page
        // 0x1000, and 0x2004 causes the next call.
        if (std::exchange(writable_page, page) != page)
            mprotect(reinterpret_cast<void*>(page), page_size, PROT_READ | PROT_WRITE | PROT_EXEC);
    }
    // Still 0 when no offset could be read, be the list absent or empty.
    EXPECT_NE(writable_page, 0U) << "the steps of " << info.dli_fname << " are not listed";
}

/// The breakpoint is gone by then, whichever task has met it.
void Steps::at_each_step(std::function<void(uint8_t* step)> action)
{
    // If another task meets the breakpoint first, the byte is restored without `action`, and the
    // watched task then passes this step unnoticed.
    on_step = [this, action = std::move(action)](uint8_t* step) {
        *step = code_.at(step);
        if (platform::current_task_name() == task_)
            action(step);
    };
}

std::vector<uint8_t*> Steps::passed_by(const std::function<void()>& call)
{
    std::vector<uint8_t*> passed;
    // The first hit removes the breakpoint, so a step appears once, in the order of first passing,
    // however often a loop repeats it.
    at_each_step([&](uint8_t* step) { passed.push_back(step); });
    for (const auto& [step, code] : code_)
        *step = breakpoint;
    call();
    // Also clears the breakpoints that the call has not met, which would otherwise stop the later
    // trials.
    for (const auto& [step, code] : code_)
        *step = code;
    return passed;
}

void Steps::interrupt_at(uint8_t* step, const std::function<void()>& call,
                         const std::function<void()>& urgent_task)
{
    uint32_t urgent = 0;
    at_each_step([&](uint8_t*) { urgent = start_urgent_task(urgent_task); });
    *step = breakpoint;
    call();
    // Still 0 when the call took another way or another task used up the breakpoint; the urgent
    // task then runs after the call.
    if (urgent == 0) {
        *step = code_.at(step);
        urgent = start_urgent_task(urgent_task);
    }
    wait_for_end(urgent);
}

int Steps::interrupt(const std::function<void()>& prepare, const std::function<void()>& call,
                     const std::function<void()>& urgent_task, const std::function<void()>& check)
{
    prepare();
    const std::vector<uint8_t*> steps = passed_by(call);
    // This run is already the trial in which the urgent task comes after the call, so n steps lead
    // to n + 1 checks.
    wait_for_end(start_urgent_task(urgent_task));
    check();
    for (auto step = steps.begin(); step != steps.end() && !testing::Test::HasFailure(); ++step) {
        SCOPED_TRACE("interrupted at " + place_of(*step));
        prepare();
        interrupt_at(*step, call, urgent_task);
        check();
    }
    return static_cast<int>(steps.size());
}

} // namespace sweep
