#pragma once
// The whole state of one emulated drive, and how its units hang together.
//
// Each folder owns one or more members below, declared in its own header together with its functions. All are
// plain records that are valid when zeroed; init_..._first() functions set what does not start at zero. Every
// function gets the axis it works on. In each cycle an axis runs the steps of binding/cycle_schedule.
//
// Parameters: a folder lists its variables and write functions in a table of parameter_binding
// (parameters/parameter_table.h). Work that is needed only now and then is a node of the cyclic function list
// (parameters/cyclic_function_list.h).

#include <cstddef>
#include <cstdint>

#include "brake/holding_brake.h"
#include "cam/cam_data_store.h"
#include "channels/cyclic_data_lists.h"
#include "channels/frame_exchange.h"
#include "channels/master_positions.h"
#include "controller/controller.h"
#include "drive_status.h"
#include "encoder/encoder.h"
#include "homing/homing.h"
#include "inputs/digital_inputs.h"
#include "io/interfaces.h"
#include "io/output_stage.h"
#include "parameters/block_transfer.h"
#include "parameters/cyclic_function_list.h"
#include "parameters/error_fifo.h"
#include "parameters/function_blocks.h"
#include "parameters/parameter_sequences.h"
#include "position_loop/position_loop.h"
#include "position_loop/simulation.h"
#include "set_values/set_value_generator.h"
#include "set_values/virtual_axis.h"
#include "state/emulation.h"
#include "state/service_variables.h"
#include "trace/status_trace.h"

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
    encod_rec encoder[2];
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

} // namespace drive_emulation
