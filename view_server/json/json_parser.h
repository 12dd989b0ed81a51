/// Reads requests that nobody has checked yet.
#pragma once

#include "json/json_value.h"

namespace vorta::View
{

/// Where requests of usual size are parsed without taking memory.
struct ParserRoom
{
    alignas(8) char values[4096];
    alignas(8) char stack[1024];
};

/// One value, parsed in the text, which is changed by it.
class ParsedMessage
{
public:
    /// One at a time uses the room. The text ends with NUL.
    ParsedMessage(char* text, ParserRoom& room);

    /// Returns the object, or NULL when the text is not exactly one object, or it is nested too deeply.
    const JsonValue* object() const { return end_ && document_.IsObject() ? &document_ : nullptr; }
    /// Returns the NUL behind it.
    char* end() const { return end_; }

private:
    char* parse_(char* text);

    JsonPool values_;
    JsonPool stack_;
    JsonDocument document_;
    char* end_;
};

} // namespace vorta::View
