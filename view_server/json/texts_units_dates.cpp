// The operations of the JSON writer that need the framework's services or a clock.

#include "clock_and_text.h"
#include "services/service_cast.h"
#include "json/json_writer.h"
#include "json/time_printer.h"

#include <atomic>
#include <llvm/ADT/SmallString.h>

namespace vorta::View
{
namespace
{

constexpr long no_text_service = -1;

/// Writes the text that a service delivers, once.
class TextObserver final : public ITextObserver
{
public:
    explicit TextObserver(IDataSet& out) : out_(out) {}
    bool hasWritten() const { return written_; }

    // Later texts are passed over, with 0 as well: behind a key, a second value would land where
    // the next key belongs.
    long onText(llvm::StringRef text) override
    {
        if (!written_)
            out_.value(text);
        written_ = true;
        return 0;
    }

private:
    IDataSet& out_;
    bool written_ = false;
};

// Null arguments select the plain call, which gets the language but not the unit system.
long format(ITextService& service, llvm::StringRef text, Presentation client, ITextObserver& observer,
            ITextArgumentProvider* arguments)
{
    if (!arguments)
        return service.formatText(text, client.language, observer);
    return service.formatTextWithArguments(
        text, client.language, static_cast<unsigned long>(client.unitSystem), observer, *arguments);
}

/// Has a text that was looked up formatted before it is written.
class TextFormatObserver final : public ITextObserver
{
public:
    TextFormatObserver(ITextService& service, Presentation client, ITextObserver& next,
                       ITextArgumentProvider* arguments)
        : service_(service), client_(client), next_(next), arguments_(arguments)
    {}

    // Called with the text as it was looked up. The formatted one goes on to next_, and the status
    // of the formatting is returned to the lookup.
    long onText(llvm::StringRef text) override { return format(service_, text, client_, next_, arguments_); }

private:
    ITextService& service_;
    Presentation client_;
    ITextObserver& next_;
    ITextArgumentProvider* arguments_;
};

/// Asked for anew after half an hour, so that a change of the time zone shows.
short getUtcOffset()
{
    constexpr uint32_t valid_for = 1'800'000'000; // µs
    static constinit std::atomic<bool> known = false;
    static constinit std::atomic<uint32_t> askedAt = 0;
    static constinit std::atomic<short> offset = 0;
    const uint32_t now = RtkReadUsecCounter();
    // Unsigned subtraction stays right when the counter wraps: asked at 4,200,000,000 and now at
    // 5,032,704, the age is 100,000,000 µs, so the old offset still holds.
    if (!known || now - askedAt >= valid_for) {
        // Stored before known is set, so a task that sees known also finds an offset. Two tasks
        // may ask at the same time; each then stores its own answer.
        offset = GetTimeOffset();
        askedAt = now;
        known = true;
    }
    return offset;
}

IDataSet& writeTime(IDataSet& out, TimePrinter time, const char* format)
{
    // The value only refers to this array, so it has to be written out before this function
    // returns, as JsonWriter::value() does.
    char text[40];
    const int length = time.print(format, text, sizeof text);
    return out.value(llvm::StringRef(text, static_cast<size_t>(length)));
}

constexpr short milliseconds(unsigned long nanoseconds)
{
    // Rounds down, so 999,999,999 gives 999 and not 1000, which would need a carry into the
    // seconds.
    return static_cast<short>(nanoseconds / 1'000'000);
}

} // namespace

/// Found once, it stays with the writer.
XpIfl::Pointer<ITextService> JsonWriter::getTextService_()
{
    // A service that isn't found leaves the pointer empty, so the next text looks for it again.
    if (!textService_)
        textService_ = findService<ITextService>(vortaCom::tryGet(), instance_name::texts);
    return textService_;
}

/// Whatever the service does, exactly one value is written.
template <class Call>
IDataSet& JsonWriter::writeText_(long failure, llvm::StringRef failing, Call&& call)
{
    // Lives on the stack, so the service has to deliver the text before its call returns.
    TextObserver observer(*this);
    const auto service = getTextService_();
    const long status = service ? call(*service, observer) : no_text_service;
    // A status other than 0 is reported even when a text was written, and that text stays. Status
    // 0 without a text counts as a failure too.
    if (validator_ && (status != 0 || !observer.hasWritten()))
        validator_->invalidText(failure, failing);
    return observer.hasWritten() ? *this : value(nullptr);
}

IDataSet& JsonWriter::text(llvm::StringRef nameSpace, llvm::StringRef id)
{
    return writeText_(IValidate::text_not_found, id, [&](ITextService& service, ITextObserver& observer) {
        return service.getText(nameSpace, id, presentation_.language, observer);
    });
}

IDataSet& JsonWriter::lookUpAndFormat_(llvm::StringRef nameSpace, llvm::StringRef id,
                                       ITextArgumentProvider* arguments)
{
    return writeText_(IValidate::text_not_found, id, [&](ITextService& service, ITextObserver& observer) {
        // The lookup delivers to the formatter, and that to the observer. When a text is found but
        // its formatting delivers nothing, the validator still gets text_not_found with the id.
        TextFormatObserver formatter(service, presentation_, observer, arguments);
        return service.getText(nameSpace, id, presentation_.language, formatter);
    });
}

IDataSet& JsonWriter::format_(llvm::StringRef text, ITextArgumentProvider* arguments)
{
    return writeText_(IValidate::text_not_formatted, text,
                      [&](ITextService& service, ITextObserver& observer) {
                          return format(service, text, presentation_, observer, arguments);
                      });
}

IDataSet& JsonWriter::formattedText(llvm::StringRef nameSpace, llvm::StringRef id)
{
    return lookUpAndFormat_(nameSpace, id, nullptr);
}

IDataSet& JsonWriter::formattedText(llvm::StringRef nameSpace, llvm::StringRef id,
                                    ITextArgumentProvider& arguments)
{
    return lookUpAndFormat_(nameSpace, id, &arguments);
}

IDataSet& JsonWriter::formatText(llvm::StringRef text) { return format_(text, nullptr); }

IDataSet& JsonWriter::formatText(llvm::StringRef text, ITextArgumentProvider& arguments)
{
    return format_(text, &arguments);
}

IDataSet& JsonWriter::unitDatapoint(double number, llvm::StringRef unitId)
{
    const auto service = display_.held();
    if (!service)
        return value(nullptr);
    // Zeroed so that presence flags which the call leaves alone read as absent.
    DisplayRecord shown = {};
    service->formatDatapoint(number, unitId, static_cast<unsigned long>(presentation_.unitSystem), 1, &shown);

    node().key("id").value(unitId);
    if (shown.minimum_present)
        key("minValue").value(shown.minimum);
    if (shown.maximum_present)
        key("maxValue").value(shown.maximum);
    // Unlike the limits, this key is there in any case, with null when there is no unit. A unit
    // with a text joins it to the code: mm and MMT become mm|MMT.
    key("unit");
    if (!shown.unit_present) {
        value(nullptr);
    } else if (shown.unit_text && *shown.unit_text) {
        llvm::SmallString<50> unit(shown.unit_text);
        unit += '|';
        unit += shown.unit_code;
        value(unit.str());
    } else {
        value(shown.unit_code);
    }
    const std::pair<const char*, int8_t> digits[] = {
        {"decimalPlaces", shown.decimal_places},
        {"minimumIntegerDigits", shown.minimum_integer_digits},
        {"maximumIntegerDigits", shown.maximum_integer_digits},
    };
    // A negative count leaves its key out, while 0 is written. The int8_t is promoted to int, so
    // it goes out as a number.
    for (const auto& [name, count] : digits)
        if (count >= 0)
            key(name).value(count);
    return key("value").value(shown.value).endNode();
}

IDataSet& JsonWriter::utcDateTime(unsigned long seconds, unsigned long nanoseconds, short offsetMinutes)
{
    return writeTime(*this, {seconds, milliseconds(nanoseconds), offsetMinutes}, "%Y-%m-%dT%H:%M:%S.%L%z");
}

IDataSet& JsonWriter::dateTime(unsigned long seconds, unsigned long nanoseconds, DateTimeType type)
{
    switch (type) {
    case DateTimeType::Unzoned:
        return writeTime(*this, {seconds, milliseconds(nanoseconds), 0}, "%Y-%m-%dT%H:%M:%S.%L");
    case DateTimeType::Local: {
        const short offset = getUtcOffset();
        // Takes local seconds back to UTC: an offset of 60 subtracts 3600. A negative one works by
        // unsigned wraparound, so -300 adds 18000.
        return utcDateTime(seconds - 60ul * offset, nanoseconds, offset);
    }
    case DateTimeType::Utc:
        return writeTime(*this, {seconds, milliseconds(nanoseconds), 0}, "%Y-%m-%dT%H:%M:%S.%LZ");
    // The seconds are UTC already, so the offset is passed on without being subtracted.
    case DateTimeType::UtcToLocal: return utcDateTime(seconds, nanoseconds, getUtcOffset());
    }
    // A type outside these cases writes nothing, so behind a key awaitsValue() stays true.
    return *this;
}

} // namespace vorta::View
