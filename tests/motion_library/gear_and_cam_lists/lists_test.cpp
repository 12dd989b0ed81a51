// The lists and the input checks of MC_GearInPos, MC_KQ_GearIn and MC_CamIn.

#include "../coupling_test.h"

#include "cam_in_out.h"
#include "gears.h"

#include "error_numbers.h"
#include "parameter_ids.h"

#include <functional>

using namespace motion_library;

namespace
{

class GearAndCamLists : public CouplingTest
{
protected:
    GearAndCamLists() { object.mcNode->cycleTime = 0.001F; }

    // One way to spoil a block: spoil changes a single input of a sound copy, and name tells which
    // row has failed. A row gives its error only where it isn't the usual one.
    template <class Block>
    struct Refusal
    {
        const char* name;
        std::function<void(Block&)> spoil;
        uint16_t error = error::input_parameter_invalid;
    };

    /// Each row is refused in the first call, and nothing is sent.
    template <class Block>
    void expect_refused(void (*function)(Block*), const Block& sound,
                        std::initializer_list<Refusal<Block>> rows)
    {
        const size_t lists = manager.lists.size();
        for (const auto& row : rows) {
            // Each row gets a fresh copy, or the input spoiled by one row could be the reason why
            // the next one is refused.
            Block block = sound;
            row.spoil(block);
            call(function, block, 1);
            EXPECT_EQ(block.ErrorID, row.error) << row.name;
        }
        EXPECT_EQ(manager.lists.size(), lists);
    }

    // The numbers fit together: the master starts 500 before its position 1500, that is at 1000. A
    // slave that speeds up evenly from standstill to a ratio of 5/2 covers 500 * 2.5 / 2 = 625 on
    // the way, which is its sync position.
    MC_GearInPos_typ at_position{.Master = &vax,
                                 .Slave = &axis,
                                 .RatioNumerator = 5,
                                 .RatioDenominator = 2,
                                 .MasterSyncPosition = 1500,
                                 .SlaveSyncPosition = 625,
                                 .MasterStartDistance = 500,
                                 .Velocity = 40'000,
                                 .Acceleration = 90'000,
                                 .MasterMaxVelocity = 2000,
                                 .Execute = true};
    MC_KQ_GearIn_typ gear{.Master = &vax,
                          .Slave = &axis,
                          .RatioNumerator = 3,
                          .RatioDenominator = 2,
                          .Acceleration = 5000,
                          .Deceleration = 3000,
                          .Enable = true};
    MC_CamIn_typ cam{.Master = &vax,
                     .Slave = &axis,
                     .MasterOffset = 1000,
                     .MasterScaling = 1,
                     .SlaveScaling = 1,
                     .CamTableID = cam_in_table::line_periodic,
                     .Execute = true};
};

// NAN has rows of its own because it compares false with every number: a check that asks only for
// too small or too large would let it pass.
TEST_F(GearAndCamLists, InputsThatAreRefused)
{
    // clang-format off
    expect_refused(MC_GearInPos, at_position, {
        {"denominator", [](auto& b) { b.RatioDenominator = 0; }},
        {"start distance", [](auto& b) { b.MasterStartDistance = -2; }},
        {"no velocity and no limit named", [](auto& b) { b.Velocity = 0; }},
        {"no acceleration and no limit named", [](auto& b) { b.Acceleration = 0; }},
        {"sync position", [](auto& b) { b.MasterSyncPosition = NAN; }},
        {"slave position", [](auto& b) { b.SlaveSyncPosition = 3e9F; }}});
    expect_refused(MC_KQ_GearIn, gear, {
        {"no master", [](auto& b) { b.Master = nullptr; }, error::axis_invalid},
        {"denominator", [](auto& b) { b.RatioDenominator = -1; }},
        {"options", [](auto& b) { b.Options = 8; }},
        {"jolt time", [](auto& b) { b.JoltTime = 10; }},
        {"jolt time no number", [](auto& b) { b.JoltTime = NAN; }},
        {"factor", [](auto& b) { b.RatioNumerator = INT32_MAX; }, error::master_velocity_invalid}});
    expect_refused(MC_CamIn, cam, {
        {"no cam", [](auto& b) { b.CamTableID = 0; }, error::cam_table_id_invalid},
        {"line of the extended couplings", [](auto& b) { b.CamTableID = 253; }, error::cam_table_id_invalid},
        {"start mode", [](auto& b) { b.StartMode = 2; }},
        {"master scaling", [](auto& b) { b.MasterScaling = 0.9F; }},
        {"slave scaling", [](auto& b) { b.SlaveScaling = NAN; }},
        {"offset", [](auto& b) { b.MasterOffset = 3e9F; }}});

    // The sync positions now lie exactly at the ends of the periods, 600 for the slave and 1500
    // for the master. The rows go one unit further, to 601 and 1501, so a limit that is off by one
    // is noticed.
    object.modulo.period = 600;
    object_of(&vax).modulo.period = 1500;
    at_position.SyncMode = sync_mode::positive;
    at_position.SlaveSyncPosition = 600;
    expect_refused(MC_GearInPos, at_position, {
        {"sync mode", [](auto& b) { b.SyncMode = 7; }},
        {"beyond the slave's period", [](auto& b) { b.SlaveSyncPosition = 601; }},
        {"beyond the master's period", [](auto& b) { b.MasterSyncPosition = 1501; }}});
    // clang-format on
}

TEST_F(GearAndCamLists, TheProgramOfTheGearAtPositionAndItsHalt)
{
    // The inputs can be followed into the list: 504 is the master position where the way into the
    // gear begins, 1500 - 500 = 1000, and 511 and 512 are the distances on that way, 500 and 625.
    // The ratio goes out as 255 to 102, which are 51 times 5 and 51 times 2.
    call(MC_GearInPos, at_position);
    // clang-format off
    EXPECT_EQ(last_list(), (Entries{
        {194, 255}, {194, 0}, {194, 1}, {194, 2}, {920, 2}, {527, 0}, {503, 412}, {504, 1000}, {505, 1}, {506, real(2000)},
        {513, 10}, {515, 1},
        {507, 1}, {509, 65534}, {519, 102}, {520, 255}, {510, 30}, {511, 500}, {512, 625}, {764, real(40'000)},
        {766, real(90'000)}, {768, real(90'000)}, {508, 0}, {513, 12}, {514, 12}, {515, 2},
        {507, 2}, {509, 65535}, {519, 102}, {520, 255}, {508, 0}, {513, 13}, {515, 2}, {502, 260}}));
    // clang-format on
    at_position.MasterParID = 412;
    // Execute is still set and only an input has changed, so this is no new start. The answer is a
    // list with a single entry, the halt.
    call(MC_GearInPos, at_position);
    EXPECT_EQ(last_list(), (Entries{{1009, real(100'000)}}));
}

TEST_F(GearAndCamLists, UpdatesOfTheExtendedGearAndItsTwoEnds)
{
    manager.parameters[parid::automat_actual_state] = 2;
    call(MC_KQ_GearIn, gear);
    ASSERT_TRUE(gear.InGear && gear.Active && !gear.UpdateDone);
    // Update counts by its edge, so it is taken away for one call and set again in the next. The
    // checks behind it see the outputs at the edge, while a list may still be under way.
    const auto update = [&] {
        gear.Update = false;
        call(MC_KQ_GearIn, gear, 1);
        gear.Update = true;
        call(MC_KQ_GearIn, gear, 1);
    };

    const size_t lists = manager.lists.size();
    update();
    EXPECT_TRUE(gear.UpdateDone && gear.InGear);
    EXPECT_EQ(manager.lists.size(), lists) << "nothing has changed";

    // The ratio goes from 3/2 to 5/2. With 102 kept as one factor, only the other has to change,
    // from 153 to 255, and it is written for both 1 and 2. Until that list is through, the block
    // is neither in gear nor done.
    gear.RatioNumerator = 5;
    update();
    EXPECT_FALSE(gear.UpdateDone || gear.InGear);
    call(MC_KQ_GearIn, gear);
    EXPECT_EQ(last_list(),
              (Entries{{527, 2}, {507, 1}, {520, 255}, {507, 2}, {520, 255}, {527, 0}, {516, 1}}));
    EXPECT_TRUE(gear.UpdateDone && gear.InGear);

    // 255 to 102 is 5/2 again, so only the deceleration is new, and the gear stays engaged while
    // its list is under way.
    gear.RatioNumerator = 255;
    gear.RatioDenominator = 102;
    gear.Deceleration = 4000;
    update();
    EXPECT_TRUE(gear.InGear) << "these are the drive's factors";
    call(MC_KQ_GearIn, gear);
    EXPECT_EQ(last_list(), (Entries{{527, 2}, {507, 3}, {766, real(4000)}, {527, 0}}));

    // Without options the end is a halt with the deceleration, 4000 since the last update; with 4
    // the drive gets a 516 instead. The second round also needs Enable to start the gear again
    // after its first end.
    for (const auto& [options, end] :
         {std::pair{0, Entries{{1009, real(4000)}}}, std::pair{4, Entries{{516, 4}}}}) {
        gear.Options = static_cast<uint8_t>(options);
        gear.Enable = true;
        call(MC_KQ_GearIn, gear);
        gear.Enable = false;
        call(MC_KQ_GearIn, gear);
        EXPECT_EQ(last_list(), end);
        EXPECT_FALSE(gear.Active || gear.InGear || gear.UpdateDone);
        end_movement();
        call(MC_KQ_GearIn, gear, 1);
        EXPECT_FALSE(gear.Busy);
    }
}

TEST_F(GearAndCamLists, TheProgramOfTheCamItsChangesAndItsHalt)
{
    // The first call sends the approach. The program of the cam follows once that movement has
    // ended, so end_movement has to come between the two calls.
    call(MC_CamIn, cam);
    EXPECT_EQ(object.axisState, state_cam_approach);
    end_movement();
    call(MC_CamIn, cam);
    EXPECT_EQ(object.axisState, state_cam_coupling);
    const Entries program = last_list();
    ASSERT_EQ(program.size(), 58U);
    EXPECT_EQ(Entries(program.begin() + 8, program.begin() + 13),
              (Entries{{920, 1}, {527, 0}, {503, 412}, {504, 1000}, {505, 1}}));
    EXPECT_EQ(program.back(), std::pair(502, 260));

    // Gives a running cam a new edge of Execute. The single call in between lets the block see the
    // low input; the coupling goes on, and what follows is a list of changes instead of a whole
    // program.
    const auto change_to = [&](uint8_t table_id) {
        cam.Execute = false;
        call(MC_CamIn, cam, 1);
        cam.CamTableID = table_id;
        cam.Execute = true;
        call(MC_CamIn, cam);
        return last_list();
    };
    cam.SlaveScaling = -2.5F;
    // Each change fills a place that is free, and then leads there from those that are not.
    EXPECT_EQ(change_to(cam_in_table::line_periodic), (Entries{{507, 3},
                                                               {509, 65535},
                                                               {520, -3},
                                                               {508, 0},
                                                               {515, 3},
                                                               {508, 1},
                                                               {515, 3},
                                                               {507, 1},
                                                               {508, 0},
                                                               {515, 3},
                                                               {508, 1},
                                                               {515, 3},
                                                               {507, 0},
                                                               {508, 0},
                                                               {515, 3}}));
    // This table takes two places, 5 and 6, which lead to each other or to 255. Then 3 and 0 get
    // new ways to them. Place 1 isn't in the list: since the change before, no way leads there any
    // more.
    EXPECT_EQ(
        change_to(cam_in_table::line_once),
        (Entries{{507, 5},     {509, 65535}, {520, -3}, {508, 0}, {515, 255}, {508, 1},   {515, 6}, {507, 6},
                 {509, 65535}, {520, -3},    {508, 0},  {515, 5}, {508, 1},   {515, 255}, {507, 3}, {508, 0},
                 {515, 5},     {508, 1},     {515, 6},  {507, 0}, {508, 0},   {515, 5}}));

    cam.Master = &axis;
    call(MC_CamIn, cam);
    EXPECT_EQ(last_list(), (Entries{{1009, real(100'000)}}));
}

TEST_F(GearAndCamLists, TheFirstStartOfTheCamEndsTorqueControl)
{
    const auto ends_torque_control = [&] {
        const Entries list = last_list();
        return std::ranges::find(list, std::pair(1380, 259)) != list.end();
    };
    object.axisState = state_torque_control;
    call(MC_CamIn, cam);
    EXPECT_TRUE(ends_torque_control()) << "the approach";
    end_movement();
    call(MC_CamIn, cam);
    ASSERT_EQ(object.axisState, state_cam_coupling);
    EXPECT_FALSE(ends_torque_control()) << "the program behind it";

    object.axisState = state_torque_control;
    // A second block, as the first still has its Execute set and would see no edge. A start within
    // the cam has no approach, so the program is the first list and has to end torque control
    // itself.
    MC_CamIn_typ direct{.Master = &vax,
                        .Slave = &axis,
                        .MasterScaling = 1,
                        .StartMode = cam_in_start::within_cam,
                        .CamTableID = cam_in_table::line_periodic,
                        .Execute = true};
    call(MC_CamIn, direct);
    EXPECT_TRUE(ends_torque_control()) << "a program without an approach";
}

TEST_F(GearAndCamLists, AnExtendedGearWhoseStartIsRefusedIsHaltedAlthoughItWouldEndByARamp)
{
    gear.Options = gear_option::end_by_ramp;
    // Stops as soon as the first list is sent. That one still ends well in the next cycle; the
    // error is for the lists behind it.
    ASSERT_TRUE(call_until(MC_KQ_GearIn, gear, [&] { return !manager.lists.empty(); }));
    manager.cycle();
    manager.list_end = FakeManager::ListEnd::error;
    // The start program is recognised by its closing 502. It has only been sent here, and the
    // cycle below answers it with the error.
    ASSERT_TRUE(call_until(
        MC_KQ_GearIn, gear, [&] { return last_list().back().first == 502; }, 60));
    manager.cycle();
    // Lists have to end well again, or the halt would fail like the start.
    manager.list_end = FakeManager::ListEnd::done;
    call(MC_KQ_GearIn, gear);
    // 3000 is the deceleration of the block. The error of the refused start must outlast this halt
    // and still be there when the axis has stopped.
    EXPECT_EQ(last_list(), (Entries{{1009, real(3000)}}));
    end_movement();
    call(MC_KQ_GearIn, gear);
    EXPECT_EQ(gear.ErrorID, error::input_parameter_invalid);
}

} // namespace
