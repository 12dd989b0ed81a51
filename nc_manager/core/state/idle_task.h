/// Work that has to wait is posted to the NC idle task, which runs one job after the other at low priority.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Jobs of the idle task; their arguments stand in `entrances/cyclic/idle_jobs.cpp`.
enum class idle_job : uint32_t
{
    link_init = 1,
    link_command = 2,
    module_command = 3,
    message_text = 4,
    basis_init = 5,
    hprio_module_command = 6,
    load_init_parameters = 7,
    network_init = 8,
    read_boot_state = 9,
    save_init_parameters = 10,
    multi_axis_trace_command = 11,
    save_network_trace = 12,
    create_data_module = 13,
    reset_network_trace = 14,
    hprio_module_command_direct = 15,
    install_library_function = 16,
    setup_parameter_table = 17,
    read_safety_log = 251,
    read_hardware_information = 253,
    lock_for_library = 254
};

/// An argument of a job: a number or an address.
struct idle_argument
{
    uint32_t value = 0;

    constexpr idle_argument() = default;
    constexpr idle_argument(uint32_t number) : value(number) {}
    idle_argument(const void* address) : value(reinterpret_cast<uintptr_t>(address)) {}

    template <typename T>
    T* as() const
    {
        return reinterpret_cast<T*>(static_cast<uintptr_t>(value));
    }
};

/// Message in the FIFO "Drx40MsgFifo".
struct nc_idle_msg
{
    idle_job code;
    idle_argument a;
    idle_argument b;
    idle_argument c;
};
static_assert(sizeof(nc_idle_msg) == 16);

/// The step of a command whose work is a job of the idle task (`nc_object::command_step` or `hprio_step`).
namespace idle_step
{
inline constexpr uint8_t to_post = 0;
inline constexpr uint8_t posted = 1;
inline constexpr uint8_t done = 2; ///< set by the job at its end
} // namespace idle_step

/// Posts a job, and never waits. Returns the low 16 bits of the kernel's status: not 0 = the FIFO is full, try again later.
uint16_t postIdleMessage(const global_block& manager, idle_job job, idle_argument a = {},
                         idle_argument b = {}, idle_argument c = {});

} // namespace nc_manager
