// Texts of the events that the controller's components report.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "event_log.h"
#include "runtime/event_records.h"
#include "runtime/platform_call.h"

namespace platform
{
namespace
{

struct EventText
{
    // Compared as a whole, with the severity bits, so the same event with another severity needs
    // an entry of its own.
    uint32_t id;
    /// %1, %2, ... stand for the attached values. Most events have a status, a cause or "-" as their first.
    const char* text;
};

// Searched from the front, so the order is free, but of two entries with the same id only the
// first would be found. A text may leave values out: many begin with %2 and do not show the first.
constexpr EventText event_texts[] = {
    {0x409003E7, "%1"},
    {0x40900407, "Version of package %1: %2"},
    {0x4090040F, "Version of package %1: %2"},
    {0x40900410, "Version of package %1: %2"},
    {0x80900415, "Assertion failed: %1"},
    {0xC09003E9, "Service '%2' is missing"},
    {0xC09003F1, "Registry '%2' could not be created"},
    {0xC09003F2, "Server ended"},
    {0xC09003F3, "Component could not be attached: status %1, child '%2', parent '%3'"},
    {0xC09003F5, "Connection could not be removed: status %1"},
    {0xC09003F7, "Name '%2' is already in use in '%3'"},
    {0xC09003FA, "Faceplate was refused"},
    {0xC09003FB, "Wrong revision of a table: expected %2, found %3"},
    {0xC0900414, "Out of memory"},
    {0xC09005E6, "Directory could not be read: status %1, device '%2'"},
    {0xC090060A, "Element '%2' was skipped"},
    {0xC0900636, "Property is incomplete"},
    {0xC0900637, "Data type '%2' is unknown"},
    {0xC0900638, "Element '%2' is unknown"},
    {0xC0900641, "Name of a variable is missing: status %1"},
    {0xC0910005, "Link is no registry"},
    {0xC0910100, "Component could not be linked: status %1, child '%2', parent '%3'"},
    {0xC0910101, "File could not be read or written: status %1, file '%2', device '%3'"},
    {0xC0910107, "Error in the filter: %2"},
    {0xC0910A00, "Error of a client: code %2, '%3'"},
    {0xC0910A04, "Object '%2' is not active"},
    {0xC0910A05, "Method '%3' of object '%2' has thrown an exception: %4"},
};

// "Service '%2' is missing" with the values "-" and "200" becomes "Service '200' is missing".
// Inserted values are not searched for placeholders themselves.
std::string fill_in(const char* text, const std::vector<std::string>& values)
{
    std::string filled;
    for (; *text != '\0'; ++text) {
        // At the last character `text[1]` is the NUL, still inside the string. Anything below '1'
        // wraps to a huge number, so the single test against 9 lets only the digits 1 to 9
        // through. Just one digit counts: %12 is value 1 followed by a 2.
        const auto number = static_cast<size_t>(text[1] - '1');
        if (*text == '%' && number < 9) {
            // A placeholder without a value shows "-", so too few values do no harm.
            filled += number < values.size() ? values[number] : "-";
            // Steps onto the digit; the loop then steps past it.
            ++text;
        } else
            filled += *text;
    }
    return filled;
}

} // namespace

std::string event_text(uint32_t event_id, const std::vector<std::string>& values)
{
    const auto* known = std::find_if(std::begin(event_texts), std::end(event_texts),
                                     [&](const EventText& entry) { return entry.id == event_id; });
    if (known != std::end(event_texts))
        return fill_in(known->text, values);
    // An unknown event 0x12345678 with the values a and b gives "0x12345678 a b".
    char id[16];
    std::snprintf(id, sizeof id, "0x%08X", static_cast<unsigned>(event_id));
    std::string text = id;
    for (const std::string& value : values)
        text += " " + value;
    return text;
}

} // namespace platform

using namespace platform;

void* evdescInitializeProvider(uint32_t)
{
    PLATFORM_CALL(evdescInitializeProvider);
    // Only its address matters, as a handle that is not null; every call returns the same one.
    static char provider;
    return &provider;
}

void evdescDeInitializeProvider(void*) { PLATFORM_CALL_ELSE(evdescDeInitializeProvider, return ); }

// Returns the number of characters without the NUL, or -1 when there is no room for at least one
// character and the NUL.
int32_t evdescGetFromEventId(void*, char* buffer, uint32_t size, int32_t id, const char*, const void* data,
                             uint32_t length, uint32_t)
{
    PLATFORM_CALL_ELSE(evdescGetFromEventId, return -1);
    if (buffer == nullptr || size < 2)
        return -1;
    // Without data the list of values is empty, and each placeholder in the text becomes "-".
    const std::string text = event_text(static_cast<uint32_t>(id), blob_values(data, length));
    // A longer text is cut: a buffer of 10 bytes gets at most 9 characters.
    const size_t count = std::min<size_t>(text.size(), size - 1);
    std::memcpy(buffer, text.data(), count);
    buffer[count] = '\0';
    return static_cast<int32_t>(count);
}
