/// A value as a client got it last, kept to find out what has changed since.
#pragma once

#include "view_data.h"

#include <string>
#include <variant>
#include <vector>

namespace vorta::View
{

struct PublishedValue
{
    /// Nothing was sent yet.
    struct Nothing
    {};
    struct Null
    {
        bool operator==(const Null&) const = default;
    };
    struct Object
    {};
    struct Array
    {};
    struct UnitDatapoint
    {
        double value;
        std::string unitId;
    };
    struct Text
    {
        enum class Form
        {
            look_up,
            look_up_and_format,
            format,
        };
        Form form;
        std::string nameSpace;
        std::string text; ///< or its id
    };
    struct UtcDateTime
    {
        unsigned long seconds, nanoseconds;
        short offsetMinutes;
        bool operator==(const UtcDateTime&) const = default;
    };
    struct DateTime
    {
        unsigned long seconds, nanoseconds;
        IDataSet::DateTimeType type;
        bool operator==(const DateTime&) const = default;
    };
    using Content = std::variant<Nothing, Null, bool, int64_t, double, std::string, Object, Array,
                                 UnitDatapoint, Text, UtcDateTime, DateTime>;

    template <class T>
    bool is() const
    {
        return std::holds_alternative<T>(content);
    }
    template <class T>
    const T* as() const
    {
        return std::get_if<T>(&content);
    }
    void become(Content newContent)
    {
        content = std::move(newContent);
        children.clear();
    }

    void write(IDataSet& out) const;
    /// Returns the memory that it takes beside itself, in bytes.
    size_t size() const;

    std::string name; ///< of a member
    Content content;
    std::vector<PublishedValue> children; ///< members or elements
};

} // namespace vorta::View
