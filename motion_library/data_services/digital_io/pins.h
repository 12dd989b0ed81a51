/// The digital inputs and outputs of a drive: which of them its type has, and the way of a signal to an output. Each slot
/// has its own set of parameters, whose numbers are those of slot 0 plus the slot.
#pragma once

#include "frame/parameter_list.h"

#include <cstdint>

namespace motion_library
{

struct Pin
{
    uint8_t slot;
    uint8_t number; ///< counted from 1

    /// Returns the slot's own number of a parameter.
    uint16_t parameter(uint16_t of_slot_0) const { return of_slot_0 + slot; }
    uint32_t mask() const { return 1U << (number - 1); }
};

enum class PinUse : uint8_t
{
    read_input,
    read_output,
    write_output
};

/// Returns whether the axis's drive has the pin for this use.
bool has_pin(const DRX40AXIS_typ& axis, Pin pin, PinUse use);

/// Adds the entries that make an output of the pin and its neighbour.
void make_output(ParameterList& list, const DRX40AXIS_typ& axis, Pin pin);

/// Adds the entry by which the output follows a parameter of the drive.
void route_to_output(ParameterList& list, Pin pin, uint16_t source);

} // namespace motion_library
