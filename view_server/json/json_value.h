/// Requests as the JSON library has parsed them: in place, so texts lie in the message.
#pragma once

#include "view_values.h"

#include <new>
#include <optional>

// Doubles stand at multiples of 8 on some targets; the library's default doesn't know.
#define RAPIDJSON_ALIGN(size) (((size) + 7u) & ~7u)
#include <rapidjson/document.h>

namespace vorta::View
{

/// Objects and arrays in a request nest so deep at most: the stack of a task is small.
inline constexpr int deepest_nesting = 64;

/// The library doesn't ask whether it got memory.
struct JsonMemory
{
    static constexpr bool kNeedFree = true;
    void* Malloc(size_t size) { return ::operator new(size); }
    static void Free(void* block) { ::operator delete(block); }
};

using JsonPool = rapidjson::MemoryPoolAllocator<JsonMemory>;
using JsonDocument = rapidjson::GenericDocument<rapidjson::UTF8<>, JsonPool, JsonPool>;
using JsonValue = JsonDocument::ValueType;

inline llvm::StringRef textOf(const JsonValue& text) { return {text.GetString(), text.GetStringLength()}; }

/// Returns the first member of that name; NULL when there is none, or the value is no object.
inline const JsonValue* findMember(const JsonValue& value, llvm::StringRef name)
{
    if (value.IsObject())
        for (const auto& member : value.GetObject())
            if (textOf(member.name) == name)
                return &member.value;
    return nullptr;
}

inline const JsonValue& nullValue()
{
    static const JsonValue null;
    return null;
}

/// Returns the first member of that name, or a null value when there is none.
inline const JsonValue& member(const JsonValue& value, llvm::StringRef name)
{
    const JsonValue* found = findMember(value, name);
    return found ? *found : nullValue();
}

/// Returns a value as a scalar, or nothing for an object, an array, and an integer of more than 32 bits.
inline std::optional<Value> scalarOf(const JsonValue& value)
{
    switch (value.GetType()) {
    case rapidjson::kNullType: return Value();
    case rapidjson::kFalseType: return false;
    case rapidjson::kTrueType: return true;
    case rapidjson::kStringType: return textOf(value);
    case rapidjson::kNumberType:
        if (value.IsInt())
            return static_cast<long>(value.GetInt());
        if (value.IsUint())
            return static_cast<unsigned long>(value.GetUint());
        if (value.IsDouble())
            return value.GetDouble();
        return std::nullopt;
    default: return std::nullopt;
    }
}

} // namespace vorta::View
