// Traces of the web diagnostics: the network trace is saved, a parameter trace of their own is configured and run.

#include "actions.h"
#include "core/state/packed_date.h"
#include "core/xml/counted_text.h"
#include "data_module.h"
#include "entrances/actions/action_dispatcher.h"
#include "entrances/web/error_answers.h"
#include "entrances/web/request_text.h"
#include "entrances/web/web_actions.h"
#include "error_numbers.h"
#include "network/trace/trace_commands.h"
#include "network/trace/trace_configuration.h"
#include "network/transfer/data_modules.h"
#include "network/transfer/data_objects.h"
#include "network/transfer/transfer_jobs.h"

#include <cstdio>
#include <cstring>

namespace nc_manager
{
namespace
{

/// A module name with room for one character too many.
using module_name = char[12];

/// Returns true when it is refused.
bool check_module_name(web_call& call, const module_name& name)
{
    constexpr size_t longest = 10;
    if (name[0] == '\0') {
        call.refuse(error::web_module_name_missing);
        return true;
    }
    if (std::strlen(name) > longest) {
        call.refuse(error::web_module_name_too_long);
        return true;
    }
    return false;
}

struct configuration_request
{
    char file_name[80] = "";
    module_name module = "";
    uint32_t length = 0;
    uint32_t address = 0;
};

/// A name that fills its room may have been cut inside an entity such as "&amp;"; it then ends before that.
template <size_t Size>
void drop_cut_entity(char (&name)[Size])
{
    char* const entity = std::strrchr(name, '&');
    if (std::strlen(name) == Size - 1 && entity != nullptr && std::strchr(entity, ';') == nullptr)
        *entity = '\0';
}

/// Returns true when it is refused.
bool read_request(web_call& call, configuration_request& request)
{
    nc_xml_scan scan;
    if (HvcMotionAction_InitParseXmlInput(call, scan, "HVC_Motion_CreateParTraceConfig"))
        return true;
    read_attributes(scan, {{"FileName", request.file_name, sizeof request.file_name},
                           {"KqModName", request.module, sizeof request.module},
                           {.name = "DataLen", .number = &request.length},
                           {.name = "DataAddress", .number = &request.address}});
    drop_cut_entity(request.file_name);
    if (request.file_name[0] == '\0')
        call.refuse(error::web_file_name_missing);
    else if (check_module_name(call, request.module))
        return true;
    else if (request.length == 0)
        call.refuse(error::web_data_length_invalid);
    else if (request.address == 0)
        call.refuse(error::web_data_address_invalid);
    return call.error.number != 0;
}

/// The configuration with the name of its file behind the first element. The name is a value of another XML text and not
/// decoded: only what would end the attribute is escaped.
bool describe_file(web_call& call, const configuration_request& request, answer_text& described)
{
    constexpr uint32_t most_bytes = 10240;
    const auto* const text = reinterpret_cast<const char*>(static_cast<uintptr_t>(request.address));
    if (request.length > most_bytes) {
        call.refuse(error::web_data_length_invalid);
        return true;
    }
    nc_xml_scan scan;
    if (init_xml_mtc(text, request.length, call.error, scan))
        return true;
    const char* const behind_root = nc_xmlElAct_PtrAfterLineEnd(scan);
    if (behind_root == nullptr) {
        call.refuse(error::mtc_elements_invalid);
        return true;
    }
    XmlText xml;
    xml.add({text, static_cast<size_t>(behind_root - text)});
    xml.add(" <FileDescription Name=\"");
    for (const char* next = request.file_name; *next != '\0'; ++next)
        xml.add(*next == '"' ? "&quot;" : *next == '<' ? "&lt;" : std::string_view(next, 1));
    xml.add("\" />");
    xml.add({behind_root, static_cast<size_t>(text + request.length - behind_root)});
    if (xml.length() > most_bytes || xml.finish(described)) {
        call.refuse(error::web_memory_failed);
        return true;
    }
    return false;
}

bool has_errors(const nc_err_summary& summary)
{
    return summary.errors + summary.warnings + summary.fb_errors != 0;
}

/// The trace is commanded like any other object.
void act(web_call& call, uint16_t action)
{
    if (const uint16_t status = HvcMotion_ncaction_hw(&call.web.trace_object, ncTRACE, action))
        call.refuse(error::web_action_failed, status);
}

} // namespace

par_trace_status HvcMotion_ParTraceStatus(const global_block& manager)
{
    if (manager.active_trace == 0)
        return par_trace_status::idle;
    if (manager.trace_stop_requested)
        return par_trace_status::stopping;
    const nc_object* const own = manager.diagnostics.trace_object;
    return own != nullptr && manager.active_trace == own->channel + 1 ? par_trace_status::own_running
                                                                      : par_trace_status::other_running;
}

const char* trace_module_name(const web_state& web) { return web.trace_configured ? web.trace_module : "-"; }

void HvcMotionAction_SaveNetTrace(web_call& call, XmlText&)
{
    TraceSaveRecord save{.storage_kind = storage_kind::data_module};
    nc_KqModDefaultNameDateTimeKey(save.name, sizeof save.name, "$h");
    rzt_cmd_save_network_trace(call.manager, call.error, save);
}

void HvcMotionAction_CreateParTraceConfig(web_call& call, XmlText&)
{
    configuration_request request;
    answer_text described{};
    if (read_request(call, request) || describe_file(call, request, described))
        return;
    nc_data_module_req module{.module_type = data_module_type::multi_axis_trace_config,
                              .version = usual_module_version,
                              .length = described.length,
                              .data = described.text};
    std::snprintf(module.name, sizeof module.name, "%s", request.module);
    rzt_cmd_create_datmo(call.manager, call.error, module);
    release(described);
}

void HvcMotionAction_LoadParTraceConfig(web_call& call, XmlText&)
{
    nc_xml_scan scan;
    module_name name = "";
    if (HvcMotionAction_InitParseXmlInput(call, scan, "HVC_Motion_LoadParTraceConfig"))
        return;
    read_attributes(scan, {{"KqModName", name, sizeof name}});
    if (check_module_name(call, name))
        return;
    if (call.manager.active_trace == call.web.trace_object.channel + 1) {
        call.refuse(error::web_trace_started_by_web);
        return;
    }
    object_data text;
    mutrc_config& configuration = call.web.configuration_read;
    configuration = {};
    if (nc_get_datobj_data(call.manager, {.name = name, .nc_type = data_module_type::multi_axis_trace_config},
                           text, call.error) ||
        read_xml_mtc_mutrc(call.manager, reinterpret_cast<const char*>(text.data), text.length, configuration,
                           call.error))
        return;
    call.web.trace.config = configuration;
    call.web.trace_configured = 1;
    std::snprintf(call.web.trace_module, sizeof call.web.trace_module, "%.10s", name); // checked: no longer
}

void HvcMotionAction_StartParTrace(web_call& call, XmlText&)
{
    const uint8_t active = call.manager.active_trace;
    if (!call.web.trace_configured)
        call.refuse(error::web_trace_not_configured);
    else if (active != 0)
        call.refuse(active == call.web.trace_object.channel + 1 ? error::web_trace_started_by_web
                                                                : error::web_trace_started_by_application);
    else
        act(call, ncSTART_AND_SAVE);
}

void HvcMotionAction_StopParTrace(web_call& call, XmlText&) { act(call, ncSTOP); }

void HvcMotionAction_GetParTraceInfo(web_call& call, XmlText& answer)
{
    nc_object& object = call.web.trace_object;
    const nc_err_summary& summary = call.web.trace.message;
    answer.add("<HVC_Motion_ParTraceInfo KqModName=\"");
    answer.add_value(trace_module_name(call.web));
    answer.format("\" TraceStatus=\"%u\" TraceError=\"%u\">",
                  static_cast<unsigned>(HvcMotion_ParTraceStatus(call.manager)), has_errors(summary));
    constexpr unsigned most_errors =
        std::size(nc_error_fifo{}.entry) + 1; // one more tells that some were lost
    for (unsigned i = 0; i < most_errors && has_errors(summary); ++i) {
        const nc_err_entry oldest{.rec = summary.shown};
        HvcMotion_CreateXmlErrorRecord(answer, call.manager, oldest,
                                       HvcMotion_CreateErrorText(call.manager, oldest.rec), "");
        if (HvcMotion_ncaction_hw(&object, ncMESSAGE, ncACKNOWLEDGE) != action_status::accepted)
            break;
    }
    answer.add("</HVC_Motion_ParTraceInfo>");
}

} // namespace nc_manager
