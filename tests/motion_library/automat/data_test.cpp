// The lists of the blocks that write the cam automat.

#include "../coupling_test.h"

#include "automat_data.h"
#include "axis_parameters.h"
#include "parameter_ids.h"
#include "parid_access.h"

namespace
{

// `init` points to `data`, so a test changes `data` and the block sees it at its next run. Both
// last for the whole test, which lets a second run show what the library still remembers of the
// first.
class AutomatData : public CouplingTest
{
protected:
    /// Runs a block from a new edge to its result, and returns the lists that it has sent.
    template <class Block>
    std::vector<Entries> lists_of(void (*function)(Block*), Block& block)
    {
        // The manager keeps the lists of earlier runs, so those before this index are left out of
        // the result.
        const size_t before = manager.lists.size();
        // Calls with a low input come first: after an earlier run `Execute` is still true, and the
        // block would see no new edge.
        block.Execute = false;
        call(function, block, 2);
        block.Execute = true;
        // An error ends the wait too, so a caller that needs success has to look at `Done` itself.
        EXPECT_TRUE(call_until(
            function, block, [&] { return block.Done || block.Error; }, 200));
        std::vector<Entries> lists;
        for (size_t i = before; i < manager.lists.size(); ++i)
            lists.push_back(entries_of(manager.lists[i]));
        return lists;
    }

    static long count(const Entries& entries, int par_id)
    {
        return std::ranges::count(entries, par_id, &Entries::value_type::first);
    }

    static CamAutData_typ one_gear(DRX40AXIS_typ& master)
    {
        // State 1 is the start state, and its one event leads back to it, so a single state makes
        // a complete automat.
        CamAutData_typ data = {
            .Common = {.Master = &master, .StartInterval = 0.5F, .StartState = 1, .MaxMasterSpeed = 1000}};
        data.State[1] = {.CamDataIndex = cam_index::line, .MasterFactor = 1, .SlaveFactor = 2};
        data.State[1].Event[0] = {.Type = automat_event::state_end, .NextState = 1};
        return data;
    }

    CamAutData_typ data = one_gear(vax);
    MC_KQ_InitAutData_typ init = {.Slave = &axis,
                                  .StateSelect = automat_select::all,
                                  .EventSelect = automat_select::all,
                                  .AutData = &data};
};

} // namespace

TEST_F(AutomatData, AfterAResetOnlyWhatDiffersIsSent)
{
    const auto lists = lists_of(MC_KQ_InitAutData, init);
    ASSERT_TRUE(init.Done) << init.ErrorID;
    ASSERT_EQ(lists.size(), 2u);
    // A first run begins with a list of resets, 16 as for the block that resets all states and the
    // common part.
    EXPECT_EQ(count(lists[0], 194), 16);
    // Indices come before the values that belong to them: 507 selects state 1, and then 520
    // carries its `SlaveFactor` of 2.
    EXPECT_EQ(lists[1], (Entries{{503, 412},
                                 {505, 1},
                                 {495, 1},
                                 {506, real(1000)},
                                 {507, 1},
                                 {509, 0xFFFF},
                                 {520, 2},
                                 {508, 0},
                                 {513, 12},
                                 {515, 1}}));

    EXPECT_TRUE(lists_of(MC_KQ_InitAutData, init).empty());

    init.Force = 1;
    // Without a list, `at` throws and fails the test instead of reading past the end.
    const Entries forced = lists_of(MC_KQ_InitAutData, init).at(0);
    // Parameter 519 was missing from the first lists because it had its reset value already;
    // `Force` sends it all the same.
    EXPECT_EQ(count(forced, 519), 1);
    EXPECT_EQ(count(forced, 521), 0) << "0 leaves the repetitions as they are";
}

TEST_F(AutomatData, WhatOthersHaveWrittenIsSentAgain)
{
    // Writes 7 from outside the automat blocks, through the slave unless another axis is given.
    // The block is local, so each write has its own edge.
    const auto write = [&](uint16_t par_id, DRX40AXIS_typ* through = nullptr) {
        uint64_t value = 7;
        MC_KQ_WriteParID_typ block = {through != nullptr ? through : &axis, par_id, &value, any_data_type};
        block.Execute = true;
        EXPECT_TRUE(call_until(MC_KQ_WriteParID, block, [&] { return block.Done; })) << block.ErrorID;
    };
    lists_of(MC_KQ_InitAutData, init);
    // These three writes do not touch what the automat block remembers, so nothing is sent again.
    write(parid::automat_set_signal);
    write(parid::automat_state_index);
    write(parid::move_speed_positive, &vax);
    EXPECT_TRUE(lists_of(MC_KQ_InitAutData, init).empty());
    // The drive now has 7 instead of 2, so the factor goes out once more, with the index of its
    // state ahead of it.
    write(parid::automat_slave_factor);
    EXPECT_EQ(lists_of(MC_KQ_InitAutData, init).at(0), (Entries{{507, 1}, {520, 2}}));
    EXPECT_TRUE(lists_of(MC_KQ_InitAutData, init).empty());

    // A new limit of the axis replaces those of the states.
    CamAutState_typ& state = data.State[1];
    state.CompMode = compensation_mode::distances;
    state.CompLimits = 1;
    state.CompMaxSlaveVelocity = state.CompMaxAccel1 = state.CompMaxAccel2 = 500;
    // The first run sends the new limits, and the second proves that they are known before the
    // axis limit changes.
    lists_of(MC_KQ_InitAutData, init);
    EXPECT_TRUE(lists_of(MC_KQ_InitAutData, init).empty());
    MC_WriteParameter_typ limit = {.Axis = &axis,
                                   .ParameterNumber = plcopen_parameter::max_velocity_appl,
                                   .Value = 2000,
                                   .Execute = true};
    ASSERT_TRUE(call_until(MC_WriteParameter, limit, [&] { return limit.Done; })) << limit.ErrorID;
    const Entries again = {{507, 1}, {764, real(500)}, {766, real(500)}, {768, real(500)}};
    EXPECT_EQ(lists_of(MC_KQ_InitAutData, init).at(0), again);
    // Both axes belong to one channel, so a limit written through either makes the three limits of
    // the state unknown.
    for (DRX40AXIS_typ* through : {&axis, &vax}) {
        write(parid::max_speed_positive, through);
        EXPECT_EQ(lists_of(MC_KQ_InitAutData, init).at(0), again);
        EXPECT_TRUE(lists_of(MC_KQ_InitAutData, init).empty());
    }
}

TEST_F(AutomatData, EventsCanBeWrittenWithoutTheirState)
{
    init.StateSelect = 1;
    init.EventSelect = automat_select::events_only;
    // Takes the last list, since resets may fill the first one.
    const Entries entries = lists_of(MC_KQ_InitAutData, init).back();
    EXPECT_EQ(count(entries, 513), 1);
    // 509 and 520 belong to the state itself and must be absent, whereas 513 above belongs to its
    // event.
    EXPECT_EQ(count(entries, 509) + count(entries, 520), 0);
}

TEST_F(AutomatData, OneLockSpansAllListsOfALargeAutomat)
{
    lists_of(MC_KQ_InitAutData, init);
    // Fills states 1 to 14 with five events each, which gives the 70 entries of 513 expected
    // below, too many for one list.
    for (uint8_t index = 1; index < 15; ++index) {
        data.State[index] = {.CamDataIndex = cam_index::line, .MasterFactor = 3, .SlaveFactor = 4};
        for (CamAutEvent_typ& event : data.State[index].Event)
            event = {
                .Type = automat_event::signal_1, .Attribute = event_attribute::at_state_end, .NextState = 2};
    }
    object.automat.wasStarted = true; // and halted again
    init.LockMode = automat_lock::until_action;
    const auto lists = lists_of(MC_KQ_InitAutData, init);
    ASSERT_TRUE(init.Done) << init.ErrorID;
    ASSERT_GE(lists.size(), 2u);

    // Joined in the order of sending, because the lock is taken in the first list and given back
    // in the last.
    Entries all;
    for (const Entries& list : lists)
        all.insert(all.end(), list.begin(), list.end());
    EXPECT_EQ(count(all, 513), 14 * 5);
    // One entry to lock and one to unlock: a lock for each list would give more.
    EXPECT_EQ(count(all, 527), 2);
    EXPECT_EQ(all.front(), std::pair(527, 2));
    EXPECT_EQ(all.back(), std::pair(527, 0));
}

TEST_F(AutomatData, AResetNamesEachPartThatIsSelected)
{
    using namespace automat_select;
    MC_KQ_ResetAutPar_typ reset = {.Axis = &axis, .ResetSelect = reset_select(all, common_part)};
    EXPECT_EQ(count(lists_of(MC_KQ_ResetAutPar, reset).at(0), 194), 16);
    reset.ResetSelect = reset_select(3, none);
    EXPECT_EQ(lists_of(MC_KQ_ResetAutPar, reset).at(0), (Entries{{194, 3}}));
    // With nothing selected the block ends in an error, and `lists_of` returns no list instead of
    // waiting for `Done`.
    reset.ResetSelect = reset_select(none, none);
    EXPECT_TRUE(lists_of(MC_KQ_ResetAutPar, reset).empty());
    EXPECT_EQ(reset.ErrorID, 29217);
}
