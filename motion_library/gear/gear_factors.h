/// The two whole numbers by which the cam automat runs a gear.
#pragma once

#include "coupling/automat_list.h"

#include <cstdint>

namespace motion_library
{

/// Scales a ratio so that a master at `master_speed` (drive units/s) needs two network cycles at least for one pass of the
/// automat's state; the ratio stays exact. Returns 0, or an error when a factor leaves 32 bits.
uint16_t CalculateGearFactors(const DRX40AXIS_typ* slave, float master_speed, int32_t denominator,
                              int32_t numerator, int32_t& master_factor, int32_t& slave_factor);

/// A new ratio waits in the drive until the automat switches to it. If it never does, the shadows hold factors that are not
/// in force. So a block notes when it sends a ratio to a running gear, and when the slave is in gear afterwards ...
inline void note_ratio_sent(const DRX40AXIS_typ* slave) { object_of(slave).coupling.ratioInDoubt = 1; }
inline void note_ratio_in_force(const DRX40AXIS_typ* slave) { object_of(slave).coupling.ratioInDoubt = 0; }

/// ... and enters the factors and the master's maximum speed in the way that this returns.
inline Entering entering_of_ratio(const DRX40AXIS_typ* slave)
{
    return object_of(slave).coupling.ratioInDoubt != 0 ? Entering::everything : Entering::changes;
}

/// Enters the factors of the chosen state in that way.
AutomatList& add_ratio(AutomatList&, const DRX40AXIS_typ* slave, int32_t master_factor, int32_t slave_factor);

} // namespace motion_library
