/*
 * Turns parameter writes into status bits, a position and an error list for one axis, without
 * computing a motion. `obey` looks the parameter up in a table and, for a movement, sets the
 * moving bit and an end time; `process` finishes the movement once that time has come. Status word
 * and position live in the caller's input image, which both axes of a channel share, while end
 * time, target and error queue are kept here. Errors take the same path: they mark the axis as
 * moving and leave it to `process` to end the stop.
 */
#include "powerlink/simulated_axis.h"

#include <algorithm>
#include <iterator>

#include "actions.h"
#include "drive_status.h"
#include "parameter_ids.h"

namespace platform::powerlink
{
namespace
{

// Set in the number of a warning: 0x8001 lights only the warning bit and lets the movement go on,
// 0x0001 is an error and stops the axis.
constexpr uint16_t warning_bit = 0x8000;

struct StatusBits
{
    uint32_t moving, target_reached, homed, event_stop, error, warning, sequence_done;
};
// Indexed by `SimulatedAxis::Kind`, so the real axis must come first. The virtual axis has no
// homed bit; its mask of 0 makes `show` change nothing.
constexpr StatusBits bits_of[] = {
    {drive_status::MOVING, drive_status::TARGET_REACHED, drive_status::HOMED, drive_status::EVENT_STOP,
     drive_status::ERROR, drive_status::WARNING, drive_status::SEQUENCE_DONE},
    {drive_status::VAX_MOVING, drive_status::VAX_TARGET_REACHED, 0, drive_status::VAX_EVENT_STOP,
     drive_status::VAX_ERROR, drive_status::VAX_WARNING, drive_status::VAX_SEQUENCE_DONE}};

enum class Effect : uint8_t
{
    switch_controller,
    switch_off,
    simulate,
    home,
    move_to,
    move_by,
    run,
    run_or_stop, ///< as the action in its value says
    stop,
    end_sequence ///< at once, without writing its entries
};

struct Command
{
    uint16_t par_id[2]; ///< of the real and the virtual axis; 0 = that axis has none
    Effect effect;
};
// The search takes the first row that matches. A row with one ID leaves the second 0, so it
// applies to the real axis alone.
constexpr Command commands[] = {
    {{parid::controller_command}, Effect::switch_controller},
    {{parid::quickstop}, Effect::switch_off},
    {{parid::simulation_command}, Effect::simulate},
    {{parid::start_homing, parid::vax_start_homing}, Effect::home},
    {{parid::start_absolute_move, parid::vax_start_absolute_move}, Effect::move_to},
    {{parid::automat_start_absolute}, Effect::move_to},
    {{parid::basis_movements_start_in_period, parid::vax_basis_movements_start_in_period}, Effect::move_to},
    {{parid::start_relative_move, parid::vax_start_relative_move}, Effect::move_by},
    {{parid::start_positive_move, parid::vax_start_positive_move}, Effect::run},
    {{parid::start_negative_move, parid::vax_start_negative_move}, Effect::run},
    {{parid::basis_movements_start_cyclic_speed, parid::vax_basis_movements_start_cyclic_speed}, Effect::run},
    {{parid::basis_movements_start_cyclic_position, parid::vax_basis_movements_start_cyclic_position},
     Effect::run},
    {{parid::basis_movements_start_current_speed, parid::vax_basis_movements_start_current_speed},
     Effect::run},
    {{parid::position_controller_start_cyclic_set_position}, Effect::run},
    {{parid::automat_command, parid::vax_automat_command}, Effect::run_or_stop},
    {{parid::torque_control_command}, Effect::run_or_stop},
    {{parid::halt_movement}, Effect::stop},
    {{parid::halt_with_deceleration, parid::vax_halt_with_deceleration}, Effect::stop},
    {{parid::stop_movement, parid::vax_stop_movement}, Effect::stop},
    {{parid::stop_with_deceleration, parid::vax_stop_with_deceleration}, Effect::stop},
    {{parid::sequence_init, parid::vax_sequence_init}, Effect::end_sequence},
};

void show(input_image& input, uint32_t bits, bool on)
{
    input.status_word = on ? input.status_word | bits : input.status_word & ~bits;
}

} // namespace

void SimulatedAxis::obey(const Request& request, input_image& input, const MovementTimes& times, uint64_t now)
{
    const auto* command = std::find_if(std::begin(commands), std::end(commands), [&](const Command& known) {
        return known.par_id[kind_] == request.par_id;
    });
    if (command == std::end(commands))
        return;
    int32_t& position = input.monitor[kind_].position;
    const auto action = request.value<uint16_t>();
    switch (command->effect) {
    case Effect::switch_controller:
    case Effect::switch_off: {
        const bool on = command->effect == Effect::switch_controller && action == ncSWITCH_ON;
        show(input, drive_status::CONTROLLER_ON, on);
        // The end is due at once, but the moving bit stays until the next `process`.
        if (!on)
            come_to_rest(input, now);
        break;
    }
    case Effect::simulate:
        // A simulation that the deployment asks for has other commands, and no status bit.
        if (action == ncSWITCH_ON || action == ncSIMULATION_SPECIAL || action == ncSWITCH_OFF)
            show(input, drive_status::SIMULATION_ON, action != ncSWITCH_OFF);
        break;
    case Effect::home:
        // Homing takes no time: the written value becomes the position immediately.
        position = request.value<int32_t>();
        show(input, bits_of[kind_].homed, true);
        break;
    case Effect::move_to: return start(input, now + times.to_target, request.value<int32_t>(), true);
    case Effect::move_by:
        // Counts from the position shown now, which changes only when a movement ends. At 1000,
        // two moves by 500 in quick succession both aim at 1500.
        return start(input, now + times.to_target, position + request.value<int32_t>(), true);
    case Effect::run: return start(input, never, position, false);
    case Effect::run_or_stop:
        if (action == ncSTOP || action == ncSWITCH_OFF)
            return come_to_rest(input, now + times.to_rest);
        return start(input, never, position, false);
    case Effect::stop: return come_to_rest(input, now + times.to_rest);
    case Effect::end_sequence: return show(input, bits_of[kind_].sequence_done, true);
    }
}

// Replaces a movement that is still running: its end time and target are overwritten, and the
// position stays where it was.
void SimulatedAxis::start(input_image& input, uint64_t end, int32_t target, bool reaches_target)
{
    show(input, bits_of[kind_].moving, true);
    show(input, bits_of[kind_].target_reached, false);
    movement_ends_at_ = end;
    target_ = target;
    reaches_target_ = reaches_target;
}

void SimulatedAxis::come_to_rest(input_image& input, uint64_t end)
{
    // A stopped movement misses its target even if its own end comes first. With the end at 100000
    // and a stop due at 103000, it still ends at 100000, but without target bit or new position.
    reaches_target_ = false;
    // An axis at rest gets no end time; otherwise `process` would later clear its target-reached
    // bit.
    if (input.status_word & bits_of[kind_].moving)
        movement_ends_at_ = std::min(movement_ends_at_, end);
}

void SimulatedAxis::process(input_image& input, uint64_t now)
{
    if (now < movement_ends_at_)
        return;
    // Disarms the check above, so the bits below are written once per movement and a test can
    // change them afterwards.
    movement_ends_at_ = never;
    show(input, bits_of[kind_].moving | bits_of[kind_].event_stop, false);
    show(input, bits_of[kind_].target_reached, reaches_target_);
    if (reaches_target_)
        input.monitor[kind_].position = target_;
}

void SimulatedAxis::raise_error(input_image& input, uint16_t number, uint32_t info, uint64_t end_of_stop)
{
    errors_.push_back({number, info});
    show_errors(input);
    if (number & warning_bit)
        return;
    // The moving bit must be set before `come_to_rest`, which ignores an axis at rest. That way
    // even a resting axis shows the stop until `end_of_stop`.
    show(input, bits_of[kind_].moving | bits_of[kind_].event_stop, true);
    come_to_rest(input, end_of_stop);
}

Answer SimulatedAxis::take_error(input_image& input)
{
    ErrorRecord oldest{};
    if (!errors_.empty()) {
        oldest = errors_.front();
        errors_.pop_front();
    }
    show_errors(input);
    return {bytes_of(oldest.number) + bytes_of(oldest.info)};
}

void SimulatedAxis::show_errors(input_image& input) const
{
    // Both bits are rebuilt from the whole queue, so each stays on until the last record of its
    // sort has been taken. With an error and a warning queued, taking the error leaves the warning
    // bit on.
    show(input, bits_of[kind_].error | bits_of[kind_].warning, false);
    for (const ErrorRecord& record : errors_)
        show(input, record.number & warning_bit ? bits_of[kind_].warning : bits_of[kind_].error, true);
}

} // namespace platform::powerlink
