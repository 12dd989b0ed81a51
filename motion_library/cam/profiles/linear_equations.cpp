/*
 * Solves a square system in place: the factors replace the coefficients and the solution replaces
 * the right-hand side. A caller begins a system with its dimension, fills in the values,
 * calculates, and then reads the solution from the same area. The `solved` mark ties these steps
 * together: the setters and the start of a system clear it, and without it the solution reads as
 * 0. After a calculation the matrix holds factors, so the next system has to begin with
 * CMmaLinearEquationsInit.
 */
#include "cam/profiles/linear_equations.h"

#include "state/library_records.h"
#include "state/library_state.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace motion_library
{
namespace
{

/// For each column, the row that was its pivot.
using Permutation = std::array<uint8_t, most_equations + 1>;

bool is_inside(const McEquSysArea& area, int index) { return index >= 1 && index <= area.dimension; }

// Leaves the upper factor on and above the diagonal and the lower one below it, whose diagonal of
// ones is not stored. Returns false at a row of zeros or a pivot of exactly 0; a nearly singular
// system still passes.
bool CMmaLU_Decompose(McEquSysArea& area, Permutation& permutation)
{
    const int n = area.dimension;
    auto& a = area.coefficient;

    double scale[most_equations + 1];
    for (int i = 1; i <= n; ++i) {
        double largest = 0;
        for (int j = 1; j <= n; ++j)
            largest = std::max(largest, std::fabs(a[i][j]));
        if (largest == 0)
            return false;
        scale[i] = 1 / largest;
    }

    // The systems of splines are almost empty: each row's sums begin at its first coefficient that is not 0.
    uint8_t first[most_equations + 1];
    for (int i = 1; i <= n; ++i)
        first[i] = std::find_if(&a[i][1], &a[i][n], [](double value) { return value != 0; }) - &a[i][0];

    for (int j = 1; j <= n; ++j) {
        int pivot = j;
        double best = 0;
        for (int i = 1; i <= n; ++i) {
            // The columns before first[i] stay 0 in the lower factor too, so skipping them changes
            // no sum.
            for (int k = first[i]; k < std::min(i, j); ++k)
                a[i][j] -= a[i][k] * a[k][j];
            // Scaling by the row's largest coefficient keeps a row from winning by its units
            // alone: of (10, 1000) and (1, 1) the second gives the pivot, with 1 against 0.01.
            if (i >= j && scale[i] * std::fabs(a[i][j]) >= best) {
                best = scale[i] * std::fabs(a[i][j]);
                pivot = i;
            }
        }
        if (pivot != j) {
            std::swap_ranges(&a[j][1], &a[j][1] + n, &a[pivot][1]);
            // Scale and first column belong to the row's contents and have to move with them.
            std::swap(scale[j], scale[pivot]);
            std::swap(first[j], first[pivot]);
        }
        permutation[j] = pivot;
        if (a[j][j] == 0)
            return false;
        for (int i = j + 1; i <= n; ++i)
            a[i][j] /= a[j][j];
    }
    return true;
}

void CMmaLU_Solve(McEquSysArea& area, const Permutation& permutation)
{
    const int n = area.dimension;
    const auto& a = area.coefficient;
    auto& b = area.rightSide;

    int first = n + 1; // the rows before it are 0
    for (int i = 1; i <= n; ++i) {
        // The exchanges are replayed in the order in which the decomposition made them, just
        // before the row is worked out.
        std::swap(b[i], b[permutation[i]]);
        for (int k = first; k < i; ++k)
            b[i] -= a[i][k] * b[k];
        if (b[i] != 0)
            first = std::min(first, i);
    }
    for (int i = n; i >= 1; --i) {
        for (int k = i + 1; k <= n; ++k)
            b[i] -= a[i][k] * b[k];
        // The diagonal is not 0 here, because the decomposition would have returned false.
        b[i] /= a[i][i];
    }
}

} // namespace

void CMmaLinearEquationsInit(McEquSysArea& area, int dimension)
{
    area.solved = 0;
    area.dimension = std::clamp(dimension, 1, most_equations);
    for (int i = 1; i <= area.dimension; ++i) {
        std::fill_n(&area.coefficient[i][1], area.dimension, 0.0);
        area.rightSide[i] = 0;
    }
}

int CMmaGetDimension(const McEquSysArea& area) { return area.dimension; }

bool CMmaSetCoefficient(McEquSysArea& area, int row, int column, double value)
{
    if (!is_inside(area, row) || !is_inside(area, column))
        return false;
    area.coefficient[row][column] = value;
    area.solved = 0;
    return true;
}

double CMmaGetCoefficient(const McEquSysArea& area, int row, int column)
{
    return is_inside(area, row) && is_inside(area, column) ? area.coefficient[row][column] : 0;
}

bool CMmaSetRightHandSide(McEquSysArea& area, int row, double value)
{
    if (!is_inside(area, row))
        return false;
    area.rightSide[row] = value;
    area.solved = 0;
    return true;
}

double CMmaGetRightHandSide(const McEquSysArea& area, int row)
{
    return is_inside(area, row) ? area.rightSide[row] : 0;
}

bool CMmaCalculate(McEquSysArea& area)
{
    Permutation permutation{};
    area.solved = CMmaLU_Decompose(area, permutation);
    if (area.solved != 0)
        CMmaLU_Solve(area, permutation);
    return area.solved != 0;
}

double CMmaGetSolution(const McEquSysArea& area, int row)
{
    return area.solved != 0 ? CMmaGetRightHandSide(area, row) : 0;
}

bool lockMcEquSys(uint8_t& key) { return LockSemaphore(p_mc_list->equSysArea->lock, key); }
bool unlockMcEquSys(uint8_t& key) { return UnlockSemaphore(p_mc_list->equSysArea->lock, key); }

McEquSysArea& EquationLock::area() const { return *p_mc_list->equSysArea; }

} // namespace motion_library
