/*
 * Prepares the controller's broadcast frame on a POWERLINK interface for coupling drives. The
 * channel's place and length are asked from the driver, a buffer and a table of copies are
 * allocated, and then both task classes that may fill the frame are checked and given the kind of
 * their data points. An extended channel adds a time stamp to the entries, which calls for the
 * output timing of the task class. Errors are left in the record of the level where they arise; a
 * separate function passes them down to the data points.
 */
#include "network/interfaces/broadcast_channel.h"

#include "core/runtime/platform_functions.h"
#include "core/state/logbook_entries.h"
#include "error_numbers.h"
#include "network/interfaces/cycle_ratio.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

constexpr const char* channel_name = "DRX40_MC_BROADCAST";

// An extended channel accepts cycles where one is a multiple of the other: 800 and 400 fit, 800
// and 600 don't. A plain channel needs equal cycles.
bool cycles_fit(const nc_bcast_if& channel, const nc_bcast_tc& timing)
{
    return channel.extended ? has_integral_ratio(channel.cycle_us, timing.cycle_us)
                            : channel.cycle_us == timing.cycle_us;
}

void log_timing(const char* interface_name, const TaskClassTiming& timing)
{
    log_information(interface_name);
    const struct
    {
        const char* field;
        uint32_t value;
    } lines[] = {
        {"taskclass", timing.task_class},    {"synchron", timing.synchron},
        {"outTrigger", timing.out_trigger},  {"sys_cycle", timing.sys_cycle},
        {"pl_cycle", timing.pl_cycle},       {"tc_cycle", timing.tc_cycle},
        {"tc_outdelay", timing.tc_outdelay}, {"tc_tolerance", timing.tc_tolerance},
        {"minSkew", timing.min_skew},        {"maxSkew", timing.max_skew},
        {"minOutTime", timing.min_out_time}, {"maxOutTime", timing.max_out_time},
    };
    for (const auto& line : lines)
        log_information(log_text("TC_INFO: %s", line.field), line.value);
}

/// Time stamps need to know when the outputs of a task class leave the controller.
void read_timing(global_block& manager, const char* interface_name, nc_bcast_tc& record)
{
    const network_coupling_block& coupling = manager.network_coupling;
    // Without network time the driver isn't asked for any timing. Then just task class 1 with
    // synchronous output is accepted; class 2, for instance, gets the error with 2 as its
    // additional information.
    if (coupling.no_network_time) {
        if (record.task_class != 1 || !coupling.tc1_output_synchron)
            record.error = {0, error::extended_coupling_needs_tc1_output, record.task_class};
        return;
    }
    TaskClassTiming& timing = record.timing;
    // Clears old values and puts in the task class, which tells the driver whose timing is wanted.
    timing = {.task_class = record.task_class};
    const Status status = manager.powerlink.plAction(0, platform::pl_action::get_task_class_information,
                                                     &timing, sizeof timing);
    if (status != 0) {
        log_error(interface_name);
        log_error("plAction(GET_TC_INFO) (see info)", status);
        record.error = {0, error::powerlink_task_class_info_failed, status};
        return;
    }
    log_timing(interface_name, timing);
    // The moment of output may vary by less than the longer of both cycles. With cycles of 400 and
    // 800, output times from 100 to 700 give 600 and pass, while a spread of 800 is refused.
    const uint32_t spread = timing.max_out_time - timing.min_out_time;
    if (timing.tc_tolerance != 0)
        record.error = {0, error::extended_coupling_tolerance_not_zero, record.task_class};
    else if (spread >= std::max(timing.pl_cycle, timing.tc_cycle))
        record.error = {0, error::extended_coupling_out_time_differs, spread};
}

/// Kind and time source of a data point. The record stamps the entries itself when the outputs don't leave at a fixed
/// time of the cycle.
void choose_stamp(global_block& manager, const nc_bcast_if& channel, nc_bcast_tc& timing,
                  nc_bcast_tc::data_point& point, const uint32_t*& source, const uint32_t* task_time,
                  uint8_t stamp_bit)
{
    // A plain entry is the 8-byte value alone, so there is no time source.
    if (!channel.extended) {
        point.entry_size = broadcast_point::plain_entry;
        point.kind = broadcast_point::plain;
        source = nullptr;
        return;
    }
    // The 12 bytes are the 8-byte value followed by a 4-byte time stamp.
    point.entry_size = broadcast_point::stamped_entry;
    // With a fixed output time the time variable of the task is used directly. Otherwise the
    // source is the stamp in this record, which nw_coupling_timestamp_function sets, and the bit
    // of the class is noted in the mode. The source is a pointer, so the record must stay where it
    // is.
    if (timing.timing.min_out_time == timing.timing.max_out_time) {
        point.kind = broadcast_point::stamped_by_task;
        source = task_time;
    } else {
        point.kind = broadcast_point::stamped_by_record;
        source = &timing.time_stamp;
        manager.network_coupling.time_stamp_mode |= stamp_bit;
    }
}

void take_over(const nc_err_rec& error, nc_err_rec& lower)
{
    // Number 0 means no error, and it mustn't wipe out one that the lower level found itself.
    if (error.number != 0)
        lower = error;
}

} // namespace

// The channel's cycle and its extended flag are read on the way but not set here, so they must be
// filled in before. The cycles of the task classes have to be entered before their set-up compares
// them.
void nc_plk_if_init_MN_PRes(global_block& manager, uint8_t interface_index)
{
    nc_bcast_if& channel = manager.network_coupling.powerlink[interface_index];
    nc_extra_pxc_task& extra = manager.extra_emulation;
    nc_bcast_tc& own = channel.task_class[0];
    nc_bcast_tc& second = channel.task_class[1];
    own.task_class = manager.nc_task_class;
    own.cycle_us = manager.nc_cycle_us;
    second.task_class = extra.task.task_class;
    second.cycle_us = extra.cycle_us;

    // Takes at most 32 characters of the name.
    const log_text name("%.32s", manager.interfaces.powerlink[interface_index].name);
    nc_plk_if_MN_PRes_Channel_Init(manager, name, channel);
    // Without a buffer and a table the task classes aren't set up; the reason stands in the
    // channel.
    if (channel.error.number != 0 || nc_init_nwc_if_copy_rec_MN_PRes(channel))
        return;
    nc_plk_if_init_MN_PRes_taskclass(manager, name, channel, own, &manager.nc_time_stamp,
                                     network_coupling_block::stamp_nc_class);
    // Task class 0 means that there is no second task.
    if (second.task_class != 0)
        nc_plk_if_init_MN_PRes_taskclass(manager, name, channel, second, &extra.time_stamp,
                                         network_coupling_block::stamp_extra_class);
}

void nc_plk_if_MN_PRes_Channel_Init(global_block& manager, const char* interface_name, nc_bcast_if& channel)
{
    ChannelQuestion question{.device = interface_name, .channel = channel_name};
    if (manager.powerlink.plAction(0, platform::pl_action::get_channel_information, &question,
                                   sizeof question) == 0) {
        channel.attribute = question.attribute;
        // The driver counts in bits, the channel in bytes: an offset of 96 bits becomes 12.
        channel.offset = question.bit_offset / 8;
        channel.length = question.bit_length / 8;
        if (question.direction != frame_direction::output)
            channel.error = {0, error::broadcast_direction_not_output, 0};
        else if (nc_mem_alloc_and_clear(channel.length, reinterpret_cast<void**>(&channel.buffer)) != 0)
            channel.error = {0, error::broadcast_memory_failed, 0};
    }
    // Catches a failed question as well as an empty channel, provided the length was 0 beforehand.
    // It comes last and so replaces an error entered above.
    if (channel.length == 0)
        channel.error = {0, error::coupling_broadcast_not_configured, 0};
}

Failed nc_init_nwc_if_copy_rec_MN_PRes(nc_bcast_if& channel)
{
    // A remainder of the frame stays unused: 100 bytes hold 12 plain entries or 8 stamped ones, 96
    // bytes in both cases.
    channel.entry_count =
        channel.length / (channel.extended ? broadcast_point::stamped_entry : broadcast_point::plain_entry);
    if (nc_mem_alloc_and_clear(channel.entry_count * sizeof(copy_entry),
                               reinterpret_cast<void**>(&channel.table)) != 0) {
        channel.error = {0, error::broadcast_memory_failed, 0};
        return true;
    }
    channel.task_class[0].copies = channel.table;
    // Both task classes share one table. The first list begins at its start, while the pointer of
    // the second stands just behind the last entry and must be moved down before an entry is
    // written through it.
    channel.task_class[1].copies = channel.table + channel.entry_count;
    channel.task_class[1].table_allocated = 1;
    return false;
}

void nc_plk_if_init_MN_PRes_taskclass(global_block& manager, const char* interface_name, nc_bcast_if& channel,
                                      nc_bcast_tc& timing, const uint32_t* time_source, uint8_t stamp_bit)
{
    // Has to come before the data points, whose kind depends on the output times read here.
    if (channel.extended)
        read_timing(manager, interface_name, timing);
    // After an error the data points stay without a kind; the error itself is handed down
    // separately.
    if (timing.error.number != 0)
        return;
    nc_plk_if_init_brc_dp64(manager, channel, timing, time_source, stamp_bit);
    nc_plk_if_init_nw_coupling(manager, channel, timing, time_source, stamp_bit);
}

void nc_plk_if_init_brc_dp64(global_block& manager, const nc_bcast_if& channel, nc_bcast_tc& timing,
                             const uint32_t* time_source, uint8_t stamp_bit)
{
    if (!cycles_fit(channel, timing)) {
        // The error goes to this data point alone, and the flag tells which of the two cycle rules
        // was broken.
        timing.wide.error = {0, error::broadcast_point_cycle_times_incompatible, channel.extended};
        return;
    }
    choose_stamp(manager, channel, timing, timing.wide, timing.wide_time_source, time_source, stamp_bit);
    // Stays 0 unless the channel is extended and the task class is no faster than it: a class of
    // 800 on a channel of 400 gives 800, a class of 400 on a channel of 800 gives 0.
    timing.wide_cycle_us = channel.extended && timing.cycle_us >= channel.cycle_us ? timing.cycle_us : 0;
}

void nc_plk_if_init_nw_coupling(global_block& manager, const nc_bcast_if& channel, nc_bcast_tc& timing,
                                const uint32_t* time_source, uint8_t stamp_bit)
{
    if (!cycles_fit(channel, timing))
        timing.coupling.error = {0, error::coupling_cycle_times_incompatible, channel.extended};
    else
        choose_stamp(manager, channel, timing, timing.coupling, timing.coupling_time_source, time_source,
                     stamp_bit);
}

void copy_MN_PRes_init_error_to_lower_levels(nc_bcast_if& channel)
{
    // Goes from top to bottom, so an error of the channel reaches the data points in the same
    // pass. It replaces an error that the task class already had.
    for (nc_bcast_tc& timing : channel.task_class) {
        take_over(channel.error, timing.error);
        take_over(timing.error, timing.wide.error);
        take_over(timing.error, timing.coupling.error);
    }
}

} // namespace nc_manager
