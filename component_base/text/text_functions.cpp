#include "text/text_functions.h"

#include <cstdio>
#include <cstring>
#include <memory>

namespace vorta
{
namespace
{

constexpr size_t short_text = 256;
constexpr size_t long_text = 1024;

char lower(char character)
{
    return character >= 'A' && character <= 'Z' ? char(character + 'a' - 'A') : character;
}

/// Formats into a buffer; false when the text doesn't fit.
template <class Text>
bool appendFrom(Text& text, char* buffer, size_t size, const char* format, va_list arguments)
{
    const int length = std::vsnprintf(buffer, size, format, arguments);
    if (length < 0 || size_t(length) >= size)
        return false;
    text.append(buffer, buffer + length);
    return true;
}

template <class Text>
void stringAppendVT(Text& text, const char* format, va_list arguments)
{
    va_list again;
    va_copy(again, arguments);
    char buffer[short_text];
    if (!appendFrom(text, buffer, sizeof buffer, format, arguments))
        appendFrom(text, std::unique_ptr<char[]>(new char[long_text]).get(), long_text, format, again);
    va_end(again);
}

} // namespace

char* copyCString(char* destination, const char* source, unsigned size)
{
    if (size == 0)
        return destination;
    while (--size && *source)
        *destination++ = *source++;
    *destination = '\0';
    return destination;
}

/// Each '*' first takes nothing; where the rest then doesn't fit, the last one takes one character more.
bool comparePattern(llvm::StringRef text, llvm::StringRef pattern, bool caseSensitive)
{
    const auto fits = [caseSensitive](char character, char expected) {
        return expected == '?' || character == expected ||
               (!caseSensitive && lower(character) == lower(expected));
    };
    size_t at = 0;
    size_t in_pattern = 0;
    size_t star = llvm::StringRef::npos;
    size_t star_end = 0; ///< where the text goes on behind what the last star has taken
    while (at < text.size()) {
        if (in_pattern < pattern.size() && pattern[in_pattern] == '*') {
            star = in_pattern++;
            star_end = at;
        } else if (in_pattern < pattern.size() && fits(text[at], pattern[in_pattern])) {
            ++at;
            ++in_pattern;
        } else if (star != llvm::StringRef::npos) {
            at = ++star_end;
            in_pattern = star + 1;
        } else {
            return false;
        }
    }
    while (in_pattern < pattern.size() && pattern[in_pattern] == '*')
        ++in_pattern;
    return in_pattern == pattern.size();
}

bool compareString(const char* text, const char* pattern, bool caseSensitive, char terminator)
{
    const auto untilEnd = [terminator](const char* start) {
        return llvm::StringRef(start, std::strchr(start, terminator) - start);
    };
    return comparePattern(untilEnd(text), untilEnd(pattern), caseSensitive);
}

std::string stringCreateF(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::string text = stringCreateV(format, arguments);
    va_end(arguments);
    return text;
}

std::string stringCreateV(const char* format, va_list arguments)
{
    std::string text;
    stringAppendVT(text, format, arguments);
    return text;
}

void stringAppendF(std::string& text, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    stringAppendVT(text, format, arguments);
    va_end(arguments);
}

void stringAppendF(llvm::SmallVectorImpl<char>& text, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    stringAppendVT(text, format, arguments);
    va_end(arguments);
}

void stringAppendV(std::string& text, const char* format, va_list arguments)
{
    stringAppendVT(text, format, arguments);
}

void stringAppendV(llvm::SmallVectorImpl<char>& text, const char* format, va_list arguments)
{
    stringAppendVT(text, format, arguments);
}

} // namespace vorta
