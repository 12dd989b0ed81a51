/// A filter text, parsed: one element for each tag of the language that `com_logger_ui.h` describes. An empty element
/// accepts everything, and an entry passes when all five accept it.
#pragma once

#include <array>
#include <llvm/ADT/StringRef.h>
#include <optional>
#include <string>
#include <vector>

namespace vorta
{

class FilterElement
{
public:
    explicit FilterElement(const char* tag) : tag_(tag) {}
    virtual ~FilterElement() = default;

    bool compareTag(llvm::StringRef text) const { return text == tag_; }
    virtual void clear() = 0;
    /// Takes the value of one item. Returns what is wrong with it, or NULL.
    virtual const char* add(llvm::StringRef value) = 0;

private:
    const char* tag_;
};

class FilterNumber final : public FilterElement
{
public:
    using FilterElement::FilterElement;

    void clear() override;
    const char* add(llvm::StringRef value) override;
    /// With both a range and single values, the number must fit both.
    bool accepts(long number) const;

private:
    struct Range
    {
        long minimum;
        long maximum;
    };
    const char* setRange_(llvm::StringRef minimumText, llvm::StringRef maximumText);

    std::optional<Range> range_;
    std::vector<long> values_;
};

class FilterText final : public FilterElement
{
public:
    using FilterElement::FilterElement;

    void clear() override { texts_.clear(); }
    const char* add(llvm::StringRef value) override;
    /// Only an empty element accepts NULL.
    bool accepts(const char* name) const;

private:
    std::vector<std::string> texts_;
};

class FilterElements
{
public:
    /// Replaces the filter. The first error is logged and ends the parse with `vtCOM_ERR_WRONG_FILTER_STRING`; the items
    /// before it stay.
    long parse(llvm::StringRef text);

    bool acceptsStatus(long status) const;
    bool acceptsComponent(const char* name) const { return component_.accepts(name); }

private:
    std::array<FilterElement*, 5> all_();
    const char* addItem_(llvm::StringRef item);

    FilterNumber errorNumber_{"ErrorNumber"};
    FilterNumber statusId_{"StatusID"};
    FilterText facility_{"Facility"};
    FilterText severity_{"Severity"};
    FilterText component_{"Component"};
};

} // namespace vorta
