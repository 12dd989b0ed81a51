// Requests that wait for their turn while their drive restarts, and whose blocks are not called meanwhile.

#include "automat_control.h"
#include "coupled_axes.h"
#include "parid_access.h"

#include "parameter_ids.h"

// The second read is left uncalled through the restart and called again after 0 to 39 cycles, so
// its return falls before, during or after the resets.
TEST(WaitingRequest, IsAnsweredWheneverItsBlockIsCalledAgainAfterARestart)
{
    CoupledMachine machine;
    machine.start();
    DRX40AXIS_typ* const axis = machine.slave;
    nc_object* const object = axis->head.nc_object;
    for (int delay = 0; delay < 40; ++delay) {
        SCOPED_TRACE(delay);
        int32_t value = 0;
        MC_KQ_ReadParID_typ first{.Axis = axis,
                                  .ParID = parid::position_controller_actual_position,
                                  .DataAddress = &value,
                                  .DataType = any_data_type,
                                  .Execute = true};
        MC_KQ_ReadAutPosition_typ second{.Axis = axis, .Execute = true};
        // Both reads and the new initialisation are ordered in the same cycle, so the second
        // request is still waiting behind the first when the restart begins.
        machine.plc.in_cycle(1, [&] {
            machine.plc.call(first);
            machine.plc.call(second);
            object->action_table->ncaction_hw(object, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD);
        });
        ASSERT_TRUE(machine.until([&] { return axis->network.initialised == 0; }));
        ASSERT_TRUE(machine.until([&] { return axis->network.initialised != 0; }));
        machine.plc.cycles(delay);
        // Only the second block is called again; the first stays abandoned.
        const int program = machine.plc.program(1, [&] { machine.plc.call(second); });
        machine.pulse(machine.slave.reset.Execute);
        machine.pulse(machine.master.reset.Execute);
        EXPECT_TRUE(machine.until([&] { return !second.Busy; }, std::chrono::seconds(2)));
        // Busy also ends with an error, so the number has to be checked too.
        EXPECT_EQ(second.ErrorID, 0);
        // The program refers to a block that ends with this round, so it has to go first.
        machine.plc.end_program(program);
        ASSERT_TRUE(machine.until([&] { return !machine.slave.reset.Busy; }));
    }
    machine.plc.stop();
}
