/*
 * Makes log events for the module and sends them through one logger object, built by the first
 * entry. The logger chooses once between a `LocalLog` set by `redirect` and the diagnostic
 * service. An event from `Log::event` gets a first value (a status, the id of its cause or "-"),
 * can take further values from the caller and goes out with `send`. `debug`, `info`, `warning` and
 * `error` format a text, create the event and send it in one call. Without a destination no event
 * is created and the entry is dropped without an error.
 */
#include "logging/log.h"

#include "logbook.h"
#include "logging/local_log.h"
#include "services/weak_service_ref.h"

#include <cstdarg>
#include <cstdio>

namespace vorta
{
namespace Internal
{
namespace
{

constexpr uint32_t no_diagnostics_warning = 50000;
constexpr long debug_event = 0x409003E7;
constexpr size_t text_size = 256;

LocalLog* pLocalLoggerExt = nullptr; ///< where `redirect` has sent the module's entries
// A plain flag without a destructor, so it can still be read after the logger is gone.
bool loggerEnded = false;

using LogEventPointer = XpIfl::Pointer<IDiagnosticService::LogEvent>;

/// The module's one way out for its events: a log of its own, or the diagnostic service as long as there is one.
class LoggerImplementation
{
public:
    // Read only here: `redirect` has to come before the first entry, or it has no effect.
    LoggerImplementation() : localLog_(pLocalLoggerExt)
    {
        if (!localLog_)
            bindDiagnostics();
    }
    ~LoggerImplementation() { loggerEnded = true; }

    LogEventPointer create(long eventId, const XpIfl::Pointer<IRegistry>& origin, const char* source)
    {
        if (localLog_)
            return localLog_->create(eventId, origin, source);
        if (const auto diagnostics = diagnostics_.get())
            return diagnostics->createEvent(eventId, origin, source);
        return {};
    }

    void send(const LogEventPointer& event)
    {
        // The same choice as in `create`. The two have to agree, because `LocalLog::send` casts
        // the event to its own type.
        if (localLog_)
            localLog_->send(event);
        else if (const auto diagnostics = diagnostics_.get())
            diagnostics->sendEvent(event);
    }

private:
    void bindDiagnostics()
    {
        IComService* com = vortaCom::get();
        if (!com)
            return;
        // Tried once, when the logger is built. The warning goes straight to the controller's
        // logbook, since the logger has no way out of its own at this point.
        const long status =
            com->bindService(instance_name::diagnostics, classification::service, diagnostics_);
        if (status < 0)
            ERRxwarning(no_diagnostics_warning, status,
                        "Log: No diagnostic logger service found. All subsequent logging will be skipped.");
    }

    WeakServiceRef<IDiagnosticService, StdUnregister> diagnostics_;
    LocalLog* localLog_;
};

/// Built by the first entry. NULL once the module's exit handlers have run: what comes later is not logged.
LoggerImplementation* instance()
{
    // Checked before the static object below is touched, which would otherwise be used after its
    // destruction.
    if (loggerEnded)
        return nullptr;
    static LoggerImplementation logger;
    return &logger;
}

LogEventPointer createEvent(long eventId, const XpIfl::Pointer<IRegistry>& origin, const char* source)
{
    LoggerImplementation* logger = instance();
    return logger ? logger->create(eventId, origin, source) : LogEventPointer();
}

void sendEvent(const LogEventPointer& event)
{
    if (LoggerImplementation* logger = instance())
        logger->send(event);
}

void createAndSend(const XpIfl::Pointer<IRegistry>& origin, const char* source, long eventId,
                   const char* format, va_list arguments)
{
    const LogEventPointer event = createEvent(eventId, origin, source);
    if (!event)
        return;
    char text[text_size] = "";
    // Cuts the text at 255 characters and ends it with a NUL.
    std::vsnprintf(text, sizeof text, format, arguments);
    event->attach(text);
    sendEvent(event);
}

/// A status of the operating system says all in its low half.
long shownStatus(long status)
{
    constexpr long facility_bits = 0x0FFF0000;
    // 0x80000005 has no facility bits and is shown as 5; 0xC09003FA has 0x00900000 there and is
    // kept whole.
    return status & facility_bits ? status : status & 0xFFFF;
}

using Origin = const XpIfl::Pointer<IRegistry>&;

LogEventPointer createFrom(long eventId, Origin origin) { return createEvent(eventId, origin, nullptr); }
LogEventPointer createFrom(long eventId, const char* source) { return createEvent(eventId, {}, source); }

template <class Value, class From>
Log::EventRef makeEvent(long eventId, Value first, From&& from)
{
    Log::EventRef event(createFrom(eventId, from));
    // The first place is filled even when there is nothing to say, so that the values which the
    // caller attaches keep their places.
    event.attach(first);
    return event;
}

template <class From>
Log::EventRef makeEvent(const Log::EventRef& cause, long eventId, From&& from)
{
    // The cause can be empty when nothing could be logged at its time. The new event then stands
    // alone, with "-" in place of the cause's id.
    if (!cause)
        return makeEvent(eventId, "-", from);
    Log::EventRef event = makeEvent(eventId, cause.get()->eventId(), from);
    if (event) {
        // `linkParent` takes a reference that isn't const, so it needs a variable to bind to.
        LogEventPointer parent = cause.get();
        event.get()->linkParent(parent);
    }
    return event;
}

} // namespace
} // namespace Internal

void Log::EventRef::send() const
{
    if (event_)
        Internal::sendEvent(event_);
}

Log::EventRef Log::event(long eventId, const XpIfl::Pointer<IRegistry>& origin)
{
    return Internal::makeEvent(eventId, "-", origin);
}

Log::EventRef Log::event(long eventId, const char* source)
{
    return Internal::makeEvent(eventId, "-", source);
}

Log::EventRef Log::event(long status, long eventId, const XpIfl::Pointer<IRegistry>& origin)
{
    return Internal::makeEvent(eventId, Internal::shownStatus(status), origin);
}

Log::EventRef Log::event(long status, long eventId, const char* source)
{
    return Internal::makeEvent(eventId, Internal::shownStatus(status), source);
}

Log::EventRef Log::event(const EventRef& cause, long eventId, const XpIfl::Pointer<IRegistry>& origin)
{
    return Internal::makeEvent(cause, eventId, origin);
}

Log::EventRef Log::event(const EventRef& cause, long eventId, const char* source)
{
    return Internal::makeEvent(cause, eventId, source);
}

void Log::debug(const char* source, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Internal::createAndSend({}, source ? source : "", Internal::debug_event, format, arguments);
    va_end(arguments);
}

void Log::info(const XpIfl::Pointer<IRegistry>& origin, const char* source, long eventId, const char* format,
               ...)
{
    va_list arguments;
    va_start(arguments, format);
    Internal::createAndSend(origin, source, eventId, format, arguments);
    va_end(arguments);
}

void Log::warning(const XpIfl::Pointer<IRegistry>& origin, const char* source, long eventId,
                  const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Internal::createAndSend(origin, source, eventId, format, arguments);
    va_end(arguments);
}

void Log::error(const XpIfl::Pointer<IRegistry>& origin, const char* source, long eventId, const char* format,
                ...)
{
    va_list arguments;
    va_start(arguments, format);
    Internal::createAndSend(origin, source, eventId, format, arguments);
    va_end(arguments);
}

// Only the address is kept: the log has to live as long as the logger uses it.
void Log::redirect(LocalLog& log) { Internal::pLocalLoggerExt = &log; }

Log::Result Log::Result::replaceWith(long newCode) const
{
    // With an event, the new one is linked to it as its cause; otherwise the old code lives on as
    // the first value of a new event. Nothing is sent here.
    return {newCode, event ? follow(newCode).get() : Log::event(code, newCode, "").get()};
}

Log::EventRef Log::Result::log(long eventId) const
{
    return event ? follow(eventId) : Log::event(eventId, "");
}

/// An event that this one has caused, from the same component or source.
Log::EventRef Log::Result::follow(long eventId) const
{
    // `event` must not be empty here; both callers test it first.
    const EventRef cause(event);
    return event->origin ? Log::event(cause, eventId, event->origin)
                         : Log::event(cause, eventId, event->enteredBy());
}

} // namespace vorta
