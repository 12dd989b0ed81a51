/*
 * Gives a controller an axis on an emulated or a POWERLINK drive by building the data modules that
 * a project would bring along. Both public functions choose a free number and say where the drive
 * is; add_axis() then installs the configuration, the deployment and the start parameters and
 * returns the axis variable. The deployment ties them together: it names the variable, the
 * interface and the start module. Modules are installed through Controller::add(), so this belongs
 * before the controller's start.
 */
#include "bench/emulated_axis.h"

#include <algorithm>
#include <cstddef>

#include "configuration_module.h"
#include "data_module.h"
#include "init_parameter_module.h"

namespace bench
{
namespace
{

constexpr const char* configuration_name = "drx40cfg";
constexpr const char* emulation_name = "EMU1";
constexpr uint16_t manager_version = 0x5240;
constexpr uint8_t nc_kind = 128;

/// Where a drive is to be found.
struct Place
{
    const char* interface_type;
    std::string interface_name;
    uint16_t node;
};

template <class Record>
std::string bytes_of(const Record& record)
{
    // Copies the record's memory with an explicit length, so zero bytes inside it are kept. It
    // suits plain records without pointers only.
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

template <class Record>
void set_name(Record& record, const std::string& name)
{
    // Longer names are cut so that the last byte stays free. It ends the text only because callers
    // pass records that were zeroed at their creation.
    std::copy_n(name.begin(), std::min(name.size(), sizeof record.name - 1), record.name);
}

/// All buses and one interface for emulated drives. They list no node: the deployed axes bring theirs along.
std::string configuration(const std::vector<std::unique_ptr<PlkBus>>& buses)
{
    const nc_cfg_header header{.format_marker = cfg_format_marker,
                               .trace_entries = 500,
                               .buffer_size = 1024,
                               .nc_task_class = 1,
                               .bind_axes = 1,
                               .software_reset = 1,
                               .network_startup = 1,
                               .automatic_startup = 1,
                               .trace_library = 1};
    // Each list is led by its count, and the order is fixed. With two buses the text holds the
    // header, count 2, two POWERLINK records, count 1 and the emulation record. The count is a
    // single byte, so more than 255 buses don't fit.
    std::string all = bytes_of(header) + bytes_of(nc_cfg_count{.count = uint8_t(buses.size())});
    for (const auto& bus : buses) {
        nc_cfg_plk_if record{};
        set_name(record, bus->interface_name);
        all += bytes_of(record);
    }
    nc_cfg_pxc_if emulation{.data_size = 128};
    set_name(emulation, emulation_name);
    return all + bytes_of(nc_cfg_count{.count = 1}) + bytes_of(emulation);
}

std::string attribute(const char* name, const std::string& value)
{
    // The value is put in as it stands, so it must not contain quotes, `&` or `<`.
    return " " + std::string(name) + "=\"" + value + "\"";
}

std::string deployment(const std::string& axis_name, const AxisOptions& axis, const Place& place,
                       const std::string& start_module)
{
    // Type and interface come first: other attributes are allowed or not by what they say.
    return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<NcDeployment>\n  <NcObject" +
           attribute("Type", axis.type == ncAXIS ? "ncAXIS" : "ncV_AXIS") +
           attribute("InterfaceType", place.interface_type) +
           attribute("InterfaceName", place.interface_name) +
           attribute("NodeNumber", std::to_string(place.node)) +
           attribute("Channel", std::to_string(axis.channel)) + attribute("AccessName", axis_name) +
           attribute("DraxisSimulation", axis.simulation) + attribute("InitParameterModule", start_module) +
           (axis.attributes.empty() ? "" : " " + axis.attributes) + " />\n</NcDeployment>\n";
}

/// Blocks for the words of the axis structure that are filled: the others keep what the manager presets.
std::string filled_blocks(const DRX40AXIS_typ& axis)
{
    // Blocks are made of whole words, so the size of the structure must be a multiple of 4;
    // otherwise the last look would read past its end.
    constexpr uint16_t word = 4;
    constexpr uint16_t end = sizeof axis;
    const auto* bytes = reinterpret_cast<const char*>(&axis);
    // One byte other than 0 fills a word. A parameter set to 0 therefore looks like one never set,
    // unless it shares its word with other data.
    const auto filled = [&](uint16_t at) {
        return std::any_of(bytes + at, bytes + at + word, [](char byte) { return byte != 0; });
    };
    std::string blocks;
    // Starts behind the head, which is thus never part of a block.
    for (uint16_t at = sizeof(nc_user_head); at < end; at += word) {
        uint16_t length = 0;
        // Joins neighbouring filled words into one block. With words filled at 40 and 44 and an
        // empty one at 48, the block has length 8 and offset 40; `at` then becomes 48, and the
        // loop's own step skips that word, already known to be empty.
        while (at + length < end && filled(at + length))
            length += word;
        if (length == 0)
            continue;
        blocks += bytes_of(nc_init_par_block{length, at});
        blocks.append(bytes + at, length);
        at += length;
    }
    // A block of length 0 closes the list. It can't be mistaken for data, as real blocks have at
    // least 4 bytes.
    return blocks + bytes_of(nc_init_par_block{});
}

std::string start_parameters(const AxisOptions& options)
{
    DRX40AXIS_typ axis{};
    set_linear_axis_parameters(axis);
    // Called after the defaults are set, so a test changes single values and keeps the rest.
    if (options.parameters)
        options.parameters(axis);
    // The length counts from `kind` to the end of the header, without the fields before it. If
    // `kind` stood at offset 4 of 16 bytes, it would be 12.
    const nc_init_par_header header{.header_length = sizeof header - offsetof(nc_init_par_header, kind),
                                    .kind = nc_kind,
                                    .version = manager_version,
                                    .object_type = static_cast<uint8_t>(options.type)};
    return bytes_of(header) + filled_blocks(axis);
}

std::string module_name(const char* kind, int number) { return kind + std::to_string(number); }

int next_axis_number(Controller& controller)
{
    // The deployment modules serve as the counter: with map1 and map2 installed the result is 3.
    // Both sorts of axis share the numbers, so their module names don't collide.
    int number = 1;
    while (controller.modules().find(module_name("map", number).c_str()) != nullptr)
        ++number;
    return number;
}

DRX40AXIS_typ& add_axis(Controller& controller, const std::string& name, int number,
                        const AxisOptions& options, const Place& place)
{
    const std::string start_module = module_name("start", number);
    const auto add = [&](const std::string& module, uint8_t type, const std::string& data) {
        controller.add(
            {.name = module, .nc_type = type, .version = manager_version, .sections = {{2, data}}});
    };
    // Built again for each axis, so that it lists the buses added since the last one. A bus must
    // therefore exist before the last axis is added.
    add(configuration_name, data_module_type::configuration,
        configuration(platform::powerlink::driver().buses()));
    add(module_name("map", number), data_module_type::deployment,
        deployment(name, options, place, start_module));
    add(start_module, data_module_type::init_parameters, start_parameters(options));
    // The variable bears the name given as AccessName above. The start parameters travel in their
    // module and aren't written into it here.
    return controller.variable<DRX40AXIS_typ>(name);
}

} // namespace

// Sets only the fields below and leaves the others alone. For start_parameters(), which passes a
// zeroed structure, those others stay out of the module.
void set_linear_axis_parameters(DRX40AXIS_typ& axis)
{
    constexpr float speed = 100'000;
    constexpr float acceleration = 1'000'000;
    constexpr uint8_t stop_with_limits = 20;

    axis.encoder.units_per_load_revs = 1000;
    axis.encoder.encoder_revs_per_load_rev = 1;

    axis.limits.speed_pos = axis.limits.speed_neg = speed;
    axis.limits.accel_pos = axis.limits.decel_pos = axis.limits.accel_neg = axis.limits.decel_neg =
        acceleration;
    axis.limits.sw_end_pos = 8'000'000;
    axis.limits.sw_end_neg = -8'000'000;
    axis.limits.lag_warning = axis.limits.lag_stop = 1'000'000;
    axis.limits.stop_accel = 1e9f;

    axis.stop.quickstop_ramp = axis.stop.drive_error_ramp = stop_with_limits;

    axis.basis_move.speed_override = axis.basis_move.accel_override = 10'000;
    // Basic moves use a tenth of what the limits allow: 10 000 of 100 000 for the speed and 100
    // 000 of 1 000 000 for the acceleration.
    axis.basis_move.speed_pos = axis.basis_move.speed_neg = speed / 10;
    axis.basis_move.accel_pos = axis.basis_move.decel_pos = speed;
    axis.basis_move.accel_neg = axis.basis_move.decel_neg = speed;
}

DRX40AXIS_typ& emulated_axis(Controller& controller, const std::string& name, const AxisOptions& options)
{
    const int number = next_axis_number(controller);
    // Without a node in the options the axis number serves as one: the third axis gets node 3,
    // even if the first two are on POWERLINK.
    return add_axis(controller, name, number, options,
                    {"PXC", emulation_name, options.node != 0 ? options.node : uint16_t(number)});
}

DRX40AXIS_typ& powerlink_axis(Controller& controller, const std::string& name, PlkBus& bus, uint16_t node,
                              AxisOptions options)
{
    return add_axis(controller, name, next_axis_number(controller), options,
                    {"Powerlink", bus.interface_name, node});
}

} // namespace bench
