/// Where the periods of an axis lay when a block last looked. The functions for it stand in `state/library_records.h`.
#pragma once

#include <cstdint>

/// A period that a block counts from. A homing, another period or another unit puts the periods of the axis elsewhere, so the
/// start of one is only worth something together with the mark.
struct KeptPeriod
{
    int32_t base;  ///< drive units
    uint16_t mark; ///< the axis's `positionResetCount`
    bool taken;
};
