/// XML text that grows while it is written. Running out of memory is noticed once, at the end.
#pragma once

#include "failed.h"

#include <cstdint>
#include <string_view>

namespace nc_manager
{

/// A finished text, terminated. Whoever has it frees it with `release`.
struct answer_text
{
    char* text;
    uint32_t length;
};

/// Returns true when the memory could not be given back.
Failed release(answer_text& answer);

class XmlText
{
public:
    XmlText() = default;
    ~XmlText();
    XmlText(const XmlText&) = delete;
    XmlText& operator=(const XmlText&) = delete;

    /// XML as it stands: markup, numbers, and names that come from other XML without having been decoded.
    void add(std::string_view text);
    __attribute__((format(printf, 2, 3))) void format(const char* format, ...);
    /// Any text as the value of an attribute.
    void add_value(std::string_view text);

    uint32_t length() const { return length_; }
    /// Hands the text over. Returns true when there was not enough memory for it.
    Failed finish(answer_text& answer);

private:
    /// Returns whether there is room.
    bool make_room(uint32_t count);

    char* text_ = nullptr;
    uint32_t length_ = 0;
    uint32_t size_ = 0;
    bool failed_ = false;
};

} // namespace nc_manager
