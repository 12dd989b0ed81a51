#include "module/service_parameters.h"

#include <cstring>

#include "channels/cyclic_data_lists.h"
#include "controller/controller.h"
#include "error_numbers.h"
#include "function_blocks/eprom.h"
#include "parameter_ids.h"
#include "parameters/block_transfer.h"
#include "parameters/function_blocks.h"
#include "parameters/parameter_sources.h"
#include "set_values/virtual_axis.h"
#include "state/axis_state.h"
#include "trace/status_trace.h"

namespace drive_emulation
{

namespace
{

// --- Variables for users and for the manager's tests: stored and read back ---

void pmod_wr_user_i4_var1(pxc_axis& axis, const parid_frame* frame) { axis.service.user_i4[0] = frame->i4(); }
void pmod_wr_user_i4_var2(pxc_axis& axis, const parid_frame* frame) { axis.service.user_i4[1] = frame->i4(); }
void pmod_wr_user_r4_var1(pxc_axis& axis, const parid_frame* frame) { axis.service.user_r4[0] = frame->r4(); }
void pmod_wr_user_r4_var2(pxc_axis& axis, const parid_frame* frame) { axis.service.user_r4[1] = frame->r4(); }
void pmod_wr_ncman_test_idx(pxc_axis& axis, const parid_frame* frame)
{
    axis.service.manager_index = frame->i4();
}
void pmod_wr_ncman_test_i4(pxc_axis& axis, const parid_frame* frame)
{
    axis.service.manager_i4 = frame->i4();
}
void pmod_wr_ncman_test_r4(pxc_axis& axis, const parid_frame* frame)
{
    axis.service.manager_r4 = frame->r4();
}

// --- Test access to memory: only variables that a parameter shows, and a write needs the guard word ---

constexpr uint32_t memory_guard_word = 0x5A17C0DE;

parid_type memory_type(const pxc_axis& axis) { return static_cast<parid_type>(axis.service.memory_type); }

uint32_t memory_width(const pxc_axis& axis) { return memory_type(axis) == parid_type::eight_bytes ? 8 : 4; }

/// Sets an error response and returns true when the test address cannot be used.
Failed memory_refused(const pxc_axis& axis)
{
    const service_variables& service = axis.service;
    if (is_parameter_memory(service.memory_address, memory_width(axis)))
        return false;
    return refuse(error::needed_parameter_invalid, parid::memory_test1);
}

uint8_t* memory(const pxc_axis& axis)
{
    return reinterpret_cast<uint8_t*>(static_cast<uintptr_t>(axis.service.memory_address));
}

void msg_wr_sgen_test_internal1(pxc_axis& axis, const parid_frame* frame)
{
    axis.service.memory_address = frame->u4();
    axis.service.memory_type = static_cast<uint32_t>(parid_type::i32);
}

void msg_wr_sgen_test_internal3(pxc_axis& axis, const parid_frame* frame)
{
    axis.service.memory_guard = frame->u4();
}

void msg_wr_sgen_test_internal4(pxc_axis& axis, const parid_frame* frame)
{
    const auto type = static_cast<parid_type>(frame->u4());
    if (value_length(type) == 0 && type != parid_type::eight_bytes)
        write_error_resp(error::value_not_allowed);
    else
        axis.service.memory_type = frame->u4();
}

void read_memory(pxc_axis& axis)
{
    service_variables& service = axis.service;
    if (memory_refused(axis))
        return;
    if (memory_type(axis) == parid_type::eight_bytes)
        std::memcpy(service.memory_value, memory(axis), 8);
    else
        msg_read_para(memory_type(axis), memory(axis), service.memory_value[0]);
}

/// Returns true when a write may not be made now.
Failed write_refused(pxc_axis& axis)
{
    if (memory_refused(axis))
        return true;
    if (axis.service.memory_guard == memory_guard_word)
        return false;
    return refuse(error::value_not_allowed);
}

/// The value itself. An eight-byte value is written when its second word comes.
void msg_rdwr_sgen_test_internal2(pxc_axis& axis, const parid_frame* frame)
{
    service_variables& service = axis.service;
    if (frame == nullptr) {
        read_memory(axis);
        return;
    }
    if (write_refused(axis))
        return;
    service.memory_value[0] = frame->u4();
    if (memory_type(axis) == parid_type::eight_bytes)
        return;
    msg_write_para(memory_type(axis), service.memory_value, memory(axis));
    service.memory_guard = 0;
}

void msg_wr_sgen_test_internal5(pxc_axis& axis, const parid_frame* frame)
{
    service_variables& service = axis.service;
    if (write_refused(axis))
        return;
    if (memory_type(axis) != parid_type::eight_bytes) {
        write_error_resp_ui4(error::needed_parameter_invalid, parid::memory_test4);
        return;
    }
    service.memory_value[1] = frame->u4();
    std::memcpy(memory(axis), service.memory_value, 8);
    service.memory_guard = 0;
}

// --- System variables: ten numbers whose variables are given by address ---

constexpr uint32_t system_variables = 10;
uint32_t sysvar_addr[system_variables];
const uint32_t no_system_variable = 0;

void pmod_wr_sysvar_addr(pxc_axis&, const parid_frame* frame)
{
    const uint32_t index = frame->par_id - parid::system_variable0_address;
    const uint32_t address = frame->u4();
    if (!is_parameter_memory(address, 4)) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    auto* variable = reinterpret_cast<void*>(static_cast<uintptr_t>(address));
    if (!set_parid_varadr(static_cast<uint16_t>(parid::system_variable0 + index), variable))
        sysvar_addr[index] = address;
}

// --- Boot state: one for the whole module, so a reset of one axis blocks switching on for all ---

void bsld_wr_cmd_boot_state(pxc_axis&, const parid_frame*) { pxc.boot_state = boot_state::operating_system; }

/// A drive that starts anew stands still, and takes all parameters again.
void bsld_wr_cmd_sw_reset(pxc_axis& axis, const parid_frame*)
{
    pxc.boot_state = boot_state::boot_loader;
    if (check_ctrl_on(axis))
        power_off(axis);
    end_movement_vax1(axis);
    reset_automat(axis, axis.generator.cam);
    reset_automat(axis, axis.virtual_axis.cam);
    stop_trace(axis);
    end_function_blocks(axis);
    init_cyclic_data(axis);
    init_eprom_fub(axis);
    msg_wr_cmd_rd_block_abort(axis, nullptr);
    msg_wr_cmd_wr_block_abort(axis, nullptr);
}

void pmod_wr_low_prior_sw0_max_cycle(pxc_axis&, const parid_frame* frame)
{
    pxc.low_prior_sw0_max_cycle = frame->i4();
}

/// A diagnosis block that the emulation does not fill: it has length 0.
void pmod_wr_diagnosis_data(pxc_axis&, const parid_frame*) {}

// --- Values that stay what they are ---

const int32_t constant_one = 1;
const int32_t power_stage_no = 1;
const int32_t slot_no = 0;

} // namespace

std::span<const parameter_binding> service_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::function_block_user_i4_variable1, AXIS(service.user_i4[0]), pmod_wr_user_i4_var1},
        {parid::function_block_user_i4_variable2, AXIS(service.user_i4[1]), pmod_wr_user_i4_var2},
        {parid::function_block_user_r4_variable1, AXIS(service.user_r4[0]), pmod_wr_user_r4_var1},
        {parid::function_block_user_r4_variable2, AXIS(service.user_r4[1]), pmod_wr_user_r4_var2},
        {parid::manager_test_index, AXIS(service.manager_index), pmod_wr_ncman_test_idx},
        {parid::manager_test_i4, AXIS(service.manager_i4), pmod_wr_ncman_test_i4},
        {parid::manager_test_r4, AXIS(service.manager_r4), pmod_wr_ncman_test_r4},

        {parid::memory_test1, AXIS(service.memory_address), msg_wr_sgen_test_internal1},
        {parid::memory_test2, AXIS(service.memory_value[0]), msg_rdwr_sgen_test_internal2},
        {parid::memory_test3, AXIS(service.memory_guard), msg_wr_sgen_test_internal3},
        {parid::memory_test5, AXIS(service.memory_value[1]), msg_wr_sgen_test_internal5},
        {parid::memory_test4, AXIS(service.memory_type), msg_wr_sgen_test_internal4},

        {parid::system_variable0_address, module_variable(&sysvar_addr[0]), pmod_wr_sysvar_addr},
        {parid::system_variable1_address, module_variable(&sysvar_addr[1]), pmod_wr_sysvar_addr},
        {parid::system_variable2_address, module_variable(&sysvar_addr[2]), pmod_wr_sysvar_addr},
        {parid::system_variable3_address, module_variable(&sysvar_addr[3]), pmod_wr_sysvar_addr},
        {parid::system_variable4_address, module_variable(&sysvar_addr[4]), pmod_wr_sysvar_addr},
        {parid::system_variable5_address, module_variable(&sysvar_addr[5]), pmod_wr_sysvar_addr},
        {parid::system_variable6_address, module_variable(&sysvar_addr[6]), pmod_wr_sysvar_addr},
        {parid::system_variable7_address, module_variable(&sysvar_addr[7]), pmod_wr_sysvar_addr},
        {parid::system_variable8_address, module_variable(&sysvar_addr[8]), pmod_wr_sysvar_addr},
        {parid::system_variable9_address, module_variable(&sysvar_addr[9]), pmod_wr_sysvar_addr},
        {parid::system_variable0, constant(&no_system_variable), nullptr},
        {parid::system_variable1, constant(&no_system_variable), nullptr},
        {parid::system_variable2, constant(&no_system_variable), nullptr},
        {parid::system_variable3, constant(&no_system_variable), nullptr},
        {parid::system_variable4, constant(&no_system_variable), nullptr},
        {parid::system_variable5, constant(&no_system_variable), nullptr},
        {parid::system_variable6, constant(&no_system_variable), nullptr},
        {parid::system_variable7, constant(&no_system_variable), nullptr},
        {parid::system_variable8, constant(&no_system_variable), nullptr},
        {parid::system_variable9, constant(&no_system_variable), nullptr},

        {parid::boot_state, module_variable(&pxc.boot_state), nullptr},
        {parid::system_change_boot_state, no_variable, bsld_wr_cmd_boot_state},
        {parid::system_sw_reset, no_variable, bsld_wr_cmd_sw_reset},

        {parid::cpu_time_per_cycle, module_variable(&pxc.low_prior_sw0_cycle), nullptr},
        {parid::peak_cpu_time_per_cycle, module_variable(&pxc.low_prior_sw0_max_cycle),
         pmod_wr_low_prior_sw0_max_cycle},
        {parid::diagnosis_data, no_variable, pmod_wr_diagnosis_data},
        {parid::position_controller_cycle_time, module_variable(&pxc.pctrl_sys_time), nullptr},

        {parid::function_block_constant_zero, constant(&zero_i4), nullptr},
        {parid::function_block_constant_one, constant(&constant_one), nullptr},
        {parid::inverter_number_power_stages, constant(&power_stage_no), nullptr},
        {parid::number_of_module_slots, constant(&slot_no), nullptr},
        {parid::feed_forward_stator_current, constant(&zero_r4), nullptr},
        {parid::internal_1656, constant(&zero_r4), nullptr},
        {parid::internal_1657, constant(&zero_r4), nullptr},
        {parid::internal_1658, constant(&zero_r4), nullptr},
        {parid::internal_1659, constant(&zero_r4), nullptr},
        {parid::internal_1660, constant(&zero_r4), nullptr},
    };
    return rows;
}

} // namespace drive_emulation
