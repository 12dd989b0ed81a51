/*
 * Writes a stored value into a data set and adds up the memory it takes. PublishedValue::write
 * visits the content with a Writer, which turns each kind into the matching call and uses write
 * again for the children, so a tree goes out depth first. size walks the same tree.
 */
#include "publishing/published_value.h"

#include <limits>

namespace vorta::View
{
namespace
{

// Object and Array are empty tags whose children lie in the PublishedValue itself, which is why
// the visitor holds value_ beside the content it is called with. It keeps references only and must
// not outlive what they refer to.
class Writer
{
public:
    Writer(IDataSet& out, const PublishedValue& value) : out_(out), value_(value) {}

    void operator()(PublishedValue::Nothing) const { out_.value(nullptr); }
    void operator()(PublishedValue::Null) const { out_.value(nullptr); }
    void operator()(bool value) const { out_.value(value); }
    void operator()(int64_t value) const
    {
        // Where long has 32 bits, 3000000000 doesn't fit and goes out as unsigned long. Negative
        // numbers take the first branch.
        if (value <= std::numeric_limits<long>::max())
            out_.value(static_cast<long>(value));
        else
            out_.value(static_cast<unsigned long>(value));
    }
    void operator()(double value) const { out_.value(value); }
    void operator()(const std::string& value) const { out_.value(value); }
    void operator()(PublishedValue::Object) const
    {
        out_.node();
        for (const PublishedValue& member : value_.children) {
            out_.key(member.name);
            member.write(out_);
        }
        out_.endNode();
    }
    void operator()(PublishedValue::Array) const
    {
        out_.array();
        for (const PublishedValue& element : value_.children)
            element.write(out_);
        out_.endArray();
    }
    void operator()(const PublishedValue::UnitDatapoint& datapoint) const
    {
        out_.unitDatapoint(datapoint.value, datapoint.unitId);
    }
    void operator()(const PublishedValue::Text& text) const
    {
        using Form = PublishedValue::Text::Form;
        switch (text.form) {
        case Form::look_up: out_.text(text.nameSpace, text.text); break;
        case Form::look_up_and_format: out_.formattedText(text.nameSpace, text.text); break;
        case Form::format: out_.formatText(text.text); break;
        }
    }
    void operator()(const PublishedValue::UtcDateTime& time) const
    {
        out_.utcDateTime(time.seconds, time.nanoseconds, time.offsetMinutes);
    }
    void operator()(const PublishedValue::DateTime& time) const
    {
        // Types that come after UtcToLocal are written as null and don't reach dateTime.
        if (time.type > IDataSet::DateTimeType::UtcToLocal)
            out_.value(nullptr);
        else
            out_.dateTime(time.seconds, time.nanoseconds, time.type);
    }

private:
    IDataSet& out_;
    const PublishedValue& value_;
};

} // namespace

void PublishedValue::write(IDataSet& out) const { std::visit(Writer(out, *this), content); }

size_t PublishedValue::size() const
{
    // Capacity counts the reserved places too, which clear doesn't give back. It covers the child
    // objects themselves, so the recursion adds only what they hold beside that.
    size_t size = name.size() + children.capacity() * sizeof(PublishedValue);
    if (const auto* string = as<std::string>())
        size += string->size();
    else if (const auto* text = as<Text>())
        size += text->nameSpace.size() + text->text.size();
    for (const PublishedValue& child : children)
        size += child.size();
    return size;
}

} // namespace vorta::View
