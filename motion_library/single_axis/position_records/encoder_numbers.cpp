/*
 * Looks up an encoder's place in a constant table, by drive type, encoder number and use. A result
 * is either a valid place or nothing, so callers have to check it before they index with it.
 */
#include "single_axis/position_records/encoder_numbers.h"

#include "user_structure.h"

#include <algorithm>
#include <iterator>

namespace motion_library
{

namespace
{

constexpr int8_t no = -1;
constexpr int numbers = 5;

struct DriveEncoders
{
    uint8_t first_type, last_type;
    int8_t homing[numbers]; ///< index of encoder 0, 1, 2, 3, 4
    int8_t record[numbers];
};

// The first row that fits wins, so the row for all others has to stay last. It covers every
// `uint8_t`, which is why the search result can be dereferenced unchecked.
constexpr DriveEncoders drives[] = {
    {0, 1, {0, no, 1, 2, 3}, {no, no, 1, 2, 3}},
    {4, 4, {0, 1, no, no, no}, {no, no, no, no, no}},
    {5, 7, {0, 1, no, no, no}, {no, 1, no, no, no}},
    {8, 8, {0, 1, no, no, no}, {0, 1, 2, 3, no}},
    {9, 9, {0, 1, no, no, no}, {no, 1, no, no, no}},
    {12, 12, {no, 2, no, no, no}, {no, 2, no, no, no}},
    {drive_type::emulated, drive_type::emulated, {no, no, 2, no, no}, {no, no, no, no, no}},
    {drive_type::simulated, drive_type::simulated, {no, 1, 1, 2, 3}, {no, 1, 1, 2, 3}},
    {0, 255, {0, 1, 2, 3, no}, {0, 1, 2, 3, no}}, // all others
};

} // namespace

std::optional<uint8_t> encoder_index(uint8_t drive_type, uint8_t number, EncoderUse use)
{
    const DriveEncoders& drive = *std::ranges::find_if(drives, [&](const DriveEncoders& row) {
        return drive_type >= row.first_type && drive_type <= row.last_type;
    });
    const int8_t(&index)[numbers] = use == EncoderUse::homing ? drive.homing : drive.record;
    // The number is compared first, because it indexes the row. Type 0 with encoder 2 gives place
    // 1, with encoder 1 nothing.
    if (number >= numbers || index[number] == no)
        return std::nullopt;
    return static_cast<uint8_t>(index[number]);
}

} // namespace motion_library
