/*
 * Evaluates a cam at a master position in double precision, by locating the polynomial that holds
 * there and evaluating it at the distance from its start.
 */
#include "cam/cam_polynomials.h"

namespace drive_emulation
{

// polynomials_of reads the polynomials directly behind the head, so padding between the two would
// make it read the wrong bytes.
static_assert(sizeof(built_in_cam) == sizeof(CamProfileData) + sizeof(CamProfilePolynomial));

const built_in_cam one_mod = {{1, 1, 1}, {.a = {0, 1}, .x_end = 1}};
const built_in_cam zero_mod = {{0, 0, 1}, {.a = {0, 1}, .x_end = 0}};
const built_in_cam dummy_mod = {{1000000000, 0, 1}, {.x_end = 1e9F}};

namespace
{

struct place_in_cam
{
    const CamProfilePolynomial& polynomial;
    double u;
};

inline place_in_cam locate(double x, const CamProfileData& cam)
{
    const std::span polynomials = polynomials_of(cam);
    const size_t index = find_piece(polynomials, x);
    return {polynomials[index], x - start_of_piece(polynomials, index)};
}

} // namespace

float polynom_xe(uint32_t k, std::span<const CamProfilePolynomial> polynomials)
{
    return y_poly_k6(polynomials[k - 1].x_end - start_of_piece(polynomials, k - 1), polynomials[k - 1]);
}

double poly_function(double x, const CamProfileData& cam)
{
    // The comparison is by address; the polynomial {0, 1} would give the same x.
    if (&cam == &one_mod)
        return x;
    const auto [polynomial, u] = locate(x, cam);
    return y_poly_k6(u, polynomial);
}

curve_point diff_poly_modp(double x, const CamProfileData& cam)
{
    const auto [polynomial, u] = locate(x, cam);
    return {y_poly_k6(u, polynomial), dydx_poly_k6(u, polynomial)};
}

} // namespace drive_emulation
