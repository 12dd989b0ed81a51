/// Reads the manager's network trace from memory, as the engineering tool does.
#pragma once

#include "manager_lists.h"
#include "system_globals.h"

#include <cstdint>
#include <cstring>
#include <vector>

namespace test_support
{

struct TraceEntry
{
    uint32_t time;
    uint32_t code;
    uint8_t data[8];
    uint8_t command;
    uint8_t sequence;
    uint8_t object_type;
    uint8_t channel;

    uint16_t info() const { return value<uint16_t>(0); }
    template <class T>
    T value(size_t at = 2) const
    {
        T result;
        std::memcpy(&result, data + at, sizeof result);
        return result;
    }
};
static_assert(sizeof(TraceEntry) == 20);

/// Entry codes of a node on the first POWERLINK interface.
inline constexpr uint32_t node_information(uint32_t node) { return 1006000 + node; }
inline constexpr uint32_t node_error(uint32_t node) { return 1006254 + node; }

/// What the manager shows to tools that read the controller's memory; 0 = there is no manager.
inline nc_man_info* manager_info()
{
    const auto* const globals = reinterpret_cast<const SystemGlobals*>(*GetRpsAnchorAddress(0));
    auto* element = reinterpret_cast<const nc_list_ele*>(globals->ncElements);
    while (element && element->kind != nc_list_kind::nc_manager)
        element = element->next;
    return element ? element->man_info : nullptr;
}

inline uint8_t* address_of_halves(const uint16_t (&halves)[2])
{
    return reinterpret_cast<uint8_t*>(halves[0] | uint32_t(halves[1]) << 16);
}

inline const uint8_t* trace_image()
{
    const nc_man_info* const info = manager_info();
    return info ? address_of_halves(info->trace_small) : nullptr;
}

/// All entries since the start, as long as the ring has not wrapped.
inline std::vector<TraceEntry> network_trace()
{
    const uint8_t* const image = trace_image();
    if (!image)
        return {};
    const uint8_t* ring;
    std::memcpy(&ring, image, sizeof ring);
    uint16_t count;
    std::memcpy(&count, ring, sizeof count);
    std::vector<TraceEntry> entries(count);
    if (count != 0)
        std::memcpy(entries.data(), ring + 16, count * sizeof(TraceEntry));
    return entries;
}

/// The values of one kind of information about a node, in the order of their entry.
template <class T>
std::vector<int> traced_values(uint32_t code, uint16_t info)
{
    std::vector<int> values;
    for (const TraceEntry& entry : network_trace())
        if (entry.code == code && entry.info() == info)
            values.push_back(entry.value<T>());
    return values;
}

} // namespace test_support
