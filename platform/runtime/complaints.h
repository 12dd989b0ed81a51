/// Misuse that would do harm only later, on a machine. Complaints are collected and fail the test at its end unless it
/// expected them.
#pragma once

#include <string>
#include <vector>

namespace platform
{

/// printf-style; the name of the calling task is put in front.
void complain(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// Returns all complaints since the controller exists.
std::vector<std::string>& complaints();

} // namespace platform
