#include "configuration/older_sections.h"

#include "text/text_functions.h"

#include <llvm/ADT/StringExtras.h>

namespace vorta::ConfigManager
{
namespace
{

using llvm::StringRef;

constexpr size_t longest_group_suffix = 10; ///< bytes
constexpr int highest_right = 100;

/// Returns whether the text begins with digits and a closing bracket.
bool beginsWithIndex(StringRef text)
{
    const StringRef digits = text.take_while(llvm::isDigit);
    return !digits.empty() && text.drop_front(digits.size()).startswith("]");
}

/// Returns at most `size` bytes from the front of a UTF-8 text, and never half a character.
StringRef wholeCharacters(StringRef text, size_t size)
{
    const auto continuesCharacter = [](char byte) { return (byte & 0xC0) == 0x80; };
    while (size > 0 && size < text.size() && continuesCharacter(text[size]))
        --size;
    return text.take_front(size);
}

/// Returns the number of a right, or 0 when there is no right of that number. Every character counts as a digit, also
/// one that is none.
int getNumber_(StringRef digits)
{
    int number = 0;
    for (const char digit : digits) {
        number = number * 10 + (digit - '0');
        if (number < 0 || number > highest_right)
            return 0;
    }
    return number;
}

/// Returns the name of an item: "[11]".
llvm::SmallString<8> printNumber_(int index)
{
    llvm::SmallString<8> name("[");
    appendNumber(name, index, 10);
    name += "]";
    return name;
}

} // namespace

bool AlarmPlugin::applyToSection(const char* section, const char** newSection)
{
    if (StringRef(section) != "DefaultAlarm" && StringRef(section) != "UserAlarm")
        return false;
    oldSection_ = section;
    *newSection = "Alarms";
    return true;
}

void AlarmPlugin::onSectionStart(IConfigAccessor& accessor)
{
    ConfigDefaultPlugin::onSectionStart(accessor);
    accessor.beginGroup(oldSection_);
}

void AlarmPlugin::onSectionEnd() { accessor().endGroup(); }

void AlarmPlugin::onGroupStart(const char* name, unsigned level)
{
    ConfigDefaultPlugin::onGroupStart(name, level);
    if (StringRef index = name; index.consume_front("Alarm[") && beginsWithIndex(index))
        ConfigDefaultPlugin::onProperty("ID", ConfigDataTypesEnum::UDINT, index.data());
}

bool UserPlugin::applyToSection(const char* section, const char** newSection)
{
    return StringRef(section) == "Groups" && ConfigDefaultPlugin::applyToSection(section, newSection);
}

void UserPlugin::onGroupStart(const char* name, unsigned level)
{
    StringRef suffix = name;
    if (!suffix.consume_front("Group#"))
        return ConfigDefaultPlugin::onGroupStart(name, level);
    llvm::SmallString<32> newName("DefGroup#");
    newName += wholeCharacters(suffix, longest_group_suffix);
    ConfigDefaultPlugin::onGroupStart(newName.c_str(), level);
}

void UserPlugin::onProperty(const char* name, ConfigDataTypesEnum type, const char* value)
{
    StringRef rest = name;
    if (rest == "ftp" || rest == "vortafp")
        return;
    if (!rest.consume_front("right"))
        return ConfigDefaultPlugin::onProperty(name, type, value);
    if (const int right = getNumber_(rest)) {
        accessor().beginGroup("rights");
        ConfigDefaultPlugin::onProperty(printNumber_(right - 1).c_str(), type, value);
        accessor().endGroup();
    }
}

} // namespace vorta::ConfigManager
