/// The machine of `coupled_axes.h`, for tests that set the trigger inputs of its real axis or other values of its drive.
#pragma once

#include "coupled_axes.h"
#include "parid_access.h"

class TriggeredMachine : public CoupledMachine
{
public:
    explicit TriggeredMachine(const AxisSetup& setup = {}, MasterOn master = MasterOn::same_drive)
        : CoupledMachine({.master = master, .slave_axis = setup})
    {
        start();
    }
    ~TriggeredMachine() { plc.stop(); }

    /// Forces trigger input 1 or 2, and returns when the drive has seen it.
    void set_trigger(int number, bool level)
    {
        axis.axis->digital_inputs.force[2 + number] = level;
        act(ncDIG_IN, ncFORCE);
    }

    void pulse_trigger(int number = 1)
    {
        set_trigger(number, true);
        set_trigger(number, false);
    }

    template <class Value>
    void write(uint16_t par_id, Value value)
    {
        MC_KQ_WriteParID_typ block{
            .Axis = axis, .ParID = par_id, .DataAddress = &value, .DataType = any_data_type};
        block.Execute = true;
        const int program = use(block);
        EXPECT_TRUE(until([&] { return block.Done || block.Error; }) && block.Done)
            << "error " << block.ErrorID;
        plc.end_program(program);
    }

    MachineAxis& axis = slave;

private:
    void act(uint16_t subject, uint16_t action)
    {
        nc_object* const object = axis.axis->head.nc_object;
        uint16_t status = action_status::busy;
        for (int tries = 0; tries < 100 && status == action_status::busy; ++tries)
            plc.in_cycle(1, [&] { status = object->action_table->ncaction_hw(object, subject, action); });
        EXPECT_EQ(status, action_status::accepted);
        plc.cycles(15);
    }
};

namespace drive_variable
{
/// Two variables of the drive's first VAR block, which is the user's. Writing `whole` to ParID 777 creates it.
inline constexpr uint16_t whole = 4096;
inline constexpr uint16_t real = 4128;
} // namespace drive_variable
