// The blocks of the cam automat under disturbances.

#include "disturbances.h"

#include "automat_control.h"

namespace disturbances::automat_rows
{

/// A gear that starts at once.
const CamAutData_typ* gear_of(Machine& machine)
{
    // The blocks get a pointer, so the data must outlive this call. All callers share the one
    // structure, and each call fills it anew for the machine at hand.
    static CamAutData_typ data;
    data = {.Common = {.Master = &machine.master, .StartState = 1, .MaxMasterSpeed = 5000}};
    data.State[1] = {.CamDataIndex = cam_index::line, .MasterFactor = 100, .SlaveFactor = 100};
    // State 1 leads back to itself at its end, so the coupling goes on until something else ends
    // it.
    data.State[1].Event[0] = {.Type = automat_event::state_end, .NextState = 1};
    return &data;
}

constexpr MC_KQ_InitAutData_typ whole_automat = {.StateSelect = automat_select::all,
                                                 .EventSelect = automat_select::all,
                                                 .LockMode = automat_lock::until_next_state,
                                                 .Force = 1};

TEST(Disturbed, WritersOfTheAutomat)
{
    // Drives::simulated leaves out the emulated drive. The simulated one then also gets the
    // changed inputs, stops and takeovers, which it is spared when a row runs on both.
    disturb<MC_KQ_InitAutData_typ>({.inputs = whole_automat,
                                    .drives = Drives::simulated,
                                    .prepare = [](Machine& machine, MC_KQ_InitAutData_typ& block) {
                                        block.AutData = gear_of(machine);
                                    }});
    // A master on another drive adds the trial in which that drive is lost.
    disturb<MC_KQ_InitAutPar_typ>({.inputs = {.StartInterval = 100, .MaxMasterSpeed = 5000},
                                   .drives = Drives::simulated,
                                   .master = MasterAxis::on_other_drive});
    disturb<MC_KQ_InitAutState_typ>(
        {.inputs = {.StateIndex = 1, .CamDataIndex = cam_index::line, .MasterFactor = 1, .SlaveFactor = 2},
         .drives = Drives::simulated});
    disturb<MC_KQ_InitAutEvent_typ>(
        {.inputs = {.Type = automat_event::signal_1}, .drives = Drives::simulated});
    disturb<MC_KQ_ResetAutPar_typ>({.inputs = {.ResetSelect = 0xFF00}, .drives = Drives::simulated});
}

TEST(Disturbed, QuestionsToTheAutomat)
{
    disturb<MC_KQ_ReadAutPosition_typ>({});
    disturb<MC_KQ_CheckAutCompensation_typ>({.inputs = {.Mode = compensation_check::least_master_distance,
                                                        .MaxMasterSpeed = 1000,
                                                        .CompSlaveDistance = 100}});
}

TEST(Disturbed, MC_KQ_AutControl)
{
    using Control = MC_KQ_AutControl_typ;
    disturb<Control>({.prepare = [](Machine& machine, Control& block) { block.AutData = gear_of(machine); },
                      .each_call =
                          [](Control& block, int call) {
                              // Calls count from 0 in each trial. Call 0 takes back what the last
                              // trial has left set, so that call 1 gives a rising edge. Start
                              // waits until the data are initialized.
                              block.InitAutData = call > 0;
                              block.Start = block.DataInitialized;
                          }});
}

TEST(Disturbed, MC_KQ_AutCommand)
{
    using Command = MC_KQ_AutCommand_typ;
    disturb<Command>({.prepare =
                          [](Machine& machine, Command&) {
                              // A command needs an automat that has its data, and this runs before
                              // the block gets its trigger. The constant is copied because the
                              // axis and the data are known only at run time.
                              MC_KQ_InitAutData_typ init = whole_automat;
                              init.Slave = &machine.axis;
                              init.AutData = gear_of(machine);
                              machine.execute(init);
                          },
                      .each_call = [](Command& block, int call) { block.Start = call > 0; }});
}

} // namespace disturbances::automat_rows
