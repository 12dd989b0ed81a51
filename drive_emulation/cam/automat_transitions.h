#pragma once
// The change of a cam automat from one state to the next. The change function of the new state finds the point at
// which the running curve is left, and begins the new one there. Until it does so, the automat's record still
// describes the state that ends.

#include <cstdint>

#include "cam/automat_record.h"

namespace drive_emulation
{

/// Master length of the states in which the slave stands.
inline constexpr int32_t standstill_length = 1073741823;

/// How the running curve is left.
enum class exit_kind
{
    at_state_end,
    backwards, ///< through its start
    within,
};

struct state_change
{
    exit_kind exit;
    event_type event; ///< none when the state is only repeated
    uint8_t next_index;
    const camaut_state& next;
    const camaut_factors& factors;
    scaled_cam cam;
    long_position lead_in;
};

/// A point of the running curve, in positions of master and slave.
struct exit_point
{
    long_position master;
    long_position slave;
    double slope;
};

/// Ends the actual state and begins the one that its events lead to.
void change_state(pxc_axis& axis, camaut_rec& automat);
/// Returns what it takes to enter the state with this index, from the active parameters.
state_change prepare_change(camaut_rec& automat, uint8_t index, exit_kind exit, event_type event);
/// Shows the state as the actual one; its curve has begun.
void arrive_in_state(camaut_rec& automat, const state_change& change);
/// Takes the newest cams of the store.
void refresh_cams(const pxc_axis& axis, camaut_rec& automat);

/// Returns where the slave is on the running curve when the master has the way w. That can lie before the curve's
/// start, since an event may be noticed only after a change of state. An online curve has not made the step of this
/// cycle yet; it goes on at its speed.
curve_point point_at(const camaut_rec& automat, double w);
/// These return a point of the running state: its end, the present one, and that of the event.
exit_point end_of_state(const camaut_rec& automat);
exit_point present_point(const camaut_rec& automat);
exit_point point_of_event(const camaut_rec& automat, event_type event);

/// Lets the new state's curve begin at a point of the running one, and follows the new state's master from now on.
void leave_at(camaut_rec& automat, const state_change& change, const exit_point& point, curve_kind next);
/// Lets the slave stand at its offset, wherever the master goes.
void begin_standstill(camaut_rec& automat);

/// The change functions of the states without a compensation.
void change_state_to_cam(pxc_axis& axis, camaut_rec& automat, const state_change& change);
void change_state_to_base(pxc_axis& axis, camaut_rec& automat, const state_change& change);
void change_state_to_terminate(pxc_axis& axis, camaut_rec& automat, const state_change& change);

} // namespace drive_emulation
