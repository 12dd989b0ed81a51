/// Which slaves follow the position of an axis. A master that gets another position throws them there at once, so blocks that
/// home an axis ask here first. Blocks that couple one ask whether its master follows it.
#pragma once

#include "state/library_records.h"

namespace motion_library
{

/// Returns whether a gear, a cam or an automat of the user program gives an axis its state.
constexpr bool is_coupled(uint16_t axis_state)
{
    return axis_state >= state_gear_coupling && axis_state <= state_cam_automat;
}
constexpr bool is_coupled(const McObj& slave) { return is_coupled(slave.axisState); }

/// Returns whether a state of an automat follows the master that all states share. Each may have one of its own.
bool uses_common_master(const CamAutParShadow&);

enum class Followers : uint8_t
{
    none,
    starting, ///< a slave may begin to follow the axis at any moment
    present
};

/// Looks at the slaves of all drives. Those that follow a `MasterParID` are left out: nobody knows what it depends on.
Followers followers_of(const DRX40AXIS_typ& master);

/// Returns whether an axis follows another one, by itself or through further axes, or is that axis. If it became the master of the
/// other one, both would outrun each other, faster and faster.
Followers is_led_by(const DRX40AXIS_typ& axis, const DRX40AXIS_typ& other);

} // namespace motion_library
