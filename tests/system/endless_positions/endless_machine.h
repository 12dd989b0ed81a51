/// An axis whose position outlives a power cycle, from switching on to switching off. Its encoder begins anew after eight
/// revolutions of 1000 units.
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"
#include "servo_motor.h"

#include "actions.h"
#include "nc_object.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

#include <string>

namespace endless_positions
{

using namespace std::chrono_literals;

/// Of the load, in units.
struct Axis
{
    // With 0 the axis gets no period attribute at all.
    uint32_t period = 0;
    uint32_t units = 1000; ///< for `revolutions` of the motor
    // Together with `units` this is the gear: 1000 units for 3 revolutions make 24.576 increments
    // per unit.
    uint32_t revolutions = 1;
    bool inverted = false; ///< the encoder counts backwards
};

// The blocks are called cyclically from the start, and the methods only set inputs and wait for
// outputs. Those started by Execute go through execute(), which leaves Execute off, so they can be
// started again at once.
class EndlessMachine
{
public:
    /// `position` is the permanent variable, and the motor stands at `increments`.
    EndlessMachine(const Axis& kind, EndlessPosition_typ& position, double increments)
        : motor(plc, increments),
          axis(bench::emulated_axis(
              plc, "gAxis1",
              {.simulation = "OFF", .attributes = attributes(kind), .parameters = [&](DRX40AXIS_typ& start) {
                   // Comes first, so that the direction and gear of `kind` replace what it sets.
                   set_motor_parameters(start);
                   start.encoder.count_direction = kind.inverted ? 255 : 0;
                   start.encoder.units_per_load_revs = kind.units;
                   start.encoder.encoder_revs_per_load_rev = kind.revolutions;
               }}))
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        record.Axis = period.Axis = home.Axis = power.Axis = move.Axis = stop.Axis = actual.Axis = &axis;
        record.DataAddress = &position;
        plc.program(2, [this] {
            plc.call(record);
            plc.call(period);
            plc.call(home);
            plc.call(power);
            plc.call(move);
            plc.call(stop);
            plc.call(actual);
        });
        plc.start();
        plc.run_until([&] { return axis.plcopen_state == plcopen_state::disabled; }, 10s);
        // The axis has to be disabled by now, and the record is registered only after the
        // encoder's revolution is known.
        write_parameter(parid::encoder1_increments_per_rev, increments_per_revolution);
        register_record();
    }
    // Stops the program before the blocks it calls are destroyed; `plc`, declared first, goes
    // last.
    ~EndlessMachine() { plc.stop(); }

    void register_record() { EXPECT_EQ(execute(record), 0); }
    uint16_t home_axis(uint8_t mode, float position = 0)
    {
        home.HomingMode = mode;
        home.Position = position;
        return execute(home);
    }
    void set_period(uint32_t length)
    {
        period.Period = length;
        EXPECT_EQ(execute(period), 0);
    }
    // Waits for the status in either direction, so on an axis that is already in the wanted state
    // it changes nothing.
    void switch_on(bool on = true)
    {
        power.Enable = on;
        EXPECT_TRUE(plc.run_until([&] { return power.Status == on; }, 10s)) << power.ErrorID;
    }
    // The direction matters with a period: from 3000 to 2000 of 3600, positive covers 2600 units.
    // The 300 ms at the end let the motor settle.
    void go_to(float position, uint8_t direction = move_direction::positive)
    {
        switch_on();
        move.Position = position;
        move.Direction = direction;
        EXPECT_EQ(execute(move), 0);
        plc.run(300ms);
    }

    // Eight revolutions make 65,536 increments, the range of a 16-bit counter.
    static constexpr uint32_t increments_per_revolution = 8192;

    bench::Controller plc;
    ServoMotor motor;
    DRX40AXIS_typ& axis;
    MC_KQ_InitEndlessPosition_typ record{};
    MC_KQ_InitModPos_typ period{};
    MC_Home_typ home{};
    MC_Power_typ power{};
    MC_MoveAbsolute_typ move{.Velocity = 20'000, .Acceleration = 100'000, .Deceleration = 100'000};
    MC_Stop_typ stop{.Deceleration = 100'000};
    MC_ReadActualPosition_typ actual{.Enable = true};

protected:
    /// Returns the block's error, or 0.
    template <class Block>
    uint16_t execute(Block& block)
    {
        block.Execute = true;
        // Busy is still off until the block has been called with Execute set; without this run the
        // wait below could end before the block has started.
        plc.run(4ms);
        EXPECT_TRUE(plc.run_until([&] { return !block.Busy; }, 60s)) << int(block.State);
        // Read before Execute falls, since a PLCopen block may clear its outputs after that.
        const uint16_t error = block.ErrorID;
        block.Execute = false;
        // Lets the block see Execute off, or the next call would bring no rising edge.
        plc.run(20ms);
        return error;
    }

private:
    // A period of 3600 gives PLCopen_ModPos="3600,1".
    static std::string attributes(const Axis& kind)
    {
        return kind.period != 0 ? "PLCopen_ModPos=\"" + std::to_string(kind.period) + ",1\"" : "";
    }
    // `value` is local and the service works on its address, so the answer has to arrive before
    // the return.
    void write_parameter(uint16_t par_id, uint32_t value)
    {
        axis.service.data_address = &value;
        axis.service.par_id = par_id;
        nc_object* object = axis.head.nc_object;
        EXPECT_EQ(object->action_table->ncaction_hw(object, ncSERVICE, ncWRITE), 0);
        EXPECT_TRUE(plc.run_until([&] { return axis.service.answer == par_id; }, 1s));
    }
};

} // namespace endless_positions
