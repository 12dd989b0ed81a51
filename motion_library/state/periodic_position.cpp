/*
 * Splits a drive position into the start of its period and the place inside, and keeps that split
 * while the drive moves. Period and units have to be set first, because the split and the
 * user-unit position depend on them. The cyclic step corrects by a single period, whereas finding
 * the drive anew divides and so bridges longer distances.
 */
#include "state/periodic_position.h"

#include <atomic>

namespace motion_library
{

void set_period_and_units(ModuloRecord& record, uint32_t period, uint32_t units)
{
    record.period = period;
    record.units = units;
    record.reciprocal64 = 1.0 / units;
    record.reciprocal = static_cast<float>(record.reciprocal64);
    record.halfReciprocal = 0.5F * record.reciprocal;
}

PeriodicPosition split_position(int64_t drive_position, uint32_t period)
{
    if (period == 0)
        return {.base = 0, .inside = static_cast<int32_t>(drive_position)};
    // The remainder takes the sign of the position: with period 360, -30 leaves -30, which becomes
    // 330 with base -360.
    int64_t inside = drive_position % period;
    if (inside < 0)
        inside += period;
    return {.base = static_cast<int32_t>(drive_position - inside), .inside = static_cast<int32_t>(inside)};
}

void ModuloInit(ModuloRecord& record, int32_t drive_position)
{
    record.setBase = 0;
    record.setInside = 0;
    record.actual = drive_position;
    const PeriodicPosition start = split_position(drive_position, record.period);
    record.base = start.base;
    record.inside = start.inside;
}

void ModuloFind(ModuloRecord& record, int32_t drive_position)
{
    record.actual = drive_position;
    // The old base still counts here, so the periods keep their phase: period 360, base 100 and
    // drive position 900 give base 820, inside 80.
    const PeriodicPosition now = position_of(record);
    record.base = now.base;
    record.inside = now.inside;
}

void Modulo(ModuloRecord& record, int32_t drive_position)
{
    int32_t inside = drive_position;
    record.actual = drive_position;
    if (record.period != 0) {
        // Signed, because compared with an unsigned period a negative `inside` would pass as a
        // huge number and take the wrong branch.
        const auto period = static_cast<int32_t>(record.period);
        inside = drive_position - record.base;
        if (inside >= period) {
            inside -= period;
            record.base += period;
        } else if (inside < 0) {
            inside += period;
            record.base -= period;
        }
    }
    record.inside = inside;
    record.position = static_cast<float>(inside) / static_cast<float>(record.units);
}

void ModuloSetOffset(ModuloRecord& record, int32_t actual, int32_t inside)
{
    // The begin hook may follow the drive between the two: it then comes to the same `inside`.
    record.base = actual - inside;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    record.inside = inside;
    // Computed from the arguments again, since the hook may have moved `record.base` by a period
    // meanwhile.
    record.setBase = actual - inside;
    record.setInside = inside;
}

PeriodicPosition position_of(const ModuloRecord& record)
{
    // Single words: each is right by itself, and the sum is the drive's position in any case.
    const int32_t base = record.base;
    // `inside` is not read, as it may lag behind: with period 360, base 720 and `actual` already
    // 1085, the split of 365 still gives 1080 and 5.
    const int32_t actual = record.actual;
    if (record.period == 0)
        return {.base = 0, .inside = actual};
    PeriodicPosition now = split_position(static_cast<int32_t>(actual - base), record.period);
    now.base += base;
    return now;
}

} // namespace motion_library
