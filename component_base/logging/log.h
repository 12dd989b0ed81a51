/// How component modules log. An entry is an event: an id, whose bits tell how severe it is, the component or the text
/// that it comes from, attached values, and maybe the event that caused it.
///
///     Log::event(status, event_id, component).attach(file).attach(device).send();
#pragma once

#include "diagnostics.h"

namespace vorta
{

class LocalLog;

class Log
{
public:
    using LogEvent = IDiagnosticService::LogEvent;

    /// An event under construction; empty when nobody takes events, and then all calls do nothing.
    class EventRef
    {
    public:
        EventRef() = default;
        explicit EventRef(XpIfl::Pointer<LogEvent> event) : event_(std::move(event)) {}

        explicit operator bool() const { return bool(event_); }
        const XpIfl::Pointer<LogEvent>& get() const { return event_; }

        template <class Value>
        EventRef& attach(Value value)
        {
            if (event_)
                event_->attach(value);
            return *this;
        }
        void send() const;

    private:
        XpIfl::Pointer<LogEvent> event_;
    };

    /// A status with the event that explains it. The getters of components return it.
    struct Result
    {
        long code = 0;
        XpIfl::Pointer<LogEvent> event = {};

        /// Returns a result with the new code, caused by this one. The new event is not sent.
        Result replaceWith(long newCode) const;
        /// Returns an event caused by this one, for the caller to send.
        EventRef log(long eventId) const;

    private:
        EventRef follow(long eventId) const;
    };

    // These return a new event, with "-", the status or the id of the cause as the first value.
    static EventRef event(long eventId, const XpIfl::Pointer<IRegistry>& origin);
    static EventRef event(long eventId, const char* source);
    static EventRef event(long status, long eventId, const XpIfl::Pointer<IRegistry>& origin);
    static EventRef event(long status, long eventId, const char* source);
    static EventRef event(const EventRef& cause, long eventId, const XpIfl::Pointer<IRegistry>& origin);
    static EventRef event(const EventRef& cause, long eventId, const char* source);

    // These make an event and send it at once, with a text of at most 255 characters. The id tells how severe the entry is.
    static void debug(const char* source, const char* format, ...) __attribute__((format(printf, 2, 3)));
    static void info(const XpIfl::Pointer<IRegistry>& origin, const char* source, long eventId,
                     const char* format, ...) __attribute__((format(printf, 4, 5)));
    static void warning(const XpIfl::Pointer<IRegistry>& origin, const char* source, long eventId,
                        const char* format, ...) __attribute__((format(printf, 4, 5)));
    static void error(const XpIfl::Pointer<IRegistry>& origin, const char* source, long eventId,
                      const char* format, ...) __attribute__((format(printf, 4, 5)));

    /// Sends all events into that log from now on, past the diagnostic service. Acts only before the module's first entry.
    static void redirect(LocalLog& log);
};
static_assert(sizeof(Log::Result) == 8);

} // namespace vorta
