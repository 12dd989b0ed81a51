/// A critical section of the controller. The task that holds it may lock it again.
#pragma once

#include <cstdint>

namespace KQ::Core
{

class Mutex
{
public:
    /// Creates the section; the name may be NULL. Throws a RuntimeException when there is none to be had.
    explicit Mutex(const char* name = nullptr);
    ~Mutex();
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    void lock();
    void unlock();

private:
    uint32_t id_ = 0;
};

} // namespace KQ::Core
