/// Each family's `layout.cpp` proves that its records have the layout that user programs are compiled with:
///
///     namespace MC_Reset_layout {
///     using Block = MC_Reset_typ;
///         SIZE(20) AT(0, Axis) AT(4, ErrorID) ...
///     }
#pragma once

#include <cstddef>

#define AT(offset, member) static_assert(offsetof(Block, member) == (offset));
#define SIZE(bytes) static_assert(sizeof(Block) == (bytes));
