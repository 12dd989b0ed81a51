/*
 * Turns an error record into lines of text in the client's buffer. message_text_export first lets
 * refuse_text_request check the buffer and clear the old answer, then composes at once through
 * message_text or posts the work to the idle task. message_text finds the error's descriptor,
 * converts the additional information to text, and writes either the full lines from a text table
 * or, without a table, just the value. A failure on the way replaces the buffer's content with a
 * reason and sets the status; on success the line count is published last.
 */
#include "core/texts/message_text.h"

#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/texts/text_element.h"
#include "core/texts/text_lines.h"
#include "publish.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint16_t shortest_buffer = 40;
constexpr uint16_t shortest_line = 4;

// Types of an error's information that are no types of parameters.
constexpr parid_type as_parameter{15}; ///< that of the record's parameter
constexpr parid_type parameter_number{16};

constexpr const char* number_unknown = " (parameter id not found)";
constexpr const char* type_invalid = "??? (invalid data type)";
constexpr const char* type_unknown = "??? (parameter type not found)";

/// The buffer gets the reason in place of the text.
__attribute__((format(printf, 2, 3))) void tell_reason(nc_msg_text_req& request, const char* format, ...)
{
    // Removes lines that may already have been composed. A reason longer than the buffer is cut
    // but stays terminated. `lines` isn't touched, so it keeps the 0 from refuse_text_request.
    std::memset(request.buffer, 0, request.buffer_length);
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(request.buffer, request.buffer_length, format, arguments);
    va_end(arguments);
    request.status = text_status::reason_in_buffer;
}

/// The additional information of an error, ready to be written.
struct error_information
{
    parid_type type;
    bool known; ///< false: the parameter that gives the type is unknown
    bool valid; ///< the type has a text form
    char value[parameter_text_size];
};

error_information information_of(const global_block& manager, const nc_err_rec& record, parid_type type)
{
    error_information information{.type = type, .known = true, .valid = true, .value = {}};
    // Only the local `type` is replaced by the parameter's own; information.type stays
    // as_parameter, because write_all uses it to decide on the parameter line. For an unknown
    // parameter the type becomes none, which leaves the value empty and valid, so `known` alone
    // reports the problem.
    if (type == as_parameter) {
        const par_descriptor* const parameter = ptr_par_desc(manager, record.par_id);
        information.known = parameter != nullptr;
        type = parameter ? parameter->type : parid_type::none;
    }
    information.valid = !info_value_to_text(record, type, true, information.value);
    return information;
}

/// Texts that follow each other in the request's lines; what has no room shows in `lines.full`.
struct writer
{
    const nc_msg_text_req& request;
    text_lines lines;
    // Starts as true so that the first new_line() uses the line that is already open; each later
    // call moves on to the next one.
    bool line_begun = true;

    void new_line()
    {
        if (!line_begun)
            next_msg_line(request, lines);
        line_begun = false;
    }
    void write(const char* text) { copy_msg_text(request, text, lines); }
    void write_number(const char* format, unsigned number)
    {
        char text[parameter_text_size];
        std::snprintf(text, sizeof text, format, number);
        write(text);
    }
};

void write_parameter(const global_block& manager, const etx_ele& element, uint16_t par_id, writer& out)
{
    constexpr const char* number_only = "Request-Parameter: %u";
    out.new_line();
    const char* const name =
        reserved_for_library(par_id) ? nullptr : parameter_name(manager, element, par_id);
    if (name) {
        out.write(name);
        return;
    }
    // A reserved id is told as a bare number. For others a missing name is pointed out, as in
    // "Request-Parameter: 4711 (parameter id not found)".
    out.write_number(number_only, par_id);
    if (!reserved_for_library(par_id))
        out.write(number_unknown);
}

/// Returns the status of the request.
uint16_t write_information(const global_block& manager, const etx_ele& element, const nc_err_rec& record,
                           const error_information& information, writer& out)
{
    const char* const text = error_info_text(manager, element, record.number);
    if (!text)
        return text_status::done;
    out.new_line();
    out.write(text);
    out.write(": ");
    if (!information.known || !information.valid) {
        out.write(information.known ? type_invalid : type_unknown);
        return text_status::reason_in_buffer;
    }
    out.write(information.value);
    // Here the value is itself a parameter id, so its name follows in brackets. A missing name
    // doesn't change the status, since the number has been told.
    if (information.type != parameter_number)
        return text_status::done;
    if (const char* const name = parameter_name(manager, element, static_cast<uint16_t>(record.info))) {
        out.write(" (");
        out.write(name);
        out.write(")");
    } else {
        out.write(number_unknown);
    }
    return text_status::done;
}

uint16_t write_all(const global_block& manager, const etx_ele& element, const nc_err_rec& record,
                   const error_information& information, writer& out)
{
    // The parameter gets a line if the table has names and the record has an id, or if the
    // information's type depends on that parameter.
    if ((record.par_id != 0 && element.parameter_count != 0) || information.type == as_parameter)
        write_parameter(manager, element, record.par_id, out);
    out.new_line();
    out.write(error_text(manager, element, record.number));
    return write_information(manager, element, record, information, out);
}

/// Without the texts of a language at least the value can be told.
uint16_t write_value_only(const error_information& information, writer& out)
{
    out.write("Info: ");
    if (information.type == parid_type::none) {
        out.write("Not existing for this number");
        return text_status::done;
    }
    if (information.known && information.valid) {
        out.write(information.value);
        return text_status::done;
    }
    out.write(information.known ? type_invalid : type_unknown);
    return text_status::reason_in_buffer;
}

const char* error_of_form(const nc_msg_text_req& request)
{
    // The checks run in this order and the first failure is told: 40 bytes with 80 columns gives
    // "data_len < columns".
    constexpr uint16_t known_formats = text_format::terminated_lines | text_format::wrap_at_blanks;
    if (request.buffer_length < request.columns)
        return "data_len < columns";
    if (request.columns < shortest_line)
        return "columns < 4";
    return request.format & ~known_formats ? "format is invalid" : nullptr;
}

} // namespace

Failed info_value_to_text(const nc_err_rec& record, parid_type type, bool block_names,
                          char (&text)[parameter_text_size])
{
    // Emptied first, so that type none succeeds with an empty text.
    text[0] = '\0';
    if (type == parid_type::none)
        return false;
    if (type == parameter_number)
        type = parid_type::u16;
    // Relies on the order of the enumerators: a type outside i8 to f32 has no text form.
    if (type < parid_type::i8 || type > parid_type::f32)
        return true;
    // For block errors the number stands for a function block, and its name is written instead if
    // it is found. The precision limits the read to the name field, which needs no terminator that
    // way. Otherwise the plain number follows below.
    if (block_names && type == parid_type::u16 && is_block_error(record.number)) {
        if (const mc_fb_info_rec* const block = ptr_mc_fb_info_rec(record.info)) {
            std::snprintf(text, sizeof text, "%.*s", static_cast<int>(sizeof block->name), block->name);
            return false;
        }
    }
    return !number_to_text(type, &record.info, text, sizeof text);
}

void message_text(global_block& manager, nc_msg_text_req& request)
{
    std::memset(request.buffer, 0, request.buffer_length);
    if (const char* const reason = error_of_form(request)) {
        tell_reason(request, "%s", reason);
        return;
    }
    // A record given by pointer takes precedence over `shown`. The rest works on this copy, so
    // later changes to the record don't reach the text.
    const nc_err_rec record = request.record ? *request.record : request.shown;
    const par_descriptor* const descriptor = ptr_errinf_desc(manager, record.number);
    if (!descriptor) {
        tell_reason(request, "Message number %u not found", record.number);
        return;
    }
    const error_information information = information_of(manager, record, descriptor->type);
    const etx_ele* const element = ptr_etx_ele(manager, request.text_module);
    // A missing table is an error only if the client named one. With an empty name the request
    // goes on without an element and write_value_only tells the value.
    if (!element && request.text_module[0] != '\0') {
        tell_reason(request, "The Error Text table does not exist");
        return;
    }
    if (element && element->init_error != 0) {
        tell_reason(request, "Error Text init error: %u (Info: %u)", element->init_error,
                    static_cast<unsigned>(element->init_info));
        return;
    }

    writer out{request, begin_msg_lines(request)};
    const uint16_t status =
        element ? write_all(manager, *element, record, information, out) : write_value_only(information, out);
    // The write calls don't report a lack of room themselves, so it is checked once at the end,
    // and the cut text gives way to the reason.
    if (out.lines.full) {
        tell_reason(request, "Data buffer too small");
        return;
    }
    // Must be stored before `lines` is published: a client that sees the count reads the status
    // next.
    request.status = status;
    // It tells the client that the text is there.
    publish(request.lines, !element && status != text_status::done ? 0 : out.lines.count);
}

Failed refuse_text_request(nc_msg_text_req& request)
{
    // Cleared before anything else, so that the count of an earlier answer can't be taken for the
    // new one.
    request.lines = 0;
    request.status = text_status::done;
    if (!request.buffer)
        request.status = text_status::no_buffer;
    else if (request.buffer_length < shortest_buffer)
        request.status = text_status::buffer_too_short;
    return request.status != text_status::done;
}

void post_message_text(const global_block& manager, nc_msg_text_req& request, nc_msg_text_req* copy)
{
    // Copied before posting, so the idle task finds a complete request. Failures to post are told
    // in the original, not in the copy.
    if (copy)
        *copy = request;
    if (!manager.message_fifo)
        tell_reason(request, "NcIdleTask ID zero: Text not possible");
    else if (const uint16_t status = postIdleMessage(manager, idle_job::message_text, &request, copy))
        tell_reason(request, "NcIdleTask message error: %u", status);
}

void message_text_export(MC_NC_LIST* list, nc_msg_text_req* request, uint16_t mode)
{
    enum : uint16_t
    {
        at_once,
        in_idle_task
    };
    global_block& manager = *static_cast<global_block*>(list);
    if (refuse_text_request(*request))
        return;
    switch (mode) {
    case at_once: message_text(manager, *request); break;
    // No copy is made here: the client must leave the request and its buffer alone until the
    // answer is there.
    case in_idle_task: post_message_text(manager, *request, nullptr); break;
    default: tell_reason(*request, "Invalid mode: %u", mode);
    }
}

} // namespace nc_manager
