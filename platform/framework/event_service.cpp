/*
 * Queues sent events and hands them one by one to the subscribers. post() only stores an event and
 * wakes the task, which takes it out again in deliver_next_event(). The delivery section is held
 * around each call of a subscriber and while one is removed, so no subscriber runs any more once
 * unsubscribe() has returned.
 */
#include "framework/event_service.h"

#include "framework/framework_status.h"
#include "framework/module_code.h"
#include "kernel.h"
#include "runtime/complaints.h"

#include <algorithm>

namespace platform
{
namespace
{

class InSection
{
public:
    explicit InSection(uint32_t section) : section_(section) { RtkEnterCriticalSection(section_); }
    ~InSection() { RtkLeaveCriticalSection(section_); }
    InSection(const InSection&) = delete;
    InSection& operator=(const InSection&) = delete;

private:
    uint32_t section_;
};

} // namespace

long EventService::subscribe(vorta::IEventSubscriber& subscriber)
{
    // A handle of 0 means that there is no section yet. If it can't be made, the subscriber isn't
    // added.
    if (!delivery_section_ && RtkCreateCriticalSection(nullptr, &delivery_section_) != status::done)
        return framework_status::not_served;
    // Subscribing twice succeeds but leaves one entry, so an event arrives once.
    if (!is_subscribed(&subscriber))
        subscriptions_.push_back({&subscriber, code_of(&subscriber)});
    return 0;
}

long EventService::unsubscribe(vorta::IEventSubscriber& subscriber)
{
    if (!is_subscribed(&subscriber))
        return framework_status::not_found;
    // A known subscriber implies that the section exists, which is why the check above comes
    // first.
    const InSection no_delivery(delivery_section_);
    std::erase_if(subscriptions_, [&](const Subscription& known) { return known.subscriber == &subscriber; });
    if (subscriptions_.empty())
        events_.clear();
    return 0;
}

void EventService::post(XpIfl::Pointer<vorta::IDiagnosticService::LogEvent> event)
{
    if (subscriptions_.empty())
        return;
    // With 1000 events waiting, the next one pushes out the one at the front.
    if (events_.size() == queue_size)
        events_.pop_front();
    events_.push_back(std::move(event));
    task_.wake();
}

bool EventService::is_subscribed(const vorta::IEventSubscriber* subscriber) const
{
    return std::ranges::any_of(subscriptions_,
                               [&](const Subscription& known) { return known.subscriber == subscriber; });
}

bool EventService::deliver_next_event()
{
    if (events_.empty())
        return false;
    // Taken out of the queue first, so that the event stays alive and the queue may change while
    // subscribers run.
    const auto event = std::move(events_.front());
    events_.pop_front();
    for (const Subscription& known : std::vector(subscriptions_)) { // they may come and go meanwhile
        const InSection delivery(delivery_section_);
        // Asked again inside the section, because the copy may still name a subscriber that has
        // left. One that joins during the loop waits for the next event.
        if (is_subscribed(known.subscriber))
            known.subscriber->executeEvent(*event);
    }
    return true;
}

void EventService::drop_orphans()
{
    if (std::erase_if(subscriptions_, [](const Subscription& known) { return !is_loaded(known.code); }))
        complain("a subscriber of events is still there after its module has gone");
    if (subscriptions_.empty())
        events_.clear();
}

void EventService::clear()
{
    subscriptions_.clear();
    events_.clear();
    // Makes the next subscription create a new section.
    delivery_section_ = 0;
    task_.forget();
}

} // namespace platform
