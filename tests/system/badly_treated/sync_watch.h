/// Fails when a block shows the slave in sync, and the slave is not where gear or cam, the master's position and the shown
/// shifts put it. Nobody tells where the coupling began, so every possible beginning is tried: one of them has to fit for as
/// long as the block shows the same relation.
#pragma once

#include "cam_profile_records.h"
#include "diary.h"

#include <optional>
#include <vector>

namespace badly_treated
{

/// Where the next pass begins, when something else lies between two passes. A relation without it repeats at its end.
struct Interval
{
    double master = 0; ///< ways from the beginning of a pass to that of the next; 0 = there is no interval
    double slave = 0;
    double known =
        0; ///< so far into the interval the relation tells where the slave is; beyond its cam the slave rests

    bool operator==(const Interval&) const = default;
};

/// Where a master that runs back before the start of a pass takes the slave.
enum class RunsBack : uint8_t
{
    into_pass_before,
    no_further, ///< than to that start
    either      ///< no further in the first pass behind a lead-in, but no output tells which one that is
};

/// How the slave's way depends on the master's.
struct Relation
{
    double slave_factor;
    double master_factor = 1;
    const CamProfile_typ* cam = nullptr; ///< periodic; none = a gear
    /// Those that may run instead of this one after any pass; it is one of them itself.
    const std::vector<Relation>* choice = nullptr;
    RunsBack runs_back = RunsBack::into_pass_before;
    /// Of the command that has begun it, for a block that shows nothing when the coupling begins anew.
    int command = 0;
    Interval interval = {};

    bool operator==(const Relation&) const = default;
};

/// What a block shows of the offset or the phase.
struct ShownShift
{
    const void* block = nullptr; ///< none = the shift is as the last block has left it
    double value = 0;            ///< NaN while the shift is on its way

    bool operator==(const ShownShift&) const = default;
};

/// What the blocks show in one cycle.
struct ShownSync
{
    const std::string* block = nullptr; ///< the name of the one that shows the slave in sync, if there is one
    Relation relation = {};
    ShownShift offset = {};
    ShownShift phase = {};

    bool operator==(const ShownSync&) const = default;
};

class SyncWatch
{
public:
    explicit SyncWatch(Diary& diary) : diary_(diary) {}

    /// Once in each cycle, with positions in user units that do not wrap.
    void watch(const ShownSync& shown, int64_t master, int64_t slave);

private:
    /// A slow block shows late what happens in the drive. So positions count only when the outputs were the same for so many
    /// cycles before them, and stay the same for so many after them.
    static constexpr int cycles_before = 40;
    static constexpr int cycles_after = 80;
    /// The slave may be behind by up to so many cycles, but always by the same number.
    static constexpr int longest_delay = 3;

    struct Positions
    {
        int64_t master, slave;
    };

    /// One way in which the coupling may have begun, with the pass that runs then, and the least and the greatest distance of
    /// the slave from it.
    struct Beginning
    {
        int delay;
        size_t kind;    ///< index in `passes_`
        int64_t master; ///< both where the pass begins
        double slave;
        double least, greatest;
    };

    /// The slave's way for each unit of one pass or interval, both ends included; NaN where nobody knows it.
    using Pass = std::vector<double>;

    void note_last_move();
    bool may_wait() const;
    static Pass pass_of(const Relation&);
    void begin();
    void check();
    void follow(Beginning, int64_t master, std::vector<Beginning>& now) const;
    static void add(const Beginning&, std::vector<Beginning>& now);

    Diary& diary_;
    ShownSync shown_;
    int steady_cycles_ = 0;
    std::deque<Positions> positions_;   ///< the newest first
    int64_t last_move_ = 0;             ///< where the master was when the slave last moved
    std::vector<Beginning> beginnings_; ///< empty until the first check of a relation
    std::vector<Pass> passes_;          ///< that may run
    ShownSync first_shown_;
    Positions first_positions_ = {};
};

} // namespace badly_treated
