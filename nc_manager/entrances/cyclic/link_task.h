/// A slow task beside the NC cycle that looks after the test link.
#pragma once

namespace nc_manager
{

void nc_link_task_TK_begin_funct(void* manager);
void nc_link_task_TK_begin(void* manager);

} // namespace nc_manager
