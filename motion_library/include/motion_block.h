/// A function block is a record that the user program declares, and a function of the same name that it calls once a
/// cycle with the record's address. The record carries the function's name, so that the two can't be mixed up.
///
/// In every record, inputs and outputs are marked; the other members belong to the block. Leave the inputs of a command as they
/// are until the block has answered. Some members only keep their place in the layout, such as the latches of outputs.
/// The order of the members is that of the controller's data types, natural alignment included.
///
/// A block with `Execute` starts at a rising edge, which may last a single call. It shows `Done`, `CommandAborted` or
/// `Error` for at least one call, and then as long as `Execute` is set. A block with `Enable` works while that is set. Every
/// block has to be called until it is no longer `Busy`: until then it may hold a lock of its axis.
#pragma once

#include "axis_structure.h"

#include <cstdint>

/// Returns the `Axis` input 0xFFFFFFFF, which means the whole drive network where a block allows that.
inline DRX40AXIS_typ* all_axes() { return reinterpret_cast<DRX40AXIS_typ*>(UINTPTR_MAX); }

/// Declares the exported function of the block whose record is `name_typ`.
#define MOTION_BLOCK(name) extern "C" __attribute__((visibility("default"))) void name(name##_typ* block)
