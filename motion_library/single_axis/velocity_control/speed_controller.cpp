/*
 * Fills parameter lists that feed a drive's speed controller and its filter from cyclic variables,
 * and lists that restore the former settings. The functions only append entries; the caller sends
 * the list and decides when. The order of the entries matters, because the filter goes off before
 * its sources change and comes on again only with the start. All functions find the drive
 * parameters through the same table of drive blocks, so that variables and scaling block agree
 * between wiring, feeding and clearing.
 */
#include "single_axis/velocity_control/speed_controller.h"

#include "frame/cyclic_data/values.h"
#include "frame/drive_block_modes.h"
#include "single_axis/motor.h"
#include "state/library_records.h"

#include "function_block_ids.h"
#include "parameter_ids.h"
#include "velocity_control.h"

namespace motion_library
{

namespace
{

constexpr uint16_t no_parameter = 0;
constexpr uint16_t filter_off = 0;
constexpr uint16_t filter_with_parameters = 8;

// The block gets no result while its inputs are being connected, and the mode that calculates
// comes last. The second input is zero, so the weighted sum is just the actual speed times
// factor1, which add_actual_monitor sets.
constexpr Wire scaled_speed[] = {{dfx::arith::mode, wiring::no_result},
                                 {dfx::arith::parid_input1, parid::speed_actual_speed},
                                 {dfx::arith::parid_input2, wiring::zero},
                                 {dfx::arith::mode, wiring::weighted_sum}};
constexpr DriveBlockRow drive_blocks[] = {{DriveBlockKind::var}, {DriveBlockKind::arith, 1, scaled_speed}};

void add_monitor(ParameterList& list, uint16_t position, uint16_t speed)
{
    // The position goes to monitor index 0 and the speed to index 1; each index has to be set
    // before the parameter that it selects a place for.
    for (uint8_t index = 0; const uint16_t par_id : {position, speed}) {
        list.set(parid::cyclic_monitor_index, index++);
        list.set(parid::cyclic_monitor_parid, par_id);
    }
}

} // namespace

DriveBlocks speed_control_blocks(const DRX40AXIS_typ* axis)
{
    return {axis, fb_id::MC_KQ_VelocityControl, drive_blocks};
}

void clear_speed(const DRX40AXIS_typ* axis, BlockParameter variable)
{
    put_cyclic_value(axis, speed_control_blocks(axis)(variable), 0);
}

void add_actual_monitor(ParameterList& list, const DRX40AXIS_typ& axis, const DriveBlocks& blocks,
                        uint16_t encoder_par_id)
{
    // An axis that counts the other way gets a factor from -1 instead of 1 revolution, so the
    // speed shown has the sign of the axis's own units.
    blocks.set(list, dfx::arith::factor1, from_revolutions(axis, counts_inverted(axis) ? -1.0F : 1.0F));
    add_monitor(list, encoder_par_id, blocks(dfx::arith::result_value_r4));
}

void add_speed_wiring(ParameterList& list, const DRX40AXIS_typ& axis, const DriveBlocks& blocks, uint8_t mode,
                      bool again)
{
    if (!again) {
        list.set(parid::basis_movements_cyclic_speed_parid, blocks(speed_variable::set_speed));
        list.set(parid::speed_parid_additive_set_value, blocks(speed_variable::additive_speed));
        list.set(parid::speed_set_current_filter3_coefficient_a0, 0.0F);
        list.set(parid::speed_set_current_filter3_coefficient_a1, 0.0F);
    }
    // Both modes switch the filter off first, so that it does not work with one old and one new
    // source. add_speed_start switches it on again.
    list.set(parid::current_filter3_type, filter_off);
    // In this mode the variable feeds c0 and the motor's peak torque feeds c1. Otherwise c0 has no
    // source and the variable feeds c1.
    if (mode == velocity_control_mode::coefficient_c0) {
        list.set(parid::speed_set_current_filter3_parid_coefficient_c1, parid::motor_peak_torque);
        list.set(parid::speed_set_current_filter3_parid_coefficient_c0, blocks(speed_variable::coefficient));
    } else {
        list.set(parid::speed_set_current_filter3_parid_coefficient_c0, no_parameter);
        list.set(parid::speed_set_current_filter3_parid_coefficient_c1, blocks(speed_variable::coefficient));
    }
    if (!again) {
        list.set(parid::position_prediction_time, axis.controller.prediction_time);
        list.set(parid::position_controller_encoder_position_parid, parid::position_controller_set_position);
    }
}

void add_speed_start(ParameterList& list)
{
    list.set(parid::current_filter3_type, filter_with_parameters);
    list.set(parid::basis_movements_start_cyclic_speed, ncSTART);
}

void add_saved_controller(ParameterList& list, const SavedSpeedController& saved)
{
    // Again the filter goes off before it loses its sources. After the saved values the monitor
    // goes back to the set position and set speed of the position controller.
    list.set(parid::current_filter3_type, filter_off);
    list.set(parid::speed_set_current_filter3_parid_coefficient_c0, no_parameter);
    list.set(parid::speed_set_current_filter3_parid_coefficient_c1, no_parameter);
    list.set(parid::speed_gain, saved.gain);
    list.set(parid::speed_integral_time, saved.integralTime);
    list.set(parid::position_prediction_time, saved.predictionTime);
    list.set(parid::position_controller_encoder_position_parid, saved.encoderParId);
    add_monitor(list, parid::position_controller_set_position, parid::position_controller_set_speed);
}

} // namespace motion_library
