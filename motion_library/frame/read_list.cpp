#include "frame/read_list.h"

#include "frame/axis_request.h"
#include "frame/parameter_list.h"
#include "state/library_records.h"

#include "error_numbers.h"

#include <algorithm>

namespace motion_library
{

namespace
{
/// Lists for reading have their place at the end of the axis's list.
constexpr int read_area = 150;
constexpr size_t read_capacity =
    (list_capacity - read_area) * sizeof(par_entry_shadow) / sizeof(par_entry_address);

McObjParArray& fill_list(const DRX40AXIS_typ* axis, std::initializer_list<par_entry_address> parameters,
                         uint16_t flags)
{
    ParameterListArea& list = object_of(axis).parArray;
    auto* entries = reinterpret_cast<par_entry_address*>(&list.entry[read_area]);
    std::copy(parameters.begin(), parameters.end(), entries);
    list.header.length = static_cast<uint32_t>(parameters.size() * sizeof(par_entry_address));
    list.header.entries = entries;
    list.header.tailCount = 0;
    list.header.flagWord = flags;
    list.header.mode = par_list_mode::address;
    return list.header;
}

} // namespace

uint16_t read_parameters(DRX40AXIS_typ* axis, std::initializer_list<par_entry_address> parameters,
                         uint16_t fb_id)
{
    if (parameters.size() > read_capacity)
        return error::parameter_list_failed;
    axis->service.data_address = &fill_list(axis, parameters, 0);
    const uint16_t result = McNcaction(axis, ncPAR_LIST, ncREAD, fb_id);
    if (result == action_status::accepted)
        await_list_answer(object_of(axis));
    return result;
}

bool send_read_list(DRX40AXIS_typ* axis, uint8_t& list_key,
                    std::initializer_list<par_entry_address> parameters, uint16_t fb_id)
{
    AxisRequest request(axis, list_key);
    if (!request || parameters.size() > read_capacity)
        return false;
    fill_list(axis, parameters, par_list_flag::tail_count);
    return request.send_list(ncREAD | action_flag::library, fb_id);
}

} // namespace motion_library
