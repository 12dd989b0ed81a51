#include "json/json_parser.h"

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <rapidjson/reader.h>

namespace vorta::View
{
namespace
{

/// Numbers come as text: the library's own conversion is inexact, and reads outside its tables for very small ones. While
/// it parses, the library needs no stack for the levels.
constexpr unsigned parse_flags = rapidjson::kParseInsituFlag | rapidjson::kParseStopWhenDoneFlag |
                                 rapidjson::kParseNumbersAsStringsFlag | rapidjson::kParseIterativeFlag;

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

/// Returns nothing when the text is no integer of this type.
template <class Integer>
std::optional<Integer> integerOf(llvm::StringRef text)
{
    Integer value = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
    return error == std::errc() && end == text.end() ? std::optional(value) : std::nullopt;
}

/// Hands everything to the document as long as it is not nested too deeply, and converts the numbers for it.
class DocumentBuilder
{
public:
    explicit DocumentBuilder(JsonDocument& document) : document_(document) {}

    bool Null() { return document_.Null(); }
    bool Bool(bool value) { return document_.Bool(value); }
    bool Int(int value) { return document_.Int(value); }
    bool Uint(unsigned value) { return document_.Uint(value); }
    bool Int64(int64_t value) { return document_.Int64(value); }
    bool Uint64(uint64_t value) { return document_.Uint64(value); }
    bool Double(double value) { return document_.Double(value); }
    /// The text is a valid number, and the rest of the message follows it. One that is too small for a double is 0, one
    /// that is too large is refused.
    bool RawNumber(const char* text, unsigned length, bool)
    {
        if (const auto integer = integerOf<int64_t>({text, length}))
            return Int64(*integer);
        if (const auto integer = integerOf<uint64_t>({text, length}))
            return Uint64(*integer);
        const double number = std::strtod(text, nullptr);
        return std::isfinite(number) && Double(number);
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
        DocumentBuilder builder(document);
        return parsed = !reader.Parse<parse_flags>(stream, builder).IsError();
    };
    document_.Populate(parse);
    if (!parsed)
        return nullptr;
    char* const end = skipWhiteSpace(text + stream.Tell());
    return *end == '\0' ? end : nullptr;
}

} // namespace vorta::View
