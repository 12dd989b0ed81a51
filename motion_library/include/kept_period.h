/// Where the periods of an axis lay when a block last looked. The functions for it stand in `state/library_records.h`.
#pragma once

#include <cstdint>

/// Tells whether the periods of an axis still lie where they did, and whether it still has the units that it had. A homing, a
/// position that is set, another period and another unit change that.
struct PeriodMark
{
    uint16_t position; ///< the axis's `positionResetCount`
    uint8_t units;     ///< the axis's `unitsResetCount`
    bool taken;
};

/// A period that a block counts from. Its start is only worth something together with the mark.
struct KeptPeriod
{
    int32_t base; ///< drive units
    PeriodMark mark;
};
