#include "cam/transition/automatic_factor.h"

#include "cam/cam_lengths.h"
#include "cam/cam_pass.h"
#include "coupling/master_link.h"
#include "frame/cyclic_data/values.h"

#include <algorithm>
#include <cmath>

namespace motion_library::transition
{

namespace
{

using Block = MC_KQ_CamTransition_typ;

/// In drive units, without the sign.
struct MasterSpeed
{
    float now;
    float expected;
};

/// A master that stands may become as fast as the greatest speed. A movement to a target may never reach the speed of its command.
MasterSpeed speed_of_master(const Block& block)
{
    float now = 0;
    float expected = 0;
    if (measures_speed(block)) {
        now = cyclic_value<float>(block.SlaveLatch, block.SpeedParID, block.SpeedOffset).value_or(0);
    } else {
        const McObj& master = object_of(block.MasterLatch);
        now = axis_of(master).status.speed;
        if (master.axisState == state_continuous_motion)
            expected = commanded_speed(*block.MasterLatch);
    }
    now = std::abs(now);
    if (expected < standstill_speed)
        expected = now < standstill_speed ? block.DriveMasterSpeed : now;
    return {now < standstill_speed ? expected : now, expected};
}

} // namespace

bool take_pass_time(Block& block)
{
    constexpr float least_cycles = 5;
    block.PassTime = block.AutoFactorTime;
    return block.PassTime >= least_cycles * object_of(block.SlaveLatch).mcNode->cycleTime &&
           std::isfinite(block.PassTime);
}

int32_t automatic_factor(const Block& block)
{
    const float exact = block.PassSpeed * block.PassTime / static_cast<float>(block.MasterPeriod);
    if (!(exact > 1))
        return 1;
    const int32_t largest = std::max(longest_master_length / block.MasterPeriod, 1);
    int32_t factor = largest;
    to_master_factor(exact, factor);
    return std::min(factor, largest);
}

void expect_speed(Block& block)
{
    block.PassSpeed = std::max(block.PassSpeed, speed_of_master(block).expected);
}

/// A greater speed counts at once, and a lesser one when it has stayed the same for an interval: a pass may last longer
/// than asked, but the slave is never hurried. The speed of a command that the master does not get to counts no longer, either.
void follow_speed(Block& block)
{
    const MasterSpeed speed = speed_of_master(block);
    const bool on_its_way = speed.expected > 1.1F * speed.now;
    const float same = on_its_way ? 0.001F : 0.1F;
    const float sum = speed.now + speed.expected;
    const uint32_t transitions =
        cyclic_value<uint32_t>(block.SlaveLatch, transition_count(*block.SlaveLatch), block.TransitionsOffset)
            .value_or(0);
    if (!(std::abs(sum - block.SteadySpeed) <= same * block.SteadySpeed)) {
        block.SteadySpeed = sum;
        block.SteadySince = transitions;
    }
    if (transitions - block.SteadySince >= 2) // there is an interval between them
        block.PassSpeed = on_its_way ? speed.now : speed.expected;
    else
        block.PassSpeed = std::max(block.PassSpeed, speed.expected);
}

} // namespace motion_library::transition
