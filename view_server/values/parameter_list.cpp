#include "values/parameter_list.h"

#include <algorithm>
#include <bit>

namespace vorta::View
{
namespace
{

bool sameValue(const Value& a, const Value& b)
{
    if (a.kind != b.kind)
        return false;
    switch (a.kind) {
    case Value::Kind::null: return true;
    case Value::Kind::boolean: return a.boolean == b.boolean;
    case Value::Kind::signed_integer: return a.signedInteger == b.signedInteger;
    case Value::Kind::unsigned_integer: return a.unsignedInteger == b.unsignedInteger;
    case Value::Kind::single: return a.single == b.single;
    case Value::Kind::real: return a.real == b.real;
    case Value::Kind::text: return a.asText() == b.asText();
    }
    return false;
}

/// Returns bits that are the same for values that are the same, and 0 for a text.
uint64_t bitsOf(const Value& value)
{
    const auto bitsOfReal = [](double real) { return real == 0 ? 0 : std::bit_cast<uint64_t>(real); };
    switch (value.kind) {
    case Value::Kind::boolean: return value.boolean;
    case Value::Kind::signed_integer: return static_cast<uint64_t>(value.signedInteger);
    case Value::Kind::unsigned_integer: return value.unsignedInteger;
    case Value::Kind::single: return bitsOfReal(value.single);
    case Value::Kind::real: return bitsOfReal(value.real);
    default: return 0;
    }
}

/// Returns a number that is the same for entries that agree, and hardly ever for others.
uint64_t digestOf(const NamedValue& entry)
{
    constexpr uint64_t odd_multiplier = 0x9E3779B97F4A7C15;
    uint64_t digest = static_cast<uint64_t>(entry.value.kind);
    const auto mix = [&digest](uint64_t part) { digest = std::rotl(digest * odd_multiplier, 32) + part; };
    const auto mixText = [&mix](llvm::StringRef text) {
        mix(text.size());
        std::for_each(text.bytes_begin(), text.bytes_end(), mix);
    };
    mixText(entry.name);
    mix(bitsOf(entry.value));
    mixText(entry.value.kind == Value::Kind::text ? entry.value.asText() : "");
    return digest;
}

} // namespace

ParameterList::ParameterList(Parameters parameters)
{
    for (const NamedValue& parameter : parameters)
        push(parameter.name, parameter.value);
}

ParameterList& ParameterList::operator=(const ParameterList& other)
{
    if (this == &other)
        return *this;
    text_ = other.text_;
    entries_ = other.entries_;
    digests_.clear();
    correct_(other.text_.data());
    return *this;
}

ParameterList& ParameterList::operator=(ParameterList&& other) noexcept
{
    const char* const textBefore = other.text_.data();
    text_ = std::move(other.text_);
    entries_ = std::move(other.entries_);
    digests_ = std::move(other.digests_);
    correct_(textBefore);
    return *this;
}

void ParameterList::clear()
{
    text_.clear();
    entries_.clear();
    digests_.clear();
}

void ParameterList::push(llvm::StringRef name, const Value& value)
{
    digests_.clear();
    entries_.push_back({saveStringRef_(name), {}});
    // The entry exists already, so that its name moves along when the text makes the store grow.
    const Value saved = value.kind == Value::Kind::text ? Value(saveStringRef_(value.asText())) : value;
    entries_.back().value = saved;
}

llvm::StringRef ParameterList::saveStringRef_(llvm::StringRef text)
{
    const char* const before = text_.data();
    text_.append(text.begin(), text.end());
    if (text_.data() != before)
        correct_(before);
    return {text_.end() - text.size(), text.size()};
}

/// The texts have moved from there to where they are now.
void ParameterList::correct_(const char* textBefore)
{
    const auto moved = [&](llvm::StringRef text) {
        const uintptr_t offset =
            reinterpret_cast<uintptr_t>(text.data()) - reinterpret_cast<uintptr_t>(textBefore);
        return llvm::StringRef(text_.data() + offset, text.size());
    };
    for (NamedValue& entry : entries_) {
        entry.name = moved(entry.name);
        if (entry.value.kind == Value::Kind::text)
            entry.value = moved(entry.value.asText());
    }
}

bool ParameterList::read(const JsonValue& object)
{
    for (const auto& member : object.GetObject()) {
        if (member.value.IsObject()) {
            push(textOf(member.name), {});
            if (!read(member.value))
                return false;
            continue;
        }
        const std::optional<Value> value = scalarOf(member.value);
        push(textOf(member.name), value.value_or(Value()));
        if (!value || member.value.IsNull())
            return false;
    }
    return true;
}

void ParameterList::accept(IDataSet& out) const
{
    out.node();
    for (const NamedValue& entry : entries_)
        out.key(entry.name).value(entry.value);
    out.endNode();
}

llvm::ArrayRef<uint64_t> ParameterList::sortedDigests_() const
{
    if (digests_.empty()) {
        digests_.resize(entries_.size());
        std::transform(entries_.begin(), entries_.end(), digests_.begin(), digestOf);
        std::sort(digests_.begin(), digests_.end());
        digests_.erase(std::unique(digests_.begin(), digests_.end()), digests_.end());
    }
    return digests_;
}

bool ParameterList::operator==(const ParameterList& other) const
{
    // Each request is held against all publications of its client, so lists that differ have to be told apart quickly.
    if (entries_.size() != other.entries_.size() ||
        !std::ranges::includes(other.sortedDigests_(), sortedDigests_()))
        return false;
    const auto agree = [](const NamedValue& a, const NamedValue& b) {
        return a.name == b.name && sameValue(a.value, b.value);
    };
    if (std::equal(entries_.begin(), entries_.end(), other.entries_.begin(), agree))
        return true;

    // A client may send many thousand entries, so they are not searched one by one. Of equal names the first counts.
    llvm::SmallVector<const NamedValue*, 16> byName;
    for (const NamedValue& entry : other.entries_)
        byName.push_back(&entry);
    std::sort(byName.begin(), byName.end(), [](const NamedValue* a, const NamedValue* b) {
        const int order = a->name.compare(b->name);
        return order != 0 ? order < 0 : a < b;
    });
    return std::all_of(entries_.begin(), entries_.end(), [&](const NamedValue& entry) {
        const auto first = std::partition_point(
            byName.begin(), byName.end(), [&](const NamedValue* named) { return named->name < entry.name; });
        return first != byName.end() && agree(**first, entry);
    });
}

} // namespace vorta::View
