// Reads the encoder of an axis: to begin its record after a homing, or to give it the position in the record.

#include "frame/read_list.h"
#include "single_axis/homing/home_steps.h"
#include "single_axis/position_records/axis_record.h"
#include "single_axis/position_records/encoder_range.h"

#include "parameter_ids.h"
#include "publish.h"

#include <cstddef>

namespace motion_library
{

namespace
{

Step prepare_restore(Home& home)
{
    // The offset is worked out once and kept, because restore() may run several times until the
    // drive accepts the start. restore_offset() also changes the values it computes from, so a
    // second run would not begin from the same record.
    home.object().endless.lastRefOffset = restore_offset(home.object());
    return home.go(restoring);
}

/// The axis stays where it is.
Step refuse_record(Home& home, const AxisLock& lock)
{
    // The caller's lock is still held here. The axis leaves homing and gives up the command before
    // the block reports the error.
    home.leave_homing(lock);
    home.release_command();
    return home.fail(error::permanent_variable_invalid);
}

} // namespace

// Tells the drive which encoder the following block read concerns; the data itself is fetched in
// read_encoder(). While the list is taken or the drive does not accept it, the state stays and the
// next call tries again.
Step select_encoder(Home& home)
{
    constexpr uint16_t of_position_controller = 0;
    ParameterList list = home.list();
    if (!list)
        return Step::wait;
    list.set(parid::abort_block_read, uint8_t{0}); // a lost connection may have left one open
    list.set(parid::encoder_index_position_data_block, of_position_controller);
    if (list.send(ListKind::setup_no_shadows, fb_id::MC_Home) != Sent::accepted)
        return Step::wait;
    return home.go(waiting_for_selection, Step::wait);
}

Step wait_for_selection(Home& home)
{
    switch (list_answer(&home.axis())) {
    case ListAnswer::pending: return Step::wait;
    case ListAnswer::done: return home.go(reading_encoder);
    default: return home.fail(error::parameter_list_failed);
    }
}

/// The block opens with its length and comes in segments of six bytes.
Step read_encoder(Home& home)
{
    AxisLock lock(home.block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = home.object();
    // The segments land directly in encData, so its members may be used only after
    // wait_for_encoder() has seen the answer. The length goes to singleParValue and is not
    // evaluated here.
    auto* data = reinterpret_cast<std::byte*>(&object.endless.encData);
    const uint16_t result = read_parameters(home.block.AxisLatch,
                                            {{parid::encoder_position_data_block, 0, object.singleParValue},
                                             {parid::read_block_segment, 0, data},
                                             {parid::read_block_segment, 0, data + 6},
                                             {parid::read_block_segment, 0, data + 12},
                                             {parid::read_block_segment, 0, data + 18},
                                             {parid::read_block_segment, 0, data + 24},
                                             {parid::read_last_block_segment, 0, data + 30}},
                                            fb_id::MC_Home);
    // Six segments of six bytes at offsets 0 to 30 make 36 bytes. With another size the read would
    // run past the structure or leave its end unfilled.
    static_assert(sizeof(EncoderData) == 36);
    return result == action_status::accepted ? home.go(waiting_for_encoder, Step::wait) : Step::wait;
}

Step wait_for_encoder(Home& home)
{
    const AxisLock lock(&home.axis());
    if (!lock)
        return Step::wait;
    const ListAnswer answer = list_answer(&home.axis());
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (answer != ListAnswer::done)
        return home.fail(error::drive_error);
    home.release_list();
    McObj& object = home.object();
    // Scaling has to come before the branch below, since both the restore offset and the new
    // record are computed from the range and fraction that it sets.
    if (!scale_encoder(object))
        return home.fail(error::homing_not_possible);
    if (home.restores())
        return take_stored_fraction(object.endless.found) ? prepare_restore(home) : refuse_record(home, lock);
    relate_to_encoder(object);
    publish(object.endless.newPosition, position_related);
    return hand_over(home, lock);
}

// The conditions are checked before the command is taken, so a call that waits or fails here
// leaves the command where it was.
Step begin_restore(Home& home)
{
    const ParameterList locks = home.list();
    if (!locks)
        return Step::wait;
    if (home.object().axisState > state_standstill)
        return home.fail(error::movement_not_allowed);
    if (!home.has_no_followers())
        return Step::wait;
    if (is_record_behind(home.object()))
        return Step::wait;
    if (!load_record(home.object()))
        return home.fail(error::permanent_variable_invalid);
    home.take_command(locks);
    // Without an encoder there is nothing to select, read or scale; restore_offset() then returns
    // the recorded position itself.
    return has_encoder(home.axis()) ? home.go(selecting_encoder) : prepare_restore(home);
}

/// The encoder itself knows the position, all but the offset. An axis without one is put there.
Step restore(Home& home)
{
    if (!home.ready(check::ready))
        return Step::wait;
    DRX40AXIS_typ& axis = home.axis();
    AxisLock lock(&axis);
    if (!lock)
        return Step::wait;
    McObj& object = home.object();
    axis.homing.position = object.endless.lastRefOffset;
    set_homing_method(axis, has_encoder(axis) ? homing_mode::absolute_encoder : homing_mode::direct);
    if (McNcaction(&axis, ncHOMING, ncSTART, fb_id::MC_Home) != action_status::accepted)
        return Step::wait;
    // Set only once the drive has accepted the start. Until then each call repeats the step with
    // the same lastRefOffset.
    object.endless.newPosition = position_related;
    return home.go(homing);
}

} // namespace motion_library
