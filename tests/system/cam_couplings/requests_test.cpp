// Requests and updates at every moment of an interval, for the couplings that wait for a start request. The slave makes a
// stroke in each interval, or none.

#include "cam_machine.h"

#include "cam_dwell.h"
#include "cam_transition.h"
#include "parid_access.h"

namespace cam_couplings::requests
{

// The master therefore moves 2 per cycle, and the tests turn places into cycles by halving them.
constexpr int interval = 400; ///< 200 cycles
constexpr int part = 40;      ///< way of master and slave for each part of a recipe
constexpr uint8_t stroke = 3;

// One line for three kinds of block: the requires checks pick the inputs each block has. A recipe
// is a number of parts for the stroke, and the rest of the interval is dwell or transition. The
// master turns from the constructor on, and the tests place requests with go_to and judge the
// outcome with next_stroke.
template <class Block>
struct Line : CamMachine<Block>
{
    using CamMachine<Block>::block, CamMachine<Block>::slave, CamMachine<Block>::master,
        CamMachine<Block>::plc;

    Line()
        : CamMachine<Block>({.LeadInMasterDistance = 20, .LeadOutMasterDistance = 20},
                            {.master_axis = {.period = interval}, .slave_axis = {.acceleration_limit = 1e7F}})
    {
        // The polynomial is 3x^2/40 - 2x^3/1600. It starts and ends at rest and reaches 20 at 20
        // and 40 at 40, so master and slave ways are equal.
        const CamProfile_typ wave = cam_of(part, part, {{{0, 0, 3.F / part, -2.F / part / part}, part}});
        EXPECT_EQ(download_cam(plc, *slave.axis, stroke, wave), 0);
        if constexpr (requires { block.LeadOutMasterPosition; })
            block.LeadOutMasterPosition = 2 * part;
        if constexpr (requires { block.CouplingOptions; }) {
            block.CouplingOptions = coupling_option::all;
            block.MasterInterval = interval;
        }
        choose(3);
        this->enable();
        this->run_at(master, master_speed);
    }

    /// With 10 parts there is no rest between the strokes. A transition always needs some way.
    static constexpr int most_parts = requires(Block any) { any.CouplingOptions; }
    ? 9 : 10;

    /// Shifts way between the stroke and the rest behind it.
    void choose(int parts)
    {
        // For 3 parts the stroke is 120 and the dwell 280, together always one interval. Only then
        // does each stroke start at the same place of the master.
        const auto way = static_cast<float>(parts * part);
        if constexpr (requires { block.CamSlaveDistance; }) {
            block.CamMasterDistance = block.CamSlaveDistance = way;
        } else {
            block.CamTableID = stroke;
            block.MasterFactor = block.SlaveFactor = static_cast<float>(parts);
        }
        if constexpr (requires { block.SlaveInterval; })
            block.SlaveInterval = way;
        else
            block.DwellMasterDistance = interval - way;
    }

    void request(char which)
    {
        if constexpr (requires { block.EnterCam; })
            this->pulse(which == 'S' ? block.EnterCam : block.LeaveCam);
        else
            this->pulse(which == 'S' ? block.StartCoupling : block.EndCoupling);
    }

    /// Asks for an end by a parameter of the slave's drive that nothing else uses.
    void use_end_parameter()
    {
        this->disable();
        if constexpr (requires { block.LeaveCamParID; })
            block.LeaveCamParID = end_parameter;
        else
            block.EndCouplingParID = end_parameter;
        this->enable();
    }
    void request_end_by_parameter()
    {
        // The return to 0 makes the next request a change to 1 again.
        for (int32_t value : {1, 0}) {
            MC_KQ_WriteParID_typ write{.Axis = slave,
                                       .ParID = end_parameter,
                                       .DataAddress = &value,
                                       .DataType = parameter_type_code::dint};
            ASSERT_EQ(execute_to_result(plc, write), 0);
        }
    }
    static constexpr uint16_t end_parameter = parid::vax_automat_trigger1_delay_time;

    void go_to(int place)
    {
        // With steps of 2 the master may miss 0 itself, so the first positions below 3 count as
        // the start. A place of 38 is then 19 cycles further.
        ASSERT_TRUE(this->until([&] { return master.position() % interval < 3; }));
        plc.cycles(place / 2);
    }

    /// Returns the parts of the next stroke, which has to lie at the start of its interval.
    int next_stroke()
    {
        go_to(0);
        const int from = slave.position();
        std::vector<int> ways;
        // 199 samples stop just short of the next interval, so that its stroke is not counted.
        while (ways.size() < interval / 2 - 1) {
            plc.cycles(1);
            ways.push_back(slave.position() - from);
        }
        // Adding half a part rounds to the nearest: 118 still counts as 3 parts, and the next
        // check allows no more than 3 off.
        const int parts = (ways.back() + part / 2) / part;
        EXPECT_NEAR(ways.back(), parts * part, 3);
        // The search needs ways that never fall, which holds as the strokes only go forward. Half
        // the lift belongs to the middle of the stroke: for 3 parts, 30 cycles or 60 of the
        // master. Without a stroke both sides are 0.
        const auto middle = std::ranges::lower_bound(ways, ways.back() / 2);
        EXPECT_NEAR(2 * (middle - ways.begin()), parts * part / 2, 6) << "the stroke is displaced";
        return parts;
    }
};

template <class Block>
struct Requests : testing::Test
{};
using Blocks = testing::Types<MC_KQ_CamDwell_typ, MC_KQ_AutoCamDwell_typ, MC_KQ_CamTransition_typ>;
TYPED_TEST_SUITE(Requests, Blocks);

// Sequences of starts and ends are tried at 11 places of the interval. Whatever came before, a
// sequence that ends with S must leave a stroke of 3 parts, and one that ends with E none.
TYPED_TEST(Requests, TheLastStartOrEndCounts)
{
    Line<TypeParam> line;
    int pause = 0;
    for (const std::string_view requests : {"S", "ES", "EE", "S", "SES", "ESE"}) {
        for (int place = 0; place < interval; place += 38) {
            line.go_to(place);
            for (const char each : requests) {
                line.request(each);
                // The pause carries on through all sequences. As 13 and 50 have no common divisor,
                // it takes each value from 0 to 49 before it repeats.
                line.plc.cycles(pause = (pause + 13) % 50);
            }
            // 500 cycles are two and a half intervals, time enough for the last request to be
            // served.
            line.plc.cycles(500);
            ASSERT_EQ(line.next_stroke(), requests.ends_with('S') ? 3 : 0) << requests << " at " << place;
        }
    }
    EXPECT_EQ(line.block.ErrorID, 0);
}

// The first end is followed by a start and that by another end, all before the slave has left the
// cam. The second end has to cancel the waiting start, so no stroke follows.
TYPED_TEST(Requests, AnEndTakesBackAStartThatWaitsForTheEndOfTheLeadOut)
{
    Line<TypeParam> line;
    for (const int place : {10, 40}) { // before the lead-out position
        line.request('S');
        line.plc.cycles(400);
        line.go_to(place);
        for (const char each : {'E', 'S', 'E'}) {
            line.request(each);
            line.plc.cycles(5);
        }
        line.go_to(0);
        ASSERT_EQ(line.next_stroke(), 0) << place;
    }
    EXPECT_EQ(line.block.ErrorID, 0);
}

// Here the end comes through a drive parameter and the start through the block's input. The start
// is given second and has to count, although the two take different ways to the drive.
TYPED_TEST(Requests, AStartBehindTheEndOfAParameterIsServed)
{
    Line<TypeParam> line;
    // The longest stroke leaves the least time between two strokes, or none with 10 parts.
    line.choose(line.most_parts);
    line.use_end_parameter();
    for (int place = 0; place < 2 * part; place += 10) {
        line.request('S');
        line.plc.cycles(400);
        line.go_to(place);
        line.request_end_by_parameter();
        line.request('S');
        line.plc.cycles(600);
        ASSERT_EQ(line.next_stroke(), line.most_parts) << place;
        line.request_end_by_parameter();
        line.plc.cycles(600);
        ASSERT_EQ(line.next_stroke(), 0) << place;
    }
    EXPECT_EQ(line.block.ErrorID, 0);
}

// The recipe changes at 50 places, 8 apart, while the strokes go on. The next stroke that is
// measured must have the new length and still begin with its interval.
TYPED_TEST(Requests, AnUpdateDisplacesNoStroke)
{
    Line<TypeParam> line;
    line.request('S');
    line.plc.cycles(400);
    // The order brings long strokes after short ones and the reverse, and the longest appears
    // twice, so that changes into and out of the least rest are covered.
    constexpr int recipes[] = {6, line.most_parts, 4, 3, line.most_parts};
    int round = 0;
    for (int place = 0; place < interval; place += 8) {
        line.go_to(place);
        const int parts = recipes[round++ % std::size(recipes)];
        line.choose(parts);
        line.update();
        // 350 cycles are one and three quarter intervals, so the update has a whole boundary to
        // take effect before the measurement.
        line.plc.cycles(350);
        ASSERT_EQ(line.next_stroke(), parts) << "at " << place;
    }
    EXPECT_EQ(line.block.ErrorID, 0);
}

} // namespace cam_couplings::requests
