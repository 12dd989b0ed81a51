/*
 * Keeps a component's output well formed by tracking which objects and arrays are open. Opening
 * adds a level or, where none belongs or the nesting is too deep, only counts it as passed over.
 * Closing takes back passed-over ones first.
 */
#include "replies/component_output.h"

namespace vorta::View
{

void ComponentOutput::finish()
{
    while (depth_ > 0)
        closeInnermost_();
    passedOver_ = 0;
    awaitsValue_ = false;
}

/// A key that has got no value keeps its place with a null.
IDataSet& ComponentOutput::key(llvm::StringRef name)
{
    if (passedOver_ > 0 || !isIn_(Kind::object))
        return *this;
    return try_([&] {
        if (std::exchange(awaitsValue_, true))
            out_.value(nullptr);
        out_.key(name);
    });
}

IDataSet& ComponentOutput::open_(Kind kind)
{
    if (!belongs_() || depth_ == isArray_.size()) {
        ++passedOver_;
        return *this;
    }
    isArray_[depth_++] = kind == Kind::array;
    awaitsValue_ = kind == Kind::array;
    return try_([&] { kind == Kind::array ? out_.array() : out_.node(); });
}

/// Also closes what the component has forgotten inside.
IDataSet& ComponentOutput::close_(Kind kind)
{
    if (passedOver_ > 0) {
        --passedOver_;
        return *this;
    }
    // `left` becomes the level to close, counted from 1, or 0 if none of this kind is open. With
    // object, array, array open, closing the object gives 1, and all three are closed.
    size_t left = depth_;
    while (left > 0 && kindAt_(left - 1) != kind)
        --left;
    while (left > 0 && depth_ >= left)
        closeInnermost_();
    return *this;
}

void ComponentOutput::closeInnermost_()
{
    const Kind kind = kindAt_(--depth_);
    try_([&] {
        if (kind == Kind::array) {
            out_.endArray();
            return;
        }
        if (awaitsValue_)
            out_.value(nullptr);
        out_.endNode();
    });
    awaitsValue_ = isIn_(Kind::array);
}

} // namespace vorta::View
