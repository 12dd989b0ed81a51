/// Parameter tables into which the results of a set-up function are saved when the user has no table of his own: the
/// parameters that the function finds, with values that the save replaces.
#pragma once

#include <string_view>

namespace nc_manager
{

extern const std::string_view induction_motor_template;
extern const std::string_view synchronous_motor_template;
extern const std::string_view ripple_compensation_template;

} // namespace nc_manager
