/*
 * Adds the built-in texts at initialisation and answers every web request with one fixed status,
 * whatever its arguments.
 */
#include "network/web/web_diagnostics.h"

#include "core/texts/text_element.h"

namespace nc_manager
{

void HvcMotionInit(global_block& manager) { add_built_in_texts(manager); }

uint32_t HvcMotionAction_Frame(uint32_t, uint32_t, void*)
{
    constexpr uint32_t no_task = 10720;
    return no_task;
}

} // namespace nc_manager
