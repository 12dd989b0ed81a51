#pragma once
// What all axes of the emulation share. Each loaded copy of the module is one emulation with globals of its own.

#include <cstdint>

#include "emulation_config.h"

namespace drive_emulation
{

struct pxc_axis;

/// One interface: its axes and the node numbers that lead to them.
struct pxc_group
{
    pxc_axis* axes;
    uint32_t axis_count;
    const PXC_NcCfg_If* configuration;
    uint8_t node_map[256]; ///< node number to 1-based axis index, 0 = no axis
};

/// The state of the emulation as a whole. A number in a comment is that of the parameter which shows the field.
struct emulation
{
    PXC_NcCfg* configuration; ///< null before the start and after the exit
    logbook_function* logger_wr_fct;
    const uint32_t* time_source; ///< us, updated before each cycle
    uint32_t (*time_stamp)();    ///< us, for measuring run times
    pxc_group* groups;
    uint32_t group_count;

    uint32_t tc_cycle_time_us;
    float tc_cycle_time; ///< s
    float inv_tc_cycle_time;

    uint32_t sys_time;               ///< us, at the start of the cycle
    uint32_t pctrl_sys_time;         ///< `sys_time` once more, as time base of the position controller (757)
    uint32_t sync0_time_us;          ///< grows by the cycle time, wraps
    int32_t low_prior_sw0_cycle;     ///< us, run time of the last cycle (138)
    int32_t low_prior_sw0_max_cycle; ///< peak (139)
    bool cycle_time_error;           ///< the overload has been reported

    uint32_t boot_state;           ///< 1052: 16 after a reset, 32 running
    uint32_t network_live_ctrl;    ///< 189
    uint32_t ma_cycle_time_factor; ///< 626
};
extern emulation pxc;

/// Returns the cycle time in s, for what is computed in double precision.
inline double exact_cycle_time() { return pxc.tc_cycle_time_us / 1e6; }

/// The values of `emulation::boot_state`.
namespace boot_state
{
inline constexpr uint32_t boot_loader = 16;
inline constexpr uint32_t operating_system = 32;
} // namespace boot_state

/// These write an error or a warning into the controller's logbook.
void log_error(uint32_t info, const char* text);
void log_warning(uint32_t info, const char* text);
/// Writes which axis the errors that follow are about.
void log_node(uint32_t node);
/// Logs a variable that does not fit: which axis, which variable, what was wrong.
void write_log_pxc_init_pv_error(const char* text, const char* pv_name, uint32_t status, uint32_t node);

} // namespace drive_emulation
