#include "entrances/web/error_answers.h"

#include "core/state/locks.h"
#include "core/texts/message_text.h"
#include "core/texts/text_element.h"
#include "core/xml/counted_text.h"
#include "nc_object.h"

#include <cstdio>
#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

nc_err_entry now(const global_block& manager, const nc_err_rec& record)
{
    uint32_t time[2] = {};
    if (manager.functions.siosClockGetTime)
        manager.functions.siosClockGetTime(time);
    return {.rec = record, .seconds = time[0], .nanoseconds = time[1]};
}

void add_time(XmlText& xml, const global_block& manager, const nc_err_entry& entry)
{
    if ((entry.seconds == 0 && entry.nanoseconds == 0) || !manager.functions.DT_TO_DTStructure)
        return;
    DTStructure time{};
    manager.functions.DT_TO_DTStructure(entry.seconds, &time);
    xml.format("%04u-%02u-%02uT%02u:%02u:%02u.%06lu", time.year, time.month, time.day, time.hour, time.minute,
               time.second, static_cast<unsigned long>(entry.nanoseconds / 1000));
}

constexpr unsigned list_length = std::size(nc_error_fifo{}.entry);

/// Copies the list, which may grow meanwhile, and answers how many of its errors are pending.
unsigned copy_errors(const global_block& manager, const nc_object& object, nc_error_fifo& copy)
{
    const CriticalSectionGuard guard(manager.global_data);
    copy = object.error_fifo;
    const nc_err_summary& summary = *object.message_part;
    return summary.errors + summary.warnings + summary.fb_errors;
}

/// Returns an error of the list; age 0 is the newest. Errors that have been acknowledged stay in the list until their
/// place is taken.
const nc_err_entry& error_by_age(const nc_error_fifo& errors, unsigned age)
{
    const unsigned next = (errors.ring.write_offset - sizeof(nc_fifo)) / sizeof(nc_err_entry);
    return errors.entry[(next + 2 * list_length - 1 - age) % list_length];
}

template <size_t Size>
void set_text(char (&text)[Size], const char* source)
{
    text_string_copy(source, std::strlen(source), text, Size);
}

} // namespace

const error_texts& HvcMotion_CreateErrorText(global_block& manager, const nc_err_rec& record)
{
    web_state& web = *manager.diagnostics.web;
    const auto& line = web.text_lines;
    nc_msg_text_req request{.format = text_format::terminated_lines,
                            .columns = sizeof line[0],
                            .buffer_length = sizeof line,
                            .buffer = web.text_lines[0],
                            .record = &record};
    set_text(request.text_module, built_in_texts);
    message_text(manager, request);

    error_texts& texts = web.texts;
    texts = {};
    // An error whose information is a value of its parameter names the parameter also when it has none.
    const unsigned error_line = record.par_id != 0 || request.lines > 2 ? 1 : 0;
    if (request.lines <= error_line) { // the buffer says why there is no text
        set_text(texts.number, line[0]);
        return texts;
    }
    if (record.par_id != 0)
        set_text(texts.par_id, line[0]);
    set_text(texts.number, line[error_line]);
    if (request.lines > error_line + 1)
        set_text(texts.info, line[error_line + 1]);
    return texts;
}

void HvcMotion_CreateXmlErrorRecord(XmlText& xml, const global_block& manager, const nc_err_entry& entry,
                                    const error_texts& texts, const char* acknowledged)
{
    xml.format("<ErrorRecord ParID=\"%u\" Number=\"%u\" Text_ParID=\"", entry.rec.par_id, entry.rec.number);
    xml.add_value(texts.par_id);
    xml.add("\" Text_Number=\"");
    xml.add_value(texts.number);
    xml.add("\" Text_Info=\"");
    xml.add_value(texts.info);
    xml.format("\" Acknowledged=\"%s\" Time=\"", acknowledged);
    add_time(xml, manager, entry);
    xml.add("\" />");
}

void HvcMotion_CreateXmlErrorList(XmlText& xml, global_block& manager, const nc_depl_rec& deployed)
{
    xml.add("<HVC_Motion_ErrorList Name=\"");
    xml.add(deployed.name);
    xml.add("\">");
    const uint32_t empty = xml.length();
    nc_error_fifo& errors = manager.diagnostics.web->errors_read;
    const unsigned pending = copy_errors(manager, *deployed.object, errors);
    for (unsigned age = 0; age < list_length; ++age) {
        const nc_err_entry& entry = error_by_age(errors, age);
        if (entry.rec.number != 0)
            HvcMotion_CreateXmlErrorRecord(xml, manager, entry, HvcMotion_CreateErrorText(manager, entry.rec),
                                           age < pending ? "0" : "1");
    }
    if (xml.length() == empty)
        xml.add(" ");
    xml.add("</HVC_Motion_ErrorList>");
}

void create_error_answer(global_block& manager, web_state& web, const nc_err_rec& error, uint32_t action,
                         answer_text& answer)
{
    HvcMotion_CreateErrorText(manager, error);
    error_texts& texts = web.texts;
    if (texts.info[0] == '\0')
        std::snprintf(texts.info, sizeof texts.info, "actionID: 0x%08lX", static_cast<unsigned long>(action));
    XmlText xml;
    xml.add("<HVC_Motion_ErrorList Name=\"\"> ");
    HvcMotion_CreateXmlErrorRecord(xml, manager, now(manager, error), texts, "");
    xml.add(" </HVC_Motion_ErrorList>");
    const uint32_t number = action & ~only_release;
    answer_text& kept = web.error_answer[number <= last_web_action ? number : 0];
    release(kept);
    xml.finish(kept);
    answer = kept;
}

} // namespace nc_manager
