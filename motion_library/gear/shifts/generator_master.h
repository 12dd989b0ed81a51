/// The units of a shift, and the master with which its generator moves: the master of the coupling, or the slave's own
/// position without the offset.
#pragma once

#include "gear/shifts/generator.h"

namespace motion_library::shift
{

/// Returns the units of a coupled slave's shift, or 0 for a phase whose coupling has named no master.
const ModuloRecord* shift_units(DRX40AXIS_typ* slave, ShiftOf shift, bool by_parameter);

struct GeneratorMaster
{
    uint16_t source;           ///< parameter of the slave's drive
    const ModuloRecord* units; ///< with the period, if it is an axis
    float max_speed;           ///< drive units
};

/// Finds the master for a mode of `shift_mode`. `max_velocity` is the block's input. Returns 0 or an error.
uint16_t find_generator_master(DRX40AXIS_typ* slave, uint16_t mode, const ModuloRecord& shift_units,
                               float max_velocity, GeneratorMaster&);

} // namespace motion_library::shift
