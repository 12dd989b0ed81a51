/// How components write values for display clients, and read what clients send. The order of the functions is fixed:
/// components are modules of their own.
#pragma once

#include "view_values.h"

namespace vorta
{
class ITextArgumentProvider;
} // namespace vorta

namespace vorta::View
{

/// Takes one value, built from the outside in; every call returns the same object:
///
///     out.node().key("speed").value(speed).key("limits").array().value(0).value(5000).endArray().endNode();
class IDataSet
{
public:
    /// Hears of texts that could not be shown.
    class IValidate
    {
    public:
        static constexpr long text_not_found = 2;     ///< `text` is the id
        static constexpr long text_not_formatted = 3; ///< `text` is the text

        virtual ~IValidate() = default;
        virtual void invalidText(long kind, llvm::StringRef text) = 0;
    };

    /// In which zone a time is given, and in which it is shown.
    enum class DateTimeType : uint32_t
    {
        Unzoned,    ///< shown as given, without a zone
        Local,      ///< given and shown as local time
        Utc,        ///< given and shown as UTC
        UtcToLocal, ///< given as UTC, shown as local time
    };

    virtual ~IDataSet() = default;
    virtual IDataSet& setValidator(IValidate& validator) = 0;
    virtual IDataSet& node() = 0; ///< begins an object
    virtual IDataSet& endNode() = 0;
    virtual IDataSet& array() = 0;
    virtual IDataSet& endArray() = 0;
    virtual IDataSet& key(llvm::StringRef name) = 0; ///< names the next value in an object
    virtual IDataSet& value(Value value) = 0;
    /// Writes a value in its base unit, which the client sees in the unit system of its choice.
    virtual IDataSet& unitDatapoint(double value, llvm::StringRef unitId) = 0;
    // Texts in the client's language: looked up, looked up and formatted, or given and formatted.
    virtual IDataSet& text(llvm::StringRef nameSpace, llvm::StringRef id) = 0;
    virtual IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id) = 0;
    virtual IDataSet& formatText(llvm::StringRef text) = 0;
    virtual IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id,
                                    ITextArgumentProvider& arguments) = 0;
    virtual IDataSet& formatText(llvm::StringRef text, ITextArgumentProvider& arguments) = 0;
    /// Writes seconds since 1970 in UTC. They are shown in the zone that is `offsetMinutes` ahead of it.
    virtual IDataSet& utcDateTime(unsigned long seconds, unsigned long nanoseconds, short offsetMinutes) = 0;
    virtual IDataSet& dateTime(unsigned long seconds, unsigned long nanoseconds, DateTimeType type) = 0;
};

/// Hears of a client's value in the order of its text; false ends the walk.
class IDataVisitor
{
public:
    virtual ~IDataVisitor() = default;
    virtual bool node() = 0;
    virtual bool endNode() = 0;
    virtual bool array() = 0;
    virtual bool endArray() = 0;
    virtual bool key(llvm::StringRef name) = 0;
    virtual bool value(Value value) = 0;
};

/// The value that a client sends to a setter. Nodes and texts are valid during the setter's call only. A value with a
/// unit reads as one number in its base unit.
class IDataGet
{
public:
    static constexpr long type_node = 0;
    static constexpr long type_array = 1;
    static constexpr long type_value = 2;

    virtual ~IDataGet() = default;
    virtual void* getRoot() = 0;
    virtual void* get(void* node, const char* key) = 0; ///< a null value when there is no such member
    virtual void* getArrayElement(void* node, unsigned long index) = 0;
    virtual const Value& value(void* node) = 0; ///< valid until the next call
    virtual unsigned long nrElements(void* node) = 0;
    virtual long type(void* node) = 0;
    /// Shows a node to the visitor; NULL stands for the root. Returns false when the visitor has ended the walk, or the
    /// value can't be shown to it.
    virtual bool accept(IDataVisitor& visitor, void* node) = 0;
};

} // namespace vorta::View
