/// The one line with which every plain platform function begins. It lets a test make the call fail, run an action
/// before it or count it; a call that nobody steers costs one comparison.
///
///     Status RtkDeleteFifo(uint32_t id)
///     {
///         PLATFORM_CALL(RtkDeleteFifo);
///         ...
///
/// A steered failure returns the status in the function's own return type (a pointer becomes NULL). Functions that
/// report otherwise use PLATFORM_CALL_ELSE with a statement that sees the `steered_status`:
///
///     PLATFORM_CALL_ELSE(FileOpen, call->status = steered_status; return);
#pragma once

#include <cstdint>
#include <type_traits>

#include "status_numbers.h"

namespace platform
{

/// One platform function as tests see it: the number of its calls, and from which call on somebody steers it.
class CallPoint
{
public:
    constexpr explicit CallPoint(const char* name) : name_(name) {}

    /// Returns true when this call is steered to fail with `status`.
    bool arrive(Status& status) { return ++calls_ >= next_steered_ && arrive_steered(status); }

private:
    friend struct Steering;
    friend struct CallPoints;
    bool arrive_steered(Status& status);

    const char* name_;
    uint32_t calls_ = 0;
    uint32_t next_steered_ = 1; // the first call enters the point into the list of known ones
    bool known_ = false;
    CallPoint* next_ = nullptr;
};

/// A steered status in whatever type the function returns.
struct SteeredAnswer
{
    Status status;

    template <class T>
    operator T() const
    {
        if constexpr (std::is_pointer_v<T>)
            return nullptr;
        else
            return static_cast<T>(status);
    }
};

} // namespace platform

#define PLATFORM_CALL_ELSE(name, ...)                                                                        \
    static constinit platform::CallPoint platform_call_point{#name};                                         \
    if (Status steered_status = 0; platform_call_point.arrive(steered_status)) [[unlikely]] {                \
        __VA_ARGS__;                                                                                         \
    }
#define PLATFORM_CALL(name) PLATFORM_CALL_ELSE(name, return platform::SteeredAnswer{steered_status})
