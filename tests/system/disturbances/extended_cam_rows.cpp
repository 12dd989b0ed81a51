// MC_KQ_CamIn and MC_KQ_CamTransition under disturbances.

#include "disturbances.h"

#include "cam_transition.h"
#include "extended_cam_in.h"

#include "parameter_ids.h"

namespace disturbances::extended_cam_rows
{

/// An update follows the start, so that its list is disturbed too.
template <class Block>
void update_when(bool started, Block& block, int call)
{
    // One instance serves many trials, so call 0 clears the request that the last trial left
    // behind. From call 1 on the input latches: once `started` has been true it stays set, even if
    // the block loses that state under a disturbance. This runs before the block is called, so
    // `started` tells how the previous call ended.
    block.UpdateParameters = call != 0 && (block.UpdateParameters || started);
    // 10 until the update and 20 from then on, so that the update brings a factor that differs
    // from the one at the start.
    block.SlaveFactor = block.UpdateParameters ? 20 : 10;
}

void disturb_cam_in(uint16_t mode, uint16_t master_par_id, MasterAxis master)
{
    // The simulated drive restarts before each trial only if the master is on the same drive; with
    // a master on another drive the trials follow each other without that restart.
    disturb<MC_KQ_CamIn_typ>(
        {.inputs = {.CamTableID = cam_table_id::line,
                    .MasterFactor = 100,
                    .CouplingMode = mode,
                    .LeadOutMasterPosition = 50,
                    .LeadInMasterDistance = 10,
                    .LeadOutMasterDistance = 10,
                    .MasterParID = master_par_id,
                    .MaxMasterSpeed = 1000,
                    .StartCoupling = true},
         .master = master,
         .fresh_drive = master == MasterAxis::virtual_of_same_drive,
         .each_call = [](MC_KQ_CamIn_typ& block,
                         int call) { update_when(block.Internal.Token != 0, block, call); },
         .change_input =
             [master_par_id](MC_KQ_CamIn_typ& block, bool changed) {
                 // `change_master_parameter` would not do here: it changes to `vax_position`,
                 // which one of the rows has from the start, so nothing would change, and it goes
                 // back to 0 instead of the row's own parameter.
                 block.MasterParID = changed ? parid::automat_actual_state : master_par_id;
             }});
}

TEST(Disturbed, MC_KQ_CamIn)
{
    disturb_cam_in(cam_coupling_mode::lead_out, 0, MasterAxis::virtual_of_same_drive);
}

TEST(Disturbed, MC_KQ_CamInDirectlyToAParameterOfAnotherDrive)
{
    disturb_cam_in(cam_coupling_mode::direct, parid::vax_position, MasterAxis::on_other_drive);
}

void disturb_transition(MasterAxis master)
{
    using Block = MC_KQ_CamTransition_typ;
    disturb<Block>({.inputs = {.MasterInterval = 200,
                               .SlaveInterval = 30,
                               .MasterFactor = 100,
                               .CamTableID = cam_table_id::line,
                               .MaxMasterSpeed = 1000,
                               .CouplingOptions = coupling_option::transitions,
                               .EnterCam = true},
                    .master = master,
                    .fresh_drive = master == MasterAxis::virtual_of_same_drive,
                    .set_up =
                        [](Machine& machine) { // in the cam, an update is followed by a signal
                            // On the emulated drive the pointer is 0 and nothing is set.
                            if (machine.drive != nullptr)
                                machine.drive->set(parid::automat_actual_state, uint8_t{2});
                        },
                    .each_call = [](Block& block, int call) { update_when(block.Active, block, call); },
                    .change_input = change_master_parameter<Block>});
}

TEST(Disturbed, MC_KQ_CamTransition) { disturb_transition(MasterAxis::virtual_of_same_drive); }
TEST(Disturbed, MC_KQ_CamTransitionWithItsMasterOnAnotherDrive)
{
    disturb_transition(MasterAxis::on_other_drive);
}

} // namespace disturbances::extended_cam_rows
