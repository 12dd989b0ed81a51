/// Stands between a component and the writer of its value: an exception of the server must not run through the code of
/// another module. Only memory can be missing; what the component writes from then on is ignored.
#pragma once

#include "view_data.h"

#include <new>

namespace vorta::View
{

class ComponentOutput final : public IDataSet
{
public:
    explicit ComponentOutput(IDataSet& out) : out_(out) {}

    bool hasFailed() const { return hasFailed_; }

    IDataSet& setValidator(IValidate& validator) override
    {
        return try_([&] { out_.setValidator(validator); });
    }
    IDataSet& node() override
    {
        return try_([&] { out_.node(); });
    }
    IDataSet& endNode() override
    {
        return try_([&] { out_.endNode(); });
    }
    IDataSet& array() override
    {
        return try_([&] { out_.array(); });
    }
    IDataSet& endArray() override
    {
        return try_([&] { out_.endArray(); });
    }
    IDataSet& key(llvm::StringRef name) override
    {
        return try_([&] { out_.key(name); });
    }
    IDataSet& value(Value value) override
    {
        return try_([&] { out_.value(value); });
    }
    IDataSet& unitDatapoint(double value, llvm::StringRef unitId) override
    {
        return try_([&] { out_.unitDatapoint(value, unitId); });
    }
    IDataSet& text(llvm::StringRef nameSpace, llvm::StringRef id) override
    {
        return try_([&] { out_.text(nameSpace, id); });
    }
    IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id) override
    {
        return try_([&] { out_.formattedText(nameSpace, id); });
    }
    IDataSet& formatText(llvm::StringRef text) override
    {
        return try_([&] { out_.formatText(text); });
    }
    IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id,
                            ITextArgumentProvider& arguments) override
    {
        return try_([&] { out_.formattedText(nameSpace, id, arguments); });
    }
    IDataSet& formatText(llvm::StringRef text, ITextArgumentProvider& arguments) override
    {
        return try_([&] { out_.formatText(text, arguments); });
    }
    IDataSet& utcDateTime(unsigned long seconds, unsigned long nanoseconds, short offsetMinutes) override
    {
        return try_([&] { out_.utcDateTime(seconds, nanoseconds, offsetMinutes); });
    }
    IDataSet& dateTime(unsigned long seconds, unsigned long nanoseconds, DateTimeType type) override
    {
        return try_([&] { out_.dateTime(seconds, nanoseconds, type); });
    }

private:
    template <class Write>
    IDataSet& try_(Write&& write)
    {
        if (!hasFailed_)
            try {
                write();
            } catch (const std::bad_alloc&) {
                hasFailed_ = true;
            }
        return *this;
    }

    IDataSet& out_;
    bool hasFailed_ = false;
};

} // namespace vorta::View
