/// "vorta.Com.Event": hands every event that was sent to the subscribers. It does so on a task of its own, because
/// senders hold locks.
#pragma once

#include "diagnostics.h"
#include "framework/framework_service.h"
#include "framework/service_task.h"

#include <deque>
#include <vector>

namespace platform
{

class EventService final : public FrameworkService<vorta::IEventService>
{
public:
    static constexpr char task_name[] = "Com events";
    static constexpr size_t queue_size = 1000; ///< when more events wait, the oldest is dropped

    EventService() : FrameworkService(vorta::instance_name::events) {}

    long subscribe(vorta::IEventSubscriber& subscriber) override;
    /// Waits for a delivery that is under way.
    long unsubscribe(vorta::IEventSubscriber& subscriber) override;

    void post(XpIfl::Pointer<vorta::IDiagnosticService::LogEvent> event);

    void drop_orphans();
    void clear();

private:
    static constexpr uint32_t priority = 45;

    struct Subscription
    {
        vorta::IEventSubscriber* subscriber;
        const void* code;
    };
    bool is_subscribed(const vorta::IEventSubscriber* subscriber) const;
    bool deliver_next_event();

    std::vector<Subscription> subscriptions_;
    std::deque<XpIfl::Pointer<vorta::IDiagnosticService::LogEvent>> events_;
    uint32_t delivery_section_ = 0; ///< held while a subscriber runs; made with the first subscription
    ServiceTask task_{task_name, priority, [this] { return deliver_next_event(); }};
};

} // namespace platform
