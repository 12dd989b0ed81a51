/// The manager's locks. Four critical sections guard its shared data; one-byte locks in the records keep one command,
/// start-up or request at a time. Order: "Drx40GlVarCritS", inside it "Drx40CmdSema" or "Drx40NetTrCritS".
#pragma once

#include <cstdint>

namespace nc_manager
{

/// Holds a critical section of the manager while it lives. Before the section exists (handle 0) the manager runs on one
/// task only, and the guard holds nothing.
class CriticalSectionGuard
{
public:
    explicit CriticalSectionGuard(uint32_t section);
    ~CriticalSectionGuard();
    CriticalSectionGuard(const CriticalSectionGuard&) = delete;
    CriticalSectionGuard& operator=(const CriticalSectionGuard&) = delete;

private:
    uint32_t section_;
};

/// Takes a one-byte lock, and returns whether it was free. Whoever gets it frees it by storing 0.
bool sem_alloc(uint8_t& lock, uint32_t section);

} // namespace nc_manager
