// MPGEN: a position that moves to its target in time or with a master, or runs at a speed. Phase and offset shifts
// add it to the master or the slave of a cam automat.

#include <cfloat>

#include "cam/cubic_curve.h"
#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

enum class mpgen_mode : uint32_t
{
    off,
    in_time,
    with_master,          ///< the same profile, whose time is the master's travel at its maximum speed
    over_master_distance, ///< with limited jerk
    speed,
    in_master_zone, ///< like with_master, but only inside a zone of each master interval
};

enum class mpgen_status : uint32_t
{
    off,
    at_rest,
    moving,
    at_speed,
    awaiting_zone,
};

constexpr double microseconds_per_second = 1e6;
constexpr int32_t default_master_interval = 1073741823;
/// The length of a profile is a sum of rounded parts; the move must not take a further cycle for that.
constexpr double nearly_all = 1 - 1e-12;

struct mpgen_block
{
    mpgen_mode mode;
    int32_t target;
    block_result output;
    mpgen_status status;
    uint32_t master_par_id;
    float max_master_speed;
    float max_speed;
    float max_acceleration;
    int32_t master_distance;
    uint32_t target_par_id;
    float target_speed;
    uint32_t target_speed_par_id;
    uint32_t error_counter;
    int32_t master_start;
    int32_t master_interval;
    float zone_start;
    float zone_end;
    float jerk;

    position_source master;
    const int32_t* target_source;
    const float* target_speed_source;
    axis_position master_position; ///< as it was read last

    cubic_curve profile;
    axis_position start; ///< of the move
    axis_position end;
    double progress; ///< argument of the profile: us, or the travel of the master

    double speed;    ///< units per cycle, in the mode `speed`
    int32_t units;   ///< of the output in that mode
    double fraction; ///< of these units; single precision would lose a slow speed

    axis_position interval_start; ///< of the master interval whose zone has begun last
    double zone_direction;        ///< 1 or -1, of the master when the move began
    bool move_is_partial;         ///< the zone is too short for all of the way
    bool rest_pending;            ///< the output stands where such a move has left it
};
BLOCK_PARAMETER_AT(mpgen_block, jerk, mpgen::jerk);
using mpgen_write = block_write<mpgen_block>;

void mpgen_init_fct(mpgen_block& block)
{
    block.master = no_position;
    block.max_master_speed = block.max_speed = block.max_acceleration = 1;
    block.master_distance = 1;
    block.master_interval = default_master_interval;
}

/// Reads the master and returns its travel since the last reading.
double follow_master(mpgen_block& block)
{
    const axis_position last = block.master_position;
    block.master_position = sound_position(block.master, last);
    return way_between(last, block.master_position);
}

void read_target(mpgen_block& block)
{
    if (block.target_par_id != 0)
        block.target = *block.target_source;
}

double way_to_target(const mpgen_block& block) { return way_between(block.output.pair, {block.target, 0}); }

// --- Profiles from rest to rest ---

void plan(mpgen_block& block, const acceleration_phase& phase, double constant_time, double master_speed)
{
    start_curve(block.profile, 0, master_speed);
    add_phase(block.profile, phase);
    add_constant_speed(block.profile, constant_time);
    add_phase(block.profile, {phase.duration, phase.jerk_time, -phase.peak});
}

/// Plans the fastest move over a way that is not 0.
void calc_yt_poly3(mpgen_block& block, double way, double master_speed)
{
    const double acceleration = block.max_acceleration;
    const double peak = std::min<double>(std::sqrt(acceleration * std::fabs(way)), block.max_speed);
    const double ramp_time = peak / acceleration;
    plan(block, {ramp_time, 0, std::copysign(acceleration, way)}, std::fabs(way) / peak - ramp_time,
         master_speed);
}

/// Plans the move that takes the master distance, also when that breaks a limit.
void plan_over_master_distance(mpgen_block& block, double way)
{
    const double time = block.master_distance / static_cast<double>(block.max_master_speed);
    const double time_at_max_speed = std::fabs(way) / block.max_speed;
    const bool too_far = time_at_max_speed >= time;
    const double ramp_time = too_far ? time / 3 : std::min(time / 2, time - time_at_max_speed);
    const double acceleration = way / (time - ramp_time) / ramp_time;
    if (too_far || std::fabs(acceleration) > block.max_acceleration)
        count_up(block.error_counter);
    const acceleration_phase phase = shape_phase(ramp_time, acceleration, block.max_acceleration);
    block.jerk = static_cast<float>(phase.jerk());
    plan(block, phase, time - 2 * ramp_time, block.max_master_speed);
}

void begin_move(mpgen_block& block, const axis_position& end)
{
    block.start = block.output.pair;
    block.end = end;
    block.progress = 0;
    block.status = mpgen_status::moving;
}

/// Shows the move at a point of its profile and returns true when that is its end.
bool yt_poly3(mpgen_block& block, double point)
{
    const bool ended = point >= block.profile.length * nearly_all;
    block.output.show(ended ? block.end : shifted(block.start, diff_poly_func(block.profile, point).y));
    return ended;
}

// --- Moves in time and with the master ---

void start_poly_comp(mpgen_block& block)
{
    const double way = way_to_target(block);
    if (way == 0) {
        block.output.show({block.target, 0});
        return;
    }
    if (block.mode == mpgen_mode::over_master_distance)
        plan_over_master_distance(block, way);
    else
        calc_yt_poly3(block, way,
                      block.mode == mpgen_mode::in_time ? microseconds_per_second : block.max_master_speed);
    begin_move(block, {block.target, 0});
    follow_master(block);
}

/// A target that has changed during a move is taken at its end, so the status does not show a rest between them.
void run_move(mpgen_block& block, double step)
{
    if (block.status == mpgen_status::moving) {
        block.progress += step;
        if (!yt_poly3(block, std::fabs(block.progress)))
            return;
        block.status = mpgen_status::at_rest;
    } else if (block.target_par_id == 0) {
        return;
    }
    read_target(block);
    if (block.target != block.output.pair.units)
        start_poly_comp(block);
}

void mpgen_cycl_fct_time(mpgen_block& block) { run_move(block, pxc.tc_cycle_time_us); }
void mpgen_cycl_fct_gear_tmin(mpgen_block& block) { run_move(block, follow_master(block)); }
/// The two modes differ only in how a move is planned.
constexpr auto mpgen_cycl_fct_gear_jolt = mpgen_cycl_fct_gear_tmin;

// --- Speed ---

void mpgen_cycl_fct_v(mpgen_block& block)
{
    if (block.target_speed_par_id != 0)
        block.target_speed = static_cast<float>(finite_or_zero(*block.target_speed_source));
    const double cycle = exact_cycle_time();
    const double target = std::clamp(block.target_speed, -block.max_speed, block.max_speed) * cycle;
    const double step = block.max_acceleration * cycle * cycle;
    block.speed = std::clamp(target, block.speed - step, block.speed + step);
    if (block.speed != target)
        block.status = mpgen_status::moving;
    else
        block.status = target != 0 ? mpgen_status::at_speed : mpgen_status::at_rest;

    double whole;
    block.fraction = std::modf(block.fraction + block.speed, &whole);
    block.units += split_position(whole).units;
    block.output.show(shifted({block.units, 0}, block.fraction));
}

// --- Moves inside a zone of the master interval ---

/// Returns how far the master is behind the start of the zone, from 0 up to one interval.
double find_zone(mpgen_block& block)
{
    const double position = way_between(block.interval_start, block.master_position) - block.zone_start;
    const double passed = std::floor(position / block.master_interval) * block.master_interval;
    block.interval_start = shifted(block.interval_start, passed);
    return position - passed;
}

void restart_intervals(mpgen_block& block)
{
    follow_master(block);
    block.interval_start = {block.master_start, 0};
}

/// Returns the longest way from rest to rest in that time.
double longest_way(const mpgen_block& block, double time)
{
    const double speed = block.max_speed;
    const double acceleration = block.max_acceleration;
    return acceleration * time / 2 > speed ? speed * (time - speed / acceleration)
                                           : acceleration * time * time / 4;
}

/// Starts as much of the pending move as fits into the rest of the zone. A move that has been waiting for the
/// zone begins at its border, which the master has passed with its last step.
void check_calc_poly_zone(mpgen_block& block, double in_zone, double travel, bool has_waited)
{
    const double length = static_cast<double>(block.zone_end) - block.zone_start;
    if (travel == 0 || in_zone >= length)
        return;
    const double behind_border = travel > 0 ? in_zone : length - in_zone;
    const bool at_border = has_waited && behind_border <= std::fabs(travel);
    const double rest = at_border ? length : length - behind_border;
    const double reach = longest_way(block, rest / block.max_master_speed);
    if (reach <= 0)
        return;
    const double whole_way = way_to_target(block);
    const double way = std::clamp(whole_way, -reach, reach);
    calc_yt_poly3(block, way, block.max_master_speed);
    block.move_is_partial = way != whole_way;
    begin_move(block,
               block.move_is_partial ? shifted(block.output.pair, way) : axis_position{block.target, 0});
    block.zone_direction = travel > 0 ? 1 : -1;
    block.progress = at_border ? behind_border : 0;
}

void await_zone_or_rest(mpgen_block& block)
{
    const bool pending =
        (block.rest_pending || block.target != block.output.pair.units) && way_to_target(block) != 0;
    block.status = pending ? mpgen_status::awaiting_zone : mpgen_status::at_rest;
}

void yx_poly_zone(mpgen_block& block)
{
    if (block.progress < 0) // the master has gone back behind the point where the move began
        block.output.show(block.start);
    else if (yt_poly3(block, block.progress))
        block.rest_pending = block.move_is_partial;
    else
        return;
    read_target(block);
    await_zone_or_rest(block);
}

void mpgen_cycl_fct_gear_zone(mpgen_block& block)
{
    const double travel = follow_master(block);
    const double in_zone = find_zone(block);
    if (block.status == mpgen_status::moving) {
        block.progress += block.zone_direction * travel;
    } else {
        const bool has_waited = block.status == mpgen_status::awaiting_zone;
        read_target(block);
        await_zone_or_rest(block);
        if (block.status == mpgen_status::awaiting_zone)
            check_calc_poly_zone(block, in_zone, travel, has_waited);
    }
    if (block.status == mpgen_status::moving)
        yx_poly_zone(block);
}

void mpgen_cycl_fct(mpgen_block& block)
{
    switch (block.mode) {
    case mpgen_mode::off: break;
    case mpgen_mode::in_time: mpgen_cycl_fct_time(block); break;
    case mpgen_mode::with_master: mpgen_cycl_fct_gear_tmin(block); break;
    case mpgen_mode::over_master_distance: mpgen_cycl_fct_gear_jolt(block); break;
    case mpgen_mode::speed: mpgen_cycl_fct_v(block); break;
    case mpgen_mode::in_master_zone: mpgen_cycl_fct_gear_zone(block); break;
    }
}

// --- Parameters ---

/// Returns true when the write must be refused because the block is `active`.
bool check_active(bool active) { return active && refuse(error::function_block_is_active); }
bool check_moving(const mpgen_block& block) { return check_active(block.status == mpgen_status::moving); }

void mpgen_wr_mode(mpgen_write write)
{
    mpgen_block& block = write.block;
    const mpgen_mode mode{write.u4()};
    if (mode != mpgen_mode::off && (check_moving(block) || check_active(block.mode == mpgen_mode::speed)))
        return;
    if (!write.accept_if(mode <= mpgen_mode::in_master_zone))
        return;
    block.status = mode == mpgen_mode::off ? mpgen_status::off : mpgen_status::at_rest;
    if (mode == mpgen_mode::speed) {
        block.speed = 0;
        block.units = block.output.pair.units;
        block.fraction = block.output.pair.fraction;
    } else if (mode == mpgen_mode::in_master_zone) {
        block.target = block.output.pair.units;
        block.rest_pending = false;
        restart_intervals(block);
    }
}

void mpgen_wr_set_value(mpgen_write write)
{
    mpgen_block& block = write.block;
    if (!write.accept_if(block.mode != mpgen_mode::speed) || block.status == mpgen_status::moving)
        return;
    if (block.mode == mpgen_mode::off)
        block.output.show({block.target, 0});
    else if (block.mode != mpgen_mode::in_master_zone)
        start_poly_comp(block);
}

void mpgen_wr_ma_parid(mpgen_write write)
{
    if (!check_moving(write.block) && write.accept_pair_source(write.block.master))
        restart_intervals(write.block);
}

void mpgen_wr_ma_v_max(mpgen_write write)
{
    if (write.accept_r4(epsilon, FLT_MAX))
        write.block.max_master_speed = std::min(write.r4(), highest_speed());
}

void mpgen_wr_v_max(mpgen_write write) { write.accept_r4(epsilon, highest_speed()); }
void mpgen_wr_a_max(mpgen_write write) { write.accept_r4(epsilon, FLT_MAX); }
void mpgen_wr_ma_s_comp(mpgen_write write) { write.accept_i4(1, INT32_MAX - 1); }

void mpgen_wr_set_value_parid(mpgen_write write)
{
    if (!check_moving(write.block))
        write.accept_integer_source(write.block.target_source);
}

void mpgen_wr_v_set_value(mpgen_write write)
{
    if (!check_finite(write.r4()))
        write.accept_if(write.block.mode == mpgen_mode::off || write.block.mode == mpgen_mode::speed);
}

void mpgen_wr_v_set_value_parid(mpgen_write write)
{
    write.accept_r4_source(write.block.target_speed_source);
}

void mpgen_wr_ma_s_start(mpgen_write write)
{
    if (!check_active(write.block.mode != mpgen_mode::off))
        write.store();
}

void mpgen_wr_ma_s1(mpgen_write write)
{
    if (write.accept_r4(0, farthest_position))
        write.block.zone_end = std::max(write.block.zone_end, write.r4());
}

void mpgen_wr_ma_s2(mpgen_write write)
{
    if (write.accept_r4(0, farthest_position))
        write.block.zone_start = std::min(write.block.zone_start, write.r4());
}

constexpr write_function mpgen_wr_error_count = stored, mpgen_wr_ma_s_iv = writer<mpgen_wr_ma_s_comp>;

constexpr auto mpgen_parinfo = parinfo(drive_block::Type::mpgen, {writer<mpgen_wr_mode>,
                                                                  writer<mpgen_wr_set_value>,
                                                                  read_only,
                                                                  read_only,
                                                                  read_only,
                                                                  read_only,
                                                                  writer<mpgen_wr_ma_parid>,
                                                                  writer<mpgen_wr_ma_v_max>,
                                                                  writer<mpgen_wr_v_max>,
                                                                  writer<mpgen_wr_a_max>,
                                                                  writer<mpgen_wr_ma_s_comp>,
                                                                  writer<mpgen_wr_set_value_parid>,
                                                                  writer<mpgen_wr_v_set_value>,
                                                                  writer<mpgen_wr_v_set_value_parid>,
                                                                  mpgen_wr_error_count,
                                                                  writer<mpgen_wr_ma_s_start>,
                                                                  mpgen_wr_ma_s_iv,
                                                                  writer<mpgen_wr_ma_s1>,
                                                                  writer<mpgen_wr_ma_s2>,
                                                                  read_only});

} // namespace

constinit const fctblk_info mpgen_type =
    block_type<mpgen_block, mpgen_init_fct, mpgen_cycl_fct>(mpgen_parinfo);

} // namespace drive_emulation
