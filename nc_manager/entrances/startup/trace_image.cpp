#include "entrances/startup/trace_image.h"

#include "core/state/network_trace.h"
#include "core/state/word_halves.h"

#include <cstring>
#include <iterator>

namespace nc_manager
{

/// What an entry code stands for.
struct __attribute__((packed)) trace_descriptor
{
    uint32_t code;
    uint16_t reserved_4;
    uint8_t interface_type;
    uint8_t interface_index;
    uint8_t node;
    uint8_t reserved_9;
    uint8_t kind;
    uint8_t reserved_11;
};
static_assert(sizeof(trace_descriptor) == 12);

namespace
{

/// Start of the image. Readers take the fields of the small or of the large form, whichever has an address.
struct trace_image_head
{
    void* small_header;
    uint16_t small_count;
    uint16_t reserved_6;
    uint32_t mark;
    void* large_header;
    uint32_t large_count;
    uint8_t reserved_20;
    uint8_t software_id;
    uint16_t manager_version;
};
static_assert(sizeof(trace_image_head) == 24);

/// Codes of the entries of a whole interface, counted from its first code.
constexpr uint32_t broadcast_offset = 180;
constexpr uint32_t interface_information_offset = 6000;

constexpr uint32_t image_mark = 0x358637BD;
constexpr uint8_t created_flags = 7;

constexpr uint32_t global_information = 6000;
constexpr uint8_t no_interface = 254;
constexpr uint8_t all_nodes = 255;

/// What kind of entry a code stands for.
enum entry_kind : uint8_t
{
    broadcast_kind = 1,
    write_request_kind = 2,
    write_response_kind = 3,
    read_request_kind = 4,
    read_response_kind = 5,
    status_kind = 6,
    information_kind = 7,
    reserved_kind = 8
};

/// One of the entry codes that each node has.
struct node_entry
{
    uint16_t offset;  ///< the code of node 0, counted from the first code of the interface
    uint8_t per_node; ///< the distance between the codes of two nodes
    entry_kind kind;
    uint32_t trace_codes::*code;
};

constexpr node_entry node_entries[descriptors_per_node] = {
    {1282, 4, write_request_kind, &trace_codes::cyclic_write_request},
    {1283, 4, write_response_kind, &trace_codes::cyclic_write_response},
    {1284, 4, read_request_kind, &trace_codes::cyclic_read_request},
    {1285, 4, read_response_kind, &trace_codes::cyclic_read_response},
    {2410, 4, write_request_kind, &trace_codes::acyclic_write_request},
    {2411, 4, write_response_kind, &trace_codes::acyclic_write_response},
    {2412, 4, read_request_kind, &trace_codes::acyclic_read_request},
    {2413, 4, read_response_kind, &trace_codes::acyclic_read_response},
    {253, 1, status_kind, &trace_codes::status},
    {6000, 1, information_kind, &trace_codes::information},
    {6254, 1, information_kind, &trace_codes::error},
    {6508, 1, reserved_kind, &trace_codes::reserved},
};

uint32_t code_of(const interface_record& interface)
{
    constexpr uint32_t per_interface = 10000;
    return interface.code_base + per_interface * interface.index;
}

template <typename Header>
void start_ring(Header& header, uint32_t entries)
{
    header.capacity = static_cast<decltype(header.capacity)>(entries);
    header.enabled = entries != 0;
    header.flags |= created_flags;
}

trace_descriptor* first_descriptor(const global_block& manager)
{
    return reinterpret_cast<trace_descriptor*>(manager.trace.image + sizeof(trace_image_head));
}

} // namespace

void measure_trace_image(nc_cfg_info& summary)
{
    summary.descriptor_count = static_cast<uint16_t>(
        descriptors_per_node * summary.node_count + descriptors_per_interface * summary.interfaces.count + 1);
    summary.trace_size = sizeof(trace_image_head) + sizeof(trace_descriptor) * summary.descriptor_count +
                         summary.trace_ring_header + sizeof(nc_net_trace_rec) * summary.trace_entries;
}

void start_trace_image(global_block& manager, const nc_cfg_info& summary, uint8_t* image)
{
    network_trace_state& trace = manager.trace;
    trace.image = image;
    trace.image_size = summary.trace_size;
    trace.capacity = summary.trace_entries;

    auto& head = *reinterpret_cast<trace_image_head*>(image);
    head.mark = image_mark;
    head.software_id = nc_object_kind::nc;
    head.manager_version = manager.manager_version;
    uint8_t* const ring = image + sizeof head + sizeof(trace_descriptor) * summary.descriptor_count;
    if (summary.trace_ring_header == sizeof(small_ring_header)) {
        trace.small_header = ring;
        head.small_header = ring;
        head.small_count = summary.descriptor_count;
        start_ring(*reinterpret_cast<small_ring_header*>(ring), trace.capacity);
        store_halves(manager.info.trace_small, image);
    } else {
        trace.large_header = ring;
        head.large_header = ring;
        head.large_count = summary.descriptor_count;
        start_ring(*reinterpret_cast<large_ring_header*>(ring), trace.capacity);
        store_halves(manager.info.trace_large, image);
    }
    *first_descriptor(manager) = {
        .code = global_information, .interface_type = no_interface, .kind = information_kind};
}

trace_descriptors::trace_descriptors(const global_block& manager) : next_(first_descriptor(manager) + 1) {}

void trace_descriptors::add(uint32_t code, uint8_t interface_type, uint8_t interface_index, uint8_t node,
                            uint8_t kind)
{
    *next_++ = {.code = code,
                .interface_type = interface_type,
                .interface_index = interface_index,
                .node = node,
                .kind = kind};
}

void trace_descriptors::add_interface(const interface_record& interface)
{
    add(code_of(interface) + broadcast_offset, interface.type, interface.index, all_nodes, broadcast_kind);
    add(code_of(interface) + interface_information_offset, interface.type, interface.index, 0,
        information_kind);
}

void trace_descriptors::add_node(const interface_record& interface, drive_node& node)
{
    for (const node_entry& entry : node_entries) {
        const uint32_t code = code_of(interface) + entry.offset + entry.per_node * node.node;
        node.trace_code.*entry.code = code;
        add(code, interface.type, interface.index, node.node, entry.kind);
    }
    node.trace_code.broadcast_request = code_of(interface) + broadcast_offset;
    node.trace_code.interface_information = code_of(interface) + interface_information_offset;
    node.trace_code.global_information = global_information;
}

} // namespace nc_manager
