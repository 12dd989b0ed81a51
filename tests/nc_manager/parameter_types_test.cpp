#include "core/channels/parameter_types.h"

#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>
#include <limits>
#include <string>

namespace nc_manager
{
namespace
{

struct ParameterTypes : testing::Test
{
    ManagedDrive drive;
    const global_block& manager = drive.manager;
};

using Bytes = std::vector<uint8_t>;

TEST_F(ParameterTypes, TextBecomesData)
{
    struct Case
    {
        uint16_t par_id;
        const char* text;
        Bytes data;
    };
    const Case cases[] = {
        {parid::controller_command, "0x1F", {0x1F, 0x00}},
        {parid::controller_command, "65535", {0xFF, 0xFF}},
        {parid::homing_offset, "-5", {0xFB, 0xFF, 0xFF, 0xFF}},
        {parid::homing_offset, "0xFFFFFFFF", {0xFF, 0xFF, 0xFF, 0xFF}},
        {parid::homing_offset, " \t-005\r\n", {0xFB, 0xFF, 0xFF, 0xFF}},
        {parid::homing_offset, "+1500.0 ", {0xDC, 0x05, 0x00, 0x00}},
        {parid::homing_offset, " \n", {0x00, 0x00, 0x00, 0x00}},
        {parid::homing_offset, " 0x10 ", {0x10, 0x00, 0x00, 0x00}},
        {parid::position_gain, "1.5", {0x00, 0x00, 0xC0, 0x3F}},
        {parid::position_gain, " 1e5\n", {0x00, 0x50, 0xC3, 0x47}},
        {parid::start_absolute_move, "1000 2", {0xE8, 0x03, 0x00, 0x00, 0x02}},
        {parid::start_absolute_move, "1000", {0xE8, 0x03, 0x00, 0x00, 0x00}}, // a missing value is 0
    };
    for (const Case& c : cases) {
        uint8_t data[8] = {};
        uint16_t length = 0;
        EXPECT_EQ(convert_text_to_wr_dat(manager, c.par_id, c.text, data, length), 0) << c.text;
        EXPECT_EQ(Bytes(data, data + length), c.data) << c.text;
    }
}

TEST_F(ParameterTypes, AWordIsNoNumber)
{
    for (const uint16_t par_id : {parid::position_gain, parid::homing_offset}) {
        uint8_t data[8] = {};
        uint16_t length = 0;
        EXPECT_EQ(convert_text_to_wr_dat(manager, par_id, "fast", data, length),
                  error::text_to_data_impossible);
        EXPECT_EQ(convert_text_to_wr_dat(manager, par_id, "", data, length), 0);
    }
}

TEST_F(ParameterTypes, NoOtherNumberIsWrittenThanTheTextSays)
{
    const struct
    {
        const char* name;
        uint16_t par_id;
        const char* text;
    } cases[] = {
        {"decimal comma", parid::position_gain, "2,9"},
        {"apostrophe between thousands", parid::position_gain, "1'000"},
        {"word that begins like infinity", parid::position_gain, "Infeed"},
        {"no finite number", parid::position_gain, "-inf"},
        {"no number", parid::position_gain, "nan"},
        {"beyond a real number", parid::position_gain, "1e39"},
        {"power of ten for an integer", parid::homing_offset, "1e5"},
        {"blank between thousands", parid::homing_offset, "12 000"},
        {"fraction for an integer", parid::homing_offset, "2.9"},
        {"fraction behind a zero", parid::homing_offset, "2.09"},
        {"unit", parid::homing_offset, "10.0 mm"},
        {"hexadecimal without digits", parid::homing_offset, "0x"},
        {"beyond 16 bits", parid::controller_command, "65794"},
        {"beyond 16 bits, hexadecimal", parid::controller_command, "0x10102"},
        {"beyond a signed number", parid::homing_offset, "3000000000"},
        {"a word in a record", parid::start_absolute_move, "far 2"},
        {"too large for its place in a record", parid::start_absolute_move, "1000 258"},
    };
    for (const auto& c : cases) {
        uint8_t data[8] = {};
        uint16_t length = 0;
        EXPECT_EQ(convert_text_to_wr_dat(manager, c.par_id, c.text, data, length),
                  error::text_to_data_impossible)
            << c.name;
    }
}

TEST_F(ParameterTypes, AnAssumedIntegerTakesOnlyWholeNumbers)
{
    const struct
    {
        const char* text;
        Bytes data; ///< none = refused
    } cases[] = {
        {"7", {7, 0, 0, 0}},
        {" 3.0 ", {3, 0, 0, 0}},
        {"1e3", {0xE8, 0x03, 0, 0}},
        {"0xFFFFFFFF", {0xFF, 0xFF, 0xFF, 0xFF}},
        {"-2", {0xFE, 0xFF, 0xFF, 0xFF}},
        {"2.9", {}},
        {"2,9", {}},
        {"MOTOR-A1", {}},
        {"", {}},
        {"nan", {}},
        {"4294967296", {}},
    };
    for (const auto& c : cases) {
        uint8_t data[8] = {};
        uint16_t length = 0;
        const uint16_t number = convert_text_to_wr_dat(manager, parid::motor_type, c.text, data, length);
        EXPECT_EQ(number, c.data.empty() ? error::text_to_data_impossible : 0) << c.text;
        EXPECT_EQ(Bytes(data, data + c.data.size()), c.data) << c.text;
    }
}

TEST_F(ParameterTypes, DataBecomesText)
{
    struct Case
    {
        uint16_t par_id;
        Bytes data;
        const char* text;
    };
    const Case cases[] = {
        {parid::controller_command, {0xFF, 0xFF}, "65535"},
        {parid::homing_offset, {0xFB, 0xFF, 0xFF, 0xFF}, "-5"},
        {parid::position_gain, {0x00, 0x00, 0xC0, 0x3F}, "1.5"},
        {parid::start_absolute_move, {0xE8, 0x03, 0x00, 0x00, 0x02}, "1000 2"},
        {parid::drive_error_record, {0x0A, 0x00, 0x07, 0x00, 0x00, 0x00}, "10 7"},
    };
    for (const Case& c : cases) {
        Bytes data = c.data;
        data.resize(8);
        char text[parameter_text_size];
        uint16_t length = 0;
        EXPECT_EQ(convert_rd_dat_to_text(manager, c.par_id, data.data(), text, length, real_text::exact), 0)
            << c.text;
        EXPECT_STREQ(text, c.text);
        EXPECT_EQ(length, c.data.size());
    }
}

TEST_F(ParameterTypes, ARealIsReadBackAsItWasAndHasNineDigitsOnlyThen)
{
    const struct
    {
        float number;
        const char* exact;
        const char* short_text;
    } cases[] = {{0.1F, "0.1", "0.1"},
                 {-1006189.75F, "-1006189.75", "-1006189.8"},
                 {16777216.0F, "16777216", "16777216"},
                 {std::numeric_limits<float>::infinity(), "inf", "inf"}};
    for (const auto& c : cases) {
        char text[parameter_text_size];
        uint16_t length = 0;
        convert_rd_dat_to_text(manager, parid::position_gain, &c.number, text, length, real_text::exact);
        EXPECT_STREQ(text, c.exact);
        convert_rd_dat_to_text(manager, parid::position_gain, &c.number, text, length,
                               real_text::eight_digits);
        EXPECT_STREQ(text, c.short_text);
    }
}

TEST_F(ParameterTypes, DatesCannotBeWrittenAsText)
{
    // 5 March 2019, 13:07:42 and 5 hundredths
    const uint8_t packed[] = {0x26, 0x65, 0x68, 0xF5, 0x05};
    const calendar_date date = unpack_date_time_t5(packed);
    EXPECT_EQ(date.year, 2019);
    EXPECT_EQ(date.month, 3);
    EXPECT_EQ(date.day, 5);
    EXPECT_EQ(date.hour, 13);
    EXPECT_EQ(date.minute, 7);
    EXPECT_EQ(date.second, 42);
    EXPECT_EQ(date.hundredths, 5);

    constexpr uint16_t date_of_module = 1011;
    char text[parameter_text_size];
    uint16_t length = 0;
    ASSERT_EQ(convert_rd_dat_to_text(manager, date_of_module, packed, text, length, real_text::exact), 0);
    EXPECT_STREQ(text, "2019/03/05,13:07:42.05");
    uint8_t data[8];
    EXPECT_EQ(convert_text_to_wr_dat(manager, date_of_module, text, data, length),
              error::text_to_data_impossible);
}

TEST_F(ParameterTypes, BlocksOfTheLibraryShareTheDescriptorsOfTheUsers)
{
    ASSERT_NE(ptr_par_desc(manager, 0x8403), nullptr);
    EXPECT_EQ(ptr_par_desc(manager, 0x8403), ptr_par_desc(manager, 0x0C00));
    EXPECT_EQ(ptr_par_desc(manager, 0x0C07), ptr_par_desc(manager, 0x0C00));
}

TEST_F(ParameterTypes, UnknownParametersHaveNoLength)
{
    constexpr uint16_t missing = 3071;
    ASSERT_EQ(ptr_par_desc(manager, missing), nullptr);
    uint16_t type_and_length[2] = {};
    info_par_dat(manager, missing, type_and_length);
    EXPECT_EQ(type_and_length[0], 0xFFFF);
    EXPECT_EQ(type_and_length[1], 0xFFFF);
    uint8_t data[8];
    uint16_t length = 0;
    EXPECT_EQ(convert_text_to_wr_dat(manager, missing, "1", data, length), error::parameter_id_invalid);
    EXPECT_NE(ptr_par_desc(manager, 1), nullptr);     // the first
    EXPECT_NE(ptr_par_desc(manager, 65535), nullptr); // the last, also the key of the padding
}

} // namespace
} // namespace nc_manager
