/// The time of one step of the server. All clients share it, and less urgent tasks wait for its end. Nobody knows how
/// long a component takes, so whoever calls several of them asks in between whether the others are left to the next step.
#pragma once

#include "runtime/runtime_queries.h"

namespace vorta::View
{

class StepTime
{
public:
    bool isOver() const { return KQ::Core::GetUsecCounter() - start_ >= longest; }

private:
    static constexpr unsigned long longest = 5'000; ///< µs
    unsigned long start_ = KQ::Core::GetUsecCounter();
};

} // namespace vorta::View
