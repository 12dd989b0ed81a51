/// A function block is a record that the user program declares, and a function of the same name that it calls once a
/// cycle with the record's address. The record carries the function's name, so that the two can't be mixed up.
///
/// In every record, inputs and outputs are marked; the other members belong to the block. Inputs may change at any time.
/// The order of the members is that of the controller's data types, natural alignment included.
#pragma once

#include "axis_structure.h"

#include <cstdint>

#define MOTION_BLOCK(name) extern "C" __attribute__((visibility("default"))) void name(name##_typ* block)
