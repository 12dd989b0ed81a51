/// What the commands of an NC object are made of. A command is a small state machine: each call moves it on by at most
/// one answer of the drive, and it never waits. Most steps are one parameter transfer on the channel's slot.
#pragma once

#include "actions.h"
#include "core/channels/cyclic_parameter_slot.h"
#include "core/state/object_parts.h"
#include "failed.h"

#include <cstddef>
#include <cstdint>

namespace nc_manager
{

/// What a command returns from each call.
enum progress : uint8_t
{
    finished = 0,
    busy = 1 ///< call again in the next cycle
};

/// How one parameter transfer stands.
enum class transfer : uint8_t
{
    waiting, ///< for the drive
    done,
    failed ///< the error has been entered into the object
};

/// Data of one request, 0 behind what is given.
struct request_data
{
    uint8_t byte[8] = {};

    request_data() = default;
    request_data(const void* value, size_t length);

    template <typename T>
    static request_data of(const T& value)
    {
        return {&value, sizeof value};
    }
};

/// These do one write or read: each places the request when `step` is 0, later takes the answer. An error is entered
/// into the object. `step` is 0 again when the transfer has ended.
transfer write_parameter(drive_node& node, nc_object& object, uint8_t& step, uint16_t par_id,
                         const request_data& data);
transfer read_parameter(drive_node& node, nc_object& object, uint8_t& step, uint16_t par_id);

/// Does the same in two halves, for those who treat errors themselves: the error stays in the channel's error record.
/// Returns true when refused.
Failed place_request(drive_node& node, nc_object& object, request_type type, uint16_t par_id,
                     const request_data& data);
/// Returns true while it still waits.
bool await_answer(drive_node& node, nc_object& object);

/// Writes again and again until the drive answers. Its silence is entered only once.
transfer write_until_answered(drive_node& node, nc_object& object, uint8_t& step, uint16_t par_id,
                              const request_data& data);

/// Returns whether the channel's last request has ended without any answer.
bool drive_was_silent(drive_node& node, const nc_object& object);

/// Whether a list may place its next request: urgent commands of the channel go first, and a stop ends a list whose
/// movement or set-up has not begun.
enum class turn : uint8_t
{
    taken,
    given_away, ///< try again in the next cycle
    cancelled
};
turn take_turn(drive_node& node, nc_object& object);

/// These keep and bring back the movement that the object showed before the current command.
void save_movement(nc_object& object);
void restore_movement(nc_object& object);

/// Returns whether the object's movement is still to begin: a stop takes that away.
bool start_is_pending(drive_node& node, const nc_object& object);

/// These end the manager's part in a movement: from the next frame on the axis shows what the drive does. One that has not
/// begun is taken back: until then the axis shows what it did before, or the stop that has come first.
void hand_over_movement(drive_node& node, const nc_object& object);
void take_back_movement(drive_node& node, nc_object& object);

/// Notes who waits for the parameter sequence that is to be initialised. One that the drive still works on is replaced: it
/// has failed for its owner, and its end is not that of the new one.
void begin_sequence(nc_object& object, ParDataObjRequest* request);

/// Tells whoever waits for the parameter sequence that is being initialised that it has failed.
void fail_sequence(nc_object& object);

/// These set the bytes for which the motion library waits.
void report_command_done(const drive_node& node, nc_object& object);
void report_command_error(const drive_node& node, nc_object& object);

} // namespace nc_manager
