/*
 * Brings up the cyclic data of a drive channel in steps and then keeps it running. Each call of
 * process_channel does the step that channel.setupState names: start, restoring controller
 * settings, checking the frames, wiring the selector byte, running. A step that has sent a
 * parameter list moves on to an answer state, and a later call looks at what the drive has
 * answered. When the network connection goes, the state falls back to the start, and a step that
 * fails leaves the error on both axes. The returned ChannelWork tells the caller where to go on.
 */
#include "frame/cyclic_data/packing.h"
#include "frame/cyclic_data/slots.h"
#include "frame/parameter_list.h"
#include "module/begin_hook/begin_hook.h"
#include "module/begin_hook/drive_restart.h"
#include "single_axis/position_records/further_encoder_record.h"
#include "single_axis/velocity_control/speed_controller.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include "error_numbers.h"
#include "function_block_ids.h"
#include "logbook.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace motion_library
{

namespace
{

constexpr float standard_cycle = 0.0004F; ///< s, of a drive's position controller
constexpr float slow_cycle = 0.0005F;
constexpr uint8_t frame_head = 2; ///< bytes before the values: counter and a spare one
constexpr uint8_t shortest_frame_to_drive = 4;
constexpr uint8_t monitor_bytes = 16;

// The entries share one error number, so the text tells them apart, and info carries a code where
// there is one.
void log(const char* text, uint32_t info = 0)
{
    ER_write_string(error::library_details, info, platform::severity::warning, 0, text);
}

/// What is wrong with the channel's frames.
void log_frames(const DRX40AXIS_typ& axis, const char* text)
{
    log(axis.head.name);
    log("POWERLINK configuration");
    log(text);
}

/// Sends a list of the hook, without the locks of the blocks: none can use the axis now.
class HookList
{
public:
    explicit HookList(McObj& object) : object_(object) {}

    // Entries go straight into the object's own list area from the first one on, so a new HookList
    // overwrites the list before it. The longest one built here has 18 entries: 11 for the speed
    // controller and 7 for the torque limiter.
    template <class Value>
    void set(uint16_t par_id, Value value)
    {
        par_entry_shadow& entry = object_.parArray.entry[count_++];
        // The width follows from the type of the value. Callers therefore name the type for a
        // literal, since a plain 0 would go out as an int. The assignment also puts the other
        // members back to their defaults, so nothing of an earlier list remains in the entry.
        entry = {.par_id = par_id, .width = sizeof(Value)};
        std::memcpy(entry.value, &value, sizeof(Value));
    }

    // True means only that the manager has accepted the list. The drive's answer comes later and
    // is read with list_answer.
    bool send()
    {
        DRX40AXIS_typ& axis = axis_of(object_);
        McObjParArray& header = object_.parArray.header;
        header.length = count_ * sizeof(par_entry_shadow);
        header.entries = object_.parArray.entry;
        header.tailCount = 0;
        header.flagWord = par_list_flag::tail_count;
        // These entries name no shadows. doubt_last_list passes over a list of this mode.
        header.mode = par_list_mode::library;
        // The header lies in the McObj and not in this short-lived HookList, so the address still
        // holds after the function has returned.
        axis.service.data_address = &header;
        return McNcaction(&axis, ncPAR_LIST, ncINIT, fb_id::MC_InitFunction) == action_status::accepted;
    }

private:
    McObj& object_;
    uint16_t count_ = 0;
};

// Returns false for a cycle mode that is not known here, and start_channel then fails the channel.
bool set_cycle_time(McNode& node, const DRX40AXIS_typ& axis)
{
    const nc_module& module = *node.ncModule;
    const bool emulated =
        axis.hw_info.drive_type == drive_type::emulated || axis.hw_info.drive_type == drive_type::simulated;
    switch (module.drive_cycle_mode) {
    case 0:
        // An emulated or simulated drive follows the network cycle, converted from µs to s: 2000
        // becomes 0.002. A real one has its fixed 0.0004.
        node.cycleTime = emulated ? static_cast<float>(module.network_cycle_us) / 1000000.0F : standard_cycle;
        return true;
    case 1: node.cycleTime = slow_cycle; return true;
    default: return false;
    }
}

/// The task class may run faster than the drive sends.
void set_cycle_divider(McMod& channel, const nc_module& module, uint8_t task_class)
{
    const uint32_t drive_period = module.multiplex_prescale * module.network_cycle_us;
    const uint32_t task_cycle = cycle_time_of(task_class);
    // Rounded up, so that the divided task cycle is not shorter than the drive's period. With a
    // prescale of 4 and a network cycle of 800 the period is 3200; a task cycle of 1000 gives
    // (3200 + 999) / 1000 = 4. start_channel has already turned away a task cycle of 0, which
    // would divide by zero.
    const uint32_t divider = drive_period <= task_cycle ? 1 : (drive_period + task_cycle - 1) / task_cycle;
    // The field has eight bits; without the limit 256 would become 0.
    channel.cyclic.cycleDivider = static_cast<uint8_t>(std::min<uint32_t>(divider, 255));
    channel.cyclic.dividerCountdown = channel.cyclic.cycleDivider;
}

// Leaves the state at setup_start until the network is initialised and the task class has a cycle
// time, so the next call tries again.
ChannelWork start_channel(McMod& channel, McNode& node, const nc_cyc_block& frames, const DRX40AXIS_typ& axis)
{
    // Goes back to 1 only on the way into setup_running.
    channel.setupMark = 0;
    if (axis.network.initialised == 0 || cycle_time_of(frames.from_drive.task_class) == 0)
        return ChannelWork::next_channel;
    if (!set_cycle_time(node, axis)) {
        channel.setupState = setup_failed;
        return ChannelWork::next_channel;
    }

    // Has to be found out before forget_channel_values, which resets the send channels. Afterwards
    // no parId would show that others receive from this channel, and their receivers would stay
    // marked as configured.
    const bool sends =
        std::ranges::any_of(channel.sendChannel, [](const auto& send) { return send.parId != 0; });
    if (sends)
        ClearMasterInInformation(channel);
    for (NetReceiveChannel& receive : channel.receiveChannel) {
        receive.configured = 0;
        receive.reserved = 0;
    }
    const bool restarted = axis.network.os_started == 1;
    // Locks are freed after every loss of the connection, remembered values go only when the drive
    // has restarted.
    free_channel_locks(channel);
    if (restarted)
        forget_channel_values(channel);
    // After a restart forget_saved_settings has just cleared these flags. They ask for a restore
    // only from a drive that has kept its changed limits.
    if (channel.realAxisObj->loadLimitFlags != 0) // whether or not the blocks were called meanwhile
        channel.restoreTorqueLimiter = 1;
    set_cycle_divider(channel, *node.ncModule, frames.from_drive.task_class);
    channel.setupState = setup_restore;
    return restarted ? ChannelWork::end_of_call : ChannelWork::next_channel;
}

// Only gain, integral time, prediction time and encoder parid come from the saved record; the
// monitor and filter entries have fixed values.
void restore_speed_controller(HookList& list, const SavedSpeedController& saved)
{
    // An index entry selects the place that the parid entry after it fills, so the two must stay
    // together and in this order.
    list.set<uint8_t>(parid::cyclic_monitor_index, 0);
    list.set<uint16_t>(parid::cyclic_monitor_parid, parid::position_controller_set_position);
    list.set<uint8_t>(parid::cyclic_monitor_index, 1);
    list.set<uint16_t>(parid::cyclic_monitor_parid, parid::position_controller_set_speed);
    list.set<uint16_t>(parid::current_filter3_type, 0);
    list.set<uint16_t>(parid::speed_set_current_filter3_parid_coefficient_c0, 0);
    list.set<uint16_t>(parid::speed_set_current_filter3_parid_coefficient_c1, 0);
    list.set(parid::speed_gain, saved.gain);
    list.set(parid::speed_integral_time, saved.integralTime);
    list.set(parid::position_prediction_time, saved.predictionTime);
    list.set(parid::position_controller_encoder_position_parid, saved.encoderParId);
}

// Needs no saved values: the limiter goes back to fixed sources. The mode comes last, after the
// parids that it works with.
void restore_torque_limiter(HookList& list)
{
    constexpr uint32_t standard_limits = 1;
    list.set(parid::torque_limiter_parid_stator_current, parid::feed_forward_stator_current);
    list.set<uint16_t>(parid::torque_limiter_parid_additiv_output_current, 0);
    list.set(parid::torque_limiter_parid_lim_t1_pos, parid::torque_limiter_max_acceleration_torque_positive);
    list.set(parid::torque_limiter_parid_lim_t1_neg, parid::torque_limiter_max_acceleration_torque_negative);
    list.set(parid::torque_limiter_parid_lim_t2_pos, parid::torque_limiter_max_deceleration_torque_positive);
    list.set(parid::torque_limiter_parid_lim_t2_neg, parid::torque_limiter_max_deceleration_torque_negative);
    list.set(parid::torque_limiter_mode, standard_limits);
}

/// Blocks that changed the drive's controller and then lost it leave this to the hook.
void restore_settings(McMod& channel)
{
    // Looks at both axes of the channel, since either may still be ending what went on before the
    // loss. The state stays, and the next call asks again.
    if (ends_lost_command(channel.realAxisObj[0]) || ends_lost_command(channel.realAxisObj[1]))
        return; // the axis may still need them
    if (channel.restoreSpeedCtrl == 0 && channel.restoreTorqueLimiter == 0) {
        channel.setupState = setup_check_frames;
        return;
    }
    HookList list(*channel.realAxisObj);
    if (channel.restoreSpeedCtrl != 0)
        restore_speed_controller(list, channel.savedSpeedController);
    if (channel.restoreTorqueLimiter != 0)
        restore_torque_limiter(list);
    // If the manager does not accept the list, the state stays at setup_restore and the next call
    // builds the list anew.
    if (list.send())
        channel.setupState = setup_restore_answer;
}

// A datapoint without a status does not count as failed, even if it is not created.
bool not_created(const nc_cyc_datapoint& data) { return data.created == 0 && data.status != 0; }

ChannelWork check_frames(McMod& channel, const nc_cyc_block& frames, const DRX40AXIS_typ& axis)
{
    CyclicDataArea& cyclic = channel.cyclic;
    const auto refuse = [&](const char* text) {
        log_frames(axis, text);
        channel.setupState = setup_failed;
        return ChannelWork::end_of_call;
    };

    // Four bytes leave two for values after the head, and the selector takes one of them.
    if (not_created(frames.to_drive) || frames.to_drive.length < shortest_frame_to_drive)
        return refuse("Cyc. data to drive < 4Byte?");
    cyclic.toDriveBytes = frames.to_drive.length - frame_head;

    if (not_created(frames.from_drive)) {
        log(axis.head.name);
        log("Cyc. data from drive error");
        channel.setupState = setup_failed;
        return ChannelWork::end_of_call;
    }
    // The comparison keeps the subtraction from wrapping: a length of 1 gives 0 and not a huge
    // number. A frame of 10 bytes gives 8.
    cyclic.fromDriveBytes = frames.from_drive.length > frame_head ? frames.from_drive.length - frame_head : 0;
    // No values from the drive is only reported; the set-up goes on.
    if (cyclic.fromDriveBytes == 0)
        log_frames(axis, "Cyc. data from drive off");

    // The length must be exactly 16; any other ends the set-up.
    if (frames.monitor.length != monitor_bytes)
        return refuse("Monitor data from drive reduced");

    // channel.cyclic outlives a lost connection and is reset only after a restart. A drive that
    // has kept running still has its selector wired and goes straight to setup_running.
    if (cyclic.cyclicConfigured != CyclicSetup::done) {
        cyclic.cyclicConfigured = CyclicSetup::running;
        channel.setupState = setup_selector;
    } else {
        channel.setupMark = 1;
        channel.setupState = setup_running;
    }
    return ChannelWork::next_channel;
}

/// The first byte to the drive selects the record of values that it sends next.
ChannelWork set_up_selector(McMod& channel, DRX40AXIS_typ& axis)
{
    McObj& object = *channel.realAxisObj;
    // Another request on the real axis has to end first; the state stays, and a later call tries
    // again.
    if (object.requestPending != 0)
        return ChannelWork::next_channel;
    CyclicDataArea& cyclic = channel.cyclic;
    const uint16_t error = CyclicWriteAlloc(&axis, parid::cyclic_from_drive_record_index, 1, nullptr,
                                            cyclic.selectorSlot, cyclic.selectorValid);
    if (error != 0) {
        log("Cyc. data to drive (info=code)", error);
        channel.setupState = setup_failed;
        return ChannelWork::end_of_call;
    }
    HookList list(object);
    list.set<uint8_t>(parid::cyclic_to_drive_index, cyclic.selectorSlot);
    list.set<uint16_t>(parid::cyclic_to_drive_parid, parid::cyclic_from_drive_record_index);
    // Set before sending and taken back at once when the manager does not accept the list.
    // Otherwise it stays until wait_for_selector has an answer.
    object.requestPending = 1;
    if (list.send())
        channel.setupState = setup_selector_answer;
    else
        object.requestPending = 0;
    return ChannelWork::next_channel;
}

void wait_for_selector(McMod& channel, const DRX40AXIS_typ& axis)
{
    const ListAnswer answer = list_answer(&axis);
    if (answer == ListAnswer::pending)
        return;
    // Any answer frees the axis for other requests, a refusal too.
    channel.realAxisObj->requestPending = 0;
    if (answer == ListAnswer::done) {
        channel.setupMark = 1;
        channel.cyclic.cyclicConfigured = CyclicSetup::done;
        channel.setupState = setup_running;
    } else {
        channel.setupState = setup_failed;
    }
}

void run_channel(McMod& channel, uint16_t index, nc_module& module)
{
    nc_channel_link& link = module.channel[index];
    for (int send = 0; send < send_channels; ++send) {
        if (link.coupling_lost[send] == 0)
            continue;
        // Repeated in each call for as long as the flag is set, so a coupling that its holder
        // confirms late is switched off again.
        channel.sendChannel[send].active = 0;
        if (channel.sendLock.count == 0) // else its holder may still enter this channel as confirmed
            link.coupling_lost[send] = 0;
    }
    // Frames of another task class are not processed here. The encoder positions are refreshed
    // after the data have been processed, not before.
    if (module.cyclic[index].from_drive.task_class == 0) {
        ProcessCyclicPlkData(index, *channel.realAxisObj->mcNode);
        refresh_encoder_positions(channel);
    }
}

/// Both axes of the channel show the error until the drive starts again.
void show_failure(McMod& channel)
{
    // The second object is the virtual axis, which bind_axes places directly behind the real one.
    for (McObj* object : {channel.realAxisObj, channel.realAxisObj + 1})
        object->initState = error::initialization_failed;
}

/// The frames that the set-up needs are gone.
bool connection_lost(const McMod& channel, const DRX40AXIS_typ& axis)
{
    // Relies on the order of the state values: those from setup_restore on need the connection,
    // while start_channel tests it for itself.
    return channel.setupState >= setup_restore && axis.network.initialised == 0;
}

/// Returns whether nobody gives the speed controller its set values any more. The drive would go on with the last ones, and no
/// other block may stop the axis.
bool velocity_control_is_left(const McMod& channel, const DRX40AXIS_typ& axis)
{
    return axis.network.initialised == 0 || is_left(channel.velocityControlLock, longest_pause);
}

/// The next movement needs the position controller.
void restore_left_speed_controller(McMod& channel, DRX40AXIS_typ& axis)
{
    McObj& object = *channel.realAxisObj;
    // The key is kept in the channel, so that later calls recognise the lock as their own and can
    // look for the answer.
    ParameterList list(&axis, channel.restoreListKey);
    // The list area is in use; the next call of watch_speed_controller tries again.
    if (!list)
        return;
    if (object.claim.fb_id == fb_id::MC_KQ_VelocityControl)
        object.claim.fb_id = 0; // it must not go on with its start if it is called again
    add_saved_controller(list, channel.savedSpeedController);
    list.send(ListKind::setup_no_shadows, fb_id::MC_InitFunction, with_drive_blocks);
}

/// Returns whether the velocity control that is left has the axis, or may yet get it.
bool has_velocity_control(const McMod& channel)
{
    // The axis state counts however long the block has been away. A mere claim counts only until
    // its lock has been unused for hold_is_lost_after.
    const McObj& object = *channel.realAxisObj;
    return object.axisState == state_velocity_control ||
           (object.claim.fb_id == fb_id::MC_KQ_VelocityControl &&
            !is_left(channel.velocityControlLock, hold_is_lost_after));
}

/// Looks after a speed controller that velocity control has changed. The cyclic data outlive a lost connection, and it stays
/// wired to the additive speed. An axis that is still under velocity control has to be switched off before it can do anything
/// else.
void watch_speed_controller(McMod& channel, DRX40AXIS_typ& axis)
{
    const bool left = velocity_control_is_left(channel, axis);
    // Done in each call and not just once, whatever becomes of the parameter list below.
    if (left) {
        clear_speed(&axis, speed_variable::set_speed);
        clear_speed(&axis, speed_variable::additive_speed);
    }
    if (holds(channel.realAxisObj->parArrayLock, channel.restoreListKey)) { // whoever has the axis by now
        if (list_answer(&axis) == ListAnswer::pending)
            return;
        // Without a connection the flag stays, and restore_settings sends the saved values when
        // the drive comes back without a restart.
        if (axis.network.initialised != 0) // a drive that has refused this would do so again
            channel.restoreSpeedCtrl = 0;
    } else if (left && channel.setupState == setup_running && axis.movement.subject == movement::none &&
               !has_velocity_control(channel)) {
        restore_left_speed_controller(channel, axis);
        return;
    }
    // Reached with an answer, but also when the conditions for a restore no longer hold, for
    // instance because the axis moves again.
    if (channel.restoreListKey != 0)
        unlockMcObjParArray(&axis, channel.restoreListKey); // also its place in line
}

} // namespace

// Goes through the receivers of all channels in the library and resets those whose source is one
// of the sender's two axes, found by address. Receivers of other masters keep their configuration.
void ClearMasterInInformation(const McMod& sender)
{
    const McList& list = *sender.realAxisObj->mcList;
    const DRX40AXIS_typ* masters[] = {&axis_of(sender.realAxisObj[0]), &axis_of(sender.realAxisObj[1])};
    for (int i = 0; i < list.channelCount; ++i) {
        McMod& channel = list.mods[i];
        // notAvailable has to be tested first: bind_axis sets it when the channel lacks an axis,
        // and ncObject may then be null.
        if (channel.notAvailable != 0 || channel.realAxisObj->ncObject->channel_present == 0)
            continue;
        for (NetReceiveChannel& receive : channel.receiveChannel) {
            if (receive.source != masters[0] && receive.source != masters[1])
                continue;
            receive.configured = 0;
            receive.reserved = 0;
        }
    }
}

ChannelWork process_channel(McMod& channel, uint16_t index)
{
    McObj& object = *channel.realAxisObj;
    if (object.ncObject == nullptr)
        return ChannelWork::next_node;
    if (channel.notAvailable != 0 || object.ncObject->channel_absent != 0)
        return ChannelWork::next_channel;
    DRX40AXIS_typ& axis = axis_of(object);
    McNode& node = *object.mcNode;
    const nc_cyc_block& frames = node.ncModule->cyclic[index];

    // The axis structure belongs to another object than the one bound at the start, so the channel
    // must not be set up with it.
    if (axis.head.nc_object != object.ncObject)
        channel.setupState = setup_failed;
    if (connection_lost(channel, axis)) {
        channel.setupState = setup_start;
        // The state that waited for the answer has been left, so nothing else here would clear the
        // flag.
        object.requestPending = 0;
    }
    // Runs in every set-up state and also without a connection, because the cyclic speeds have to
    // be cleared then too.
    if (channel.restoreSpeedCtrl != 0)
        watch_speed_controller(channel, axis);

    switch (channel.setupState) {
    case setup_start: return start_channel(channel, node, frames, axis);
    case setup_restore: restore_settings(channel); break;
    case setup_restore_answer:
        switch (list_answer(&axis)) {
        case ListAnswer::pending: break;
        case ListAnswer::done:
            // Only now, when the drive has confirmed them. If the connection breaks earlier, the
            // settings are still there for the next attempt.
            forget_saved_settings(channel);
            channel.setupState = setup_check_frames;
            break;
        default: channel.setupState = setup_failed; break;
        }
        break;
    case setup_check_frames: return check_frames(channel, frames, axis);
    case setup_selector: return set_up_selector(channel, axis);
    case setup_selector_answer: wait_for_selector(channel, axis); break;
    case setup_running: run_channel(channel, index, *node.ncModule); break;
    default: show_failure(channel); break;
    }
    return ChannelWork::next_channel;
}

} // namespace motion_library
