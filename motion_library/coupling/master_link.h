/// The master of a coupling as the slave's drive sees it. It is an axis, or with a `MasterParID` any parameter of that
/// axis's drive; its values are in drive units then, and it has no period.
#pragma once

#include "frame/followers.h"
#include "state/library_records.h"

#include <cstdint>

namespace motion_library
{

/// Checks the inputs `Master` and `MasterParID` of a valid slave. Returns 0 and the axis in `chosen`, or an error.
/// With a parameter and no axis the slave is its own master.
uint16_t choose_master(DRX40AXIS_typ* master, uint16_t master_par_id, DRX40AXIS_typ* slave,
                       DRX40AXIS_typ*& chosen);

/// The units of a master that is a parameter.
inline constexpr ModuloRecord drive_units = {
    .units = 1, .reciprocal = 1, .reciprocal64 = 1, .halfReciprocal = 0.5F};

/// A speed below this, in drive units per second, is standstill; the automat gets no lower master speed.
inline constexpr float standstill_speed = 0.5F;

inline bool stands(const DRX40AXIS_typ& axis)
{
    return axis.status.speed > -standstill_speed && axis.status.speed < standstill_speed;
}

/// Returns the speed that an axis has, or that its command leads it to. A virtual axis may be above its limit.
float commanded_speed(const DRX40AXIS_typ&);

struct MasterLink
{
    DRX40AXIS_typ* master;
    DRX40AXIS_typ* slave;
    uint16_t parId;         ///< the input `MasterParID`
    uint8_t receiveChannel; ///< 0 to 4, as `MasterSendInit` has found it; unused on the same drive

    bool is_axis() const { return parId == 0; }
    /// Returns the parameter of the slave's drive that holds the master's position.
    uint16_t source() const;

    /// Returns the units and the period of master values.
    const ModuloRecord& units() const;
    /// Converts a position, rounded half away from zero. Returns false when it does not fit 32 bits.
    bool to_position(float user, int32_t& drive) const;
    /// Converts a distance, which is not meant to be negative: the half unit is added whatever its sign.
    bool to_distance(float user, int32_t& drive) const;
    float to_speed(float user) const;

    /// Returns the automat's maximum master speed: the converted input, else the speed that a master axis has now.
    float max_speed(float converted) const;
    /// Returns whether a master axis that is switched on moves in the negative direction.
    bool runs_backwards() const;
    /// Returns whether a master axis is about to get another position, to which a slave would jump.
    bool is_being_homed() const { return is_axis() && object_of(master).axisState == state_homing; }
    /// Returns whether a master axis follows the slave, or is the slave.
    Followers is_led_by_slave() const { return is_axis() ? is_led_by(*master, *slave) : Followers::none; }

    /// Returns the interval in which a start position comes again: the master's period, or 1.
    int32_t start_interval() const;
    /// Returns the drive's position for a start position. With a periodic master that counts from the present period
    /// and is moved on by whole steps until the master has not passed it; the step is the period unless one is given.
    int32_t start_position(int32_t in_period) const;
    int32_t start_position(int32_t in_period, uint32_t step) const;

    /// Notes the master in the slave's `CouplingState`, for the shifts and for later starts. Call it when the manager
    /// has accepted the list, so that a refused start changes nothing for a shift that runs.
    void publish(float converted_max_speed) const;
};

/// Returns the master that was published last for the slave; `receiveChannel` is not part of that.
MasterLink published_master(DRX40AXIS_typ* slave);

} // namespace motion_library
