#include "json/json_parser.h"

#include <rapidjson/reader.h>

namespace vorta::View
{
namespace
{

/// Numbers read the same on all targets; while it parses, the library needs no stack for the levels.
constexpr unsigned parse_flags = rapidjson::kParseInsituFlag | rapidjson::kParseStopWhenDoneFlag |
                                 rapidjson::kParseFullPrecisionFlag | rapidjson::kParseIterativeFlag;

// What the two stacks of the library begin with; both lie in the room.
constexpr size_t document_stack = 512;
constexpr size_t reader_stack = 64;

JsonMemory memory;

/// The library forgets that what it writes in front has to be aligned too.
constexpr size_t unusable = 8;
template <size_t size>
JsonPool poolIn(char (&room)[size])
{
    return JsonPool(room, size - unusable, 64 * 1024, &memory);
}

/// Hands everything to the document as long as it is not nested too deeply.
class NestingGuard
{
public:
    explicit NestingGuard(JsonDocument& document) : document_(document) {}

    bool Null() { return document_.Null(); }
    bool Bool(bool value) { return document_.Bool(value); }
    bool Int(int value) { return document_.Int(value); }
    bool Uint(unsigned value) { return document_.Uint(value); }
    bool Int64(int64_t value) { return document_.Int64(value); }
    bool Uint64(uint64_t value) { return document_.Uint64(value); }
    bool Double(double value) { return document_.Double(value); }
    bool RawNumber(const char* text, unsigned length, bool copy)
    {
        return document_.RawNumber(text, length, copy);
    }
    bool String(const char* text, unsigned length, bool copy) { return document_.String(text, length, copy); }
    bool Key(const char* text, unsigned length, bool copy) { return document_.Key(text, length, copy); }
    bool StartObject() { return ++depth_ <= deepest_nesting && document_.StartObject(); }
    bool StartArray() { return ++depth_ <= deepest_nesting && document_.StartArray(); }
    bool EndObject(unsigned count)
    {
        --depth_;
        return document_.EndObject(count);
    }
    bool EndArray(unsigned count)
    {
        --depth_;
        return document_.EndArray(count);
    }

private:
    JsonDocument& document_;
    int depth_ = 0;
};

char* skipWhiteSpace(char* text)
{
    while (*text == ' ' || *text == '\t' || *text == '\n' || *text == '\r')
        ++text;
    return text;
}

} // namespace

ParsedMessage::ParsedMessage(char* text, ParserRoom& room)
    : values_(poolIn(room.values)), stack_(poolIn(room.stack)), document_(&values_, document_stack, &stack_),
      end_(parse_(text))
{}

char* ParsedMessage::parse_(char* text)
{
    rapidjson::InsituStringStream stream(text);
    bool parsed = false;
    auto parse = [&](JsonDocument& document) {
        rapidjson::GenericReader<rapidjson::UTF8<>, rapidjson::UTF8<>, JsonPool> reader(&stack_,
                                                                                        reader_stack);
        NestingGuard guard(document);
        return parsed = !reader.Parse<parse_flags>(stream, guard).IsError();
    };
    document_.Populate(parse);
    if (!parsed)
        return nullptr;
    char* const end = skipWhiteSpace(text + stream.Tell());
    return *end == '\0' ? end : nullptr;
}

} // namespace vorta::View
