/// Where an axis stands: the period that it is in (`base`) and its place inside (`inside`). Without a period, `base`
/// is 0 and `inside` the whole position.
///
/// Only the begin hook writes the position while an axis runs. It interrupts blocks at any point, and urgent blocks
/// interrupt it, so blocks take both numbers together with `position_of`.
#pragma once

#include <cstdint>

namespace motion_library
{

/// The period and the units of an axis, and its position in them.
struct ModuloRecord
{
    uint32_t period;  ///< drive units, 0 = linear axis
    uint32_t units;   ///< drive units per user unit, at least 1
    float reciprocal; ///< user units per drive unit
    double reciprocal64;
    float halfReciprocal; ///< half a drive unit in user units: rounds positions on their way to the drive
    int32_t actual;       ///< position of the drive that the others belong to
    int32_t base;         ///< drive units
    int32_t inside;       ///< drive units, 0 .. period - 1
    float position;       ///< `inside` in user units
    int32_t setBase;      ///< as `ModuloSetOffset` last set them
    int32_t setInside;
};

/// Sets the period and the size of a user unit, both in drive units, and what follows from them. The position stays.
void set_period_and_units(ModuloRecord&, uint32_t period, uint32_t units);

/// Starts again from a position of the drive, with periods that begin at its position 0.
void ModuloInit(ModuloRecord&, int32_t drive_position);
/// Finds the drive where it is now, however far it has moved. The periods stay where they lie.
void ModuloFind(ModuloRecord&, int32_t drive_position);
/// Follows the drive to its new position, by one period at most.
void Modulo(ModuloRecord&, int32_t drive_position);
/// Lays the periods so that the drive's position `actual` lies at the place `inside` from now on.
void ModuloSetOffset(ModuloRecord&, int32_t actual, int32_t inside);

/// A position of the drive, split into the start of its period and its place inside.
struct PeriodicPosition
{
    int32_t base;
    int32_t inside;
};

/// Returns a position of the drive, split by periods that begin at 0.
PeriodicPosition split_position(int64_t drive_position, uint32_t period);

/// Returns `base` and `inside` of one and the same position, also in the middle of a change.
PeriodicPosition position_of(const ModuloRecord&);

} // namespace motion_library
