/// A belt and a printing head that follows it, with what nearly every machine needs: it stops at an emergency stop and at an
/// error, and runs again when the operator has acknowledged that and presses the start button anew.
#pragma once

#include "bench/emulated_axis.h"
#include "motion_blocks.h"

#include <cstdio>

class Printer
{
public:
    struct Buttons
    {
        bool start;
        bool emergency_stop;
        bool acknowledge;
    };

    explicit Printer(bench::Controller& plc)
        : belt_{bench::emulated_axis(plc, "gBelt", {.attributes = R"(PLCopen_ModPos="1000,1")"})},
          head_{bench::emulated_axis(plc, "gHead", {.attributes = R"(PLCopen_ModPos="1000,1")"})}
    {}

    /// Belongs into a fast task class.
    void call_blocks(bench::Controller& plc)
    {
        for (Axis* axis : {&belt_, &head_}) {
            plc.call(axis->power);
            plc.call(axis->home);
            plc.call(axis->stop);
            plc.call(axis->reset);
        }
        plc.call(follow_);
        plc.call(run_);
    }

    /// Belongs into the same task class or a slower one: an `Execute` that is shorter than one cycle of its block's class
    /// is never seen.
    void decide(const Buttons& pressed)
    {
        if (state_ > stopping &&
            (pressed.emergency_stop || any(&Axis::is_disturbed) || failed(follow_) || failed(run_)))
            state_ = stopping;
        // `Status` tells when a drive is off. A new `Enable` does not keep it on.
        const bool ready =
            state_ == waiting && !pressed.emergency_stop && !any(&Axis::is_disturbed) && !any(&Axis::is_on);
        switch (state_) {
        case waiting:
            if (ready && pressed.start && start_was_free_)
                state_ = switching_on;
            break;
        case stopping: // the head too: it would else stay coupled to the belt, and could not be homed
            if (all(&Axis::has_stopped))
                state_ = waiting;
            break;
        case switching_on:
            if (all(&Axis::is_on))
                state_ = homing;
            break;
        case homing:
            if (all(&Axis::is_homed))
                state_ = coupling;
            break;
        case coupling:
            if (follow_.InGear)
                state_ = printing;
            break;
        case printing: break;
        }
        // A button that is still held when the machine is ready again must not start it.
        start_was_free_ = ready && !pressed.start;

        // What is commanded follows from the state alone, so nothing stays set after a stop. But errors are acknowledged in
        // every state: after the loss of a drive, its blocks wait for that, `MC_Stop` too.
        for (Axis* axis : {&belt_, &head_}) {
            axis->power.Enable = state_ >= stopping;
            axis->stop.Execute = state_ == stopping;
            axis->reset.Execute = pressed.acknowledge;
            axis->home.Execute = state_ == homing;
        }
        follow_.Execute = state_ >= coupling;
        run_.Execute = state_ == printing;
    }

    void print_status() const
    {
        std::printf("%-13s   belt %3d   head %3d", names[state_], position_of(belt_), position_of(head_));
    }

    DRX40AXIS_typ& head() { return head_.structure; }

private:
    /// Returns whether a block has ended without doing its job.
    template <class Block>
    static bool failed(const Block& block)
    {
        return block.Error || block.CommandAborted;
    }

    /// An axis with the blocks that switch it on and bring it back after a stop or an error.
    struct Axis
    {
        DRX40AXIS_typ& structure;
        MC_Power_typ power{.Axis = &structure};
        MC_Home_typ home{.Axis = &structure};
        MC_Stop_typ stop{.Axis = &structure, .Deceleration = 8000};
        MC_Reset_typ reset{.Axis = &structure};

        bool is_disturbed() const
        {
            return structure.plcopen_state == plcopen_state::error_stop || power.Error || failed(home);
        }
        bool is_on() const { return power.Status; }
        bool is_homed() const { return home.Done; }
        bool has_stopped() const { return stop.Done || failed(stop); }
    };

    /// The drives are switched on from `stopping` on.
    enum State
    {
        waiting,
        stopping,
        switching_on,
        homing,
        coupling,
        printing
    };
    static constexpr const char* names[] = {"waiting", "stopping", "switching on",
                                            "homing",  "coupling", "printing"};

    bool all(bool (Axis::*test)() const) const { return (belt_.*test)() && (head_.*test)(); }
    bool any(bool (Axis::*test)() const) const { return (belt_.*test)() || (head_.*test)(); }
    static int position_of(const Axis& axis) { return axis.structure.status.position % 1000; }

    State state_ = waiting;
    bool start_was_free_ = false;
    Axis belt_;
    Axis head_;
    MC_GearIn_typ follow_{
        .Master = &belt_.structure, .Slave = &head_.structure, .RatioNumerator = 1, .RatioDenominator = 1};
    MC_MoveVelocity_typ run_{
        .Axis = &belt_.structure, .Velocity = 700, .Acceleration = 2000, .Deceleration = 2000};
};
