// MC_WriteParameter and MC_WriteBoolParameter. A setting of the library takes effect at once. A parameter of the drive goes
// out as a list, and only when the drive has taken it do the library and the axis structure follow.

#include "axis_parameters.h"
#include "parid_transfer.h"

#include "frame/block_frame.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <limits>
#include <optional>

namespace motion_library
{

namespace
{

namespace number = plcopen_parameter;

using WriteCall = BlockCall<MC_WriteParameter_typ>;

// A setting of the library ends in `writing`; `waiting` is for a list that is on its way to the
// drive.
constexpr uint8_t writing = 1;
constexpr uint8_t waiting = 2;

/// Returns the choice to which the value rounds.
std::optional<uint8_t> one_of(std::initializer_list<uint8_t> choices, float value)
{
    // Halves round away from zero: 2.4 gives 2 and 2.5 gives 3. A NaN equals no choice and is
    // refused with the rest.
    const auto* found = std::ranges::find(choices, std::round(value));
    return found != choices.end() ? std::optional(*found) : std::nullopt;
}

// ---- Settings of the library

Step set_mode(WriteCall& call, uint8_t& mode, std::initializer_list<uint8_t> choices)
{
    // `mode` is untouched until the choice is found, so a refused value leaves the old setting in
    // force.
    const std::optional<uint8_t> choice = one_of(choices, call.block.ValueLatch);
    if (!choice)
        return call.fail(error::plcopen_parameter_value_invalid);
    mode = *choice;
    return call.done();
}

Step set_stop_config_mode(WriteCall& call, uint8_t& mode)
{
    using namespace limit_set;
    // A virtual axis can't choose the set `axis`; the other two are open to both kinds.
    return is_virtual(call.axis()) ? set_mode(call, mode, {basis_movements, none})
                                   : set_mode(call, mode, {axis, basis_movements, none});
}

Step set_interpolation(WriteCall& call, uint8_t& mode)
{
    using namespace receive_interpolation;
    return set_mode(call, mode, {off, linear, quadratic, quadratic_damped});
}

Step set_move_window(WriteCall& call, float window)
{
    // The window is a parameter of the automat for absolute moves. Without that slot the number
    // doesn't exist, and MC_ReadParameter refuses it by the same test.
    if (par_id(call.object(), Slot::start_automat_absolute) == 0)
        return call.fail(error::parameter_number_invalid);
    // The negated comparison also catches NaN, for which `window >= 0` is false.
    if (!(window >= 0 && std::isfinite(window)))
        return call.fail(error::plcopen_parameter_value_invalid);
    call.object().plcopen.targetTolerance = window;
    return call.done();
}

Step set_override(WriteCall& call, float value)
{
    // Accepts 0 up to twice the full override. NaN fails both comparisons and is refused.
    if (!(value >= 0 && value <= 2 * full_override))
        return call.fail(error::plcopen_parameter_value_invalid);
    // Nothing is sent with this list. It is held for its locks, so that the three copies of the
    // override change without another command in between.
    const ParameterList locks = call.list();
    if (!locks)
        return Step::wait;
    McObj& object = call.object();
    if (object.axisState != state_cyclic_without_override) { // which takes it up when it ends
        object.plcopen.velocityOverride = value;
        // The axis structure holds whole numbers and the cast cuts off the fraction: 50.7 becomes
        // 50 there, while the library keeps 50.7.
        call.axis().basis_move.speed_override = static_cast<uint16_t>(value);
    }
    // A factor here, not a share of `full_override`: the full override gives 1, the highest
    // accepted value 2. It is set in the cyclic state too.
    object.velocityOverride = value / full_override;
    return call.done();
}

// ---- Parameters of the drive

/// What a value is for the drive, in the member that the parameter has.
struct DriveValue
{
    // `position` and `limit_mode` fill `whole`, the other forms `real`; the member left out is 0
    // and isn't read.
    float real;
    int32_t whole;
};

// Decides how the user's value is converted and with which data type it enters the list.
enum class Form : uint8_t
{
    scaled,    ///< REAL in drive units
    position,  ///< DINT in drive units
    jolt_time, ///< REAL, from a jerk
    limit_mode ///< USINT
};

// A row of the table that `drive_parameter` searches. `take` runs after the drive has accepted the
// value, so a refused one leaves no trace in the copies.
struct DriveParameter
{
    int16_t number;
    Form form;
    Slot slot;
    /// Brings library and axis structure up to date.
    void (*take)(McObj&, DRX40AXIS_typ&, float user, DriveValue);
    // A second parameter that gets the same value: one user limit covers both directions of
    // movement.
    std::optional<Slot> other_direction = {};
    // Where the library notes the basis value that the drive was sent last; null for parameters
    // without such a copy.
    float MovementShadows::*shadow = nullptr;
};

// As in the functions below, the library keeps the user's value and the axis structure the one in
// drive units.
void take_sw_limit_pos(McObj& object, DRX40AXIS_typ& axis, float user, DriveValue drive)
{
    object.plcopen.SWLimitPos = user;
    axis.limits.sw_end_pos = drive.whole;
}

void take_sw_limit_neg(McObj& object, DRX40AXIS_typ& axis, float user, DriveValue drive)
{
    object.plcopen.SWLimitNeg = user;
    axis.limits.sw_end_neg = drive.whole;
}

void take_position_lag(McObj& object, DRX40AXIS_typ& axis, float user, DriveValue drive)
{
    object.plcopen.MaxPositionLag = user;
    axis.limits.lag_stop = drive.real;
}

void take_velocity(McObj& object, DRX40AXIS_typ& axis, float user, DriveValue drive)
{
    object.plcopen.MaxVelocitySystem = object.plcopen.MaxVelocityAppl = user;
    object.speedLimitPos = object.speedLimitNeg = axis.limits.speed_pos = axis.limits.speed_neg = drive.real;
    // The maximum can grow here but not shrink: after a limit of 100, one of 80 leaves it at 100.
    object.highestSpeedLimit = std::max(object.highestSpeedLimit, drive.real);
}

void take_acceleration(McObj& object, DRX40AXIS_typ& axis, float user, DriveValue drive)
{
    object.plcopen.MaxAccelerationSystem = object.plcopen.MaxAccelerationAppl = user;
    axis.limits.accel_pos = axis.limits.accel_neg = drive.real;
    // Comes after the new acceleration is stored, because the time for a jerk is derived from the
    // acceleration limit.
    take_jerk_limit(object, axis);
}

void take_deceleration(McObj& object, DRX40AXIS_typ& axis, float user, DriveValue drive)
{
    object.plcopen.MaxDecelerationSystem = object.plcopen.MaxDecelerationAppl = user;
    axis.limits.decel_pos = axis.limits.decel_neg = drive.real;
}

void take_jerk(McObj& object, DRX40AXIS_typ& axis, float user, DriveValue drive)
{
    object.plcopen.MaxJerk = user;
    // What the axis structure holds is the time that `drive_value` has derived, not the jerk
    // itself.
    axis.limits.jolt_time = drive.real;
}

void take_limit_mode(McObj& object, DRX40AXIS_typ&, float, DriveValue drive)
{
    object.plcopen.swLimitsIgnored = static_cast<uint8_t>(drive.whole);
}

template <int16_t Number, float axis_basis_move::*Member>
constexpr DriveParameter basis_value(Slot slot, float MovementShadows::*shadow)
{
    // The lambda captures nothing and so converts to the plain function pointer of the row. That
    // is why the number and the member are template arguments.
    const auto take = [](McObj& object, DRX40AXIS_typ& axis, float user, DriveValue drive) {
        object.plcopen.basisMovement[Number - number::basis_speed_pos] = user;
        axis.basis_move.*Member = drive.real;
    };
    return {.number = Number, .form = Form::scaled, .slot = slot, .take = take, .shadow = shadow};
}

// clang-format off
constexpr DriveParameter drive_parameters[] = {
    {number::sw_limit_pos,          Form::position,   Slot::sw_limit_pos,     take_sw_limit_pos},
    {number::sw_limit_neg,          Form::position,   Slot::sw_limit_neg,     take_sw_limit_neg},
    {number::max_position_lag,      Form::scaled,     Slot::lag_stop,         take_position_lag},
    {number::max_velocity_appl,     Form::scaled,     Slot::max_speed_pos,    take_velocity,     Slot::max_speed_neg},
    {number::max_acceleration_appl, Form::scaled,     Slot::max_accel_pos,    take_acceleration, Slot::max_accel_neg},
    {number::max_deceleration_appl, Form::scaled,     Slot::max_decel_pos,    take_deceleration, Slot::max_decel_neg},
    {number::max_jerk,              Form::jolt_time,  Slot::jolt_time,        take_jerk},
    {number::sw_limit_mode,         Form::limit_mode, Slot::ignore_sw_limits, take_limit_mode},
    basis_value<number::basis_speed_pos,        &axis_basis_move::speed_pos>(Slot::speed_pos, &MovementShadows::shadowSpeedPos),
    basis_value<number::basis_speed_neg,        &axis_basis_move::speed_neg>(Slot::speed_neg, &MovementShadows::shadowSpeedNeg),
    basis_value<number::basis_acceleration_pos, &axis_basis_move::accel_pos>(Slot::accel_pos, &MovementShadows::shadowAccelPos),
    basis_value<number::basis_deceleration_pos, &axis_basis_move::decel_pos>(Slot::decel_pos, &MovementShadows::shadowDecelPos),
    basis_value<number::basis_acceleration_neg, &axis_basis_move::accel_neg>(Slot::accel_neg, &MovementShadows::shadowAccelNeg),
    basis_value<number::basis_deceleration_neg, &axis_basis_move::decel_neg>(Slot::decel_neg, &MovementShadows::shadowDecelNeg),
};
// clang-format on

/// Returns 0 for a number that the axis's drive does not have.
const DriveParameter* drive_parameter(int16_t parameter, const McObj& object)
{
    // An unlisted number and a slot that the drive lacks give the same null pointer, and so the
    // same error.
    const auto* row = std::ranges::find(drive_parameters, parameter, &DriveParameter::number);
    return row != std::end(drive_parameters) && par_id(object, row->slot) != 0 ? row : nullptr;
}

// Also refuses a finite input that has become infinite by scaling or by division.
std::optional<DriveValue> finite(float real)
{
    return std::isfinite(real) ? std::optional(DriveValue{.real = real}) : std::nullopt;
}

/// Returns nothing for a value that the parameter can't have. The result stays the same while the list lock is held.
std::optional<DriveValue> drive_value(Form form, float user, const McObj& object)
{
    switch (form) {
    // With 1000 drive units per user unit, 2.5 becomes 2500.
    case Form::scaled: return finite(user * static_cast<float>(object.modulo.units));
    case Form::jolt_time:
        // The time in which the acceleration reaches its limit. Both values are in user units, so
        // no scaling is needed: a limit of 5000 and a jerk of 50000 give 0.1 s. Zero and negative
        // jerks are refused before the division.
        return user > 0 && std::isfinite(user) ? finite(object.plcopen.MaxAccelerationAppl / user)
                                               : std::nullopt;
    case Form::position: {
        using limits = std::numeric_limits<int32_t>;
        // Calculated in double, as a float can't hold every 32-bit position. With 1000 units,
        // 12.3456 gives 12345.6 and rounds to 12346.
        const double position = std::round(static_cast<double>(user) * object.modulo.units);
        // The range is tested before the cast, which is undefined for a value outside it. The
        // negation refuses NaN as well.
        if (!(position >= limits::min() && position <= limits::max()))
            return std::nullopt;
        return DriveValue{.whole = static_cast<int32_t>(position)};
    }
    // The mode for software limits.
    default: {
        // A periodic axis would run into its software limits.
        const auto mode = object.modulo.period != 0 ? one_of({1, 3}, user) : one_of({0, 1, 2, 3}, user);
        return mode ? std::optional(DriveValue{.whole = *mode}) : std::nullopt;
    }
    }
}

void add_entries(ParameterList& list, McObj& object, const DriveParameter& parameter, DriveValue value)
{
    const uint16_t id = par_id(object, parameter.slot);
    // The overload of `set` follows the type of the argument, so each branch must pass the one
    // that the drive's parameter has: DINT, USINT or REAL.
    if (parameter.form == Form::position)
        list.set(id, value.whole);
    else if (parameter.form == Form::limit_mode)
        list.set(id, static_cast<uint8_t>(value.whole));
    else if (parameter.shadow != nullptr)
        list.set_always(id, value.real, object.shadow.*parameter.shadow);
    else
        list.set(id, value.real);
    // Goes into the same list, so that both directions are sent together.
    if (parameter.other_direction)
        list.set(par_id(object, *parameter.other_direction), value.real);
}

Step send_to_drive(WriteCall& call, const MC_WriteParameter_typ& block)
{
    McObj& object = call.object();
    const DriveParameter* parameter = drive_parameter(block.NumberLatch, object);
    if (parameter == nullptr)
        return call.fail(error::parameter_number_invalid);
    // Opened before the conversion: its locks keep the units and the acceleration limit from
    // changing between here and the answer.
    ParameterList list = call.list();
    const std::optional<DriveValue> value = drive_value(parameter->form, block.ValueLatch, object);
    // Tested before the locks: a value that can't be converted is reported at once instead of
    // waiting for them.
    if (!value)
        return call.fail(error::plcopen_parameter_value_invalid);
    if (!list)
        return Step::wait;
    add_entries(list, object, *parameter, *value);
    // The library's copies aren't touched yet; that is left to `take_written_value`.
    return call.send(list, ListKind::setup, waiting);
}

Step take_written_value(WriteCall& call, const MC_WriteParameter_typ& block)
{
    const ListAnswer answer = list_answer(block.AxisLatch);
    // Any end of the list other than done is reported as an invalid value.
    if (answer != ListAnswer::done)
        return answer == ListAnswer::pending ? Step::wait : call.fail(error::plcopen_parameter_value_invalid);
    // If the lock is taken, the state stays `waiting` and the next call asks for the answer again.
    const AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = call.object();
    // The pointer can be dereferenced because `send_to_drive` has already found a row for the same
    // latched number.
    const DriveParameter& parameter = *drive_parameter(block.NumberLatch, object);
    // The value is converted again instead of being stored in the block. The list lock, still
    // held, makes the result the one that was sent.
    if (const auto value = drive_value(parameter.form, block.ValueLatch, object))
        parameter.take(object, call.axis(), block.ValueLatch, *value);
    return call.go(done_state);
}

// Settings of the library are dealt with in this state and end the block; any other number is
// looked up among the drive's parameters.
Step write_value(WriteCall& call, const MC_WriteParameter_typ& block)
{
    if (!call.ready(check::ready))
        return Step::wait;
    PlcopenParameters& own = call.object().plcopen;
    switch (block.NumberLatch) {
    case number::velocity_override: return set_override(call, block.ValueLatch);
    case number::move_window: return set_move_window(call, block.ValueLatch);
    case number::position_interpolation: return set_interpolation(call, own.interpolationModePos);
    case number::other_interpolation: return set_interpolation(call, own.interpolationModeOther);
    case number::stop_config_mode: return set_stop_config_mode(call, own.stopConfigMode);
    // The modes 0 to 3 and `no_stop_configuration` are accepted, on virtual axes too.
    case number::stop_mode: return set_mode(call, own.stopMode, {0, 1, 2, 3, no_stop_configuration});
    default: return send_to_drive(call, block);
    }
}

Step write_parameter(WriteCall& call, MC_WriteParameter_typ& block)
{
    switch (block.State) {
    case idle_state:
        // Number and value are latched together, since the command can last several calls and uses
        // both again when the answer is taken.
        block.NumberLatch = block.ParameterNumber;
        block.ValueLatch = block.Value;
        return call.go(writing);
    case writing: return write_value(call, block);
    default: return take_written_value(call, block);
    }
}

// There is no number that this block accepts. It waits for an initialised axis and then ends with
// an error, without reading the input Value.
Step refuse_bool_parameter(BlockCall<MC_WriteBoolParameter_typ>& call, MC_WriteBoolParameter_typ& block)
{
    if (block.State == idle_state)
        return call.go(writing);
    if (!call.axis_initialised())
        return Step::wait;
    // Comes before the trace entry, which passes on the block's ErrorNumber; the step is kept and
    // returned after it.
    const Step step = call.fail(error::parameter_number_invalid);
    call.report(0); // only the network trace learns of it
    p_NetTraceInfo_MC_FB(p_nc_list, &call.axis().head, 0, MC_TRC_FB_ERROR, call.fb_id(), block.ErrorNumber,
                         0);
    return step;
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_WriteParameter(MC_WriteParameter_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_WriteParameter}, write_parameter);
}

void MC_WriteBoolParameter(MC_WriteBoolParameter_typ* block)
{
    // A lost drive doesn't matter here, as nothing is sent to it.
    run_block(*block, {.fb_id = fb_id::MC_WriteBoolParameter, .lost_drive = LostDrive::ignored},
              refuse_bool_parameter);
}
