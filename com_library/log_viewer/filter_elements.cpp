/*
 * Parses a filter text such as "Severity=ERROR,StatusID=3-7" and tests log entries against it. The
 * text is split at commas, and each item's tag picks the element that stores its value. Values of
 * one tag are alternatives, while different tags must all agree.
 */
#include "log_viewer/filter_elements.h"

#include "com_types.h"
#include "logging/log.h"
#include "runtime/status.h"

#include <algorithm>
#include <cstdlib>

namespace vorta
{
namespace
{

using llvm::StringRef;

constexpr unsigned most_items = 100; ///< the last one keeps the rest of the text, commas and all

/// By the severity of a status word. They are not the names that `Status` gives.
constexpr const char* severity_names[] = {"SUCCESS", "INFORMATIONAL", "WARNING", "ERROR"};

/// Returns the value when the whole text is a decimal number.
std::optional<long> numberIn(StringRef text)
{
    // `strtol` needs a terminated text, which a `StringRef` doesn't promise.
    const std::string terminated = text.str();
    char* end = nullptr;
    const long number = std::strtol(terminated.c_str(), &end, 10);
    // In "12a" the parse stops at the "a", so `*end` isn't zero and the text is no number.
    return text.empty() || *end ? std::nullopt : std::optional(number);
}

} // namespace

void FilterNumber::clear()
{
    range_.reset();
    values_.clear();
}

const char* FilterNumber::add(StringRef value)
{
    const bool hasSign = value.size() > 1 && value.front() == '-';
    // A leading minus is a sign, not a range: the search then starts at index 1. So "-5" is a
    // single value, "3-7" a range, and "-5--2" splits at index 2 into "-5" and "-2".
    if (const size_t dash = value.find('-', hasSign ? 1 : 0); dash != StringRef::npos)
        return setRange_(value.take_front(dash), value.drop_front(dash + 1));
    const std::optional<long> number = numberIn(value);
    if (!number)
        return "invalid value (not a number)";
    values_.push_back(*number);
    return nullptr;
}

const char* FilterNumber::setRange_(StringRef minimumText, StringRef maximumText)
{
    if (maximumText.empty())
        return "invalid range, missing max value";
    const std::optional<long> minimum = numberIn(minimumText);
    const std::optional<long> maximum = numberIn(maximumText);
    if (!minimum || !maximum)
        return "invalid range, min or max is not a numbe";
    if (*maximum < *minimum)
        return "invalid range, min is grater than max";
    // A later range replaces this one, whereas single values add up.
    range_ = Range{*minimum, *maximum};
    return nullptr;
}

bool FilterNumber::accepts(long number) const
{
    if (range_ && (number < range_->minimum || number > range_->maximum))
        return false;
    return values_.empty() || std::ranges::find(values_, number) != values_.end();
}

const char* FilterText::add(StringRef value)
{
    texts_.push_back(value.str());
    return nullptr;
}

bool FilterText::accepts(const char* name) const
{
    // The test for NULL has to precede the search, which compares strings with `name`.
    return texts_.empty() || (name && std::find(texts_.begin(), texts_.end(), name) != texts_.end());
}

std::array<FilterElement*, 5> FilterElements::all_()
{
    return {&errorNumber_, &statusId_, &facility_, &severity_, &component_};
}

long FilterElements::parse(StringRef text)
{
    // Clearing comes before parsing, so even a text that fails has dropped the previous filter.
    for (FilterElement* element : all_())
        element->clear();
    for (unsigned count = 1; !text.empty(); ++count) {
        const auto [item, rest] = count < most_items ? text.split(',') : std::pair(text, StringRef());
        if (const char* error = addItem_(item)) {
            Log::event(vtCOM_ERR_WRONG_FILTER_STRING, "VtComLoggerUI").attach(error).send();
            return vtCOM_ERR_WRONG_FILTER_STRING;
        }
        text = rest;
    }
    return vtCOM_NO_ERROR;
}

/// Returns what is wrong with the item, or NULL.
const char* FilterElements::addItem_(StringRef item)
{
    // Stray commas, as in "A,,B", are harmless.
    if (item.empty())
        return nullptr;
    // An item without a tag is short for a component name.
    if (!item.contains('='))
        return numberIn(item) ? "single string without tag should be a component name and not a number"
                              : component_.add(item);
    const auto [tag, value] = item.split('=');
    if (value.contains('='))
        return "expected (,) or (-) after value, found (=)";
    for (FilterElement* element : all_())
        if (element->compareTag(tag))
            return element->add(value);
    return "tag name not valid";
}

bool FilterElements::acceptsStatus(long word) const
{
    const Status status(word);
    // `ErrorNumber` sees only the code inside the status word, `StatusID` the whole word. The
    // severity is an index into the four names above.
    return errorNumber_.accepts(status.code()) && statusId_.accepts(word) &&
           facility_.accepts(status.facilityByName()) && severity_.accepts(severity_names[status.severity()]);
}

} // namespace vorta
