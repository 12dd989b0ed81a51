// CURVE: maps its input through a cam of the axis, stretched by two factors. While it is off it answers what a
// compensation gear can do within given limits.

#include <cfloat>

#include "cam/cam_data_store.h"
#include "cam/compensation_curve.h"
#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

namespace curve_mode
{
constexpr uint32_t non_periodic = 1; ///< outside its period the cam goes straight on
constexpr uint32_t periodic = 2;
constexpr uint32_t odd = 3;            ///< like non_periodic, mirrored at the origin for inputs below 0
constexpr uint32_t even = 4;           ///< like non_periodic, mirrored at the output axis
constexpr uint32_t periodic_input = 5; ///< the input starts again in each period, the output goes on
} // namespace curve_mode

// The last three search for a distance, while check only tests the written ones. curve_wr_comp_cmd
// tests the range from the first to the last name, so a new command belongs between them.
enum class compensation_command : uint32_t
{
    check = 1,
    shortest_master_distance,
    longest_slave_distance,
    longest_slave_distance_backwards,
};

enum class command_status : uint32_t
{
    done,
    running,
    inputs_invalid,
    not_computable,
};

/// The work of a command is spread over cycles.
enum class command_step : uint32_t
{
    begin,
    compute,
    prove, ///< the curve is planned with the distance that was found
};

/// The factors that are in force, and the cam's periods stretched by them.
struct curve_scale
{
    double input_factor;
    double output_factor;
    int32_t input_interval;
    double output_interval;
};

// The fields up to added_to_output follow the order of curve_parinfo. The seven read-only entries
// after the cam index cover absolute, relative and output_offset.
struct curve_block
{
    uint32_t mode;
    uint32_t input_par_id;
    uint32_t cam_index;
    block_result absolute;
    block_result relative;
    int32_t output_offset; ///< where the present output interval begins
    int32_t input_factor;
    int32_t output_factor;
    compensation_command command;
    int32_t master_distance;
    int32_t slave_distance;
    float entrance_gradient;
    float exit_gradient;
    float master_speed;
    float max_speed;
    float min_speed;
    float acceleration1;
    float acceleration2;
    command_status status;
    float command_result;
    int32_t added_to_input;
    int32_t added_to_output;

    position_source input;
    const CamProfileData* cam;
    // May differ from input_factor and output_factor: in periodic mode written factors wait there
    // until take_factors copies them at the end of an interval.
    curve_scale scale;
    axis_position last_input; ///< without what is added
    int32_t input_offset;     ///< where the present input interval begins
    command_step step;
};
BLOCK_PARAMETER_AT(curve_block, added_to_output, curve::additive_output_value);
using curve_write = block_write<curve_block>;

void curve_init_fct(curve_block& block)
{
    block.input = no_position;
    // A cam is always in place, since the checks of the input factor divide by its master period
    // before one has been chosen.
    block.cam = &dummy_mod;
    block.input_factor = block.output_factor = block.master_distance = 1;
    block.entrance_gradient = block.exit_gradient = 1;
    block.master_speed = block.max_speed = block.min_speed = block.acceleration1 = block.acceleration2 = 1;
}

void release_cam(pxc_axis& axis, curve_block& block)
{
    release_curve_fb_data(axis, block.cam_index, block.cam);
}

// --- The cam as a function ---

void take_factors(curve_block& block)
{
    // The output interval is computed in double, but the input interval in 32 bits. That product
    // fits because check_input_interval has limited the factor before a mapping starts and while a
    // periodic one runs.
    const auto slave_period = static_cast<double>(block.cam->slave_period);
    block.scale = {static_cast<double>(block.input_factor), static_cast<double>(block.output_factor),
                   block.input_factor * static_cast<int32_t>(block.cam->master_period),
                   block.output_factor * slave_period};
}

/// Reads the input and returns its distance from the start of the input interval.
double read_input(curve_block& block)
{
    block.last_input = sound_position(block.input, block.last_input);
    // Taking the additive value from the start has the same effect as adding it to the input:
    // input 1050, additive 20 and offset 1000 give 70. last_input itself stays as it was read.
    return way_between({block.input_offset - block.added_to_input, 0}, block.last_input);
}

// The input goes back to the cam's own units before the cam is evaluated: with input factor 10 and
// output factor 3, input 50 reads the cam at 5, and a cam value of 7 becomes 21.
double value_at(const curve_block& block, double input)
{
    return block.scale.output_factor * poly_function(input / block.scale.input_factor, *block.cam);
}

/// The output offset wraps like a position.
void move_output_offset(curve_block& block, int32_t intervals)
{
    // Counts with the factor in force, not the written one, so the order of this call and
    // take_factors decides which interval length is used.
    block.output_offset +=
        intervals * static_cast<int32_t>(block.scale.output_factor) * block.cam->slave_period;
}

// Only the absolute result contains the offset, the additive value and the part beyond the cam:
// relative 30, beyond 5, offset 200 and additive 10 show 30 and 245.
void show(curve_block& block, double relative, double beyond = 0)
{
    block.relative.show(split_position(relative));
    block.absolute.show(shifted({block.output_offset + block.added_to_output, 0}, relative + beyond));
}

/// A plain gear needs no rule of its own: its straight continuations are the gear.
void curve_noncyclic_fct(curve_block& block)
{
    const curve_scale& scale = block.scale;
    const double input = read_input(block);
    // The mirrored modes evaluate the cam at the distance from 0, so only non_periodic can have an
    // x below 0. For odd the sign is put back on the result.
    const double x =
        block.mode == curve_mode::odd || block.mode == curve_mode::even ? std::fabs(input) : input;
    const double sign = block.mode == curve_mode::odd && input < 0 ? -1 : 1;
    const double start_value = scale.output_factor * polynomials_of(*block.cam)[0].a[0];
    const auto straight_on = [&](double way, double from) {
        // The cam's slope is in its own units and needs both factors: slope 2 with output factor 3
        // and input factor 6 gives 1, so a way of 10 beyond the end adds 10.
        const double slope = diff_poly_modp(from, *block.cam).slope;
        return sign * way * slope * scale.output_factor / scale.input_factor;
    };
    // An x exactly at the end already belongs to the straight part, which begins with a way of 0.
    // The relative result stays at the end value from there on, while the absolute one moves
    // further.
    if (x >= scale.input_interval)
        show(block, sign * (start_value + scale.output_interval),
             straight_on(x - scale.input_interval, block.cam->master_period));
    else if (x < 0)
        show(block, start_value, straight_on(x, 0));
    else
        show(block, sign * value_at(block, x));
}

/// New factors take effect where an interval ends.
void curve_cyclic_fct(curve_block& block)
{
    // Moves by at most one interval in a cycle. With an interval of 100 and x at 250, this cycle
    // shows the value at the end of the next interval, and the following cycle takes the second
    // step and arrives at 50.
    double x = read_input(block);
    if (x >= block.scale.input_interval) {
        x -= block.scale.input_interval;
        block.input_offset += block.scale.input_interval;
        // The interval that was left had the old factors, so both offsets move before the new ones
        // are taken.
        move_output_offset(block, 1);
        take_factors(block);
    } else if (x < 0) {
        // Backwards the new factors come first, because the interval being entered already has
        // their length. If it grows from 100 to 200 with offset 500 and x at -10, x becomes 190
        // and the offset 300.
        take_factors(block);
        x += block.scale.input_interval;
        block.input_offset -= block.scale.input_interval;
        move_output_offset(block, -1);
    }
    show(block, value_at(block, std::clamp<double>(x, 0, block.scale.input_interval)));
}

void curve_periodic_in_fct(curve_block& block)
{
    // Must be taken before read_input, which replaces last_input. Both values count from 0 here,
    // since start_mapping has cleared the input offset and check_periodic_input has made sure that
    // nothing is added.
    const double previous = as_double(block.last_input);
    const double x = read_input(block);
    // A jump of more than half an interval is taken as a new start of the input. With an interval
    // of 360, going from 350 to 10 moves the output one interval on, and going from 10 to 350
    // moves it one back. Real motion must therefore stay within half an interval per cycle.
    if (std::fabs(x - previous) > block.scale.input_interval / 2.0)
        move_output_offset(block, x < previous ? 1 : -1);
    show(block, value_at(block, x));
}

// --- Commands for compensation gears ---

compensation_block compensation_of(const curve_block& block)
{
    // The gradients are relative to the master and become slave speeds here: 0.5 at master speed
    // 200 gives 100.
    const double master_speed = block.master_speed;
    return {static_cast<double>(block.master_distance),
            static_cast<double>(block.slave_distance),
            block.entrance_gradient * master_speed,
            block.exit_gradient * master_speed,
            master_speed,
            {block.max_speed, block.min_speed, block.acceleration1, block.acceleration2}};
}

// The planned curve is thrown away; only whether it keeps the limits matters.
bool is_possible(const compensation_block& compensation)
{
    cubic_curve curve;
    return init_compgear(compensation, curve) == compensation_result::within_limits;
}

// A distance that was found leaves the status at running, so that prove gets its turn in the next
// cycle. The result is narrowed to single precision here, which is why it has to be tested again.
command_status find_distance(curve_block& block, compensation_bound (*find)(const compensation_block&))
{
    const compensation_bound bound = find(compensation_of(block));
    block.command_result = static_cast<float>(bound.distance);
    return bound.refused ? command_status::inputs_invalid : command_status::running;
}

command_status compute(curve_block& block)
{
    // The searches need another cycle for prove, but check is decided at once, and its final
    // status ends the command.
    switch (block.command) {
    case compensation_command::shortest_master_distance: return find_distance(block, sx_min_compgear);
    case compensation_command::longest_slave_distance: return find_distance(block, sy_pos_max_compgear);
    case compensation_command::longest_slave_distance_backwards:
        return find_distance(block, sy_neg_max_compgear);
    default:
        return is_possible(compensation_of(block)) ? command_status::done : command_status::inputs_invalid;
    }
}

bool is_possible_with(const curve_block& block, float found_distance)
{
    constexpr double rounded_up = 1.1;
    // Plans with whole distances on a copy, so the written parameters stay untouched. A master
    // distance of 100.3 becomes 101.4 and is cut to 101, on the longer and easier side; a slave
    // distance of 57.8 is cut to 57.
    compensation_block compensation = compensation_of(block);
    if (block.command == compensation_command::shortest_master_distance)
        compensation.master_distance = truncate(found_distance + rounded_up);
    else
        compensation.slave_distance = truncate(found_distance);
    return is_possible(compensation);
}

/// Single precision may have rounded a long distance beyond its bound; then the next value within it is the result.
command_status prove(curve_block& block)
{
    // The neighbouring value lies towards a longer master distance, or towards 0 for a slave
    // distance, which makes a positive and a negative one shorter alike.
    const float easier = block.command == compensation_command::shortest_master_distance ? FLT_MAX : 0;
    for (const float distance : {block.command_result, std::nextafter(block.command_result, easier)}) {
        if (is_possible_with(block, distance)) {
            block.command_result = distance;
            return command_status::done;
        }
    }
    return command_status::not_computable;
}

// Does one step per call: the first only moves on from begin, the second computes, the third
// proves. So check ends in the second call and a search in the third, unless it is refused
// earlier. The gradients are tested before both later steps, since they can be written while the
// command runs.
void run_command(curve_block& block)
{
    if (block.step == command_step::begin) {
        block.step = command_step::compute;
    } else if (!std::isfinite(block.entrance_gradient) || !std::isfinite(block.exit_gradient)) {
        block.status = command_status::inputs_invalid;
    } else if (block.step == command_step::compute) {
        block.status = compute(block);
        block.step = command_step::prove;
    } else {
        block.status = prove(block);
    }
}

void curve_cycl_fct(curve_block& block)
{
    switch (block.mode) {
    case curve_mode::non_periodic:
    case curve_mode::odd:
    case curve_mode::even: curve_noncyclic_fct(block); break;
    case curve_mode::periodic: curve_cyclic_fct(block); break;
    case curve_mode::periodic_input: curve_periodic_in_fct(block); break;
    default:
        // Commands advance only while no mapping runs; curve_wr_mode in turn refuses a new mode
        // until the command has ended.
        if (block.status == command_status::running)
            run_command(block);
    }
}

// --- Parameters; the checks return true when they refuse ---

constexpr uint16_t par_id_of(uint8_t index) { return block_parameter(drive_block::Type::curve, index, 0); }

// The error is raised only when a command is running, because && skips refuse otherwise.
bool check_no_command(const curve_block& block)
{
    return block.status == command_status::running && refuse(error::function_block_is_active);
}

/// The input interval must be a distance that positions can tell.
Failed check_input_interval(const curve_block& block, int32_t input_factor)
{
    // Keeps factor times master period within 32 bits: a master period of 1000 allows factors up
    // to 2147483.
    return check_range_ui4_par(par_id_of(drive_block::curve::factor_input_interval),
                               static_cast<uint32_t>(input_factor), 1,
                               INT32_MAX / static_cast<uint32_t>(block.cam->master_period));
}

Failed check_periodic_input(const curve_block& block)
{
    namespace place = drive_block::curve;
    if (block.added_to_input != 0)
        return refuse(error::needed_parameter_invalid, par_id_of(place::additive_input_value));
    if (block.added_to_output != 0)
        return refuse(error::needed_parameter_invalid, par_id_of(place::additive_output_value));
    // The input has to lie below the end of the interval at the start, as curve_periodic_in_fct
    // evaluates the cam at the input without bringing it into range.
    const double interval = static_cast<double>(block.input_factor) * block.cam->master_period;
    return as_double(sound_position(block.input, {})) >= interval &&
           refuse(error::limiting_parameter_undercut, par_id_of(place::factor_input_interval));
}

// The factors come first because the interval lengths depend on them, and the offsets are cleared
// before read_input measures from them.
void start_mapping(curve_block& block)
{
    take_factors(block);
    block.input_offset = block.output_offset = 0;
    const double input = read_input(block);
    if (block.mode == curve_mode::periodic) {
        // Rounds down, not towards 0: input -30 with an interval of 100 gives -1, so the interval
        // starts at -100 and the input lies 70 into it. The output moves by the same number of
        // intervals.
        const int32_t intervals = truncate(std::floor(input / block.scale.input_interval));
        block.input_offset = intervals * block.scale.input_interval;
        move_output_offset(block, intervals);
    }
}

void curve_wr_mode(curve_write write)
{
    curve_block& block = write.block;
    const uint32_t mode = write.u4();
    if (check_no_command(block))
        return;
    if (mode == block_off || mode > curve_mode::periodic_input) {
        write.accept_if(mode == block_off);
        return;
    }
    // The factor is tested again here, since the cam may have been changed after the factor was
    // written.
    if (check_input_interval(block, block.input_factor) ||
        (mode == curve_mode::periodic_input && check_periodic_input(block)))
        return;
    // Stored only after the checks have passed, and before start_mapping, which looks at the mode.
    // The block need not be off: writing a mode to a running block begins the mapping anew.
    block.mode = mode;
    start_mapping(block);
}

void curve_wr_in_parid(curve_write write)
{
    if (write.block_is_off())
        write.accept_pair_source(write.block.input);
}

void curve_wr_aut_data_index(curve_write write)
{
    curve_block& block = write.block;
    if (!write.block_is_off())
        return;
    // The call gets the index and cam held so far, so the new ones are stored after it. On null
    // both stay as they are.
    if (const CamProfileData* cam =
            get_curve_fb_data_ptr(write.axis, block.cam_index, block.cam, write.u4())) {
        block.cam = cam;
        write.store();
    }
}

void curve_wr_x_factor(curve_write write)
{
    // In the other running modes nothing would take over a new factor, since only curve_cyclic_fct
    // calls take_factors again.
    const bool runs_periodic = write.block.mode == curve_mode::periodic;
    if ((!runs_periodic && !write.block_is_off()) || check_range_i4(write.i4(), 1, INT32_MAX))
        return;
    // While the block is off the upper limit is left to curve_wr_mode, because the cam may still
    // change. In periodic mode the factor is used without another check, so it is tested now.
    if (!runs_periodic || !check_input_interval(write.block, write.i4()))
        write.store();
}

/// A cam that does not begin at 0 would jump with a new factor.
void curve_wr_y_factor(curve_write write)
{
    // With a cam that begins at 5, going from factor 2 to 3 would move the start of the interval
    // from 10 to 15.
    const bool may_change =
        write.block.mode == curve_mode::periodic && polynomials_of(*write.block.cam)[0].a[0] == 0;
    if (may_change || write.block_is_off())
        write.store();
}

void curve_wr_comp_cmd(curve_write write)
{
    using enum compensation_command;
    // Any number can be held by this enum because its underlying type is fixed, so the range is
    // tested afterwards.
    const compensation_command command{write.u4()};
    if (!write.block_is_off() || check_no_command(write.block) ||
        !write.accept_if(command >= check && command <= longest_slave_distance_backwards))
        return;
    // From here on further commands and mode changes are refused until run_command sets a final
    // status.
    write.block.status = command_status::running;
    write.block.step = command_step::begin;
}

void curve_wr_comp_ma_s(curve_write write) { write.accept_i4(1, INT32_MAX); }
void curve_wr_comp_sl_v_max(curve_write write) { write.accept_r4(0, highest_speed()); }
void curve_wr_comp_sl_v_min(curve_write write) { write.accept_r4(-highest_speed(), highest_speed()); }
// A NaN fails both comparisons and infinity the second, so neither is stored.
void write_positive(curve_write write) { write.accept_if(write.r4() >= epsilon && write.r4() <= FLT_MAX); }

// For the additive values this also keeps a condition of periodic_input: they are tested for 0
// only when that mode starts.
void write_while_off(curve_write write)
{
    if (write.block_is_off())
        write.store();
}

// The gradients take any bits: the motion library sends whole numbers there, which read as denormal values.
constexpr write_function curve_wr_comp_sl_s = stored, curve_wr_comp_k1 = stored, curve_wr_comp_k2 = stored;
constexpr write_function curve_wr_comp_ma_v_max = writer<write_positive>,
                         curve_wr_comp_sl_a1_max = writer<write_positive>,
                         curve_wr_comp_sl_a2_max = writer<write_positive>;
constexpr write_function curve_wr_x_add = writer<write_while_off>, curve_wr_y_add = writer<write_while_off>;

// The place of an entry decides which field of curve_block it writes. The two read-only entries
// near the end are the status and the result of a command.
constexpr auto curve_parinfo = parinfo(drive_block::Type::curve, {writer<curve_wr_mode>,
                                                                  writer<curve_wr_in_parid>,
                                                                  writer<curve_wr_aut_data_index>,
                                                                  read_only,
                                                                  read_only,
                                                                  read_only,
                                                                  read_only,
                                                                  read_only,
                                                                  read_only,
                                                                  read_only,
                                                                  writer<curve_wr_x_factor>,
                                                                  writer<curve_wr_y_factor>,
                                                                  writer<curve_wr_comp_cmd>,
                                                                  writer<curve_wr_comp_ma_s>,
                                                                  curve_wr_comp_sl_s,
                                                                  curve_wr_comp_k1,
                                                                  curve_wr_comp_k2,
                                                                  curve_wr_comp_ma_v_max,
                                                                  writer<curve_wr_comp_sl_v_max>,
                                                                  writer<curve_wr_comp_sl_v_min>,
                                                                  curve_wr_comp_sl_a1_max,
                                                                  curve_wr_comp_sl_a2_max,
                                                                  read_only,
                                                                  read_only,
                                                                  curve_wr_x_add,
                                                                  curve_wr_y_add});

} // namespace

constinit const fctblk_info curve_type =
    block_type<curve_block, curve_init_fct, curve_cycl_fct, release_cam>(curve_parinfo);

} // namespace drive_emulation
