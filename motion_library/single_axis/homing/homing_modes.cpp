/*
 * Translates the homing mode of a block into the drive's method and its reference pulse flag, and
 * writes both into the axis structure. The translation is a table searched by mode, so the order
 * of its rows has no meaning. One special mode bypasses the table and takes the defaults kept in
 * the axis object. Callers that already know the drive's method set it directly, which also clears
 * the flag.
 */
#include "single_axis/homing/homing_modes.h"

#include "state/library_records.h"

#include <algorithm>
#include <iterator>

namespace motion_library
{

namespace
{

// Marks a table entry that leaves the axis structure as it is; it is compared with and not written
// to the drive's fields.
constexpr uint8_t unchanged = 255;
constexpr uint8_t without_pulse = 0;
constexpr uint8_t with_pulse = 1;

// Two modes can share a drive method and differ in the flag: direct and reference_pulse both use
// homing_mode::direct, with flag 0 and 1.
constexpr struct
{
    uint8_t mode; ///< `HomingMode`
    uint8_t drive_mode;
    uint8_t flag; ///< for `reference_pulse_flag`
} homing_methods[] = {
    {home_mode::direct, homing_mode::direct, without_pulse},
    {home_mode::switch_gate, homing_mode::any_edge, without_pulse},
    {home_mode::limit_switch, homing_mode::end_switch, without_pulse},
    {home_mode::absolute_encoder, homing_mode::absolute_encoder, without_pulse},
    {home_mode::reference_pulse, homing_mode::direct, with_pulse},
    {home_mode::absolute_encoder_in_range, homing_mode::absolute_encoder_in_range, without_pulse},
    {home_mode::reference_switch, homing_mode::reference_switch, without_pulse},
    {home_mode::distance_coded, homing_mode::distance_coded, with_pulse},
    {home_mode::distance_coded_in_range, homing_mode::distance_coded_in_range, with_pulse},
    {home_mode::as_it_is, unchanged, unchanged},
    {home_mode::restore_in_drive, homing_mode::restore_position, unchanged},
    {home_mode::block, homing_mode::block, with_pulse},
};

} // namespace

void set_homing_method(DRX40AXIS_typ& axis, uint8_t drive_mode)
{
    axis.homing.mode = drive_mode;
    axis.homing.mode_flag[reference_pulse_flag] = without_pulse;
}

bool write_homing_mode(const McObj& object, DRX40AXIS_typ& axis, uint8_t mode)
{
    uint8_t& drive_mode = axis.homing.mode;
    uint8_t& flag = axis.homing.mode_flag[reference_pulse_flag];
    if (mode == home_mode::from_axis_structure) {
        drive_mode = object.endless.homingModeDefault;
        flag = object.endless.homingFlagDefault;
        return true;
    }
    // An unknown mode returns before anything is written, so method and flag keep their former
    // values.
    const auto method = std::ranges::find(homing_methods, mode, [](const auto& row) { return row.mode; });
    if (method == std::end(homing_methods))
        return false;
    if (method->drive_mode != unchanged)
        drive_mode = method->drive_mode;
    if (method->flag != unchanged)
        flag = method->flag;
    return true;
}

} // namespace motion_library
