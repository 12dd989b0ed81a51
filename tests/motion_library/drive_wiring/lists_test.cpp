// The lists with which cyclic moves, event moves and touch probes wire the drive's blocks, and the inputs that never get there.

#include "../coupling_test.h"

#include "cyclic_moves.h"
#include "event_moves.h"
#include "touch_probes.h"

#include "actions.h"

namespace drive_wiring_test
{

using DriveWiring = CouplingTest;

// Tests the two refusals first and then a successful start on the same block. The channel, the
// parameter and the place in the broadcast have to be settled before the drive is wired.
TEST_F(DriveWiring, CyclicMoveNeedsAChannelOnWhichItsValuesArrive)
{
    struct
    {
        int32_t units;
        float fraction;
        uint32_t stamp;
    } place = {};
    uint32_t clock = 77;
    int places_taken = 0;
    // Plays the answer to the request for a place: it names the variable, its place in the frame,
    // the cycle time and the clock, and counts the requests.
    manager.handlers[{ncNET_COUPLING, ncBROADCAST}] = [&](const SentCommand&) {
        ++places_taken;
        object.networkRequest.broadcast = {.done = 1,
                                           .data = &place,
                                           .bit_offset = 96,
                                           .data_type = 66,
                                           .cycle_us = 2000,
                                           .time_source = &clock};
    };
    MC_KQ_MoveCyclicPositionExt_typ block{.Axis = &axis,
                                          .CyclicPosition = {-7, -0.25F},
                                          .InterpolationMode = receive_interpolation::quadratic_damped};
    // A new start needs a call with `Enable` off in between. The block then runs all 60 cycles, so
    // that late errors and lists are seen too.
    const auto start = [&] {
        block.Enable = false;
        MC_KQ_MoveCyclicPositionExt(&block);
        block.Enable = true;
        call(MC_KQ_MoveCyclicPositionExt, block);
        return block.ErrorID;
    };

    auto& channels = object.mcMod->receiveChannel;
    for (auto& channel : channels)
        channel.configured = 1;
    EXPECT_EQ(start(), 29228);
    // Channel 1 becomes the only free one, but parameter 715 still blocks it, which gives a
    // different error from having no free channel.
    channels[1].configured = 0;
    manager.parameters[715] = 1;
    EXPECT_EQ(start(), 29244);
    manager.parameters[715] = 0;
    EXPECT_EQ(start(), 0);

    // The refused starts asked for no place, so only the last one counts.
    EXPECT_EQ(places_taken, 1);
    // The cycle time of 2000 leads the list, followed by type and bit offset as they came in the
    // broadcast. Parameter 594 carries the number 922 in its upper 16 bits.
    EXPECT_EQ(entries_of(manager.lists.end()[-2]),
              (Entries{{1183, 2000}, {923, 66}, {922, 96}, {603, 4}, {594, 922 << 16}, {1183, 0}}));
    EXPECT_EQ(last_list(), (Entries{{780, 543}, {778, 2}}));
    // The position is sent as whole units and a fraction, with the stamp read from the clock that
    // the broadcast named.
    EXPECT_EQ(std::tuple(place.units, place.fraction, place.stamp), std::tuple(-7, -0.25F, 77u));
}

TEST_F(DriveWiring, EventIsArmedLastAndDisarmedBeforeItIsWiredAnew)
{
    MC_KQ_EventMoveAbsolute_typ block{.Axis = &axis,
                                      .EventInput = {.SourceParID = 463},
                                      .Position = 5000,
                                      .Velocity = 1000,
                                      .Acceleration = 2000,
                                      .Deceleration = 3000,
                                      .Mode = event_move_mode::once,
                                      .Execute = true};
    ASSERT_TRUE(call_until(
        MC_KQ_EventMoveAbsolute, block, [&] { return block.Active; }, 60));
    // Speed and accelerations are sent for both directions: 1000 twice, then 2000 and 3000 in
    // turn. The target 5000 is written before 1015 arms the event, since an event that came
    // earlier would start a move with old data.
    EXPECT_EQ(last_list(), (Entries{{777, 0x9227},
                                    {0x920F, real(0)},
                                    {777, 0x8807},
                                    {0x9207, 463},
                                    {0x9227, 12},
                                    {161, real(1000)},
                                    {162, real(1000)},
                                    {163, real(2000)},
                                    {164, real(3000)},
                                    {165, real(2000)},
                                    {166, real(3000)},
                                    {1016, 0x922F},
                                    {1017, 0x8807},
                                    {0x8807, 5000},
                                    {1019, 115},
                                    {1015, 1}}));

    manager.parameters[1020] = 1;
    block.Execute = false;
    call(MC_KQ_EventMoveAbsolute, block, 10);
    block.Execute = true;
    block.EventInput.Edge = trigger_edge::falling;
    call(MC_KQ_EventMoveAbsolute, block, 10);
    // The event may still be armed, so 1015 goes to 0 before the input is changed. Only the wiring
    // for the edge, the target and the arming are sent; the speeds are the same as before and are
    // left out.
    EXPECT_EQ(last_list(),
              (Entries{{1015, 0}, {0x9227, 0}, {0x9207, 463}, {0x9227, 10}, {0x8807, 5000}, {1015, 1}}));
}

TEST_F(DriveWiring, EventMovesRefuseWrongInputs)
{
    // The block is a copy and is called just once, so the wrong input must be reported in the
    // first call.
    const auto error_of = [&](auto* function, auto block) {
        block.Axis = &axis;
        block.Execute = true;
        function(&block);
        return block.ErrorID;
    };
    using Absolute = MC_KQ_EventMoveAbsolute_typ;
    using AtSpeed = MC_KQ_EventMoveVelocity_typ;
    EXPECT_EQ(error_of(MC_KQ_EventMoveAbsolute, Absolute{.Mode = 0}), 29217);
    EXPECT_EQ(error_of(MC_KQ_EventMoveAbsolute, Absolute{.EventInput = {.Edge = 2}, .Mode = 1}), 29217);
    // 3e9 is above 2147483647, the largest position a 32-bit number can hold.
    EXPECT_EQ(error_of(MC_KQ_EventMoveAbsolute, Absolute{.Position = 3e9F, .Mode = 1}), 29217);
    EXPECT_EQ(error_of(MC_KQ_EventMoveVelocity, AtSpeed{.Mode = 2}), 29217);
    EXPECT_EQ(error_of(MC_KQ_EventMoveVelocity, AtSpeed{.Velocity = -1, .Mode = 1}), 29217);
    // Comparisons with NaN are false, so a test for negative values alone would let it pass.
    EXPECT_EQ(error_of(MC_KQ_EventMoveVelocity, AtSpeed{.Acceleration = NAN, .Mode = 1}), 29217);
    // The period stays set for the following cases. With 360 the valid positions end at 359; the
    // later blocks use position 0, which is inside, so their errors come from the direction and
    // the state.
    object.modulo.period = 360;
    EXPECT_EQ(error_of(MC_KQ_EventMoveAbsolute, Absolute{.Position = 360, .Mode = 1}), 29225);
    EXPECT_EQ(error_of(MC_KQ_EventMoveAbsolute, Absolute{.Direction = 100, .Mode = 1}), 29217);
    object.axisState = motion_library::state_torque_control;
    EXPECT_EQ(error_of(MC_KQ_EventMoveAbsolute, Absolute{.Mode = 1}), 29207);
}

TEST_F(DriveWiring, TouchProbeSendsOnlyWhatHasChanged)
{
    axis.status.position = 1000;
    MC_TouchProbe_typ probe{.Axis = &axis, .TriggerInput = {20, 0, 11, 1}};
    // The list is taken right after the starting call, before further cycles could add others, and
    // the probe then runs to its end so that the next activation starts anew.
    const auto activation = [&] {
        probe.Execute = false;
        MC_TouchProbe(&probe);
        probe.Execute = true;
        MC_TouchProbe(&probe);
        const Entries entries = last_list();
        call(MC_TouchProbe, probe);
        EXPECT_TRUE(probe.Done) << "the drive has another result than the preset one";
        return entries;
    };
    // The preset result lies as far away as the numbers allow: 1000 - 2147483647 = -2147482647. A
    // measured position near 1000 therefore differs from it and can be recognised as new.
    constexpr int far = -2147482647;
    EXPECT_EQ(
        activation(),
        (Entries{{777, 0x9E07}, {0x9E0F, 111}, {0x9E17, 463}, {0x9E1F, 0}, {0x9E67, far}, {0x9E07, 4}}));
    EXPECT_EQ(activation(), (Entries{{0x9E67, far}}));
    probe.TriggerInput.Edge = trigger_edge::falling;
    // A changed edge makes the block switch the probe off first and on again last, with the preset
    // in between. An unchanged probe needs the preset alone.
    EXPECT_EQ(activation(), (Entries{{0x9E07, 0}, {0x9E1F, 1}, {0x9E67, far}, {0x9E07, 4}}));
}

} // namespace drive_wiring_test
