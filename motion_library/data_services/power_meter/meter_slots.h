/// The figures of the power meter in the cyclic data. They fill several records, and the drive sends one record a cycle, so
/// each of these records also carries the counter of the periods: figures belong together when all counters agree. The
/// slots stay when a meter ends, and serve the next one.
#pragma once

#include "power_meter.h"

#include "frame/parameter_list.h"

#include <optional>

namespace motion_library::power_meter
{

/// The figures of one period, in the order in which they are placed.
struct Figures
{
    uint32_t cycle_time; ///< µs
    int32_t mean_active, least_active, greatest_active, mean_reactive;
    float consumed, produced;
};

struct Reading
{
    uint16_t counter;
    bool is_new; ///< the figures are all of this period, and the block has not taken them yet
    Figures figures;
};

// The first three need `lockCyclData`.

/// Finds the slots of an earlier meter, or places them, and adds those that the drive has not confirmed.
/// Returns false when that is not possible.
bool provide_slots(MC_KQ_PowerMeter_typ& block, ParameterList& list);
/// Marks the slots as confirmed, once the drive has taken the entries.
void confirm_slots(MC_KQ_PowerMeter_typ& block);
/// Takes back what the block has placed and the drive has not taken.
void take_back_slots(MC_KQ_PowerMeter_typ& block);

/// Returns what the slots hold, or nothing when they are no longer there.
std::optional<Reading> read_slots(const MC_KQ_PowerMeter_typ& block);

} // namespace motion_library::power_meter
