#pragma once

// What the manager hands out through `ncalloc`: records and service functions by number, objects by their node.

#include "axis_structure.h"
#include "manager_lists.h"

#include <cstdint>

/// Network kind of all selectors that follow; a drive node has network_kind + its interface type.
inline constexpr uint16_t ncalloc_network_kind = 0x8000;

/// Node address and type that go with a selector in the channel argument.
inline constexpr uint16_t ncalloc_any = 0xFFFF;

// Selectors in the channel argument
inline constexpr uint16_t NCALLOC_NC_LIST = 0xFFFF;               ///< MC_NC_LIST
inline constexpr uint16_t NCALLOC_CFG_HEADER = 0xFFFE;            ///< nc_cfg_header
inline constexpr uint16_t NCALLOC_CNC_ACTION_FN = 0xFFFD;         ///< cnc_action_function
inline constexpr uint16_t NCALLOC_PARSTRUCT_ACTION_FN = 0xFFFC;   ///< parstruct_action_function
inline constexpr uint16_t NCALLOC_MAN_INFO = 0xFFFB;              ///< nc_man_info
inline constexpr uint16_t NCALLOC_MESSAGE_TEXT_FN = 0xFFF8;       ///< message_text_function
inline constexpr uint16_t NCALLOC_NET_TRACE_MC_FB_FN = 0xFFF7;    ///< net_trace_fb_function
inline constexpr uint16_t NCALLOC_CNC_AXES = 0xFFF6;              ///< u32 count, addresses of axis structures
inline constexpr uint16_t NCALLOC_ENTER_ERROR_RECORD_FN = 0xFFF5; ///< enter_error_function
inline constexpr uint16_t NCALLOC_NET_TRACE_PARDAT6B_FN = 0xFFF4; ///< net_trace_data_function
inline constexpr uint16_t NCALLOC_HW_INFO_FN = 0xFFF3;            ///< hw_info_function
inline constexpr uint16_t NCALLOC_NWC_GLOBAL = 0xFFF1; ///< network coupling and broadcast, the manager's own

// Selectors in the type argument
inline constexpr uint16_t NCALLOC_PXC_CFG = 0xFFF0; ///< PXC_NcCfg of emulation instance 1 or 2 = channel
inline constexpr uint16_t NCALLOC_SIM_CFG = 0xFFF1; ///< PXC_NcCfg of the simulation, channel 1

/// The selector of the web diagnostics, which has a network kind of its own.
inline constexpr uint16_t NCALLOC_HVC_ACTION_FN = 0xE000;
inline constexpr uint16_t ncalloc_hvc_network_kind = 0x8FFF;

/// With this mode `ncaccess` looks an object up without marking it as in use.
inline constexpr uint8_t ncaccess_look_up_only = 64;

/// `McNcaction_pParStruct`: carries out the actions that need no axis, see the subjects in actions.h.
/// The value is an nc_err_rec that receives the reason of a failure, where a subject needs one.
using parstruct_action_function = uint16_t(MC_NC_LIST* list, void* request, void* value, uint16_t subject,
                                           uint16_t action, uint16_t fb_id);

/// `message_text_export`: composes the text of an error at once (mode 0) or in the idle task (mode 1).
using message_text_function = void(MC_NC_LIST* list, nc_msg_text_req* request, uint16_t mode);

/// `EnterErrorRecord`: reports an error of the library for an axis.
using enter_error_function = uint16_t(MC_NC_LIST* list, DRX40AXIS_typ* axis, const nc_err_rec* record);

/// `NetTraceInfo_MC_FB`: enters an event of a function block into the network trace.
/// Kind 0 = for the axis's node, 1 = for its interface, 2 = for all.
using net_trace_fb_function = void(MC_NC_LIST* list, nc_user_head* structure, uint16_t kind, uint16_t code,
                                   uint16_t fb_id, uint16_t info1, uint16_t info2);

/// `NetTraceInfo_pardat6B`: enters 6 bytes into the network trace; kinds as above.
using net_trace_data_function = void(nc_user_head* structure, uint16_t kind, uint8_t object_type,
                                     uint8_t channel, uint16_t code, const uint8_t* data);

/// `DraxisHwInfoVersionIndependent`: writes the short hardware information, 8 bytes; `version` is 1.
using hw_info_function = uint16_t(DRX40AXIS_typ* axis, void* out, uint32_t size, uint16_t version);

/// `CNC_ncaction_hw`: carries out the NC actions of the CNC software.
using cnc_action_function = uint16_t(DRX40AXIS_typ* axis, uint16_t subject, uint16_t action, uint16_t flags);
