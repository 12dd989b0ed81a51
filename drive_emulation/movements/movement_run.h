#pragma once
// A movement on its way: it runs in its state function, once a cycle, until it has ended. An axis that has reached its
// target waits for the position loop and then reports it.

#include <cstdint>

#include "failed.h"
#include "state/profile.h"

namespace drive_emulation
{

void begin_movement(pxc_axis& axis, spf_rec& record, uint16_t command, axis_function state_function);
/// Ends the movement when nothing moves any more; the target may have been reached.
void end_movement(pxc_axis& axis, spf_rec& record, bool target_reached);
void state_stopped_fct(pxc_axis& axis);
/// Notes that the owner of this record no longer follows its automat.
void leave_automat(pxc_axis& axis, const spf_rec& record);

/// The set position of an axis has come to its end; the movement ends when the position loop has followed.
void wait_for_position(pxc_axis& axis);
void state_wait_inpos_fct(pxc_axis& axis);

/// Returns whether the speed and the acceleration of the movement come from the parameter set.
bool runs_on_parameters(const spf_rec& record);
/// Returns whether a movement with this command ends at a target.
bool is_positioning(uint16_t command);

/// These tell of the axis, not of its virtual axis. Those that refuse write the response error.
bool check_move_active(const pxc_axis& axis);
Failed check_wr_move_active(pxc_axis& axis);         ///< 1005 while a movement is active
Failed sgen_check_controller_cmd_on(pxc_axis& axis); ///< before the controller is switched on

} // namespace drive_emulation
