/*
 * Answers each of the four client entries at once with a fixed status, subject_invalid or, for
 * ktf_action_hw, action_invalid; the arguments are not looked at.
 */
#include "core/actions/action_dispatcher.h"

#include "actions.h"

namespace nc_manager
{

uint16_t ncaction_hw(nc_object*, uint16_t, uint16_t) { return action_status::subject_invalid; }

uint16_t MC_ncaction_hw(nc_object*, uint16_t, uint16_t, uint16_t) { return action_status::subject_invalid; }

uint16_t CNC_ncaction_hw(DRX40AXIS_typ*, uint16_t, uint16_t, uint16_t) { return action_status::subject_invalid; }

uint16_t ktf_action_hw(DRX40AXIS_typ*, uint16_t, void*, uint16_t) { return action_status::action_invalid; }

} // namespace nc_manager
