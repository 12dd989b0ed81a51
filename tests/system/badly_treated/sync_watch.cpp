#include "sync_watch.h"

#include "cam_values.h"

namespace badly_treated
{

void SyncWatch::watch(const ShownSync& shown, int64_t master, int64_t slave)
{
    positions_.push_front({master, slave});
    positions_.resize(cycles_after + longest_delay + 1);

    // A shift changes nothing but its own part of the relation, as long as the same block shows it.
    if (shown.block != shown_.block || shown.relation != shown_.relation ||
        shown.offset.block != shown_.offset.block || shown.phase.block != shown_.phase.block)
        beginnings_.clear();
    steady_cycles_ = std::exchange(shown_, shown) == shown ? steady_cycles_ + 1 : 0;
    if (shown.block == nullptr || steady_cycles_ < cycles_before + cycles_after || diary_.has_fault())
        return;
    if (beginnings_.empty())
        begin();
    check();
}

void SyncWatch::begin()
{
    const auto& [slave_factor, master_factor, cam] = shown_.relation;
    const int length = cam != nullptr ? static_cast<int>(cam->head.master_period * master_factor) : 1;
    pass_.clear();
    for (int master = 0; master <= length; ++master)
        pass_.push_back(slave_factor *
                        (cam != nullptr ? cam_value(*cam, master / master_factor) : master / master_factor));
    for (int delay = 0; delay <= longest_delay; ++delay)
        for (int place = 0; place < length; ++place)
            beginnings_.push_back({delay, place, HUGE_VAL, -HUGE_VAL});
    first_shown_ = shown_;
    first_positions_ = positions_[cycles_after];
}

double SyncWatch::way_of_slave(int64_t master) const
{
    const auto length = static_cast<int64_t>(pass_.size() - 1);
    const int64_t place = (master % length + length) % length;
    return static_cast<double>((master - place) / length) * pass_.back() + pass_[place];
}

void SyncWatch::check()
{
    // Both positions and both shifts are shown as whole units, and the slope is 2.25 at most.
    constexpr double tolerance = 5;
    const bool shifted = shown_ != first_shown_;
    const double slave =
        static_cast<double>(positions_[cycles_after].slave - first_positions_.slave) - shown_.offset.value;
    const int64_t to_phase = std::llround(shown_.phase.value) - first_positions_.master;
    double closest = HUGE_VAL;
    for (Beginning& beginning : beginnings_) {
        const int64_t master = positions_[cycles_after + beginning.delay].master + to_phase;
        const double distance = slave - way_of_slave(master + beginning.place_in_cam);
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
