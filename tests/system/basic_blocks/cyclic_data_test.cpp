// Parameters that go to an emulated drive and come back in every cycle.

#include "coupled_axes.h"

#include "cyclic_data.h"
#include "parameter_ids.h"

namespace basic_blocks
{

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
    for (const int program : programs)
        plc.end_program(program);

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
        plc.cycles(1);
        sent = 99;
        plc.cycles(round_trip);
        EXPECT_EQ(received, -2.25F);
    }

    EXPECT_TRUE(info.Valid);
    EXPECT_EQ(std::tie(info.RecordsInUse, info.ReadEntries, info.RecordUpdateTime), std::tuple(1, 1, 1000U));
    EXPECT_EQ(info.RecordInfo[0].ParIDs[0], real_variable);
    EXPECT_EQ(info.RecordInfo[0].BytesUsed, sizeof(float));
}

} // namespace basic_blocks
