/// What a log viewer keeps of an event: its time, its status word, who has entered it and its message. An entry has a
/// fixed size, so storing one allocates nothing.
#pragma once

#include "diagnostics.h"

#include <cstddef>

namespace vorta::Logg
{

using LogEvent = IDiagnosticService::LogEvent;

class ILogEntry
{
public:
    virtual ~ILogEntry() = default;
    virtual long errorCode() const = 0;
    virtual const char* origin() const = 0;  ///< NULL = there is none
    virtual const char* message() const = 0; ///< NULL = there is none
    virtual unsigned long epoch() const = 0; ///< seconds since 1970
    virtual long timeMicroSec() const = 0;   ///< within that second
};

class LogEntry final : public ILogEntry
{
public:
    /// Fills the entry. The message gets the room that the origin leaves.
    void event(LogEvent* event);

    long errorCode() const override { return code_; }
    const char* origin() const override { return originEnd_ > 0 ? text_ : nullptr; }
    const char* message() const override { return messageEnd_ > originEnd_ ? text_ + originEnd_ : nullptr; }
    unsigned long epoch() const override { return seconds_; }
    long timeMicroSec() const override { return microseconds_; }

private:
    void setTime_(long eventMs);
    void setTexts_(LogEvent& event);

    unsigned long seconds_ = 0;
    long microseconds_ = 0;
    long code_ = 0;
    size_t originEnd_ = 0;  ///< behind the origin's NUL, where the message begins
    size_t messageEnd_ = 0; ///< at the message's NUL
    char text_[250] = {};
};

} // namespace vorta::Logg
