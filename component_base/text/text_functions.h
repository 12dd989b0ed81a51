/// Copying, matching and formatting of texts.
#pragma once

#include <cstdarg>
#include <llvm/ADT/SmallString.h>
#include <llvm/ADT/StringRef.h>
#include <string>

namespace vorta
{

/// Copies at most `size` - 1 characters and a NUL; returns where the NUL stands, so that the next text can follow.
char* copyCString(char* destination, const char* source, unsigned size);

/// Returns whether the text fits the pattern. '*' stands for any characters, '?' for exactly one.
bool comparePattern(llvm::StringRef text, llvm::StringRef pattern, bool caseSensitive);
/// Does the same for a text and a pattern that both end at the first `terminator`, which they must contain.
bool compareString(const char* text, const char* pattern, bool caseSensitive, char terminator);

/// Appends a number in a base from 2 to 16.
template <class Text>
void appendNumber(Text& text, int value, int base)
{
    constexpr int longest = 32; // digits of base 2
    char digits[longest];
    char* const end = digits + longest;
    char* first = end;
    unsigned rest = value < 0 ? 0u - unsigned(value) : unsigned(value);
    do
        *--first = "0123456789abcdef"[rest % unsigned(base)];
    while (rest /= unsigned(base));
    if (value < 0)
        text.push_back('-');
    text.append(first, end);
}

// These format as printf does. A text of 1024 characters and more is dropped whole.
std::string stringCreateF(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string stringCreateV(const char* format, va_list arguments);
void stringAppendF(std::string& text, const char* format, ...) __attribute__((format(printf, 2, 3)));
void stringAppendF(llvm::SmallVectorImpl<char>& text, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
void stringAppendV(std::string& text, const char* format, va_list arguments);
void stringAppendV(llvm::SmallVectorImpl<char>& text, const char* format, va_list arguments);

} // namespace vorta
