/// What has happened last on the badly treated machine, and the first thing that went wrong.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <string>

namespace badly_treated
{

class Diary
{
public:
    explicit Diary(size_t length) : length_(length) {}

    int cycle = 0;
    /// Returns what stands in front of each event.
    std::function<std::string()> situation = [] { return ""; };
    /// How often each thing has come about; it shows whether a search gets anywhere.
    std::map<std::string, int> tally;

    void note(const std::string& event)
    {
        if (has_fault())
            return;
        events_.push_back(std::to_string(cycle) + " " + situation() + " " + event + "\n");
        if (events_.size() > length_)
            events_.pop_front();
    }

    void fail(const std::string& what)
    {
        note(what);
        if (!has_fault())
            fault_ = what + "\n";
    }

    void expect(bool holds, const std::string& otherwise)
    {
        if (!holds)
            fail(otherwise);
    }

    bool has_fault() const { return !fault_.empty(); }

    /// Returns the fault with the events that led to it.
    std::string report() const
    {
        std::string text = fault_;
        for (const std::string& event : events_)
            text += event;
        return text;
    }

private:
    const size_t length_;
    std::deque<std::string> events_;
    std::string fault_;
};

} // namespace badly_treated
