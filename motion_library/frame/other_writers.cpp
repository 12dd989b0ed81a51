#include "frame/other_writers.h"

#include "frame/parameter_list.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include "actions.h"
#include "automat_values.h"
#include "block_parameter.h"
#include "drive_status.h"
#include "function_block_ids.h"
#include "parameter_ids.h"
#include "pool_parameters.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>
#include <span>

namespace motion_library
{

namespace
{

bool is_virtual(const McObj& object) { return &object != object.mcMod->realAxisObj; }

/// Returns whether the drive gives the states of its automat new limits with this value of the axis.
bool limits_states(const McObj& object, Slot slot)
{
    return is_virtual(object) ? slot == Slot::speed_pos || slot == Slot::accel_pos
                              : slot == Slot::max_speed_pos || slot == Slot::max_accel_pos;
}

void void_block_settings(CamCouplingShadows& couplings)
{
    for (RequestShadow* shadow : {&couplings.camDwell, &couplings.autoCamDwell, &couplings.camTransition}) {
        void_shadow(shadow->masterParId);
        void_shadow(shadow->endParId);
        void_shadow(shadow->startParId);
        void_shadow(shadow->exitPosition);
    }
    void_shadow(couplings.transitionSpeedParId);
    void_shadow(couplings.camIn.masterParId);
    void_shadow(couplings.camIn.exitPosition);
    void_shadow(couplings.camIn.leadInShift);
}

/// An automat's shadow has no value that would mean nothing. So the next coupling begins with a reset, and the shadows of the
/// user's data become unlikely ones.
void doubt_automat(McObj& object, Slot slot)
{
    CamAutParShadow& automat = object.automat;
    if (slot == Slot::automat_lock) {
        automat.lock = automat_lock::none;
        automat.wasLocked = true;
        return;
    }
    if (!has_own_data(object)) {
        object.coupling.programInDoubt = true;
        object.coupling.ratioInDoubt = 1;
    } else if (slot == Slot::automat_reset) {
        distrust_all(automat);
    } else {
        distrust_value(automat, slot);
    }
}

bool has_shadow(McMod& channel, uint16_t par_id)
{
    const std::optional<AxisFunction> function = function_of(par_id);
    McObj& object = channel.realAxisObj[function && function->of_virtual_axis];
    return (function && sets_automat(function->slot)) ||
           !shadow_of(object.shadow, object.startShadow, function, par_id).empty();
}

/// A value that others write, in one of the forms in which they may have it.
struct ForeignValue
{
    const void* place;
    size_t text_length = 0; ///< 0 = it is no text

    uint16_t as_number() const
    {
        uint16_t number = 0;
        const auto* text = static_cast<const char*>(place);
        if (text_length != 0)
            std::from_chars(text, text + text_length, number);
        else if (place != nullptr)
            std::memcpy(&number, place, sizeof(number));
        return number;
    }
};

// The bits of `writersInDrive` behind those of the event writers.
constexpr uint16_t sequence_of_axis = 1 << drive_block::first_library_instance;
constexpr uint16_t sequence_of_virtual_axis = sequence_of_axis << 1;

/// Returns the bit of the sequence that such a write starts, or 0.
uint16_t started_sequence(uint16_t par_id)
{
    switch (par_id) {
    case parid::sequence_init: return sequence_of_axis;
    case parid::vax_sequence_init: return sequence_of_virtual_axis;
    default: return 0;
    }
}

/// The user may have the drive write by itself: by a sequence that no block watches, or by an event writer. Nobody knows when that
/// does so, but only those matter that write a value with a shadow.
void note_writer_in_drive(McObj& through, uint16_t par_id, const ForeignValue& value)
{
    constexpr uint16_t first_event_writer = dfx::evwr::parid_output_value.base;
    McMod& channel = *through.mcMod;
    const uint16_t event_writer = par_id - first_event_writer;
    if (const uint16_t sequence = started_sequence(par_id)) {
        channel.writersInDrive |= sequence;
        channel.sequenceStart = p_nc_list->cycle_time_stamp;
    } else if (event_writer < drive_block::first_library_instance) {
        const uint16_t target = value.as_number();
        const uint16_t own_bit = 1 << event_writer;
        channel.writersInDrive &= ~own_bit;
        if (started_sequence(target) != 0 || has_shadow(channel, target))
            channel.writersInDrive |= own_bit;
    } else {
        return;
    }
    note_unknown_writes(through);
}

/// Marks shadows that the request may concern which has just been sent through the other axis, or by somebody else.
void mark(bool& written_by_others, McObj& through)
{
    through.foreignWriteKey = through.parArrayLock.key;
    written_by_others = true;
}

void note_number(McObj& through, uint16_t par_id, const ForeignValue& value)
{
    note_writer_in_drive(through, par_id, value);
    if (par_id == parid::start_homing || par_id == parid::vax_start_homing)
        announce_foreign_position(through.mcMod->realAxisObj[par_id == parid::vax_start_homing]);
    const std::optional<AxisFunction> function = function_of(par_id);
    McObj& object = through.mcMod->realAxisObj[function && function->of_virtual_axis];
    const bool of_automat = function && sets_automat(function->slot);
    if (&object == &through)
        return of_automat ? doubt_automat(object, function->slot) : note_entry(object, par_id, false);
    if (of_automat)
        mark(object.automatWrittenByOthers, through);
    else if (has_shadow(*object.mcMod, par_id))
        mark(object.writtenByOthers, through);
    if (function && limits_states(object, function->slot))
        distrust_limits(object.automat);
}

ForeignValue value_in(const void* entry, uint16_t mode)
{
    switch (mode) {
    case par_list_mode::address: return {static_cast<const par_entry_address*>(entry)->value};
    case par_list_mode::text9:
        return {static_cast<const par_entry_text9*>(entry)->text, sizeof(par_entry_text9::text)};
    case par_list_mode::text13:
        return {static_cast<const par_entry_text13*>(entry)->text, sizeof(par_entry_text13::text)};
    default: return {static_cast<const par_entry_value*>(entry)->value};
    }
}

/// Whatever the form of a user's list, its entries begin with the number. One with a wrong length may end anywhere.
void note_list(McObj& object)
{
    const McObjParArray& list = object.parArray.header;
    const uint8_t size = list_entry_size(list.mode);
    const uint32_t count = size != 0 && list.entries != nullptr ? list.length / size : 0;
    if (count > list_capacity)
        return note_unknown_writes(object);
    for (uint32_t i = 0; i < count; ++i) {
        const auto* entry = static_cast<const uint8_t*>(list.entries) + i * size;
        uint16_t par_id = 0;
        std::memcpy(&par_id, entry, sizeof(par_id));
        note_number(object, par_id, value_in(entry, list.mode));
    }
}

void note_service(McObj& object, uint16_t action)
{
    const nc_service_req& service = axis_of(object).service;
    const bool is_text = (action & action_flag::as_text) != 0;
    note_number(object, service.par_id,
                is_text ? ForeignValue{service.text, sizeof(service.text)}
                        : ForeignValue{service.data_address});
}

/// Forgets the sequences that the drive has finished. It shows some cycles late that it has begun one.
void forget_finished_sequences(const McObj& object)
{
    constexpr uint32_t delay = 50'000; // µs
    McMod& channel = *object.mcMod;
    if (channel.writersInDrive < sequence_of_axis || !has_passed(channel.sequenceStart, delay))
        return;
    const nc_object& nc = *object.ncObject;
    const uint32_t status = nc.module->channel[nc.channel].status_block->status_word;
    if ((status & drive_status::SEQUENCE_DONE) != 0)
        channel.writersInDrive &= ~sequence_of_axis;
    if ((status & drive_status::VAX_SEQUENCE_DONE) != 0)
        channel.writersInDrive &= ~sequence_of_virtual_axis;
}

/// Returns whether somebody may write any parameter of the axis at this moment.
bool others_write(const McObj& object)
{
    const auto writes = [&](const McObj& sender) {
        const ListLock& list = sender.parArrayLock;
        return request_is_open(sender.dataObjectLock) || sender.setupLock.count != 0 ||
               (&sender != &object && holds(list, sender.foreignWriteKey) && request_is_open(list));
    };
    forget_finished_sequences(object);
    const McObj* const axes = object.mcMod->realAxisObj;
    return writes(axes[0]) || writes(axes[1]) || object.mcMod->writersInDrive != 0;
}

/// Returns whether the mark was set. It stays while somebody writes.
bool take_mark(const McObj& object, bool& written_by_others)
{
    if (!written_by_others)
        return false;
    publish(written_by_others, false); // first: the begin hook may set it again at any moment
    if (others_write(object))
        written_by_others = true;
    return true;
}

} // namespace

bool writes_for_others(uint16_t subject, uint16_t action)
{
    switch (subject) {
    case ncSERVICE: return (action & ~(action_flag::as_text | action_flag::library)) == ncWRITE;
    case ncPAR_LIST: return action == ncINIT;
    case ncPAR_TABLE: return action == ncDOWNLOAD;
    case ncPAR_SEQUENCE: return action == ncINIT;
    default: return false;
    }
}

void note_written_by_others(McObj& object, uint16_t subject, uint16_t action)
{
    switch (subject) {
    case ncSERVICE: return note_service(object, action);
    case ncPAR_LIST: return note_list(object);
    default: return note_unknown_writes(object);
    }
}

void note_unknown_writes(McObj& object)
{
    for (McObj& axis : std::span(object.mcMod->realAxisObj, 2)) {
        mark(axis.writtenByOthers, object);
        mark(axis.automatWrittenByOthers, object);
    }
}

void note_entry(McObj& object, uint16_t par_id, bool with_shadow)
{
    const std::optional<AxisFunction> function = function_of(par_id);
    if (!with_shadow)
        std::ranges::fill(shadow_of(object.shadow, object.startShadow, function, par_id), std::byte{0xFF});
    if (function && limits_states(object, function->slot))
        distrust_limits(object.automat);
}

void void_doubtful_shadows(McObj& object)
{
    if (take_mark(object, object.writtenByOthers)) {
        void_shadow(object.shadow);
        void_shadow(object.startShadow);
    }
    bool& in_doubt = object.coupling.programInDoubt;
    if (take_mark(object, object.automatWrittenByOthers)) {
        void_block_settings(object.camCouplings);
        in_doubt = true;
    }
    // An automat that runs goes on with what it has, and is written anew when it stands.
    if (in_doubt && has_own_data(object) && object.axisState != state_cam_automat) {
        distrust_all(object.automat);
        in_doubt = false;
    }
}

bool has_own_data(const McObj& slave)
{
    return slave.autParFbId == fb_id::MC_KQ_InitAutData || slave.autParFbId == fb_id::MC_KQ_AutControl;
}

} // namespace motion_library
