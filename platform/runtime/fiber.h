/// Fibers: the tasks of the stand-in kernel, each with a stack of its own, on one host thread. A switch also exchanges
/// the state of C++ exceptions in flight, for the runtime's C++ library and for every module that carries its own;
/// without it two tasks that handle exceptions at the same time would mix them up.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <ucontext.h>

namespace platform
{

/// The exception state of one C++ library, as a module's description names it. Must be taken out before the module is
/// closed, else the next switch would touch memory that is gone.
using ExceptionGlobals = void* (*)();
void add_exception_state(ExceptionGlobals globals);
void remove_exception_state(ExceptionGlobals globals);

class Fiber
{
public:
    /// The fiber that the host thread already runs.
    Fiber();
    /// A new one; `entry` must never return.
    explicit Fiber(void (*entry)());
    ~Fiber();
    Fiber(const Fiber&) = delete;
    Fiber& operator=(const Fiber&) = delete;

    /// Leaves this fiber, the running one, for `next`; returns when somebody switches back. `for_good` gives up what
    /// the sanitizer keeps for this fiber.
    void switch_to(Fiber& next, bool for_good = false);
    /// First call on a new fiber.
    static void arrived();

private:
    static constexpr size_t libraries = 8;
#ifdef __ARM_EABI__
    static constexpr size_t state_size =
        3 * sizeof(void*); // caught exceptions, their number, those on the way
#else
    static constexpr size_t state_size = 2 * sizeof(void*); // caught exceptions, their number
#endif
    struct ExceptionState
    {
        uint32_t library = 0; ///< which library's state this is; numbers are never used again
        std::array<std::byte, state_size> bytes{};
    };
    struct Library
    {
        uint32_t number = 0; ///< 0 = place is free
        ExceptionGlobals globals = nullptr;
        void* state = nullptr;
    };
    friend void add_exception_state(ExceptionGlobals);
    friend void remove_exception_state(ExceptionGlobals);

    void save_exceptions();
    void restore_exceptions();

    static std::array<Library, libraries> libraries_;

    ucontext_t context_{};
    void* mapping_ = nullptr; ///< stack and guard page
    void* stack_ = nullptr;   ///< lowest address in use
    size_t stack_size_ = 0;
    void* sanitizer_stack_ = nullptr;
    std::array<ExceptionState, libraries> exceptions_;
};

} // namespace platform
