/// A fixture with the library running on one emulated drive, whose axes are switched on and homed.
#pragma once

#include "cyclic_data.h"
#include "fake_manager.h"
#include "homing.h"
#include "jog.h"
#include "moves.h"
#include "position_records.h"
#include "power_and_status.h"

#include <gtest/gtest.h>

class LibraryTest : public testing::Test
{
protected:
    /// Calls a block once in each cycle until the condition holds.
    template <class Block, class Condition>
    bool call_until(void (*function)(Block*), Block& block, Condition condition, int cycles = 20)
    {
        for (int i = 0; i < cycles; ++i) {
            function(&block);
            if (condition())
                return true;
            manager.cycle();
        }
        return false;
    }

    /// The drive has reached the target.
    void end_movement()
    {
        axis.movement = {};
        axis.basis_move.target_reached = 1;
    }

    struct RunningManager : FakeManager
    {
        RunningManager()
        {
            start_library();
            power_up();
        }
    };

    RunningManager manager;
    DRX40AXIS_typ& axis = manager.axis();
    DRX40AXIS_typ& vax = manager.virtual_axis();
    motion_library::McObj& object = manager.library_object(axis);
};
