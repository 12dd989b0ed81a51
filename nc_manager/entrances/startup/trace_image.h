/// The network trace as its readers find it: a descriptor for every kind of entry, and the ring.
#pragma once

#include "entrances/startup/block_layout.h"

#include <cstdint>

namespace nc_manager
{

inline constexpr uint32_t descriptors_per_node = 12;
inline constexpr uint32_t descriptors_per_interface = 2;

/// Enters the number of descriptors and the bytes of the image into a summary that has its counts.
void measure_trace_image(nc_cfg_info& summary);

/// Writes the head of the image and the descriptor of the manager's own entries.
void start_trace_image(global_block& manager, const nc_cfg_info& summary, uint8_t* image);

/// Writes the descriptors of the image one after the other and gives each node its entry codes.
class trace_descriptors
{
public:
    explicit trace_descriptors(const global_block& manager);
    void add_interface(const interface_record& interface);
    void add_node(const interface_record& interface, drive_node& node);

private:
    void add(uint32_t code, uint8_t interface_type, uint8_t interface_index, uint8_t node, uint8_t kind);

    struct trace_descriptor* next_;
};

} // namespace nc_manager
