/// Every block that commands or locks is disturbed in every way at every step of its start. Each family has a file of rows
/// in this folder:
///
///     TEST(Disturbed, MC_Halt)
///     {
///         disturb<MC_Halt_typ>({.inputs = {.Deceleration = 50'000}, .moving = true, .after_error = AfterError::goes_on});
///     }
///
/// A block also starts, works and ends beside displays that keep the manager at work whenever it is called.
///
/// After each disturbance no lock is held, no axis moves in StandStill, a block that shows an error has halted its axis,
/// the block comes back to rest, and a fresh `MC_MoveAbsolute` works. One instance serves for all trials of a machine, until its
/// program is loaded anew: then a new one has to get as far as the undisturbed one.
///
/// For a longer search, at each of the first 150 calls and not only around the changes of state:
///     DISTURBED_CALLS=150 system_tests --gtest_filter='Disturbed*'
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"

#include "parameter_ids.h"

#include <gtest/gtest.h>

#include <deque>
#include <functional>

namespace disturbances
{

/// Where a row runs. Inputs, trigger and other blocks disturb it on the emulated drive if it has one; only the simulated
/// drive refuses requests and gets lost.
enum class Drives : uint8_t
{
    both,
    emulated,
    simulated
};

/// What the axis does when the block shows an error.
enum class AfterError : uint8_t
{
    stands,
    goes_on
};

/// The master of a record that has `Master`. It runs forwards at 1000 units/s.
enum class MasterAxis : uint8_t
{
    virtual_of_same_drive,
    on_other_drive ///< its drive is lost too, in turn
};

/// What the functions of a row work with. Programs run in task class 2.
struct Machine
{
    bench::Controller& plc;
    DRX40AXIS_typ& axis;          ///< real; homed, and switched on unless the row says otherwise
    DRX40AXIS_typ& master;        ///< virtual
    bench::SimulatedDrive* drive; ///< of `axis`; 0 on the emulated drive

    /// Runs a block with `Execute` to its end, and returns whether that is `Done`.
    template <class Block>
    bool execute(Block block)
    {
        block.Execute = true;
        for (int call = 0; call < 5000 && !block.Done && !block.Error; ++call)
            plc.in_cycle(2, [&] { plc.call(block); });
        EXPECT_TRUE(block.Done) << Block::exported_name << ": error " << block.ErrorID;
        const bool done = block.Done;
        block.Execute = false;
        plc.in_cycle(2, [&] { plc.call(block); });
        return done;
    }
};

/// The part of a row that does not depend on the kind of block.
struct Conditions
{
    Drives drives;
    bench::AxisOptions axis;
    MasterAxis master;
    bool switched_off;
    bool moving;
    AfterError after_error;
    bool may_fail;
    bool fresh_drive;
    std::function<void(Machine&)> set_up;
    int task_class;
    bool resumes;
    bool outlives_program;
};

template <class Block>
struct Row
{
    Block inputs = {}; ///< without axes and trigger
    Drives drives = Drives::both;
    bench::AxisOptions axis = {}; ///< its attributes and parameters
    MasterAxis master = MasterAxis::virtual_of_same_drive;
    bool switched_off = false; ///< the block starts on an axis that is Disabled
    bool moving = false;       ///< the block starts on an axis that runs at 1000 units/s
    AfterError after_error = AfterError::stands;
    bool may_fail = false; ///< on the simulated drive, the undisturbed start may end with an error
    /// The simulated drive restarts before each trial: for what is set up only once.
    bool fresh_drive = false;
    /// After the start of the machine and after each restart of a drive: cams, values of the simulated drive.
    std::function<void(Machine&)> set_up = {};
    /// Before each trial: further inputs, a coupling that has to run.
    std::function<void(Machine&, Block&)> prepare = {};
    /// Before each call of a trial, counted from 0: inputs that come later, such as a start command.
    std::function<void(Block&, int call)> each_call = {};
    /// Changes an input that must not change while the block works; with false, changes it back.
    std::function<void(Block&, bool changed)> change_input = {};
    int task_class = 2;   ///< in which the block and its rivals are called
    bool resumes = false; ///< it goes on without ending when `Enable` is set again during its halt
    /// What it has in the drive stays taken when its program is loaded anew, so it has to be disabled before.
    bool outlives_program = false;
};

/// The `change_input` of a coupling.
template <class Block>
void change_master_parameter(Block& block, bool changed)
{
    block.MasterParID = changed ? parid::vax_position : 0;
}

/// A block as the trials see it.
struct Subject
{
    struct Outputs
    {
        int state;
        bool busy;
        uint16_t error;

        bool operator==(const Outputs&) const = default;
    };

    bool has_master;
    bool has_enable;
    std::function<void(DRX40AXIS_typ*)> set_axis;
    std::function<void(DRX40AXIS_typ*)> set_master;
    std::function<void(bool)> set_trigger;
    std::function<void(bool)> change_input;
    std::function<void(Machine&)> prepare;
    std::function<void(int call)> each_call;
    std::function<void(bench::Controller&)> call;
    std::function<Outputs()> outputs;
};

/// Runs the trials of a row. `new_instance` is called for each machine and each time when a program is loaded anew.
void run_trials(const Conditions&, const std::function<Subject()>& new_instance);

// clang-format off
template <class Block> concept WithMaster = requires(Block block) { block.Master; };
template <class Block> concept WithEnable = requires(Block block) { block.Enable; };
// clang-format on

template <class Block>
Subject subject_of(Block& block, const Row<Block>& row)
{
    Subject subject = {.has_master = WithMaster<Block>, .has_enable = WithEnable<Block>};
    subject.set_axis = [&](DRX40AXIS_typ* axis) {
        if constexpr (requires { block.Slave; })
            block.Slave = axis;
        else
            block.Axis = axis;
    };
    subject.set_master = [&]([[maybe_unused]] DRX40AXIS_typ* master) {
        if constexpr (requires { block.Master; })
            block.Master = master;
    };
    subject.set_trigger = [&](bool level) {
        if constexpr (requires { block.Execute; })
            block.Execute = level;
        else
            block.Enable = level;
    };
    if (row.change_input)
        subject.change_input = [&](bool changed) { row.change_input(block, changed); };
    if (row.prepare)
        subject.prepare = [&](Machine& machine) { row.prepare(machine, block); };
    if (row.each_call)
        subject.each_call = [&](int call) { row.each_call(block, call); };
    subject.call = [&](bench::Controller& plc) { plc.call(block); };
    subject.outputs = [&]() -> Subject::Outputs {
        if constexpr (requires { block.Internal; })
            return {block.Internal.State, block.Busy, block.ErrorID};
        else
            return {block.State, block.Busy, block.ErrorID};
    };
    return subject;
}

template <class Block>
void disturb(const Row<Block>& row)
{
    std::deque<Block> instances; // the drive's answer may come when nobody calls the block any more
    run_trials({row.drives, row.axis, row.master, row.switched_off, row.moving, row.after_error, row.may_fail,
                row.fresh_drive, row.set_up, row.task_class, row.resumes, row.outlives_program},
               [&] { return subject_of(instances.emplace_back(row.inputs), row); });
}

} // namespace disturbances
