/// An emulated axis with the two blocks that every program begins with: it is switched on, and then homed at 0.
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "homing.h"
#include "power_and_status.h"

class PoweredAxis
{
public:
    PoweredAxis(bench::Controller& plc, const std::string& name, const bench::AxisOptions& options = {})
        : axis(bench::emulated_axis(plc, name, options)), plc_(plc)
    {}

    /// To be called in every cycle. Returns whether the axis takes movements.
    bool process()
    {
        plc_.call(power_);
        home_.Execute = power_.Status;
        plc_.call(home_);
        return home_.Done;
    }

    int position() const { return axis.status.position; }

    DRX40AXIS_typ& axis;

private:
    bench::Controller& plc_;
    MC_Power_typ power_{.Axis = &axis, .Enable = true};
    MC_Home_typ home_{.Axis = &axis};
};
