// The lists and the input checks of MC_KQ_CamIn and MC_KQ_CamTransition.

#include "../coupling_test.h"

#include "cam_transition.h"
#include "extended_cam_in.h"

#include "error_numbers.h"

#include <functional>

using namespace motion_library;

namespace
{

// Runs one coupling block, given by its type and function, against a single loaded cam and judges
// it by manager.lists, the parameter lists that were sent. A test calls enable(), reads the lists,
// and calls disable() before it enables the block again.
template <class Block, void (*function)(Block*)>
class CamCouplingLists : public CouplingTest
{
protected:
    // One row of expect_refusals: spoil changes a copy of the valid block, which must then answer
    // with error.
    struct Refusal
    {
        const char* name;
        std::function<void(Block&)> spoil;
        uint16_t error;
    };

    explicit CamCouplingLists(int32_t cam_period)
    {
        // Entry 0 is the cam that CamTableID 1 selects. The fixture loads no other, which the
        // refusal tests rely on.
        object.mcMod->camProfile[0] = {
            .name = {cam_from_memory}, .masterPeriod = cam_period, .slavePeriod = 100};
    }

    void run() { call(function, block); }

    void enable()
    {
        block.Enable = true;
        run();
        ASSERT_TRUE(block.Active) << block.ErrorID;
    }

    // The movement has to end between the two runs before Busy is expected to fall. Clearing the
    // lists makes front() the first list of the next enabling.
    void disable()
    {
        block.Enable = false;
        run();
        end_movement();
        run();
        ASSERT_FALSE(block.Busy);
        manager.lists.clear();
    }

    // The input is a member of block. It is high for a single call and low again afterwards, so
    // that the next pulse gives a new rising edge.
    void pulse(bool& input)
    {
        input = true;
        call(function, block, 1);
        input = false;
        run();
    }

    // Reads the latest list; one must have been sent, as back() of an empty container is
    // undefined.
    int value(int parameter) const { return manager.lists.back().template value<int>(parameter); }

    void expect_refusals(std::initializer_list<Refusal> rows)
    {
        for (const Refusal& row : rows) {
            // A fresh copy for each row keeps a spoilt input from reaching the next one. The error
            // must be there after a single call.
            Block spoilt = block;
            row.spoil(spoilt);
            spoilt.Enable = true;
            function(&spoilt);
            EXPECT_EQ(spoilt.ErrorID, row.error) << row.name;
            EXPECT_TRUE(manager.lists.empty()) << row.name;
        }
    }

    Block block = {.Master = &vax, .Slave = &axis};
};

class CamInLists : public CamCouplingLists<MC_KQ_CamIn_typ, MC_KQ_CamIn>
{
protected:
    static constexpr int exit_armed = 0x8807, status_word = 0xAAD7, lead_in_shift = 0x863F;

    CamInLists() : CamCouplingLists(1000)
    {
        block.CamTableID = 1;
        block.MasterFactor = block.SlaveFactor = 1;
        block.MasterStartPosition = 1000;
        manager.parameters[status_word] = 0x02C0; // running in state 2
    }
};

TEST_F(CamInLists, TheLeadInMovesTheStartAndTheExit)
{
    block.CouplingMode = cam_coupling_mode::lead_in;
    block.LeadInMasterDistance = 200;
    enable();
    EXPECT_EQ(manager.lists.front().value<int>(lead_in_shift), real(-200));
    // The start position 1000 less the lead-in of 200.
    EXPECT_EQ(value(504), 800);
    EXPECT_EQ(value(505), 1000);

    disable();
    enable();
    EXPECT_EQ(last_list(), (Entries{{527, 0}, {518, 15}}));

    disable();
    block.LeadInMasterDistance = 250;
    enable();
    EXPECT_EQ(manager.lists.front().value<int>(lead_in_shift), real(-250));

    // Cleared so that a list found below can come only from the update, which must report success
    // without sending one.
    manager.lists.clear();
    block.UpdateParameters = true;
    MC_KQ_CamIn(&block);
    EXPECT_TRUE(block.ParametersUpdated && manager.lists.empty()) << "nothing has changed";
}

TEST_F(CamInLists, ADirectStartEntersTheCamWhereTheMasterIs)
{
    block.CouplingMode = cam_coupling_mode::direct_with_lead_out;
    block.MasterStartPosition = 100;
    // The distance runs from MasterStartPosition into the current cam pass of 1000: 3250 - 100 =
    // 3150 leaves 150. Before the start it is not negative either: -250 - 100 = -350 gives 650.
    for (const auto& [master, distance] : Entries{{3250, 150}, {-250, 650}}) {
        vax.status.position = master;
        enable();
        pulse(block.StartCoupling);
        EXPECT_EQ(value(549), distance);
        EXPECT_EQ(last_list().back(), std::pair(502, 260));
        disable();
    }
}

TEST_F(CamInLists, EachModeEndsByItsSignal)
{
    struct Case
    {
        uint16_t mode;
        Entries end;
    };
    const Case cases[] = {{cam_coupling_mode::plain, {{518, 13}, {516, 2}}},
                          {cam_coupling_mode::direct, {{518, 7}, {516, 8}}},
                          {cam_coupling_mode::lead_out, {{518, 13}, {516, 2}, {exit_armed, 1}}}};
    // Set for all rows, but the lead_out row alone expects the extra entry for exit_armed.
    block.LeadOutMasterPosition = 500;
    for (const Case& row : cases) {
        block.CouplingMode = row.mode;
        enable();
        pulse(block.StartCoupling);
        pulse(block.EndCoupling);
        EXPECT_EQ(last_list(), row.end) << row.mode;
        block.Enable = false;
        run();
        EXPECT_EQ(last_list(), (Entries{{1009, real(100'000)}, {exit_armed, 0}}));
        disable();
    }
}

TEST_F(CamInLists, RefusesInputsThatGiveNoCoupling)
{
    constexpr uint16_t invalid = error::input_parameter_invalid, no_cam = error::cam_table_id_invalid;
    // The limit of the period is signed: 2'147'484 x 1000 = 2'147'484'000 lies 353 above
    // 2'147'483'647. The lead-in cam is refused because the inputs that go with it are left unset.
    expect_refusals({
        {"no master", [](auto& in) { in.Master = nullptr; }, error::axis_invalid},
        {"mode", [](auto& in) { in.CouplingMode = 3; }, invalid},
        {"cam 0", [](auto& in) { in.CamTableID = 0; }, no_cam},
        {"cam not loaded", [](auto& in) { in.CamTableID = 2; }, no_cam},
        {"lead-out cam", [](auto& in) { in.LeadOutCamTableID = 15; }, no_cam},
        {"factor of the lead-in cam", [](auto& in) { in.LeadInCamTableID = 1; }, invalid},
        {"factor 0", [](auto& in) { in.MasterFactor = 0; }, invalid},
        {"period beyond 32 bits", [](auto& in) { in.MasterFactor = 2'147'484; }, invalid},
        {"NaN", [](auto& in) { in.LeadOutMasterPosition = NAN; }, invalid},
    });
}

class TransitionLists : public CamCouplingLists<MC_KQ_CamTransition_typ, MC_KQ_CamTransition>
{
protected:
    static constexpr int enter_variable = 0x8847, leave_variable = 0x8807;

    TransitionLists() : CamCouplingLists(360)
    {
        block.CamTableID = 1;
        block.MasterFactor = block.SlaveFactor = 1;
        block.MasterInterval = 1440;
        block.SlaveInterval = 300;
        block.CouplingOptions = coupling_option::transitions;
    }
};

TEST_F(TransitionLists, TheAutomaticFactorFollowsTheSpeed)
{
    block.AutoFactorMode = auto_factor_mode::by_speed;
    block.AutoFactorTime = 1;
    vax.status.speed = 1000;
    enable();
    // A pass of 3 x 360 = 1080 takes 1.08 at speed 1000, which is no less than AutoFactorTime;
    // factor 2 would give 0.72.
    EXPECT_EQ(value(519), 3);
    EXPECT_EQ(value(511), 360);

    manager.lists.clear();
    // At half the speed a smaller factor would do, but one run sends nothing. A higher speed must
    // act at once: at 1400 a pass with factor 3 takes only 0.77, so 4 follows with 1.03.
    vax.status.speed = 500;
    run();
    EXPECT_TRUE(manager.lists.empty()) << "it may not last";
    vax.status.speed = 1400;
    run();
    ASSERT_EQ(manager.lists.size(), 1U);
    EXPECT_EQ(value(519), 4);
    EXPECT_FALSE(block.ParametersUpdated);
}

TEST_F(TransitionLists, RequestsOfOneCallAreSentInTurnAndAnUpdateWithoutAChangeNotAtAll)
{
    enable();
    manager.lists.clear();
    block.EnterCam = block.LeaveCam = block.UpdateParameters = true;
    run();
    ASSERT_EQ(manager.lists.size(), 2U);
    // Each list first resets the variable of the opposite request and then sets its own, so the
    // two are not left set together. Entering goes first, leaving second.
    EXPECT_EQ(entries_of(manager.lists[0]), (Entries{{leave_variable, 0}, {enter_variable, 1}}));
    EXPECT_EQ(last_list(), (Entries{{enter_variable, 0}, {leave_variable, 1}}));
    EXPECT_TRUE(block.ParametersUpdated);
}

TEST_F(TransitionLists, RefusesInputsThatGiveNoCoupling)
{
    constexpr uint16_t invalid = error::input_parameter_invalid;
    // SlaveFactor 1e8 times the slave period 100 is 1e10, which does not fit 32 bits. An interval
    // of 0.9 and a factor of 0.4 are refused although they are above zero.
    expect_refusals({
        {"options", [](auto& in) { in.CouplingOptions = 8; }, invalid},
        {"factor mode", [](auto& in) { in.AutoFactorMode = 2; }, invalid},
        {"no time for a pass", [](auto& in) { in.AutoFactorMode = auto_factor_mode::by_speed; }, invalid},
        {"cam", [](auto& in) { in.CamTableID = 15; }, error::cam_table_id_invalid},
        {"interval", [](auto& in) { in.MasterInterval = 0.9F; }, invalid},
        {"master factor", [](auto& in) { in.MasterFactor = 0.4F; }, invalid},
        {"slave beyond 32 bits", [](auto& in) { in.SlaveFactor = 1e8F; }, invalid},
    });
}

} // namespace
