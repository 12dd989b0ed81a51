/// Tells which locks of the motion library are held.
#pragma once

#include <string>

struct DRX40AXIS_typ;

/// Returns the names of the held locks of the axis, of its channel and of the library; "" when all are free.
std::string held_locks(const DRX40AXIS_typ& axis);
