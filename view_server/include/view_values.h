/// The scalars that pass between the data server and components.
#pragma once

#include <cstddef>
#include <cstdint>
#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/StringRef.h>
#include <string>

namespace vorta::View
{

/// One scalar with its kind. A text is only referred to: whoever keeps a value copies it.
struct Value
{
    enum class Kind : uint32_t
    {
        null,
        boolean,
        signed_integer,
        unsigned_integer,
        single,
        real,
        text,
    };
    struct Text
    {
        const char* data;
        uint32_t length; ///< there may be no NUL behind it
    };

    constexpr Value() : real(0), kind(Kind::null) {}
    constexpr Value(std::nullptr_t) : Value() {}
    constexpr Value(bool value) : boolean(value), kind(Kind::boolean) {}
    constexpr Value(int value) : Value(long(value)) {}
    constexpr Value(long value) : signedInteger(value), kind(Kind::signed_integer) {}
    constexpr Value(unsigned value) : Value(static_cast<unsigned long>(value)) {}
    constexpr Value(unsigned long value) : unsignedInteger(value), kind(Kind::unsigned_integer) {}
    constexpr Value(float value) : single(value), kind(Kind::single) {}
    constexpr Value(double value) : real(value), kind(Kind::real) {}
    Value(llvm::StringRef value) : text{value.data(), static_cast<uint32_t>(value.size())}, kind(Kind::text)
    {}
    Value(const char* value) : Value(llvm::StringRef(value)) {}
    Value(const std::string& value) : Value(llvm::StringRef(value)) {}

    /// Returns the characters of a value of kind `text`.
    llvm::StringRef asText() const { return {text.data, text.length}; }

    union
    {
        bool boolean;
        long signedInteger;
        unsigned long unsignedInteger;
        float single;
        double real;
        Text text;
    };
    Kind kind;
};
static_assert(sizeof(Value) == 8 + alignof(double));

/// A parameter of a getter or setter.
struct NamedValue
{
    llvm::StringRef name;
    Value value;
};
using Parameters = llvm::ArrayRef<NamedValue>;

} // namespace vorta::View
