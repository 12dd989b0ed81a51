/// What the web diagnostics keep between two requests: the objects that they show, the answers that their clients still
/// read, and a trace of their own.
#pragma once

#include "core/state/manager_records.h"
#include "entrances/web/xml_text.h"
#include "network/trace/multi_axis_trace.h"
#include "web_request.h"

#include <cstdint>

namespace nc_manager
{

inline constexpr uint32_t last_web_action = 12;
/// Added to the number of an action: its last answer is given back, nothing else is done.
inline constexpr uint32_t only_release = 0x80000000;

/// An axis or virtual axis. Its address is the ident under which clients know it, so it stays where it is.
struct listed_object
{
    const nc_depl_rec* deployed;
    answer_text axis_information;
    answer_text errors;
};
static_assert(sizeof(listed_object) == 20);

/// Texts of one error in English, each cut to its room.
struct error_texts
{
    char par_id[128];
    char number[128];
    char info[128];
};

struct web_state
{
    uint32_t object_count;
    listed_object* object; ///< 0 until the list has been asked for

    // By action: a client may still read the answer of one while another is served.
    answer_text answer[last_web_action + 1];       ///< those that don't belong to a single object
    answer_text error_answer[last_web_action + 1]; ///< [0] for actions that don't exist

    // The diagnostics' own trace.
    nc_object trace_object;
    multi_axis_trace trace;
    uint8_t trace_configured;
    char trace_module[12]; ///< from which it was configured

    // Working memory: the stack of the task is small.
    char text_lines[4][200];
    error_texts texts;
    nc_error_fifo errors_read;
    mutrc_config configuration_read;

    // A failed installation: every request is answered with its number, the first one also writes the lines.
    uint16_t init_error;
    uint8_t lines_written;
    char line[2][80];
};

/// A request while it is served.
struct web_call
{
    global_block& manager;
    web_state& web;
    listed_object* object; ///< 0 = all
    const web_request& request;
    nc_err_rec error{};

    void refuse(uint16_t number, uint32_t info = 0) { error = {.number = number, .info = info}; }
};

inline uint32_t ident_of(const listed_object& object)
{
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(&object));
}

} // namespace nc_manager
