// What the writers of the cam automat put into their lists, and how they see their master.

#include "../coupling_test.h"

#include "coupling/automat_list.h"
#include "coupling/master_link.h"
#include "coupling/shift_reset.h"

#include "function_block_ids.h"

#include <limits>

using namespace motion_library;

namespace
{

// Each call of sent() works on the same fixture objects, so what one call leaves in the shadows
// decides what the next one enters. The order of the calls within a test is therefore part of the
// test.
class AutomatLists : public CouplingTest
{
protected:
    /// Sends what `write` enters, lets the drive take it, and returns the entries.
    template <class Write>
    Entries sent(Write write, Entering entering = Entering::changes, DRX40AXIS_typ* slave = nullptr)
    {
        // A default argument cannot name the member axis, so nullptr stands for it.
        slave = slave != nullptr ? slave : &axis;
        uint8_t key = 0;
        {
            // The list and its writer live only in this inner scope and are gone before the cycle
            // runs; key outlives them because the unlock below needs it.
            ParameterList list(slave, key);
            AutomatList automat(list, *slave, entering);
            write(automat);
            // An empty list is not sent at all. In the tests Entries{} thus means that nothing
            // went to the drive, and an older list cannot be taken for the result.
            if (list.count() == 0)
                return {};
            list.send(ListKind::setup, fb_id::MC_KQ_InitAutData);
        }
        // The entries are read only after this cycle, in which the drive takes the list.
        manager.cycle();
        unlockMcObjParArray(slave, key);
        return last_list();
    }
};

// Writes the same small program each time except for the slave factor, so that a second call with
// the same number repeats every value and one with another number changes exactly one.
void two_states(AutomatList& automat, int32_t slave_factor)
{
    automat.state(0).events({{automat_event::start_position, event_attribute::at_once, 1}});
    automat.state(1).set(aut::cam, 3).set(aut::slave_factor, slave_factor);
    automat.events(
        {{automat_event::state_end, event_attribute::at_state_end, 1, event_action::take_parameters}});
}

TEST_F(AutomatLists, AnIndexStandsOnlyInFrontOfAChange)
{
    // After reset(2) the first event needs no 507 or 508 in front of it, and its at_once attribute
    // gives no entry. State 1 then brings {507, 1}, and 508 is entered again after it although the
    // event index is still 0.
    EXPECT_EQ(sent([](AutomatList& automat) { two_states(automat.reset(2), 5); }), (Entries{{194, 255},
                                                                                            {194, 0},
                                                                                            {194, 1},
                                                                                            {513, 10},
                                                                                            {515, 1},
                                                                                            {507, 1},
                                                                                            {509, 3},
                                                                                            {520, 5},
                                                                                            {508, 0},
                                                                                            {513, 12},
                                                                                            {514, 12},
                                                                                            {528, 1},
                                                                                            {515, 1}}));
    // Writes what the shadows already hold, so neither values nor indexes are entered.
    EXPECT_EQ(sent([](AutomatList& automat) { two_states(automat, 5); }), Entries{});
    // Only the factor goes from 5 to 6, so state index 1 and the new value are left; the cam and
    // the events stay out.
    EXPECT_EQ(sent([](AutomatList& automat) { two_states(automat, 6); }), (Entries{{507, 1}, {520, 6}}));
    EXPECT_EQ(sent([](AutomatList& automat) { automat.state(0).event(0).set(aut::next_state, 2); }),
              (Entries{{507, 0}, {508, 0}, {515, 2}}))
        << "without a reset nobody knows what the drive has chosen";
}

TEST_F(AutomatLists, AChangeIsLockedOnlyWhenThereIsOne)
{
    // Makes a writer that changes one factor of state 2 between begin_change and end_change, so
    // both expectations below differ only in the number.
    const auto change = [](int32_t factor) {
        return [=](AutomatList& automat) {
            automat.begin_change(automat_lock::until_action)
                .state(2)
                .set(aut::master_factor, factor)
                .end_change();
        };
    };
    // Gives the shadows known values for the states 0 to 2; the entries themselves do not matter
    // here.
    sent([](AutomatList& automat) { automat.reset(3); });
    // The master factor counts as 1 after the reset, so there is no change and begin_change leaves
    // no lock behind in the list.
    EXPECT_EQ(sent(change(1)), Entries{});
    // The lock {527, 2} comes ahead even of the state index, and {527, 0} closes the change after
    // the last value.
    EXPECT_EQ(sent(change(7)), (Entries{{527, 2}, {507, 2}, {519, 7}, {527, 0}}));
}

TEST_F(AutomatLists, ValuesPastTheShadowsAndForAVirtualSlave)
{
    const auto write = [](AutomatList& automat) { automat.relative_start(2, 40).event_source(1, 310); };
    const Entries all = {{1206, 2}, {1207, 40}, {940, 310}};
    // The next call, with Entering::changes, still finds all three values new. This shows that
    // writing past the shadows does not update them.
    EXPECT_EQ(sent(write, Entering::past_shadows, &vax), all);
    EXPECT_EQ(sent(write, Entering::changes, &vax), all);
    // The call before has filled the shadows, so the same values are no longer a change;
    // Entering::everything below sends them all the same.
    EXPECT_EQ(sent(write, Entering::changes, &vax), Entries{});
    EXPECT_EQ(sent(write, Entering::everything, &vax), all);
    EXPECT_EQ(sent([](AutomatList& automat) { automat.state(200).event(9).set(aut::type, 0); }),
              (Entries{{507, 200}, {508, 9}, {513, 0}}))
        << "the drive refuses these; no shadow is touched";
}

TEST_F(AutomatLists, AResetThatIsNeverSentLeavesTheAutomatToNobody)
{
    // Puts another writer in place first, so that the expectation below can only hold if reset()
    // itself has replaced it.
    object.autParFbId = fb_id::MC_GearIn;
    uint8_t key = 0;
    ParameterList list(&axis, key);
    // The entries go into a list that is never sent. The owner changes as soon as reset() is
    // called, so MC_GearIn can no longer pass for the writer of what the shadows hold.
    AutomatList(list, axis).reset(3);
    EXPECT_EQ(object.autParFbId, unfinished_writer);
}

TEST_F(AutomatLists, AShiftIsSetBackUnlessItsBlockKeepsIt)
{
    // Enters the reset and notes its result before the list is sent. Both steps run on every call,
    // also when nothing is entered.
    const auto start = [&](AutomatList& automat) {
        note_shift_reset(&axis, *ResetPhaseAndOffsetShift(&axis, automat.list()));
    };
    EXPECT_EQ(sent(start), Entries{});

    uint16_t index = 0;
    // Allocating gives an index but leaves its created mark unset, and the reset goes by that
    // mark.
    ASSERT_EQ(DfxAlloc(nullptr, &axis, fb_id::MC_KQ_Phasing, 14, 1, index), 0);
    EXPECT_EQ(sent(start), Entries{}) << "the drive has refused to make the generator";
    // The rows of dfx count from 0, so the 14 passed to DfxAlloc is row 13.
    object.mcMod->dfx[14 - 1].created[index] = 1;
    const Entries reset = {{0x8C07, 0}, {0x8C0F, 0}};
    EXPECT_EQ(sent(start), reset);
    // A reference, so each later check reads the current record and the assignment below changes
    // the object itself.
    GeneratorReset& done = object.coupling.phaseShiftResetDone;
    EXPECT_EQ(done, GeneratorReset::set_back);

    object.phaseShift.activeKind = 2;
    object.coupling.phaseShiftResetMark = 1;
    // The record still says set_back, so the active shift does not keep its value and both
    // parameters are zeroed again.
    EXPECT_EQ(sent(start), reset);
    done = GeneratorReset::none; // its block has switched the generator on
    // Now 0x8C0F is left alone: the generator is switched off, but its shift is kept.
    EXPECT_EQ(sent(start), (Entries{{0x8C07, 0}}));
    EXPECT_EQ(done, GeneratorReset::switched_off);

    object.axisState = state_cam_automat;
    axis.movement.subject = movement::other_cause;
    EXPECT_EQ(sent(start), Entries{}) << "the slave would jump";
    EXPECT_EQ(done, GeneratorReset::switched_off) << "the block has not been called since";
}

// The result is base plus in_period, moved on by whole steps until it is no longer behind actual.
// For "two periods behind" 7200 + 1000 = 8200, and two steps of 3600 give 15400, the first value
// not below 15000. A position just reached counts as ahead. In the last row top - 1000 + 3600
// passes the end of int32_t by 2600 and goes on at min + 2599.
TEST_F(AutomatLists, AStartPositionLiesAheadOfAPeriodicMaster)
{
    constexpr int32_t top = std::numeric_limits<int32_t>::max();
    const struct
    {
        const char* name;
        int32_t base, actual, in_period;
        uint32_t step;
        int32_t expected;
    } rows[] = {
        {"still ahead", 7200, 7300, 1000, 3600, 8200},
        {"exactly there", 7200, 8200, 1000, 3600, 8200},
        {"two periods behind", 7200, 15000, 1000, 3600, 15400},
        {"before the period", 7200, 7300, -200, 3600, 10600},
        {"in steps of a cam", 7200, 9300, 1000, 500, 9700},
        {"across the wrap", top - 2000, top - 10, 1000, 3600, std::numeric_limits<int32_t>::min() + 2599},
    };
    ModuloRecord& master = manager.library_object(vax).modulo;
    set_period_and_units(master, 3600, 1);
    for (const auto& row : rows) {
        master.base = row.base;
        master.actual = row.actual;
        // The extra parentheses keep the commas within the braces from splitting the macro's
        // arguments.
        EXPECT_EQ((MasterLink{&vax, &axis}.start_position(row.in_period, row.step)), row.expected)
            << row.name;
    }
    // The record still holds the base of the last row, yet the position comes back unchanged.
    EXPECT_EQ((MasterLink{&vax, &axis, 412}.start_position(1000)), 1000) << "a parameter has no period";
}

TEST_F(AutomatLists, MasterValuesHaveUnitsOnlyWithAnAxis)
{
    // No period, and 10 drive units for one unit of the axis.
    set_period_and_units(manager.library_object(vax).modulo, 0, 10);
    int32_t drive = 0;
    // -2.45 times 10 is -24.5, which becomes -25 and not -24.
    EXPECT_TRUE((MasterLink{&vax, &axis}.to_position(-2.45F, drive)));
    EXPECT_EQ(drive, -25);
    // With a parameter as master the factor 10 is left out: the result is -9, not about -100.
    EXPECT_TRUE((MasterLink{&vax, &axis, 412}.to_distance(-10, drive)));
    EXPECT_EQ(drive, -9);
    // 3e8 times 10 is 3e9, more than an int32_t can hold, so the conversion reports failure.
    EXPECT_FALSE((MasterLink{&vax, &axis}.to_distance(3e8F, drive)));
}

} // namespace
