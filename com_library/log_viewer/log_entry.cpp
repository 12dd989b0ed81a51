#include "log_viewer/log_entry.h"

#include "runtime/system_time.h"
#include "text/text_functions.h"

#include <algorithm>

namespace vorta::Logg
{

void LogEntry::event(LogEvent* event)
{
    setTime_(static_cast<long>(event->stamp));
    code_ = event->eventId();
    setTexts_(*event);
}

/// The time at which the event was made, however late it is delivered.
void LogEntry::setTime_(long eventMs)
{
    KQ::Core::CRealtime now{.year = 1970, .month = 1, .day = 1}; // stays when the clock can't be read
    KQ::Core::GetRealtime(now);
    long nanoseconds = 0;
    SysTime::realToCorrectedSysTime(now, eventMs, seconds_, nanoseconds);
    microseconds_ = nanoseconds / 1000;
}

void LogEntry::setTexts_(LogEvent& event)
{
    char* const message = copyCString(text_, event.enteredBy(), sizeof text_) + 1;
    originEnd_ = messageEnd_ = message - text_;
    const long room = sizeof text_ - originEnd_;
    if (room == 0)
        return;
    messageEnd_ += std::clamp(event.getText(message, room, nullptr), 0L, room - 1);
    text_[messageEnd_] = '\0';
}

} // namespace vorta::Logg
