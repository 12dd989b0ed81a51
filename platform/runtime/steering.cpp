/*
 * Keeps the orders that tests give for platform functions and carries them out when an ordered
 * call arrives. Orders are stored by function name, so they can be given before the function was
 * ever called. Each call point counts its calls and remembers the next one that has an order; it
 * joins a linked list on its first arrival here, through which later orders, counts and resets
 * reach it.
 */
#include "steering.h"

#include "platform_call.h"

#include <algorithm>
#include <dlfcn.h>
#include <map>
#include <stdexcept>
#include <vector>

namespace platform
{
namespace
{

/// One order of a test; calls are numbers since the controller exists.
struct Order
{
    // Both ends belong to the range, and the first call of a controller has number 1.
    uint32_t first_call;
    uint32_t last_call;
    Status status;
    std::function<void()> action; ///< without one the call fails
};

constexpr uint32_t no_call = UINT32_MAX;

std::map<std::string, std::vector<Order>> orders;
CallPoint* first_point = nullptr; ///< all functions that were ever called

// Returns the lowest call number above `calls` that an order covers. For an order on calls 3 to 5
// this is 3 after 1 call, 4 after 3 calls, and `no_call` after 5.
uint32_t next_ordered_call(const std::string& function, uint32_t calls)
{
    uint32_t next = no_call;
    if (const auto found = orders.find(function); found != orders.end())
        for (const Order& order : found->second)
            if (order.last_call > calls)
                next = std::min(next, std::max(order.first_call, calls + 1));
    return next;
}

void check_name(const std::string& function)
{
    // Without this check a misspelt name would give an order that never takes effect.
    if (!dlsym(RTLD_DEFAULT, function.c_str()))
        throw std::invalid_argument("no platform function is called \"" + function + "\"");
}

} // namespace

/// Access to the call points for this file.
struct CallPoints
{
    static CallPoint* find(const std::string& function)
    {
        for (CallPoint* point = first_point; point; point = point->next_)
            if (point->name_ == function)
                return point;
        return nullptr;
    }
    static uint32_t calls(const std::string& function)
    {
        const CallPoint* point = find(function);
        return point ? point->calls_ : 0;
    }
    static void order(const std::string& function, uint32_t from_call, uint32_t times, Status status,
                      std::function<void()> action)
    {
        check_name(function);
        // Turns the test's relative count into absolute numbers: after 4 calls, `from_call` 2 and
        // `times` 3 cover calls 6 to 8. A 0 counts as 1 in both.
        const uint32_t first = calls(function) + std::max(from_call, 1u);
        orders[function].push_back({first, first + std::max(times, 1u) - 1, status, std::move(action)});
        // A listed point has remembered its next ordered call and must learn of the new order. One
        // not yet listed looks it up on its first arrival.
        if (CallPoint* point = find(function))
            point->next_steered_ = next_ordered_call(function, point->calls_);
    }
};

bool CallPoint::arrive_steered(Status& status)
{
    // The flag survives `reset`, as does the list; linking a point twice would close the list into
    // a ring.
    if (!known_) {
        known_ = true;
        next_ = first_point;
        first_point = this;
    }
    const uint32_t call = calls_;
    // Set before the actions run, since an action may call this same function or give it a new
    // order.
    next_steered_ = next_ordered_call(name_, call);

    const auto found = orders.find(name_);
    if (found == orders.end())
        return false;
    std::vector<std::function<void()>> actions; // they may give new orders
    bool fails = false;
    for (const Order& order : found->second) {
        if (call < order.first_call || call > order.last_call)
            continue;
        if (order.action) {
            actions.push_back(order.action);
        } else {
            // When several failing orders cover the call, the one given last decides the status.
            // Actions run in any case, before the failure is reported.
            fails = true;
            status = order.status;
        }
    }
    for (const auto& action : actions)
        action();
    return fails;
}

void Steering::fail(const std::string& function, Status status, uint32_t from_call, uint32_t times)
{
    CallPoints::order(function, from_call, times, status, nullptr);
}

void Steering::before(const std::string& function, uint32_t nth_call, std::function<void()> action)
{
    CallPoints::order(function, nth_call, 1, 0, std::move(action));
}

uint32_t Steering::calls_of(const std::string& function)
{
    check_name(function);
    return CallPoints::calls(function);
}

void Steering::reset()
{
    orders.clear();
    for (CallPoint* point = first_point; point; point = point->next_) {
        point->calls_ = 0;
        point->next_steered_ = no_call;
    }
}

uint32_t Steering::activity()
{
    // Only a change of the sum matters, so it may wrap around.
    uint32_t calls = 0;
    for (const CallPoint* point = first_point; point; point = point->next_)
        calls += point->calls_;
    return calls;
}

} // namespace platform
