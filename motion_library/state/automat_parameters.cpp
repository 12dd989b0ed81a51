#include "state/automat_parameters.h"

#include "axis_structure.h"

#include <cstddef>
#include <cstring>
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

void reload_common_shadow(CamAutParShadow& shadow, const CamAutParShadow& defaults)
{
    std::memcpy(&shadow, &defaults, offsetof(CamAutParShadow, state));
}

void reload_state_shadow(CamAutStateShadow& state, const CamAutStateShadow& defaults,
                         const DRX40AXIS_typ& axis)
{
    const bool real = axis.head.object_type == ncAXIS;
    state = defaults;
    state.compMaxSlaveVelocity = real ? axis.limits.speed_pos : axis.basis_move.speed_pos;
    state.compMaxAccel1 = real ? axis.limits.accel_pos : axis.basis_move.accel_pos;
    state.compMaxAccel2 = state.compMaxAccel1;
}

void reload_automat_shadow(CamAutParShadow& shadow, const CamAutParShadow& defaults,
                           const DRX40AXIS_typ& axis)
{
    reload_common_shadow(shadow, defaults);
    for (int index = 0; index < automat_states; ++index)
        reload_state_shadow(shadow.state[index], defaults.state[index], axis);
}

} // namespace motion_library
