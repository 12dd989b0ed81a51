// The blocks that compute and read cam profiles, and what an emulated drive says to their results.

#include "cam_values.h"

#include "bench/emulated_axis.h"
#include "cam_calculation.h"

#include "error_numbers.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <random>

using namespace bench;

namespace
{

/// Inputs that are the same on every target: most of them sensible, some at the edge of single precision, a few absurd.
class RandomCams
{
public:
    // Law and lambda belong to the start point of a section and the derivatives to its end point,
    // so choose_law gets both. Point 0 is left as created, and so is the law of the last point.
    std::vector<CamSectionPoint> sections()
    {
        std::vector<CamSectionPoint> points(2 + below(below(8) == 0 ? 30 : 4));
        const std::vector<float> masters = rising(points.size());
        const float height = power_of_ten(4) / 2;
        for (size_t i = 1; i < points.size(); ++i) {
            points[i].master = spoiled(masters[i]);
            points[i].slave = spoiled(height * (2 * fraction() - 1));
            choose_law(points[i - 1], points[i], i + 1 == points.size());
        }
        return points;
    }

    struct Table
    {
        std::vector<float> masters, slaves;
        CamPointsOptions options;
    };
    Table table()
    {
        Table table = {rising(2 + below(below(16) == 0 ? 300 : 16))};
        const float height = power_of_ten(4) / 2;
        const float noise = below(3) == 0 ? 1 : 0.01F;
        const float period = table.masters.back();
        // A parabola that is 0 at both ends and `height` in the middle: half way, 4 * 0.5 * (1 -
        // 0.5) is 1. The noise on top reaches one percent of the height or, in a third of the
        // tables, the whole height.
        for (const float master : table.masters)
            table.slaves.push_back(height *
                                   (4 * master / period * (1 - master / period) + noise * fraction()));
        table.slaves[0] = 0;
        table.slaves.back() = spoiled(table.slaves.back());
        table.masters[1] = spoiled(table.masters[1]);
        table.options = {uint16_t(below(6) << 8), uint8_t(below(2)), uint8_t(below(12)), 0,
                         spoiled(height / period)};
        return table;
    }

private:
    // std::mt19937 gives the same numbers with every standard library, which the standard
    // distributions do not promise, so a plain remainder serves instead.
    uint32_t below(uint32_t limit) { return random_() % limit; }
    float fraction() { return float(below(1 << 24)) / (1 << 24); }
    float power_of_ten(int highest)
    {
        float power = 1;
        for (int i = below(highest + 1); i > 0; --i)
            power *= 10;
        return power;
    }
    // Replaces about one value in 60: a third of those by NaN, the others by 32 random bits, which
    // may be tiny, huge, infinite or again no number.
    float spoiled(float value)
    {
        if (below(60) != 0)
            return value;
        return below(3) == 0 ? not_a_number : std::bit_cast<float>(uint32_t(random_()));
    }

    // Steps lie between 1 and 2, or up to a thousand times that in one list of four. Scaling then
    // puts the last master exactly on the period, since end / end is 1, while the first stays 0.
    std::vector<float> rising(size_t count)
    {
        const bool uneven = below(4) == 0;
        std::vector<float> masters = {0};
        while (masters.size() < count)
            masters.push_back(masters.back() + (1 + fraction()) * (uneven ? power_of_ten(3) : 1));
        const float period = std::ceil(0.99F * power_of_ten(7) * fraction()) + 1;
        const float end = masters.back();
        for (float& master : masters)
            master = master / end * period;
        return masters;
    }

    /// Only the last section ends in motion, so that most lists can be built.
    void choose_law(CamSectionPoint& start, CamSectionPoint& end, bool is_last)
    {
        const float length = end.master - start.master;
        const float slope = (end.slave - start.slave) / length;
        start.law = CamSectionLaw(1 + below(is_last ? 8 : 7));
        // Lambda is a master position inside the section, not a share of it; dividing by up to ten
        // million pushes it close to the start.
        if (below(3) == 0)
            start.lambda = spoiled(start.master + length * fraction() / power_of_ten(7));
        if (!is_last)
            return;
        using enum CamSectionLaw;
        if (start.law == fifth_order_polynomial || start.law == modified_sine)
            end.firstDerivative = spoiled(2 * slope * fraction());
        if (start.law == harmonic_combination || start.law == modified_acceleration_trapezoid)
            end.secondDerivative = spoiled(-(2 + 10 * fraction()) * slope / length);
    }

    // The fixed seed makes each RandomCams repeat the same lists. A draw added, dropped or moved
    // changes what comes after it, and with it the sum that
    // GivesTheSameProfilesToTheBitOnEveryTarget expects.
    std::mt19937 random_{2};
};

// Two emulated axes and four stored cams. The calculate overloads let a block write into `cam`,
// where expect_sound and the reading blocks then look, so a result has to be used before the next
// calculation overwrites it.
class CamCalculation : public testing::Test
{
protected:
    void SetUp() override
    {
        add_cam_object(plc, "HILL", hill);
        add_cam_object(plc, "NAN", cam_of(100, 50, {{{0, 1}, 50}, {{50, not_a_number}, 100}}));
        const std::string bytes = bytes_of_cam(hill);
        for (const auto& [name, length] : {std::pair{"CUT", bytes.size() - 4}, {"STUMP", 8}})
            plc.add({.name = name,
                     .nc_type = data_module_type::cam_data,
                     .sections = {{2, bytes.substr(0, length)}}});
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
    }
    void TearDown() override { plc.stop(); }

    /// Returns the error of the one call in which `Execute` rises.
    template <class Block>
    uint16_t at_once(Block& block)
    {
        // A call with `Execute` low comes first, so that a block used before sees a new rising
        // edge.
        block.Execute = false;
        plc.call(block);
        block.Execute = true;
        plc.call(block);
        EXPECT_NE(block.Done, block.Error);
        EXPECT_FALSE(block.Busy);
        return block.ErrorID;
    }

    uint16_t calculate(const std::vector<CamSectionPoint>& points)
    {
        MC_KQ_CalcCamFromSections_typ block{.SectionsAddress = points.data(), .DataAddress = &cam.head};
        return at_once(block);
    }
    uint16_t calculate(const RandomCams::Table& table)
    {
        MC_KQ_CalcCamFromPoints_typ block{table.masters.data(), table.slaves.data(),
                                          uint16_t(table.slaves.size()), &cam.head, table.options};
        return at_once(block);
    }

    /// Checks the profile that was calculated last. The drive gets some of them: a download takes many cycles.
    void expect_sound(const std::vector<std::pair<float, float>>& must_meet)
    {
        double size = 0;
        for (uint32_t k = 0; k < cam.head.polynomial_count; ++k) {
            const CamProfilePolynomial& piece = cam.polynomial[k];
            ASSERT_TRUE(std::ranges::all_of(piece.a, [](float a) { return std::isfinite(a); }));
            const double start = k == 0 ? 0 : cam.polynomial[k - 1].x_end;
            ASSERT_GT(piece.x_end, start);
            for (const double part : {0.0, 0.125, 0.25, 0.5, 0.75, 0.875, 1.0})
                size = std::max(size, std::fabs(piece_value(cam, k, start + part * (piece.x_end - start))));
        }
        // One unit up to a size of 10000, above that a thousandth: a cam reaching 50000 may be 50
        // off.
        const double tolerance = size <= 10'000 ? 1 : size / 1000;
        EXPECT_LE(widest_jump(cam), tolerance);
        for (const auto& [master, slave] : must_meet)
            EXPECT_NEAR(cam_value(cam, master), slave, tolerance) << "at " << master;
        // The count moves on only for cams up to 10000, so every fourth of these is downloaded.
        if (size <= 10'000 && ++sound_ % 4 == 0) {
            EXPECT_EQ(download_cam(plc, axis, 1, cam), 0);
        }
    }

    Controller plc;
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1", {.attributes = R"(PLCopen_ModPos="0,10")"});
    DRX40AXIS_typ& master = emulated_axis(plc, "gAxis2", {.attributes = R"(PLCopen_ModPos="0,4")"});
    // Climbs from 0 to 100 over the first half. In the second, 100 + 2 * x - 0.08 * x * x, with x
    // counted from 50, leads back to 0 at master 100, where the slope is 2 - 0.16 * 50 = -6.
    const CamProfile_typ hill = cam_of(100, 0, {{{0, 2}, 50}, {{100, 2, -0.08F}, 100}});
    CamProfile_typ cam{};
    int sound_ = 0;
};

TEST_F(CamCalculation, ReadsACamInTheUnitsOfItsAxes)
{
    // Master 10 is 40 in drive units and 20 on the cam after division by 2. HILL gives 40 there,
    // times -3 is -120, and the slave axis with its 10 units makes that -12. Without axes the
    // factors 4 and 10 drop out: 10 / 2 = 5 gives 10 and then -30.
    MC_KQ_GetCamSlavePosition_typ slave_at{&master, &axis, "HILL", nullptr, 10, 2, -3};
    EXPECT_EQ(at_once(slave_at), 0);
    EXPECT_FLOAT_EQ(slave_at.SlavePosition, -12);
    slave_at.Execute = false;
    plc.call(slave_at);
    EXPECT_EQ(slave_at.SlavePosition, 0);
    slave_at.Master = slave_at.Slave = nullptr;
    EXPECT_EQ(at_once(slave_at), 0);
    EXPECT_EQ(slave_at.SlavePosition, -30);

    // The way back: -12 is -120 units and 40 on the cam, which HILL reaches at 20, or master
    // position 10. The expected 9.75 is 39 units, one before that.
    MC_KQ_GetCamMasterPosition_typ master_at{&master, &axis, "", &hill.head, 1, -12, 2, -3};
    EXPECT_EQ(at_once(master_at), 0);
    EXPECT_EQ(master_at.MasterPosition, 9.75F);
    master_at.StartMasterPosition = -1;
    EXPECT_EQ(at_once(master_at), error::input_parameter_invalid);
    DRX40AXIS_typ no_axis{};
    // StartMasterPosition is still -1, so this also shows that the axis is checked first.
    master_at.Master = &no_axis;
    EXPECT_EQ(at_once(master_at), error::axis_structure_invalid);
}

TEST_F(CamCalculation, ReadsNoCamThatIsNotAllThere)
{
    // STUMP is too short to count as a cam at all, while CUT gets as far as the check of its
    // polynomial count.
    const std::pair<const char*, uint16_t> cases[] = {{"", error::data_address_invalid},
                                                      {"MISSING", error::cam_name_missing},
                                                      {"STUMP", error::cam_name_missing},
                                                      {"CUT", error::cam_profile_polynomial_count_invalid}};
    for (const auto& [name, error] : cases) {
        MC_KQ_GetCamSlavePosition_typ block{.MasterFactor = 1};
        std::strcpy(block.DataObjectName, name);
        EXPECT_EQ(at_once(block), error) << name;
    }
}

TEST_F(CamCalculation, DescribesNoCamThatHoldsNoNumbers)
{
    std::vector<float> masters = {0, 25, 100};
    std::vector<float> slaves(3);
    std::vector<CamSectionPoint> sections(3);
    MC_KQ_CalcPointsFromCam_typ to_points{"NAN", masters.data(), slaves.data(), 3};
    EXPECT_EQ(at_once(to_points), error::input_parameter_invalid);
    MC_KQ_CalcSectionsFromCam_typ to_sections{"NAN", sections.data()};
    EXPECT_EQ(at_once(to_sections), error::input_parameter_invalid);
}

TEST_F(CamCalculation, TakesAStoredCamApartAndPutsItTogetherAgain)
{
    std::vector<CamSectionPoint> sections(3);
    MC_KQ_CalcSectionsFromCam_typ to_sections{"HILL", sections.data()};
    ASSERT_EQ(at_once(to_sections), 0);
    sections[1].secondDerivative = sections[2].secondDerivative = 0;
    sections[2].slave = 20;
    ASSERT_EQ(calculate(sections), 0);
    EXPECT_EQ(cam.head.slave_period, 20);
    EXPECT_NEAR(cam_value(cam, 100, 1), -6, 1e-4);

    sections[2].master = 50;
    MC_KQ_CalcCamFromSections_typ refused{sections.data(), &cam.head};
    EXPECT_EQ(at_once(refused), error::master_positions_not_increasing);
    EXPECT_EQ(refused.SectionIndex, 1);

    RandomCams::Table table = {{0, 25, 50, 75, 100}, std::vector<float>(5)};
    MC_KQ_CalcPointsFromCam_typ to_points{"HILL", table.masters.data(), table.slaves.data(), 5};
    ASSERT_EQ(at_once(to_points), 0);
    EXPECT_EQ(table.slaves, (std::vector<float>{0, 50, 100, 100, 0}));
    // The options go along because they bring the boundary values: slope 2 at the start, and 2 *
    // -0.08 = -0.16 as second derivative at the end.
    table.options = to_points.Options;
    ASSERT_EQ(calculate(table), 0);
    EXPECT_NEAR(cam_value(cam, 0, 1), 2, 1e-5);
    EXPECT_NEAR(cam_value(cam, 100, 2), -0.16, 1e-5);

    table.masters[2] = 20;
    EXPECT_EQ(at_once(to_points), error::master_positions_not_increasing);
    EXPECT_EQ(to_points.Options.mode, 0);
    // masters[2] is still 20, and in the next step the end is still off, so these errors also show
    // the order of the checks: count, end, then rising masters.
    table.masters[4] = 99.5F;
    EXPECT_EQ(at_once(to_points), error::boundary_parameters_invalid);
    to_points.NumberOfPoints = 2;
    EXPECT_EQ(at_once(to_points), error::input_parameter_invalid);
}

TEST_F(CamCalculation, TheDriveRefusesACamThatMissesItsPeriod)
{
    cam = hill;
    EXPECT_EQ(download_cam(plc, axis, 1, cam), 0);
    // The curve still returns to 0, so it misses this period by 2, twice what expect_sound allows
    // a cam of this size.
    cam.head.slave_period = 2;
    EXPECT_EQ(download_cam(plc, axis, 1, cam), error::cam_download_failed);
}

TEST_F(CamCalculation, WhateverIsDoneIsSoundAndTheDriveTakesIt)
{
    RandomCams random;
    int from_sections = 0;
    int from_points = 0;
    constexpr int rounds = 1500;
    // A failed ASSERT in expect_sound leaves only that function, so the loop has to look for
    // failures itself.
    for (int round = 0; round < rounds && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        std::vector<std::pair<float, float>> must_meet;
        if (const auto points = random.sections(); calculate(points) == 0) {
            ++from_sections;
            for (const CamSectionPoint& point : points)
                must_meet.emplace_back(point.master, point.slave);
            expect_sound(must_meet);
        }
        if (const auto table = random.table(); calculate(table) == 0) {
            ++from_points;
            // First and last point bind in every mode. The inner ones count only below the best
            // fits, where each piece must end exactly on a master of the table.
            must_meet = {{0, 0}, {table.masters.back(), table.slaves.back()}};
            for (uint32_t k = 0;
                 k < cam.head.polynomial_count && table.options.mode < cam_interpolation::best_fit_degree_5;
                 ++k) {
                const auto knot = std::ranges::find(table.masters, cam.polynomial[k].x_end);
                ASSERT_NE(knot, table.masters.end());
                must_meet.emplace_back(*knot, table.slaves[knot - table.masters.begin()]);
            }
            expect_sound(must_meet);
        }
    }
    // Refused lists are skipped, so without these floors a block that refuses everything would
    // pass: over 750 of 1500 lists and over 1125 tables must succeed.
    EXPECT_GT(from_sections, rounds / 2);
    EXPECT_GT(from_points, rounds * 3 / 4);
}

TEST_F(CamCalculation, GivesTheSameProfilesToTheBitOnEveryTarget)
{
    uint32_t sum = 2166136261U;
    const auto add = [&](uint32_t word) { sum = (sum ^ word) * 16777619U; };
    const auto add_result = [&](uint16_t error) {
        add(error);
        if (error != 0)
            return;
        for (const char byte : bytes_of_cam(cam))
            add(uint8_t(byte));
        // Divided by the factor 3, this is seven tenths of the way through the cam.
        MC_KQ_GetCamSlavePosition_typ slave_at{nullptr, nullptr, "", &cam.head, 2.1F * cam.head.master_period,
                                               3,       7};
        add(at_once(slave_at));
        add(std::bit_cast<uint32_t>(slave_at.SlavePosition));
        MC_KQ_GetCamMasterPosition_typ master_at{nullptr, nullptr, "", &cam.head, 0, slave_at.SlavePosition,
                                                 3,       7};
        add(at_once(master_at));
        add(std::bit_cast<uint32_t>(master_at.MasterPosition));
    };
    RandomCams random;
    for (int round = 0; round < 200; ++round) {
        add_result(calculate(random.sections()));
        add_result(calculate(random.table()));
    }
    // Covers the errors, profile bytes and read positions of 400 calculations; a refused one adds
    // its error alone.
    EXPECT_EQ(sum, 3322332743U);
}

} // namespace
