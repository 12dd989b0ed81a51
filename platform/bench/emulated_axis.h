/// Makes axes for a controller: the data modules that the engineering tool would deliver, and the axis
/// structure that a user program would declare.
///
///     Controller plc;
///     auto& axis = emulated_axis(plc, "gAxis1");
///     auto& other = emulated_axis(plc, "gAxis2", {.parameters = [](auto& start) { start.limits.speed_pos = 500; }});
///     auto& shaft = emulated_axis(plc, "gShaft", {.attributes = R"(PLCopen_ModPos="3600,10")"});
///
/// `PLCopen_ModPos` has two whole numbers: the period in drive units (0 = none, at most 8,388,607) and the drive units for
/// each user unit. The shaft above turns in 3600 drive units, which its program sees as 0 to 360.
///
/// The axes have software ends at -8,000,000 and 8,000,000 drive units. An endless axis without a period meets them, so give
/// it a period, or move `sw_end_pos` and `sw_end_neg` in `parameters`. They reach 100,000 drive units/s and 1,000,000 drive
/// units/s²; `limits` in `parameters` changes that.
///
/// They have no switches, so a homing that searches for one never ends: home with `home_mode::direct`.
/// `tests/support/servo_motor.h` shows an axis with I/O variables and the motor behind them.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "axis_structure.h"
#include "bench/controller.h"

namespace bench
{

struct AxisOptions
{
    uint16_t node = 0;      ///< of an emulated drive; 0 = one for each axis
    uint16_t channel = 1;   ///< of the drive: 1 to 3 on POWERLINK, an emulated drive has only one
    uint16_t type = ncAXIS; ///< or ncV_AXIS
    /// "OFF", "STANDARD" or "COMPLETE". An axis with I/O variables may be "OFF".
    std::string simulation = "STANDARD";
    std::string attributes = {}; ///< further ones for the axis in the deployment
    /// Changes the start parameters of a linear axis that can move at once.
    std::function<void(DRX40AXIS_typ&)> parameters = {};
};

/// Adds an emulated axis, before the start of the controller, and returns its structure. A configuration module of
/// one's own comes after the last axis.
DRX40AXIS_typ& emulated_axis(Controller& controller, const std::string& name,
                             const AxisOptions& options = {});

/// Returns an axis of a drive on a simulated POWERLINK bus; without simulation unless the options have one.
DRX40AXIS_typ& powerlink_axis(Controller& controller, const std::string& name, PlkBus& bus, uint16_t node,
                              AxisOptions options = {.simulation = "OFF"});

/// Sets the start parameters that an axis gets by itself.
void set_linear_axis_parameters(DRX40AXIS_typ& axis);

} // namespace bench
