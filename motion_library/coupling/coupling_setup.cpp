#include "coupling/coupling_setup.h"

namespace motion_library::coupling
{

void begin_program(AutomatList& automat, const CouplingKind& kind, const DRX40AXIS_typ& slave)
{
    const bool again = object_of(&slave).autParFbId == kind.fb_id;
    if (!again || (kind.again == Again::stop_or_reset && !is_real(slave))) {
        automat.reset(kind.automat_states);
        for (const uint8_t state : kind.further_states)
            automat.reset_state(state);
        automat.set_function_mode(kind.function_mode);
    } else if (kind.again != Again::nothing && is_real(slave)) {
        automat.command(ncSTOP);
    }
    automat.lock(automat_lock::none); // `MC_KQ_AutCommand` may have left it set
}

} // namespace motion_library::coupling
