#pragma once

// Status words of a drive channel: the one that comes with every cyclic frame, and the general status on request.

#include <cstdint>

/// The bits of input_image.status_word and nc_status_block.status_word. VAX stands for the virtual axis.
namespace drive_status
{
inline constexpr uint32_t REFERENCE_SWITCH = 0x1;
inline constexpr uint32_t POSITIVE_LIMIT = 0x2;
inline constexpr uint32_t NEGATIVE_LIMIT = 0x4;
inline constexpr uint32_t TRIGGER1 = 0x8;
inline constexpr uint32_t TRIGGER2 = 0x10;
inline constexpr uint32_t ENABLE_INPUT = 0x20;
inline constexpr uint32_t TRACE_CONDITION = 0x40; ///< the recorder's trigger condition holds
inline constexpr uint32_t VAX_SEQUENCE_DONE = 0x80;
inline constexpr uint32_t CONTROLLER_ON = 0x100;
inline constexpr uint32_t HOMED = 0x200;
inline constexpr uint32_t TARGET_REACHED = 0x400;
inline constexpr uint32_t MOVING = 0x800;
inline constexpr uint32_t EVENT_STOP = 0x1000;
inline constexpr uint32_t SEQUENCE_DONE = 0x2000;
inline constexpr uint32_t VAX_ERROR = 0x4000;
inline constexpr uint32_t VAX_WARNING = 0x8000;
inline constexpr uint32_t ERROR = 0x10000;
inline constexpr uint32_t WARNING = 0x20000;
inline constexpr uint32_t LAG_WARNING = 0x40000;
inline constexpr uint32_t DRIVE_READY = 0x80000;
inline constexpr uint32_t SYNCHRONISED = 0x100000;
inline constexpr uint32_t VAX_TARGET_REACHED = 0x400000;
inline constexpr uint32_t VAX_MOVING = 0x800000;
inline constexpr uint32_t VAX_EVENT_STOP = 0x1000000;
inline constexpr uint32_t SIMULATION_ON = 0x2000000;
inline constexpr uint32_t BRAKE_RELEASED = 0x4000000;
} // namespace drive_status

/// The bits of the general status (P178).
namespace general_status
{
inline constexpr uint32_t READY = 0x1;
inline constexpr uint32_t SIMULATION = 0x2;
inline constexpr uint32_t BRAKE_ENGAGED = 0x4;
inline constexpr uint32_t PARAMETERS_NOT_ENABLED = 0x30;
inline constexpr uint32_t ENCODER_INITIALISATION = 0x20;
inline constexpr uint32_t ENCODER2_HOMING = 0x40; ///< encoder 2 waits for its reference pulse
inline constexpr uint32_t HOMING_ACTIVE = 0x80;
inline constexpr uint32_t READ_AGAIN = 0x100; ///< the controller parameters are still being taken over
inline constexpr uint32_t PARAMETERS_REFUSED = 0x200; ///< the controller parameters were not taken over
} // namespace general_status
