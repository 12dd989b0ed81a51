/// A fixture for the lists of couplings: the real axis is the slave, the virtual axis of its channel the master. Both have a
/// speed limit of 50000 and acceleration limits of 100000.
#pragma once

#include "library_test.h"

#include <bit>
#include <cmath>

class CouplingTest : public LibraryTest
{
protected:
    /// Parameter numbers and values; `real` gives the value of a REAL.
    using Entries = std::vector<std::pair<int, int>>;
    static int real(float value) { return std::bit_cast<int>(value); }

    CouplingTest()
    {
        axis.limits.speed_pos = vax.basis_move.speed_pos = 50'000;
        axis.limits.accel_pos = axis.limits.decel_pos = axis.limits.decel_neg = 100'000;
        vax.basis_move.accel_pos = vax.basis_move.decel_pos = 100'000;
        axis.limits.jolt_time = 0.01F;
    }

    static Entries entries_of(const SentList& list)
    {
        Entries entries;
        for (const SentEntry& entry : list.entries)
            entries.emplace_back(entry.par_id, entry.as<int>());
        return entries;
    }
    Entries last_list() const { return entries_of(manager.lists.back()); }

    /// Calls a block for a few cycles.
    template <class Block>
    void call(void (*function)(Block*), Block& block, int cycles = 60)
    {
        call_until(
            function, block, [] { return false; }, cycles);
    }
};
