/*
 * Holds three XML parameter tables as constant text, with one Parameter line for each ID. There is
 * no logic here: the values are 0 except for the motor type, ID 975, which tells the two motor
 * tables apart. The views refer to string literals, so they stay valid for the whole run and
 * nobody has to free them.
 */
#include "entrances/startup/setup_templates.h"

namespace nc_manager
{

// Motor type 1. It has 18 parameters, three more than the synchronous table: rated frequency
// (990), power factor (989) and magnetizing current (988). The raw literal starts directly with
// the tag, so no blank line precedes the XML.
const std::string_view induction_motor_template = R"(<DraxisParameters>
  <Parameter ID="975" Value="1" Description="Motor type" />
  <Parameter ID="976" Value="0" Description="Number of pole pairs" />
  <Parameter ID="977" Value="0" Description="Rated voltage" />
  <Parameter ID="986" Value="0" Description="Rated current" />
  <Parameter ID="979" Value="0" Description="Rated speed" />
  <Parameter ID="990" Value="0" Description="Rated frequency" />
  <Parameter ID="989" Value="0" Description="Power factor" />
  <Parameter ID="978" Value="0" Description="Voltage constant" />
  <Parameter ID="980" Value="0" Description="Maximum speed" />
  <Parameter ID="981" Value="0" Description="Stall torque" />
  <Parameter ID="982" Value="0" Description="Rated torque" />
  <Parameter ID="983" Value="0" Description="Peak torque" />
  <Parameter ID="984" Value="0" Description="Torque constant" />
  <Parameter ID="985" Value="0" Description="Stall current" />
  <Parameter ID="987" Value="0" Description="Peak current" />
  <Parameter ID="988" Value="0" Description="Magnetizing current" />
  <Parameter ID="974" Value="0" Description="Line cross section" />
  <Parameter ID="1283" Value="0" Description="Overload trip time" />
</DraxisParameters>
)";

// Motor type 2, with 15 parameters. Their order differs from the induction table, for example peak
// current (987) follows peak torque (983) here, so entries have to be matched by ID and not by
// position.
const std::string_view synchronous_motor_template = R"(<DraxisParameters>
  <Parameter ID="975" Value="2" Description="Motor type" />
  <Parameter ID="976" Value="0" Description="Number of pole pairs" />
  <Parameter ID="977" Value="0" Description="Rated voltage" />
  <Parameter ID="986" Value="0" Description="Rated current" />
  <Parameter ID="979" Value="0" Description="Rated speed" />
  <Parameter ID="982" Value="0" Description="Rated torque" />
  <Parameter ID="983" Value="0" Description="Peak torque" />
  <Parameter ID="987" Value="0" Description="Peak current" />
  <Parameter ID="978" Value="0" Description="Voltage constant" />
  <Parameter ID="980" Value="0" Description="Maximum speed" />
  <Parameter ID="981" Value="0" Description="Stall torque" />
  <Parameter ID="984" Value="0" Description="Torque constant" />
  <Parameter ID="985" Value="0" Description="Stall current" />
  <Parameter ID="974" Value="0" Description="Line cross section" />
  <Parameter ID="1283" Value="0" Description="Overload trip time" />
</DraxisParameters>
)";

// Carries no motor type, since it describes no motor, just the two values of the compensation.
const std::string_view ripple_compensation_template = R"(<DraxisParameters>
  <Parameter ID="1131" Value="0" Description="Reference system" />
  <Parameter ID="1134" Value="0" Description="Position offset" />
</DraxisParameters>
)";

} // namespace nc_manager
