#pragma once
// The whole state of one emulated drive, and how its units hang together.
//
// Each folder owns one or more members below. Their records stand in the headers beside this one, and the functions
// that work on them, members included, in the folders. All are plain records that are valid when zeroed;
// init_..._first() functions set what does not start at zero. Every function gets the axis it works on. In each cycle
// an axis runs the steps of module/cycle_schedule.
//
// Parameters: a folder lists its variables and write functions in a table of parameter_binding
// (parameters/parameter_table.h). Work that is needed only now and then is a node of the cyclic function list
// (parameters/cyclic_function_list.h).

#include <cstddef>
#include <cstdint>

#include "drive_status.h"
#include "state/cam_automat.h"
#include "state/channels.h"
#include "state/controller.h"
#include "state/emulation.h"
#include "state/encoder.h"
#include "state/homing.h"
#include "state/inputs.h"
#include "state/io.h"
#include "state/parameters.h"
#include "state/position_loop.h"
#include "state/service_variables.h"
#include "state/set_values.h"
#include "state/trace.h"

namespace drive_emulation
{

/// One emulated drive, with its axis and its virtual axis.
struct pxc_axis
{
    pxc_group* group;
    uint32_t node;

    /// Bits of the status word (drive_status) that units set and clear when something happens;
    /// update_status_cyclic_bits() adds what it can compute.
    uint32_t status_bits;
    uint32_t general_status; ///< bits of ::general_status

    set_value_generator generator;
    drive_emulation::virtual_axis virtual_axis;
    cam_data_store cams;
    encod_rec encoder[2]; ///< the first is that of the motor and of the position loop
    homing_state homing;
    digital_inputs inputs;
    status_trace trace;

    drive_emulation::position_loop loop;
    drive_emulation::controller controller;
    holding_brake brake;
    output_stage output;
    simulation_state simulation;
    pxc_axis_if interfaces;

    frame_images frames;
    cyclic_data cyclic;
    network_coupling network;

    pxc_error_fifo errors;
    pxc_error_fifo virtual_errors;
    block_transfer transfer;
    cyclic_function_list functions;
    function_block_table blocks;
    parameter_sequences sequences;
    service_variables service;
};

inline bool check_ctrl_on(const pxc_axis& axis) { return axis.controller.phase != controller_phase::off; }
/// Returns the axis that crosslink parameters read, or null.
inline pxc_axis* crosslink_axis(pxc_axis& axis)
{
    const uint32_t index = axis.network.crosslink_axis;
    return index == 0 ? nullptr : &axis.group->axes[index - 1];
}

} // namespace drive_emulation
