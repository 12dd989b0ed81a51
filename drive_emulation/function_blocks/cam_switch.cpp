// CAMCON: switches an output at the on and off positions of a track of cams within a repeating interval, early by
// the delay of what it switches. The block has five tracks and can change between them.

#include "function_blocks/block_type.h"
#include "state/module_heap.h"

namespace drive_emulation
{

namespace
{

namespace camcon_mode
{
constexpr uint32_t at_once = 1; ///< the output stays until the next switch position
constexpr uint32_t at_once_with_output = 2;
constexpr uint32_t at_interval_start = 4;
constexpr uint32_t at_start_event = 5; ///< one interval for each event
constexpr uint32_t forward_only = 16;  ///< added to one of the others
} // namespace camcon_mode

/// When a selected track becomes the active one.
namespace select_mode
{
constexpr uint32_t never = 0;
constexpr uint32_t at_once = 1;
constexpr uint32_t at_once_with_output = 2;
constexpr uint32_t at_next_interval = 4;
} // namespace select_mode

enum class camcon_state : uint32_t
{
    switching,
    awaiting_interval,
    awaiting_event,
};

constexpr uint32_t tracks = 5;
constexpr uint32_t most_cams = 64;
constexpr float longest_time = 10; ///< s
/// Cam k, counted from 1, has its on position at place 2 k of a list and its off position behind it.
constexpr uint32_t first_on = 2;

constexpr uint32_t list_length(uint32_t cams) { return first_on + 2 * cams; }

struct cam_track
{
    float* list;
    uint32_t allocated; ///< cams; 0 while the list is the block's own
    uint32_t length;

    float last_off() const { return list[length - 1]; }
};

struct camcon_block
{
    uint32_t mode;
    uint32_t input_par_id;
    int32_t start_position;
    int32_t interval;
    float on_delay;    ///< s
    float off_delay;   ///< s
    float filter_time; ///< s
    float hysteresis;
    uint32_t cams;
    uint32_t cam_index;
    float cam_on;
    float cam_off;
    uint32_t output;
    float speed; ///< units/s
    uint32_t event_par_id;
    uint32_t edited_track;
    uint32_t chosen_track; ///< as written
    uint32_t select_mode;
    uint32_t active_track;

    position_source input;
    const int32_t* event;
    cam_track track[tracks];
    float one_cam[list_length(1)]; ///< the list of all tracks that have none of their own
    uint32_t next_track;           ///< is active from the next interval on
    camcon_state state;
    axis_position position; ///< the input as it was read last
    axis_position interval_start;
    uint32_t place; ///< of the next switch position in positive direction; odd within a cam
    int32_t last_event;

    const cam_track& active() const { return track[active_track]; }
    uint32_t start_mode() const { return mode & ~camcon_mode::forward_only; }
};
BLOCK_PARAMETER_AT(camcon_block, active_track, camcon::active_parameter_record_one_track);
using camcon_write = block_write<camcon_block>;

void camcon_init_fct(camcon_block& block)
{
    block.input = no_position;
    block.event = &zero_i4;
    block.interval = 1;
    block.cam_index = 1;
    std::ranges::fill(block.track, cam_track{block.one_cam, 0, list_length(1)});
}

void release_tracks(camcon_block& block)
{
    for (const cam_track& track : block.track)
        if (track.allocated != 0)
            drx_free(track.list);
}

// --- The position within the interval ---

double within_interval(const camcon_block& block)
{
    return way_between(block.interval_start, block.position);
}

/// Returns where within the interval the input will be when a switch that is made now takes effect.
double predicted(const camcon_block& block)
{
    return within_interval(block) +
           static_cast<double>(block.output != 0 ? block.off_delay : block.on_delay) * block.speed;
}

double intervals_passed(const camcon_block& block) { return within_interval(block) / block.interval; }

void move_interval(camcon_block& block, double intervals)
{
    block.interval_start = shifted(block.interval_start, intervals * block.interval);
}

void get_x_v(camcon_block& block)
{
    const axis_position input = sound_position(block.input, block.position);
    const double filter_time = block.filter_time;
    const double speed =
        (way_between(block.position, input) + filter_time * block.speed) / (filter_time + exact_cycle_time());
    block.speed = static_cast<float>(finite_or_zero(speed));
    block.position = input;
}

void switch_to(camcon_block& block, uint32_t place)
{
    block.place = place;
    block.output = place & 1;
}

void search_set_cam(camcon_block& block, bool sets_output)
{
    const cam_track& track = block.active();
    const double position = predicted(block);
    block.place = static_cast<uint32_t>(
        std::upper_bound(track.list + first_on, track.list + track.length, position) - track.list);
    if (block.place == first_on && position + block.interval < track.last_off()) {
        move_interval(block, -1); // the last cam of the interval before reaches into this one
        block.place = track.length - 1;
    }
    if (sets_output)
        switch_to(block, block.place);
}

// --- Switching: one position in a cycle, so that no cam is too short to be seen ---

/// An input that has jumped takes the interval with it at once.
void enter_next_interval(camcon_block& block)
{
    move_interval(block, std::max(1.0, std::floor(intervals_passed(block))));
    block.active_track = block.next_track;
    block.place = first_on;
    if (predicted(block) - block.hysteresis >= block.active().list[first_on])
        switch_to(block, first_on + 1);
}

void enter_previous_interval(camcon_block& block)
{
    move_interval(block, std::min(-1.0, std::floor(intervals_passed(block))));
    block.active_track = block.next_track;
    block.place = block.active().length;
    if (predicted(block) + block.hysteresis < block.active().last_off())
        switch_to(block, block.place - 1);
}

/// Returns true when a switch position or the end of the interval has been passed.
bool step_forward(camcon_block& block)
{
    const double position = predicted(block);
    if (block.place < block.active().length) {
        if (position - block.hysteresis < block.active().list[block.place])
            return false;
        switch_to(block, block.place + 1);
    } else if (position < block.interval) {
        return false;
    } else if (block.start_mode() == camcon_mode::at_start_event) {
        block.state = camcon_state::awaiting_event;
    } else {
        enter_next_interval(block);
    }
    return true;
}

void step_backward(camcon_block& block)
{
    const double position = predicted(block);
    if (block.place > first_on) {
        if (position + block.hysteresis < block.active().list[block.place - 1])
            switch_to(block, block.place - 1);
        return;
    }
    const bool meets_last_cam =
        block.speed < 0 && block.start_mode() != camcon_mode::at_start_event &&
        block.interval + position + block.hysteresis < block.track[block.next_track].last_off();
    if (position < 0 || meets_last_cam)
        enter_previous_interval(block);
}

void cycl_fct_pos_neg(camcon_block& block)
{
    if (block.speed >= 0 && step_forward(block))
        return;
    if (block.speed <= 0 && !(block.mode & camcon_mode::forward_only))
        step_backward(block);
}

void begin_switching(camcon_block& block)
{
    block.active_track = block.next_track;
    block.place = first_on;
    block.state = camcon_state::switching;
    cycl_fct_pos_neg(block);
}

/// Waits for the start of the next interval, or for the start position when the input goes back to it.
void cycl_fct_iv(camcon_block& block)
{
    const axis_position start{block.start_position, 0};
    const double position = predicted(block);
    if (position >= 0) {
        begin_switching(block);
    } else if (block.speed < 0 && position < way_between(block.interval_start, start)) {
        block.interval_start = start;
        begin_switching(block);
    }
}

void cycl_fct_event(camcon_block& block)
{
    if (block.last_event != 0 || *block.event == 0)
        return;
    block.interval_start = block.position;
    begin_switching(block);
}

void camcon_cycl_fct(camcon_block& block)
{
    if (block.mode == block_off)
        return;
    const int32_t event = *block.event;
    get_x_v(block);
    switch (block.state) {
    case camcon_state::switching: cycl_fct_pos_neg(block); break;
    case camcon_state::awaiting_interval: cycl_fct_iv(block); break;
    case camcon_state::awaiting_event: cycl_fct_event(block); break;
    }
    block.last_event = event;
}

// --- Parameters ---

/// Returns true when the track's last cam has not been written.
bool check_configured(const cam_track& track)
{
    return track.last_off() == 0 && refuse(error::cam_switch_positions_not_ascending);
}

void start_cam_switch(camcon_block& block)
{
    block.active_track = block.next_track;
    block.position = sound_position(block.input, {});
    block.speed = 0;
    block.last_event = *block.event;
    block.interval_start = {block.start_position, 0};
    if (block.start_mode() == camcon_mode::at_start_event) {
        block.state = camcon_state::awaiting_event;
    } else if (block.start_mode() == camcon_mode::at_interval_start) {
        move_interval(block, std::max(0.0, std::ceil(intervals_passed(block))));
        block.state = camcon_state::awaiting_interval;
    } else {
        move_interval(block, std::floor(intervals_passed(block)));
        search_set_cam(block, block.start_mode() == camcon_mode::at_once_with_output);
        block.state = camcon_state::switching;
    }
}

void camcon_wr_mode(camcon_write write)
{
    using namespace camcon_mode;
    camcon_block& block = write.block;
    const uint32_t start = write.u4() & ~forward_only;
    if (write.u4() == block_off) {
        write.store();
    } else if (start != at_once && start != at_once_with_output && start != at_interval_start &&
               start != at_start_event) {
        refuse(error::value_not_allowed);
    } else if (write.block_is_off() && !check_configured(block.track[block.next_track])) {
        write.store();
        start_cam_switch(block);
    }
}

void camcon_wr_in_parid(camcon_write write)
{
    if (write.block_is_off())
        write.accept_pair_source(write.block.input);
}

void camcon_wr_s_start(camcon_write write)
{
    if (write.block_is_off())
        write.store();
}

void camcon_wr_s_iv(camcon_write write) { write.accept_i4(1, INT32_MAX - 1); }
void write_time(camcon_write write) { write.accept_r4(0, longest_time); }
void write_position(camcon_write write) { write.accept_r4(0, farthest_position); }
void camcon_wr_value(camcon_write write) { write.accept_u4(0, 1); }
void camcon_wr_ev_parid(camcon_write write) { write.accept_integer_source(write.block.event); }
void camcon_wr_par_rec(camcon_write write) { write.accept_u4(0, tracks - 1); }

void camcon_wr_max_cam(camcon_write write)
{
    camcon_block& block = write.block;
    cam_track& track = block.track[block.edited_track];
    const uint32_t cams = write.u4();
    if (check_range_ui4(cams, 1, track.allocated != 0 ? track.allocated : most_cams))
        return;
    if (track.allocated == 0) {
        auto* list = static_cast<float*>(safe_calloc(list_length(cams), sizeof(float)));
        if (list == nullptr) {
            refuse(error::out_of_drive_memory);
            return;
        }
        track = {list, cams};
    }
    write.store();
    track.length = list_length(cams);
    if (block.place > block.active().length) // the cam that was next, or on, is gone
        switch_to(block, block.active().length);
}

Failed check_cam_index(const camcon_block& block, uint32_t index)
{
    return check_range_ui4(index, 1, std::max(block.track[block.edited_track].allocated, 1U));
}

void camcon_wr_cam_index(camcon_write write)
{
    if (!check_cam_index(write.block, write.u4()))
        write.store();
}

/// The cam index is checked again: it may have been written for a longer track.
void camcon_wr_cam_s2(camcon_write write)
{
    camcon_block& block = write.block;
    if (check_range_fl(write.r4(), 0, farthest_position) || check_cam_index(block, block.cam_index))
        return;
    if (write.r4() < block.cam_on) {
        refuse(error::cam_switch_positions_not_ascending);
        return;
    }
    block.cam_off = write.r4();
    float* cam = block.track[block.edited_track].list + 2 * block.cam_index;
    cam[0] = block.cam_on;
    cam[1] = block.cam_off;
}

void switch_select_mode(camcon_block& block)
{
    block.next_track = block.select_mode == select_mode::never ? block.active_track : block.chosen_track;
    if (block.select_mode == select_mode::never || block.select_mode == select_mode::at_next_interval)
        return;
    block.active_track = block.next_track;
    block.place = first_on;
    if (block.mode != block_off && block.state == camcon_state::switching)
        search_set_cam(block, block.select_mode == select_mode::at_once_with_output);
}

void camcon_wr_select_rec(camcon_write write)
{
    if (check_range_ui4(write.u4(), 0, tracks - 1) || check_configured(write.block.track[write.u4()]))
        return;
    write.store();
    switch_select_mode(write.block);
}

void camcon_wr_select_mode(camcon_write write)
{
    using namespace select_mode;
    if (write.accept_one_of({never, at_once, at_once_with_output, at_next_interval}))
        switch_select_mode(write.block);
}

constexpr write_function camcon_wr_t_delay_on = writer<write_time>,
                         camcon_wr_t_delay_off = writer<write_time>, camcon_wr_t1_delay = writer<write_time>;
constexpr write_function camcon_wr_hysteresis = writer<write_position>,
                         camcon_wr_cam_s1 = writer<write_position>;

constexpr auto camcon_parinfo = parinfo(
    drive_block::Type::camcon,
    {writer<camcon_wr_mode>, writer<camcon_wr_in_parid>, writer<camcon_wr_s_start>, writer<camcon_wr_s_iv>,
     camcon_wr_t_delay_on, camcon_wr_t_delay_off, camcon_wr_t1_delay, camcon_wr_hysteresis,
     writer<camcon_wr_max_cam>, writer<camcon_wr_cam_index>, camcon_wr_cam_s1, writer<camcon_wr_cam_s2>,
     writer<camcon_wr_value>, read_only, writer<camcon_wr_ev_parid>, writer<camcon_wr_par_rec>,
     writer<camcon_wr_select_rec>, writer<camcon_wr_select_mode>, read_only});

} // namespace

constinit const fctblk_info camcon_type =
    block_type<camcon_block, camcon_init_fct, camcon_cycl_fct, release_tracks>(camcon_parinfo);

} // namespace drive_emulation
