/*
 * Builds log events in the module itself and writes them to a logbook of the controller. An event
 * is taken from a shared pool, or allocated when that is empty, filled through `attach`, written
 * by `LocalLog::send` and given back to the pool when its last reference goes. The logbook's
 * handle is looked up when an event is sent and not before, so a log can exist earlier than its
 * logbook.
 */
#include "logging/local_log.h"

#include "event_log.h"
#include "logging/pop_queue.h"
#include "text/text_functions.h"

#include <atomic>

namespace vorta
{
namespace
{

constexpr unsigned long local_event_type = 0x4090F004;

/// Events that are not in use. They are never freed while the module runs.
PopQueue& getEventPool()
{
    static BaseNode dummy;
    static PopQueue pool(dummy);
    return pool;
}

/// An event with all that it says, ready for the controller's event log.
class LocalLogEvent final : public IDiagnosticService::LogEvent
{
public:
    void begin(long eventId, const char* enteredBy, unsigned long recordId)
    {
        event_id_ = eventId;
        record_id_ = recordId;
        copyCString(entered_by_, enteredBy, sizeof entered_by_);
    }
    void write(uint32_t log);

    void dispose() override {}
    bool isOfType(unsigned long type) override { return type == local_event_type; }
    void getEventData(ISerializer&) override {}

    long attach(long value) override { return evblobAddInt32(blob(), value); }
    long attach(unsigned long value) override { return evblobAddUint32(blob(), value); }
    long attach(double value) override { return evblobAddDouble(blob(), value); }
    long attach(const char* value) override { return evblobAddString(blob(), value); }
    long attachQuantity(double value, long unit, const char* text) override
    {
        return evblobAddQuantity(blob(), value, unit, text);
    }
    void linkParent(XpIfl::Pointer<LogEvent>& parent) override { parent_ = parent; }

    long eventId() override { return event_id_; }
    const char* enteredBy() override { return entered_by_; }
    long getText(char* buffer, unsigned long size, const char* language) override;
    unsigned long recordId() override { return record_id_; }
    XpIfl::Pointer<LogEvent> parent() override { return parent_; }

    long acquire() override { return ++references_; }
    long release() override;

private:
    /// Built in place with the first value.
    uint32_t blob()
    {
        // The handle goes back to 0 when the event returns to the pool, so the next use starts a
        // new blob over the old bytes.
        if (!blob_)
            blob_ = evblobCreateToBuffer(values_, sizeof values_, 2);
        return blob_;
    }
    uint32_t valuesSize() const { return blob_ ? evblobGetSize(blob_) : 0; }

    XpIfl::Pointer<LogEvent> parent_;
    char entered_by_[35] = {};
    alignas(4) uint8_t values_[200];
    uint32_t blob_ = 0;
    long event_id_ = 0;
    uint32_t record_id_ = 0;
    std::atomic<long> references_ = 0;
};

void LocalLogEvent::write(uint32_t log)
{
    // Set by the first write, so that a second one does nothing. An event made by
    // `createReference` has its number from the beginning and is not written again.
    if (record_id_)
        return;
    // A parent contributes its record number, which is 0 until it has been written: send the
    // parent before the child.
    eventLogWrite(log, event_id_, parent_ ? parent_->recordId() : 0, 0, platform::event_data::blob,
                  valuesSize(), values_, entered_by_, &record_id_);
}

long LocalLogEvent::getText(char* buffer, unsigned long size, const char* language)
{
    void* provider = evdescInitializeProvider(0);
    const long length = evdescGetFromEventId(provider, buffer, size, event_id_, language, values_,
                                             valuesSize(), platform::event_data::blob);
    evdescDeInitializeProvider(provider);
    return length >= 0 ? length : copyCString(buffer, "Text not found", size) - buffer;
}

long LocalLogEvent::release()
{
    const long references = --references_;
    if (references == 0) {
        // The parent is let go now and not when the event is used again: an idle event would
        // otherwise keep its parent out of the pool.
        parent_ = nullptr;
        blob_ = 0;
        getEventPool().push(link);
    }
    return references;
}

/// NULL when the pool is empty.
LocalLogEvent* takeFromPool()
{
    constexpr uintptr_t link_offset = sizeof(void*); // behind the virtual table
    BaseNode* link = getEventPool().pop();
    // The queue holds the address of the `link` member and not that of the event. The member lies
    // one pointer behind the start of the object, so the event's address is that much lower: with
    // pointers of 4 bytes, 0x1008 becomes 0x1004.
    return link ? reinterpret_cast<LocalLogEvent*>(reinterpret_cast<uintptr_t>(link) - link_offset) : nullptr;
}

XpIfl::Pointer<IDiagnosticService::LogEvent> makeEvent(long eventId, const char* enteredBy,
                                                       unsigned long recordId)
{
    LocalLogEvent* event = takeFromPool();
    if (!event)
        event = new LocalLogEvent;
    event->begin(eventId, enteredBy, recordId);
    return XpIfl::Pointer<IDiagnosticService::LogEvent>(event);
}

uint32_t systemLog()
{
    static const uint32_t log = eventLogHandleGet("$hxlogsys");
    return log;
}

} // namespace

LocalLog::LocalLog(const char* logbook, unsigned long preallocate) : logbook_(logbook)
{
    for (unsigned long i = 1; i < preallocate; ++i)
        getEventPool().push((new LocalLogEvent)->link);
}

LocalLog::~LocalLog()
{
    while (LocalLogEvent* event = takeFromPool())
        delete event;
}

XpIfl::Pointer<LocalLog::LogEvent> LocalLog::create(long eventId, const XpIfl::Pointer<IRegistry>& origin,
                                                    const char* source)
{
    // The name of the origin wins over `source`; with neither, the event is entered by an empty
    // text.
    return makeEvent(eventId, origin ? origin->getInstanceName() : source ? source : "", 0);
}

XpIfl::Pointer<LocalLog::LogEvent> LocalLog::createReference(unsigned long recordId)
{
    return makeEvent(0, "", recordId);
}

void LocalLog::send(const XpIfl::Pointer<LogEvent>& event)
{
    // The cast is unchecked, so the event has to come from a local log and not from the diagnostic
    // service.
    static_cast<LocalLogEvent*>(event.get())->write(handle());
}

/// Until the logbook exists, entries go to the system's.
uint32_t LocalLog::handle()
{
    // While the logbook is missing, the 0 is not kept as an answer: each entry asks again.
    if (!handle_)
        handle_ = eventLogHandleGet(logbook_);
    return handle_ ? handle_ : systemLog();
}

} // namespace vorta
