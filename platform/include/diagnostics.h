/// Log events of the component framework: who makes them, who writes them and who is told.
#pragma once

#include "registry.h"

namespace vorta
{

class ISerializer;

/// Chains objects without memory of its own.
struct BaseNode
{
    BaseNode* next = nullptr;
};

/// What every event has: its time, its origin, and its place in a queue.
class EventHead
{
public:
    virtual ~EventHead() = default;
    virtual void dispose() = 0;
    virtual bool isOfType(unsigned long type) = 0;
    virtual void getEventData(ISerializer& serializer) = 0;

    BaseNode link;
    unsigned long stamp = 0; ///< `clock_ms` when the event was made
    XpIfl::Pointer<IRegistry> origin;
};
static_assert(sizeof(EventHead) == 16);

class Event : public EventHead
{
public:
    virtual bool finish() { return true; }
};

/// The service that makes log events and writes them to the log.
class IDiagnosticService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x31B0B51E};

    /// One entry of a log, with the values attached to it in order.
    class LogEvent : public Event
    {
    public:
        virtual long attach(long value) = 0;
        virtual long attach(unsigned long value) = 0;
        virtual long attach(double value) = 0;
        virtual long attach(const char* value) = 0;
        virtual long attachQuantity(double value, long unit, const char* text) = 0;
        virtual void linkParent(XpIfl::Pointer<LogEvent>& parent) = 0; ///< the event that caused this one
        virtual long eventId() = 0;
        virtual const char* enteredBy() = 0; ///< never NULL
        /// Writes the text and returns its length without the NUL, which is always written; negative = there is no text.
        virtual long getText(char* buffer, unsigned long size, const char* language) = 0;
        virtual unsigned long recordId() = 0; ///< its id in the log, 0 = not written yet
        virtual XpIfl::Pointer<LogEvent> parent() = 0;
        virtual long acquire() = 0;
        virtual long release() = 0;
    };

    /// Returns a new event. The caller attaches its values, and then sends it.
    virtual XpIfl::Pointer<LogEvent> createEvent(long event_id, XpIfl::Pointer<IRegistry> origin,
                                                 const char* source) = 0;
    virtual void sendEvent(XpIfl::Pointer<LogEvent> event) = 0;
};

/// Is told of every event while it is subscribed.
class IEventSubscriber
{
public:
    virtual ~IEventSubscriber() = default;
    virtual void executeEvent(Event& event) = 0;
};

/// Hands on every event that was sent, on a task of its own.
class IEventService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0xC99976AB};
    static constexpr KQ::IfIdentifierType earlier_id_{classification::service, 0xC99976A9};

    virtual long subscribe(IEventSubscriber& subscriber) = 0;
    virtual long unsubscribe(IEventSubscriber& subscriber) = 0; ///< no event comes after it has returned
};

} // namespace vorta
