/// The commands of axes and virtual axes. An NC action stores a state and an argument in the object and queues it on its
/// drive channel; from then on the command is called once a cycle until it returns `finished`.
#pragma once

#include "core/commands/command_step.h"

#include <cstdint>

namespace nc_manager
{

/// Which command an object runs (`nc_object::command_state`, `hprio_state`).
namespace command_state
{
inline constexpr uint16_t limits = 1; ///< 1 to 7 send one group of parameters
inline constexpr uint16_t controller = 2;
inline constexpr uint16_t encoder = 3;
inline constexpr uint16_t digital_inputs = 4;
inline constexpr uint16_t basis_move = 5;
inline constexpr uint16_t stop_config = 6;
inline constexpr uint16_t homing = 7;
inline constexpr uint16_t simulation_model = 8;
inline constexpr uint16_t simulation = 100;
inline constexpr uint16_t controller_command = 101;
inline constexpr uint16_t force_inputs = 102;
inline constexpr uint16_t write_override = 103;
inline constexpr uint16_t trigger_stop = 105;
inline constexpr uint16_t error_reaction = 106;
inline constexpr uint16_t read_error = 200;
inline constexpr uint16_t start_homing = 300;
inline constexpr uint16_t start_move = 301;
inline constexpr uint16_t service = 400;
inline constexpr uint16_t service_text = 401;
inline constexpr uint16_t global_init = 402;
inline constexpr uint16_t read_homing_results = 403;
inline constexpr uint16_t report_error = 404;
inline constexpr uint16_t start_sequence = 405;
inline constexpr uint16_t write_list = 406;
inline constexpr uint16_t global_save = 407;
inline constexpr uint16_t read_list = 408;
inline constexpr uint16_t controller_init_on = 411;
inline constexpr uint16_t setup = 412;
inline constexpr uint16_t setup_save = 413;
inline constexpr uint16_t setup_state = 414;
inline constexpr uint16_t network_coupling = 415;
inline constexpr uint16_t broadcast_point = 416;
inline constexpr uint16_t end_autotuning = 417;

// Urgent commands, with a lock and a queue of their own.
inline constexpr uint16_t stop = 500;
inline constexpr uint16_t halt = 501;
inline constexpr uint16_t live_sign = 502;
inline constexpr uint16_t setup_stop = 503;
} // namespace command_state

/// How a start writes its parameters first (`nc_object::command_substep` when a movement is accepted).
inline constexpr uint8_t start_at_once = 0;
inline constexpr uint8_t parameters_first = 1;

/// Parameters come from the axis structure or, before that, from a data module.
inline constexpr uint8_t from_axis_structure = 1;
inline constexpr uint8_t from_module = 255;

/// What a list does after a transfer has failed.
enum class on_error : uint8_t
{
    carry_on,
    stop
};

/// Does one call of the object's normal or urgent command.
progress command_execute(drive_node& node, nc_object& object);
progress hprio_command_execute(drive_node& node, nc_object& object);

// Single parameters.
progress cmd_write(drive_node& node, nc_object& object);
progress cmd_read(drive_node& node, nc_object& object);
progress cmd_read_homing_status(drive_node& node, nc_object& object);
progress cmd_par_sequ_init(drive_node& node, nc_object& object);
progress cmd_action_error(drive_node& node, nc_object& object);

// Movements.
progress cmd_move(drive_node& node, nc_object& object);
progress cmd_contr_init_sw_on(drive_node& node, nc_object& object);
progress hprio_cmd_move_stop(drive_node& node, nc_object& object);
/// The axis shows the stop, or the halt, that is about to be queued.
void begin_stop(drive_node& node, nc_object& object, uint16_t state, axis_movement shown);
/// Called when the start of a movement has failed. A drive that has not answered it may carry it out yet, and nobody would
/// look after that: a stop takes the place of the request, and the axis shows an error stop.
void stop_if_unanswered(drive_node& node, nc_object& object);
/// Ends a stop, sent or not: the library may describe its next one.
void release_stop(nc_object& object);
progress hprio_cmd_set_t_nw_ctrl(drive_node& node, nc_object& object);

// Groups of parameters of the axis structure.
progress cmd_init(drive_node& node, nc_object& object, on_error mode);
progress cmd_simulation_init(drive_node& node, nc_object& object);
progress cmd_global_init(drive_node& node, nc_object& object);
progress cmd_global_save(drive_node& node, nc_object& object);

// Parameter lists of the user program and of the motion library.
progress cmd_par_list_init(drive_node& node, nc_object& object);
progress cmd_par_list_read(drive_node& node, nc_object& object);

/// Reads or writes one parameter of any length.
progress cmd_service(drive_node& node, nc_object& object);

// Set-up functions of the drive.
progress cmd_ax_setup(drive_node& node, nc_object& object);
progress cmd_ax_setup_save(drive_node& node, nc_object& object);
progress cmd_read_pident_state(drive_node& node, nc_object& object);
/// The set-up function of the object's command has not begun and will not: it shows an error.
void abandon_setup(nc_object& object);

/// The command that saves set-up results ends with an error; a function that runs meanwhile goes on.
void abandon_setup_save(nc_object& object);
/// What the axis structure shows of a function (`setup_kind`): its own mode and no result yet, or another mode.
void begin_setup_result(DRX40AXIS_typ& axis, uint16_t kind);
void show_running_mode(DRX40AXIS_typ& axis, uint16_t kind, uint16_t mode);

// Coupling of drives over the network.
progress cmd_drx_par_nw_coupl(drive_node& node, nc_object& object);
progress cmd_drx_par_brc_dp(drive_node& node, nc_object& object);

/// The drive's override may differ from that of the axis: it is written again.
void forget_sent_override(nc_axis_record& record);

} // namespace nc_manager
