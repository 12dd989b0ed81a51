#include "fiber.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <sys/mman.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#include <sanitizer/common_interface_defs.h>
#endif

namespace platform
{
namespace
{

#ifdef __SANITIZE_ADDRESS__
constexpr size_t stack_size = 1024 * 1024; // checked frames are several times larger
#else
constexpr size_t stack_size = 256 * 1024;
#endif
constexpr size_t guard_size = 4096;
/// With a guard page on each side. The upper one also keeps the stack's end off the end of the address space, which the
/// address checks do not know.
constexpr size_t mapping_size = stack_size + 2 * guard_size;

Fiber* left_fiber = nullptr;    ///< the one that the last switch left
Fiber* running_fiber = nullptr; ///< and the one that it went to
uint32_t last_library = 0;

void* runtime_exception_globals() { return abi::__cxa_get_globals(); }

} // namespace

std::array<Fiber::Library, Fiber::libraries> Fiber::libraries_;

void add_exception_state(ExceptionGlobals globals)
{
    for (Fiber::Library& library : Fiber::libraries_) {
        if (library.number == 0) {
            library = {++last_library, globals, globals()};
            return;
        }
    }
    std::fputs("platform: too many modules with a C++ library of their own\n", stderr);
    std::abort();
}

void remove_exception_state(ExceptionGlobals globals)
{
    for (Fiber::Library& library : Fiber::libraries_)
        if (library.globals == globals)
            library = {};
}

Fiber::Fiber()
{
    if (last_library == 0)
        add_exception_state(runtime_exception_globals);
    running_fiber = this;
}

Fiber::Fiber(void (*entry)())
{
    mapping_ =
        mmap(nullptr, mapping_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    if (mapping_ == MAP_FAILED) {
        std::perror("platform: no memory for the stack of a task");
        std::abort();
    }
    mprotect(mapping_, guard_size, PROT_NONE);
    stack_ = static_cast<char*>(mapping_) + guard_size;
    stack_size_ = stack_size;
    mprotect(static_cast<char*>(mapping_) + mapping_size - guard_size, guard_size, PROT_NONE);
    getcontext(&context_);
    context_.uc_stack.ss_sp = stack_;
    context_.uc_stack.ss_size = stack_size_;
    context_.uc_link = nullptr;
    makecontext(&context_, entry, 0);
}

Fiber::~Fiber()
{
    if (!mapping_)
        return;
#ifdef __SANITIZE_ADDRESS__
    // A task that was deleted leaves its marks, and whatever comes to lie here next would seem out of bounds.
    __asan_unpoison_memory_region(stack_, stack_size_);
#endif
    munmap(mapping_, mapping_size);
}

void Fiber::switch_to(Fiber& next, [[maybe_unused]] bool for_good)
{
    save_exceptions();
    left_fiber = this;
    running_fiber = &next;
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_start_switch_fiber(for_good ? nullptr : &sanitizer_stack_, next.stack_, next.stack_size_);
#endif
    swapcontext(&context_, &next.context_);
    arrived();
}

void Fiber::arrived()
{
#ifdef __SANITIZE_ADDRESS__
    // The bounds of the host thread's own stack are only known from here.
    const void* stack = nullptr;
    size_t size = 0;
    __sanitizer_finish_switch_fiber(running_fiber->sanitizer_stack_, &stack, &size);
    if (!left_fiber->mapping_) {
        left_fiber->stack_ = const_cast<void*>(stack);
        left_fiber->stack_size_ = size;
    }
#endif
    running_fiber->restore_exceptions();
}

void Fiber::save_exceptions()
{
    for (size_t i = 0; i < libraries; ++i) {
        exceptions_[i].library = libraries_[i].number;
        if (libraries_[i].number)
            std::memcpy(exceptions_[i].bytes.data(), libraries_[i].state, state_size);
    }
}

void Fiber::restore_exceptions()
{
    for (size_t i = 0; i < libraries; ++i) {
        if (!libraries_[i].number)
            continue;
        if (exceptions_[i].library != libraries_[i].number)
            exceptions_[i] = {libraries_[i].number, {}};
        std::memcpy(libraries_[i].state, exceptions_[i].bytes.data(), state_size);
    }
}

} // namespace platform
