/*
 * Answers whether a block may use its axes now, by reading the axis structures and the library's
 * records behind them. `axisValid` has to come first for a newly named axis, because the later
 * checks follow its object pointers without testing them again. `CheckFunctSingle` and
 * `CheckFunctMulti` combine `initDone` with the small predicates: false means that the block has
 * to ask again, true that `errorId` holds the result.
 */
#include "frame/axis_checks.h"

#include "state/library_records.h"
#include "state/library_state.h"

#include "actions.h"
#include "error_numbers.h"

namespace motion_library
{

namespace
{

// Gives 0 both for "not yet" and for "finished". `CheckFunctMulti` asks here a second time; an
// axis that has finished between the two looks then counts as not yet ready, instead of 1 being
// shown as an error.
uint16_t not_initialised(const DRX40AXIS_typ* axis)
{
    const uint16_t result = initDone(axis);
    return result == init_finished ? 0 : result;
}

/// The user program may go on naming its own structure while the test tool works on a copy.
bool belongs_to(const nc_object& object, const nc_user_head& structure)
{
    return object.user_structure == &structure ||
           (object.exclusive != 0 && object.other_structure == &structure);
}

// An axis that is not real passes. For a real one every value but 1 counts as off, whereas
// `check::controller_off` accepts only 0.
bool switched_off(const DRX40AXIS_typ& axis) { return is_real(axis) && axis.controller.on != 1; }

// An axis whose software limits are ignored needs no homing to pass.
bool not_homed(const DRX40AXIS_typ& axis)
{
    return is_real(axis) && axis.homing.homed != 1 && object_of(&axis).plcopen.swLimitsIgnored == 0;
}

bool switched_on(const DRX40AXIS_typ& axis) { return object_of(&axis).axisState > state_without_power(axis); }

bool channel_lost(const DRX40AXIS_typ& axis, uint8_t channel)
{
    return object_of(&axis).mcMod->sendChannel[channel].active != 1;
}

} // namespace

bool axisValid(const DRX40AXIS_typ* axis, const DRX40AXIS_typ* latched_axis, uint16_t& error)
{
    error = 0;
    if (axis == nullptr || axis == all_axes()) {
        error = error::axis_invalid;
    } else if (p_nc_list == nullptr || p_mc_list == nullptr) {
        error = error::initialization_failed;
    } else if (axis != latched_axis) {
        // The order matters: `object` is tested for null before `self` is read, and `mc_obj`
        // before `object_of` leads on to `mcMod`. The latched axis skips all this, but not the
        // tests above for a null axis and a library that is not there.
        const nc_object* object = axis->head.nc_object;
        if (object == nullptr)
            error = error::axis_structure_invalid;
        else if (object->self != object || !belongs_to(*object, axis->head) ||
                 object->kind != nc_object_kind::nc)
            error = error::axis_invalid;
        else if (initError != 0)
            error = error::initialization_failed;
        else if (object->mc_obj == nullptr || object->channel_absent != 0 ||
                 object_of(axis).mcMod->notAvailable != 0)
            error = error::axis_invalid;
    }
    return error == 0;
}

bool axesLinkable(const DRX40AXIS_typ* a, const DRX40AXIS_typ* b)
{
    if (a == nullptr || b == nullptr)
        return false;
    // Off CAN, the second axis is not looked at. On CAN both need the same interface: indexes 1
    // and 2 give false.
    if (a->head.interface_type != interface_type::can)
        return true;
    return b->head.interface_type == interface_type::can &&
           a->head.interface_index == b->head.interface_index;
}

bool on_one_drive_channel(const DRX40AXIS_typ* a, const DRX40AXIS_typ* b)
{
    const nc_user_head& x = a->head;
    const nc_user_head& y = b->head;
    return x.interface_type == y.interface_type && x.interface_index == y.interface_index &&
           x.node == y.node && x.channel == y.channel;
}

uint16_t initDone(const DRX40AXIS_typ* axis)
{
    const McObj& object = object_of(axis);
    // `axis_invalid` serves as the lower bound of the error numbers; smaller values of `initState`
    // are no errors. An error wins even when `initDone` is set.
    if (object.initState >= error::axis_invalid)
        return object.initState;
    return object.initDone != 0 ? init_finished : init_not_yet;
}

bool CheckFunctSingle(CheckFunctRequest& request)
{
    const DRX40AXIS_typ& axis = *request.latchedAxis;
    // The condition is passed as a function, so that it is evaluated only when its flag is set. A
    // true result ends the `||` chain below, which is how `errorId` keeps the first failure.
    const auto fails = [&](uint32_t flag, auto condition, uint16_t error) {
        if ((request.flags & flag) == 0 || !condition())
            return false;
        request.errorId = error;
        return true;
    };

    request.errorId = 0;
    if (fails(
            check::axis_unchanged, [&] { return request.axis != request.latchedAxis; }, error::axis_changed))
        return true;
    if ((request.flags & check::initialised) != 0) {
        // `init_not_yet` is 0, so it leaves `errorId` at 0 and returns false, while an error
        // number returns true. Either way the conditions below are not tested.
        const uint16_t result = initDone(&axis);
        if (result != init_finished) {
            request.errorId = result;
            return result != init_not_yet;
        }
    }
    // clang-format off
    fails(check::controller_on, [&] { return switched_off(axis); }, error::controller_off) ||
    fails(check::homed, [&] { return not_homed(axis); }, error::axis_not_homed) ||
    fails(check::not_switched_on, [&] { return switched_on(axis); }, error::axis_state_not_allowed) ||
    fails(check::not_virtual, [&] { return is_virtual(axis); }, error::axis_type_not_supported) ||
    fails(check::controller_off, [&] { return axis.controller.on != 0; }, error::axis_state_not_allowed) ||
    fails(check::no_movement, [&] { return axis.movement.subject != movement::none; }, error::axis_state_not_allowed) ||
    fails(check::no_homing, [&] { return axis.movement.subject == ncHOMING; }, error::axis_state_not_allowed) ||
    fails(check::input1_unchanged, [&] { return request.newValue1 != request.oldValue1; }, error::input_changed_while_enabled) ||
    fails(check::input2_unchanged, [&] { return request.newValue2 != request.oldValue2; }, error::input_changed_while_enabled) ||
    fails(check::input3_unchanged, [&] { return request.newValue3 != request.oldValue3; }, error::input_changed_while_enabled) ||
    fails(check::send_channel_active, [&] { return channel_lost(axis, request.channelIndex); }, error::cyclic_transfer_aborted);
    // clang-format on
    return true;
}

bool CheckFunctMulti(CheckFunctMultiRequest& request)
{
    const uint32_t flags = request.flags;
    request.errorId = 0;

    if ((flags & check::master_unchanged) != 0) {
        // Without a master the slave stands in for it, so a block that names only a master
        // parameter does not count as changed.
        const DRX40AXIS_typ* master = request.master != nullptr ? request.master : request.latchedSlave;
        if (request.masterParId != request.latchedMasterParId)
            request.errorId = error::master_parid_changed;
        else if (master != request.latchedMaster)
            request.errorId = error::axis_changed;
    }
    if (request.errorId == 0 && (flags & check::slave_unchanged) != 0 &&
        request.slave != request.latchedSlave)
        request.errorId = error::axis_changed;
    // Changed inputs are reported even while an axis is not initialised yet.
    if (request.errorId != 0)
        return true;

    const DRX40AXIS_typ* master =
        request.latchedMaster != nullptr ? request.latchedMaster : request.latchedSlave;
    const DRX40AXIS_typ& slave = *request.latchedSlave;
    for (const auto& [flag, axis] : {std::pair{check::master_initialised, master},
                                     std::pair{check::slave_initialised, request.latchedSlave}}) {
        if ((flags & flag) != 0 && initDone(axis) != init_finished) {
            request.errorId = not_initialised(axis);
            return request.errorId != 0;
        }
    }

    // The last of these tests spares a master on the slave's own drive channel, so an inactive
    // send channel ends only couplings between different channels.
    if ((flags & check::slave_controller_on) != 0 && switched_off(slave))
        request.errorId = error::controller_off;
    else if ((flags & check::slave_homed) != 0 && not_homed(slave))
        request.errorId = error::axis_not_homed;
    else if ((flags & check::send_channel_active) != 0 && !on_one_drive_channel(master, &slave) &&
             channel_lost(*master, request.channelIndex))
        request.errorId = error::cyclic_transfer_aborted;
    return true;
}

bool is_lost(const DRX40AXIS_typ* axis)
{
    // An axis in `state_none` has not been up yet and so is not lost. Any other state without a
    // network connection means that the drive has gone.
    return axis != nullptr && axis->network.initialised == 0 && object_of(axis).axisState != state_none;
}

} // namespace motion_library
