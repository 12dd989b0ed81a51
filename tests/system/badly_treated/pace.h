/// How fast the badly treated machine is. A machine with another cycle or higher speeds makes about the same way in each cycle,
/// so waits that a block needs are counted in cycles.
#pragma once

#include "bench/controller.h"
#include "dice.h"

namespace badly_treated
{

struct Pace
{
    bench::Usec cycle; ///< of the NC task class
    float top_speed;   ///< units/s, the most that the operator asks for

    /// The one acceleration that the operator asks for, in units/s². It reaches the top speed in 50 cycles.
    float ramp() const { return top_speed / (50 * seconds()); }
    float seconds() const { return std::chrono::duration<float>(cycle).count(); }
    /// Returns the way at top speed, in units.
    float way_in(float cycles) const { return top_speed * seconds() * cycles; }
    /// Returns a speed that the operator may ask for.
    float any_speed(Dice& dice) const { return dice.between(8, 100) / 100 * top_speed; }
    int cycles_in(bench::Usec time) const { return static_cast<int>(time / cycle); }
    /// A left block keeps the others waiting for so many cycles.
    int patience() const { return cycles_in(std::chrono::seconds(6)); }
};

} // namespace badly_treated
