// A cam on its whole way from a table of points to a moving slave, as a user program would chain the blocks.

#include "cams.h"
#include "coupled_axes.h"

#include "cam_calculation.h"
#include "cam_in_out.h"

#include "error_numbers.h"

namespace cam_chain
{

/// Every block is started by the `Done` of the one before, in the same cycle and for one call.
struct Chain : CoupledMachine
{
    // The blocks are called in the order of the chain, so a `Done` reaches the next one in the
    // same cycle. The program runs until the destructor stops it.
    explicit Chain(int task_class)
    {
        start();
        plc.program(task_class, [this] {
            // The exchange clears the request, which makes it a pulse of one call.
            calculate.Execute = std::exchange(go, false);
            plc.call(calculate);
            save.Execute = calculate.Done;
            plc.call(save);
            select.Execute = look_up.Execute = save.Done;
            plc.call(select);
            plc.call(look_up);
            // The position is gone once `Execute` falls in the next cycle, so it is kept here.
            if (look_up.Done)
                looked_up = look_up.SlavePosition;
            if ((cam.Execute = select.Done))
                cam.CamTableID = select.CamTableID;
            plc.call(cam);
            errors += calculate.Error + save.Error + select.Error + look_up.Error + cam.Error;
            ends += cam.EndOfProfile;
        });
    }
    // The program uses blocks that are destroyed before the base class with its controller is, so
    // it has to stop first.
    ~Chain() { plc.stop(); }

    /// Has the slave run once through a cam that rises by `height`, and returns how far it has moved.
    int32_t run_cam(float height)
    {
        // slaves[0] stays 0, so the points lie on a line, and the look-up at 20, half the master
        // period of 40, has to give half the height.
        slaves[1] = height / 2;
        slaves[2] = height;
        const int32_t from = slave.position();
        go = true;
        // The block is idle before its start too, so waiting for its end makes sense only after
        // Busy has been seen. An error ends this wait as well and shows up in `errors`.
        EXPECT_TRUE(until([&] { return cam.Busy || errors != 0; }));
        EXPECT_TRUE(until([&] { return !cam.Busy; }));
        return slave.position() - from;
    }

    float slaves[3] = {};
    CamProfile_typ profile = {};
    MC_KQ_CalcCamFromPoints_typ calculate{.SlavePointsAddress = slaves,
                                          .NumberOfPoints = 3,
                                          .DataAddress = &profile.head,
                                          .Options = {.masterPeriod = 40}};
    MC_KQ_SaveCamProfileObj_typ save{.DataObjectName = "CHAIN", .DataAddress = &profile.head};
    MC_CamTableSelect_typ select{.Slave = slave, .CamTable = "CHAIN"};
    MC_KQ_GetCamSlavePosition_typ look_up{
        .DataObjectName = "CHAIN", .MasterPosition = 20, .MasterFactor = 1, .SlaveFactor = 1};
    MC_CamIn_typ cam{.Master = master,
                     .Slave = slave,
                     .MasterScaling = 1,
                     .SlaveScaling = 1,
                     .StartMode = cam_in_start::within_cam};
    bool go = false;
    float looked_up = 0;
    int errors = 0;
    int ends = 0;
};

TEST(CamChain, EachNewCamReachesTheSlaveAThousandTimesAndFromASlowTask)
{
    for (const auto& [task_class, rounds] : {std::pair{1, 1000}, {4, 5}}) {
        Chain chain(task_class);
        chain.run_at(chain.master, 1000);
        for (int round = 0; round < rounds; ++round) {
            SCOPED_TRACE(testing::Message() << "class " << task_class << ", round " << round);
            // Heights run from 4 to 12 in even rounds and from -4 to -10 in odd ones: 4, -5, 6,
            // -7. As the sign changes each round, a leftover cam would miss by at least 8, far
            // beyond the tolerance of 1.
            const auto height = static_cast<float>(round % 2 != 0 ? -4 - round % 7 : 4 + round % 9);
            ASSERT_NEAR(chain.run_cam(height), height, 1);
            ASSERT_NEAR(chain.looked_up, height / 2, 0.01);
            ASSERT_EQ(chain.errors, 0);
            // EndOfProfile is counted per cycle, so it must last exactly one.
            ASSERT_EQ(chain.ends, round + 1);
        }
    }
}

TEST(CamChain, PositionsThatAreNoNumberFindNoPlaceInACam)
{
    CoupledMachine machine;
    machine.start();
    const CamProfile_typ cam = line_cam(1000, 500);
    // 3e38 is finite, so a test for NaN and infinity alone would let it pass.
    for (const float wrong : {NAN, INFINITY, -INFINITY, 3e38F}) {
        SCOPED_TRACE(wrong);
        MC_KQ_GetCamSlavePosition_typ forward{
            .DataAddress = &cam.head, .MasterPosition = wrong, .MasterFactor = 1, .SlaveFactor = 1};
        MC_KQ_GetCamMasterPosition_typ from{
            .DataAddress = &cam.head, .StartMasterPosition = wrong, .MasterFactor = 1, .SlaveFactor = 1};
        MC_KQ_GetCamMasterPosition_typ to{
            .DataAddress = &cam.head, .SlavePosition = wrong, .MasterFactor = UINT32_MAX, .SlaveFactor = 1};
        EXPECT_EQ(execute_to_result(machine.plc, forward), error::input_parameter_invalid);
        EXPECT_EQ(execute_to_result(machine.plc, from), error::input_parameter_invalid);
        EXPECT_NE(execute_to_result(machine.plc, to), 0);
    }
    machine.plc.stop();
}

} // namespace cam_chain
