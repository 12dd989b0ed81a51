/*
 * Maps a homing mode number to the mode code and flag byte in an axis's homing record, and sets an
 * object's commanded position from an actual one. The mapping goes through a table, except for the
 * mode that takes its pair from the object's stored defaults.
 */
#include "frame/homing/homing_modes.h"

#include "frame/library_records.h"

#include <algorithm>
#include <iterator>

namespace motion_library
{

namespace
{

// Marks a table column whose current axis value stays as it is.
constexpr uint8_t unchanged = 255;

constexpr struct
{
    uint8_t mode;
    uint8_t code;
    uint8_t flag;
} homing_methods[] = {
    {1, 0, 0},          {2, 2, 0},   {3, 4, 0}, {4, 5, 0},    {5, 0, 1},
    {6, 133, 0},        {8, 1, 0},   {9, 7, 1}, {10, 135, 1}, {12, unchanged, unchanged},
    {13, 9, unchanged}, {14, 10, 1},
};

} // namespace

void set_homing_method(DRX40AXIS_typ& axis, uint8_t code)
{
    axis.homing.mode = code;
    axis.homing.mode_flag[3] = 0;
}

bool write_homing_mode(const McObj& object, DRX40AXIS_typ& axis, uint8_t mode)
{
    uint8_t& code = axis.homing.mode;
    uint8_t& flag = axis.homing.mode_flag[3];
    if (mode == homing_mode::from_axis_structure) {
        code = object.endless.homingModeDefault;
        flag = object.endless.homingFlagDefault;
        return true;
    }
    const auto method = std::ranges::find(homing_methods, mode, [](const auto& row) { return row.mode; });
    if (method == std::end(homing_methods))
        return false;
    if (method->code != unchanged)
        code = method->code;
    if (method->flag != unchanged)
        flag = method->flag;
    return true;
}

void InitCommandedOffsetAndPosition(McObj& object, int32_t actual)
{
    const auto period = static_cast<int32_t>(object.modulo.period);
    // Cuts down to whole periods toward zero: with period 1000, actual 2500 gives 2000 and actual
    // -300 gives 0. A period of 0 must not reach the division.
    object.commandedOffset = period != 0 ? actual / period * period : 0;
    object.commandedPos = actual;
    object.modulo.base = 0;
    object.plcopen.CommandedPosition =
        static_cast<float>(actual - object.commandedOffset) * object.modulo.reciprocal;
}

} // namespace motion_library
