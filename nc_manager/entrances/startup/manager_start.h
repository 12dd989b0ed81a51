/// The two phases in which the manager starts, and its end. In the first phase it reads its configuration, lays out its
/// state and lets itself be found; in the second, when all other modules have had their first, it begins to work.
#pragma once

#include <cstdint>

namespace nc_manager
{

/// These run the two phases. They return 0, or the number with which the start was given up; `only_warning` says that
/// there is simply nothing to do.
uint16_t nc_man_init_sys1(bool& only_warning);
uint16_t nc_man_init_sys2();

/// Ends all tasks. The state, the FIFO and the locks stay: other modules still hold their addresses.
void end_manager();

} // namespace nc_manager
