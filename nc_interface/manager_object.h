#pragma once

// The manager object: start-up of the network and network trace.

#include "error_records.h"
#include "trace_records.h"
#include "user_structure.h"

#include <cstdint>

/// User structure of the manager object.
struct ncNET_GLOBAL
{
    nc_user_head head; ///< object type manager; the name is unused
    uint8_t reserved_76[16];
    uint8_t startup_requested; ///< 1 = a start-up of the network is requested or runs
    uint8_t startup_progress;  ///< 1, 9, 10, 50, 60, 70, 80; 90 = done
    uint8_t startup_done;      ///< 1 = all drives went through their start-up
    uint8_t reserved_95;
    uint8_t trace_on;            ///< network trace on, as last commanded
    uint8_t trace_reset_pending; ///< the network trace is being cleared
    uint8_t trace_keep_startup;  ///< start-up entries of the network trace are kept
    uint8_t trace_keep_command;  ///< the trace keeps the entries from the command ncTRACE_KEEP_ON on
    TraceSaveRecord save;        ///< where to save the network trace
    nc_err_rec save_error;       ///< why that failed
    nc_err_summary message;
    uint8_t reserved_228[4];
};
static_assert(sizeof(ncNET_GLOBAL) == 232);
