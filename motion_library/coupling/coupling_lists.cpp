#include "coupling/coupling_lists.h"

#include "frame/axis_rest.h"

namespace motion_library::coupling
{

void begin_program(AutomatList& automat, const CouplingKind& kind, const DRX40AXIS_typ& slave)
{
    const McObj& object = object_of(&slave);
    // An event move that waits for its event leaves the slave in an earlier coupling, whose automat must not end under way. A block
    // that does not claim the slave leaves it to the event move.
    if (has_stage(kind, Stage::claim) && event_move_commands(object) && moves(slave))
        automat.list().set(par_id(object, Slot::start_current_speed), uint32_t{0});
    const bool in_doubt = object.coupling.programInDoubt;
    if (object.autParFbId != kind.fb_id || (kind.again == Again::stop_or_reset && !is_real(slave))) {
        automat.reset(kind.automat_states, kind.function_mode, kind.further_states);
    } else if (kind.again == Again::nothing) {
        if (in_doubt)
            automat.enter_everything(); // a reset would forget where the automat has been halted
    } else {
        if (is_real(slave))
            automat.command(ncSTOP);
        if (in_doubt)
            automat.reset_but_additions(kind.automat_states, kind.function_mode, kind.further_states);
    }
    automat.lock(automat_lock::none); // `MC_KQ_AutCommand` may have left it set
}

} // namespace motion_library::coupling
