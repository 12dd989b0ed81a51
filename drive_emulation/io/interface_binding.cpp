// Binds the interfaces of an axis to the process variables that AX_HwPv names.

#include <algorithm>
#include <cstring>

#include "controller/controller.h"
#include "encoder/encoder.h"
#include "io/interfaces.h"
#include "io/output_stage.h"
#include "state/axis_state.h"
#include "variables.h"

namespace drive_emulation
{

namespace
{

// Connects the encoder, drive, trigger and digital I/O interfaces of an axis to process variables
// that are looked up by name. bind finds a variable and checks its size; the pxc_pv_init functions
// then leave pointers into it in the interface records, through which the cycle functions exchange
// data with the modules. A null life sign or variable tells those cycle functions that nothing is
// connected. Binding also chooses the encoder's counter range and callbacks and the drive's output
// functions. The result is 0 or binding_failed, with the reason already logged.
constexpr uint16_t binding_failed = 2;
constexpr uint32_t default_increments = 10000;
// The cycle functions take an unchanged life sign for a failed module, so the stored sign must
// start at a value unlike that of a fresh variable. A variable still at 0 passes the first cycle
// (0 against 255) and counts as standing still from the second.
constexpr uint8_t no_life_sign_yet = 255;

/// The texts of one kind of interface.
struct interface_texts
{
    const char* missing;
    const char* wrong_size;
    const char* unknown;
    // Null for the kinds whose init function accepts type 0 itself and so does not pass it to
    // refuse_type.
    const char* off;
};
constexpr interface_texts encoder_texts{"PVx_access: AX_HwPv/EncIf-PV", "Error (Size): AX_HwPv/EncIf-PV",
                                        "PXC - Unknown EncIf_Typ", nullptr};
constexpr interface_texts drive_texts{"PVx_access: AX_HwPv/DrvIf-PV", "Error (Size): AX_HwPv/DrvIf-PV",
                                      "PXC - Unknown DrvIf_Typ", "PXC - DrvIf_Typ ncOFF is not possible"};
constexpr interface_texts trigger_texts{"PVx_access: AX_HwPv/TrigIf-PV", "Error (Size): AX_HwPv/TrigIf-PV",
                                        "PXC - Unknown TrigIf_Typ", nullptr};
constexpr interface_texts digital_io_texts{"PVx_access: AX_HwPv/DiDoIf-PV", "Error (Size): AX_HwPv/DiDoIf-PV",
                                           "PXC - Unknown DiDoIf_Typ",
                                           "PXC - DiDoIf_Typ ncOFF is not possible"};

/// The interface variable with exactly the size of T, or null and log entries.
template <class T>
T* bind(const pxc_axis& axis, const char* name, const interface_texts& texts)
{
    char terminated[sizeof(AX_HwPv::EncIf1_PvName)] = {}; // a name may fill its field
    // The last byte stays 0 from the initialiser, which terminates the string. The copy has a
    // fixed length, so `name` must point to a field of at least that many bytes, however short the
    // name is.
    std::memcpy(terminated, name, sizeof(terminated) - 1);
    void* address = nullptr;
    uint32_t length = 0;
    uint32_t dimension = 0;
    if (const Status status = PVx_access(0, terminated, 0, &address, &length, &dimension)) {
        write_log_pxc_init_pv_error(texts.missing, terminated, status, axis.node);
        return nullptr;
    }
    // The cast below rests on this check alone: a variable for 16-bit counters bound as the 32-bit
    // kind would be read at wrong offsets. Another structure of equal size would pass.
    if (length != sizeof(T)) {
        write_log_pxc_init_pv_error(texts.wrong_size, terminated, length, axis.node);
        return nullptr;
    }
    return static_cast<T*>(address);
}

// Logs the node first, then the reason, and returns the error number so that callers can hand it
// straight on. Type 0 gets the text about ncOFF where there is one; any other type is logged as
// unknown with its number.
uint16_t refuse_type(const pxc_axis& axis, uint16_t type, const interface_texts& texts)
{
    const bool off = type == 0 && texts.off != nullptr;
    log_node(axis.node);
    log_error(off ? 0 : type, off ? texts.off : texts.unknown);
    return binding_failed;
}

// Both encoder variables have the same member names but counters of different width. The record
// holds the counters as untyped pointers, and read_counter picks the width by interface.type, so
// the type stored there must match Variable.
template <class Variable>
bool bind_encoder(pxc_axis& axis, pxc_encif_rec& interface, const char* name)
{
    const auto* variable = bind<Variable>(axis, name, encoder_texts);
    if (variable == nullptr)
        return false;
    interface.life_sign = &variable->life_sign;
    interface.status = &variable->status;
    interface.time_stamp = &variable->time_stamp;
    interface.counter = &variable->counter;
    interface.latched_counter = &variable->latched_counter;
    interface.mark_counter = &variable->mark_counter;
    return true;
}

// Variable is not const here as it is for the encoder, since the drive cycle also writes through
// these pointers, for instance the time stamp and the brake.
template <class Variable>
bool bind_drive(pxc_axis& axis, const char* name)
{
    auto* variable = bind<Variable>(axis, name, drive_texts);
    if (variable == nullptr)
        return false;
    pxc_drvif_rec& interface = axis.interfaces.drive;
    interface.life_sign = &variable->life_sign;
    interface.drive_ok = &variable->drive_ok;
    interface.drive_input = &variable->input;
    interface.time_stamp = &variable->time_stamp;
    interface.set_value = &variable->set_value;
    interface.boost = &variable->boost;
    interface.standstill = &variable->standstill;
    interface.brake = &variable->brake;
    return true;
}

// Fills the slots of drive types that lack a function, so that each pointer in the table can be
// called.
void no_function(pxc_axis&) {}

/// How each type of drive interface turns positions into an output.
struct drive_functions
{
    uint16_t type;
    void (*write_output)(pxc_axis& axis);
    void (*emergency_ramp)(pxc_axis& axis);
    void (*position_controller)(pxc_axis& axis);
};
// Also serves as the list of valid types: pxc_pv_init_DrvIf refuses whatever is not found here.
// The PCTRL steppers combine the stepper output with the position controller of the servo; plain
// steppers run without one.
constexpr drive_functions drive_types[] = {
    {ncPXC_SM16, WriteOutputSm, EmergencyRampSm, no_function},
    {ncPXC_SM32, WriteOutputSm, EmergencyRampSm, no_function},
    {ncPXC_SM16_PCTRL, WriteOutputSm, EmergencyRampSm, LRegFunctionServo},
    {ncPXC_SM32_PCTRL, WriteOutputSm, EmergencyRampSm, LRegFunctionServo},
    {ncPXC_SERVO, WriteOutputServo, EmergencyRampServo, LRegFunctionServo},
    {ncPXC_SIM, no_function, no_function, no_function},
};

} // namespace

uint16_t pxc_pv_init_EncIf(pxc_axis& axis, int index, uint16_t type, const char* name)
{
    pxc_encif_rec& interface = axis.interfaces.encoder[index];
    encod_rec& encoder = axis.encoder[index];
    interface.type = type;
    interface.encoder = &encoder;
    switch (type) {
    case 0:
    case ncPXC_SIM:
        encoder.present = type == ncPXC_SIM;
        // Encoder 1 is cleared of errors even when it is off, whereas a second encoder that is off
        // keeps its flags untouched.
        if (index == 0 || type == ncPXC_SIM)
            encoder.error = encoder.not_ready = 0;
        if (type == ncPXC_SIM)
            enc_set_inc(axis, encoder, default_increments);
        return 0;
    case ncPXC_ENC16:
        if (!bind_encoder<pxc_encif16_pv>(axis, interface, name))
            return binding_failed;
        // A 16-bit counter goes from 65535 to 0, so its range is 65536.
        encoder.counter_range = 0x10000;
        break;
    case ncPXC_ENC32:
        if (!bind_encoder<pxc_encif32_pv>(axis, interface, name))
            return binding_failed;
        // The true range, 2^32, does not fit into the field; pxc_calc_parameter_EncIf turns 0 into
        // it.
        encoder.counter_range = 0; // all 32 bits
        break;
    default: return refuse_type(axis, type, encoder_texts);
    }
    // The time stamps may deviate from the cycle time by a fifth: at 2000 µs, by 400 µs either
    // way.
    interface.tolerance = static_cast<int32_t>(pxc.tc_cycle_time_us / 5);
    interface.last_life_sign = no_life_sign_yet;
    encoder.present = true;
    encoder.error_mask = encoder_status::all;
    encoder.error_info = pxc_error_info_EncIf;
    // This callback reads the counter range and the bound counter, so both are set before it is
    // entered here.
    encoder.reload = pxc_calc_parameter_EncIf;
    enc_set_inc(axis, encoder, default_increments);
    return 0;
}

uint16_t pxc_pv_init_DrvIf(pxc_axis& axis, uint16_t type, const char* name)
{
    // The search comes before any binding, so an unknown type is refused while the axis is still
    // unchanged.
    const auto* functions = std::ranges::find(drive_types, type, &drive_functions::type);
    if (functions == std::end(drive_types))
        return refuse_type(axis, type, drive_texts);

    // The set value's width decides the variable: servo and SM16 types share the 16-bit one, and
    // ncPXC_SIM needs none.
    if (type == ncPXC_SM32 || type == ncPXC_SM32_PCTRL) {
        if (!bind_drive<pxc_drvif32_pv>(axis, name))
            return binding_failed;
    } else if (type != ncPXC_SIM) {
        if (!bind_drive<pxc_drvif16_pv>(axis, name))
            return binding_failed;
    }
    // Reached when the binding has succeeded, so a failed start leaves the former type and output
    // functions in place.
    axis.interfaces.drive.type = type;
    axis.interfaces.drive.last_life_sign = no_life_sign_yet;
    axis.output.write_output = functions->write_output;
    axis.output.emergency_ramp = functions->emergency_ramp;
    axis.output.position_controller = functions->position_controller;
    axis.controller.cycle = type == ncPXC_SIM ? pxc_lreg_simulation_cycle : pxc_lreg_std_cycle;
    return 0;
}

uint16_t pxc_pv_init_TrigIf(pxc_axis& axis, int index, uint16_t type, const char* name)
{
    pxc_trigif_rec& interface = axis.interfaces.trigger[index];
    interface.type = type;
    interface.last_life_sign = no_life_sign_yet;
    switch (type) {
    // No variable is bound, and pxc_cyc_TrigIf then takes the level as 0.
    case 0: return 0;
    case ncPXC_TRIG_TS: {
        const auto* variable = bind<pxc_trigif_ts_pv>(axis, name, trigger_texts);
        if (variable == nullptr)
            return binding_failed;
        interface.life_sign = &variable->life_sign;
        interface.level = &variable->level;
        for (int edge = 0; edge < 2; edge++) {
            interface.edge_counter[edge] = &variable->edge_counter[edge];
            interface.edge_time[edge] = &variable->edge_time[edge];
        }
        return 0;
    }
    // This variable has no edge counters or times, so the cycle finds the edges from the level and
    // stamps them with its own time.
    case ncPXC_TRIG_DI: {
        const auto* variable = bind<pxc_trigif_di_pv>(axis, name, trigger_texts);
        if (variable == nullptr)
            return binding_failed;
        interface.life_sign = &variable->life_sign;
        interface.level = &variable->level;
        return 0;
    }
    default: return refuse_type(axis, type, trigger_texts);
    }
}

uint16_t pxc_pv_init_DiDoIf(pxc_axis& axis, uint16_t type, const char* name)
{
    pxc_didoif_rec& interface = axis.interfaces.digital_io;
    interface.type = type;
    if (type == ncPXC_SIM)
        return 0;
    if (type != ncPXC_DIDO)
        return refuse_type(axis, type, digital_io_texts);
    // Keeps the whole variable instead of pointers to its members; null makes pxc_cyc_DiDoIf
    // return at once.
    interface.variable = bind<pxc_didoif_pv>(axis, name, digital_io_texts);
    return interface.variable == nullptr ? binding_failed : 0;
}

} // namespace drive_emulation
