/// Takes the value of a published getter and writes only what has changed since the last time, with the objects and keys
/// that lead to it. Arrays are written whole. Without a change nothing is written at all.
#pragma once

#include "publishing/published_value.h"
#include "replies/request_result.h"

#include <llvm/ADT/SmallString.h>

namespace vorta::View
{

class DiffWriter final : public IDataSet
{
public:
    /// One for each pass over the getter's value. `last` is brought up to date.
    DiffWriter(PublishedValue& last, RequestResult& result, const ParameterList& parameters,
               llvm::StringRef object, llvm::StringRef method)
        : last_(last), result_(result), parameters_(parameters), object_(object), method_(method)
    {}

    /// Ends the update. Returns false when there was no change.
    bool finish();
    /// The getter has failed: the client gets nothing of this pass, and everything with the next one.
    void drop();

    IDataSet& setValidator(IValidate&) override { return *this; }
    IDataSet& node() override;
    IDataSet& endNode() override { return end_(); }
    IDataSet& array() override;
    IDataSet& endArray() override { return end_(); }
    IDataSet& key(llvm::StringRef name) override;
    IDataSet& value(Value value) override;
    IDataSet& unitDatapoint(double value, llvm::StringRef unitId) override;
    IDataSet& text(llvm::StringRef nameSpace, llvm::StringRef id) override;
    IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id) override;
    IDataSet& formatText(llvm::StringRef text) override;
    // Published texts have no arguments.
    IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id, ITextArgumentProvider&) override
    {
        return formattedText(nameSpace, id);
    }
    IDataSet& formatText(llvm::StringRef text, ITextArgumentProvider&) override { return formatText(text); }
    IDataSet& utcDateTime(unsigned long seconds, unsigned long nanoseconds, short offsetMinutes) override;
    IDataSet& dateTime(unsigned long seconds, unsigned long nanoseconds, DateTimeType type) override;

private:
    /// An object or array that the getter is writing.
    struct NodeInfo
    {
        PublishedValue* value;
        bool isWhole;         ///< an array, or an object inside one: what the getter leaves out is gone
        size_t next = 0;      ///< place of the next element, or where the next member is looked for first
        bool opened = false;  ///< an object that the client is getting
        bool changed = false; ///< an array that the client will get
    };

    PublishedValue& nextPlace_();
    PublishedValue& memberInArray_(NodeInfo& node);
    template <class Kind>
    IDataSet& begin_();
    IDataSet& end_();
    IDataSet& text_(PublishedValue::Text::Form form, llvm::StringRef nameSpace, llvm::StringRef text);
    IDataSet& real_(double value);
    template <class Kind>
    IDataSet& compare_(const Kind& content);
    IDataSet& publish_(PublishedValue& place, PublishedValue::Content content);
    bool writeParentNodes_();
    bool writeParentNodesAndKey_(const PublishedValue& place);

    PublishedValue& last_;
    RequestResult& result_;
    const ParameterList& parameters_;
    llvm::StringRef object_;
    llvm::StringRef method_;
    IDataSet* output_ = nullptr; ///< from the first change on
    llvm::SmallString<40> key_;
    llvm::SmallVector<NodeInfo, 5> openNodes_;
};

} // namespace vorta::View
