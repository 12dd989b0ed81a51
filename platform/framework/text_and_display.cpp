#include "framework/text_and_display.h"

#include "framework/framework_status.h"

#include <algorithm>
#include <cstring>

namespace platform
{

void TextService::set(const std::string& name_space, const std::string& id, const std::string& language,
                      std::string text)
{
    texts_[{name_space, id, language}] = std::move(text);
}

long TextService::getText(llvm::StringRef name_space, llvm::StringRef id, llvm::StringRef language,
                          vorta::ITextObserver& observer)
{
    const auto text = texts_.find({name_space.str(), id.str(), language.str()});
    return text == texts_.end() ? framework_status::text_missing : observer.onText(text->second);
}

long TextService::formatText(llvm::StringRef text, llvm::StringRef, vorta::ITextObserver& observer)
{
    return observer.onText(text);
}

long TextService::formatTextWithArguments(llvm::StringRef text, llvm::StringRef, unsigned long,
                                          vorta::ITextObserver& observer, vorta::ITextArgumentProvider&)
{
    return observer.onText(text);
}

const std::vector<Unit>* DisplayService::find(llvm::StringRef id) const
{
    const auto units = units_.find(id.str());
    return units == units_.end() || units->second.empty() ? nullptr : &units->second;
}

long DisplayService::formatDatapoint(double value, llvm::StringRef unit_id, unsigned long units,
                                     unsigned long, vorta::DisplayRecord* record)
{
    *record = {
        .value = value, .decimal_places = -1, .minimum_integer_digits = -1, .maximum_integer_digits = -1};
    const std::vector<Unit>* by_system = find(unit_id);
    if (!by_system)
        return framework_status::unit_unknown;
    const Unit& unit = (*by_system)[std::min<size_t>(units, by_system->size() - 1)];
    record->value = value * unit.factor;
    record->unit_present = true;
    std::strncpy(record->unit_code, unit.code.c_str(), sizeof record->unit_code - 1);
    record->unit_text = unit.text.c_str();
    record->maximum_present = unit.maximum.has_value();
    record->maximum = unit.maximum.value_or(0);
    record->minimum_present = unit.minimum.has_value();
    record->minimum = unit.minimum.value_or(0);
    record->decimal_places = unit.decimal_places;
    record->minimum_integer_digits = unit.minimum_integer_digits;
    record->maximum_integer_digits = unit.maximum_integer_digits;
    return 0;
}

long DisplayService::convertDatapoint(double value, llvm::StringRef unit_id, const char* unit_code,
                                      const char*, unsigned long, double* out)
{
    if (const std::vector<Unit>* by_system = find(unit_id))
        for (const Unit& unit : *by_system)
            if (unit_code && unit.code == unit_code) {
                *out = value / unit.factor;
                return 0;
            }
    return framework_status::unit_unknown;
}

} // namespace platform
