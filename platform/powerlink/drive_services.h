/// The parameters of a simulated drive behind which something happens, apart from the drive itself: it asks here first.
#pragma once

#include "powerlink/drive_request.h"

namespace platform::powerlink
{

class SimulatedDrive;

/// Serves parameters that are more than a stored value. Returns false when the request is for an ordinary one.
bool serve_special_parameter(SimulatedDrive& drive, const Request& request, Answer& answer);

} // namespace platform::powerlink
