/// The tool with which engineers try a single axis during commissioning. It writes its commands into the axis structure, and
/// works on a copy of it as long as it has the axis for itself.
#pragma once

#include "axis_structure.h"
#include "bench/controller.h"

#include <gtest/gtest.h>

namespace test_support
{

class TestTool
{
public:
    TestTool(bench::Controller& controller, DRX40AXIS_typ& tested) : plc(controller), axis(tested) {}

    /// The copy; the structure of the program when the tool doesn't have the axis.
    DRX40AXIS_typ& copy() { return *reinterpret_cast<DRX40AXIS_typ*>(axis.test_link.structure_in_use); }

    void ask() { axis.test_link.command = 1; }
    bool has_axis() const { return axis.test_link.command == 0 && axis.test_link.exclusive_state == 1; }
    void take()
    {
        ask();
        ASSERT_TRUE(plc.run_until([&] { return has_axis(); }, limit));
        ASSERT_NE(&copy(), &axis);
    }

    /// Whatever the tool has started is stopped first, unless told otherwise.
    void give_back(bool keep_movement = false)
    {
        copy().test_link.keep_movement = keep_movement;
        copy().test_link.command = 2;
        ASSERT_TRUE(plc.run_until([&] { return axis.test_link.exclusive_state == 2; }, limit));
    }

    uint16_t act(uint16_t subject, uint16_t action)
    {
        nc_test_link& link = copy().test_link;
        link.subject = subject;
        link.action = action;
        link.request = 1;
        EXPECT_TRUE(plc.run_until([&] { return link.request == 0; }, limit)) << subject << ", " << action;
        return link.result;
    }

private:
    static constexpr bench::Usec limit = std::chrono::seconds(10);

    bench::Controller& plc;
    DRX40AXIS_typ& axis;
};

} // namespace test_support
