/// The ring in which a log viewer keeps the latest events. The event service fills it on its own task while the block
/// reads it in the cycle, so it has a lock. Nobody may log or call a service while holding that lock.
#pragma once

#include "log_viewer/log_entry.h"
#include "tasks/mutex.h"

#include <vector>

namespace vorta::Logg
{

class IEventFilter
{
public:
    virtual ~IEventFilter() = default;
    virtual bool checkEvent(LogEvent& event) = 0;
};

class ILogEventListener
{
public:
    virtual ~ILogEventListener() = default;
    /// Called after an entry was stored, with the ring's lock held.
    virtual void onNewLogEvent() = 0;
};

class ILogEntryVisitor
{
public:
    virtual ~ILogEntryVisitor() = default;
    /// Returns false when it has no use for this entry or any further one.
    virtual bool onEntry(const ILogEntry& entry) = 0;
};

class EventLogger final : public IEventSubscriber
{
public:
    /// Allocates all entries, at least one. Filter and listener may be NULL.
    EventLogger(unsigned size, IEventFilter* filter, ILogEventListener* listener);

    /// When the ring is full, the new entry takes the place of the oldest.
    void executeEvent(Event& event) override;
    /// Shows the entries from the newest to the oldest, but for the `first` newest.
    void iterEntries(unsigned first, ILogEntryVisitor& visitor);
    unsigned count();
    void clear();

    /// Returns the ring's lock, which keeps new entries out for the time of several calls.
    KQ::Core::Mutex& mutex() { return mutex_; }

private:
    void take_(LogEvent& event);

    KQ::Core::Mutex mutex_;
    std::vector<LogEntry> entries_;
    unsigned next_ = 0; ///< where the next entry goes
    unsigned count_ = 0;
    IEventFilter* filter_;
    ILogEventListener* listener_;
};

} // namespace vorta::Logg
