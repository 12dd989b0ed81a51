/// The servo motor behind the I/O variables of an emulated axis, with real outputs.
#pragma once

#include "axis_structure.h"
#include "bench/controller.h"
#include "emulation_hardware.h"

#include <cstring>

/// Names the I/O variables of an axis: its own name with "Encoder", "Drive" and "Inputs" behind it.
inline void assign_io_variables(bench::Controller& plc, const std::string& axis = "gAxis1")
{
    AX_HwPv& hardware = plc.variable<AX_HwPv>(axis + "_HW");
    hardware = {.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SERVO, .DiDoIf_Typ = ncPXC_DIDO};
    std::strcpy(hardware.EncIf1_PvName, (axis + "Encoder").c_str());
    std::strcpy(hardware.DrvIf_PvName, (axis + "Drive").c_str());
    std::strcpy(hardware.DiDoIf_PvName, (axis + "Inputs").c_str());
}

/// Start parameters with which an axis controls the motor below.
inline void set_motor_parameters(DRX40AXIS_typ& axis)
{
    for (uint16_t& setting : axis.digital_inputs.setting)
        setting = input_setting::active_level;
    axis.controller.pos_gain = 50;
    axis.limits.lag_stop = 500;
}

/// A motor that turns as fast as its set value says, with the modules that connect it.
class ServoMotor
{
public:
    /// `increments`: where it stands.
    explicit ServoMotor(bench::Controller& plc, double increments = 0, const std::string& axis = "gAxis1",
                        bench::Usec cycle = std::chrono::milliseconds(1))
        : drive(plc.variable<pxc_drvif16_pv>(axis + "Drive")),
          encoder(plc.variable<pxc_encif16_pv>(axis + "Encoder")),
          inputs(plc.variable<pxc_didoif_pv>(axis + "Inputs")), clock_(plc.clock()),
          cycle_(std::chrono::duration<double>(cycle).count()), increments_(increments)
    {
        assign_io_variables(plc, axis);
        drive.drive_ok = encoder.status = inputs.drive_ready = 1;
        plc.program(
            1, [this] { turn(); }, true);
    }

    pxc_drvif16_pv& drive;
    pxc_encif16_pv& encoder;
    pxc_didoif_pv& inputs;
    bool connected = true; ///< the drive's module is alive

    static constexpr float highest_speed = 100'000; ///< drive units/s at the highest set value

    double increments() const { return increments_; }

private:
    static constexpr double increments_per_unit = 10; ///< 10000 a revolution, which is 1000 units

    void turn()
    {
        life_sign_++;
        if (connected)
            drive.life_sign = life_sign_;
        encoder.life_sign = life_sign_;
        std::memset(inputs.life_sign, life_sign_, sizeof inputs.life_sign);
        increments_ += drive.set_value / 32767.0 * highest_speed * cycle_ * increments_per_unit;
        encoder.counter = uint16_t(int64_t(increments_));
        encoder.time_stamp = uint16_t(clock_.io_time());
    }

    bench::Clock& clock_;
    const double cycle_; ///< s, of task class 1
    uint8_t life_sign_ = 0;
    double increments_;
};
