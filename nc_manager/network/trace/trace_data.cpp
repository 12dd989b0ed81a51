/*
 * Takes the recordings of a multi-axis trace into a data module, a binary file or, for a text
 * format, a memory image that is converted at the end. The target is created first, which also
 * writes the header and the names of the recordings; then the data are appended in the order of
 * the recordings, and the completion installs, closes or converts the target. The shared
 * `trace_target` carries the state between these calls, and its one pointer that is set decides
 * the way. Errors collect in `trace.error`, which the completion reads to keep or drop a module or
 * an image.
 */
#include "network/trace/trace_data.h"

#include "core/runtime/platform_functions.h"
#include "core/state/error_entry.h"
#include "core/state/object_search.h"
#include "core/state/packed_date.h"
#include "error_numbers.h"
#include "network/trace/trace_file.h"
#include "network/trace/trace_text_export.h"
#include "network/transfer/data_modules.h"
#include "network/transfer/nc_files.h"
#include "publish.h"

#include <cstdio>
#include <cstring>

namespace nc_manager
{
namespace
{

// Both kinds are handled alike except for the name: one takes it from the user, the other has it
// generated.
bool is_module(const TraceSaveRecord& save)
{
    return save.storage_kind == storage_kind::data_module ||
           save.storage_kind == storage_kind::data_module_with_own_name;
}

// Returns 0 if kind, format and name fit together.
uint16_t error_of_request(const TraceSaveRecord& save)
{
    if (!is_module(save) && save.storage_kind > storage_kind::dated_file)
        return error::data_object_type_invalid;
    // A data module can hold nothing but the binary form; the text formats need a file.
    if (save.format > (is_module(save) ? trace_format::binary : trace_format::chart_text))
        return error::data_object_format_invalid;
    // An empty name is accepted only where `create_module` will generate one.
    const bool named = save.name[0] != '\0' || save.storage_kind == storage_kind::data_module_with_own_name;
    return named ? 0 : error::object_name_missing;
}

// Builds the module with its final size but does not install it yet. Returns true when it fails.
bool create_module(const global_block& manager, TraceSaveRecord& save, trace_target& target,
                   nc_err_rec& error)
{
    constexpr uint8_t type = data_module_type::multi_axis_trace;
    // The generated name goes into the user's record, where the user can read it. This must happen
    // before `save_names` takes its copy.
    if (save.storage_kind == storage_kind::data_module_with_own_name)
        nc_KqModDefaultNameDateTimeKey(save.name, sizeof save.name, "$j");
    const save_names names(save);
    if (name_is_taken(manager, names.name, type, error))
        return true;
    // Only the length of the data is given here; the contents follow through
    // `mutrc_write_into_datobj`.
    target.module = build_data_module(
        {.name = names.name,
         .info = {.type = type, .software_id = software_id::nc, .version = usual_module_version},
         .data = {{.length = target.size}}},
        error);
    return target.module == nullptr;
}

Failed create_file(const global_block& manager, const TraceSaveRecord& save, trace_target& target,
                   nc_err_rec& error)
{
    const save_names names(save);
    return nc_file_create_new_file(manager,
                                   {.device = names.device,
                                    .name = names.name,
                                    .extension = ".bin",
                                    .dated = save.storage_kind == storage_kind::dated_file},
                                   target.file, error);
}

/// A text is made of all recordings at once.
Failed create_image(trace_target& target, nc_err_rec& error)
{
    // The image must hold the whole binary trace, since the titles and the common time need all
    // recordings before the first row can be written.
    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(target.size, &memory) != 0)
        return refuse(error, error::data_module_memory_failed, target.size);
    target.image = static_cast<uint8_t*>(memory);
    return false;
}

// The format matters for files only: binary data go straight into the file, text formats into an
// image first.
Failed create(const global_block& manager, TraceSaveRecord& save, trace_target& target, nc_err_rec& error)
{
    if (is_module(save))
        return create_module(manager, save, target, error);
    return save.format == trace_format::binary ? create_file(manager, save, target, error)
                                               : create_image(target, error);
}

// Writes the header and then one name for each recording. The order is that of
// `for_all_recordings`, by which the text export later matches names and data.
Failed write_head(const global_block& manager, multi_axis_trace& trace, uint16_t count, uint16_t length,
                  trace_target& target)
{
    const trace_file_header header = make_trace_header(manager, trace_file_header::multi_axis, count, length);
    Failed failed = mutrc_write_into_datobj(manager, target, &header, sizeof header, trace.error);
    for_all_recordings(trace, [&](const mutrc_obj_rec& recorder) {
        const recording_name name = mutrc_init_par_trace_name(manager, trace, recorder);
        // After the first failure the remaining names are skipped, and the first error stays.
        failed = failed || mutrc_write_into_datobj(manager, target, &name, sizeof name, trace.error);
    });
    return failed;
}

// Installs the module, or frees it if the upload or the installation has failed. Its address is
// reported only after the installation.
bool complete_module(const global_block& manager, multi_axis_trace& trace, trace_target& target)
{
    uint32_t ident = 0;
    if (trace.error.number != 0 || kqmod_checksum_and_install(manager, target.module, ident, trace.error)) {
        KqmFreeModuleMemory(target.module);
        return true;
    }
    trace.save.result = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(target.module));
    return false;
}

// Converts the image unless the upload has failed, and frees it in both cases.
bool complete_text(const global_block& manager, multi_axis_trace& trace, trace_target& target)
{
    const bool failed = trace.error.number != 0 ||
                        mutrc_convert_bin_to_text_file(manager, trace, {target.image, target.size});
    nc_mem_free(target.image);
    return failed;
}

// Picks the way by the pointer that is set. If none is, creating the target has failed, and the
// result is a failure too.
Failed complete(const global_block& manager, multi_axis_trace& trace, trace_target& target)
{
    if (target.module != nullptr)
        return complete_module(manager, trace, target);
    // The file is closed even after an error; `trace.error` is passed on to the closing.
    if (target.file != nullptr)
        return nc_file_close(manager, target.file, trace.error);
    return target.image == nullptr || complete_text(manager, trace, target);
}

} // namespace

recording_name mutrc_init_par_trace_name(const global_block& manager, const multi_axis_trace& trace,
                                         const mutrc_obj_rec& recorder)
{
    recording_name name{};
    // The user may have changed the configuration since the start.
    const nc_object* const traced =
        object_of_structure(manager, trace.config.channel[recorder.first_channel].user_structure);
    if (traced != nullptr && traced->user_structure->name[0] != '\0') {
        // The last byte is left out of the copy and stays 0 from the initialization, so the name
        // has a terminator even at full length.
        std::memcpy(name.text, traced->user_structure->name, sizeof name.text - 1);
        return name;
    }
    // Without a usable axis name the place in the network is used. Channels count from 0, axes
    // from 1: node 3, channel 0 gives the interface name followed by `.ST3_Axis1`.
    const drive_node& node = node_of(*recorder.object);
    std::snprintf(name.text, sizeof name.text, "%s.ST%u_Axis%u", interface_name(manager, node), node.node,
                  recorder.object->channel + 1u);
    return name;
}

// `data_length` is the sum of the recordings without the header and names. The request is checked
// first, so a bad one creates nothing.
Failed mutrc_create_datobj(global_block& manager, multi_axis_trace& trace, uint32_t data_length,
                           trace_target& target)
{
    if (const uint16_t number = error_of_request(trace.save))
        return refuse(trace.error, number);
    uint16_t count = 0;
    for_all_recordings(trace, [&count](const mutrc_obj_rec&) { ++count; });
    // The header and each name take 48 bytes: two recordings give 48 + 2 * 48 = 144. This value is
    // also stored in the header and tells a reader where the data begin.
    const auto head = static_cast<uint16_t>(sizeof(trace_file_header) + sizeof(recording_name) * count);
    // Compared by subtraction, because the sum itself could wrap around and give a target that is
    // much too small.
    if (data_length > UINT32_MAX - head)
        return refuse(trace.error, error::data_module_memory_failed, data_length);
    target.size = head + data_length;
    return create(manager, trace.save, target, trace.error) ||
           write_head(manager, trace, count, head, target);
}

// Module and image are filled from `written` onwards, and the caller must not append more than was
// announced to `mutrc_create_datobj`. For a file the position is not tracked here.
Failed mutrc_write_into_datobj(const global_block& manager, trace_target& target, const void* data,
                               uint32_t length, nc_err_rec& error)
{
    if (target.file != nullptr)
        return nc_file_write_buffered(manager, *target.file, data, length, error);
    // `module + 1` is the first byte behind the module header, where the data begin.
    uint8_t* const place =
        target.module != nullptr ? reinterpret_cast<uint8_t*>(target.module + 1) : target.image;
    std::memcpy(place + target.written, data, length);
    target.written += length;
    return false;
}

// Ends the upload in any case, also when no target was created, and sets exactly one of `error`
// and `done`.
void rzt_cmd_mutrc_upload_completion(global_block& manager, multi_axis_trace& trace, trace_target& target)
{
    if (complete(manager, trace, target))
        publish(trace.save.error, 1);
    else
        publish(trace.save.done, 1);
}

} // namespace nc_manager
