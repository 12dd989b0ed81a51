/// The services that show values and texts to people: units of measurement and texts by language.
#pragma once

#include "service_base.h"

#include <cstddef>
#include <llvm/ADT/StringRef.h>

namespace vorta
{

/// A value with its unit, ready to be shown. Doubles stand at multiples of 4 on every target.
#pragma pack(push, 4)
struct DisplayRecord
{
    double value;
    uint8_t reserved8[12];
    bool unit_present;
    char unit_code[7];     ///< "MMT"
    const char* unit_text; ///< "mm", may be NULL
    bool maximum_present;
    double maximum;
    bool minimum_present;
    double minimum;
    int8_t decimal_places; ///< negative = not given, like the next two
    int8_t minimum_integer_digits;
    int8_t maximum_integer_digits;
};
#pragma pack(pop)
static_assert(sizeof(DisplayRecord) == 60 && offsetof(DisplayRecord, unit_present) == 20 &&
              offsetof(DisplayRecord, unit_text) == 28 && offsetof(DisplayRecord, maximum) == 36 &&
              offsetof(DisplayRecord, minimum) == 48 && offsetof(DisplayRecord, decimal_places) == 56);

/// The systems of units in which a client can have values shown.
namespace unit_system
{
inline constexpr unsigned long metric = 0;
inline constexpr unsigned long imperial = 1;
inline constexpr unsigned long imperial_us = 2;
} // namespace unit_system

/// The service that converts values between their base unit and the unit that is shown.
class IDisplayService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x11016B9A};

    /// Fills every field of the record; `value` is in the base unit.
    virtual long formatDatapoint(double value, llvm::StringRef unit_id, unsigned long units,
                                 unsigned long one, DisplayRecord* record) = 0;
    virtual void reserved12() {}
    /// Converts a value from a shown unit, named by its code and text, to the base unit.
    virtual long convertDatapoint(double value, llvm::StringRef unit_id, const char* unit_code,
                                  const char* unit_text, unsigned long one, double* out) = 0;
};

/// Takes the text that the text service has found.
class ITextObserver
{
public:
    virtual ~ITextObserver() = default;
    virtual long onText(llvm::StringRef text) = 0;
};

/// Gives the values for the places in a text; only passed on here.
class ITextArgumentProvider;

/// The service that looks texts up and formats them. Each call returns 0 after it has called the observer; else there
/// is no text.
class ITextService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x678DF1EE};

    virtual long getText(llvm::StringRef name_space, llvm::StringRef id, llvm::StringRef language,
                         ITextObserver& observer) = 0;
    virtual long formatText(llvm::StringRef text, llvm::StringRef language, ITextObserver& observer) = 0;
    virtual void reserved13() {}
    virtual long formatTextWithArguments(llvm::StringRef text, llvm::StringRef language, unsigned long units,
                                         ITextObserver& observer, ITextArgumentProvider& provider) = 0;
};

} // namespace vorta
