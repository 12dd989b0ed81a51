#pragma once

// Hardware of an emulated axis: variables that the user program connects to I/O modules.

#include <cstdint>

/// Types of the interfaces.
inline constexpr uint16_t ncPXC_ENC16 = 100;      ///< encoder, 16-bit counter
inline constexpr uint16_t ncPXC_ENC32 = 101;      ///< encoder, 32-bit counter
inline constexpr uint16_t ncPXC_SM16 = 110;       ///< stepper motor, 16-bit step counter
inline constexpr uint16_t ncPXC_SM32 = 111;       ///< stepper motor, 32-bit step counter
inline constexpr uint16_t ncPXC_SM16_PCTRL = 112; ///< as ncPXC_SM16, with position controller
inline constexpr uint16_t ncPXC_SM32_PCTRL = 113; ///< as ncPXC_SM32, with position controller
inline constexpr uint16_t ncPXC_SERVO = 120;      ///< servo drive with a speed set value
inline constexpr uint16_t ncPXC_TRIG_TS = 130;    ///< trigger input with time stamps
inline constexpr uint16_t ncPXC_TRIG_DI = 131;    ///< trigger input without time stamps
inline constexpr uint16_t ncPXC_DIDO = 140;       ///< digital inputs and outputs
inline constexpr uint16_t ncPXC_SIM = 1000;       ///< simulated, no variable

/// Variable of the user program that names the hardware of an emulated axis.
struct AX_HwPv
{
    uint16_t EncIf1_Typ;    ///< encoder interface 1: 0 = none, ncPXC_ENC16, ncPXC_ENC32 or ncPXC_SIM
    uint16_t EncIf2_Typ;    ///< encoder interface 2, with the values of interface 1
    uint16_t DrvIf_Typ;     ///< drive interface: ncPXC_SM16 to ncPXC_SERVO or ncPXC_SIM; there must be one
    uint16_t TrigIf1_Typ;   ///< trigger input 1: 0 = none, ncPXC_TRIG_TS or ncPXC_TRIG_DI
    uint16_t TrigIf2_Typ;   ///< trigger input 2, with the values of input 1
    uint16_t DiDoIf_Typ;    ///< digital inputs and outputs: ncPXC_DIDO or ncPXC_SIM; there must be one
    char EncIf1_PvName[34]; ///< this and the following: names of the variables, with terminator
    char EncIf2_PvName[34];
    char DrvIf_PvName[34];
    char TrigIf1_PvName[34];
    char TrigIf2_PvName[34];
    char DiDoIf_PvName[34];
    uint8_t reserved_216[40];
};
static_assert(sizeof(AX_HwPv) == 256);

/// Encoder input with a 16-bit counter (ncPXC_ENC16).
struct pxc_encif16_pv
{
    uint8_t life_sign;       ///< must change every cycle
    uint8_t status;          ///< 1 = encoder OK
    uint16_t time_stamp;     ///< when the counter was read, µs, low 16 bits of the system time
    uint16_t counter;        ///< increments; wraps over its whole range
    int16_t latched_counter; ///< counter at the reference mark
    uint8_t mark_counter;    ///< changes when there is a new latched value
    uint8_t reserved_9[3];
};
static_assert(sizeof(pxc_encif16_pv) == 12);

/// Encoder input with a 32-bit counter (ncPXC_ENC32).
struct pxc_encif32_pv
{
    uint8_t life_sign;       ///< must change every cycle
    uint8_t status;          ///< 1 = encoder OK
    uint16_t time_stamp;     ///< when the counter was read, µs, low 16 bits of the system time
    uint32_t counter;        ///< increments; wraps over its whole range
    int32_t latched_counter; ///< counter at the reference mark
    uint8_t mark_counter;    ///< changes when there is a new latched value
    uint8_t reserved_13[3];
};
static_assert(sizeof(pxc_encif32_pv) == 16);

/// Drive output with a 16-bit set value (ncPXC_SM16, ncPXC_SM16_PCTRL, ncPXC_SERVO).
struct pxc_drvif16_pv
{
    uint8_t life_sign;   ///< in: the output module must change it in every cycle
    uint8_t drive_ok;    ///< in: must be 1 while the controller is on
    uint16_t time_stamp; ///< out: when the set value applies, µs, low 16 bits of the system time
    int16_t set_value;   ///< out: speed, full range ±32767 (servo), or step counter
    uint8_t boost;       ///< out: 1 while a stepper motor accelerates; not with a servo
    uint8_t standstill;  ///< out: 1 while a stepper motor stands still; not with a servo
    uint8_t input;       ///< in: enable input of the drive
    uint8_t brake;       ///< out: holding brake
    uint8_t reserved_10[2];
};
static_assert(sizeof(pxc_drvif16_pv) == 12);

/// Drive output with a 32-bit step counter (ncPXC_SM32, ncPXC_SM32_PCTRL).
struct pxc_drvif32_pv
{
    uint8_t life_sign;   ///< in: the output module must change it in every cycle
    uint8_t drive_ok;    ///< in: must be 1 while the controller is on
    uint16_t time_stamp; ///< out: when the set value applies, µs, low 16 bits of the system time
    int32_t set_value;   ///< out: step counter
    uint8_t boost;       ///< out: 1 while the motor accelerates
    uint8_t standstill;  ///< out: 1 while the motor stands still
    uint8_t input;       ///< in: enable input of the drive
    uint8_t brake;       ///< out: holding brake
};
static_assert(sizeof(pxc_drvif32_pv) == 12);

/// Trigger input with time stamps (ncPXC_TRIG_TS).
struct pxc_trigif_ts_pv
{
    uint8_t life_sign;       ///< must change every cycle
    uint8_t edge_counter[2]; ///< changes with each edge: [0] into the active level, [1] out of it
    uint8_t level;           ///< level of the input
    uint16_t edge_time[2]; ///< time stamp of the last edge of each kind, µs, low 16 bits of the system time
};
static_assert(sizeof(pxc_trigif_ts_pv) == 8);

/// Trigger input without time stamps (ncPXC_TRIG_DI).
struct pxc_trigif_di_pv
{
    uint8_t life_sign; ///< must change every cycle
    uint8_t level;     ///< level of the input
    uint8_t reserved_2[2];
};
static_assert(sizeof(pxc_trigif_di_pv) == 4);

/// Digital inputs and outputs of an axis (ncPXC_DIDO).
struct pxc_didoif_pv
{
    uint8_t life_sign[5];     ///< in: each must change every cycle
    uint8_t drive_ready;      ///< in: must be 1 while the controller is on
    uint8_t positive_limit;   ///< in: limit switch
    uint8_t negative_limit;   ///< in: limit switch
    uint8_t reference_switch; ///< in
    uint8_t enable;           ///< out: 1 when the controller is switched on
    uint8_t reserved_10[2];
};
static_assert(sizeof(pxc_didoif_pv) == 12);
