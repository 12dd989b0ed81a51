/// Speed and acceleration of all movements of an axis, in proportion to what was commanded.
#pragma once

struct DRX40AXIS_typ;

namespace motion_library
{

/// Gives the factors (1.0 = 100 %, 0 to 2) to the manager, which writes them to the drive.
void SetOverride(DRX40AXIS_typ* axis, float velocity_factor, float acceleration_factor);

} // namespace motion_library
