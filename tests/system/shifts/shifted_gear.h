/// A started machine whose slave can be geared at 3 : 2, with a block for its offset and one for its phase.
#pragma once

#include "coupled_axes.h"
#include "gears.h"
#include "shifts.h"

class ShiftedGear : public CoupledMachine
{
public:
    explicit ShiftedGear(const MachineSetup& setup = {}, int task_class = 1)
        : CoupledMachine(setup), task_class_(task_class)
    {
        start();
        use(gear);
        use(offset, task_class);
        use(phase, task_class);
    }
    ~ShiftedGear() { plc.stop(); }

    void couple()
    {
        raise(gear.Execute);
        ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    }
    template <class Block>
    void enable(Block& block)
    {
        block.Enable = true;
        ASSERT_TRUE(until([&] { return block.Valid; }, std::chrono::seconds(2))) << block.ErrorID;
    }
    template <class Block>
    void disable(Block& block)
    {
        block.Enable = false;
        ASSERT_TRUE(until([&] { return !block.Busy && !block.Error; }, std::chrono::seconds(2)));
    }
    /// Starts a shift by a pulse of one call.
    template <class Block>
    void start_shift(Block& block, float shift)
    {
        block.Shift = shift;
        for (const bool level : {false, true}) {
            block.StartShift = level;
            plc.cycles(1, task_class_);
        }
        block.StartShift = false;
    }
    template <class Block>
    void shift_by(Block& block, float shift)
    {
        start_shift(block, shift);
        ASSERT_TRUE(until([&] { return block.ShiftDone; }, std::chrono::seconds(10))) << block.ErrorID;
        plc.cycles(5);
    }
    /// Returns by how much the slave is ahead of a master that stands.
    int lead() const { return slave.position() - master.position() * 3 / 2; }

    MC_GearIn_typ gear{.Master = master, .Slave = slave, .RatioNumerator = 3, .RatioDenominator = 2};
    MC_KQ_Offset_typ offset{
        .Axis = slave, .Velocity = 1000, .Acceleration = 10'000, .Mode = shift_mode::in_time};
    MC_KQ_Phasing_typ phase{
        .Axis = slave, .Velocity = 1000, .Acceleration = 10'000, .Mode = shift_mode::in_time};

private:
    int task_class_;
};
