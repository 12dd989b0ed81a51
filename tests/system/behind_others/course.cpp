/*
 * Turns two courses of the same block into a text of their differences, which is empty if there
 * are none. Outputs and axis states have to match exactly, ways only within a margin, and settings
 * only in parameters that both courses have. The helpers in front each return a piece of text or
 * judge one kind of value, and the difference of two courses joins the pieces. The two questions
 * about room look for particular errors in a single course.
 */
#include "course.h"

#include "error_numbers.h"
#include "parameter_ids.h"

#include <algorithm>
#include <span>
#include <sstream>

namespace behind_others
{
namespace
{

/// A movement may begin between two drive units.
constexpr int32_t rounding = 1;
/// A command to a running movement is a list of what differs from the drive's values, so it takes longer behind another block.
constexpr int longest_delay = 3; // cycles

std::string text(const std::vector<badly_treated::Outputs>& outputs)
{
    std::string text;
    for (const badly_treated::Outputs& shown : outputs)
        text += (text.empty() ? "" : ",") +
                (shown.text_without_state().empty() ? " nothing" : shown.text_without_state());
    return text;
}

// An error is named only where there is one: the pairs 5, 0 and 6, 17 become "5, 6 with error 17".
std::string text(const std::vector<AxisShown>& shown)
{
    std::string text;
    for (const auto& [state, error] : shown)
        text += (text.empty() ? "" : ", ") + std::to_string(state) +
                (error != 0 ? " with error " + std::to_string(error) : "");
    return text;
}

using Axis = int32_t Ways::*;

// The step between neighbouring cycles is the speed in drive units a cycle, whatever its
// direction. With fewer than two entries it is 0.
int32_t longest_step(const std::vector<Ways>& ways, Axis axis)
{
    int32_t longest = 0;
    for (size_t i = 1; i < ways.size(); ++i)
        longest = std::max(longest, std::abs(ways[i].*axis - ways[i - 1].*axis));
    return longest;
}

/// One start takes some cycles longer than the other, so the ways are compared as far as both are known.
std::string difference(const char* who, Axis axis, const std::vector<Ways>& first,
                       const std::vector<Ways>& second, int delay)
{
    // With a delay of 3 cycles and a longest step of 40 units, ways may be 121 units apart;
    // without a delay, 1 unit. Only the first course sets the margin, so a second one that runs
    // too fast can't widen it for itself.
    const int32_t margin = rounding + delay * longest_step(first, axis);
    const auto is_same = [=](const Ways& one, const Ways& other) {
        return std::abs(one.*axis - other.*axis) <= margin;
    };
    const size_t cycles = std::min(first.size(), second.size());
    // The second range is given without an end, so the first has to be cut to the common length.
    const auto parting = std::mismatch(first.begin(), first.begin() + cycles, second.begin(), is_same).first;
    const size_t cycle = parting - first.begin();
    // This also covers an empty way, for which the index of the last common cycle below would be
    // invalid.
    if (cycle == cycles)
        return "";
    std::ostringstream text;
    text << "  " << who << " leaves its way " << cycle << " cycles after the start. It gets to "
         << second[cycles - 1].*axis << " instead of " << first[cycles - 1].*axis
         << ", and its greatest speed is " << longest_step(second, axis) << " instead of "
         << longest_step(first, axis) << " drive units a cycle.\n";
    return text.str();
}

/// A block that finds everything in the drive is done at once.
std::span<const badly_treated::Outputs> behind_start(const std::vector<badly_treated::Outputs>& outputs)
{
    // The condition counts as 0 or 1 entries to skip, so only a first output that is nothing but
    // busy is left out. The span refers to the caller's vector and must not outlive it.
    return std::span(outputs).subspan(!outputs.empty() &&
                                      outputs.front() == badly_treated::Outputs{.busy = true});
}

/// Returns whether the value names a drive block or a channel for a master. It does not matter which one a block has got.
bool names_a_place(uint32_t value)
{
    constexpr uint16_t channels[] = {parid::received_position_master1, parid::received_position_master2,
                                     parid::received_position_master3, parid::received_position_master4,
                                     parid::received_position_master5};
    // The upper bound matters because values have 32 bits: 0x9000 is a place, 0x12000 is not.
    return (value >= first_drive_block && value <= UINT16_MAX) ||
           std::ranges::find(channels, value) != std::end(channels);
}

} // namespace

bool Course::lacks_room() const
{
    constexpr uint16_t errors[] = {error::dfx_not_available, error::cyclic_read_full,
                                   error::cyclic_write_full};
    // An error counts at whatever time it was shown, even if other outputs followed.
    return std::ranges::any_of(outputs, [&](const badly_treated::Outputs& shown) {
        return std::ranges::find(errors, shown.error_id) != std::end(errors);
    });
}

bool Course::helper_lacks_room() const
{
    return std::ranges::find(slave, error::dfx_not_available, &AxisShown::error) != slave.end();
}

std::string difference(const Course& first, const Course& second)
{
    std::ostringstream text;
    // The comparison skips a leading busy, but the text has the complete lists.
    if (!std::ranges::equal(behind_start(first.outputs), behind_start(second.outputs)))
        text << "  It shows" << behind_others::text(second.outputs) << " instead of"
             << behind_others::text(first.outputs) << ".\n";
    for (const auto& [who, axis] : {std::pair("slave", &Course::slave), {"master", &Course::master}})
        if (first.*axis != second.*axis)
            text << "  The " << who << " is in the states " << behind_others::text(second.*axis)
                 << " instead of " << behind_others::text(first.*axis) << ".\n";
    // Ways at the end get the longest delay in either case.
    const int delay = first.has_commands ? longest_delay : 0;
    text << difference("The slave", &Ways::slave, first.alone, second.alone, delay)
         << difference("The master", &Ways::master, first.alone, second.alone, delay)
         << difference("The slave of a master that sets off", &Ways::slave, first.led, second.led, delay)
         << difference("A master that sets off", &Ways::master, first.led, second.led, delay)
         << difference("At the end, the slave", &Ways::slave, first.end, second.end, longest_delay)
         << difference("At the end, the master", &Ways::master, first.end, second.end, longest_delay);
    // A parameter that only one course has is no difference. Two places may differ, such as 0x8000
    // and 0x9000, but not a place and another value.
    for (const auto& [par_id, value] : first.settings)
        if (const auto found = second.settings.find(par_id);
            found != second.settings.end() && found->second != value &&
            !(names_a_place(value) && names_a_place(found->second)))
            text << "  The drive has " << found->second << " instead of " << value << " in parameter "
                 << par_id << ".\n";
    return text.str();
}

} // namespace behind_others
