// Which recorders a trace over several axes needs. Each is reserved through the command lock of its module object, which it
// holds as long as it records.

#include "core/commands/module_commands.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/object_search.h"
#include "error_numbers.h"
#include "network/trace/multi_axis_trace.h"
#include "network/trace/recorder.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

/// 0, or the error for a trigger; that of a test data point is the next number.
uint16_t mutrc_allocate_trace_obj(const global_block& manager, nc_object& object)
{
    // add_channel turns a trigger error into that of a data point by adding 1. These checks stop
    // the build if the numbers no longer lie side by side.
    static_assert(error::trace_point_channel_not_enabled ==
                  error::trace_trigger_axis_channel_not_enabled + 1);
    static_assert(error::trace_point_object_busy == error::trace_trigger_object_busy + 1);
    static_assert(error::trace_point_object_not_enabled == error::trace_trigger_object_not_enabled + 1);
    if (!node_of(object).channel_state[object.channel].exists)
        return error::trace_trigger_axis_channel_not_enabled;
    uint8_t& status = module_structure(object).trace.status;
    // Status 0 and finished both count as free; anything above means that the recorder is at work
    // or taken.
    if (status > recorder_status::finished)
        return error::trace_trigger_object_busy;
    if (!sem_alloc(object.command_lock, manager.command_locks))
        return error::trace_trigger_object_not_enabled;
    // Set only once the lock is held, so a refused object keeps the status it had. From here on
    // another trace finds the object busy.
    status = recorder_status::started;
    return 0;
}

void mutrc_free_trace_obj(nc_object& object, bool clear_status)
{
    if (clear_status)
        module_structure(object).trace.status = 0;
    // Has to be read before command_flags is cleared, since restart_waits looks at those flags. If
    // a restart waits, the lock stays with the object.
    const bool keep_lock = restart_waits(object);
    object.command_flags = 0;
    if (!keep_lock)
        object.command_lock = 0;
}

void release_all(const global_block& manager, multi_axis_trace& trace)
{
    for_all_recorders(trace, [&](mutrc_obj_rec& recorder) { release_recorder(manager, recorder, true); });
}

bool has_trigger(const mutrc_config& config)
{
    // With the event off there is no trigger recorder, even if a structure and a parameter are
    // given.
    return config.trigger_structure != nullptr && config.trigger_par_id != 0 &&
           config.trigger_event != trace_trigger::off;
}

/// The cyclic task reads this part too: it finds no recorders while it is made new.
void clear_manager_part(const global_block& manager, multi_axis_trace& trace)
{
    constexpr uint32_t polls_apart_us = 100000;
    trace.network_command = multi_axis_trace::no_command;
    trace.flags = 0;
    trace.record_count = 0;
    trace.trigger = {};
    trace.error = no_error;
    trace.poll_countdown = 0;
    // A cycle of 800 gives 5 * (125 + 1) = 630. The + 1 keeps the interval above zero when the
    // cycle is longer than polls_apart_us.
    trace.poll_interval = 5 * (polls_apart_us / manager.nc_cycle_us + 1);
}

/// The recorder that already serves this object, or a new one.
mutrc_obj_rec& recorder_for(multi_axis_trace& trace, nc_object* object)
{
    // A data point on the trigger's channel is recorded by the trigger's recorder, so the object
    // is not reserved twice.
    if (trace.trigger.object == object)
        return trace.trigger;
    mutrc_obj_rec* const end = trace.record + trace.record_count;
    mutrc_obj_rec* const found = std::find_if(
        trace.record, end, [&](const mutrc_obj_rec& recorder) { return recorder.object == object; });
    // The fresh slot is cleared but not counted yet. Its null object tells add_channel that it
    // still has to be reserved.
    if (found == end)
        *found = {};
    return *found;
}

nc_err_rec add_trigger(const global_block& manager, multi_axis_trace& trace, bool reserve)
{
    nc_object* const object = ptr_trace_obj_list_for_nc_object(manager, trace.config.trigger_structure);
    if (object == nullptr)
        return {.number = error::trace_trigger_invalid};
    if (reserve) {
        if (const uint16_t number = mutrc_allocate_trace_obj(manager, *object))
            return {.number = number};
    }
    // Stored only after the reservation succeeded, so a refused object is never released by this
    // trace. Without reserve the distribution is merely worked out and no lock is taken.
    trace.trigger = {.object = object, .reserved = reserve};
    return no_error;
}

nc_err_rec add_channel(const global_block& manager, multi_axis_trace& trace, uint8_t index, bool reserve)
{
    const mutrc_channel& channel = trace.config.channel[index];
    nc_object* const object = ptr_trace_obj_list_for_nc_object(manager, channel.user_structure);
    // Checked before the parameter number, so an object that can't be traced is an error even
    // where no parameter is chosen.
    if (object == nullptr)
        return {.number = error::trace_point_invalid, .info = index};
    if (channel.par_id == 0)
        return no_error;
    mutrc_obj_rec& recorder = recorder_for(trace, object);
    if (recorder.object == nullptr) {
        if (reserve) {
            if (const uint16_t number = mutrc_allocate_trace_obj(manager, *object))
                return {.number = static_cast<uint16_t>(number + 1), .info = index};
        }
        recorder = {.object = object, .reserved = reserve};
        // Counted only now, so a slot whose object was refused stays outside the list.
        ++trace.record_count;
    }
    if (recorder.channel_count == recorder_channels)
        return {.number = error::trace_too_many_points_on_channel, .info = recorder_channels};
    // Keeps the configuration index of the recorder's first point. With the trigger on B and
    // channels 0, 1 and 2 on A, B and A, record[0] gets first_channel 0 and two points, and the
    // trigger gets first_channel 1 and one point.
    if (recorder.channel_count++ == 0)
        recorder.first_channel = index;
    return no_error;
}

nc_err_rec distribute(const global_block& manager, multi_axis_trace& trace, bool reserve)
{
    nc_err_rec error = no_error;
    if (has_trigger(trace.config))
        error = add_trigger(manager, trace, reserve);
    for (uint8_t i = 0; i < std::size(trace.config.channel) && error.number == 0; ++i) {
        // Empty entries may lie between used ones; they are passed over without an error.
        if (trace.config.channel[i].user_structure != nullptr)
            error = add_channel(manager, trace, i, reserve);
    }
    // Points served by the trigger's recorder don't raise record_count, so its channel_count is
    // checked as well.
    if (error.number == 0 && trace.record_count == 0 && trace.trigger.channel_count == 0)
        error = {.number = error::trace_without_data_points};
    return error;
}

} // namespace

bool restart_waits(const nc_object& object)
{
    return object.command_flags & (command_flag::reset_pending | module_command_flag::end_after_step);
}

void release_recorder(const global_block& manager, mutrc_obj_rec& recorder, bool clear_status)
{
    const CriticalSectionGuard guard(manager.global_data);
    // Only a recorder that this trace reserved is freed. Clearing the mark below makes a second
    // call do nothing.
    if (recorder.reserved)
        mutrc_free_trace_obj(*recorder.object, clear_status);
    recorder.reserved = 0;
}

nc_object* ptr_trace_obj_list_for_nc_object(const global_block& manager, const nc_user_head* structure)
{
    const nc_object* const object = object_of_structure(manager, structure);
    if (object == nullptr || object->object_type == nc_object_type::multi_axis_trace ||
        object->object_type == nc_object_type::manager)
        return nullptr;
    // Structures on the same drive channel all lead to this one module object, which is how their
    // data points come to share a recorder.
    return &module_object_of(node_of(*object), object->channel);
}

Failed rzt_cmd_mutrc_init_ncman_config(global_block& manager, multi_axis_trace& trace, bool reserve)
{
    // Held over the whole distribution, so the parts guarded by it never see a half-made list.
    // release_recorder takes the guard again inside it.
    const CriticalSectionGuard guard(manager.global_data);
    clear_manager_part(manager, trace);
    trace.error = distribute(manager, trace, reserve);
    if (trace.error.number == 0)
        return false;
    // Comes before the clearing below, which would lose the trigger's object and its reserved
    // mark. The reason of the failure stays in trace.error.
    release_all(manager, trace);
    trace.record_count = 0;
    trace.trigger = {};
    return true;
}

} // namespace nc_manager
