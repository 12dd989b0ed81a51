#include "values/json_data_reader.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <llvm/ADT/SmallString.h>

namespace vorta::View
{
namespace
{

const JsonValue& valueAt(void* node) { return *static_cast<const JsonValue*>(node); }
/// Components see nodes as addresses that they can't use otherwise.
void* nodeOf(const JsonValue& value) { return const_cast<JsonValue*>(&value); }

/// What the server writes for a value with a unit, except for the numbers of digits.
enum UnitMember
{
    id,
    unit,
    number,
    minimum,
    maximum,
    unit_members,
};
constexpr llvm::StringLiteral unit_member_names[unit_members] = {"id", "unit", "value", "minValue",
                                                                 "maxValue"};

UnitMember unitMember(const JsonValue& name)
{
    const auto* found = std::find(std::begin(unit_member_names), std::end(unit_member_names), textOf(name));
    return static_cast<UnitMember>(found - unit_member_names);
}

unsigned childCount(const JsonValue& value)
{
    return value.IsObject() ? value.MemberCount() : value.IsArray() ? value.Size() : 0;
}

bool isNumber(const JsonValue& value) { return value.IsDouble() || value.IsInt() || value.IsUint(); }

bool fits(UnitMember member, const JsonValue& value)
{
    switch (member) {
    case id: return value.IsString();
    case unit: return value.IsString() || value.IsNull();
    case number:
    case minimum:
    case maximum: return isNumber(value);
    default: return false;
    }
}

} // namespace

void* JsonDataGet::getRoot() { return nodeOf(root_); }

void* JsonDataGet::get(void* node, const char* key) { return nodeOf(member(valueAt(node), key)); }

void* JsonDataGet::getArrayElement(void* node, unsigned long index)
{
    const JsonValue& array = valueAt(node);
    return nodeOf(array.IsArray() && index < array.Size() ? array[index] : nullValue());
}

unsigned long JsonDataGet::nrElements(void* node) { return childCount(valueAt(node)); }

long JsonDataGet::type(void* node)
{
    const JsonValue& value = valueAt(node);
    return value.IsObject() ? type_node : value.IsArray() ? type_array : type_value;
}

const Value& JsonDataGet::value(void* node)
{
    const JsonValue& value = valueAt(node);
    lastValue_ = value.IsObject() ? readUnitDatapoint_(value) : scalarOf(value).value_or(Value());
    return lastValue_;
}

/// Null when the service can't tell: a number in another unit than expected would do harm.
Value JsonDataGet::calcUnitDatapoint_(llvm::StringRef unit, llvm::StringRef id, double value)
{
    const auto service = display_.bind();
    if (!service)
        return {};
    const size_t bar = unit.find('|'); // "mm|MMT", or the code alone
    const bool has_name = bar != llvm::StringRef::npos;
    double converted = std::numeric_limits<double>::quiet_NaN();
    try {
        llvm::SmallString<20> name(has_name ? unit.take_front(bar) : "");
        llvm::SmallString<4> code(unit.drop_front(has_name ? bar + 1 : 0).take_front(3));
        service->convertDatapoint(value, id, code.c_str(), name.c_str(), 1, &converted);
    } catch (const std::bad_alloc&) {
        // A name without end, and no memory for it. The exception must not run through the setter.
    }
    return std::isnan(converted) ? Value() : Value(converted);
}

/// Null when the object has another shape.
Value JsonDataGet::readUnitDatapoint_(const JsonValue& object)
{
    llvm::StringRef unitText;
    llvm::StringRef idText;
    double value = 0;
    for (const auto& [name, content] : object.GetObject()) {
        const UnitMember member = unitMember(name);
        const bool is_read = member == id || member == unit || member == number;
        const bool is_readable =
            is_read ? fits(member, content) : content.IsString() || content.IsDouble() || content.IsNull();
        if (!is_readable)
            return {};
        if (member == id)
            idText = textOf(content);
        else if (member == unit && content.IsString())
            unitText = textOf(content);
        else if (member == number)
            value = content.GetDouble();
    }
    return unitText.empty() ? Value(value) : calcUnitDatapoint_(unitText, idText, value);
}

/// Keeps a list of the open nodes: a walk that called itself for each would need too much of the task's stack.
bool JsonDataGet::accept(IDataVisitor& visitor, void* node)
{
    OpenNodes open;
    if (!enter_(visitor, node ? valueAt(node) : root_, open))
        return false;
    while (!open.empty()) {
        const JsonValue& value = *open.back().value;
        if (open.back().next == childCount(value)) {
            open.pop_back();
            if (!(value.IsArray() ? visitor.endArray() : visitor.endNode()))
                return false;
            continue;
        }
        const unsigned place = open.back().next++;
        if (value.IsObject() && !visitor.key(textOf(value.MemberBegin()[place].name)))
            return false;
        if (!enter_(visitor, value.IsObject() ? value.MemberBegin()[place].value : value[place], open))
            return false;
    }
    return true;
}

/// Passes a scalar on, and opens an object or an array.
bool JsonDataGet::enter_(IDataVisitor& visitor, const JsonValue& value, OpenNodes& open)
{
    if (value.IsObject())
        return enterObject_(visitor, value, open);
    if (value.IsArray()) {
        open.push_back({&value, 0});
        return visitor.array();
    }
    const auto scalar = scalarOf(value);
    return scalar && visitor.value(*scalar);
}

/// Holds the object back as long as it may be a value with a unit, which is passed on as one number.
bool JsonDataGet::enterObject_(IDataVisitor& visitor, const JsonValue& object, OpenNodes& open)
{
    const JsonValue* held[unit_members] = {};
    auto next = object.MemberBegin();
    for (; next != object.MemberEnd(); ++next) {
        const UnitMember member = unitMember(next->name);
        if (!fits(member, next->value))
            break;
        held[member] = next->value.IsNull() ? nullptr : &next->value;
    }
    if (next == object.MemberEnd() && held[id] && held[number])
        return visitor.value(calcUnitDatapoint_(held[unit] ? textOf(*held[unit]) : "", textOf(*held[id]),
                                                held[number]->GetDouble()));

    if (!visitor.node())
        return false;
    for (int member = 0; member < unit_members; ++member)
        if (held[member] &&
            !(visitor.key(unit_member_names[member]) && visitor.value(*scalarOf(*held[member]))))
            return false;
    open.push_back({&object, static_cast<unsigned>(next - object.MemberBegin())});
    return true;
}

} // namespace vorta::View
