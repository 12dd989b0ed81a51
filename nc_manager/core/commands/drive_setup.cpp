// Set-up functions of the drive: it moves or excites the motor, measures, and computes parameters. The manager sends the
// inputs and the start as one list, polls the drive until it has ended, and reads the results back.

#include "core/commands/axis_parameters.h"
#include "core/commands/idle_job_step.h"
#include "core/commands/setup_parameters.h"
#include "core/state/error_entry.h"
#include "core/state/network_trace.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "publish.h"

#include <cstring>

namespace nc_manager
{
namespace
{

/// What all set-up functions but the table have at the start of their own part of the axis structure.
struct setup_result
{
    // The mode that is running, or 0 while nothing runs. These three fields are laid over the
    // start of the function's part through `field_at`, so their order and widths must match every
    // part that the table names.
    uint16_t running_mode;
    // `begin_setup_result` clears both flags, and `end_identification` sets one of them.
    uint8_t done;
    uint8_t error;
};

/// The parts of the axis structure that belong to a set-up function.
struct setup_function
{
    uint16_t kind;
    // 0 can serve as "none" because no set-up part lies at the very start of the axis structure.
    uint16_t result;  ///< offset of its `setup_result`; 0 = the function has none
    uint16_t mode;    ///< offset of its mode; 0 = the function has none
    uint16_t quality; ///< offset of the quality reached; 0 = parameters are read back instead
    void (*build)(parameter_list&, const DRX40AXIS_typ&);
    // Gets the mode noted at the start, not the one that now stands in the structure.
    void (*build_results)(parameter_list&, DRX40AXIS_typ&, uint16_t running_mode);
};

constexpr uint16_t none = 0;

// The table kind must stay first, since `function_of` falls back on it. Each entry with a result
// also has a mode, and `begin_setup_result` relies on that. An entry has either a quality or a
// builder for results; the table kind has neither.
constexpr setup_function functions[] = {
    {setup_kind::table, none, none, none, nullptr, nullptr},
    {setup_kind::movement, offsetof(DRX40AXIS_typ, setup_movement),
     offsetof(DRX40AXIS_typ, setup_movement.mode), none, init_setup_bewegung_parameter,
     init_setup_bewegung_read_parameter},
    {setup_kind::controller, offsetof(DRX40AXIS_typ, setup_controller),
     offsetof(DRX40AXIS_typ, setup_controller.mode), none, init_setup_regler_parameter,
     init_setup_regler_read_parameter},
    {setup_kind::induction_motor, offsetof(DRX40AXIS_typ, setup_induction),
     offsetof(DRX40AXIS_typ, setup_induction.mode), offsetof(DRX40AXIS_typ, setup_induction.quality),
     init_setup_motor_asynchron_parameter, nullptr},
    {setup_kind::synchronous_motor, offsetof(DRX40AXIS_typ, setup_synchronous),
     offsetof(DRX40AXIS_typ, setup_synchronous.mode), offsetof(DRX40AXIS_typ, setup_synchronous.quality),
     init_setup_motor_synchron_parameter, nullptr},
    {setup_kind::phasing, offsetof(DRX40AXIS_typ, setup_phasing), offsetof(DRX40AXIS_typ, setup_phasing.mode),
     none, init_setup_motor_phasing_parameters, init_setup_motor_phasing_read_parameter},
    {setup_kind::torque_ripple, offsetof(DRX40AXIS_typ, setup_ripple),
     offsetof(DRX40AXIS_typ, setup_ripple.mode), offsetof(DRX40AXIS_typ, setup_ripple.quality),
     init_setup_isq_ripple_parameter, nullptr},
};

/// The argument of a set-up command is its kind; a flag tells which structure it works on.
uint16_t kind_of(const nc_object& object)
{
    return object.command_argument & ~setup_in_alternative_structure;
}

// The same argument leads to the same structure in each call, so a command that takes many cycles
// keeps working on one structure.
DRX40AXIS_typ& structure_of(const nc_object& object)
{
    return setup_structure(object, object.command_argument & setup_in_alternative_structure);
}

// An unknown kind, such as one that has been cleared, gets the table entry. That entry has no
// offsets, so results then go to the common `axis.setup` fields and nothing is written through
// offset 0.
const setup_function& function_of(uint16_t kind)
{
    for (const setup_function& function : functions)
        if (function.kind == kind)
            return function;
    return functions[0];
}

// `T` must be the type of the field at that offset, as nothing checks it. Callers compare the
// offset with `none` first, because 0 would reach the start of the axis structure.
template <typename T>
T& field_at(DRX40AXIS_typ& axis, uint16_t offset)
{
    return *reinterpret_cast<T*>(reinterpret_cast<uint8_t*>(&axis) + offset);
}

void set_running_mode(DRX40AXIS_typ& axis, const setup_function& function, uint16_t mode)
{
    if (function.result != none)
        field_at<setup_result>(axis, function.result).running_mode = mode;
}

// Functions without a part of their own, meaning the table, share the flags in `axis.setup`.
void set_error(DRX40AXIS_typ& axis, const setup_function& function)
{
    if (function.result != none)
        field_at<setup_result>(axis, function.result).error = 1;
    else
        axis.setup.error = 1;
}

// By the time this is called, the quality and the values read back are already in the structure,
// so whoever sees `done` finds them there.
void set_done(DRX40AXIS_typ& axis, const setup_function& function)
{
    if (function.result != none)
        publish(field_at<setup_result>(axis, function.result).done, 1);
    else
        publish(axis.setup.done, 1);
}

/// The drive's value as it stands: a REAL.
void show_quality(DRX40AXIS_typ& axis, const setup_function& function, uint32_t quality)
{
    // Copied as 32 raw bits. An assignment to a REAL would convert the integer and change the
    // value.
    if (function.quality != none)
        field_at<uint32_t>(axis, function.quality) = quality;
}

/// `command_substep`
enum setup_phase : uint8_t
{
    // `send_list` has no case in `run_setup`: it goes straight to the transfer below the switch.
    first_call,
    fetch_table,
    send_list
};

/// `setup_state`, P1126
constexpr uint32_t identification_runs = 1;
// Traced through `cmd_read_pident_state`: 1 and 3 mean polling goes on, 2 and 6 end with an error,
// 4 ends as done, and 0 leads on to reading the quality.
constexpr uint32_t identification_failed = 2;
constexpr uint32_t identification_ended = 4; ///< without a result of its own

// Stored as the last state when a function closes, so that the first state of the next one counts
// as a change and is traced.
constexpr uint32_t no_state = 0xFFFFFFFF;

/// Bit of `override_off` that belongs to the autotuning.
constexpr uint8_t off_by_autotuning = 2;

// Only the controller function with `option1` equal to 1 does this. It is asked before the start
// is sent and again once the start has been accepted.
bool forces_override(const DRX40AXIS_typ& axis, uint16_t kind)
{
    return kind == setup_kind::controller && axis.setup_controller.option1 == 1;
}

// Leaves the record alone, since it describes the function that runs. The structure is made to
// show that function. If the refused command is of the same kind, its part shows the mode that
// runs and no error; if it is of another kind, its part shows an error and mode 0.
progress refuse_second_setup(drive_node& node, nc_object& object, DRX40AXIS_typ& axis)
{
    const nc_axis_record& record = *object.axis_record;
    const setup_function& own = function_of(kind_of(object));
    write_err_rec_cmd(node, object, error::setup_is_active, 0);
    axis.setup.active = record.identification_running | record.setup_save_running;
    axis.setup.kind = record.setup_kind;
    if (record.setup_kind == own.kind) {
        set_running_mode(axis, own, record.setup_running_mode);
    } else {
        set_error(axis, own);
        set_running_mode(axis, own, 0);
    }
    return finished;
}

progress fail_setup(nc_object& object)
{
    abandon_setup(object);
    return finished;
}

// Called only after the whole list has been accepted, the start being its last entry. From here on
// `identification_running` makes further set-up and save commands end with an error.
void setup_started(nc_object& object, DRX40AXIS_typ& axis)
{
    nc_axis_record& record = *object.axis_record;
    const setup_function& own = function_of(record.setup_kind);
    record.identification_running = 1;
    // The first poll waits a full interval, like those that follow.
    record.setup_poll_countdown = record.setup_poll_interval;
    // The mode is kept in the record because the results are read much later, and the structure
    // may have been changed by then.
    record.setup_running_mode =
        own.result != none ? field_at<setup_result>(axis, own.result).running_mode : 0;
    if (forces_override(axis, record.setup_kind))
        record.override_off |= off_by_autotuning;
    axis.setup.accepted = 1;
}

// The object's bit stands as long as its set-up command is wanted, and `cmd_ax_setup` removes it
// only at the end. If it is missing earlier, a stop has taken it.
bool stop_came_first(drive_node& node, const nc_object& object)
{
    return !(status_of(node, object).setup_active & object.object_bit);
}

// Returns `finished` for success and failure alike; the outcome stands in the record and the axis
// structure. The phases fall through, so a function that needs no table checks, builds and begins
// to send in its first call.
progress run_setup(drive_node& node, nc_object& object, DRX40AXIS_typ& axis)
{
    nc_axis_record& record = *object.axis_record;
    parameter_list& list = channel_of(node, object).list;
    const setup_function& own = function_of(kind_of(object));

    switch (object.command_substep) {
    case first_call:
        // Tested in the first call only, before this command writes anything to the record or the
        // channel's list.
        if (record.identification_running || record.setup_save_running)
            return refuse_second_setup(node, object, axis);
        if (stop_came_first(node, object))
            return fail_setup(object);
        if (own.mode != none && field_at<uint16_t>(axis, own.mode) == 0) {
            write_err_rec_cmd(node, object, error::setup_mode_zero, 0);
            return fail_setup(object);
        }
        // Not done in the next phase, because that one is entered again in each cycle while the
        // idle job waits, and clearing would drop what the job has put into the list.
        list.clear();
        object.command_substep = fetch_table;
        [[fallthrough]];
    case fetch_table:
        if (own.kind == setup_kind::table) {
            const transfer fetched =
                run_idle_job(node, object, idle_job::setup_parameter_table, &object, &axis, &list);
            if (fetched == transfer::waiting)
                return busy;
            // A stop may have come during the cycles spent waiting for the job. Nothing has been
            // sent yet, so the command can simply end.
            if (fetched == transfer::failed || stop_came_first(node, object))
                return fail_setup(object);
        } else {
            own.build(list, axis);
        }
        // The start goes last, so the drive has all inputs before it begins. It also makes the
        // list's result tell whether the function was started.
        list.add(parid::identification_command, ncSTART);
        if (forces_override(axis, own.kind))
            forget_sent_override(record);
        // Noted before the first transfer. If the list fails, `abandon_setup` takes the kind and
        // the structure back.
        record.setup_poll_interval = node.cycles_per_100ms;
        record.setup_kind = own.kind;
        record.setup_structure = &axis;
        object.command_substep = send_list;
        [[fallthrough]];
    default: break;
    }

    // Reached in every call once the list is built. With `on_error::stop` a refused input ends the
    // list, so the drive is not started with incomplete data.
    if (par_init_execute(node, object, list, on_error::stop) == busy)
        return busy;
    if (!list.result)
        return fail_setup(object); // refused or cut off by a stop: the start is the last entry
    setup_started(object, axis);
    return finished;
}

// The running mode has to be cleared first, as the kind in the record is needed to find its field.
// The result flags are left as they are, for the user to read.
void close_setup(nc_object& object, DRX40AXIS_typ& axis)
{
    nc_axis_record& record = *object.axis_record;
    set_running_mode(axis, function_of(record.setup_kind), 0);
    axis.setup.active = 0;
    axis.setup.accepted = 0;
    axis.setup.kind = 0;
    record.setup_kind = 0;
    record.setup_running_mode = 0;
    record.setup_state = 0;
    record.setup_last_state = no_state;
    record.setup_structure = nullptr;
    // Only the bit of the autotuning is cleared; other reasons for keeping the override off stay
    // in force.
    record.override_off &= ~off_by_autotuning;
    record.identification_running = 0;
}

/// Phases of reading the state of an identification, in `command_substep`.
enum state_phase : uint8_t
{
    // The command starts in this phase at each poll. The later ones are reached only when the
    // drive reports neither running, failed nor ended.
    read_state,
    read_quality,
    read_results
};

// Valid only after `read_parameter` has returned `done` and before the next request is placed. The
// copy avoids reading the byte buffer through a pointer of another type.
uint32_t answered_word(drive_node& node, const nc_object& object)
{
    uint32_t word;
    std::memcpy(&word, slot_of(node, object).input.response.data, sizeof word);
    return word;
}

/// What the drive has found out is known now.
progress end_identification(nc_object& object, DRX40AXIS_typ& axis, const setup_function& function,
                            bool succeeded)
{
    if (succeeded)
        set_done(axis, function);
    else
        set_error(axis, function);
    // `function` refers to the constant table, so it remains usable although the kind in the
    // record is cleared here.
    close_setup(object, axis);
    return finished;
}

} // namespace

void begin_setup_result(DRX40AXIS_typ& axis, uint16_t kind)
{
    const setup_function& function = function_of(kind);
    if (function.result != none) {
        // All three fields are replaced together: with mode 3 commanded, the part becomes running
        // mode 3, done 0, error 0.
        field_at<setup_result>(axis, function.result) = {
            .running_mode = field_at<uint16_t>(axis, function.mode), .done = 0, .error = 0};
        return;
    }
    axis.setup.done = 0;
    axis.setup.error = 0;
    axis.setup.ident = 0;
}

void show_running_mode(DRX40AXIS_typ& axis, uint16_t kind, uint16_t mode)
{
    set_running_mode(axis, function_of(kind), mode);
}

// Clears the kind and structure in the record, so it must not be called while an identification or
// a save runs. `run_setup` makes sure of that in its first call.
void abandon_setup(nc_object& object)
{
    nc_axis_record& record = *object.axis_record;
    DRX40AXIS_typ& axis = structure_of(object);
    const setup_function& own = function_of(kind_of(object));
    record.setup_kind = 0;
    record.setup_running_mode = 0;
    record.setup_structure = nullptr;
    axis.setup.active = 0;
    axis.setup.kind = 0;
    set_error(axis, own);
    set_running_mode(axis, own, 0);
}

// The record is only read. If an identification runs, the structure goes on showing it as active
// with its kind, next to the error of the save; if nothing runs, both become 0.
void abandon_setup_save(nc_object& object)
{
    const nc_axis_record& record = *object.axis_record;
    axis_setup& setup = structure_of(object).setup;
    setup.active = record.identification_running | record.setup_save_running;
    setup.error = 1;
    setup.kind = setup.active ? record.setup_kind : 0;
}

progress cmd_ax_setup(drive_node& node, nc_object& object)
{
    if (run_setup(node, object, structure_of(object)) == busy)
        return busy;
    // Removed on success and failure, but not before: `run_setup` takes a missing bit for a stop.
    status_of(node, object).setup_active &= ~object.object_bit;
    return finished;
}

// One poll of a running identification. While the drive is still busy it ends after a single read;
// otherwise it goes on to the quality and the results, and closes the function.
progress cmd_read_pident_state(drive_node& node, nc_object& object)
{
    nc_axis_record& record = *object.axis_record;
    // Without a noted structure the object's ordinary one is used.
    DRX40AXIS_typ& axis = record.setup_structure ? *record.setup_structure : axis_structure(object);
    const setup_function& function = function_of(record.setup_kind);
    parameter_list& list = channel_of(node, object).list;

    if (object.command_substep == read_state) {
        // Set only before the request is placed, when the step is still 0.
        if (!object.command_step)
            slot_of(node, object).trace_on_error = 1;
        switch (read_parameter(node, object, object.command_step, parid::identification_state_bits)) {
        case transfer::waiting: return busy;
        case transfer::failed: return end_identification(object, axis, function, false);
        case transfer::done: break;
        }
        record.setup_state = answered_word(node, object);
        // Only a change is traced; otherwise each poll of a long identification would add the same
        // entry.
        if (record.setup_state != record.setup_last_state)
            write_last_requ_resp_net_trace(node, false, static_cast<uint8_t>(object.object_type),
                                           static_cast<uint8_t>(object.channel));
        record.setup_last_state = record.setup_state;
        if (record.setup_state & identification_runs) {
            // The function stays open, and the next poll comes after another interval.
            record.setup_poll_countdown = record.setup_poll_interval;
            return finished;
        }
        // Failure outweighs the end when both bits are set. The quality is shown as 0 in either
        // case, as none was determined.
        if (record.setup_state & (identification_failed | identification_ended)) {
            show_quality(axis, function, 0);
            return end_identification(object, axis, function, !(record.setup_state & identification_failed));
        }
        object.command_substep = read_quality;
    }
    if (object.command_substep == read_quality) {
        switch (read_parameter(node, object, object.command_step, parid::identification_quality)) {
        case transfer::waiting: return busy;
        case transfer::failed: return end_identification(object, axis, function, false);
        case transfer::done: break;
        }
        const uint32_t quality = answered_word(node, object);
        // The quality is read for each kind, even those that do not show it, and 0 counts as
        // failure.
        if (quality == 0)
            return end_identification(object, axis, function, false);
        show_quality(axis, function, quality);
        list.clear();
        // Without a builder the list stays empty. It was cleared just before, so no entries of an
        // earlier command are read.
        if (function.build_results)
            function.build_results(list, axis, record.setup_running_mode);
        object.command_substep = read_results;
    }
    if (par_read_execute(node, object, list, on_error::stop) == busy)
        return busy;
    return end_identification(object, axis, function, list.result);
}

// Only asks for the save and ends in the same call. `setup_save_running` stays set after that, and
// keeps other set-up and save commands out.
progress cmd_ax_setup_save(drive_node& node, nc_object& object)
{
    nc_axis_record& record = *object.axis_record;
    DRX40AXIS_typ& axis = structure_of(object);
    if (record.identification_running || record.setup_save_running) {
        write_err_rec_cmd(node, object, error::setup_is_active, 0);
        abandon_setup_save(object);
        return finished;
    }
    // The save is carried out through the module object of the same channel; the bit is added so
    // that other commands in the word are kept.
    module_structure(module_object_of(node, object.channel)).command.word |= module_command_word::save_setup;
    record.setup_structure = &axis;
    record.setup_save_running = 1;
    record.setup_kind = kind_of(object); // the structure may show a stop that has come since
    record.setup_save_argument = object.command_argument;
    return finished;
}

} // namespace nc_manager
