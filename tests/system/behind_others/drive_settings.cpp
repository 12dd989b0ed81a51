#include "drive_settings.h"

#include "parameter_ids.h"

#include <algorithm>

namespace behind_others
{
namespace
{

struct Range
{
    uint16_t first, last;

    bool contains(uint16_t par_id) const { return par_id >= first && par_id <= last; }
};

/// Parameters whose last value tells nothing.
constexpr Range shared_by_many[] = {
    {parid::cyclic_to_drive_parid,
     parid::cyclic_to_drive_parid}, // all records of the cyclic data go through these
    {parid::cyclic_to_drive_index, parid::cyclic_to_drive_index},
    {parid::cyclic_from_drive_record_index, parid::cyclic_from_drive_parid},
    {parid::function_block_create, parid::function_block_create},
    {parid::receive_config_master1, parid::receive_config_master3}, // a block takes the channel that is free
    {parid::receive_config_master4, parid::receive_config_master5},
    // The cam automat has many states, and a reset gives them other values than have been written.
    {parid::automat_start_state, parid::automat_start_state},
    {parid::automat_master, parid::automat_transition_action},
    {parid::automat_additive_master, parid::automat_additive_slave},
    {parid::automat_slave_latch_parid, parid::automat_compensation_min_speed},
    {parid::automat_compensation_max_speed, parid::automat_compensation_max_acceleration2},
    {parid::automat_event_parid1, parid::automat_event_parid4},
};

/// With this value a reset of the cam automat sets back what all its states have in common.
constexpr uint8_t reset_common_part = 255;

/// A movement that starts at a speed sets that, and one at the present speed needs no ramp either. The settings only have to be low
/// enough then.
constexpr struct
{
    uint16_t start, speed;
    Range limits;
} starts_at_speed[] = {
    {parid::start_positive_move,
     parid::move_speed_positive,
     {parid::move_speed_positive, parid::move_speed_negative}},
    {parid::start_negative_move,
     parid::move_speed_negative,
     {parid::move_speed_positive, parid::move_speed_negative}},
    {parid::basis_movements_start_current_speed,
     0,
     {parid::move_speed_positive, parid::move_deceleration_negative}},
    {parid::vax_start_positive_move,
     parid::vax_move_speed_positive,
     {parid::vax_move_speed_positive, parid::vax_move_speed_negative}},
    {parid::vax_start_negative_move,
     parid::vax_move_speed_negative,
     {parid::vax_move_speed_positive, parid::vax_move_speed_negative}},
};

} // namespace

std::map<uint16_t, uint32_t>
DriveSettings::written_by(const std::string& writer,
                          const std::vector<platform::powerlink::Request>& requests)
{
    std::set<uint16_t>& own = by_writer_[writer];
    for (; seen_ < requests.size(); ++seen_) {
        const platform::powerlink::Request& request = requests[seen_];
        const auto has_it = [&](const Range& range) { return range.contains(request.par_id); };
        if (!request.write || std::ranges::any_of(shared_by_many, has_it))
            continue;
        values_[request.par_id] = request.value<uint32_t>();
        for (const auto& [start, speed, limits] : starts_at_speed)
            if (request.par_id == start)
                values_[speed] = request.value<uint32_t>();
        if (request.par_id == parid::automat_reset_parameter && request.value<uint8_t>() == reset_common_part)
            values_[parid::automat_relative_start_distance] = 0;
        own.insert(request.par_id);
    }
    std::map<uint16_t, uint32_t> settings;
    for (const uint16_t par_id : own)
        settings[par_id] = values_[par_id];
    for (const auto& [start, speed, limits] : starts_at_speed)
        if (own.contains(start))
            std::erase_if(settings, [&](const auto& setting) { return limits.contains(setting.first); });
    return settings;
}

} // namespace behind_others
