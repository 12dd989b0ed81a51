// Single parameters, lists, tables and sequences; period and units.

#include "two_drives.h"

#include "homing.h"
#include "moves.h"
#include "parameter_lists.h"
#include "parid_access.h"

#include "data_module.h"
#include "parameter_ids.h"

#include <cstring>
#include <vector>

namespace transfers
{

using Read = MC_KQ_ReadParID_typ;
using Write = MC_KQ_WriteParID_typ;

class DriveParameters : public EmulatedDrives
{
protected:
    // gtest runs the constructor before SetUp(), so the table is added before the set-up of the
    // test begins.
    DriveParameters()
    {
        const char* table = R"(<DraxisParameters><Parameter ID="161" Value="1000.5" /></DraxisParameters>)";
        plc.add({.name = "values", .nc_type = data_module_type::parameter_table, .sections = {{2, table}}});
    }

    // Reads a parameter as a real. ASSERT cannot stand in a function that returns a value, so a
    // failed read marks the test with EXPECT and the function goes on to return what is in the
    // variable, 0 if nothing was written.
    float real(uint16_t par_id)
    {
        float value = 0;
        EXPECT_EQ(
            execute(Read{
                .Axis = &a, .ParID = par_id, .DataAddress = &value, .DataType = parameter_type_code::real}),
            0);
        return value;
    }
};

TEST_F(DriveParameters, ValueAndTextGoToTheDriveAndComeBack)
{
    float speed = 1234.5F;
    ASSERT_EQ(execute(Write{.Axis = &a, .ParID = 119, .DataAddress = &speed, .DataType = 8}), 0);
    for (const uint16_t type : {any_data_type, any_data_type_untraced}) {
        // Set back in each round, so that a read that writes nothing cannot pass with the value of
        // the round before.
        speed = 0;
        ASSERT_EQ(execute(Read{.Axis = &a, .ParID = 119, .DataAddress = &speed, .DataType = type}), 0);
        EXPECT_EQ(speed, 1234.5F);
    }

    ASSERT_EQ(execute(MC_KQ_WriteParIDText_typ{.Axis = &a, .ParID = 119, .DataText = "5000"}), 0);
    EXPECT_EQ(real(119), 5000);
    // This parameter holds one byte. 257 is 256 + 1 and would turn into a valid 1 if it were cut
    // to 8 bits, so it has to be refused.
    EXPECT_EQ(execute(MC_KQ_WriteParIDText_typ{&a, parid::limit_ignore_sw_ends, "257"}), 29226) << "is not 1";

    // The text of a pulse shows with its `Done`, and no longer.
    MC_KQ_ReadParIDText_typ text{.Axis = &a, .ParID = 119, .Execute = true};
    // Execute is on for this one call. The block works on without it, shows its result in the call
    // that reports Done, and empties the text in the next.
    call(text);
    text.Execute = false;
    ASSERT_TRUE(call_until([&] { return text.Done; }, text));
    EXPECT_STREQ(text.DataText, "5000");
    call(text);
    EXPECT_STREQ(text.DataText, "");
}

TEST_F(DriveParameters, RefusedRequestsNameTheirReason)
{
    uint32_t value[8] = {};
    // The requests run while the table is filled, in the order of the rows, and the loop below
    // only compares. A refusal that left the axis locked would therefore also spoil the rows after
    // it. The type decides how far an unknown parameter gets: with type 4 the type check ends the
    // request with 29241, while 0xFFFF passes that check and the request ends with 29226.
    const struct
    {
        const char* name;
        int error;
        int expected;
    } cases[] = {
        {"no variable", execute(Write{.Axis = &a, .ParID = 119, .DataType = 8}), 29257},
        {"other type", execute(Read{.Axis = &a, .ParID = 119, .DataAddress = value, .DataType = 4}), 29241},
        {"unknown, checked", execute(Read{.Axis = &a, .ParID = 30000, .DataAddress = value, .DataType = 4}),
         29241},
        {"unknown, unchecked",
         execute(Read{.Axis = &a, .ParID = 30000, .DataAddress = value, .DataType = 0xFFFF}), 29226},
        {"parameter 0", execute(Read{.Axis = &a, .DataAddress = value, .DataType = 0xFFFF}), 29226},
        {"the library's own",
         execute(Write{.Axis = &a, .ParID = 0x8807, .DataAddress = value, .DataType = 0xFFFF}), 29226},
        {"no list", execute(MC_KQ_InitParList_typ{.Axis = &a}), 29257},
        {"no sequence", execute(MC_KQ_DownloadParSequ_typ{.Axis = &a}), 29257},
        {"no table name", execute(MC_KQ_InitParTabObj_typ{.Axis = &a}), 29260},
        {"no such table", execute(MC_KQ_InitParTabObj_typ{.Axis = &a, .DataObjectName = "twelve_chars"}),
         29251},
    };
    for (const auto& row : cases)
        EXPECT_EQ(row.error, row.expected) << row.name;
    EXPECT_GT(real(119), 0) << "nothing is left locked";
}

TEST_F(DriveParameters, NewEdgeWhileWaitingToSendTakesTheNewInputs)
{
    float first = 0, second = 0, unused = 0;
    Read ahead{.Axis = &a, .ParID = 119, .DataAddress = &first, .DataType = 8, .Execute = true};
    Read read{.Axis = &a, .ParID = 119, .DataAddress = &unused, .DataType = 8, .Execute = true};
    // The order matters: ahead is called first and gets its turn, so read still waits when its
    // Execute falls and rises again with other inputs.
    call(ahead, read);
    read.Execute = false;
    call(read);
    read.ParID = 161;
    read.DataAddress = &second;
    read.Execute = true;
    call(read);
    ASSERT_TRUE(call_until([&] { return read.Done; }, ahead, read));
    EXPECT_EQ(first, a.limits.speed_pos);
    EXPECT_EQ(second, a.basis_move.speed_pos);
    // The target of the first edge is untouched, so that request was given up and not sent late.
    EXPECT_EQ(unused, 0);
}

TEST_F(DriveParameters, ListsAndTablesAreWrittenAndReadBack)
{
    par_entry_text9 texts[] = {{161, "11"}, {162, "22"}};
    // The length of a list counts bytes, not entries.
    const ParList written = {.length = sizeof(texts), .entries = texts, .mode = par_list_mode::text9};
    ASSERT_EQ(execute(MC_KQ_InitParList_typ{.Axis = &a, .ParList = &written}), 0);

    float speeds[2] = {};
    // In this mode each entry names its own target, so one read fills both variables.
    par_entry_address places[] = {{161, 0, &speeds[0]}, {162, 0, &speeds[1]}};
    const ParList list = {.length = sizeof(places), .entries = places, .mode = par_list_mode::address};
    MC_KQ_ReadParList_typ read{.Axis = &a, .ParList = &list};
    ASSERT_EQ(execute(read), 0);
    EXPECT_EQ(speeds[0], 11);
    EXPECT_EQ(speeds[1], 22);

    ASSERT_EQ(execute(MC_KQ_InitParTabObj_typ{.Axis = &a, .DataObjectName = "values"}), 0);
    EXPECT_EQ(real(161), 1000.5F);

    // One bad entry is enough to end the request with an error. The block gives the general number
    // 29252, and the message of the axis shows the particular one.
    places[1].par_id = 0x9000;
    EXPECT_EQ(execute(MC_KQ_InitParList_typ{.Axis = &a, .ParList = &list}), 29252);
    EXPECT_EQ(a.message.shown.number, 32191);
    places[1].par_id = parid::controller_command; // write only
    EXPECT_EQ(execute(read), 29217);
    // A list without entries is an error, not a request with nothing to do.
    const ParList empty = {};
    EXPECT_EQ(execute(MC_KQ_InitParList_typ{.Axis = &a, .ParList = &empty}), 29252);
    EXPECT_EQ(real(162), 22);
}

TEST_F(DriveParameters, AListThatStartsAMovementIsReadLikeAnyOther)
{
    MC_MoveVelocity_typ move{
        .Axis = &virtual_a, .Velocity = 100, .Acceleration = 1000, .Deceleration = 1000, .Execute = true};
    ASSERT_TRUE(call_until([&] { return move.InVelocity; }, move));
    // Kept to compare with later. A read that passed for the start of a movement would replace the
    // subject of the one that is running.
    const uint16_t movement = virtual_a.movement.subject;

    par_entry_value entry = {.par_id = 161};
    // The movement flag means something when a list is written. Reading the same list has to leave
    // it without effect, both when the read succeeds and when it fails for its length of 0.
    ParList list = {.length = sizeof(entry),
                    .entries = &entry,
                    .flagWord = par_list_flag::movement,
                    .mode = par_list_mode::value};
    MC_KQ_ReadParList_typ read{.Axis = &virtual_a, .ParList = &list};
    EXPECT_EQ(execute(read), 0);
    EXPECT_EQ(virtual_a.movement.subject, movement);
    list.length = 0;
    EXPECT_EQ(execute(read), 29217);
    EXPECT_EQ(virtual_a.movement.subject, movement);
}

TEST_F(DriveParameters, AListWhoseMovementAStopOvertakesIsAnError)
{
    // Twenty entries make the list long enough to be still under way when the stop, called right
    // after it in the same cycle, takes over the axis.
    std::vector<par_entry_text9> entries(20, {161, "11"});
    const ParList list = {.length = entries.size() * sizeof(entries[0]),
                          .entries = entries.data(),
                          .flagWord = par_list_flag::movement,
                          .mode = par_list_mode::text9};
    MC_KQ_InitParList_typ write{.Axis = &virtual_a, .ParList = &list, .Execute = true};
    MC_Stop_typ stop{.Axis = &virtual_a, .Deceleration = 1000, .Execute = true};
    ASSERT_TRUE(call_until([&] { return !write.Busy && stop.Done; }, write, stop));
    EXPECT_EQ(write.ErrorID, 29252);
    // The entries serve as a mere buffer here, as the list is no longer needed. That the read
    // succeeds shows that the overtaken list has given back its hold on the axis.
    EXPECT_EQ(execute(Read{&virtual_a, 161, entries.data(), any_data_type}), 0) << "the list is free again";
}

TEST_F(DriveParameters, SequenceTakesEffectOnlyWhenItIsStarted)
{
    par_entry_text9 entries[] = {{161, "11"}, {162, "22"}, {163, "33"}};
    ParSequ sequence = {
        .length = sizeof(entries), .entries = entries, .index = 3, .format = par_list_mode::text9};
    MC_KQ_DownloadParSequ_typ download{.Axis = &a, .ParSequ = &sequence};
    MC_KQ_InitParSequ_typ init{.Axis = &a, .ParSequ = &sequence};
    // Nothing has been downloaded to index 3 yet, so there is nothing to start.
    EXPECT_EQ(execute(init), 29261);
    ASSERT_EQ(execute(download), 0);
    // The download only stores the sequence; the drive takes its values over with the start below.
    EXPECT_NE(real(163), 33);
    ASSERT_EQ(execute(init), 0);
    EXPECT_EQ(real(163), 33);

    // 259 is 256 + 3. Cut to 8 bits it would name the sequence 3 that was downloaded above, so the
    // whole number has to be checked.
    for (const uint16_t index : {0, 11, 259}) {
        sequence.index = index;
        EXPECT_EQ(execute(download), 29261) << index;
        EXPECT_EQ(execute(init), 29261) << index;
    }
    sequence.index = 4;
    sequence.format = 9;
    EXPECT_EQ(execute(download), 29253);
    // The failed download has left nothing at index 4 that could be started.
    EXPECT_EQ(execute(init), 29261);

    sequence.format = par_list_mode::text9;
    // Three bytes are less than a single entry.
    sequence.length = 3; // the number of its entries, by mistake
    EXPECT_EQ(execute(download), 29253);
    sequence.length = sizeof(entries);
    // The download does not notice that a value cannot be written. The error comes when the
    // sequence is started, with a number of its own.
    entries[1] = {parid::position_controller_actual_position, "1"}; // read only
    ASSERT_EQ(execute(download), 0);
    EXPECT_EQ(execute(init), 29254);
}

TEST_F(DriveParameters, NewPeriodAndUnitsHoldFromDoneOn)
{
    MC_Power_typ power{.Axis = &a, .Enable = true};
    // The power block runs in a program of its own, because execute() and call_until() call just
    // the blocks they are given and the axis has to stay on during all of them.
    plc.program(2, [&] { plc.call(power); });
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s));
    ASSERT_EQ(execute(MC_Home_typ{.Axis = &a, .Position = 4000, .HomingMode = 1}), 0);

    MC_KQ_InitModPos_typ units{.Axis = &a, .Period = 3600, .Factor = 10, .Execute = true};
    MC_ReadActualPosition_typ position{.Axis = &a, .Enable = true};
    // The units block is called before the position block, so the new units must already hold in
    // the very cycle that shows Done: 4000 lies 400 into the second period of 3600, and 400 / 10
    // is 40.
    ASSERT_TRUE(call_until([&] { return units.Done; }, units, position));
    EXPECT_EQ(position.Position, 40);

    MC_MoveAbsolute_typ move{
        .Axis = &a, .Position = 10, .Velocity = 500, .Acceleration = 2000, .Deceleration = 2000};
    move.Execute = true;
    // The movement has to be really under way before the next request, which is refused for that
    // reason.
    ASSERT_TRUE(call_until([&] { return a.status.speed > 0; }, move)) << move.ErrorID;
    EXPECT_EQ(execute(units), 29238);
    ASSERT_TRUE(call_until([&] { return move.Done; }, move));
    // Position 10 is 100 in the drive's units. The axis stands at 4000 and goes on forwards to
    // that place in the next period: 2 * 3600 + 100 = 7300.
    EXPECT_EQ(a.status.position, 7300);

    // 2^31 is one more than the largest signed 32-bit number.
    units.Period = 1U << 31;
    EXPECT_EQ(execute(units), 29217);
    // Zero for both takes the axis back to the drive's own units without a period, so the full
    // 7300 shows again and a distance of 100 is 100 units of the drive.
    units.Period = units.Factor = 0;
    ASSERT_EQ(execute(units), 0);
    call(position);
    EXPECT_EQ(position.Position, 7300);
    ASSERT_EQ(
        execute(MC_MoveAdditive_typ{
            .Axis = &a, .Distance = 100, .Velocity = 5000, .Acceleration = 20000, .Deceleration = 20000}),
        0);
    EXPECT_EQ(a.status.position, 7400);
    plc.stop(); // the program uses a variable of this function
}

TEST_F(DriveParameters, UnitsStayWhenAMovementBeginsWhileTheBlockWaitsForItsTurn)
{
    float speed = 0;
    Read ahead{.Axis = &virtual_a, .ParID = 119, .DataAddress = &speed, .DataType = 8, .Execute = true};
    MC_KQ_InitModPos_typ units{.Axis = &virtual_a, .Period = 3600, .Factor = 10, .Execute = true};
    // The units block starts at a standstill but has to wait behind the read. The movement begins
    // after that, so a check of the standstill at the first call would not be enough; it has to
    // hold when the turn comes.
    call(ahead, units);
    MC_MoveVelocity_typ move{
        .Axis = &virtual_a, .Velocity = 100, .Acceleration = 1000, .Deceleration = 1000, .Execute = true};
    ASSERT_TRUE(call_until([&] { return !units.Busy; }, ahead, move, units));
    EXPECT_EQ(units.ErrorID, 29238);
}

using DriveParametersOnTheBus = BusDrives;

TEST_F(DriveParametersOnTheBus, PeriodSwitchesTheSoftwareLimitsAndOutlivesARestart)
{
    const size_t requests = drive_a.requests().size();
    ASSERT_EQ(execute(MC_KQ_InitModPos_typ{.Axis = &virtual_a}), 0);
    // With no period to set, the virtual axis causes no request to the drive at all.
    EXPECT_EQ(drive_a.requests().size(), requests);

    MC_KQ_InitModPos_typ units{.Axis = &a, .Period = 720};
    // The refusal applies to one request: after the reset the same block succeeds.
    drive_a.refuse(parid::basis_movements_position_period, 1002, 0, 1);
    EXPECT_EQ(execute(units), 29230);
    ASSERT_EQ(execute(MC_Reset_typ{.Axis = &a}), 0);
    ASSERT_EQ(execute(units), 0);
    restart(1, {&a, &virtual_a});
    // A period of 0 after the restart makes the drive heed its software limits again, while its
    // period parameter still holds the 720.
    units.Period = 0;
    ASSERT_EQ(execute(units), 0);
    EXPECT_EQ(drive_a.get<uint32_t>(parid::basis_movements_position_period), 720U);
    EXPECT_EQ(drive_a.get<uint8_t>(parid::limit_ignore_sw_ends), 0);
}

TEST_F(DriveParametersOnTheBus, APeriodThatALostConnectionBreaksOffLeavesTheSoftwareLimitsOn)
{
    const auto ignored = [&] { return drive_a.get<uint8_t>(parid::limit_ignore_sw_ends); };
    MC_KQ_InitModPos_typ units{.Axis = &a, .Period = 720, .Execute = true};
    call(units);
    // This is the moment in the middle of the job: the limits are already ignored, and the block
    // has not been called again to finish.
    ASSERT_TRUE(plc.run_until([&] { return ignored() == 1; }, 1s));
    drive_a.force_state(platform::powerlink::node_state::absent);
    ASSERT_TRUE(plc.run_until([&] { return a.network.initialised == 0; }, 5s));
    call(units);
    ASSERT_EQ(units.ErrorID, 29265);

    drive_a.release_state();
    ASSERT_TRUE(plc.run_until([&] { return a.network.initialised == 1; }, 60s));
    ASSERT_EQ(execute(MC_Reset_typ{.Axis = &a}), 0);
    // The units block is not called again after its error, so the limits must have come back on
    // without its help by the time this read is answered.
    ASSERT_EQ(execute(MC_KQ_ReadParIDText_typ{.Axis = &a, .ParID = parid::limit_ignore_sw_ends}), 0);
    EXPECT_EQ(ignored(), 0);
}

} // namespace transfers
