#include "movements/event_starts.h"

#include <bit>

#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

struct event_command
{
    uint16_t par_id;
    uint16_t virtual_par_id;
    bool needs_speed; ///< else a position
};

constexpr event_command event_commands[] = {
    {parid::start_absolute_move, parid::vax_start_absolute_move, false},
    {parid::start_relative_move, parid::vax_start_relative_move, false},
    {parid::basis_movements_start_in_period, parid::vax_basis_movements_start_in_period, false},
    {parid::start_positive_move, parid::vax_start_positive_move, true},
    {parid::start_negative_move, parid::vax_start_negative_move, true},
};

bool event_has_come(event_start& start)
{
    const int32_t value = *start.event;
    const bool risen = value != 0 && start.last_event == 0;
    start.last_event = value;
    return risen && start.request.par_id != 0;
}

/// The command is written as a request would write it.
void start_movement(pxc_axis& axis, spf_rec& record)
{
    event_start& start = record.event;
    start.request.value[0] =
        start.needs_speed ? std::bit_cast<uint32_t>(*start.speed) : static_cast<uint32_t>(*start.position);
    message.resp_error_no = 0;
    find_parameter(start.request.par_id)->function(axis, &start.request);

    const bool refused = message.resp_error_no != 0;
    if (refused)
        report_error(axis, record, message.resp_error_no, message.resp_error_add_info);
    // A movement that starts disarms the event; the repeating modes arm it again.
    start.status = !refused && start.mode > event_start_mode::once ? 1 : 0;
    start.fired = start.mode == event_start_mode::after_each_movement;
}

void evmove_cyc_fct(pxc_axis& axis, void* argument)
{
    auto& record = *static_cast<spf_rec*>(argument);
    event_start& start = record.event;
    if (start.status != 0 && event_has_come(start) &&
        !(start.fired && record.state != profile_state::stopped))
        start_movement(axis, record);
    if (start.status == 0)
        delete_cycfct_el(axis, start.node);
}

} // namespace

void set_evmove_mode(pxc_axis& axis, spf_rec& record, uint32_t mode)
{
    event_start& start = record.event;
    start.mode = mode;
    start.status = mode != event_start_mode::off ? 1 : 0;
    start.fired = false;
    start.last_event = *start.event;
    if (start.status != 0)
        enter_cycsysfct(axis, start.node, evmove_cyc_fct, &record);
}

Failed set_event_command(spf_rec& record, uint16_t command)
{
    for (const event_command& known : event_commands) {
        const uint16_t own = record.owner.virtual_axis ? known.virtual_par_id : known.par_id;
        if (command != known.par_id && command != own)
            continue;
        record.event.request = {.par_id = own};
        record.event.needs_speed = known.needs_speed;
        return false;
    }
    return true;
}

} // namespace drive_emulation
