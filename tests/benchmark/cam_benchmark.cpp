// The longest call of each block that computes or reads a cam profile. They work in one call, so this is what they can
// add to a cycle.

#include "../support/cams.h"
#include "timing.h"

#include "bench/emulated_axis.h"
#include "cam_calculation.h"

#include <cmath>
#include <cstdio>
#include <vector>

using namespace bench;

namespace
{

// The greatest count that the 16-bit count fields can hold.
constexpr uint16_t most_points = 65535;
constexpr int32_t period = 1'280'000;

/// Prints the time of the call in which `Execute` rises.
template <class Block>
void print_call(Controller& plc, const std::string& what, Block block, uint16_t expected_error = 0)
{
    const auto call = plc.function<void(Block*)>("", Block::exported_name);
    const double seconds = best_seconds([&] {
        // The call with Execute false gives every run of the lambda a fresh rising edge; without
        // it a repeated run would find Execute already set.
        block.Execute = false;
        call(&block);
        block.Execute = true;
        call(&block);
    });
    // A block that rejects its input would return early and show a time for work it has not done,
    // so an unexpected error stops the benchmark.
    if (block.ErrorID != expected_error)
        throw std::runtime_error(what + ": error " + std::to_string(block.ErrorID));
    std::printf("%-28s %-36s %10.1f us\n", Block::exported_name, what.c_str(), seconds * 1e6);
}

/// Returns a list that goes up and down between 0 and 1000 until the profile has no room for another section.
std::vector<CamSectionPoint> waves(CamSectionLaw law, int sections)
{
    std::vector<CamSectionPoint> points;
    // One point more than sections, as each section needs a start and an end. Both section counts
    // used here divide the period evenly, 1280000 / 128 = 10000 and 1280000 / 32 = 40000, so the
    // last point falls exactly on the period.
    for (int i = 0; i <= sections; ++i)
        points.push_back({.master = float(period / sections * i), .slave = i % 2 * 1000.0F, .law = law});
    points.back().law = CamSectionLaw::end_of_list;
    return points;
}

void from_points(Controller& plc, uint16_t count)
{
    std::vector<float> slaves;
    // The angle runs from 0 to almost 20 radians, about three waves, whatever the count, so both
    // counts sample the same curve.
    for (int i = 0; i < count; ++i)
        slaves.push_back(1000 * std::sin(20.0 * i / count));
    CamProfile_typ cam;
    const std::pair<const char*, uint16_t> methods[] = {
        {"spline", cam_interpolation::spline},
        {"curvatures", cam_interpolation::slopes_and_curvatures},
        {"best fit", cam_interpolation::best_fit_degree_6}};
    for (const auto& [name, mode] : methods)
        print_call(
            plc, std::string(name) + ", " + std::to_string(count) + " points",
            MC_KQ_CalcCamFromPoints_typ{nullptr, slaves.data(), count, &cam.head, {mode, 1, 0, period}});
}

void all_blocks()
{
    Controller plc;
    emulated_axis(plc, "gAxis1");
    // The axis is set up and the modules are loaded before the controller starts.
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.start();

    CamProfile_typ cam;
    auto sections = waves(CamSectionLaw::fifth_order_polynomial, 128);
    print_call(plc, "128 quintics", MC_KQ_CalcCamFromSections_typ{sections.data(), &cam.head});
    sections = waves(CamSectionLaw::inclined_sine, 32);
    print_call(plc, "32 inclined sines", MC_KQ_CalcCamFromSections_typ{sections.data(), &cam.head});
    // Both calculations write to the same cam, so this one holds the inclined sines.
    add_cam_object(plc, "WAVES", cam);
    for (const uint16_t count : {uint16_t{1000}, most_points})
        from_points(plc, count);

    // The master position 1279999 lies one unit before the end of the profile, so the last piece
    // has to be found.
    print_call(plc, "last of 128 pieces",
               MC_KQ_GetCamSlavePosition_typ{nullptr, nullptr, "WAVES", nullptr, period - 1, 1, 1});
    // The 32 sections reach their peak of 1000 at the 16 odd points. The wanted 1000.0002 lies
    // just above it, so each peak is nearly a hit and the search has to end with this error.
    constexpr uint16_t never_reached = 29301;
    print_call(
        plc, "16 near misses, greatest factor",
        MC_KQ_GetCamMasterPosition_typ{nullptr, nullptr, "WAVES", nullptr, 0, 1000.0002F, UINT32_MAX, 1},
        never_reached);

    // The list still has the 33 points of the sines; it needs room for the greatest number of
    // pieces and one closing point.
    sections.resize(most_cam_polynomials + 1);
    print_call(plc, "128 pieces", MC_KQ_CalcSectionsFromCam_typ{"WAVES", sections.data()});
    std::vector<float> slaves(most_points);
    for (const uint16_t count : {uint16_t{1000}, most_points})
        print_call(plc, "128 pieces, " + std::to_string(count) + " points",
                   MC_KQ_CalcPointsFromCam_typ{"WAVES", nullptr, slaves.data(), count});
}

} // namespace

int main()
{
    print_reference_loop();
    try {
        all_blocks();
    } catch (const std::exception& failure) {
        // The first failure ends the run, and the exit code tells a calling script of it.
        std::printf("%s\n", failure.what());
        return 1;
    }
}
