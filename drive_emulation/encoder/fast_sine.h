#pragma once
// A quick sine and cosine for what runs in every cycle.

namespace drive_emulation
{

/// Gives the sine and the cosine of an angle in radians, with an error of at most 6.4e-5 and at a fraction of their
/// usual cost.
void sincos_fast(float angle, float& sine, float& cosine);

} // namespace drive_emulation
