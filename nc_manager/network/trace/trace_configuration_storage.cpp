// Writing the configuration of a multi-axis trace as text; loading and saving it as a data module or a file.

#include "core/runtime/platform_modules.h"
#include "core/state/object_parts.h"
#include "core/state/object_search.h"
#include "error_numbers.h"
#include "network/trace/trace_configuration.h"
#include "network/trace/trace_file.h"
#include "network/transfer/data_modules.h"
#include "network/transfer/data_objects.h"
#include "network/transfer/nc_files.h"
#include "publish.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace nc_manager
{
namespace
{

/// A text in a buffer that may turn out too short.
struct text_buffer
{
    // The buffer belongs to the caller, and this struct neither allocates nor frees it.
    char* start;
    uint32_t size;
    // Length that the whole text needs so far, without the terminator; it can grow beyond `size`.
    uint32_t length = 0;

    // Appends formatted text. When the buffer is full it keeps counting without writing, so the
    // caller can print to the end and check once with `complete`.
    __attribute__((format(printf, 2, 3))) void print(const char* format, ...)
    {
        // With a size of 700 and a length of 650 the room is 50. Once the length has reached the
        // size it is 0; without this case the unsigned subtraction would wrap to a huge room.
        const uint32_t room = length < size ? size - length : 0;
        va_list arguments;
        va_start(arguments, format);
        // `vsnprintf` returns the length of the uncut text, so `length` goes past `size` as soon
        // as something was cut off. With a room of 0 it writes nothing.
        length += static_cast<uint32_t>(std::vsnprintf(start + (size - room), room, format, arguments));
        va_end(arguments);
    }
    // A length equal to `size` already counts as too short, because the terminator needs one more
    // byte.
    bool complete() const { return length < size; }
};

// Accepts a structure only if it leads to a known object that is a real or a virtual axis; other
// objects are refused.
bool is_traceable(const global_block& manager, const nc_user_head* structure)
{
    const nc_object* const object = object_of_structure(manager, structure);
    return object != nullptr && (is_axis(*object) || is_virtual_axis(*object));
}

// A channel needs both an axis and a ParID. One with just one of them is skipped like an empty one
// and is not reported as an error.
bool is_used(const mutrc_channel& channel)
{
    return channel.user_structure != nullptr && channel.par_id != 0;
}

// Returns 0 if the trigger can be written. A missing trigger structure is no error, since the
// trace then runs without a trigger.
uint16_t error_of_trigger(const global_block& manager, const mutrc_config& configuration)
{
    if (configuration.trigger_structure == nullptr)
        return 0;
    // The axis is checked even when the trigger event is off, so an invalid structure must not be
    // left in a trigger that is switched off.
    if (!is_traceable(manager, configuration.trigger_structure))
        return error::trace_trigger_invalid;
    return configuration.trigger_event != trace_trigger::off && configuration.trigger_par_id == 0
               ? error::trace_trigger_parameter_id_zero
               : 0;
}

// Returns the first channel whose axis is invalid, or an error if no channel is in use.
nc_err_rec error_of_channels(const global_block& manager, const mutrc_config& configuration)
{
    // Position in the channel array, unused entries included: if entry 0 is empty and entry 1 has
    // an invalid axis, the error info is 1.
    uint32_t index = 0;
    bool any = false;
    for (const mutrc_channel& channel : configuration.channel) {
        if (is_used(channel) && !is_traceable(manager, channel.user_structure))
            return {.number = error::trace_point_invalid, .info = index};
        any |= is_used(channel);
        ++index;
    }
    return any ? nc_err_rec{} : nc_err_rec{.number = error::trace_without_data_points};
}

void write_channel(const nc_user_head& structure, uint16_t par_id, const char* traced, text_buffer& out)
{
    out.print("<Channel Traced=\"%s\" NcObject=\"%s\" ID=\"%u\" />\n", traced, structure.name, par_id);
}

// Lists the channels in the order of the configuration, with a trigger that is not recorded itself
// in front of them.
void write_channels(const mutrc_config& configuration, bool has_trigger, text_buffer& out)
{
    out.print("<Channels>\n");
    // A trigger counts as traced only if both axis and ParID match a channel. The same axis with
    // another ParID still needs its own entry.
    const bool trigger_is_traced =
        std::any_of(std::begin(configuration.channel), std::end(configuration.channel),
                    [&](const mutrc_channel& channel) {
                        return channel.user_structure == configuration.trigger_structure &&
                               channel.par_id == configuration.trigger_par_id;
                    });
    // `has_trigger` must be checked as well, because the trigger structure may be null here and is
    // dereferenced below.
    if (has_trigger && !trigger_is_traced)
        write_channel(*configuration.trigger_structure, configuration.trigger_par_id, "False", out);
    for (const mutrc_channel& channel : configuration.channel) {
        if (is_used(channel))
            write_channel(*channel.user_structure, channel.par_id, "True", out);
    }
    out.print("</Channels>\n");
}

// Writes the trigger element in pieces: the numbers are written in any case, the axis and ParID
// only with `has_trigger`, which guarantees a structure that is not null.
void write_trigger(const mutrc_config& configuration, const char* condition, bool has_trigger,
                   text_buffer& out)
{
    out.print("<Trigger Delay=\"%g\" Threshold=\"%g\" Window=\"%g\" Condition=\"%s\" NetTriggerDelay=\"%g\"",
              configuration.trigger_delay, configuration.threshold, configuration.window, condition,
              configuration.net_trigger_delay);
    if (has_trigger)
        out.print(" NcObject=\"%s\" ID=\"%u\"", configuration.trigger_structure->name,
                  configuration.trigger_par_id);
    out.print(" />\n");
}

// Checks what the user has asked for before anything is read or written; 0 means that the command
// may run.
uint16_t error_of_request(const TraceSaveRecord& save)
{
    if (save.storage_kind > storage_kind::file)
        return error::data_object_type_invalid;
    return save.name[0] == '\0' ? error::object_name_missing : 0;
}

// Looks the module up by its name, so that loading and saving report the address in the same way.
// The result is a 32-bit number, to which the pointer is reduced.
uint32_t address_of_module(const global_block& manager, const char* name)
{
    nc_mod_props properties;
    get_ncmod_properties_by_name(manager.functions, name, properties);
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(properties.address));
}

// Reads the text from a module or a file and takes over the configuration. Returns true when it
// fails.
bool load(const global_block& manager, multi_axis_trace& trace, const save_names& names)
{
    const bool from_module = trace.save.storage_kind == storage_kind::data_module;
    object_data source;
    // The text is parsed into a local copy, so that a failed load leaves the configuration of the
    // trace as it was.
    mutrc_config configuration;
    if (nc_get_datobj_data(manager,
                           {.name = names.name,
                            .nc_type = data_module_type::multi_axis_trace_config,
                            .kind = from_module ? data_object_kind::module : data_object_kind::file,
                            .device = names.device,
                            .extension = ".mtc"},
                           source, trace.error) ||
        read_xml_mtc_mutrc(manager, reinterpret_cast<const char*>(source.data), source.length, configuration,
                           trace.error))
        return true;
    // Reached only after both reading and parsing have succeeded.
    trace.status = 0;
    trace.config = configuration;
    if (from_module)
        trace.save.result = address_of_module(manager, names.name);
    return false;
}

// Puts the finished text into a file or a new data module. The address is reported for a module
// only.
Failed store(const global_block& manager, multi_axis_trace& trace, const save_names& names, data_piece text)
{
    if (trace.save.storage_kind == storage_kind::file)
        return nc_file_create(manager, {.device = names.device, .name = names.name, .extension = ".mtc"},
                              text, {}, trace.error);
    created_data_module created;
    if (ncdatmod_create(manager,
                        {.name = names.name,
                         .info = {.type = data_module_type::multi_axis_trace_config,
                                  .software_id = software_id::nc,
                                  .version = usual_module_version},
                         .data = {text}},
                        created, trace.error))
        return true;
    trace.save.result = address_of_module(manager, names.name);
    return false;
}

// Makes the text in temporary memory, then stores it. Returns true when it fails, with the reason
// in `trace.error`.
bool save(const global_block& manager, multi_axis_trace& trace, const save_names& names)
{
    const bool to_module = trace.save.storage_kind == storage_kind::data_module;
    // A name in use is refused before memory is taken, so this early return has nothing to free.
    if (to_module &&
        name_is_taken(manager, names.name, data_module_type::multi_axis_trace_config, trace.error))
        return true;
    // The frame size must cover everything except the configured channels, including the possible
    // extra entry for the trigger. Three channels with an axis give 600 + 3 * 100 = 900 bytes.
    constexpr uint32_t frame_size = 600, channel_size = 100;
    // Channels without a ParID are counted too although they are not written, so the estimate is
    // rather too large.
    const auto channels = static_cast<uint32_t>(
        std::count_if(std::begin(trace.config.channel), std::end(trace.config.channel),
                      [](const mutrc_channel& channel) { return channel.user_structure; }));
    const uint32_t size = frame_size + channel_size * channels;
    void* memory = nullptr;
    if (KqmAllocModuleMemory(size, user_module_memory, &memory) != 0) {
        trace.error = {.number = error::data_module_memory_failed, .info = size};
        return true;
    }
    auto* const text = static_cast<char*>(memory);
    const uint32_t length = write_mutrc_cfg_to_mtc(manager, trace.config, to_module, text, size, trace.error);
    // A length of 0 means that the text could not be made; `store` must not run then.
    const bool failed = length == 0 || store(manager, trace, names, {text, length});
    // The memory is released after success and failure alike, and not before `store` has finished
    // with the text.
    KqmFreeModuleMemory(memory);
    return failed;
}

// Common frame of both commands: checks the request, runs the command, and sets either `error` or
// `done` for the user.
void execute(const global_block& manager, multi_axis_trace& trace,
             bool (*command)(const global_block&, multi_axis_trace&, const save_names&))
{
    if (const uint16_t number = error_of_request(trace.save))
        trace.error = {.number = number};
    // An error that is already in `trace.error` also keeps the command from running.
    if (trace.error.number != 0 || command(manager, trace, save_names(trace.save)))
        publish(trace.save.error, 1);
    else
        publish(trace.save.done, 1);
}

} // namespace

// Checks the configuration, then writes it. Returns the length without the terminator, or 0 with
// `error` set. `error` is overwritten in any case, so an older entry does not survive a successful
// call.
uint32_t write_mutrc_cfg_to_mtc(const global_block& manager, const mutrc_config& configuration,
                                bool for_module, char* text, uint32_t size, nc_err_rec& error)
{
    char condition[32];
    // The first failing check decides which error is reported: event, then trigger, then channels.
    if (!condition_text(configuration.trigger_event, condition))
        error = {.number = error::trace_trigger_event_invalid};
    else if (const uint16_t number = error_of_trigger(manager, configuration))
        error = {.number = number};
    else
        error = error_of_channels(manager, configuration);
    if (error.number != 0)
        return 0;

    // An event without a trigger structure passes the checks but is written as no trigger, with
    // the condition `ncOFF`.
    const bool has_trigger =
        configuration.trigger_structure != nullptr && configuration.trigger_event != trace_trigger::off;
    text_buffer out{text, size};
    out.print("<Trace>\n");
    if (for_module)
        out.print("<FileDescription Name=\"\" />\n");
    out.print("<Configuration Type=\"PARID\" Active=\"true\">\n");
    out.print("<Sampling SamplingTime=\"%g\" TracingTime=\"%g\">\n", configuration.sampling_time,
              configuration.tracing_time);
    write_trigger(configuration, has_trigger ? condition : "ncOFF", has_trigger, out);
    out.print("</Sampling>\n");
    write_channels(configuration, has_trigger, out);
    out.print("</Configuration>\n</Trace>");
    // One check at the end is enough, because the buffer has counted on after running full.
    if (out.complete())
        return out.length;
    // The info is the length that the text would have had, so it shows how far the estimate in
    // `save` was off.
    error = {.number = error::data_module_memory_failed, .info = out.length};
    return 0;
}

void rzt_cmd_mutrc_mtc_load(global_block& manager, multi_axis_trace& trace) { execute(manager, trace, load); }

void rzt_cmd_mutrc_mtc_save(global_block& manager, multi_axis_trace& trace) { execute(manager, trace, save); }

} // namespace nc_manager
