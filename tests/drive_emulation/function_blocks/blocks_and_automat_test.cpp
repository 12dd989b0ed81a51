// Function blocks that watch and steer the cam automat, as the couplings of the motion library wire them.

#include "block_bench.h"

#include "../cam/automat_bench.h"

namespace block_bench
{
namespace
{

// Creates blocks on the drive of another bench, in the instance `first_library_instance` instead
// of counting up. A second call with the same type would therefore return the same block and
// overwrite its settings.
Block create_block(Type type, const std::vector<Setting>& settings)
{
    const Block block{type, first_library_instance};
    EXPECT_EQ(write_word(parid::function_block_create, block.id(0)), Refusal{});
    block.set(settings);
    return block;
}

TEST(BlocksAndAutomat, ASignalFromABlockChangesTheStateInTheSameCycle)
{
    AutomatBench bench;
    bench.state(2, {.events = {{on::signal3, 3}, {on::state_end, 2, at_end}}});
    bench.state(3, {.events = {{on::state_end, 3, at_end}}});
    // Builds the chain from state to signal. The sources are created before the blocks that read
    // them, since a source that does not exist is refused.
    const Block packed = create_block(Type::bit, {{bit::parid_input1, bench.number(AUT(actual_state))},
                                                  {bit::operand_a1, 255},
                                                  {bit::operand_b1, 1},
                                                  {bit::mode, 4}});
    const Block gate = create_block(Type::logic, {{logic::parid_input1, packed.id(bit::result_value1)},
                                                  {logic::parid_input2, other_i4},
                                                  {logic::mode, 8}});
    create_block(Type::evwr, {{evwr::parid_event_input, gate.id(logic::result_value)},
                              {evwr::parid_input, packed.id(bit::result_value1)},
                              {evwr::parid_output_value, bench.number(AUT(set_signal))}});
    bench.start(2);
    // With the second input of the gate at 0, five cycles must leave the state alone. Opening the
    // gate then has to pass through LOGIC, EVWR and the automat within a single cycle.
    bench.drive.cycle(5);
    EXPECT_EQ(bench.actual_state(), 2);
    bench.second = 1;
    bench.drive.cycle();
    EXPECT_EQ(bench.actual_state(), 3);
}

} // namespace
} // namespace block_bench
