/// Solves a dense system of linear equations in the library's one equation area, by Crout's decomposition with scaled
/// partial pivoting. Rows and columns count from 1. Whoever uses the area holds its lock, for one call at most.
#pragma once

#include "state/cam_tables.h"

#include <cstdint>

namespace motion_library
{

/// Begins a system in which everything is 0. The dimension is limited to 1 to `most_equations`.
void CMmaLinearEquationsInit(McEquSysArea&, int dimension);
int CMmaGetDimension(const McEquSysArea&);

// Outside the dimension, the setters return false and the getters 0.
bool CMmaSetCoefficient(McEquSysArea&, int row, int column, double value);
double CMmaGetCoefficient(const McEquSysArea&, int row, int column);
bool CMmaSetRightHandSide(McEquSysArea&, int row, double value);
double CMmaGetRightHandSide(const McEquSysArea&, int row);

/// Returns false for a singular system. The coefficients and the right-hand side are used up.
bool CMmaCalculate(McEquSysArea&);
/// Returns 0 while the system is not solved.
double CMmaGetSolution(const McEquSysArea&, int row);

bool lockMcEquSys(uint8_t& key);
bool unlockMcEquSys(uint8_t& key);

/// The equation area for the time of a scope; false when somebody else is computing. The library must be running.
class EquationLock
{
public:
    EquationLock() { lockMcEquSys(key_); }
    ~EquationLock() { unlockMcEquSys(key_); }
    EquationLock(const EquationLock&) = delete;
    EquationLock& operator=(const EquationLock&) = delete;

    explicit operator bool() const { return key_ != 0; }
    McEquSysArea& area() const;

private:
    uint8_t key_ = 0;
};

} // namespace motion_library
