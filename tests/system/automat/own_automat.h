/// A machine whose slave runs an automat of the user's own.
#pragma once

#include "cams.h"
#include "coupled_axes.h"

#include "automat_control.h"

/// State 1 is a gear of 2, which signal 2 changes for state 2, a gear of 1.
inline CamAutData_typ two_gears(DRX40AXIS_typ* master)
{
    using namespace automat_event;
    // The start lies at 100 and a pass of state 1 takes 1000 of the master, so a master at 1100
    // has brought the slave to 2000, and one at 2100 to 4000 unless the signal came.
    CamAutData_typ data = {
        .Common = {.Master = master, .StartPosition = 100, .StartInterval = 1000, .MaxMasterSpeed = 5000}};
    data.State[0].Event[0] = {.Type = start_position, .NextState = 1};
    data.State[1] = {.CamDataIndex = cam_index::line, .MasterFactor = 1000, .SlaveFactor = 2000};
    data.State[1].Event[0] = {.Type = signal_2, .Attribute = event_attribute::at_state_end, .NextState = 2};
    data.State[1].Event[1] = {.Type = state_end, .Attribute = event_attribute::at_state_end, .NextState = 1};
    data.State[2] = {.CamDataIndex = cam_index::line, .MasterFactor = 1000, .SlaveFactor = 1000};
    data.State[2].Event[0] = {.Type = state_end, .Attribute = event_attribute::at_state_end, .NextState = 2};
    return data;
}

class OwnAutomat : public CoupledAxes
{
protected:
    using CoupledAxes::CoupledAxes;

    template <class Block>
    uint16_t execute(Block block)
    {
        return execute_to_result(plc, block);
    }

    uint16_t write_data()
    {
        // The block gets the address of the member, so a test changes the record first and then
        // calls this.
        return execute(MC_KQ_InitAutData_typ{.Slave = slave,
                                             .StateSelect = automat_select::all,
                                             .EventSelect = automat_select::all,
                                             .AutData = &data});
    }

    void enable_command()
    {
        use(command);
        raise(command.Enable);
        ASSERT_TRUE(until([&] { return command.Valid; })) << command.ErrorID;
    }

    void start_by_command()
    {
        // A failed assertion in there leaves that function alone, and the start is pulsed all the
        // same.
        enable_command();
        pulse(command.Start);
        ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
    }

    // The base class is constructed before this member, so master can already be used here.
    CamAutData_typ data = two_gears(master);
    MC_KQ_AutCommand_typ command = {.Slave = slave};
};
