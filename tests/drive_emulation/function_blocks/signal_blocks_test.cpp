// The function blocks that compute, compare, count, keep and pass on values.

#include "block_bench.h"

#include <numbers>

namespace block_bench
{
namespace
{

// Checks signal blocks by wiring them to values of an emulated drive, running cycles and comparing
// their outputs with numbers worked out by hand. Tests create blocks through drive and pass
// parameter ids as sources and targets; the signals behind user_i4, user_r4, other_i4 and other_r4
// are changed between cycles. Outputs are read straight from a block or through responses(), which
// feeds one input per cycle and collects one output for each. Blocks act in the order of their
// creation and keep state between cycles, so the order of statements and of table rows often
// matters.
class SignalBlocks : public testing::Test
{
protected:
    /// Runs a cycle with a value and an event, and one without the event.
    void pulse(int32_t& event, double value = 0)
    {
        event = 1;
        drive.feed(value);
        // The event falls in a cycle of its own, so that the next call gives a new rising edge
        // instead of prolonging the old level.
        event = 0;
        drive.run();
    }

    /// Returns the amplitude with which a filter answers a sine of amplitude 1000 in the end.
    double amplitude(const Block& block, double frequency)
    {
        double squares = 0;
        for (int k = 0; k < 2000; k++) {
            // A cycle lasts 1 ms, so k / 1000 is the time in seconds and the frequency is in
            // hertz.
            drive.feed(1000 * std::sin(2 * std::numbers::pi * frequency * k / 1000));
            // The first 1000 cycles let the filter settle and are left out. The second 1000 span
            // whole periods at the whole-numbered frequencies used here, so the phase of the
            // answer does not matter.
            squares += k >= 1000 ? std::pow(block[filter::result_value_r4], 2) : 0;
        }
        // A sine of amplitude A has a mean square of A * A / 2, so 1000 samples add up to 500 * A
        // * A.
        return std::sqrt(squares / 500);
    }

    BlockBench drive;
};

TEST_F(SignalBlocks, LogicLooksItsInputsUpInItsMode)
{
    const Block values = drive.create(Type::var);
    // The mode is a truth table: inputs 1 to 4 weigh 1, 2, 4 and 8 in the row number, and the bit
    // of that number in the mode is the result. 0x8024 has bits 2, 5 and 15 set.
    const Block gate = drive.create(Type::logic, {{logic::parid_input1, values.id(var::variable0_i4)},
                                                  {logic::parid_input2, values.id(var::variable0_r4)},
                                                  {logic::parid_input3, values.id(var::variable0_i2)},
                                                  {logic::parid_input4, values.id(var::variable0_ui1)},
                                                  {logic::mode, 0x8024}});
    for (int row = 0; row < 16; row++) {
        // Row 14, for example, feeds 0, 2.0, -4 and 8: whatever is not 0 counts as true, in each
        // type and with either sign.
        values.set({{var::variable0_i4, row & 1},
                    {var::variable0_r4, row & 2},
                    {var::variable0_i2, -(row & 4)},
                    {var::variable0_ui1, row & 8}});
        drive.run();
        EXPECT_EQ(gate[logic::result_value], row == 2 || row == 5 || row == 15) << row;
    }
}

TEST_F(SignalBlocks, ArithComputesWithUnitsAndFractions)
{
    // Adds the units and the fraction, so that the second block gets an input with both. With 10
    // and 0.25 it hands on 10.25, although only the id of the units is wired.
    const Block first = drive.create(
        Type::arith, {{arith::parid_input1, user_i4}, {arith::parid_input2, user_r4}, {arith::mode, 1}});
    const Block values = drive.create(Type::var);
    const Block second = drive.create(Type::arith, {{arith::parid_input1, first.id(arith::result_value_i4)},
                                                    {arith::parid_input2, values.id(var::variable0_i2)},
                                                    {arith::factor1, 2},
                                                    {arith::factor2, 0.5}});
    // The rows depend on their order. Modes 4 and 5 change only the r4 result, so the pair still
    // shows the -32.25 that the product 10.75 * -3 left. The weighted sum is 10.5 * 2 + 8 * 0.5 =
    // 25. In the first row r4 is 1e9 because single precision cannot tell 1000000005.5 from it.
    const struct
    {
        const char* what;
        int mode;
        int32_t units;
        float fraction;
        int operand;
        double pair;
        float r4;
    } cases[] = {
        {"sum beyond single precision", 1, 1000000001, 2.5, 2, 1000000005.5, 1e9},
        {"sum across the wrap", 1, INT32_MAX, 0, 1, INT32_MIN, -2147483648.F},
        {"difference", 2, 10, 0.25, 3, 7.25, 7.25},
        {"product with a negative short", 3, 10, 0.75, -3, -32.25, -32.25},
        {"a weighted sum leaves the pair", 4, 10, 0.5, 8, -32.25, 25},
        {"quotient", 5, 10, 0.5, -4, -32.25, -2.625},
        {"division by 0", 5, 1, 0, 0, -32.25, 8388608},
    };
    for (const auto& c : cases) {
        // Units and fraction are set one by one, since feed() would give both signals the same
        // value.
        drive.input() = c.units;
        drive.input_r4() = c.fraction;
        values.set({{var::variable0_i2, c.operand}});
        second.set({{arith::mode, c.mode}});
        drive.run();
        EXPECT_EQ(second.pair(arith::result_value_i4), c.pair) << c.what;
        EXPECT_EQ(second[arith::result_value_r4], c.r4) << c.what;
    }
}

TEST_F(SignalBlocks, VarithWorksOnAsManyElementsAsItsDimension)
{
    // Three element pairs are wired but the dimension is 2, so the third result has to stay 0
    // although its inputs are not.
    const Block vectors = drive.create(Type::varith, {{varith::dimension, 2}, {varith::mode, 1}});
    // Relies on the ids of the elements following one another. The first pair is 3 and 3, the
    // second 3 and 5.
    for (int k = 0; k < 3; k++)
        vectors.set({{varith::parid_input_element_a1 + k, user_r4},
                     {varith::parid_input_element_b1 + k, k == 0 ? user_r4 : other_r4}});
    drive.other_r4() = 5;
    drive.feed(3);
    EXPECT_EQ((Values{vectors[varith::result_value1], vectors[varith::result_value2],
                      vectors[varith::result_value3]}),
              (Values{6, 8, 0}));
    // Mode 3 gives the scalar product in the first result: 3 * 3 + 3 * 5 = 24.
    vectors.set({{varith::mode, 3}});
    EXPECT_EQ(drive.responses(vectors, varith::result_value1, {3}), Values{24});
}

TEST_F(SignalBlocks, BitUsesItsInputsUpToTheFirstThatIsNotWired)
{
    // Input 3 is left out on purpose: input 4 is wired and has a mask, but must not reach any
    // result because of the gap before it.
    const Block bits = drive.create(Type::bit, {{bit::parid_input1, user_i4},
                                                {bit::parid_input2, other_i4},
                                                {bit::parid_input4, 310},
                                                {bit::operand_a1, 0xF0},
                                                {bit::operand_b1, 4},
                                                {bit::operand_a2, 0xFF},
                                                {bit::operand_b2, 16},
                                                {bit::operand_a4, 1}});
    drive.input() = 0x1234;
    drive.other() = 0x5600FE;
    // Pack masks each input with its operand a, shifts it left by its operand b and joins the
    // parts: (0x1234 & 0xF0) << 4 is 0x300, and (0x5600FE & 0xFF) << 16 is 0xFE0000. Mask and
    // shift keeps the two parts apart. Unpack shifts right before it masks: 0x1234 >> 4 is 0x123,
    // of which 0xF0 leaves 0x20.
    const struct
    {
        const char* what;
        int mode;
        uint32_t result1, result2;
    } cases[] = {{"and", 1, 0x34, 0},
                 {"or", 2, 0x5612FE, 0},
                 {"xor", 3, 0x5612CA, 0},
                 {"pack", 4, 0xFE0300, 0},
                 {"not", 8, 0xFFFFEDCB, 0xFFA9FF01},
                 {"mask and shift", 9, 0x300, 0xFE0000},
                 {"unpack", 10, 0x20, 0x56}};
    for (const auto& c : cases) {
        bits.set({{bit::mode, c.mode}});
        drive.run();
        EXPECT_EQ(bits[bit::result_value1], c.result1) << c.what;
        // The narrower results are the low 8 and the low 16 bits of the same value.
        EXPECT_EQ(bits[bit::result_value1_ui1], c.result1 % 256) << c.what;
        EXPECT_EQ(bits[bit::result_value1_ui2], c.result1 % 65536) << c.what;
        EXPECT_EQ(bits[bit::result_value2], c.result2) << c.what;
    }
    // A shift by the full width has to give 0. C++ leaves such a shift of a 32-bit value
    // undefined, so the block cannot simply hand the operand to the operator.
    bits.set({{bit::operand_b1, 32}, {bit::mode, 9}});
    drive.run();
    EXPECT_EQ(bits[bit::result_value1], 0);
}

TEST_F(SignalBlocks, EventWriterWritesWhenItsModeSays)
{
    // With no input wired this counter goes up by 1 in every cycle. As it runs before the writer,
    // a written value tells the number of the cycle in which it was written.
    const Block cycles = drive.create(Type::count, {{count::mode, 2}});
    const Block values = drive.create(Type::var);
    const Block writer = drive.create(Type::evwr, {{evwr::parid_event_input, user_i4},
                                                   {evwr::parid_input, cycles.id(count::result_value)},
                                                   {evwr::parid_output_value, values.id(var::variable0_r4)}});
    // The event input is 1, 1, 0, 2, 1, 1 after a 1. Mode 0 does not write, mode 1 writes when the
    // input becomes 1 (cycle 5), mode 2 while it is 1 (cycles 1, 2, 5 and 6), and mode 3 whenever
    // it changes (cycles 3, 4 and 5).
    const Values written[] = {{0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 5, 5}, {1, 2, 2, 2, 5, 6}, {0, 0, 3, 4, 5, 5}};
    for (int mode = 0; mode < 4; mode++) {
        // Starting from 1 keeps the first 1 of the row from being a change.
        drive.input() = 1;
        cycles.set({{count::result_value, 0}});
        values.set({{var::variable0_r4, 0}});
        writer.set({{evwr::mode, mode}});
        EXPECT_EQ(drive.responses(values, var::variable0_r4, {1, 1, 0, 2, 1, 1}), written[mode]) << mode;
    }
    // A value is cut to the type of its target, as in a request.
    writer.set({{evwr::parid_input, other_r4}, {evwr::parid_output_value, values.id(var::variable0_i2)}});
    // The writer is still in mode 3, so the change from 1 to 7 triggers it. 65534.9 loses its
    // fraction, and the low 16 bits of 65534 read as a signed number are -2.
    drive.other_r4() = 65534.9F;
    EXPECT_EQ(drive.responses(values, var::variable0_i2, {7}), Values{-2});
}

TEST_F(SignalBlocks, EventWriterStartsAMovement)
{
    drive.switch_on();
    drive.write(parid::start_homing, {0, 0, 0});
    // The target is a parameter that starts a movement when written, so the value passed on, 25,
    // becomes the position to go to.
    drive.create(Type::evwr, {{evwr::parid_event_input, user_i4},
                              {evwr::parid_input, other_i4},
                              {evwr::parid_output_value, parid::start_absolute_move}});
    drive.other() = 25;
    drive.write(user_i4, 1);
    drive.cycle(500);
    EXPECT_EQ(drive.set_position(), 25);
}

TEST_F(SignalBlocks, RunInTheOrderOfTheirCreation)
{
    // Counts the cycles in which the input differs from the output of a delay that has no time
    // set. Such a delay takes over the input in the cycle it runs in, so a difference shows only
    // to a counter that runs before it.
    const auto change_detector = [&](const Block& counter, const Block& last) {
        last.set({{delay::parid_input, user_i4}});
        counter.set({{count::parid_event_input1, user_i4},
                     {count::parid_event_input2, last.id(delay::result_value_i4)},
                     {count::mode, 5}});
    };
    const Block early = drive.create(Type::count);
    // This counter is older than its delay and compares 1200 with the 0 of the cycle before, then
    // 1200 with 1200.
    change_detector(early, drive.create(Type::delay));
    const Block before_late = drive.create(Type::delay);
    const Block late = drive.create(Type::count);
    // Here the delay is older and has already taken the new input, so the counter never sees a
    // difference.
    change_detector(late, before_late);
    EXPECT_EQ(drive.responses(early, count::event_status, {0, 1200, 1200}), (Values{0, 1, 0}));
    EXPECT_EQ(late[count::result_value], 0);
}

TEST_F(SignalBlocks, MuxSwitchesWithOrWithoutAJump)
{
    const Block values = drive.create(Type::var, {{var::variable0_i4, 100}, {var::variable1_i4, 122}});
    const Block selector = drive.create(Type::mux, {{mux::parid_selector_input, user_i4},
                                                    {mux::max_selector_value, 7},
                                                    {mux::parid_input0, values.id(var::variable0_i4)},
                                                    {mux::parid_input7, values.id(var::variable1_i4)},
                                                    {mux::mode, 1}});
    // 20 is above the maximum and selects input 7, as does -1; 3 selects an input that is not
    // wired and gives 0.
    EXPECT_EQ(drive.responses(selector, mux::output_value_i4, {20, 3, -1, 0}), (Values{122, 0, 122, 100}));

    // Mode 2 keeps the output where it was when the selector moves: the offset of -22 stays, so
    // the 122 of input 7 appears as 100, and 123 then as 101.
    selector.set({{mux::mode, 2}});
    EXPECT_EQ(drive.responses(selector, mux::output_value_i4, {7, 7}), (Values{100, 100}));
    values.set({{var::variable1_i4, 123}});
    EXPECT_EQ(drive.responses(selector, mux::output_value_i4, {7}), Values{101});

    values.set({{var::variable1_i4, 122}});
    // Both settings describe the same ramp for the jump of 22: over 10 cycles, or at 2200 per
    // second, it is 2.2 per cycle. The expected steps are whole units of 2, so the ramp lasts 11
    // cycles.
    selector.set({{mux::time_offset_ramp, 10000}, {mux::gradient_offset_ramp, 2200}});
    for (int mode : {3, 4}) {
        // Selects input 0 again, so that each mode starts its ramp from 100.
        drive.input() = 0;
        selector.set({{mux::mode, mode}});
        drive.run();
        // The parentheses make twelve sevens; braces would make a list of 12 and 7.
        EXPECT_EQ(drive.responses(selector, mux::output_value_i4, Values(12, 7)),
                  (Values{102, 104, 106, 108, 110, 112, 114, 116, 118, 120, 122, 122}))
            << mode;
    }
}

TEST_F(SignalBlocks, MinmaxFindsTheExtremeOfItsKind)
{
    drive.other() = -5;
    drive.other_r4() = -5.5;
    const Block integers =
        drive.create(Type::minmax, {{minmax::parid_input1, user_i4}, {minmax::parid_input2, other_i4}});
    const Block floats =
        drive.create(Type::minmax, {{minmax::parid_input1, user_r4}, {minmax::parid_input2, other_r4}});
    // Mode 1 gives the smaller value, mode 2 the greater and mode 4 the greater magnitude, so -5
    // against 3 gives 5. Feeding 3.5 reaches the integer block as 3.
    for (const auto& [mode, integer, real] : {std::tuple{1, -5, -5.5}, {2, 3, 3.5}, {4, 5, 5.5}}) {
        integers.set({{minmax::mode, mode}});
        floats.set({{minmax::mode, mode}});
        drive.feed(3.5);
        EXPECT_EQ(integers[minmax::output_value_i4], integer);
        EXPECT_EQ(floats[minmax::output_value_r4], real);
    }
}

TEST_F(SignalBlocks, AFullFifoKeepsItsOldestOrItsNewestValues)
{
    const Block taker = drive.create(Type::var);
    // The parameters take effect in the order of the list: a distance of 7 fits a length of 8, and
    // shortening the buffer to 3 pulls it back to 2, the last place.
    const Block buffer = drive.create(Type::fifo, {{fifo::max_length, 8},
                                                   {fifo::distance_output_value2, 7},
                                                   {fifo::max_length, 3},
                                                   {fifo::parid_input, user_i4},
                                                   {fifo::parid_input_event, other_i4},
                                                   {fifo::parid_output_event, taker.id(var::variable0_i4)}});
    EXPECT_EQ(buffer[fifo::distance_output_value2], 2);
    buffer.set({{fifo::distance_output_value2, 1}});
    // Of the values 1 to 5, mode 2 keeps 1, 2, 3 by refusing new ones when full, and mode 3 keeps
    // 3, 4, 5 by dropping old ones.
    for (const auto& [mode, oldest] : {std::pair{2, 1.0}, {3, 3.0}}) {
        buffer.set({{fifo::mode, 0}, {fifo::mode, mode}});
        for (int value = 1; value <= 5; value++)
            pulse(drive.other(), value);
        EXPECT_EQ(buffer[fifo::actual_length], 3);
        EXPECT_EQ(buffer[fifo::output_value2_i4], oldest + 1);
        // Writing to the second output replaces the buffered value it points to, here the second
        // oldest, so 77 comes out later in its place.
        buffer.set({{fifo::output_value2_i4, 77}});
        Values taken;
        // One round more than there are values: once the buffer is empty, the output holds the
        // last value and a further event changes nothing.
        for (int k = 0; k < 4; k++) {
            taken.push_back(buffer[fifo::output_value_i4]);
            // Two cycles at 1 take just one value, because the event is the rising edge and not
            // the level.
            for (int level : {1, 1, 0}) {
                taker.set({{var::variable0_i4, level}});
                drive.run();
            }
        }
        EXPECT_EQ(taken, (Values{oldest, 77, oldest + 2, oldest + 2}));
        EXPECT_EQ(buffer[fifo::actual_length], 0);
    }
}

TEST_F(SignalBlocks, DelayTakesWholeCycles)
{
    // 2.4 ms is cut to two cycles, and the parameter reads back as the time in use.
    const Block late = drive.create(Type::delay, {{delay::parid_input, user_i4}, {delay::time, 0.0024}});
    EXPECT_EQ(late[delay::time], 0.002F);
    EXPECT_EQ(drive.responses(late, delay::result_value_r4, {1, 2, 3, 4}), (Values{0, 0, 1, 2}));
    // The delay is now 150 cycles. The signal nears 400 by one unit per cycle, so the output is
    // still at 250.
    late.set({{delay::time, 0.15}});
    drive.travel_to(400);
    EXPECT_EQ(late[delay::result_value_i4], 250);
}

TEST_F(SignalBlocks, CmpKeepsATrueResultWithinItsHysteresis)
{
    // Inside turns true from 9 to 11 and stays so from 8.5 to 11.5. Outside turns true beyond 9
    // and 11 and ends only on reaching 9.5 or 10.5.
    const Block window = drive.create(
        Type::cmp,
        {{cmp::parid_input, user_r4}, {cmp::threshold, 10}, {cmp::window, 1}, {cmp::hysteresis_window, 0.5}});
    const struct
    {
        const char* what;
        int mode;
        Values inputs, results;
    } cases[] = {
        {"inside", 2, {8.9, 9, 11.5, 11.6, 11.1, 11, 8.5, 8.4}, {0, 1, 1, 0, 0, 1, 1, 0}},
        {"outside", 5, {10, 11.1, 10.6, 10.5, 9, 8.9, 9.4, 9.5}, {0, 1, 1, 0, 0, 1, 1, 0}},
        {"above, from its first change on", 12, {20, 20, 10, 20}, {0, 0, 0, 1}},
    };
    for (const auto& c : cases) {
        // Setting the mode starts the comparison afresh. In the last row the first 20 therefore
        // counts as the initial state and not as a change from the 9.5 before; only after the 10
        // does a 20 give 1.
        window.set({{cmp::mode, c.mode}});
        EXPECT_EQ(drive.responses(window, cmp::result_value, c.inputs), c.results) << c.what;
    }
}

TEST_F(SignalBlocks, CountCountsLevelsOrEdgesUpToItsMaximum)
{
    const Block counter =
        drive.create(Type::count, {{count::parid_event_input1, user_i4}, {count::max_counter_value, 3}});
    // The last hex digit of the mode is the comparison of input 1 with input 2, which is not wired
    // and counts as 0. 0x10 counts when it becomes true, 0x20 when it ceases to be, 0x30 both, and
    // 0x100 counts down. Beyond the maximum of 3 the count goes on at 0, and down from 0 at 3.
    const struct
    {
        const char* what;
        int mode;
        Values counts;
    } cases[] = {
        {"while greater", 0x4, {1, 2, 2, 3, 3, 0}},      {"while less or equal", 0x3, {0, 0, 1, 1, 2, 2}},
        {"becoming greater", 0x14, {1, 1, 1, 2, 2, 3}},  {"ceasing to be unequal", 0x25, {0, 0, 1, 1, 1, 1}},
        {"both edges, down", 0x134, {3, 3, 2, 1, 0, 3}},
    };
    for (const auto& c : cases) {
        // The row before ended with 1; without this the first 1 would be no edge.
        drive.input() = 0;
        counter.set({{count::result_value, 0}, {count::mode, c.mode}});
        EXPECT_EQ(drive.responses(counter, count::result_value, {1, 1, 0, 1, -1, 1}), c.counts) << c.what;
    }

    drive.input() = 0;
    counter.set({{count::result_value, 0}, {count::parid_enable_input, other_i4}, {count::mode, 0x14}});
    // The input rises while the counter is disabled. Enabling it later must not count that edge,
    // only the next one.
    drive.feed(1);
    drive.other() = 1;
    EXPECT_EQ(drive.responses(counter, count::result_value, {1, 0, 1}), (Values{0, 0, 1}))
        << "an old edge is none";
    // The trigger is wired to a signal that is already 1, which is enough to set the counter to 2
    // and so meet the compare value.
    counter.set({{count::value_to_set_counter, 2},
                 {count::comparator_compare_value, 2},
                 {count::parid_trigger_input_to_set_counter_value, other_i4}});
    EXPECT_EQ(drive.responses(counter, count::comparator_status, {0}), Values{1});
}

TEST_F(SignalBlocks, PidLimitsItsIntegralAndStartsWithoutAKick)
{
    const Block loop = drive.create(Type::pid, {{pid::parid_input, user_r4},
                                                {pid::parid_enable_input, other_i4},
                                                {pid::gain_factor, 2},
                                                {pid::integral_time, 0.002},
                                                {pid::max_integral_action, 45},
                                                {pid::derivative_action_time, 0.004},
                                                {pid::time_delay_constant, 0.002}});
    EXPECT_EQ(drive.responses(loop, pid::result_value, {10}), Values{0});
    drive.other() = 1;
    // The proportional part is 2 * 10 = 20, and the integral grows by 20 * 1 ms / 2 ms = 10 per
    // cycle. It stops at 25, where both together reach 45. The input was 10 before enabling, so
    // there is no derivative part.
    EXPECT_EQ(drive.responses(loop, pid::result_value, {10, 10, 10, 10}), (Values{30, 40, 45, 45}));
    // A step of 2 gives 2 * 2 * 0.004 / 0.002 = 8, and half of it remains after each cycle of 1
    // ms.
    EXPECT_EQ(drive.responses(loop, pid::result_dt1_part, {12, 12, 12}), (Values{8, 4, 2}));
    // A constant shorter than a cycle acts as one cycle: the step of 1 gives 2 * 1 * 0.004 / 0.001
    // = 8 and nothing remains afterwards.
    loop.set({{pid::time_delay_constant, 0.0001}});
    EXPECT_EQ(drive.responses(loop, pid::result_dt1_part, {13, 13, 13}), (Values{8, 0, 0}));
}

TEST_F(SignalBlocks, FiltersHaveTheirGainsAtTheirFrequencies)
{
    // At 1 Hz and a corner of 20 Hz a first-order low pass leaves 1 / sqrt(1 + 0.05 * 0.05) =
    // 0.99875 of the amplitude. Mode 5 multiplies the centre frequency by the wired coefficient,
    // which is 2, so the stop moves from 20 to 40 Hz.
    const struct
    {
        const char* what;
        int mode;
        double a1, frequency, amplitude;
    } cases[] = {
        {"low pass far below", 1, 0, 1, 998.75},      {"low pass at its corner", 1, 0, 20, 707.1},
        {"high pass at its corner", 2, 0, 20, 707.1}, {"high pass far below", 2, 0, 1, 49.9},
        {"DT1 differentiates", 3, 0.5, 1, 3133.6},    {"band stop at its centre", 4, 0.5, 20, 0},
        {"band stop far below", 4, 0.5, 1, 998.75},   {"moved band stop", 5, 0.5, 40, 0},
    };
    drive.other_r4() = 2;
    for (const auto& c : cases) {
        const Block block = drive.create(Type::filter, {{filter::parid_input, user_r4},
                                                        {filter::parid_coefficient_c, other_r4},
                                                        {filter::coefficient_a0, 20},
                                                        {filter::coefficient_a1, c.a1},
                                                        {filter::mode, c.mode}});
        EXPECT_NEAR(amplitude(block, c.frequency), c.amplitude, 0.5) << c.what;
        block.set({{filter::mode, 0}});
    }

    drive.input_r4() = 0;
    const Block general = drive.create(Type::filter, {{filter::parid_input, user_r4},
                                                      {filter::coefficient_a0, 0.25},
                                                      {filter::coefficient_a1, -0.5},
                                                      {filter::coefficient_b0, 3},
                                                      {filter::coefficient_b1, 2},
                                                      {filter::coefficient_b2, 1},
                                                      {filter::mode, 6}});
    // Each output is b2, b1 and b0 times the latest three inputs, less a1 and a0 times the last
    // two outputs. After the single 1 this gives 1, then 2 + 0.5 * 1 = 2.5, then 3 + 0.5 * 2.5 -
    // 0.25 * 1 = 4, then 0.5 * 4 - 0.25 * 2.5 = 1.375.
    EXPECT_EQ(drive.responses(general, filter::result_value_r4, {1, 0, 0, 0}), (Values{1, 2.5, 4, 1.375}));
}

TEST_F(SignalBlocks, ABandStopFollowsItsFrequencyAndTakesANewDamping)
{
    drive.other_r4() = 2;
    const Block block = drive.create(Type::filter, {{filter::parid_input, user_r4},
                                                    {filter::parid_coefficient_c, other_r4},
                                                    {filter::coefficient_a0, 20},
                                                    {filter::coefficient_a1, 0.5},
                                                    {filter::mode, 5}});
    EXPECT_NEAR(amplitude(block, 40), 0, 0.5);
    // Only the wired factor changes, from 2 to 1. The running filter has to move its stop from 40
    // to 20 Hz without its mode being set again.
    drive.other_r4() = 1;
    EXPECT_NEAR(amplitude(block, 20), 0, 0.5);
    EXPECT_NEAR(amplitude(block, 40), 833.7, 0.5);
    // The new damping is written while the filter is off and used when mode 5 starts again. The
    // greater damping widens the stop, so less of the 40 Hz gets through.
    block.set({{filter::mode, 0}, {filter::coefficient_a1, 2}, {filter::mode, 5}});
    EXPECT_NEAR(amplitude(block, 40), 353.2, 0.5);
}

TEST_F(SignalBlocks, FiltersStayStableAtVeryLowFrequenciesAndAcrossTheWrap)
{
    drive.input() = INT32_MAX;
    // A corner of 0.01 Hz means a time constant of 1 / (2 * pi * 0.01) = 15.915 s. The filter
    // starts at the input it finds, INT32_MAX.
    const Block slow = drive.create(
        Type::filter, {{filter::parid_input, user_i4}, {filter::coefficient_a0, 0.01}, {filter::mode, 1}});
    const Block no_frequency = drive.create(
        Type::filter, {{filter::parid_input, user_i4}, {filter::coefficient_a1, 1}, {filter::mode, 5}});
    drive.input() += 1000;
    drive.run(15915); // the time constant
    // After one time constant 632.1 of the step of 1000 is reached. Counted from INT32_MAX, which
    // lies 1 before INT32_MIN across the wrap, that is INT32_MIN + 631.1.
    EXPECT_NEAR(slow.pair(filter::result_value_i4), INT32_MIN + 631.1, 0.1);
    // With a frequency of 0 the band stop has nothing to stop and passes the input on.
    EXPECT_NEAR(no_frequency.pair(filter::result_value_i4), drive.input(), 1);
}

TEST_F(SignalBlocks, IplMakesARampOfStairsAndHoldsWhenTheyEnd)
{
    // The input climbs by 10 per cycle on average, in stairs of 40 every fourth cycle or of 10 in
    // each.
    for (const auto& [mode, cycles] : {std::pair{1, 4}, {2, 4}, {4, 4}, {2, 1}, {4, 1}}) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", cycles " << cycles);
        drive.input() = INT32_MAX - 4000;
        const Block smooth = drive.create(Type::ipl, {{ipl::parid_input, user_i4},
                                                      {ipl::cycle_time, 1000 * cycles},
                                                      {ipl::extrapolation_time, 2000},
                                                      {ipl::mode, mode}});
        // The distance by which the output trails the input, with the fraction taken into account.
        const auto lag = [&] {
            return drive.input() - static_cast<int32_t>(smooth[ipl::result_value_i4]) -
                   smooth[ipl::result_value_i4_fraction];
        };
        for (int k = 0; k < 800; k++) {
            if (k % cycles == 0)
                drive.input() += 10 * cycles;
            const double before = lag();
            drive.run();
            // The input stands still between the two readings, so the lag shrinks by what the
            // output moved, which has to be 10 in each cycle. The first 390 cycles are for
            // settling; the input passes INT32_MAX soon after them, so the wrap is among the
            // checked cycles.
            ASSERT_TRUE(k < 390 || std::fabs(before - lag() - 10) < 0.001) << k;
        }
        const double before = lag();
        // The stairs have ended. The output goes on for the extrapolation time of two cycles, 2 *
        // 10 = 20, and then holds for the rest of the 50.
        drive.run(50);
        EXPECT_NEAR(before - lag(), 20, 0.001);
    }
}

} // namespace
} // namespace block_bench
