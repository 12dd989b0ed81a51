// The life of the position compensation: its curves are computed, saved and downloaded one after the other, the negative
// one first; then the drive is told to use them, and its status is watched until `Enable` falls.

#include "cam/compensation/compensation_settings.h"
#include "cam/profiles/cam_objects.h"
#include "cam/profiles/cam_transfers.h"
#include "frame/block_frame.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/read_list.h"
#include "frame/unit_conversion.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <cmath>
#include <cstring>
#include <utility>

namespace motion_library
{
namespace
{

using Call = BlockCall<Compensation>;

/// The set-up of the cyclic status has the states of `cyclic_setup`.
enum CompensationState : uint8_t
{
    // The numbers below are left to the states of `cyclic_setup`, which `step` handles in its
    // `default` branch. The order matters as well: `must_leave` compares numbers, so a new state
    // belongs before `switching_off` if a falling `Enable` may end it.
    finding_curve = 11,
    saving,
    save_sent,
    downloading,
    download_sent,
    calculated,
    reading_encoder_parameter,
    read_sent,
    switching_on,
    on_sent,
    waiting_for_status,
    watching,
    switching_off,
    off_sent,
    waiting_for_last_status,
    running_out
};

/// What the drive reports of its compensation.
namespace drive_state
{
// The one status that lets the block return to idle after switching off.
constexpr uint16_t off = 0;
// From here to `last_running` the output `Active` is set: a status of 5 leaves it false, 7 makes
// it true.
constexpr uint16_t first_running = 6;
constexpr uint16_t last_running = 8;
constexpr uint16_t failed = 9;
} // namespace drive_state

// The lowest index a download may take; the highest is `cam_profiles`.
constexpr uint8_t first_curve_index = 16;
constexpr uint16_t curve_version = 0x1000;

// `CurveInWork` starts at the number of curves and is lowered before use, so this is valid only
// after `next_curve` has chosen one.
Compensation::Curve& curve_in_work(Call& call) { return call.kept.Curves[call.kept.CurveInWork]; }

// Copies the inputs once per start, so that changes made by the user while curves are computed or
// downloaded have no effect until the next start.
void latch_inputs(Compensation& block)
{
    auto& kept = block.Internal;
    kept.Parameters = block.Parameters;
    kept.CalculateOnly = block.CalculateOnly;
    // The assignment also resets the members that are not named, among them the curve's name, so
    // the names have to be copied afterwards.
    kept.Curves[positive_curve] = {.givenStart = block.StartPosition};
    // Only a shifted compensation has a start of its own for the negative direction; otherwise
    // both curves begin at the same place.
    kept.Curves[negative_curve] = {.givenStart = is_shifted(kept.Parameters) ? block.NegativeStartPosition
                                                                             : block.StartPosition};
    std::memcpy(kept.Curves[positive_curve].name, block.DataObjectName, sizeof block.DataObjectName);
    std::memcpy(kept.Curves[negative_curve].name, block.NegativeDataObjectName,
                sizeof block.NegativeDataObjectName);
}

/// Goes on to the next curve, or to what comes after the last.
Step next_curve(Call& call)
{
    auto& kept = call.kept;
    // With two curves the counter goes from 2 to 1 and then to 0, which makes two rounds through
    // `finding_curve`. With none, the block goes straight on.
    if (kept.CurveInWork > 0) {
        --kept.CurveInWork;
        return call.go(finding_curve);
    }
    // Nothing has been sent to the drive in this mode, so the lock is given back at once and
    // another instance can use it while this one rests in `calculated`.
    if (kept.CalculateOnly) {
        call.block.Info.Calculated = true;
        UnlockSemaphore(call.object().mcMod->compensationLock, kept.CompensationLockKey);
        return call.go(calculated);
    }
    // The encoder's parameter is needed only when curves exist and are driven by the encoder
    // position. All other cases go directly to the set-up of the cyclic status.
    const bool by_encoder = kept.Parameters.PositionSource == deviation_source::encoder_position;
    return by_encoder && curve_count(kept.Parameters) > 0 ? call.go(reading_encoder_parameter)
                                                          : call.go(cyclic_setup::read);
}

Step begin(Call& call, Compensation& block)
{
    // Cleared before any check can fail, because `step` and `must_switch_off` decide by it whether
    // there is something to undo in the drive.
    call.kept.SwitchedOn = false;
    block.Info = {};
    if (!is_real(call.axis()))
        return call.fail(error::axis_type_not_supported);
    if (!call.axis_initialised())
        return Step::wait;
    // A taken lock is an error and not a reason to wait: the holder may keep it as long as it is
    // enabled.
    if (!LockSemaphore(call.object().mcMod->compensationLock, call.kept.CompensationLockKey))
        return call.fail(error::block_already_active);
    latch_inputs(block);
    // Checks the latched copy, which is what all later states work with.
    if (!are_valid(call.kept.Parameters))
        return call.fail(error::input_parameter_invalid);
    // One more than the index of the first curve, since `next_curve` lowers it first.
    call.kept.CurveInWork = curve_count(call.kept.Parameters);
    return next_curve(call);
}

/// Notes where the curve in work lies, and goes to a state that sends it on. `start` is in drive units.
Step take_curve(Call& call, const CamProfileData& profile, float start, uint8_t next_state)
{
    // The drive gets a whole number: 2499.6 becomes 2500. A start that does not fit 32 bits is
    // refused as a wrong input.
    if (!to_dint(std::round(start), curve_in_work(call).start))
        return call.fail(error::input_parameter_invalid);
    // The outputs are in user units and come from the start before rounding, so they may differ
    // from the drive's value by a fraction of a unit.
    const float reciprocal = call.object().modulo.reciprocal;
    MechPosDevCompInfo& info = call.block.Info;
    (call.kept.CurveInWork == positive_curve ? info.StartPosition : info.NegativeStartPosition) =
        start * reciprocal;
    // Stays 0 for a compensation that is not cyclic, as `begin` has cleared `Info`.
    if (call.kept.Parameters.Cyclic)
        info.MasterPeriod = static_cast<float>(profile.master_period) * reciprocal;
    return call.go(next_state);
}

Step find_curve(Call& call)
{
    const Compensation::Curve& curve = curve_in_work(call);
    const CamProfileData* stored = nullptr;
    // There are three outcomes: a missing name means that the curve must be computed, 0 means that
    // a stored one is used, and any other value is passed on as the error.
    const uint16_t look_up = getCamProfileDataAddress(curve.name, stored);
    if (look_up != error::cam_name_missing) {
        // An existing curve leaves nothing to calculate, so this mode accepts only names that are
        // not yet in use.
        if (call.kept.CalculateOnly)
            return call.fail(error::input_parameter_invalid);
        if (look_up != 0)
            return call.fail(look_up);
        // The given start is in user units: 2.5 with 1000 units becomes 2500. A stored curve needs
        // no saving.
        return take_curve(call, *stored, curve.givenStart * static_cast<float>(call.object().modulo.units),
                          downloading);
    }

    // Held until the function returns, so the whole calculation runs under it. If it is taken, the
    // state stays and the look-up is repeated in the next call.
    const EquationLock lock;
    if (!lock)
        return Step::wait;
    float start = 0;
    if (const uint16_t failure = calculate_curve(lock, call.block, start))
        return call.fail(failure);
    // A curve without a name cannot be saved and is downloaded straight from `Profile`.
    return take_curve(call, call.kept.Profile.head, start, curve.name[0] != '\0' ? saving : downloading);
}

Step save_curve(Call& call)
{
    if (!IsGlobalPointerAvailable(ncDATA_MODULE_SERVICE))
        return call.fail(error::initialization_failed);
    const bool sent = send_cam_save(call.kept.DataModuleLockKey, curve_in_work(call).name,
                                    call.kept.Profile.head, curve_version, call.fb_id());
    return sent ? call.go(save_sent, Step::wait) : Step::wait;
}

Step after_save(Call& call)
{
    // While the answer is pending the state stays, so the name and the profile handed to the
    // service remain in place until it has finished.
    const SaveAnswer answer = take_cam_save_answer(call.kept.DataModuleLockKey);
    if (answer.state != ServiceAnswer::done)
        return answer.state == ServiceAnswer::pending ? Step::wait : call.fail(error::drive_error);
    MechPosDevCompInfo& info = call.block.Info;
    (call.kept.CurveInWork == positive_curve ? info.Ident : info.NegativeIdent) = answer.ident;
    return call.go(downloading);
}

Step download_curve(Call& call)
{
    // Without a download the curve is finished here, after it has been saved if it has a name.
    if (call.kept.CalculateOnly)
        return next_curve(call);
    const char* name = curve_in_work(call).name;
    // Both curves use the one buffer `Profile`. This is why a curve is downloaded completely
    // before the next is computed; a calculation started earlier would overwrite the data still
    // being sent.
    const CamDownload download = {.name = name[0] != '\0' ? name : nullptr,
                                  .profile = &call.kept.Profile.head,
                                  .first_index = first_curve_index,
                                  .last_index = cam_profiles,
                                  .listed_as =
                                      call.kept.CurveInWork == positive_curve ? "pbc_pos" : "pbc_neg"};
    // `later` keeps the state for another try, while any other refusal ends the block with an
    // error.
    switch (send_cam_download(&call.axis(), call.kept.DataObjectLockKey, download, call.fb_id())) {
    case DownloadStart::accepted: return call.go(download_sent, Step::wait);
    case DownloadStart::later: return Step::wait;
    default: return call.fail(error::cam_download_failed);
    }
}

Step after_download(Call& call)
{
    // The index is stored with its own curve, since both downloads are over before the drive is
    // told to use either.
    switch (
        take_cam_download_answer(&call.axis(), call.kept.DataObjectLockKey, curve_in_work(call).camIndex)) {
    case ServiceAnswer::pending: return Step::wait;
    case ServiceAnswer::done: return next_curve(call);
    default: return call.fail(error::cam_download_failed);
    }
}

Step read_encoder_parameter(Call& call)
{
    const bool sent = send_read_list(
        &call.axis(), call.kept.ListLockKey,
        {{parid::position_controller_encoder_position_parid, 0, &call.kept.EncoderParID}}, call.fb_id());
    return sent ? call.go(read_sent, Step::wait) : Step::wait;
}

Step set_up_status(Call& call)
{
    auto& kept = call.kept;
    CyclicReadRequest request = read_request(call);
    request.entry[0] = {
        .parId = parid::backlash_status, .size = sizeof(uint16_t), .valueOffset = &kept.StatusOffset};
    // `set_up_reading` works through several states and goes to `switching_on` at its end. The
    // comparison of the state below catches that one call, so completion is reported once and not
    // again when `watching` returns to `switching_on`.
    const Step step = set_up_reading(call, request, switching_on);
    if (kept.State == switching_on)
        call.report(MC_TRC_FB_DONE);
    return step;
}

Step switch_on(Call& call)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // Noted anew at every switching on, as the reference against which `curves_are_displaced`
    // compares later.
    call.kept.Period = present_period(call.object());
    if (const Booking booking = add_switching_on(list, call.block); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    const Step step = call.send(list, ListKind::setup_no_shadows, on_sent, with_drive_blocks);
    // Only adds and does not clear. When a running compensation is switched on again and the list
    // has to wait, the flag must stay true, or a falling `Enable` would lead to idle with the
    // compensation still on in the drive.
    call.kept.SwitchedOn |= call.kept.State == on_sent;
    return step;
}

/// Returns whether the periods of the axis begin elsewhere than those of the curves, since it has been homed.
bool curves_are_displaced(Call& call)
{
    const McObj& axis = call.object();
    auto& kept = call.kept;
    // The remaining work is needed only for a cyclic compensation on a periodic axis whose
    // position reference has changed since it was noted.
    if (!kept.Parameters.Cyclic || axis.modulo.period == 0 || is_current(kept.Period.mark, axis))
        return false;
    // Stores the new period while comparing, so each homing is judged once.
    const int32_t before = std::exchange(kept.Period, present_period(axis)).base;
    // A shift by whole periods changes nothing: with a period of 3600, a base going from 1000 to
    // 4600 gives 0, one going to 1500 gives 500 and calls for switching on again. The cast keeps
    // the remainder signed, so a shift of -3600 gives 0 too.
    return (kept.Period.base - before) % static_cast<int32_t>(axis.modulo.period) != 0;
}

Step switch_off(Call& call)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    add_switching_off(list);
    const Step step = call.send(list, ListKind::setup_no_shadows, off_sent, with_drive_blocks);
    // Stays true as long as the list could not be sent and the state is unchanged.
    call.kept.SwitchedOn = call.kept.State == switching_off;
    return step;
}

/// The status that the controller has when a list is done may be from before it.
Step after_switching(Call& call, uint8_t next_state)
{
    // Renewed in each call until the list is done, so the mark left behind is from the call that
    // saw it finish. `await_new_status` then waits until all cyclic records have been served after
    // that mark.
    call.kept.CyclicMark = cyclic_mark(&call.axis());
    return call.after_list(next_state, error::drive_error);
}

Step await_new_status(Call& call, uint8_t next_state)
{
    return every_record_served(&call.axis(), call.kept.CyclicMark) ? call.go(next_state) : Step::wait;
}

Step watch_status(Call& call)
{
    const auto status = cyclic_value<uint16_t>(&call.axis(), parid::backlash_status, call.kept.StatusOffset);
    if (!status)
        return call.fail(error::connection_lost);
    // Tested before the branch for `running_out`, so a failure while switching off is reported as
    // well.
    if (*status == drive_state::failed)
        return call.fail(error::drive_error);
    if (call.kept.State == running_out)
        return *status == drive_state::off ? call.go(idle_state) : Step::wait;
    call.block.Active = *status >= drive_state::first_running && *status <= drive_state::last_running;
    return Step::wait;
}

/// Returns whether `Enable` has fallen in a state that can be left. A set-up of cyclic data is seen to its end.
bool must_leave(const Call& call)
{
    const uint8_t state = call.kept.State;
    // Below this range the block is idle or sets up cyclic data; from `switching_off` on it is
    // already leaving, and a jump would send the list again.
    return !call.enabled() && state >= finding_curve && state < switching_off;
}

/// After a lost drive the compensation may be another instance's.
bool must_switch_off(const Compensation& block)
{
    // A key of 0 means that the lock is no longer held, and switching off could then stop a
    // compensation that belongs to its new holder.
    return block.Internal.SwitchedOn && block.Internal.CompensationLockKey != 0;
}

Step step(Call& call, Compensation& block)
{
    // Comes before the state is handled. If the drive has been told to compensate, it must be
    // switched off first; before that, the block can go idle directly.
    if (must_leave(call))
        return call.kept.SwitchedOn ? call.go(switching_off) : call.go(idle_state);

    switch (call.kept.State) {
    case idle_state: return begin(call, block);
    case finding_curve: return find_curve(call);
    case saving: return save_curve(call);
    case save_sent: return after_save(call);
    case downloading: return download_curve(call);
    case download_sent: return after_download(call);
    // Rests here with its results until `Enable` falls, which `must_leave` notices.
    case calculated: return Step::wait;
    case reading_encoder_parameter: return read_encoder_parameter(call);
    case read_sent: return call.after_list(cyclic_setup::read, error::drive_error);
    default: return set_up_status(call);
    case switching_on: return switch_on(call);
    case on_sent: return after_switching(call, waiting_for_status);
    case waiting_for_status: return await_new_status(call, watching);
    // Switching on again sends the curves' settings for the new period without downloading the
    // curves a second time.
    case watching: return curves_are_displaced(call) ? call.go(switching_on) : watch_status(call);
    case switching_off: return switch_off(call);
    case off_sent: return after_switching(call, waiting_for_last_status);
    // After an error the block halts here and does not wait for the drive's status. A normal stop
    // goes on to `running_out` until the drive reports that it is off.
    case waiting_for_last_status:
        return call.halts_for_error() ? call.halted() : await_new_status(call, running_out);
    case running_out: return watch_status(call);
    }
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_MechPosDeviationComp(MC_KQ_MechPosDeviationComp_typ* block)
{
    // A falling `Enable` is left to `step`. After an error, `must_switch_off` decides whether the
    // block enters the same path at `switching_off`.
    run_block(*block,
              {.fb_id = fb_id::MC_KQ_MechPosDeviationComp,
               .on_disable = OnDisable::own_way,
               .halt_state = switching_off,
               .must_halt = must_switch_off},
              step);
    // The results are valid only while the block is in use, so they are cleared once it has ended.
    if (has_ended(*block))
        block->Info = {};
}
