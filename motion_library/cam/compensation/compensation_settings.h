/// What the inputs of the position compensation mean: which are valid, which curves they ask for, and the parameters that
/// switch the drive's compensation on. All of it works on the inputs as the block has latched them.
#pragma once

#include "cam/profiles/linear_equations.h"
#include "frame/drive_blocks.h"

#include "position_compensation.h"

#include <cstdint>

namespace motion_library
{

using Compensation = MC_KQ_MechPosDeviationComp_typ;

/// Places in `Curves`. A mode with one table has only the first.
enum CurveDirection : uint8_t
{
    positive_curve,
    negative_curve
};

bool are_valid(const MechPosDevCompPar&);
bool is_shifted(const MechPosDevCompPar&);

/// Returns how many curves the drive needs; 0 for a constant backlash.
int curve_count(const MechPosDevCompPar&);

/// Makes the block's profile of the table of the curve in work, and gives where that begins, in drive units. Returns 0 or
/// an error.
uint16_t calculate_curve(const EquationLock&, Compensation&, float& start);

/// Books the drive blocks that feed the compensation. If that succeeds, the list switches it on.
Booking add_switching_on(ParameterList&, const Compensation&);
void add_switching_off(ParameterList&);

} // namespace motion_library
