/*
 * Builds log events, writes them to the system log and passes them on to the event service. An
 * event from createEvent collects its attached values in a buffer of its own. sendEvent first
 * writes it to the log, which fills in its record id, and then posts it. A later event linked to
 * it reads that id as its parent's, so parents have to be sent before their children.
 */
#include "framework/diagnostic_service.h"

#include "clock_and_text.h"
#include "event_log.h"
#include "framework/event_service.h"
#include "runtime/scheduler.h"

namespace platform
{
namespace
{

constexpr unsigned long diagnostic_event_type = 0x4090F001;

/// Lives as long as somebody holds it.
class DiagnosticEvent final : public vorta::IDiagnosticService::LogEvent
{
public:
    // The name of a given registry wins over source; with neither, the name is empty. Both may
    // therefore be null.
    DiagnosticEvent(long event_id, const XpIfl::Pointer<vorta::IRegistry>& from, const char* source)
        : event_id_(event_id), entered_by_(from     ? from->getInstanceName()
                                           : source ? source
                                                    : "")
    {
        const NoTaskSwitch no_task_switch;
        stamp = clock_ms();
        origin = from;
    }

    void write()
    {
        // A set record id marks the event as written, so sending it again adds no second record. A
        // parent without a record counts as 0, the same as no parent.
        if (record_id_ == 0)
            eventLogWrite(eventLogIdToHandle(system_event_log), event_id_, parent_ ? parent_->recordId() : 0,
                          0, event_data::blob, evblobGetSize(blob_), values_, entered_by_.c_str(),
                          &record_id_);
    }

    void dispose() override {}
    bool isOfType(unsigned long type) override { return type == diagnostic_event_type; }
    void getEventData(vorta::ISerializer&) override {}

    long attach(long value) override { return evblobAddInt32(blob_, value); }
    long attach(unsigned long value) override { return evblobAddUint32(blob_, value); }
    long attach(double value) override { return evblobAddDouble(blob_, value); }
    long attach(const char* value) override { return evblobAddString(blob_, value); }
    long attachQuantity(double value, long unit, const char* text) override
    {
        return evblobAddQuantity(blob_, value, unit, text);
    }
    void linkParent(XpIfl::Pointer<LogEvent>& parent) override { parent_ = parent; }

    long eventId() override { return event_id_; }
    const char* enteredBy() override { return entered_by_.c_str(); }
    long getText(char* buffer, unsigned long size, const char* language) override
    {
        if (size == 0)
            return 0;
        void* provider = evdescInitializeProvider(0);
        const long length = evdescGetFromEventId(provider, buffer, size, event_id_, language, values_,
                                                 evblobGetSize(blob_), event_data::blob);
        evdescDeInitializeProvider(provider);
        return length;
    }
    unsigned long recordId() override { return record_id_; }
    XpIfl::Pointer<LogEvent> parent() override { return parent_; }

    long acquire() override { return ++references_; }
    long release() override
    {
        // The count is kept in a local because the member is gone after the delete. It starts at
        // 0, so the first holder has to acquire the event before anyone releases it.
        const long references = --references_;
        if (references == 0)
            delete this;
        return references;
    }

private:
    long event_id_;
    std::string entered_by_;
    XpIfl::Pointer<LogEvent> parent_;
    alignas(4) uint8_t values_[1024] = {};
    // Members are initialised in order of declaration. values_ has to stay above blob_, or its
    // zeroes would be written after the blob was created there.
    uint32_t blob_ = evblobCreateToBuffer(values_, sizeof values_, 2);
    uint32_t record_id_ = 0;
    long references_ = 0;
};

} // namespace

XpIfl::Pointer<vorta::IDiagnosticService::LogEvent>
DiagnosticService::createEvent(long event_id, XpIfl::Pointer<vorta::IRegistry> origin, const char* source)
{
    return XpIfl::Pointer<LogEvent>(new DiagnosticEvent(event_id, origin, source));
}

void DiagnosticService::sendEvent(XpIfl::Pointer<LogEvent> event)
{
    // The type is checked before the cast because write() belongs to this class alone. An event of
    // another type skips the log but is still posted.
    if (event->isOfType(diagnostic_event_type))
        static_cast<DiagnosticEvent&>(*event).write();
    // This comes last because the move gives the event away.
    events_.post(std::move(event));
}

} // namespace platform
