/*
 * Plays the NC manager for the emulated drives: it lays out images and a mailbox for each axis,
 * hands their addresses to the emulation in a configuration and then calls the cyclic function. A
 * request is placed in this memory, marked as new by its sequence counter and answered after a
 * single cycle, so time passes with each read and write. Values are packed by the parameter table
 * before they reach the common exchange. The configuration points into the bench itself, which
 * therefore has to stay where it was built. The log is shared by all benches and emptied by each
 * new one.
 */
#include "emulated_drive_bench.h"

#include "parameters/parameter_table.h"

#include <algorithm>

using namespace drive_emulation;

std::vector<LogLine> EmulatedDriveBench::log;

namespace
{

// The callback gets no pointer to a bench, which is why the log is static.
uint32_t record(uint16_t number, uint32_t info, uint16_t severity, uint32_t, const char* text)
{
    EmulatedDriveBench::log.push_back({number, info, severity, text});
    return 0;
}

// Integers go through int64_t, so that negative values and those above the signed range both keep
// their bits: -5000 becomes 0xFFFFEC78 and 2147483648 becomes 0x80000000. A direct conversion of a
// negative double to an unsigned type would be undefined.
void pack(std::vector<uint8_t>& data, parid_type type, double value)
{
    const uint32_t bits = type == parid_type::f32 ? std::bit_cast<uint32_t>(static_cast<float>(value))
                                                  : static_cast<uint32_t>(static_cast<int64_t>(value));
    // Only as many of the low bytes as the type has, lowest first: 258 in two bytes is 2, 1.
    for (uint32_t k = 0; k < value_length(type); k++)
        data.push_back(static_cast<uint8_t>(bits >> 8 * k));
}

} // namespace

EmulatedDriveBench::EmulatedDriveBench(const Options& options)
{
    log.clear();
    for (uint16_t node : options.nodes) {
        // A deque keeps its elements in place when it grows at the end, so the addresses given to
        // earlier axes stay valid.
        Images& images = images_.emplace_back();
        // User data of another length than the image's own get separate buffers. The same length
        // serves both directions, so the smaller buffer limits it to 32 bytes.
        const bool separate = options.user_data != sizeof(images.output.user_data);
        PXC_NcCfg_Axis axis{
            .node = node,
            .output = &images.output,
            .input = &images.input,
            .mailbox_request = &images.mailbox,
            .mailbox_response = &images.mailbox,
            .todrv_length = options.user_data,
            .todrv = separate ? images.todrv : images.output.user_data,
            .frdrv_length = options.user_data,
            .frdrv = separate ? images.frdrv : images.input.user_data,
        };
        if (axes.empty())
            options.hardware.copy(axis.hw_pv_name, sizeof(axis.hw_pv_name) - 1);
        axes.push_back(axis);
    }
    // Only after the loop, since the vector of axes may move its elements while it grows.
    interface = {.axis_count = static_cast<uint16_t>(axes.size()),
                 .axes = axes.data(),
                 .receive_length = sizeof(receive_area),
                 .receive_area = receive_area};
    configuration = {.task_class = 4,
                     .cycle_us = options.cycle_us,
                     .tolerance_us = options.tolerance_us,
                     .system_time = options.time_source ? &system_time : nullptr,
                     .interface_count = 1,
                     .axis_count = interface.axis_count,
                     .interfaces = &interface,
                     .logbook = record};
    // With `start` off, a test can change the configuration first and then call start() itself,
    // which has to happen before the first cycle.
    if (options.start && start() != 0)
        throw std::runtime_error("the emulation does not start");
}

void EmulatedDriveBench::cycle(int count)
{
    for (; count > 0; count--) {
        // The clock advances first and the hook runs next, so the drives see the new time and
        // fresh inputs in the same cycle.
        system_time += configuration.cycle_us;
        if (before_cycle)
            before_cycle();
        configuration.cyclic();
    }
}

Answer EmulatedDriveBench::exchange(uint8_t command, uint16_t par_id, const std::vector<uint8_t>& data,
                                    int axis)
{
    cyc_par_chan& request = images_[axis].output.request;
    const cyc_par_chan& response = images_[axis].input.response;
    request.par_id = par_id;
    // Removes what a longer request has left behind, so that a short one is followed by zeros.
    // Data beyond the size of the channel are dropped.
    std::ranges::fill(request.data, uint8_t{0});
    std::copy_n(data.begin(), std::min(data.size(), sizeof(request.data)), request.data);
    request.command = command;
    request.sequence++;
    cycle();
    // Returns the full data field whatever the length of the parameter, so callers have to know
    // how many bytes count.
    return {response.par_id, {std::begin(response.data), std::end(response.data)}};
}

Answer EmulatedDriveBench::read(uint16_t par_id, int axis)
{
    return exchange(cyclic_command::read, par_id, {}, axis);
}

Answer EmulatedDriveBench::write(uint16_t par_id, std::vector<double> values, int axis)
{
    const parid_entry* row = find_parameter(par_id);
    std::vector<uint8_t> data;
    for (size_t k = 0; k < values.size(); k++) {
        // The values of a record are packed one by one in the types of its members, in their
        // order. A parameter written with values has to be in the table; a command without values
        // never uses the row.
        const bool record = row->type() == parid_type::record;
        const parid_entry* member = record ? find_parameter(record_members(par_id)[k]) : row;
        pack(data, member->type(), values[k]);
    }
    return write_bytes(par_id, data, axis);
}

Answer EmulatedDriveBench::write_bytes(uint16_t par_id, const std::vector<uint8_t>& data, int axis)
{
    return exchange(cyclic_command::write, par_id, data, axis);
}

Answer EmulatedDriveBench::mailbox(uint16_t par_id, bool write, const std::vector<uint8_t>& data, int axis)
{
    PXC_AcycMailbox& mailbox = images_[axis].mailbox;
    mailbox.request.par_id = par_id;
    mailbox.request.command = write ? acyclic_command::write : acyclic_command::read;
    mailbox.request.sequence++;
    std::copy_n(data.begin(), std::min(data.size(), sizeof(mailbox.request.data)), mailbox.request.data);
    // The length includes the four bytes ahead of the data, so 36 bytes of data are sent as 40.
    // The same four are taken off the response below.
    mailbox.request_length = static_cast<uint32_t>(data.size() + 4);
    mailbox.pending = 1;
    mailbox.ready = 0;
    cycle();
    const uint32_t length = mailbox.response_length - 4;
    return {mailbox.response.par_id, {mailbox.response.data, mailbox.response.data + length}};
}

void EmulatedDriveBench::boot(int axis)
{
    // The order matters, as commands are refused before the boot state is reached. The answers are
    // not looked at, so a failure shows only in what the test checks later.
    write(parid::system_change_boot_state, 24, axis);
    write(parid::simulation_command, 258, axis);
}

void EmulatedDriveBench::switch_on(int axis)
{
    boot(axis);
    write(parid::controller_command, 258, axis);
}
