// What the cam automat refuses, and what its resets and checks do.

#include "automat_bench.h"

#include "emulated_parameters.h"
#include "parameters/parameter_table.h"

namespace
{

TEST(AutomatParameters, NoParameterOfAnEmulatedDriveIsMissing)
{
    const EmulatedDriveBench drive;
    for (const emulated_drive::row& row : emulated_drive::rows) {
        using namespace drive_emulation;
        // A row that can be neither read nor written serves only as a source for other parameters.
        // The short circuit below then skips the lookup.
        const bool is_only_a_source = !(row.flags & (parid_flag::readable | parid_flag::writable));
        EXPECT_TRUE(is_only_a_source || find_parameter(row.par_id)->exists()) << row.par_id;
    }
}

TEST(AutomatParameters, AreRefusedWithTheirNumbers)
{
    using namespace error;
    const double nan = std::nan("");
    const struct
    {
        AutomatParameter parameter;
        double value;
        uint16_t error;
        // Where a limit is broken this is the limit, as its raw 32 bits: -1 appears as 0xFFFFFFFF
        // and 10.0F as its bit pattern. For a source that is refused it is the number of that
        // source. Otherwise it stays 0.
        uint32_t info = 0;
    } cases[] = {
        {AUT(reset_parameter), 15, value_not_allowed},
        {AUT(start_state), 15, value_not_allowed},
        {AUT(command), 262, value_not_allowed},
        {AUT(master), 1799, source_invalid, 1799},
        {AUT(master_start_interval), 0, i4_below_min, 1},
        {AUT(master_start_interval), 4e9, i4_below_min, 1},
        {AUT(master_max_speed), nan, value_not_allowed},
        {AUT(master_max_speed), INFINITY, value_not_allowed},
        {AUT(state_index), 15, value_not_allowed},
        {AUT(event_index), 5, value_not_allowed},
        {AUT(state_cam_index), 15, u4_above_max, 14},
        {AUT(state_cam_index), 14, cam_data_not_available},
        {AUT(compensation_mode), 29, value_not_allowed},
        {AUT(event_type), 14, value_not_allowed},
        {AUT(event_type), on::both_next, value_not_allowed}, // has only one event behind it
        {AUT(event_attribute), 1, value_not_allowed},
        {AUT(next_state), 15, value_not_allowed},
        {AUT(transition_action), 2, value_not_allowed},
        {AUT(set_signal), 16, value_not_allowed},
        {AUT(master_factor), 0, i4_below_min, 1},
        {AUT(initial_repetition_count), 0, value_not_allowed},
        {AUT(parameter_lock), 3, u4_above_max, 2},
        {AUT(relative_start_distance), -2, i4_below_min, 0xFFFFFFFF},
        {AUT(trigger2_delay_time), 20001, i4_above_max, 20000},
        {AUT(slave_latch_parid), parid::vax_speed, source_invalid, parid::vax_speed},
        {AUT(event_parid4), parid::vax_speed, source_invalid, parid::vax_speed},
        {AUT(compensation_min_speed), nan, float_invalid},
        {AUT(compensation_max_speed), -1, r4_below_min},
        {AUT(compensation_max_acceleration2), 0, value_not_allowed},
        {AUT(compensation_jolt_time), 11, r4_above_max, std::bit_cast<uint32_t>(10.0F)},
        {AUT(function_mode), 8, value_not_allowed},
        {AUT(master_interval_start_index), 0, u4_below_min, 1},
        {AUT(master_interval_start), 16777217, i4_above_max, 16777216},
    };
    for (const auto owner : {AutomatBench::virtual_axis, AutomatBench::real_axis}) {
        AutomatBench bench(owner);
        // These two run while state 0 is still selected, because they are refused there for the
        // state itself and not for their value.
        EXPECT_EQ(bench.write(AUT(state_cam_index), gear).error(), cam_data_not_allowed_in_state_0);
        EXPECT_EQ(bench.write(AUT(compensation_mode), 30).error(), value_not_allowed);
        bench.set(AUT(state_index), 1);
        // Event 3 is chosen for the case of both_next, which needs two events behind it. The last
        // index is 4, so only one follows.
        bench.set(AUT(event_index), 3);
        for (const auto& c : cases) {
            const Answer answer = bench.write(c.parameter, c.value);
            // Number and info are compared as a pair, so a refusal for the right reason with the
            // wrong limit fails too.
            EXPECT_EQ((ReportedError{answer.error(), answer.info()}), (ReportedError{c.error, c.info}))
                << bench.number(c.parameter);
        }

        // From here on the answer depends on the running automat: the first group is refused
        // whatever its value, while factors, compensation and next state may change during the
        // run.
        bench.start();
        for (const auto locked :
             {AUT(reset_parameter), AUT(compensation_mode), AUT(event_type), AUT(event_attribute),
              AUT(parid_master), AUT(function_mode), AUT(start_event_mode)})
            EXPECT_EQ(bench.write(locked, 0).error(), automat_is_active) << bench.number(locked);
        for (const auto free :
             {AUT(master_factor), AUT(slave_factor), AUT(master_compensation), AUT(next_state)})
            bench.set(free, 2);
    }
}

TEST(AutomatParameters, RelativeStartPositionsRiseWithinTheInterval)
{
    AutomatBench bench;
    // The first position goes to the index that is preselected. It then is the lower bound for the
    // next position and for the interval, which is why both refusals name 100.
    bench.set(AUT(master_interval_start), 100);
    bench.set(AUT(master_interval_start_index), 2);
    EXPECT_EQ(bench.write(AUT(master_interval_start), 99).info(), 100U);
    EXPECT_EQ(bench.write(AUT(master_start_interval), 99).info(), 100U);
    // The reset also drops the stored positions; otherwise the 100 would still forbid an interval
    // of 99.
    bench.set(AUT(reset_parameter), 255);
    bench.set(AUT(master_start_interval), 99);
}

TEST(AutomatParameters, AFourthMasterOfAStateIsRefusedAndChangesNothing)
{
    AutomatBench bench;
    const auto give = [&](int state, uint16_t master) {
        // Selects the state first, since the master is written to whichever state is selected.
        bench.set(AUT(state_index), state);
        return bench.write(AUT(parid_master), master).error();
    };
    bench.state(1, {gear, 1000, 1000});
    // States 1 to 3 now use three different masters, which fills the places. State 0 is refused a
    // fourth, but state 4 may share the one of state 1. State 3 may change its master because that
    // frees the place it held.
    EXPECT_EQ(give(1, bench.second_parid), 0);
    EXPECT_EQ(give(2, parid::manager_test_i4), 0);
    EXPECT_EQ(give(3, parid::manager_test_index), 0);
    EXPECT_EQ(give(0, parid::function_block_constant_one), error::value_not_allowed);
    EXPECT_EQ(give(4, bench.second_parid), 0);
    EXPECT_EQ(give(3, parid::function_block_constant_one), 0); // in place of the third
    bench.start(1);
    // Shows that the refusal and the exchange left state 1 on its own master: a one to one gear
    // carries the 77 over unchanged.
    bench.second = 77;
    bench.drive.cycle();
    EXPECT_EQ(bench.slave(), 77);
}

TEST(AutomatParameters, TheCheckOfAStateLooksAtWhereItsEventsLead)
{
    AutomatBench bench;
    const auto check = [&](int state) { return bench.write(AUT(check_state), state).error(); };
    // No state has been set up yet, so the check fails on the state itself before any event is
    // looked at.
    EXPECT_EQ(check(1), error::cam_data_not_valid);
    // Only the event to state 2 is an obstacle; those to state 0 and to the_end raise no error, as
    // the last successful check shows.
    bench.state(1, {.events = {{on::signal1, 0}, {on::signal2, the_end}, {on::backwards, 2}}});
    EXPECT_EQ(check(1), error::automat_next_state_not_initialized);
    bench.state(2, {.mode = 30});
    EXPECT_EQ(check(1), error::automat_event_not_possible_in_compensation);
    // State 2 is still the selected one after its setup, so this takes the compensation out of
    // state 2 and not out of state 1.
    bench.set(AUT(compensation_mode), 0);
    EXPECT_EQ(check(1), 0);
    // Resets from state 1 on, so its own data are no longer valid.
    bench.set(AUT(reset_parameter), 1);
    EXPECT_EQ(check(1), error::cam_data_not_valid);
}

TEST(AutomatParameters, StatesTakeTheLimitsOfTheirAxis)
{
    EmulatedDriveBench drive;
    // Held as references, so that each expectation sees the limits as the preceding writes left
    // them.
    const auto& of_axis = drive.axis().generator.cam.states[14].limits;
    const auto& of_virtual_axis = drive.axis().virtual_axis.cam.states[1].limits;
    drive.write(parid::max_speed_positive, 11);
    drive.write(parid::max_acceleration_positive, 12);
    EXPECT_EQ(of_axis.max_speed, 11);
    EXPECT_EQ(of_axis.acceleration2, 12);
    drive.write(parid::automat_state_index, 14);
    // Gives state 14 a value of its own. Later changes of the axis limits, and even of the
    // function mode, must not overwrite it, so it stays 5 and does not become 13 or 14.
    drive.write(parid::automat_compensation_max_speed, 5);
    drive.write(parid::max_speed_negative, 13);
    drive.write(parid::automat_function_mode, 2);
    drive.write(parid::max_speed_positive, 14);
    EXPECT_EQ(of_axis.max_speed, 5);

    drive.write(parid::vax_move_speed_positive, 21);
    drive.write(parid::vax_limit_max_speed_positive, 22);
    EXPECT_EQ(of_virtual_axis.max_speed, 21);
    // The configuration decides which parameters count: with 0 the states take the speed of the
    // move, 21, and with 1 the limits, 22 and 23. The move acceleration is written last to show
    // that it no longer gets through.
    drive.write(parid::vax_configuration, 1);
    drive.write(parid::vax_limit_max_acceleration_positive, 23);
    drive.write(parid::vax_move_acceleration_positive, 24);
    EXPECT_EQ(of_virtual_axis.max_speed, 22);
    EXPECT_EQ(of_virtual_axis.acceleration1, 23);
}

} // namespace
