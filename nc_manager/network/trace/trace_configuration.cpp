/*
 * Turns the XML text of a multi-axis trace into a mutrc_config, and trigger conditions from text
 * to event and back. read_xml_mtc_mutrc is the way in: it opens the text, finds the one active
 * configuration, and reads its Sampling element and then its Channels. The steps share one
 * nc_xml_scan, whose position each step leaves where the next expects it, so opening and closing
 * of elements must stay in balance. Functions returning Failed give true on an error, and the
 * first error ends the reading.
 */
#include "network/trace/trace_configuration.h"

#include "core/state/error_entry.h"
#include "core/state/object_search.h"
#include "core/xml/counted_text.h"
#include "error_numbers.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace nc_manager
{
namespace
{

constexpr size_t text_size = 80;

struct trigger_condition
{
    const char* name;
    uint16_t event;
};
// Used in both directions, by event_of and condition_text, so a condition added here can be read
// and written.
constexpr trigger_condition conditions[] = {
    {"ncOFF", trace_trigger::off},
    {"ncIN_WINDOW", trace_trigger::in_window},
    {"ncOUT_WINDOW", trace_trigger::out_of_window},
    {"ncABOVE_WINDOW", trace_trigger::above_window},
    {"ncBELOW_WINDOW", trace_trigger::below_window},
    {"ncENTRY", trace_trigger::at_entry},
};

std::string_view trimmed(std::string_view text)
{
    // Only spaces are cut, not tabs. For " ncENTRY " first is 1 and the last other character is at
    // 7, which gives the length 7 + 1 - 1 = 7.
    const size_t first = text.find_first_not_of(' ');
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(' ') + 1 - first);
}

/// -1 = unknown
int event_of(std::string_view name)
{
    for (const trigger_condition& condition : conditions) {
        if (condition.name == name)
            return condition.event;
    }
    return -1;
}

bool is_true(char* text)
{
    // Changes the caller's buffer, so the text can't be const. "true" and "True" count as well;
    // everything else is false.
    nc_strupr(text);
    return std::strcmp(text, "TRUE") == 0;
}

// Return false when the text is no number; an empty one is 0.
bool read_number(const char* text, float& number) { return *text == '\0' || nc_text_is_REAL(text, number); }
bool read_number(const char* text, uint16_t& number)
{
    // An empty text doesn't write the number. It is 0 only because the callers pass fields that
    // were cleared before.
    return *text == '\0' || nc_text_is_UINT(text, number);
}

/// Calls `take(name, value)` for each attribute of the element that was opened last, as long as it returns true.
template <typename Take>
Failed for_each_attribute(nc_xml_scan& scan, Take take)
{
    // Checked ahead of the loop, so no attribute is taken from an element that has a faulty one.
    if (!faulty_attribute(scan).empty())
        return true;
    char name[text_size];
    char value[text_size];
    // Both buffers are used again for each attribute, so `take` has to copy a value that it wants
    // to keep.
    while (nc_xmlAttrNext_GetData(scan, name, sizeof name, value, sizeof value) == 0)
        if (!take(std::string_view(name), value))
            return true;
    return false;
}

/// Opens the next child. Returns false when there is none.
bool open_child(nc_xml_scan& scan, char (&name)[text_size])
{
    return nc_xmlElOpenNext_GetName(scan, name, sizeof name) == 0;
}

/// Goes into the one configuration that is active and made for this trace.
Failed init_xml_mutrc_config(nc_xml_scan& scan, nc_err_rec& error)
{
    // Marks the place of the chosen configuration; a null start means that none has been found
    // yet.
    nc_xml_scan inside{};
    char element[text_size];
    while (open_child(scan, element)) {
        if (std::strcmp(element, "Configuration") == 0) {
            bool has_type = false, has_active = false, of_parameters = false, active = false;
            const Failed faulty = for_each_attribute(scan, [&](std::string_view name, char* value) {
                if (name == "Type") {
                    has_type = true;
                    of_parameters = std::strcmp(value, "PARID") == 0;
                } else if (name == "Active") {
                    has_active = true;
                    active = is_true(value);
                }
                return true;
            });
            // Both attributes are required of every Configuration element, even of one that would
            // be passed over.
            if (faulty || !has_type || !has_active)
                return refuse(error, error::mtc_configuration_invalid);
            if (of_parameters && active) {
                if (inside.start != nullptr)
                    return refuse(error, error::mtc_configuration_repeated);
                // A copy of the scan is a bookmark inside this element. The scan itself goes on
                // behind it, to find a second active configuration and faults in the rest of the
                // text.
                inside = scan;
            }
        }
        nc_xmlElClose(scan);
    }
    // The loop ends on any nonzero result of the scanner, so this check tells the proper end of
    // the text from a broken one.
    if (!is_whole(scan))
        return refuse(error, error::mtc_elements_invalid);
    if (inside.start == nullptr)
        return refuse(error, error::mtc_configuration_missing);
    // Goes back to the bookmark, so the next child to be opened is the first one inside the
    // configuration.
    scan = inside;
    return false;
}

bool read_trigger(const global_block& manager, nc_xml_scan& scan, mutrc_config& configuration,
                  nc_err_rec& error)
{
    uint16_t problem = error::mtc_elements_invalid;
    const Failed faulty = for_each_attribute(scan, [&](std::string_view name, char* value) {
        // Set anew for each attribute. Otherwise a wrong Delay after a good NcObject would be
        // reported as an invalid trigger object.
        problem = error::mtc_elements_invalid;
        if (name == "Delay")
            return read_number(value, configuration.trigger_delay);
        if (name == "Threshold")
            return read_number(value, configuration.threshold);
        if (name == "Window")
            return read_number(value, configuration.window);
        if (name == "NetTriggerDelay")
            return read_number(value, configuration.net_trigger_delay);
        if (name == "ID")
            return read_number(value, configuration.trigger_par_id);
        // An empty object name means no trigger object and is accepted, while an empty Condition
        // is refused below, as it names no event.
        if (name == "NcObject" && *value != '\0') {
            problem = error::mtc_trigger_object_invalid;
            configuration.trigger_structure = NcObject_for_NcObjectName(manager, value);
            return configuration.trigger_structure != nullptr;
        }
        if (name == "Condition") {
            problem = error::mtc_trigger_condition_invalid;
            const int event = ParIDTraceTrigger_EventValue_for_ConditionText(value);
            configuration.trigger_event = static_cast<uint16_t>(event);
            return event >= 0;
        }
        // Unknown attributes are ignored.
        return true;
    });
    return faulty && refuse(error, problem);
}

Failed read_sampling(const global_block& manager, nc_xml_scan& scan, mutrc_config& configuration,
                     nc_err_rec& error)
{
    const Failed faulty = for_each_attribute(scan, [&](std::string_view name, const char* value) {
        if (name == "SamplingTime")
            return read_number(value, configuration.sampling_time);
        // True for any other attribute, so only a bad number in the two known ones is an error.
        return name != "TracingTime" || read_number(value, configuration.tracing_time);
    });
    if (faulty)
        return refuse(error, error::mtc_elements_invalid);
    char element[text_size];
    // Trigger may be missing; the trigger fields then keep their cleared values. Any other child
    // is refused.
    while (open_child(scan, element)) {
        if (std::strcmp(element, "Trigger") != 0)
            return refuse(error, error::mtc_elements_invalid);
        if (read_trigger(manager, scan, configuration, error))
            return true;
        nc_xmlElClose(scan);
    }
    // Closes Sampling itself, so that the caller can open its neighbour Channels.
    nc_xmlElClose(scan);
    return false;
}

// The attributes of one Channel element, gathered before any is judged, because their order in the
// text is free and Traced decides whether the others matter.
struct channel_element
{
    char object[text_size] = "";
    uint16_t par_id = 0;
    // A bad number is only noted here; read_channels refuses it if the channel is traced.
    bool par_id_valid = true;
    bool traced = false;
    // Has to stay the last member. Its initializer fills the others, and members are initialized
    // in the order of declaration, so defaults placed after it would overwrite what was read.
    Failed faulty;

    explicit channel_element(nc_xml_scan& scan)
        : faulty(for_each_attribute(scan, [this](std::string_view name, char* value) {
              if (name == "Traced")
                  traced = is_true(value);
              else if (name == "ID")
                  par_id_valid = read_number(value, par_id);
              else if (name == "NcObject")
                  std::strcpy(object, value);
              return true;
          }))
    {}
};

Failed read_channels(const global_block& manager, nc_xml_scan& scan, mutrc_config& configuration,
                     nc_err_rec& error)
{
    constexpr uint32_t most = std::size(decltype(configuration.channel){});
    // Lives across the loop: a traced channel without an object name takes the object of the
    // traced channel before it. If the first names an axis and the second only an ID, both points
    // belong to that axis.
    nc_user_head* structure = nullptr;
    uint32_t count = 0;
    char element[text_size];
    while (open_child(scan, element)) {
        if (std::strcmp(element, "Channel") != 0)
            return refuse(error, error::mtc_elements_invalid);
        const channel_element channel(scan);
        if (channel.faulty)
            return refuse(error, error::mtc_elements_invalid);
        nc_xmlElClose(scan);
        // Comes before the object is looked up, so an untraced channel may name an unknown object
        // and doesn't pass its object on to later channels.
        if (!channel.traced)
            continue;
        if (!channel.par_id_valid)
            return refuse(error, error::mtc_elements_invalid);
        if (channel.object[0] != '\0') {
            structure = NcObject_for_NcObjectName(manager, channel.object);
            if (structure == nullptr)
                return refuse(error, error::mtc_channel_object_invalid);
        }
        // Takes up no entry, but the object it named still holds for the channels after it.
        if (channel.par_id == 0)
            continue;
        // Tested only when another point would be stored, so a full array followed by untraced
        // channels is accepted.
        if (count == most)
            return refuse(error, error::mtc_too_many_points, most);
        configuration.channel[count++] = {.user_structure = structure, .par_id = channel.par_id};
    }
    return false;
}

Failed read_xml_mutrc_config(const global_block& manager, nc_xml_scan& scan, mutrc_config& configuration,
                             nc_err_rec& error)
{
    char element[text_size];
    // The order is fixed: Sampling has to be the first child and Channels the next.
    if (!open_child(scan, element) || std::strcmp(element, "Sampling") != 0)
        return refuse(error, error::mtc_elements_invalid);
    if (read_sampling(manager, scan, configuration, error))
        return true;
    if (!open_child(scan, element) || std::strcmp(element, "Channels") != 0)
        return refuse(error, error::mtc_elements_invalid);
    return read_channels(manager, scan, configuration, error);
}

} // namespace

nc_user_head* NcObject_for_NcObjectName(const global_block& manager, const char* name)
{
    const nc_depl_rec* const end = manager.deployment + manager.deployment_count;
    // The first record with exactly this name wins; upper and lower case differ. The cast gives
    // both ends of the range the same type, which std::find_if needs.
    const nc_depl_rec* const found = std::find_if(
        static_cast<const nc_depl_rec*>(manager.deployment), end, [name](const nc_depl_rec& record) {
            // Records without an object are passed over, so the result below can be dereferenced.
            return record.object != nullptr && std::string_view(record.name) == name;
        });
    return found != end ? program_structure(*found->object) : nullptr;
}

int ParIDTraceTrigger_EventValue_for_ConditionText(const char* text)
{
    const std::string_view condition = text;
    const size_t plus = condition.find('+');
    const int first = event_of(trimmed(condition.substr(0, plus)));
    // ncENTRY only adds to a window and is no condition alone. Unknown names are already -1.
    if (plus == condition.npos)
        return first == trace_trigger::at_entry ? -1 : first;
    // A window and its entry, in either order.
    const int second = event_of(trimmed(condition.substr(plus + 1)));
    // Takes the part that isn't ncENTRY, so "ncENTRY+ncIN_WINDOW" gives 24 too.
    const int window = first == trace_trigger::at_entry ? second : first;
    // Exactly one part must be ncENTRY, which rules out two windows as well as ncENTRY twice. An
    // unknown name fails the second test, being -1.
    const bool valid = (first == trace_trigger::at_entry) != (second == trace_trigger::at_entry) &&
                       window >= trace_trigger::in_window;
    return valid ? window + trace_trigger::at_entry : -1;
}

bool condition_text(uint16_t event, char (&text)[32])
{
    for (const trigger_condition& condition : conditions) {
        const bool is_window = condition.event >= trace_trigger::in_window;
        // Undoes the sum made when reading: 24 matches ncIN_WINDOW here and is written as
        // "ncIN_WINDOW+ncENTRY", which the reader accepts without spaces.
        const bool at_entry = is_window && event == condition.event + trace_trigger::at_entry;
        if (event != condition.event && !at_entry)
            continue;
        std::snprintf(text, sizeof text, "%s%s", condition.name, at_entry ? "+ncENTRY" : "");
        // ncENTRY alone is in the table but is no event by itself, so the result is false although
        // text has been filled.
        return event != trace_trigger::at_entry;
    }
    return false;
}

Failed init_xml_mtc(const char* text, uint32_t length, nc_err_rec& error, nc_xml_scan& scan)
{
    // A null text is refused before the scanner sees it.
    if (text == nullptr || nc_xmlMemOpen(text, length, &scan, sizeof scan) == nullptr)
        return refuse(error, error::xml_init_failed);
    char root[text_size];
    if (!open_child(scan, root))
        return refuse(error, error::mtc_without_xml);
    return std::strcmp(root, "Trace") != 0 && refuse(error, error::mtc_elements_invalid);
}

Failed read_xml_mtc_mutrc(const global_block& manager, const char* text, uint32_t length,
                          mutrc_config& configuration, nc_err_rec& error)
{
    nc_xml_scan scan;
    // Attributes missing in the text and channels beyond the last one read keep these cleared
    // values. The caller's old configuration is gone even if reading fails.
    configuration = {};
    // Each step runs only if the one before it succeeded, so error holds the reason of the first
    // failure.
    return init_xml_mtc(text, length, error, scan) || init_xml_mutrc_config(scan, error) ||
           read_xml_mutrc_config(manager, scan, configuration, error);
}

} // namespace nc_manager
