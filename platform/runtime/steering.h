/// How a test steers platform functions: lets a call fail, runs an action before it, counts the calls. Calls are
/// counted from the moment the test asks. A name that no platform function has is refused with std::invalid_argument.
#pragma once

#include "status_numbers.h"

#include <functional>
#include <string>

namespace platform
{

struct Steering
{
    static void fail(const std::string& function, Status status, uint32_t from_call, uint32_t times);
    static void before(const std::string& function, uint32_t nth_call, std::function<void()> action);
    /// Returns the calls since the controller exists.
    static uint32_t calls_of(const std::string& function);
    /// Forgets all orders and counts.
    static void reset();
    /// Changes with every platform call.
    static uint32_t activity();
};

} // namespace platform
