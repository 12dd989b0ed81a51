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

/// Has values take effect at once that belong together. If somebody else may have written one of them, those in the drive count.
template <class Record, class... Value>
void put_in_force(AutomatList& automat, const Record& drive, AutomatParameter<Record, Value>... parameter)
{
    if ((is_known(drive.*parameter.shadow) && ...))
        (automat.set_in_force(parameter, drive.*parameter.shadow), ...);
}

void put_state_in_force(AutomatList& automat, const CamAutStateShadow& state)
{
    put_in_force(automat, state, aut::master_factor, aut::slave_factor);
    if (state.initialRepetitions != 0)
        put_in_force(automat, state, aut::initial_repetitions);
    if (state.compMode != compensation_mode::none)
        put_in_force(automat, state, aut::master_distance, aut::slave_distance);
}

/// Has the values take effect that an earlier lock still holds back. The drive would do so at the next change of state, but
/// a change under another lock that comes before that would hold them back again.
void release_held_values(AutomatList& automat, const CamAutParShadow& drive)
{
    if (!drive.wasLocked || automat.is_locked())
        return;
    automat.lock(automat_lock::until_next_state).lock(automat_lock::none);
    put_in_force(automat, drive, aut::max_master_speed);
    for (uint8_t index = 1; index < automat_states; ++index)
        if (drive.state[index].camDataIndex != cam_index::none)
            put_state_in_force(automat.state(index), drive.state[index]);
}

/// Returns whether the values of a lock still have to wait when the automat stands: those that wait for an action do so behind a
/// restart, too.
bool outlasts_halt(uint8_t lock, const McObj& slave)
{
    return lock == automat_lock::until_action && slave.automat.wasStarted;
}

} // namespace

void put_start_state_in_force(AutomatList& automat, const CamAutParShadow& drive)
{
    const uint8_t index = drive.startState;
    if (index == 0 || index >= automat_states || drive.state[index].camDataIndex == cam_index::none)
        return;
    put_in_force(automat, drive, aut::max_master_speed);
    put_state_in_force(automat.state(index), drive.state[index]);
}

void add_lock(AutomatList& automat, const DRX40AXIS_typ& slave, uint8_t mode, bool starts)
{
    const McObj& object = object_of(&slave);
    const auto release = [&] {
        if (!automat_has_axis(object))
            release_held_values(automat, object.automat);
    };
    if (mode != automat_lock::none)
        release();
    automat.lock(mode);
    // A start does so by itself, and a restart must not wait for it.
    const uint8_t before = object.automat.lock;
    if (mode == automat_lock::none && before != automat_lock::none && !starts &&
        !outlasts_halt(before, object))
        release();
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
