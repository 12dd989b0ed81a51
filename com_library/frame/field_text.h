/// Texts in the records of a user program. The program or an HMI may fill such a field to its last byte and leave no
/// NUL, so nothing is read beyond the field.
#pragma once

#include <cstring>
#include <llvm/ADT/StringRef.h>

namespace vorta
{

/// Returns the text of a field, up to its NUL or its end.
template <size_t size>
llvm::StringRef fieldText(const char (&field)[size])
{
    return {field, strnlen(field, size)};
}

/// A copy of a field that always ends in NUL.
template <size_t size>
class TerminatedText
{
public:
    explicit TerminatedText(const char (&field)[size])
    {
        std::memcpy(text_, field, size);
        text_[size] = '\0';
    }
    const char* c_str() const { return text_; }

private:
    char text_[size + 1];
};

} // namespace vorta
