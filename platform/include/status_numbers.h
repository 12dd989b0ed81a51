/// The status numbers that the functions of the controller's runtime return. 0 is success and every failure fits into
/// 16 bits, because callers show the low half as additional information of their own errors.
///
/// The modules compare a status only with the numbers marked `fixed`, which are the controller's own. All others are the
/// stand-in's: on a controller other numbers take their place, and only show in logs and error records.
#pragma once

#include <cstdint>

using Status = uint32_t;

namespace platform::status
{

inline constexpr Status done = 0;

// Kernel, task classes, symbols, memory.
inline constexpr Status no_such_object = 7001;
inline constexpr Status name_exists = 7002;
inline constexpr Status time_out = 7003;
inline constexpr Status fifo_full = 7004;
inline constexpr Status out_of_memory = 7005;
inline constexpr Status wrong_argument = 7006;
inline constexpr Status symbol_missing = 7007;
inline constexpr Status task_class_not_configured = 7008;

// Modules and their names.
inline constexpr Status module_missing = 7101;
inline constexpr Status section_missing = 7102;
inline constexpr Status name_not_valid = 7103;

// Files.
inline constexpr Status device_unknown = 7201;
inline constexpr Status file_missing = 7202;
inline constexpr Status file_exists = 7203;
inline constexpr Status host_error = 7204;
inline constexpr Status end_of_directory = 20702; ///< fixed
inline constexpr Status file_call_busy = 65535;   ///< fixed

// POWERLINK.
inline constexpr Status powerlink_name_unknown = 7301;
inline constexpr Status offset_outside_frame = 7302;
inline constexpr Status not_implemented = 20906;   ///< fixed
inline constexpr Status nothing_received = 20917;  ///< fixed
inline constexpr Status too_many_requests = 20919; ///< fixed
inline constexpr Status object_not_mapped = 20923; ///< fixed
inline constexpr Status node_inactive = 20925;     ///< fixed
inline constexpr Status no_mapping = 20933;        ///< fixed

// Variables and NC objects.
inline constexpr Status no_nc_object = 10690;     ///< fixed
inline constexpr Status no_such_variable = 14710; ///< fixed

} // namespace platform::status
