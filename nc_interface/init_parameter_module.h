#pragma once

// An init-parameter module: ready-made contents of an axis structure. Section 2 is nc_init_par_header and blocks.

#include "data_module.h"

#include <cstdint>

/// Start of an init-parameter module: the object that its blocks are meant for.
struct nc_init_par_header
{
    uint16_t header_length; ///< bytes between here + 4 and the first block
    uint8_t reserved_2[2];
    uint8_t kind; ///< nc_object_kind::nc
    uint8_t reserved_5;
    big_u16 version;         ///< the manager's version that the module is for; the upper 12 bits must agree
    uint16_t network_kind;   ///< 0x8000 + interface type of the target node
    uint8_t interface_index; ///< interface of the target node
    uint8_t reserved_11;
    uint8_t object_type; ///< type of the target object: ncAXIS or ncV_AXIS
    uint8_t channel;     ///< drive channel of the target object
    uint8_t node;        ///< number of the target node; 0 = the module is found only by its name
    uint8_t reserved_15;
};
static_assert(sizeof(nc_init_par_header) == 16);

/// Head of a block of an init-parameter module; its bytes follow, then the next head, without gaps.
struct nc_init_par_block
{
    uint16_t length; ///< bytes that follow; 0 ends the module
    uint16_t offset; ///< where they go in the user structure
};
static_assert(sizeof(nc_init_par_block) == 4);
