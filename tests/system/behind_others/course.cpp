#include "course.h"

#include <algorithm>
#include <sstream>

namespace behind_others
{
namespace
{

/// A movement may begin between two drive units.
constexpr int32_t rounding = 1;
/// A list that changes a running movement has only what differs from the drive's values, so it takes longer behind another block.
constexpr int longest_delay = 3; // cycles

std::string text(const std::vector<badly_treated::Outputs>& outputs)
{
    std::string text;
    for (const badly_treated::Outputs& shown : outputs)
        text += (text.empty() ? "" : ",") +
                (shown.text_without_state().empty() ? " nothing" : shown.text_without_state());
    return text;
}

using Axis = int32_t Ways::*;

int32_t longest_step(const std::vector<Ways>& ways, Axis axis)
{
    int32_t longest = 0;
    for (size_t i = 1; i < ways.size(); ++i)
        longest = std::max(longest, std::abs(ways[i].*axis - ways[i - 1].*axis));
    return longest;
}

/// Returns whether the axis has been there within some cycles around this one.
bool has_been(const std::vector<Ways>& ways, Axis axis, int cycle, int32_t way)
{
    const int last = static_cast<int>(ways.size()) - 1;
    const auto [least, most] =
        std::ranges::minmax_element(ways.begin() + std::max(cycle - longest_delay, 0),
                                    ways.begin() + std::min(cycle + longest_delay, last) + 1, {}, axis);
    return way >= (*least).*axis - rounding && way <= (*most).*axis + rounding;
}

/// One start takes some cycles longer than the other, so the ways are compared as far as both are known.
std::string difference(const char* who, Axis axis, std::vector<Ways> first, std::vector<Ways> second)
{
    const size_t cycles = std::min(first.size(), second.size());
    first.resize(cycles);
    second.resize(cycles);
    size_t cycle = 0;
    while (cycle < cycles && has_been(first, axis, static_cast<int>(cycle), second[cycle].*axis))
        ++cycle;
    if (cycle == cycles)
        return "";
    std::ostringstream text;
    text << "  " << who << " leaves its way " << cycle << " cycles after the start. It gets to "
         << second.back().*axis << " instead of " << first.back().*axis << ", and its greatest speed is "
         << longest_step(second, axis) << " instead of " << longest_step(first, axis)
         << " drive units a cycle.\n";
    return text.str();
}

} // namespace

std::string difference(const Course& first, const Course& second)
{
    std::ostringstream text;
    if (first.outputs != second.outputs)
        text << "  It shows" << behind_others::text(second.outputs) << " instead of"
             << behind_others::text(first.outputs) << ".\n";
    text << difference("The slave", &Ways::slave, first.alone, second.alone)
         << difference("The master", &Ways::master, first.alone, second.alone)
         << difference("The slave of a master that sets off", &Ways::slave, first.led, second.led)
         << difference("A master that sets off", &Ways::master, first.led, second.led);
    for (const auto& [par_id, value] : first.settings)
        if (const auto found = second.settings.find(par_id);
            found != second.settings.end() && found->second != value)
            text << "  The drive has " << found->second << " instead of " << value << " in parameter "
                 << par_id << ".\n";
    return text.str();
}

} // namespace behind_others
