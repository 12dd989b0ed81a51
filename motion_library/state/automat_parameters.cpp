#include "state/automat_parameters.h"

#include "axis_structure.h"

#include <limits>

namespace motion_library
{

void set_automat_defaults(CamAutParShadow& shadow)
{
    shadow = {.startInterval = 1 << 24, .maxMasterSpeed = 1.0F};
    for (CamAutStateShadow& state : shadow.state) {
        state = {.masterFactor = 1,
                 .slaveFactor = 1,
                 .compMasterDistance = 1,
                 .compMinMasterDistance = 1,
                 .compMinSlaveDistance = std::numeric_limits<int32_t>::min(),
                 .compMaxSlaveDistance = std::numeric_limits<int32_t>::max()};
    }
}

void reload_automat_shadow(CamAutParShadow& shadow, const CamAutParShadow& defaults,
                           const DRX40AXIS_typ& axis)
{
    const bool real = axis.head.object_type == ncAXIS;
    const float speed = real ? axis.limits.speed_pos : axis.basis_move.speed_pos;
    const float acceleration = real ? axis.limits.accel_pos : axis.basis_move.accel_pos;

    shadow = defaults;
    for (CamAutStateShadow& state : shadow.state) {
        state.compMaxSlaveVelocity = speed;
        state.compMaxAccel1 = acceleration;
        state.compMaxAccel2 = acceleration;
    }
}

} // namespace motion_library
