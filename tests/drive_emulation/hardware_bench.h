/// An emulated axis with real interfaces: the bench plays the I/O modules behind their variables.
///
///     HardwareBench drive(servo);
///     drive.encoder.counter += 100;
///     drive.cycle();
#pragma once

#include "emulated_drive_bench.h"
#include "emulation_hardware.h"

#include <gtest/gtest.h>

/// An axis whose modules are alive: all life signs change, the encoder's time stamps advance.
class HardwareBench : public EmulatedDriveBench
{
public:
    // The module names and everything that prepare sets must be in place before start(), which is
    // why the base is told not to start by itself. A hook that prepare puts into before_cycle is
    // replaced afterwards.
    explicit HardwareBench(AX_HwPv hardware, const std::function<void(HardwareBench&)>& prepare = {})
        : EmulatedDriveBench(Options{.hardware = "gAxis1_HW", .start = false}),
          drive16(plc.variable<pxc_drvif16_pv>("drive")), encoder(plc.variable<pxc_encif16_pv>("encoder")),
          inputs(plc.variable<pxc_didoif_pv>("inputs")), trigger(plc.variable<pxc_trigif_ts_pv>("trigger"))
    {
        std::strcpy(hardware.DrvIf_PvName, "drive");
        std::strcpy(hardware.EncIf1_PvName, "encoder");
        std::strcpy(hardware.DiDoIf_PvName, "inputs");
        std::strcpy(hardware.TrigIf1_PvName, "trigger");
        plc.variable<AX_HwPv>("gAxis1_HW") = hardware;
        drive16.drive_ok = encoder.status = inputs.drive_ready = 1;
        if (prepare)
            prepare(*this);
        EXPECT_EQ(start(), 0);
        // The hook holds this, so the bench has to stay at its address.
        before_cycle = [this] { play_modules(); };
        write(parid::input_active_level, 31);
        write(parid::input_quickstop_enable, 0);
        write(parid::system_change_boot_state, 24);
        write(parid::lag_error_stop, 1000);
    }

    pxc_drvif16_pv& drive16;
    pxc_encif16_pv& encoder;
    pxc_didoif_pv& inputs;
    pxc_trigif_ts_pv& trigger;
    // False freezes this life sign alone; those of encoder and trigger run on.
    bool drive_alive = true;
    bool inputs_alive = true;

private:
    void play_modules()
    {
        // Wraps from 255 to 0, which is still a change, so the sign differs in each cycle.
        life_++;
        if (drive_alive)
            drive16.life_sign = life_;
        encoder.life_sign = trigger.life_sign = life_;
        // Keeps the low 16 bits: a system time of 70000 gives 4464.
        encoder.time_stamp = static_cast<uint16_t>(system_time);
        for (uint8_t& sign : inputs.life_sign)
            if (inputs_alive)
                sign = life_;
    }
    uint8_t life_ = 0;
};

// Members not named here are zero; the constructor adds the variable names to its own copy.
inline constexpr AX_HwPv stepper{.EncIf1_Typ = ncPXC_SIM, .DrvIf_Typ = ncPXC_SM16, .DiDoIf_Typ = ncPXC_DIDO};
inline constexpr AX_HwPv servo{.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SERVO, .DiDoIf_Typ = ncPXC_DIDO};
