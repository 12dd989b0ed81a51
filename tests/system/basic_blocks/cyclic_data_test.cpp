// Parameters that go to an emulated drive and come back in every cycle.

#include "coupled_axes.h"
#include "system/transfers/two_drives.h"

#include "cyclic_data.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "parid_access.h"

namespace basic_blocks
{

using namespace std::chrono_literals;

// Sends values through user variables of a drive and checks what comes back, what the drive held
// meanwhile, and what stays when a block or the connection has ended. The blocks get the addresses
// of variables, so a test changes a variable and lets some cycles pass instead of triggering the
// block again. On the emulated drive the blocks run as programs beside the test, and
// `ValuesInTheDrive` records the sequence of values there. The last two tests work on bus drives,
// call their blocks themselves, and take the connection away.
constexpr uint16_t whole_variable = parid::function_block_user_i4_variable1;
constexpr uint16_t real_variable = parid::function_block_user_r4_variable1;

/// Cycles from a variable of the program to the drive and back into another one.
constexpr int round_trip = 8;

using CyclicParameters = CoupledAxes;

TEST_F(CyclicParameters, VariablesFollowEachOtherThroughTheDriveAfterTheirBlocksHaveEnded)
{
    int32_t sent = 0, received = -1;
    MC_KQ_InitCyclicWrite_typ write{
        .Axis = slave, .ParID = whole_variable, .DataAddress = &sent, .DataType = parameter_type_code::dint};
    MC_KQ_InitCyclicRead_typ read{.Axis = slave,
                                  .ParID = whole_variable,
                                  .DataAddress = &received,
                                  .DataType = parameter_type_code::dint};
    const int programs[] = {use(write), use(read)};
    write.Execute = read.Execute = true;
    ASSERT_TRUE(until([&] { return write.Done && read.Done; })) << write.ErrorID << " " << read.ErrorID;
    // From here on nothing calls the two blocks, so the values below can only travel by what the
    // blocks have set up.
    for (const int program : programs)
        plc.end_program(program);

    // Each value differs from the one before, so a transfer that stands still is noticed. The long
    // one needs all its digits: as a `float` it would come back as -123456792.
    for (const int32_t value : {7, -123'456'789, 0}) {
        sent = value;
        plc.cycles(round_trip);
        EXPECT_EQ(received, value);
    }
}

TEST_F(CyclicParameters, AValueIsWrittenWhileTheBlockIsEnabledAndThenStays)
{
    float sent = 0, received = 0;
    MC_KQ_CyclicWrite_typ write{
        .Axis = slave, .ParID = real_variable, .DataAddress = &sent, .DataType = parameter_type_code::real};
    MC_KQ_CyclicRead_typ read{.Axis = slave,
                              .ParID = real_variable,
                              .DataAddress = &received,
                              .DataType = parameter_type_code::real,
                              .Enable = true};
    MC_KQ_CyclicReadDataInfo_typ info{.Axis = slave, .Enable = true};
    use(write);
    use(read);
    use(info);
    // The reader stays enabled through both passes. The second pass enables the writer while
    // `sent` is still 99 from the first, and then expects 1.5 and -2.25 all the same.
    for (const uint16_t mode : {uint16_t{0}, write_at_once}) {
        SCOPED_TRACE(mode);
        write.Mode = mode;
        write.Enable = true;
        ASSERT_TRUE(until([&] { return write.Valid && read.Valid; })) << write.ErrorID << " " << read.ErrorID;
        for (const float value : {1.5F, -2.25F}) {
            sent = value;
            plc.cycles(round_trip);
            EXPECT_EQ(received, value);
        }
        write.Enable = false;
        // The writer gets a call without `Enable` before the variable changes. The 99 then has a
        // whole round trip in which it would arrive if the writing went on, but -2.25 has to stay.
        plc.cycles(1);
        sent = 99;
        plc.cycles(round_trip);
        EXPECT_EQ(received, -2.25F);
    }

    EXPECT_TRUE(info.Valid);
    // Only the reader's entry counts here, although a writer has used the same parameter: one
    // record with one entry, of which a `float` takes 4 bytes.
    EXPECT_EQ(std::tie(info.RecordsInUse, info.ReadEntries, info.RecordUpdateTime), std::tuple(1, 1, 1000U));
    EXPECT_EQ(info.RecordInfo[0].ParIDs[0], real_variable);
    EXPECT_EQ(info.RecordInfo[0].BytesUsed, sizeof(float));
}

/// Has the drive send a parameter in every cycle, and notes each value that differs from the one before.
struct ValuesInTheDrive
{
    // The program and the block keep addresses inside this object, so it must stay where it is for
    // as long as the machine calls them.
    ValuesInTheDrive(CoupledMachine& machine, uint16_t par_id)
        : read{machine.slave, par_id, &newest, any_data_type}
    {
        read.Mode = cyclic_read_mode::every_cycle;
        read.Enable = true;
        machine.plc.program(1, [this, &machine] {
            machine.plc.call(read);
            // Nothing is noted before the block is valid. The first valid value is noted whatever
            // it is, later ones only on a change: 100, 100, 200 gives {100, 200}.
            if (read.Valid && (values.empty() || values.back() != newest))
                values.push_back(newest);
        });
    }

    float newest = 0;
    std::vector<float> values;
    MC_KQ_CyclicRead_typ read;
};

TEST_F(CyclicParameters, TheDriveGetsNothingButTheUsersValue)
{
    ValuesInTheDrive drive(*this, real_variable);
    ValuesInTheDrive other(*this, parid::function_block_user_r4_variable2);
    // With 1000 in the drive beforehand, a foreign value that arrives while the writer is being
    // set up, such as a 0, would stand as an extra entry between 1000 and 800.
    float before = 1000;
    MC_KQ_WriteParID_typ preset{slave, real_variable, &before, parameter_type_code::real};
    use(preset);
    preset.Execute = true;
    ASSERT_TRUE(until([&] { return preset.Done && !drive.values.empty() && drive.values.back() == 1000; }));

    float value = 800;
    MC_KQ_CyclicWrite_typ write{
        .Axis = slave, .ParID = real_variable, .DataAddress = &value, .DataType = parameter_type_code::real};
    use(write, 4); // every 100 ms
    write.Enable = true;
    ASSERT_TRUE(until([&] { return write.Valid; })) << write.ErrorID;
    value = 600;
    plc.cycles(3, 4);
    write.Enable = false;
    plc.cycles(3, 4);
    // The variable changes while the writer is off, so 400 may reach the drive only through the
    // new `Enable`. The list expected below also rules out that 600 is followed by anything else
    // in the pause.
    value = 400;
    write.Enable = true;
    plc.cycles(1, 4); // the block is enabled for one call only
    write.Enable = false;
    plc.cycles(5, 4);
    EXPECT_EQ(drive.values, (std::vector<float>{1000, 800, 600, 400}));

    // After a restart another parameter takes the place in the frame.
    restart_slave_drive();
    // Two cycles without `Enable` give the reader a new edge, so that it starts afresh on the
    // restarted drive.
    other.read.Enable = false;
    plc.cycles(2);
    other.read.Enable = true;
    ASSERT_TRUE(until([&] { return other.read.Valid; })) << other.read.ErrorID;
    plc.cycles(round_trip);
    // With the list empty, the reader notes its present value again even if it has not changed.
    // The list therefore starts with the 0 after the restart, and an old 400 from the other
    // parameter would show up before the 200.
    other.values.clear();
    write.ParID = parid::function_block_user_r4_variable2;
    value = 200;
    write.Enable = true;
    plc.cycles(5, 4);
    EXPECT_EQ(other.values, (std::vector<float>{0, 200}));
}

TEST_F(CyclicParameters, AWriterReplacesTheVariableThatFedTheParameter)
{
    ValuesInTheDrive drive(*this, real_variable);
    float fed = 100;
    float value = 200;
    MC_KQ_InitCyclicWrite_typ feed{
        .Axis = slave, .ParID = real_variable, .DataAddress = &fed, .DataType = parameter_type_code::real};
    MC_KQ_CyclicWrite_typ write{
        .Axis = slave, .ParID = real_variable, .DataAddress = &value, .DataType = parameter_type_code::real};
    use(feed);
    use(write);
    feed.Execute = true;
    ASSERT_TRUE(until([&] { return feed.Done && !drive.values.empty() && drive.values.back() == 100; }));
    write.Enable = true;
    plc.cycles(50);
    value = 300;
    plc.cycles(50);
    // `fed` has been 100 all the time. If the drive went back to it when the writer ends, the list
    // would end in 300, 100.
    write.Enable = false;
    plc.cycles(50);
    EXPECT_EQ(drive.values, (std::vector<float>{0, 100, 200, 300}));
}

TEST_F(CyclicParameters, AVariableHasItsValueWhenTheBlockIsDone)
{
    float value = 7;
    MC_KQ_WriteParID_typ preset{slave, real_variable, &value, parameter_type_code::real};
    use(preset);
    preset.Execute = true;
    ASSERT_TRUE(until([&] { return preset.Done; })) << preset.ErrorID;
    float received[2] = {-1, -1};
    for (float& variable : received) { // the drive sends the parameter already for the second
        MC_KQ_InitCyclicRead_typ read{.Axis = slave,
                                      .ParID = real_variable,
                                      .DataAddress = &variable,
                                      .DataType = parameter_type_code::real};
        float when_done = -1;
        read.Execute = true;
        const int program = plc.program(1, [&] {
            plc.call(read);
            if (read.Done && when_done == -1)
                when_done = variable;
        });
        EXPECT_TRUE(until([&] { return read.Done || read.Error; })) << read.ErrorID;
        // The program refers to the block and to `when_done`, which both end with this pass of the
        // loop.
        plc.end_program(program);
        EXPECT_EQ(when_done, 7);
    }
}

using CyclicParametersOfABusDrive = transfers::BusDrives;

TEST_F(CyclicParametersOfABusDrive, AWriterThatWaitsForItsDriveEndsWithEnable)
{
    drive_a.power_off();
    // Without this wait the next one could be satisfied by the old connection, before the drive
    // has gone at all.
    ASSERT_TRUE(plc.run_until([&] { return a.network.initialised == 0; }, 5s));
    drive_a.power_on(platform::powerlink::boot_state::boot_loader);
    ASSERT_TRUE(plc.run_until([&] { return a.network.initialised == 1; }, 60s));
    float value = 800;
    MC_KQ_CyclicWrite_typ write{.Axis = &a,
                                .ParID = real_variable,
                                .DataAddress = &value,
                                .DataType = parameter_type_code::real,
                                .Enable = true};
    // Here `call_until` is meant to run out of time: the block has to stay busy, with neither
    // success nor error. After that a single call without `Enable` must be enough to end it.
    EXPECT_FALSE(call_until([&] { return !write.Busy; }, write)) << "the axis waits for its MC_Reset";
    write.Enable = false;
    call(write);
    EXPECT_FALSE(write.Busy || write.Error) << write.ErrorID;
}

TEST_F(CyclicParametersOfABusDrive, AParameterWhoseSetUpWasLostNeverGetsTheValueOfTheNext)
{
    constexpr uint16_t other_variable = parid::function_block_user_r4_variable2;
    float lost_value = 800;
    float value = 55;
    MC_KQ_CyclicWrite_typ lost{.Axis = &a,
                               .ParID = real_variable,
                               .DataAddress = &lost_value,
                               .DataType = parameter_type_code::real,
                               .Enable = true};
    MC_KQ_CyclicWrite_typ write{
        .Axis = &a, .ParID = other_variable, .DataAddress = &value, .DataType = parameter_type_code::real};
    // The number of writes to this parameter shows from the drive's side when the block's set-up
    // has arrived, which the block itself does not tell yet.
    const int slots = drive_a.written(parid::cyclic_to_drive_index);
    ASSERT_TRUE(call_until([&] { return drive_a.written(parid::cyclic_to_drive_index) != slots; }, lost));
    plc.run(20ms);
    ASSERT_EQ(drive_a.get<float>(real_variable), lost_value)
        << "the drive has the slot before the block knows";
    // The connection breaks between the drive's taking the slot and the block's learning of it, so
    // the set-up is lost only for the block.
    drive_a.faults.lost_frames = 100;
    ASSERT_TRUE(plc.run_until([&] { return a.network.initialised == 0; }, 1s));
    ASSERT_TRUE(plc.run_until([&] { return a.network.initialised != 0; }, 10s));
    // One more call lets the block see the loss and give up with its error.
    call(lost);
    EXPECT_EQ(lost.ErrorID, error::connection_lost);
    ASSERT_EQ(execute(MC_Reset_typ{.Axis = &a}), 0);

    bool disturbed = false;
    // Looks in every cycle, and from before the second writer is enabled. If the drive still put
    // the slot's content into the first variable, that would turn from 800 to 55, and even a
    // single such cycle stays noted.
    const int program = plc.program(1, [&] { disturbed |= drive_a.get<float>(real_variable) != lost_value; });
    write.Enable = true;
    EXPECT_TRUE(call_until([&] { return write.Valid; }, write)) << write.ErrorID;
    plc.run(20ms);
    plc.end_program(program);
    EXPECT_EQ(drive_a.get<float>(other_variable), value);
    EXPECT_FALSE(disturbed);
}

} // namespace basic_blocks
