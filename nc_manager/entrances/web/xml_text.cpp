#include "entrances/web/xml_text.h"

#include "core/runtime/platform_functions.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace nc_manager
{
namespace
{

/// Markup in a value; 0 = the character stands for itself.
const char* entity_of(char character)
{
    switch (character) {
    case '&': return "&amp;";
    case '<': return "&lt;";
    case '>': return "&gt;";
    case '"': return "&quot;";
    case '\'': return "&apos;";
    default: return nullptr;
    }
}

bool is_printable(char character) { return character >= ' ' && character <= '~'; }

} // namespace

Failed release(answer_text& answer)
{
    char* const text = answer.text;
    answer = {};
    return text != nullptr && nc_mem_free(text) != 0;
}

XmlText::~XmlText()
{
    if (text_ != nullptr)
        nc_mem_free(text_);
}

bool XmlText::make_room(uint32_t count)
{
    constexpr uint32_t first_size = 1024;
    const uint32_t needed = length_ + count + 1;
    if (failed_ || needed <= size_)
        return !failed_;
    const uint32_t size = std::max({first_size, 2 * size_, (needed + 3) & ~3u});
    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(size, &memory) != 0) {
        failed_ = true;
        return false;
    }
    if (text_ != nullptr) {
        std::memcpy(memory, text_, length_);
        nc_mem_free(text_);
    }
    text_ = static_cast<char*>(memory);
    size_ = size;
    return true;
}

void XmlText::add(std::string_view text)
{
    if (!make_room(text.size()))
        return;
    std::memcpy(text_ + length_, text.data(), text.size());
    length_ += text.size();
}

void XmlText::format(const char* format, ...)
{
    constexpr uint32_t longest = 400;
    if (!make_room(longest))
        return;
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text_ + length_, longest, format, arguments);
    va_end(arguments);
    length_ += std::clamp<int>(length, 0, longest - 1);
}

void XmlText::add_value(std::string_view text)
{
    for (const char character : text) {
        if (const char* const entity = entity_of(character))
            add(entity);
        else
            add({is_printable(character) ? &character : "?", 1});
    }
}

Failed XmlText::finish(answer_text& answer)
{
    if (!make_room(0))
        return true;
    text_[length_] = '\0';
    answer = {.text = text_, .length = length_};
    text_ = nullptr;
    length_ = size_ = 0;
    return false;
}

} // namespace nc_manager
