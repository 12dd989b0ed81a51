/*
 * Compares what a getter writes with the tree of values that the client got last, and passes on
 * the differences. The getter's calls move through that tree: node and array push a place on
 * openNodes_, each value asks nextPlace_ for its own, and end_ pops. A difference is stored first;
 * then writeParentNodes_ begins the update if needed and opens the objects around it. Inside an
 * array nothing is written directly: the outermost one is marked and written from the tree when it
 * closes. A member needs its key first, and a pass ends with finish or drop.
 */
#include "publishing/diff_writer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace vorta::View
{
namespace
{

/// A whole number and a double are the same when their values are.
bool isSameNumber(const PublishedValue& last, double number)
{
    if (const auto* integer = last.as<int64_t>())
        return static_cast<double>(*integer) == number;
    const auto* real = last.as<double>();
    return real && *real == number;
}

bool isSameNumber(const PublishedValue& last, int64_t number)
{
    if (const auto* integer = last.as<int64_t>())
        return *integer == number;
    const auto* real = last.as<double>();
    return real && *real == static_cast<double>(number);
}

/// Within four steps of the last digit, which conversions between units may cost.
bool isSameDatapoint(double a, double b)
{
    if (std::isnan(a) || std::isnan(b))
        return false;
    // Maps doubles to integers in the same order, so that a difference counts the steps between
    // them. Both zeros become 2^63, the smallest positive value 2^63 + 1 and its negative 2^63 -
    // 1, which makes those two steps apart.
    const auto ordered = [](double value) {
        constexpr uint64_t sign = uint64_t(1) << 63;
        const auto bits = std::bit_cast<uint64_t>(value);
        return bits & sign ? 0 - bits : bits | sign;
    };
    const uint64_t x = ordered(a), y = ordered(b);
    return (x > y ? x - y : y - x) <= 4;
}

} // namespace

bool DiffWriter::finish()
{
    if (output_)
        result_.endUpdate("Diff");
    return output_;
}

void DiffWriter::drop()
{
    // Without output_ no stored value has changed in this pass, so last_ can stay.
    if (!output_)
        return;
    result_.writer().newStream(true);
    // A place without content matches no value, so the next pass sends everything. Open nodes may
    // now point to children that are gone, so this writer must take no more values.
    last_.become(PublishedValue::Nothing());
    output_ = nullptr;
}

/// Where the value that comes next was published last time; a new place when there is none.
PublishedValue& DiffWriter::nextPlace_()
{
    if (openNodes_.empty())
        return last_;
    // Only the innermost open node gains children. The vectors further out don't grow meanwhile,
    // so the places that openNodes_ points to stay valid.
    NodeInfo& node = openNodes_.back();
    std::vector<PublishedValue>& children = node.value->children;
    if (node.value->is<PublishedValue::Object>()) {
        if (node.isWhole)
            return memberInArray_(node);
        // Getters write their members in the same order every time.
        const auto isNamed = [&](const PublishedValue& member) {
            return llvm::StringRef(member.name) == key_;
        };
        const auto expected = children.begin() + static_cast<ptrdiff_t>(node.next);
        // Searches from the expected place to the end, then the members before it. When the second
        // search fails it returns expected, which has to become the end, or a member with another
        // name would be taken. Members that the getter skips stay in the tree with their last
        // value.
        auto member = std::find_if(expected, children.end(), isNamed);
        if (member == children.end() &&
            (member = std::find_if(children.begin(), expected, isNamed)) == expected)
            member = children.end();
        node.next = static_cast<size_t>(member - children.begin());
    }
    if (node.next == children.size())
        children.push_back({.name = node.value->is<PublishedValue::Object>() ? key_.str().str() : ""});
    return children[node.next++];
}

/// The members of this pass gather in front of `next`, so that those that it leaves out can be cut off at the end.
PublishedValue& DiffWriter::memberInArray_(NodeInfo& node)
{
    std::vector<PublishedValue>& members = node.value->children;
    const auto next = members.begin() + static_cast<ptrdiff_t>(node.next);
    const auto isNamed = [&](const PublishedValue& member) { return llvm::StringRef(member.name) == key_; };
    // With a, b, c stored and a written so far, key c gives a, c, b; if the object closes there,
    // end_ cuts off b. A name that comes twice in one pass finds its first place again, and next
    // doesn't move.
    if (const auto later = std::find_if(next, members.end(), isNamed); later != members.end())
        std::rotate(next, later, later + 1);
    else if (const auto repeated = std::find_if(members.begin(), next, isNamed); repeated != next)
        return *repeated;
    else
        members.insert(next, {.name = key_.str().str()});
    return members[node.next++];
}

/// Makes sure that the client gets what comes now. Returns false when it is in an array, which follows as a whole.
bool DiffWriter::writeParentNodes_()
{
    if (!output_)
        output_ = &result_.setUpdate(object_, method_, parameters_);
    // Goes from the outside in, as each node must be opened before what it holds. The first array
    // ends the walk, so arrays inside it are never marked themselves.
    for (NodeInfo& node : openNodes_) {
        if (node.opened)
            continue;
        if (node.value->is<PublishedValue::Array>()) {
            node.changed = true;
            return false;
        }
        if (&node != openNodes_.begin())
            output_->key(node.value->name);
        output_->node();
        node.opened = true;
    }
    return true;
}

bool DiffWriter::writeParentNodesAndKey_(const PublishedValue& place)
{
    if (!writeParentNodes_())
        return false;
    if (!openNodes_.empty())
        output_->key(place.name);
    return true;
}

template <class Kind>
IDataSet& DiffWriter::begin_()
{
    // The place belongs to the node that is on top now, so it must be found before the push.
    PublishedValue& place = nextPlace_();
    const bool isNew = !place.is<Kind>();
    if (isNew)
        place.become(Kind());
    const bool isInArray = !openNodes_.empty() && openNodes_.back().isWhole;
    openNodes_.push_back({&place, isInArray || place.is<PublishedValue::Array>()});
    // An empty object or array has no member that would report it, so a new one is announced here.
    if (isNew)
        writeParentNodes_();
    return *this;
}

IDataSet& DiffWriter::node() { return begin_<PublishedValue::Object>(); }
IDataSet& DiffWriter::array() { return begin_<PublishedValue::Array>(); }

IDataSet& DiffWriter::end_()
{
    if (openNodes_.empty())
        return *this;
    const PublishedValue& value = *openNodes_.back().value;
    // Fewer children than last time are a change too: with 3 stored and 2 written, the third is
    // dropped. The node must still be in openNodes_, so that writeParentNodes_ can mark it or the
    // array around it.
    if (openNodes_.back().isWhole && openNodes_.back().next < value.children.size()) {
        openNodes_.back().value->children.resize(openNodes_.back().next);
        writeParentNodes_();
    }
    const NodeInfo node = openNodes_.pop_back_val();
    if (node.opened)
        output_->endNode();
    if (node.changed) {
        // A marked array is never inside another one, so whatever is open around it is an object
        // and needs the key.
        if (!openNodes_.empty())
            output_->key(value.name);
        value.write(*output_);
    }
    return *this;
}

IDataSet& DiffWriter::key(llvm::StringRef name)
{
    key_ = name;
    return *this;
}

template <class Kind>
IDataSet& DiffWriter::compare_(const Kind& content)
{
    PublishedValue& place = nextPlace_();
    const Kind* last = place.as<Kind>();
    return last && *last == content ? *this : publish_(place, content);
}

IDataSet& DiffWriter::publish_(PublishedValue& place, PublishedValue::Content content)
{
    // Stored even inside an array, because end_ writes the array from the tree later.
    place.become(std::move(content));
    if (writeParentNodesAndKey_(place))
        place.write(*output_);
    return *this;
}

IDataSet& DiffWriter::value(Value value)
{
    const auto integer = [this](int64_t number) -> IDataSet& {
        PublishedValue& place = nextPlace_();
        return isSameNumber(place, number) ? *this : publish_(place, number);
    };
    switch (value.kind) {
    case Value::Kind::null: return compare_(PublishedValue::Null());
    case Value::Kind::boolean: return compare_(value.boolean);
    case Value::Kind::signed_integer: return integer(value.signedInteger);
    case Value::Kind::unsigned_integer: return integer(value.unsignedInteger);
    case Value::Kind::single: return real_(value.single);
    case Value::Kind::real: return real_(value.real);
    case Value::Kind::text: {
        PublishedValue& place = nextPlace_();
        const std::string* last = place.as<std::string>();
        return last && value.asText() == *last ? *this : publish_(place, value.asText().str());
    }
    }
    return *this;
}

/// Clients get published numbers with the precision of a float, if it reaches so far, except in arrays.
IDataSet& DiffWriter::real_(double number)
{
    // Null looks up a place itself, so this must come before nextPlace_, which moves on with each
    // call.
    if (!std::isfinite(number))
        return value(nullptr);
    PublishedValue& place = nextPlace_();
    if (isSameNumber(place, number))
        return *this;
    // The full double is kept for the next comparison although the client may get a float, so
    // publish_, which writes what is stored, doesn't fit here.
    place.become(number);
    if (writeParentNodesAndKey_(place)) {
        const bool fits = std::fabs(number) <= std::numeric_limits<float>::max();
        output_->value(fits ? Value(static_cast<float>(number)) : Value(number));
    }
    return *this;
}

IDataSet& DiffWriter::unitDatapoint(double value, llvm::StringRef unitId)
{
    PublishedValue& place = nextPlace_();
    const auto* last = place.as<PublishedValue::UnitDatapoint>();
    // The stored value stays the one that was sent, so small drifts add up until they exceed the
    // tolerance and are published.
    if (last && unitId == last->unitId && isSameDatapoint(last->value, value))
        return *this;
    return publish_(place, PublishedValue::UnitDatapoint{value, unitId.str()});
}

IDataSet& DiffWriter::text_(PublishedValue::Text::Form form, llvm::StringRef nameSpace, llvm::StringRef text)
{
    PublishedValue& place = nextPlace_();
    const auto* last = place.as<PublishedValue::Text>();
    if (last && last->form == form && nameSpace == last->nameSpace && text == last->text)
        return *this;
    return publish_(place, PublishedValue::Text{form, nameSpace.str(), text.str()});
}

IDataSet& DiffWriter::text(llvm::StringRef nameSpace, llvm::StringRef id)
{
    return text_(PublishedValue::Text::Form::look_up, nameSpace, id);
}

IDataSet& DiffWriter::formattedText(llvm::StringRef nameSpace, llvm::StringRef id)
{
    return text_(PublishedValue::Text::Form::look_up_and_format, nameSpace, id);
}

IDataSet& DiffWriter::formatText(llvm::StringRef text)
{
    return text_(PublishedValue::Text::Form::format, "", text);
}

IDataSet& DiffWriter::utcDateTime(unsigned long seconds, unsigned long nanoseconds, short offsetMinutes)
{
    return compare_(PublishedValue::UtcDateTime{seconds, nanoseconds, offsetMinutes});
}

IDataSet& DiffWriter::dateTime(unsigned long seconds, unsigned long nanoseconds, DateTimeType type)
{
    return compare_(PublishedValue::DateTime{seconds, nanoseconds, type});
}

} // namespace vorta::View
