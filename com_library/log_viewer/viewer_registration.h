/// What a log viewer enters in the framework: a component with the name of its process variable, and a connection for
/// its faceplate. What goes wrong here is logged; the viewer works all the same.
#pragma once

#include "com_logger_ui.h"
#include "frame/components.h"

#include <string>

namespace vorta
{

/// Gives the name of the variable at that address, with '_' for each ':'. When there is none, the name is
/// "VtComLoggerUI" and the status negative.
long createRegParName(IComService* com, std::string& name, unsigned long address);

/// Returns the linked component; nothing when the link is NULL or not valid. It logs nothing.
Component getOptionalVtLink(const VtComIdentType* link);
/// Returns 0 and the linked component, or what is wrong with the link.
long ensureVtLinkIsValid(IComService* com, const VtComIdentType* link, Component& out);
/// Returns the linked component or, failing that, "vorta.Com.Main".
Component getParentRegistry(IComService* com, const VtComIdentType* link);

/// Returns the component of that name, now a child of the parent; nothing when that has failed.
Component addInstanceRegistry(IComService* com, const Component& parent, const std::string& name);
/// Returns false when the deletion has begun and is not yet done.
bool deleteInstanceRegistry(Component registry);

void addFaceplateConnection(const std::string& name, const struct VtComLoggerUI* inst);
void removeFaceplateConnection(const std::string& name);

} // namespace vorta
