/// What the library remembers of the values with which a drive moves its axis: a list then carries only what changes.
#pragma once

#include "state/parid_table.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace motion_library
{

/// The speeds and ramps of movements, as the drive has them.
struct MovementShadows
{
    float shadowSpeedPos;
    float shadowSpeedNeg;
    float shadowAccelPos;
    float shadowDecelPos;
    float shadowAccelNeg;
    float shadowDecelNeg;
};

/// Value and mode of a start parameter, as the drive takes them.
struct __attribute__((packed)) StartValue
{
    int32_t value;
    uint8_t mode;
};
static_assert(sizeof(StartValue) == 5);

/// The shadows of what a movement starts with. They are unknown after a drive restart: all bytes 0xFF.
struct StartShadows
{
    uint8_t periodDirection;
    StartValue stopAfterTrigger;
    float enableInputDecelPos;
    float enableInputDecelNeg;
    uint16_t eventSource;
    uint16_t eventTargetPosition;
    uint16_t eventTargetSpeed;
    uint16_t eventCommand;
    uint16_t torqueSource;
    float torqueRamp;
    float torque;
    float torqueSpeedNeg;
    float torqueSpeedPos;
    float torqueAcceleration;
};

/// Returns the bytes in which the value of a parameter is remembered, or none. `function` is that of `par_id`.
std::span<std::byte> shadow_of(MovementShadows&, StartShadows&, std::optional<AxisFunction> function,
                               uint16_t par_id);

} // namespace motion_library
