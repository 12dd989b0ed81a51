#include "drive_settings.h"

#include "parameter_ids.h"

#include <algorithm>
#include <iterator>

namespace behind_others
{
namespace
{

/// Returns whether the last value tells nothing. The records of the cam automat and of the cyclic data share their parameters, drive
/// blocks are created by one, and a master may arrive in any of the channels.
bool is_one_of_many(uint16_t par_id)
{
    constexpr uint16_t shared[] = {
        parid::function_block_create,   parid::cyclic_from_drive_record_index, parid::cyclic_from_drive_index,
        parid::cyclic_from_drive_parid, parid::cyclic_to_drive_index,          parid::cyclic_to_drive_parid,
        parid::automat_master,
    };
    return std::ranges::find(shared, par_id) != std::end(shared) ||
           (par_id >= parid::automat_state_index && par_id <= parid::automat_transition_action);
}

/// A movement at a speed brings that with its start. These have to be low enough then.
bool is_only_a_limit(uint16_t par_id, const std::string& block)
{
    constexpr uint16_t speeds[] = {parid::move_speed_positive, parid::move_speed_negative,
                                   parid::vax_move_speed_positive, parid::vax_move_speed_negative};
    const bool runs_at_speed = block.find("Velocity") != std::string::npos || block.ends_with("Out");
    return runs_at_speed && std::ranges::find(speeds, par_id) != std::end(speeds);
}

} // namespace

std::map<uint16_t, uint32_t>
DriveSettings::written_by(const std::string& block, const std::vector<platform::powerlink::Request>& requests)
{
    std::map<uint16_t, uint32_t>& own = by_block_[block];
    for (; seen_ < requests.size(); ++seen_) {
        const platform::powerlink::Request& request = requests[seen_];
        if (!request.write || is_one_of_many(request.par_id))
            continue;
        values_[request.par_id] = request.value<uint32_t>();
        if (!is_only_a_limit(request.par_id, block))
            own[request.par_id] = 0;
    }
    for (auto& [par_id, value] : own)
        value = values_[par_id];
    return own;
}

} // namespace behind_others
