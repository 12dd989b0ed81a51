/// How a cam coupling changes while it runs. The drive takes a list entry by entry, and its automat may end a pass between
/// any two of them. So no state is written that may run next: the automat has room for another pass. A change fills that,
/// and then leads there by the next states of events. Each of those is a single entry, and so every pass is wholly the old
/// one or wholly the new one, whenever it begins.
#pragma once

#include "coupling/coupling_kind.h"

#include "parameter_ids.h"

#include <optional>

namespace motion_library
{

/// The values of a state with a cam.
struct CamPass
{
    uint16_t cam;
    int32_t masterFactor;
    int32_t slaveFactor;
    int32_t masterDistance = 1; ///< of the compensation in front of the cam
    int32_t slaveDistance = 0;
    int32_t entryDistance = 0; ///< into the cam, at which that compensation ends

    bool operator==(const CamPass&) const = default;
};

inline CamPass pass_in(const CamAutStateShadow& state)
{
    return {state.camDataIndex,       state.masterFactor,      state.slaveFactor,
            state.compMasterDistance, state.compSlaveDistance, state.masterEntryDistance};
}

/// Chooses the state and enters its pass.
inline AutomatList& add_pass(AutomatList& automat, uint8_t state, const CamPass& pass)
{
    return automat.state(state)
        .set(aut::cam, pass.cam)
        .set(aut::master_factor, pass.masterFactor)
        .set(aut::slave_factor, pass.slaveFactor)
        .set(aut::master_distance, pass.masterDistance)
        .set(aut::slave_distance, pass.slaveDistance)
        .set(aut::entry_distance, pass.entryDistance);
}

/// Returns the parameter that counts the automat's changes of state.
inline uint16_t transition_count(const DRX40AXIS_typ& slave)
{
    return is_real(slave) ? parid::automat_transition_count : parid::vax_automat_transition_count;
}

/// The states of a pass, twice. A pass may have a state for its first turn, one for the later ones, and so on.
template <size_t turns>
struct PassSets
{
    uint8_t states[2][turns];

    struct Place
    {
        uint8_t set;
        uint8_t turn;
    };

    constexpr std::optional<Place> find(uint8_t state) const
    {
        for (const uint8_t set : {0, 1})
            for (uint8_t turn = 0; turn < turns; ++turn)
                if (states[set][turn] == state)
                    return Place{set, turn};
        return std::nullopt;
    }
    /// Returns the set of a state. One that has not been written yet counts as the first.
    constexpr uint8_t set_of(uint8_t state) const { return find(state).value_or(Place{}).set; }
};

constexpr uint8_t other_set(uint8_t set) { return 1 - set; }

/// What the couplings with two sets share. The first event of the state `entry` always leads to the next set. `Own` has these:
///
///     static bool holds_inputs(const Block&, uint8_t set);            // whether a set has the block's values
///     static void add_set(const Block&, AutomatList&, uint8_t set);   // writes them into it
///     // Enters the events of all states, with that set as the next: first its own, which must be right when it is entered.
///     // With `stays`, a pass of the other set is followed by its like.
///     static void lead_to(const Block&, AutomatList&, uint8_t set, bool stays);
template <class Own, const auto& passes, uint8_t entry>
struct TwoSets
{
    /// Returns the set that an entry into the cam leads to. It has been written last.
    template <class Block>
    static uint8_t next_set(const Block& block)
    {
        return passes.set_of(program_of(block).state[entry].event[0].nextState);
    }

    /// Returns whether an automat in this state still runs a pass that an update has replaced. No set is free then: a further
    /// update first has the automat stay where it is.
    template <class Block>
    static bool has_to_follow(const Block& block, uint8_t state)
    {
        const auto pass = passes.find(state);
        return pass && pass->set != next_set(block);
    }

    template <class Block>
    static void stay(const Block& block, AutomatList& automat)
    {
        Own::lead_to(block, automat, other_set(next_set(block)), true);
    }

    template <class Block>
    static void update(const Block& block, AutomatList& automat)
    {
        uint8_t set = next_set(block);
        if (!Own::holds_inputs(block, set)) {
            set = other_set(set);
            Own::add_set(block, automat, set);
        }
        Own::lead_to(block, automat, set, false);
    }
};

} // namespace motion_library
