/*
 * Turns nested calls into JSON text, deriving commas and colons from a count of items per open
 * level. A key, a value or an opening bracket first passes separate_(), and valueWritten_()
 * commits as soon as no level is open. Until then newStream(true) can drop the text;
 * newStream(false) ends it with a NUL.
 */
#include "json/json_writer.h"

#include <cmath>
#include <rapidjson/internal/dtoa.h>
#include <rapidjson/internal/itoa.h>

namespace vorta::View
{

void JsonWriter::newStream(bool revert)
{
    levels_.clear();
    // textOpen_ keeps its state here, so a whole text committed earlier still gets its NUL at the
    // next call without revert.
    if (revert)
        return out_.revert();
    if (textOpen_ || out_.hasUncommitted()) {
        out_.put('\0');
        out_.commit();
    }
    textOpen_ = false;
}

bool JsonWriter::awaitsValue() const
{
    return !levels_.empty() && !levels_.back().isArray && levels_.back().items % 2 == 1;
}

void JsonWriter::separate_()
{
    if (levels_.empty())
        return;
    Level& level = levels_.back();
    // In {"a":1,"b":2} the count before each item is 0, 1, 2, 3, which gives nothing, a colon, a
    // comma, a colon.
    if (level.items > 0)
        out_.put(!level.isArray && level.items % 2 == 1 ? ':' : ',');
    ++level.items;
}

/// A whole text can't be dropped any more.
void JsonWriter::valueWritten_()
{
    if (!levels_.empty())
        return;
    out_.commit();
    textOpen_ = true;
}

IDataSet& JsonWriter::begin_(char bracket, bool isArray)
{
    // Comes before the push, because the new level counts as one item of its parent.
    separate_();
    levels_.push_back({0, isArray});
    out_.put(bracket);
    return *this;
}

IDataSet& JsonWriter::end_(char bracket)
{
    if (levels_.empty())
        return *this;
    levels_.pop_back();
    out_.put(bracket);
    valueWritten_();
    return *this;
}

IDataSet& JsonWriter::setValidator(IValidate& validator)
{
    validator_ = &validator;
    return *this;
}

IDataSet& JsonWriter::node() { return begin_('{', false); }
IDataSet& JsonWriter::endNode() { return end_('}'); }
IDataSet& JsonWriter::array() { return begin_('[', true); }
IDataSet& JsonWriter::endArray() { return end_(']'); }

IDataSet& JsonWriter::key(llvm::StringRef name)
{
    separate_();
    writeJsonString(out_, name);
    valueWritten_();
    return *this;
}

IDataSet& JsonWriter::value(Value value)
{
    // Leaves before separate_(), or a separator without a value would stay in the text.
    if (value.kind > Value::Kind::text)
        return *this;
    separate_();
    writeScalar_(value);
    valueWritten_();
    return *this;
}

void JsonWriter::writeScalar_(const Value& value)
{
    // Enough for 32 bits: -2147483648 takes 11 characters. No NUL is added, so the length comes
    // from the returned end.
    char digits[16];
    const auto write = [&](const char* end) { out_.write({digits, static_cast<size_t>(end - digits)}); };
    switch (value.kind) {
    case Value::Kind::null: return out_.write("null");
    case Value::Kind::boolean: return out_.write(value.boolean ? "true" : "false");
    case Value::Kind::signed_integer: return write(rapidjson::internal::i32toa(value.signedInteger, digits));
    case Value::Kind::unsigned_integer:
        return write(rapidjson::internal::u32toa(value.unsignedInteger, digits));
    case Value::Kind::single: return writeDouble_(value.single);
    case Value::Kind::real: return writeDouble_(value.real);
    case Value::Kind::text: return writeJsonString(out_, value.asText());
    }
}

void JsonWriter::writeDouble_(double value)
{
    if (!std::isfinite(value))
        return out_.write("null"); // JSON has no other word for it
    // With fewer places the library would cut tiny numbers to 0.0; with 324 even 5e-324 keeps its
    // digit.
    constexpr int decimal_places = 324;
    char digits[32];
    const char* const end = rapidjson::internal::dtoa(value, digits, decimal_places);
    out_.write({digits, static_cast<size_t>(end - digits)});
}

} // namespace vorta::View
