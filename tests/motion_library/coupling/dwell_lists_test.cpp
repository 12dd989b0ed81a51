// The lists of the two dwell couplings.

#include "../coupling_test.h"

#include "cam_dwell.h"

#include "error_numbers.h"

using namespace motion_library;

namespace
{

// Brings MC_KQ_CamDwell to Active with a complete set of inputs; the tests then change single
// inputs and compare the lists that follow. The last test uses a MC_KQ_AutoCamDwell_typ of its
// own.
class DwellLists : public CouplingTest
{
protected:
    // A failed ASSERT leaves only this helper, and the calling test goes on. After Active the
    // block is called further, so that the tests begin with a settled block.
    void enable()
    {
        dwell.Enable = true;
        ASSERT_TRUE(call_until(
            MC_KQ_CamDwell, dwell, [&] { return dwell.Active; }, 100))
            << dwell.ErrorID;
        call(MC_KQ_CamDwell, dwell);
    }

    // StartCoupling and EndCoupling show up as values of the first two parameters,
    // LeadOutMasterPosition as the value of the third.
    static constexpr int start_variable = 0x8847, end_variable = 0x8807, exit_position = 0x920D;

    // The distances differ from one another, so a number in a list can be traced to its input: 40
    // in {519, 40} is DwellMasterDistance.
    MC_KQ_CamDwell_typ dwell{.Master = &vax,
                             .Slave = &axis,
                             .LeadInMasterDistance = 100,
                             .LeadInSlaveDistance = 50,
                             .LeadOutMasterDistance = 80,
                             .LeadOutSlaveDistance = 20,
                             .LeadOutMasterPosition = 200,
                             .MasterStartPosition = 1000,
                             .DwellMasterDistance = 40,
                             .MasterFactor = 1,
                             .SlaveFactor = 2,
                             .CamTableID = 3,
                             .MaxMasterSpeed = 500};
};

TEST_F(DwellLists, TheDriveBlocksAreCreatedOnce)
{
    enable();
    ASSERT_EQ(manager.lists.size(), 3U) << "cyclic reads, drive blocks, program";
    EXPECT_EQ(manager.lists[1].entries.size(), 58U);
    const SentList program = manager.lists[2];
    EXPECT_EQ(program.entries.size(), 131U);
    // Picks nine of the 131 entries; the size above catches additions and losses among the others.
    for (const auto& [parameter, value] : Entries{{194, 255},
                                                  {503, 412},
                                                  {504, 900},
                                                  {505, 1},
                                                  {926, 1},
                                                  {611, 33823},
                                                  {937, 33822},
                                                  {938, 33821},
                                                  {502, 260}})
        EXPECT_EQ(program.value<int>(parameter), value) << parameter;

    // Switching off sends a halt with both variables at 0. Busy falls only after end_movement()
    // has reported the end of the movement.
    dwell.Enable = false;
    call(MC_KQ_CamDwell, dwell);
    EXPECT_EQ(last_list(), (Entries{{1009, real(100'000)}, {start_variable, 0}, {end_variable, 0}}));
    end_movement();
    call(MC_KQ_CamDwell, dwell);
    EXPECT_FALSE(dwell.Busy);

    // Cleared so that only the lists of the second enabling are counted. Neither the cyclic reads
    // nor the drive blocks come again, and the one list left begins with {502, 261}.
    manager.lists.clear();
    enable();
    ASSERT_EQ(manager.lists.size(), 1U);
    EXPECT_EQ(last_list().front(), std::pair(502, 261));
}

TEST_F(DwellLists, PulsesDuringAListAreServedInTurn)
{
    enable();
    manager.lists.clear();
    dwell.SlaveFactor = 3;
    dwell.LeadOutMasterPosition = 150;
    // Both inputs rise in the same call, so the start has to wait until the parameters are out.
    dwell.UpdateParameters = dwell.StartCoupling = true;
    call(MC_KQ_CamDwell, dwell, 1);
    // The first two inputs fall and the third rises while work is still pending; the block has to
    // remember each edge by itself.
    dwell.UpdateParameters = dwell.StartCoupling = false;
    dwell.EndCoupling = true;
    // Called directly and once, because ParametersUpdated has to be seen in this very call; after
    // the calls below it is false again.
    MC_KQ_CamDwell(&dwell);
    EXPECT_TRUE(dwell.ParametersUpdated) << "also after a pulse";
    dwell.EndCoupling = false;
    call(MC_KQ_CamDwell, dwell);

    // One list for each pulse, in the order parameters, start, end.
    ASSERT_EQ(manager.lists.size(), 3U);
    // The order protects a running automat. States 5 to 7 are filled and linked to one another
    // first, and only then do event 0 of state 2 lead to 6 and event 0 of state 0 lead to 5. The
    // other way round the drive could enter a state that is not yet complete.
    EXPECT_EQ(
        entries_of(manager.lists[0]),
        // The free set gets the new passes with their dwell, and then the old dwell and the start lead there.
        (Entries{
            {507, 5}, {509, 3}, {520, 3},  {511, 100}, {512, 50}, {507, 6}, {509, 3},
            {520, 3}, {507, 7}, {519, 40}, {507, 6},   {508, 2},  {515, 7}, {508, 3},
            {515, 7}, {507, 5}, {508, 2},  {515, 7},   {507, 7},  {508, 0}, {515, 6},
            {507, 2}, {508, 0}, {515, 6},  {507, 0},   {508, 0},  {515, 5}, {exit_position, real(150)}}));
    // The opposite variable is zeroed before the wanted one is set, so the two are not 1 together;
    // the next list does the same with the roles exchanged.
    EXPECT_EQ(entries_of(manager.lists[1]), (Entries{{end_variable, 0}, {start_variable, 1}}));
    EXPECT_EQ(last_list(), (Entries{{start_variable, 0}, {end_variable, 1}}));
    EXPECT_FALSE(dwell.ParametersUpdated);
}

TEST_F(DwellLists, AnUpdateWithoutAChangeIsDoneAtOnceAndAWrongOneHalts)
{
    enable();
    manager.lists.clear();
    dwell.UpdateParameters = true;
    // A single call is enough, since without a change there is no list to wait for.
    MC_KQ_CamDwell(&dwell);
    EXPECT_TRUE(dwell.ParametersUpdated);
    EXPECT_TRUE(manager.lists.empty());

    // The input has to be seen low once, or the next update would not be a new edge.
    dwell.UpdateParameters = false;
    call(MC_KQ_CamDwell, dwell, 1);
    dwell.CamTableID = 15;
    dwell.UpdateParameters = true;
    // The table number is refused while the slave is coupled, so a halt comes first. Until the
    // movement has ended the block stays Busy without an error, and only then does ErrorID name
    // the cause.
    call(MC_KQ_CamDwell, dwell);
    EXPECT_EQ(last_list().size(), 3U);
    EXPECT_TRUE(dwell.Busy && !dwell.Active && !dwell.Error);
    end_movement();
    call(MC_KQ_CamDwell, dwell);
    EXPECT_EQ(dwell.ErrorID, error::cam_table_id_invalid);
}

TEST_F(DwellLists, ASectionIsTwoDriveUnitsLongAtLeast)
{
    set_period_and_units(manager.library_object(vax).modulo, 0, 10);
    // With 10 drive units per unit, 0.2 gives exactly the 2 that are needed. 0.19 gives 1.9 and is
    // refused, not rounded up to 2; 3e8 gives 3e9, beyond int32_t.
    for (const auto& [distance, number] :
         {std::pair{0.2F, 0}, std::pair{0.19F, 29217}, std::pair{NAN, 29217}, std::pair{3e8F, 29217}}) {
        MC_KQ_AutoCamDwell_typ block{
            .Master = &vax, .Slave = &axis, .CamMasterDistance = distance, .Enable = true};
        MC_KQ_AutoCamDwell(&block);
        EXPECT_EQ(block.ErrorID, number) << distance;
        // The block exists for one round only, so it is switched off and called again before it
        // goes.
        block.Enable = false;
        call(MC_KQ_AutoCamDwell, block);
    }
}

} // namespace
