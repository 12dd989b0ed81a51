// What tells the six set-up blocks apart: where their inputs and results stand in the axis structure.

#include "data_services/drive_setup/setup_engine.h"

#include "function_block_ids.h"

#include <bit>

namespace motion_library::setup
{

namespace
{

// Takes the word as the bit pattern of a float, not as a number: 0x3F800000 gives 1.0, where a
// plain conversion would give 1065353216.
constexpr float real(uint32_t bits) { return std::bit_cast<float>(bits); }
constexpr uint32_t bits(float value) { return std::bit_cast<uint32_t>(value); }

/// `part` is the function's own part of the axis structure.
template <uint16_t block_id, uint16_t function_kind, auto part>
struct Function
{
    static constexpr uint16_t fb_id = block_id;
    // The engine adds this to ncSETUP to name the action, except for the table, whose action is
    // ncSETUP itself. It also compares it with the kind that the axis shows, to tell this function
    // from that of another block.
    static constexpr uint16_t kind = function_kind;

    static const auto& parameters(const auto& block) { return block.Parameters; }
    // The reference leads into the live axis structure, so each look at done or error sees what
    // stands there at that moment.
    static const auto& course(const DRX40AXIS_typ& axis) { return axis.*part; }

    static void show([[maybe_unused]] auto& block, [[maybe_unused]] const DRX40AXIS_typ& axis)
    {
        // The test is made at compile time. For a part without quality nothing is stored, and
        // SetupResult keeps the 0 that the engine gave it.
        if constexpr (requires { (axis.*part).quality; })
            block.SetupResult = bits((axis.*part).quality);
    }
};

struct Controller
    : Function<fb_id::MC_KQ_SetupController, setup_kind::controller, &DRX40AXIS_typ::setup_controller>
{
    static void enter(const SetupControllerParameters& in, DRX40AXIS_typ& axis)
    {
        // The engine calls enter with the set-up lock and the axis lock held, just before it asks
        // for the action, so the inputs are complete by then. It has already refused an Option0 or
        // Option1 above 1.
        axis_setup_controller& out = axis.setup_controller;
        out.mode = in.Mode;
        out.option0 = in.Option0;
        out.option1 = in.Option1;
        out.max_current_percent = real(in.MaxCurrentPercent);
        out.max_speed_percent = real(in.MaxSpeedPercent);
        // MaxDistance is a plain number amid inputs that come as bit patterns, and so is
        // SignalOrder below. Passing either through real would turn it into a quite different
        // value.
        out.max_distance = in.MaxDistance;
        out.max_lag_error = real(in.MaxLagError);
        out.gain_percent = real(in.GainPercent);
        out.signal_order = in.SignalOrder;
        out.max_gain = real(in.MaxGain);
        out.accel = real(in.Acceleration);
        out.signal_type = in.SignalType;
        out.start_frequency = real(in.StartFrequency);
        out.stop_frequency = real(in.StopFrequency);
        out.signal_duration = real(in.SignalDuration);
    }
};

struct InductionMotor
    : Function<fb_id::MC_KQ_SetupInductionMotor, setup_kind::induction_motor, &DRX40AXIS_typ::setup_induction>
{
    static void enter(const SetupInductionMotorParameters& in, DRX40AXIS_typ& axis)
    {
        axis_setup_induction& out = axis.setup_induction;
        out.mode = in.Mode;
        out.rated_voltage = in.RatedVoltage;
        out.rated_current = in.RatedCurrent;
        out.rated_speed = in.RatedSpeed;
        out.rated_frequency = in.RatedFrequency;
        out.power_factor = in.PowerFactor;
        out.overload_trip_time = in.OverloadTripTime;
        out.phase = in.Phase;
        out.pole_pairs = in.PolePairs;
        out.voltage_constant = in.VoltageConstant;
        out.max_speed = in.MaxSpeed;
        out.stall_torque = in.StallTorque;
        out.rated_torque = in.RatedTorque;
        out.peak_torque = in.PeakTorque;
        out.torque_constant = in.TorqueConstant;
        out.stall_current = in.StallCurrent;
        out.peak_current = in.PeakCurrent;
        out.magnetizing_current = in.MagnetizingCurrent;
        out.line_cross_section = in.LineCrossSection;
        // These two inputs of the induction motor come as bit patterns; the others are assigned as
        // they stand. Without real, a gain of 1.0 would arrive as 1065353216.
        out.inverter_gain = real(in.InverterGain);
        out.inverter_exponent = real(in.InverterExponent);
    }
};

struct SynchronMotor : Function<fb_id::MC_KQ_SetupSynchronMotor, setup_kind::synchronous_motor,
                                &DRX40AXIS_typ::setup_synchronous>
{
    static void enter(const SetupSynchronMotorParameters& in, DRX40AXIS_typ& axis)
    {
        // Here the ratings and constants come as bit patterns, and just Mode, PolePairs and Phase
        // are plain numbers. Most lines therefore differ from those of the induction motor and
        // cannot be copied from one to the other.
        axis_setup_synchronous& out = axis.setup_synchronous;
        out.mode = in.Mode;
        out.rated_voltage = real(in.RatedVoltage);
        out.rated_current = real(in.RatedCurrent);
        out.rated_speed = real(in.RatedSpeed);
        out.rated_torque = real(in.RatedTorque);
        out.pole_pairs = in.PolePairs;
        out.peak_current = real(in.PeakCurrent);
        out.peak_torque = real(in.PeakTorque);
        out.overload_trip_time = real(in.OverloadTripTime);
        out.phase = in.Phase;
        out.voltage_constant = real(in.VoltageConstant);
        out.max_speed = real(in.MaxSpeed);
        out.stall_torque = real(in.StallTorque);
        out.torque_constant = real(in.TorqueConstant);
        out.stall_current = real(in.StallCurrent);
        out.line_cross_section = real(in.LineCrossSection);
        out.inverter_gain = real(in.InverterGain);
        out.inverter_exponent = real(in.InverterExponent);
    }
};

struct MotorPhasing
    : Function<fb_id::MC_KQ_SetupMotorPhasing, setup_kind::phasing, &DRX40AXIS_typ::setup_phasing>
{
    static void enter(const SetupMotorPhasingParameters& in, DRX40AXIS_typ& axis)
    {
        axis_setup_phasing& out = axis.setup_phasing;
        out.mode = in.Mode;
        out.current = real(in.Current);
        out.time = real(in.Time);
    }

    // Hides the show of Function, so this block reports through PhasingResult and
    // PhasingResultByte, and SetupResult is not set.
    static void show(MC_KQ_SetupMotorPhasing_typ& block, const DRX40AXIS_typ& axis)
    {
        block.PhasingResult = bits(axis.setup_phasing.commutation_offset);
        block.PhasingResultByte = axis.setup_phasing.pole_pairs;
    }
};

struct IsqRipple
    : Function<fb_id::MC_KQ_SetupIsqRipple, setup_kind::torque_ripple, &DRX40AXIS_typ::setup_ripple>
{
    static void enter(const SetupIsqRippleParameters& in, DRX40AXIS_typ& axis)
    {
        axis_setup_ripple& out = axis.setup_ripple;
        out.mode = in.Mode;
        out.reference_system = in.ReferenceSystem;
        out.position_offset = real(in.PositionOffset);
        out.speed = real(in.Speed);
    }
};

// The table has no part of its own in the axis structure. Its course is read from the general
// setup part, which the engine also consults for the other functions.
struct FromParTabObj : Function<fb_id::MC_KQ_SetupFromParTabObj, setup_kind::table, &DRX40AXIS_typ::setup>
{
    static SetupTableParameters parameters(const MC_KQ_SetupFromParTabObj_typ& block)
    {
        // The bytes of the name are copied into a structure with the member DataObjectName, which
        // the engine reads for every function. This compiles only while both have the same size.
        return std::bit_cast<SetupTableParameters>(block.DataObjectName);
    }
    static void enter(const SetupTableParameters&, DRX40AXIS_typ&) {} // the table has all but its own name
};

} // namespace
} // namespace motion_library::setup

using namespace motion_library::setup;

// Each entry point ties a block type to its Function, and SetupFun deduces the block type from the
// argument. The pointer is dereferenced at once, so it must not be null.
void MC_KQ_SetupController(MC_KQ_SetupController_typ* block) { SetupFun<Controller>(*block); }
void MC_KQ_SetupInductionMotor(MC_KQ_SetupInductionMotor_typ* block) { SetupFun<InductionMotor>(*block); }
void MC_KQ_SetupSynchronMotor(MC_KQ_SetupSynchronMotor_typ* block) { SetupFun<SynchronMotor>(*block); }
void MC_KQ_SetupMotorPhasing(MC_KQ_SetupMotorPhasing_typ* block) { SetupFun<MotorPhasing>(*block); }
void MC_KQ_SetupIsqRipple(MC_KQ_SetupIsqRipple_typ* block) { SetupFun<IsqRipple>(*block); }
void MC_KQ_SetupFromParTabObj(MC_KQ_SetupFromParTabObj_typ* block) { SetupFun<FromParTabObj>(*block); }
