/// Parameters that the set-up functions of a drive take and give back. Each function has its own part of the axis
/// structure; clients of the CNC software may keep that part in a structure of their own.
#pragma once

#include "axis_structure.h"
#include "core/state/parameter_list.h"

#include <cstdint>

struct nc_object;
struct nc_transfer;

namespace nc_manager
{

/// Added to the argument of a set-up command.
inline constexpr uint16_t setup_in_alternative_structure = 0x2000;

DRX40AXIS_typ& setup_structure(const nc_object& object, bool alternative);

/// Returns the description of a transfer, from the axis structure or from that of a CNC client.
nc_data_block& data_block_of(const nc_transfer& transfer);

// Inputs, without the command that starts the function.
void init_setup_bewegung_parameter(parameter_list& list, const DRX40AXIS_typ& axis);
void init_setup_regler_parameter(parameter_list& list, const DRX40AXIS_typ& axis);
void init_setup_motor_asynchron_parameter(parameter_list& list, const DRX40AXIS_typ& axis);
void init_setup_motor_synchron_parameter(parameter_list& list, const DRX40AXIS_typ& axis);
void init_setup_motor_phasing_parameters(parameter_list& list, const DRX40AXIS_typ& axis);
void init_setup_isq_ripple_parameter(parameter_list& list, const DRX40AXIS_typ& axis);

// Results; what an autotuning has changed depends on its mode.
void init_setup_bewegung_read_parameter(parameter_list& list, DRX40AXIS_typ& axis, uint16_t running_mode);
void init_setup_regler_read_parameter(parameter_list& list, DRX40AXIS_typ& axis, uint16_t running_mode);
void init_setup_motor_phasing_read_parameter(parameter_list& list, DRX40AXIS_typ& axis,
                                             uint16_t running_mode);
void init_read_controller_position(parameter_list& list, DRX40AXIS_typ& axis);
void init_read_controller_ff(parameter_list& list, DRX40AXIS_typ& axis);
void init_read_controller_speed(parameter_list& list, DRX40AXIS_typ& axis);
void init_read_controller_model(parameter_list& list, DRX40AXIS_typ& axis);
void init_read_controller_isq_filter(parameter_list& list, DRX40AXIS_typ& axis, uint16_t number);

} // namespace nc_manager
