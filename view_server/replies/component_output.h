/// Stands between a component and the writer of its value. Whatever the component does, its client gets one value: what
/// does not belong there is passed over, and what it leaves open is closed. And no exception of the server runs through
/// the code of another module: only memory can be missing, and then nothing more is written.
#pragma once

#include "view_data.h"
#include "json/json_value.h"

#include <bitset>

namespace vorta::View
{

class ComponentOutput final : public IDataSet
{
public:
    explicit ComponentOutput(IDataSet& out) : out_(out) {}

    /// The value follows. Before that nothing belongs here.
    void begin() { awaitsValue_ = true; }
    /// Closes what is open. Nothing belongs here any more.
    void finish();
    /// Returns whether there was not enough memory for the value.
    bool hasFailed() const { return hasFailed_; }

    IDataSet& setValidator(IValidate& validator) override
    {
        return try_([&] { out_.setValidator(validator); });
    }
    IDataSet& node() override { return open_(Kind::object); }
    IDataSet& endNode() override { return close_(Kind::object); }
    IDataSet& array() override { return open_(Kind::array); }
    IDataSet& endArray() override { return close_(Kind::array); }
    IDataSet& key(llvm::StringRef name) override;
    IDataSet& value(Value value) override
    {
        return value_([&] { out_.value(value); }, value.kind <= Value::Kind::text);
    }
    IDataSet& unitDatapoint(double value, llvm::StringRef unitId) override
    {
        return value_([&] { out_.unitDatapoint(value, unitId); });
    }
    IDataSet& text(llvm::StringRef nameSpace, llvm::StringRef id) override
    {
        return value_([&] { out_.text(nameSpace, id); });
    }
    IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id) override
    {
        return value_([&] { out_.formattedText(nameSpace, id); });
    }
    IDataSet& formatText(llvm::StringRef text) override
    {
        return value_([&] { out_.formatText(text); });
    }
    IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id,
                            ITextArgumentProvider& arguments) override
    {
        return value_([&] { out_.formattedText(nameSpace, id, arguments); });
    }
    IDataSet& formatText(llvm::StringRef text, ITextArgumentProvider& arguments) override
    {
        return value_([&] { out_.formatText(text, arguments); });
    }
    IDataSet& utcDateTime(unsigned long seconds, unsigned long nanoseconds, short offsetMinutes) override
    {
        return value_([&] { out_.utcDateTime(seconds, nanoseconds, offsetMinutes); });
    }
    IDataSet& dateTime(unsigned long seconds, unsigned long nanoseconds, DateTimeType type) override
    {
        return value_([&] { out_.dateTime(seconds, nanoseconds, type); }, type <= DateTimeType::UtcToLocal);
    }

private:
    enum class Kind : bool
    {
        object,
        array,
    };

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
    /// A value that nobody can write (not `isValid`) is passed over as well.
    template <class Write>
    IDataSet& value_(Write&& write, bool isValid = true)
    {
        if (!belongs_() || !isValid)
            return *this;
        awaitsValue_ = isIn_(Kind::array);
        return try_(write);
    }

    /// Returns whether a value belongs here.
    bool belongs_() const { return awaitsValue_ && passedOver_ == 0; }
    bool isIn_(Kind kind) const { return depth_ > 0 && kindAt_(depth_ - 1) == kind; }
    Kind kindAt_(size_t level) const { return Kind(isArray_[level]); }
    IDataSet& open_(Kind kind);
    IDataSet& close_(Kind kind);
    void closeInnermost_();

    IDataSet& out_;
    std::bitset<deepest_nesting> isArray_; ///< of each open object and array
    size_t depth_ = 0;                     ///< the number of them
    size_t passedOver_ = 0;                ///< objects and arrays that are open, but don't belong
    bool awaitsValue_ = false;             ///< behind a key, in an array, or at the beginning
    bool hasFailed_ = false;
};

} // namespace vorta::View
