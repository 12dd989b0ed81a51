// Parameter requests through the cyclic channel: access rights, value types, error lists.

#include "emulated_drive_bench.h"
#include "emulated_parameters.h"
#include "parameters/parameter_table.h"

#include <gtest/gtest.h>
#include <limits>

using namespace drive_emulation;

namespace
{

// A refused request is answered with 0xFFFF in place of the parameter number, and the reason
// stands in the data bytes. The first check looks at these raw bytes, the table below at the
// decoded error().
TEST(Requests, AnswerWithValueOrError)
{
    EmulatedDriveBench drive;
    const Answer unknown = drive.read(5);
    EXPECT_EQ(unknown.par_id, 0xFFFF);
    EXPECT_EQ(std::vector(unknown.data.begin(), unknown.data.begin() + 6),
              (std::vector<uint8_t>{1, 0, 0, 0, 0, 0}));

    struct Case
    {
        const char* what;
        Answer answer;
        uint16_t error;
    };
    // The requests run while the array is initialised, in the order of the rows and on the same
    // drive, so the loop below only compares stored answers.
    const Case cases[] = {
        {"write of a value that is only read", drive.write(parid::encoder1_actual_position, 1),
         error::parameter_read_only},
        {"read of a command", drive.read(parid::controller_command), error::parameter_write_only},
        {"read of a crosslink source", drive.read(parid::axis_crosslink_encoder1_actual_position),
         error::parameter_unknown},
        {"write of an unknown parameter", drive.write_bytes(5, {1}), error::parameter_unknown},
        {"behind the last row", drive.read(1799), error::parameter_unknown},
        {"first number of function blocks", drive.read(1800), error::parameter_unknown},
        {"a function block that does not exist", drive.read(3072), error::parameter_unknown},
        {"creating a function block of an absent type", drive.write(parid::function_block_create, 5632),
         error::value_not_allowed},
    };
    for (const Case& c : cases)
        EXPECT_EQ(c.answer.error(), c.error) << c.what;
}

// A request that stays in the process image must not be carried out again. Served in each of the
// three extra cycles, the write would have entered further errors, and the second read would find
// one of them instead of 0.
TEST(Requests, AreServedOncePerSequence)
{
    EmulatedDriveBench drive;
    drive.write(parid::error_reaction, 1);
    drive.cycle(3); // the request still stands in the image
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::error_by_command);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), 0);
}

// Compares the length of each served value with the length its type promises. Bytes behind the
// value must keep the mark, so a value written too wide shows up, for instance four bytes for a
// two-byte type.
TEST(Requests, ValuesOfEveryReadableParameterHaveTheirLength)
{
    EmulatedDriveBench drive;
    constexpr uint8_t mark = 0xA5;
    int served = 0;
    for (const emulated_drive::row& row : emulated_drive::rows) {
        // The pointer is dereferenced unchecked, so each row needs an entry that find_parameter
        // can find.
        const parid_entry& entry = *find_parameter(row.par_id);
        const uint32_t length = value_length(entry.type());
        if (!entry.has(parid_flag::readable) || entry.has(parid_flag::read_callback) || length == 0)
            continue;
        // The mark is renewed before each read, because the previous answer may have been longer
        // and left its bytes here.
        std::fill_n(drive.input().response.data, 8, mark);
        const Answer answer = drive.read(row.par_id);
        ASSERT_EQ(answer.par_id, row.par_id);
        for (uint32_t k = length; k < 8; k++)
            EXPECT_EQ(answer.data[k], mark) << row.par_id << " has " << length << " bytes";
        served++;
    }
    // Without a lower bound the test would also pass if the conditions above skipped each row.
    EXPECT_GT(served, 150);
}

// The old value must survive the refusal. A stored NaN could not slip through the last comparison,
// as NaN is unequal even to itself.
TEST(Requests, FloatsThatAreNoNumbersAreRefused)
{
    EmulatedDriveBench drive;
    const double nan = std::numeric_limits<double>::quiet_NaN();
    const double infinite = std::numeric_limits<double>::infinity();
    for (uint16_t par_id : {parid::lag_error_stop, parid::lag_error_warning, parid::position_gain,
                            parid::position_integral_time, parid::position_prediction_time,
                            parid::position_total_delay_time, parid::position_max_integral,
                            parid::servo_velocity_at_max_output, parid::motor_holding_brake_release_delay})
        for (double value : {nan, infinite}) {
            const float before = drive.read(par_id).r4();
            EXPECT_EQ(drive.write(par_id, value).error(), error::float_invalid) << par_id;
            EXPECT_EQ(drive.read(par_id).r4(), before) << par_id;
        }
}

// Both automats accept message mode 3 and refuse 4, and the refusal leaves 3 in place. They differ
// in the mode they start with, 0 and 1.
TEST(Requests, CamAutomatWithoutCamsIsAtRest)
{
    EmulatedDriveBench drive;
    const struct
    {
        uint16_t message_mode, status, state;
        uint32_t mode_at_start;
    } automats[] = {{798, 900, 517, 0}, {1079, 901, 566, 1}};
    for (const auto& automat : automats) {
        SCOPED_TRACE(automat.message_mode);
        EXPECT_EQ(drive.read(automat.message_mode).u4(), automat.mode_at_start);
        EXPECT_EQ(drive.write(automat.message_mode, 3).error(), 0);
        EXPECT_EQ(drive.write(automat.message_mode, 4).error(), error::value_not_allowed);
        EXPECT_EQ(drive.read(automat.message_mode).u4(), 3U);
        // Only the lower 16 bits are compared; the upper half of the status is left open.
        EXPECT_EQ(drive.read(automat.status).u4() & 0xFFFF, 0U);
        EXPECT_EQ(drive.read(automat.state).u1(), 255);
    }
}

// Seventeen errors meet a list of sixteen places. The reads for k = 0 to 14 return the commanded
// error, and the read for k = 15 returns the overflow in the last place.
TEST(ErrorList, KeepsSixteenEntriesAndReportsTheOverflow)
{
    EmulatedDriveBench drive;
    for (int k = 0; k < 17; k++)
        drive.write(parid::error_reaction, 1);
    EXPECT_TRUE(drive.status() & drive_status::ERROR);
    for (int k = 0; k < 16; k++) {
        // The bit must stand before each of the sixteen reads, so the overflow entry counts as an
        // error too. It falls only when the last entry has been taken out.
        EXPECT_TRUE(drive.status() & drive_status::ERROR);
        const Answer entry = drive.read(parid::drive_error_record);
        EXPECT_EQ(entry.u2(), k < 15 ? error::error_by_command : error::error_fifo_overflow);
        EXPECT_EQ(entry.at<uint32_t>(2), 1U);
    }
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
    // Reading an empty list is no error: the answer holds zeros.
    const Answer empty = drive.read(parid::drive_error_record);
    EXPECT_EQ(empty.u2(), 0);
    EXPECT_EQ(empty.at<uint32_t>(2), 0U);
}

// The bits follow what is still in the list. Reading takes the oldest entry first, so the error
// bit falls with the first read and the warning bit with the second.
TEST(ErrorList, ErrorsAndWarningsHaveTheirOwnBits)
{
    EmulatedDriveBench drive;
    drive.write(parid::error_reaction, 1);
    drive.write(parid::error_reaction, 0); // enters a warning
    EXPECT_EQ(drive.status() & (drive_status::ERROR | drive_status::WARNING),
              drive_status::ERROR | drive_status::WARNING);
    drive.read(parid::drive_error_record);
    EXPECT_EQ(drive.status() & (drive_status::ERROR | drive_status::WARNING), drive_status::WARNING);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::warning_by_command);
    EXPECT_EQ(drive.status() & (drive_status::ERROR | drive_status::WARNING), 0U);
}

// In the test of the full list the error bit still stands while the overflow entry is the last
// one. Both bits are therefore checked here, although only warnings were commanded.
TEST(ErrorList, AWarningThatOverflowsTheListLeavesNoBitBehind)
{
    EmulatedDriveBench drive;
    for (int k = 0; k < 16; k++)
        drive.write(parid::error_reaction, 0);
    for (int k = 0; k < 16; k++)
        drive.read(parid::drive_error_record);
    EXPECT_EQ(drive.status() & (drive_status::ERROR | drive_status::WARNING), 0U);
}

TEST(MemoryTest, ReachesOnlyVariablesOfParameters)
{
    EmulatedDriveBench drive;
    pxc_axis& axis = drive.axis();
    // write() takes numbers as double, which holds integers exactly up to 2^53, so an address
    // below that arrives unchanged.
    const auto address = [](const void* p) { return static_cast<double>(reinterpret_cast<uintptr_t>(p)); };
    constexpr double guard = 0x5A17C0DE;

    EXPECT_EQ(drive.read(parid::memory_test2).error(), error::needed_parameter_invalid); // no address yet
    drive.write(parid::function_block_user_i4_variable1, -7);
    // user_i4[0] is the variable behind function_block_user_i4_variable1, so what goes in through
    // one way must come out through the other.
    drive.write(parid::memory_test1, address(&axis.service.user_i4[0]));
    EXPECT_EQ(drive.read(parid::memory_test2).i4(), -7);
    EXPECT_EQ(drive.write(parid::memory_test2, 12).error(),
              error::value_not_allowed); // without the guard word
    // The guard word opens memory_test2 for one write. Reading needs only an address, as the read
    // above shows.
    drive.write(parid::memory_test3, guard);
    EXPECT_EQ(drive.write(parid::memory_test2, 12).error(), 0);
    EXPECT_EQ(drive.read(parid::function_block_user_i4_variable1).i4(), 12);
    EXPECT_EQ(drive.write(parid::memory_test2, 13).error(),
              error::value_not_allowed); // the guard word is used up

    for (const void* forbidden :
         {static_cast<const void*>(&axis.controller.cycle), static_cast<const void*>(&zero_i4),
          static_cast<const void*>(&drive), static_cast<const void*>(nullptr)}) {
        drive.write(parid::memory_test1, address(forbidden));
        // The guard word is given anew in each round, so that a refusal can only come from the
        // address. info() confirms this by naming memory_test1.
        drive.write(parid::memory_test3, guard);
        const Answer answer = drive.write(parid::memory_test2, 1);
        EXPECT_EQ(answer.error(), error::needed_parameter_invalid);
        EXPECT_EQ(answer.info(), parid::memory_test1);
    }
}

TEST(SystemVariables, ShowTheVariableAtTheirAddress)
{
    EmulatedDriveBench drive;
    const auto address = static_cast<double>(reinterpret_cast<uintptr_t>(&drive.axis().service.user_i4[1]));
    drive.write(parid::function_block_user_i4_variable2, 4711);
    EXPECT_EQ(drive.write(parid::system_variable3_address, address).error(), 0);
    EXPECT_EQ(drive.read(parid::system_variable3).i4(), 4711);
    // Here a bad address is refused when it is written, not when the variable is read, and the
    // former address stays in use.
    EXPECT_EQ(drive.write(parid::system_variable3_address, 4096).error(), error::value_not_allowed);
    EXPECT_EQ(drive.read(parid::system_variable3).i4(), 4711);
}

} // namespace
