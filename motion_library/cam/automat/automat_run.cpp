#include "cam/automat/automat_run.h"

#include "coupling/master_link.h"
#include "single_axis/moves/limits.h"

namespace motion_library::automat
{

namespace
{

/// A master with a period may have passed the start position since it was written.
void add_start_position(AutomatList& automat, DRX40AXIS_typ& slave)
{
    const CouplingState& coupling = object_of(&slave).coupling;
    const MasterLink master = published_master(&slave);
    if (coupling.autMasterAxis != nullptr && master.units().period != 0)
        automat.set(aut::start_position, master.start_position(coupling.autStartPosInPeriod));
}

/// Has a state's values take effect at once.
void put_in_force(AutomatList& automat, const CamAutStateShadow& state, uint8_t index)
{
    if (state.masterFactor < 1) // nobody knows what the drive has there
        return;
    automat.state(index).set_in_force(aut::master_factor, state.masterFactor);
    automat.set_in_force(aut::slave_factor, state.slaveFactor);
    if (state.initialRepetitions != 0)
        automat.set_in_force(aut::initial_repetitions, state.initialRepetitions);
    if (state.compMode != compensation_mode::none)
        automat.set_in_force(aut::master_distance, state.compMasterDistance)
            .set_in_force(aut::slave_distance, state.compSlaveDistance);
}

/// Has the values take effect that an earlier lock still holds back. The drive would do so at the next change of state, but
/// a change under another lock that comes before that would hold them back again.
void release_held_values(AutomatList& automat, const CamAutParShadow& drive)
{
    if (!drive.wasLocked || automat.is_locked())
        return;
    automat.lock(automat_lock::until_next_state).lock(automat_lock::none);
    automat.set_in_force(aut::max_master_speed, drive.maxMasterSpeed);
    for (uint8_t index = 1; index < automat_states; ++index)
        if (drive.state[index].camDataIndex != cam_index::none)
            put_in_force(automat, drive.state[index], index);
}

} // namespace

void add_lock(AutomatList& automat, const DRX40AXIS_typ& slave, uint8_t mode)
{
    const McObj& object = object_of(&slave);
    if (mode != automat_lock::none && !automat_has_axis(object))
        release_held_values(automat, object.automat);
    automat.lock(mode);
}

void add_start(AutomatList& automat, DRX40AXIS_typ& slave, uint16_t command, float deceleration)
{
    const McObj& object = object_of(&slave);
    if (object.axisState == state_torque_control)
        leave_torque_control(automat.list(), slave, deceleration);
    if (command == ncSTART) {
        add_start_position(automat, slave);
        automat.release_left_lock();
        release_held_values(automat, object.automat);
    }
    automat.command(command);
}

} // namespace motion_library::automat
