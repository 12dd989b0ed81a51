/*
 * Wraps the kernel's critical sections in a scope guard and builds one-byte try-locks on them,
 * where the section protects only the test and set of the byte.
 */
#include "core/state/locks.h"

#include "kernel.h"

namespace nc_manager
{

CriticalSectionGuard::CriticalSectionGuard(uint32_t section) : section_(section)
{
    // A failed enter clears the handle too, so the destructor leaves only a section that was
    // really entered.
    if (section_ != 0 && RtkEnterCriticalSection(section_) != 0)
        section_ = 0;
}

CriticalSectionGuard::~CriticalSectionGuard()
{
    if (section_ != 0)
        RtkLeaveCriticalSection(section_);
}

bool sem_alloc(uint8_t& lock, uint32_t section)
{
    if (RtkEnterCriticalSection(section) != 0)
        return false;
    const bool acquired = lock == 0;
    lock = 1;
    RtkLeaveCriticalSection(section);
    return acquired;
}

} // namespace nc_manager
