/// Follows the links in a block's record to their components, and tells what belongs to a component's scope.
#pragma once

#include "com_types.h"
#include "services/component_link.h"

namespace vorta
{

using Component = XpIfl::Pointer<IRegistry>;

/// Returns 0 for a link that is well-formed, else a `link_status`.
inline long linkStatus(const VtComIdentType& link)
{
    return Internal::validateLink({link.address, link.check});
}

/// Returns 0 and the linked component, the status of a link that is not well-formed, or `vtCOM_ERR_ACTIVATION` for a
/// link whose component has been deleted.
long followLink(VtComIdentType link, Component& component);

/// Returns whether the name is that of the component or, with `branch`, of one at any depth below it.
bool isInScope(const char* name, IRegistry& component, bool branch);

} // namespace vorta
