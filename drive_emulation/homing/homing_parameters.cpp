/*
 * Binds the homing parameters to the fields of axis.homing and guards those that a running search
 * reads. The guarded writers first refuse while homing is active, then check the value, and store
 * it only when both tests pass. Limits that depend on the axis are checked later, when homing
 * starts.
 */
#include "error_numbers.h"
#include "homing/homing.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// True means that the write was refused and answered, so callers must return without storing.
bool check_homing_inactive(const pxc_axis& axis)
{
    return (axis.general_status & general_status::HOMING_ACTIVE) != 0 && refuse(error::homing_is_active);
}

/// Speeds, acceleration and distance of the search.
void refp_wr_homing(pxc_axis& axis, const parid_frame* frame)
{
    if (check_homing_inactive(axis) || check_finite(frame->r4()))
        return;
    // Zero passes here; a speed or acceleration of zero is refused only when a homing command
    // needs it.
    if (frame->r4() < 0)
        write_error_resp_ui4(error::homing_parameter_out_of_range, frame->par_id);
    else
        store(axis, frame);
}

// The upper bound is the lag error at which the axis stops normally. A search for a block replaces
// that limit for a while, but writes are refused during that time.
void refp_wr_homing_ds_block(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_homing_inactive(axis) && !check_range_fl(frame->r4(), 0, axis.loop.lag_error_stop))
        store(axis, frame);
}

void refp_wr_homing_ds_stop(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_homing_inactive(axis) && !check_min_fl(frame->r4(), 0))
        store(axis, frame);
}

} // namespace

std::span<const parameter_binding> homing_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::start_homing, no_variable, refp_wr_cmd_homing},
        {parid::homing_reference_position, AXIS(homing.reference_position), nullptr},
        {parid::homing_mode, AXIS(homing.mode), nullptr},
        {parid::homing_mode_control_bits, AXIS(homing.control), nullptr},
        {parid::reference_pulse_distance, AXIS(homing.reference_pulse_distance), nullptr},
        {parid::homing_search_speed, AXIS(homing.search_speed), refp_wr_homing},
        {parid::homing_trigger_speed, AXIS(homing.trigger_speed), refp_wr_homing},
        {parid::homing_acceleration, AXIS(homing.acceleration), refp_wr_homing},
        {parid::homing_pulse_block_distance, AXIS(homing.blocking_distance), refp_wr_homing},
        {parid::homing_block_lag_error, AXIS(homing.block_lag_error), refp_wr_homing_ds_block},
        {parid::homing_lag_stop, AXIS(homing.stop_lag_error), refp_wr_homing_ds_stop},
    };
    return rows;
}

} // namespace drive_emulation
