/// A function block is a record that the user program declares, and a function of the same name that it calls once a
/// cycle with the record's address. The record carries the function's name, so that the two can't be mixed up.
/// `docs/blocks.md` begins with the rules that hold for all blocks.
///
/// In every record, inputs and outputs are marked; the other members belong to the block. Some of those only keep their place in
/// the layout, such as the latches of outputs. The order of the members is that of the controller's data types, natural
/// alignment included.
#pragma once

#include "axis_structure.h"

#include <cstdint>

/// Returns the `Axis` input 0xFFFFFFFF, which means the whole drive network where a block allows that.
inline DRX40AXIS_typ* all_axes() { return reinterpret_cast<DRX40AXIS_typ*>(UINTPTR_MAX); }

/// Declares the exported function of the block whose record is `name_typ`.
#define MOTION_BLOCK(name) extern "C" __attribute__((visibility("default"))) void name(name##_typ* block)
