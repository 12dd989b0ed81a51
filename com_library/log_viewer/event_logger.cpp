/*
 * Keeps log events in a fixed ring that overwrites its oldest entry. An incoming event is tested
 * by type and filter, turned into an entry, and only then stored under the lock, where the
 * listener hears of it. Readers walk the same ring backwards from the newest entry under that
 * lock.
 */
#include "log_viewer/event_logger.h"

#include "frame/guarded.h"

#include <algorithm>
#include <mutex>

namespace vorta::Logg
{
namespace
{

constexpr unsigned long log_event_type = 0x4090F001;

} // namespace

EventLogger::EventLogger(unsigned size, IEventFilter* filter, ILogEventListener* listener)
    : entries_(std::max(size, 1u)), filter_(filter), listener_(listener)
{}

void EventLogger::executeEvent(Event& event)
{
    // The downcast below is valid only for this type of event.
    if (!event.isOfType(log_event_type))
        return;
    tryTo([&] { // an event whose text can't be had is lost
        const XpIfl::Pointer<LogEvent> held(static_cast<LogEvent*>(&event));
        take_(*held);
    });
}

void EventLogger::take_(LogEvent& event)
{
    if (filter_ && !filter_->checkEvent(event))
        return;
    LogEntry entry; // filled outside the lock: the text comes from a service
    entry.event(&event);

    const std::lock_guard lock(mutex_);
    entries_[next_] = entry;
    next_ = (next_ + 1) % entries_.size();
    count_ = std::min<unsigned>(count_ + 1, entries_.size());
    if (listener_)
        listener_->onNewLogEvent();
}

void EventLogger::iterEntries(unsigned first, ILogEntryVisitor& visitor)
{
    const std::lock_guard lock(mutex_);
    // With 4 entries and `next_` at 1, age 0 gives index 0 and age 1 gives index 3. Adding the
    // size first keeps the unsigned sum from going below zero.
    for (unsigned age = first; age < count_; ++age)
        if (!visitor.onEntry(entries_[(next_ + entries_.size() - 1 - age) % entries_.size()]))
            return;
}

unsigned EventLogger::count()
{
    const std::lock_guard lock(mutex_);
    return count_;
}

void EventLogger::clear()
{
    const std::lock_guard lock(mutex_);
    // The old entries stay in memory, but a count of 0 hides them.
    next_ = count_ = 0;
}

} // namespace vorta::Logg
