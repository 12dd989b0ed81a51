/*
 * Checks in each cycle that the slave stands where the shown relation and shifts put it for the
 * master's position. watch() keeps a short history and waits until the outputs have been steady
 * long enough; then begin() tabulates the passes and lists possible starts of the coupling, and
 * check() moves them along with the master and strikes out those whose distance from the slave
 * varies too much. When none is left, the diary gets a fault. The list is carried from check to
 * check.
 */
#include "sync_watch.h"

#include "cam_values.h"

namespace badly_treated
{

// The examined positions lie 80 cycles back. At the first check steady_cycles_ is 120, so the
// outputs were the same for 40 cycles before that place and for 80 after it.
void SyncWatch::watch(const ShownSync& shown, int64_t master, int64_t slave)
{
    positions_.push_front({master, slave});
    positions_.resize(cycles_after + longest_delay + 1);

    // A shift changes nothing but its own part of the relation, as long as the same block shows it.
    if (shown.block != shown_.block || shown.relation != shown_.relation ||
        shown.offset.block != shown_.offset.block || shown.phase.block != shown_.phase.block)
        beginnings_.clear();
    // A NaN shift differs even from itself, so the count stays at 0 for as long as a shift is on
    // its way.
    steady_cycles_ = std::exchange(shown_, shown) == shown ? steady_cycles_ + 1 : 0;
    if (steady_cycles_ == 0 && shown.relation.choice != nullptr)
        beginnings_.clear(); // nobody knows which cams will have run until the next check
    note_last_move();
    if (shown.block == nullptr || steady_cycles_ < cycles_before + cycles_after || diary_.has_fault())
        return;
    if (beginnings_.empty()) {
        if (may_wait())
            return;
        begin();
    }
    check();
}

void SyncWatch::note_last_move()
{
    constexpr int64_t longest_step = 100; // only a homing takes a master further
    const auto& [master, slave] = positions_[cycles_after];
    const auto& [master_before, slave_before] = positions_[cycles_after + 1];
    // The slave may answer up to three cycles late, so for a master running back the older, higher
    // place is taken.
    const int64_t place = std::max(master, positions_[cycles_after + longest_delay].master);
    const bool may_be_shifted = steady_cycles_ < cycles_before + cycles_after; // also while it waits
    if (std::abs(master - master_before) > longest_step)
        last_move_ = master;
    else if (slave != slave_before)
        last_move_ = may_be_shifted ? std::max(last_move_, place) : place;
}

/// Returns whether a master that has run back may have left the slave at the start of a pass. Nobody has seen how far away that
/// is.
bool SyncWatch::may_wait() const
{
    const bool stands = positions_[cycles_after].slave == positions_[cycles_after - 1].slave;
    return shown_.relation.runs_back != RunsBack::into_pass_before && stands &&
           positions_[cycles_after].master < last_move_;
}

// Samples one pass at each unit of the master. A gear of 3 to 2 without an interval has length 1
// and becomes {0, 1.5}; a cam's period is stretched by the master factor.
SyncWatch::Pass SyncWatch::pass_of(const Relation& relation)
{
    const auto& [slave_factor, master_factor, cam, choice, stays, command, interval] = relation;
    const double length = cam != nullptr        ? cam->head.master_period * master_factor
                          : interval.master > 0 ? interval.known
                                                : 1;
    Pass pass;
    for (int master = 0; master <= std::max(length, interval.master); ++master) {
        const double way = std::min<double>(master, length) / master_factor;
        const bool is_known = interval.master == 0 || master < interval.known;
        pass.push_back(is_known ? slave_factor * (cam != nullptr ? cam_value(*cam, way) : way) : NAN);
    }
    // follow() adds the last entry when it goes on to the next pass, so it has to be a number even
    // where those before it are NaN.
    if (interval.master > 0)
        pass.back() = interval.slave;
    return pass;
}

void SyncWatch::begin()
{
    passes_.clear();
    if (shown_.relation.choice != nullptr)
        std::ranges::transform(*shown_.relation.choice, std::back_inserter(passes_), pass_of);
    else
        passes_.push_back(pass_of(shown_.relation));
    const int step = passes_.size() > 1 ? 4 : 1; // the cams of a choice are flat enough for that
    // The coupling may have begun anywhere in a pass, so each start lies `place` units behind the
    // first master position. Its slave position is 0, as only the spread of the distances counts;
    // the infinite limits let the first known distance replace both.
    for (int delay = 0; delay <= longest_delay; ++delay)
        for (size_t kind = 0; kind < passes_.size(); ++kind)
            for (int place = 0; place < static_cast<int>(passes_[kind].size()) - 1; place += step)
                beginnings_.push_back({delay, kind, -place, 0, HUGE_VAL, -HUGE_VAL});
    first_shown_ = shown_;
    first_positions_ = positions_[cycles_after];
}

// Different orders of cams can lead to the same start of a pass. Without this filter the list
// would fill with copies.
void SyncWatch::add(const Beginning& next, std::vector<Beginning>& now)
{
    const bool is_known = std::ranges::any_of(now, [&](const Beginning& each) {
        return each.delay == next.delay && each.kind == next.kind && each.master == next.master &&
               std::abs(each.slave - next.slave) < 0.1 && std::abs(each.least - next.least) < 0.1;
    });
    if (!is_known)
        now.push_back(next);
}

/// Adds the beginning with the pass in which the master is now. There are several when the cam may have changed.
void SyncWatch::follow(Beginning beginning, int64_t master, std::vector<Beginning>& now) const
{
    const Pass& pass = passes_[beginning.kind];
    const auto length = static_cast<int64_t>(pass.size() - 1);
    const int64_t way = master - beginning.master;
    // One repeating pass needs no search: rounding down gives the passes gone by in one step, also
    // backwards. With length 100 and way -30 it is (-30 - 70) / 100 = -1, which leaves a way of
    // 70.
    if (passes_.size() == 1 && shown_.relation.runs_back == RunsBack::into_pass_before) {
        const int64_t passed = (way - (way % length + length) % length) / length;
        beginning.master += passed * length;
        beginning.slave += static_cast<double>(passed) * pass.back();
        now.push_back(beginning);
    } else if (way >= 0 && way < length) {
        now.push_back(beginning);
    } else {
        if (way < 0 && shown_.relation.runs_back != RunsBack::into_pass_before)
            add(beginning, now);
        if (way < 0 && shown_.relation.runs_back == RunsBack::no_further)
            return;
        for (size_t kind = 0; kind < passes_.size(); ++kind) {
            const Pass& other = passes_[kind];
            Beginning next = beginning;
            next.kind = kind;
            next.master += way < 0 ? 1 - static_cast<int64_t>(other.size()) : length;
            next.slave += way < 0 ? -other.back() : pass.back();
            std::vector<Beginning> found;
            follow(next, master, found);
            for (const Beginning& each : found)
                add(each, now);
        }
    }
}

void SyncWatch::check()
{
    // Both positions and both shifts are shown as whole units, and the slope is 2.25 at most.
    constexpr double tolerance = 5;
    const bool shifted = shown_ != first_shown_;
    // The first offset is not subtracted: it is the same in each distance and cancels out in
    // greatest minus least.
    const double slave =
        static_cast<double>(positions_[cycles_after].slave - first_positions_.slave) - shown_.offset.value;
    const int64_t to_phase =
        std::llround(shown_.phase.value - first_shown_.phase.value) - first_positions_.master;
    double closest = HUGE_VAL;
    std::vector<Beginning> now;
    for (const Beginning& beginning : beginnings_)
        follow(beginning, positions_[cycles_after + beginning.delay].master + to_phase, now);
    beginnings_ = std::move(now);
    for (Beginning& beginning : beginnings_) {
        const int64_t master = positions_[cycles_after + beginning.delay].master + to_phase;
        const auto way = static_cast<size_t>(std::max(master - beginning.master, int64_t{0}));
        const double distance = slave - beginning.slave - passes_[beginning.kind][way];
        // std::min and std::max keep their first argument when the second is NaN, so an unknown
        // part of a pass neither confirms nor excludes a beginning.
        beginning.least = std::min(beginning.least, distance);
        beginning.greatest = std::max(beginning.greatest, distance);
        closest = std::min(closest, beginning.greatest - beginning.least);
    }
    std::erase_if(beginnings_, [](const Beginning& each) { return each.greatest - each.least > tolerance; });
    if (beginnings_.empty())
        diary_.fail(*shown_.block + " shows the slave in sync, and " + std::to_string(cycles_after) +
                    " cycles ago it was off by " + std::to_string(closest) + "; the factors are " +
                    std::to_string(shown_.relation.slave_factor) + " to " +
                    std::to_string(shown_.relation.master_factor));
    ++diary_.tally[*shown_.block + (shifted ? ": cycles in sync after a shift" : ": cycles in sync")];
}

} // namespace badly_treated
