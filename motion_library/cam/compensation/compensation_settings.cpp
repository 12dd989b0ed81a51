/*
 * Turns the latched inputs of a position compensation into curve points and into the parameter
 * list that feeds the drive's backlash compensation. calculate_curve works on one table at a time
 * and leaves its points in the block's Masters and Values; the start and the cam index have to
 * stand in Curves before add_switching_on reads them. There two variables feed the drive for a
 * constant backlash, otherwise one or two curve blocks. The list clears the mode first and writes
 * it last, so the sources change while the compensation is off.
 */
#include "cam/compensation/compensation_settings.h"

#include "cam/profiles/interpolation.h"
#include "frame/drive_block_modes.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "function_block_ids.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cmath>

namespace motion_library
{
namespace
{

namespace mode = deviation_mode;

constexpr int most_curves = 2;

constexpr DriveBlockRow backlash_blocks[] = {{DriveBlockKind::var}};
/// Both are booked for one curve too: a booking cannot grow when the axis gets another mode later.
constexpr DriveBlockRow curve_blocks[] = {{DriveBlockKind::curve, most_curves}};

uint16_t plain_mode(const MechPosDevCompPar& settings) { return settings.Mode & ~mode::shifted; }

bool has_one_table(const MechPosDevCompPar& settings)
{
    return plain_mode(settings) == mode::pitch_error || plain_mode(settings) == mode::pitch_error_with_time;
}

// With the encoder position as source the flag does not move the points, although is_shifted still
// reports it.
bool shifts_points(const MechPosDevCompPar& settings)
{
    return is_shifted(settings) && settings.PositionSource != deviation_source::encoder_position;
}

struct DeviationTable
{
    const float* positions;
    const float* deviations;
    uint16_t count;
};

DeviationTable table_of(const MechPosDevCompPar& settings, uint8_t curve)
{
    if (has_one_table(settings))
        return {settings.Positions, settings.Deviations, settings.NumberOfPoints};
    if (curve == positive_curve)
        return {settings.PositivePositions, settings.PositiveDeviations, settings.PositiveNumberOfPoints};
    return {settings.NegativePositions, settings.NegativeDeviations, settings.NegativeNumberOfPoints};
}

uint16_t position_parameter(const Compensation& block)
{
    switch (block.Internal.Parameters.PositionSource) {
    case deviation_source::set_position: return parid::position_controller_set_position;
    case deviation_source::load_position: return parid::backlash_load_position;
    default: return block.Internal.EncoderParID;
    }
}

/// Returns the drive position at which a curve begins.
int32_t origin_of(const Compensation& block, int curve)
{
    // A curve that runs once begins at its own first point. A cyclic one begins at the base of the
    // period, moved by the start only if its points are shifted: with base 1000 and start 250 that
    // gives 1250, else 1000.
    const auto& kept = block.Internal;
    const int32_t start = kept.Curves[curve].start;
    if (!kept.Parameters.Cyclic)
        return start;
    return kept.Period.base + (shifts_points(kept.Parameters) ? start : 0);
}

void add_backlash(ParameterList& list, const DriveBlocks& blocks, const MechPosDevCompPar& settings,
                  float units)
{
    // The arresters differ by the full backlash either way; ModeOffset only picks the side that
    // moves. With Backlash 0.5 and 1000 units, a ModeOffset of 0 gives 0 and 500, another value
    // gives -500 and 0.
    const float backlash = settings.Backlash * units;
    const bool on_positive_flank = settings.ModeOffset != 0;
    blocks.create_all(list);
    blocks.set(list, dfx::var::variable0_r4, on_positive_flank ? -backlash : 0);
    blocks.set(list, dfx::var::variable1_r4, on_positive_flank ? 0 : backlash);
    list.set(parid::backlash_parid_positive_arrester, blocks(dfx::var::variable0_r4));
    list.set(parid::backlash_parid_negative_arrester, blocks(dfx::var::variable1_r4));
}

void add_curves(ParameterList& list, const DriveBlocks& blocks, const Compensation& block)
{
    const MechPosDevCompPar& settings = block.Internal.Parameters;
    const int count = curve_count(settings);
    // A single curve takes the last block instance: count 1 gives first = 1, count 2 gives 0. With
    // one curve, instance 0 is booked but not created.
    const int first = most_curves - count;
    for (int nth = first; nth < most_curves; ++nth)
        blocks.create(list, dfx::curve::mode[nth]);

    constexpr uint16_t arrester[] = {parid::backlash_parid_positive_arrester,
                                     parid::backlash_parid_negative_arrester};
    for (int curve = 0; curve < count; ++curve) {
        const int nth = first + curve;
        // The block stays off until its cam, offset and source are set, so it does not run on a
        // half-filled set.
        blocks.set(list, dfx::curve::mode[nth], curve_mode::off);
        blocks.set(list, dfx::curve::index_cam_data[nth], block.Internal.Curves[curve].camIndex);
        // The points of a curve count from 0, so the origin is subtracted from the position: at
        // position 1300 and origin 1250 the curve is read at 50.
        blocks.set(list, dfx::curve::additive_input_value[nth], -origin_of(block, curve));
        blocks.set(list, dfx::curve::parid_input[nth], position_parameter(block));
        blocks.set(list, dfx::curve::mode[nth], settings.Cyclic ? curve_mode::cyclic : curve_mode::once);
        list.set(arrester[curve], blocks(dfx::curve::result_value_r4_relative_interval[nth]));
    }
    // The one curve feeds only the positive arrester. The source of the negative one is cleared,
    // so none stays from a mode with two curves.
    if (count == 1)
        list.set(arrester[negative_curve], uint16_t{0});
}

void add_mode(ParameterList& list, const MechPosDevCompPar& settings, float units)
{
    const uint16_t plain = plain_mode(settings);
    // Time and CompensationTime end up in the same drive parameter. The modes that send them
    // exclude each other, so a list holds at most one of the two.
    if (plain == mode::pitch_error_with_time)
        list.set(parid::backlash_compensation_time, settings.Time);
    if (plain == mode::backlash_by_speed || plain == mode::backlash_by_speed_and_time)
        list.set(parid::backlash_max_speed_flange_change, settings.MaxFlangeChangeSpeed * units);
    if (plain == mode::backlash_by_inertia || plain == mode::backlash_by_speed_and_time) {
        list.set(parid::backlash_compensation_time, settings.CompensationTime);
        list.set(parid::backlash_noise_limit, settings.NoiseLimit);
    }
    if (plain == mode::backlash_by_inertia)
        list.set(parid::backlash_inertia_backlash, settings.BacklashInertia);
    // Written last, because this value switches the compensation on. One-table modes leave
    // ModeOffset out, even if the input is set.
    list.set(parid::backlash_mode, uint32_t{plain} + (has_one_table(settings) ? 0U : settings.ModeOffset));
}

} // namespace

bool are_valid(const MechPosDevCompPar& settings)
{
    // A NaN for Backlash fails both of its comparisons below; infinity passes them and is caught
    // by the test for finite numbers.
    const float numbers[] = {settings.Time,       settings.MaxFlangeChangeSpeed, settings.CompensationTime,
                             settings.NoiseLimit, settings.BacklashInertia,      settings.Backlash};
    return plain_mode(settings) >= mode::backlash_by_speed &&
           plain_mode(settings) <= mode::backlash_by_speed_and_time &&
           settings.PositionSource <= deviation_source::encoder_position &&
           (settings.Backlash == 0 || (settings.Backlash > 0 && !has_one_table(settings))) &&
           std::ranges::all_of(numbers, [](float number) { return std::isfinite(number); });
}

bool is_shifted(const MechPosDevCompPar& settings) { return (settings.Mode & mode::shifted) != 0; }

int curve_count(const MechPosDevCompPar& settings)
{
    if (settings.Backlash > 0)
        return 0;
    return has_one_table(settings) ? 1 : most_curves;
}

uint16_t calculate_curve(const EquationLock& lock, Compensation& block, float& start)
{
    auto& kept = block.Internal;
    const DeviationTable table = table_of(kept.Parameters, kept.CurveInWork);
    if (table.positions == nullptr || table.deviations == nullptr)
        return error::data_address_invalid;
    // The limit keeps the loop inside Masters and Values. Without the test for 0, the last point
    // would be looked for at index -1.
    if (table.count > most_deviation_points)
        return error::input_parameter_invalid;
    if (table.count == 0)
        return error::too_few_curve_points;

    const auto units = static_cast<float>(object_of(kept.AxisLatch).modulo.units);
    const bool shifts = shifts_points(kept.Parameters);
    const bool negates = !shifts && kept.Parameters.PositionSource != deviation_source::encoder_position;
    const auto shift = [&](int i) { return shifts ? table.deviations[i] * units : 0; };
    for (int i = 0; i < table.count; ++i) {
        kept.Values[i] = table.deviations[i] * (negates ? -units : units);
        // Each master value is the distance from the first point, with the deviations added if
        // points are shifted. With 1000 units, positions 1.0 and 1.5 and deviations 0.01 and 0.03,
        // the second point lands at 30 + 500 - 10 = 520 and start becomes 1010. Without the shift
        // it is 500, and start 1000.
        kept.Masters[i] = shift(i) + (table.positions[i] - table.positions[0]) * units - shift(0);
    }
    kept.Masters[0] = 0;
    // Makes the length of the curve a whole number of drive units: 520.4 becomes 520. A table of
    // one point keeps its 0 here.
    kept.Masters[table.count - 1] = std::round(kept.Masters[table.count - 1]);
    start = table.positions[0] * units + shift(0);
    return CalculateCamFromPoints(lock, kept.Masters, kept.Values, table.count,
                                  {.mode = cam_interpolation::spline, .cyclic = kept.Parameters.Cyclic},
                                  kept.Profile.head);
}

Booking add_switching_on(ParameterList& list, const Compensation& block)
{
    const auto& kept = block.Internal;
    const bool constant = curve_count(kept.Parameters) == 0;
    DriveBlocks blocks(kept.AxisLatch, fb_id::MC_KQ_MechPosDeviationComp,
                       constant ? backlash_blocks : curve_blocks);
    const Booking booking = blocks.book();
    if (!booking)
        return booking;

    const auto units = static_cast<float>(object_of(kept.AxisLatch).modulo.units);
    add_switching_off(list);
    if (constant)
        add_backlash(list, blocks, kept.Parameters, units);
    else
        add_curves(list, blocks, block);
    add_mode(list, kept.Parameters, units);
    return booking;
}

// Only the mode is cleared: the drive blocks and the sources of the arresters stay as they are.
void add_switching_off(ParameterList& list) { list.set(parid::backlash_mode, uint32_t{0}); }

} // namespace motion_library
