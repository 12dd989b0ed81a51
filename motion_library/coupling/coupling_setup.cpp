#include "coupling/coupling_setup.h"

#include "frame/axis_rest.h"

#include <cmath>

namespace motion_library::coupling
{

namespace
{

/// A state that is reset takes the limits of its axis. A virtual one has none but the speed and the acceleration of its last movement,
/// so these are the axis's own for that moment.
template <class Reset>
void reset_with_limits_of_axis(ParameterList& list, const DRX40AXIS_typ& slave, Reset reset)
{
    McObj& object = object_of(&slave);
    MovementShadows& shadow = object.shadow;
    const float speed = shadow.shadowSpeedPos, acceleration = shadow.shadowAccelPos;
    const axis_basis_move& limits = slave.basis_move;
    if (is_real(slave) || (speed == limits.speed_pos && acceleration == limits.accel_pos))
        return reset();
    const auto set = [&](float new_speed, float new_acceleration) {
        list.set_always(par_id(object, Slot::speed_pos), new_speed, shadow.shadowSpeedPos);
        list.set_always(par_id(object, Slot::accel_pos), new_acceleration, shadow.shadowAccelPos);
    };
    set(limits.speed_pos, limits.accel_pos);
    reset();
    if (std::isfinite(speed) && std::isfinite(acceleration))
        set(speed, acceleration); // an event move may still wait for its event
}

} // namespace

void begin_program(AutomatList& automat, const CouplingKind& kind, const DRX40AXIS_typ& slave)
{
    const McObj& object = object_of(&slave);
    // An event move that waits for its event leaves the slave in an earlier coupling, whose automat must not end under way.
    if (event_move_commands(object) && moves(slave))
        automat.list().set(par_id(object, Slot::start_current_speed), uint32_t{0});
    const bool may_go_on = kind.again == Again::nothing;
    const bool in_doubt = object.coupling.programInDoubt;
    const bool again = object.autParFbId == kind.fb_id && (may_go_on || !in_doubt);
    if (again && in_doubt)
        automat.enter_everything(); // a reset would forget where the automat has been halted
    if (!again || (kind.again == Again::stop_or_reset && !is_real(slave))) {
        reset_with_limits_of_axis(automat.list(), slave, [&] {
            automat.reset(kind.automat_states);
            for (const uint8_t state : kind.further_states)
                automat.reset_state(state);
            automat.set_function_mode(kind.function_mode);
        });
    } else if (kind.again != Again::nothing && is_real(slave)) {
        automat.command(ncSTOP);
    }
    automat.lock(automat_lock::none); // `MC_KQ_AutCommand` may have left it set
}

} // namespace motion_library::coupling
