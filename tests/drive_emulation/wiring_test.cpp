// What hangs units together: the cyclic function list, sources by parameter number, positions.

#include "emulated_drive_bench.h"

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_sources.h"

#include <gtest/gtest.h>
#include <limits>

using namespace drive_emulation;

namespace
{

// Argument of one list entry. The list links `node`, and the call finds its letter and the shared
// string through the argument. With `once` set, the entry takes itself off the list from inside
// its own call.
struct Step
{
    std::string* order;
    char name;
    cycfct_el node{};
    bool once = false;
};

void note(pxc_axis& axis, void* argument)
{
    Step& step = *static_cast<Step*>(argument);
    *step.order += step.name;
    if (step.once)
        delete_cycfct_el(axis, step.node);
}

TEST(CyclicFunctions, RunInTheirOrderAndMayDeleteThemselves)
{
    EmulatedDriveBench drive;
    pxc_axis& axis = drive.axis();
    init_cycfctlist(axis);
    std::string order;
    Step system{&order, 's'}, once{&order, 'o', {}, true}, block{&order, 'b'}, front{&order, 'f'},
        last{&order, 'l'};
    enter_cycsysfct(axis, system.node, note, &system);
    enter_cycsysfct(axis, once.node, note, &once);
    enter_cycsysfct(axis, last.node, note, &last);
    enter_cycfbfct(axis, block.node, note, &block);
    enter_cycsysfct_front(axis, front.node, note, &front);
    // The argument is `last` on purpose: if the node were entered again or its argument replaced,
    // a surplus or wrong `l` would show in the string.
    enter_cycsysfct(axis, system.node, note, &last); // is in the list: nothing happens
    execute_cycfctlist(axis);
    // The front entry leads, then `b`, although it was entered after `s`, `o` and `l`. Those three
    // keep their order of entry.
    EXPECT_EQ(order, "fbsol");
    order.clear();
    delete_cycfct_el(axis, last.node);
    delete_cycfct_el(axis, last.node);
    // `once` left the list during the first run, so its node can be entered again. Of the next two
    // runs the first gives `fbso`, the second `fbs`.
    enter_cycsysfct(axis, once.node, note, &once);
    execute_cycfctlist(axis);
    execute_cycfctlist(axis);
    EXPECT_EQ(order, "fbsofbs");
}

TEST(Sources, GiveAPositionPairForEveryNumericType)
{
    EmulatedDriveBench drive;
    pxc_axis& axis = drive.axis();
    axis.loop.set_position = {12, 0.5F};
    drive.write(parid::function_block_user_r4_variable1, 0.25);
    drive.write(parid::function_block_user_i4_variable1, -9);
    position_source source{};
    // The result is true for a refusal, so false is the good case.
    EXPECT_FALSE(get_ax_pos_ptr(axis, source, parid::position_controller_set_position));
    EXPECT_EQ(source.value(), (axis_position{12, 0.5F}));
    EXPECT_FALSE(get_ax_pos_ptr(axis, source, parid::function_block_user_i4_variable1));
    EXPECT_EQ(source.value(), (axis_position{-9, 0}));
    EXPECT_FALSE(get_ax_pos_ptr(axis, source, parid::function_block_user_r4_variable1));
    EXPECT_EQ(source.value(), (axis_position{0, 0.25F}));
    EXPECT_TRUE(get_ax_pos_ptr(axis, source, parid::memory_test4)); // a single byte is no position
    EXPECT_TRUE(get_ax_pos_ptr(axis, source, parid::drive_error_record));
    EXPECT_EQ(source.value(), (axis_position{0, 0.25F})); // a refusal changes nothing
}

TEST(Positions, KeepTheirFractionAndSaturate)
{
    axis_position position{2000000000, 0.75F};
    advance(position, 0.5F);
    // 0.75 + 0.5 = 1.25, so one unit is carried and 0.25 stays.
    EXPECT_EQ(position, (axis_position{2000000001, 0.25F}));
    advance(position, -2.5F);
    // The sum is taken as a double, so it does not matter how the value is split between units and
    // fraction.
    EXPECT_EQ(position.units + static_cast<double>(position.fraction), 1999999998.75);
    EXPECT_EQ(truncate(-1.9F), -1);
    EXPECT_EQ(truncate(3e9F), INT32_MAX);
    EXPECT_EQ(truncate(-3e9F), INT32_MIN);
    EXPECT_EQ(truncate(std::numeric_limits<float>::quiet_NaN()), 0);
}

} // namespace
