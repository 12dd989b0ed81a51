/// What the shifts to a target share: `MC_KQ_Offset`, `MC_KQ_Phasing` and `MC_KQ_OffsetZone`. The generator reads its
/// target from a variable of the drive, or from the user's `ShiftParID`. `Own` is the block, and has beside the engine's
/// hooks:
///
///     static uint16_t generator_mode(const Block&);
///     static uint16_t add_limits(Block&, const DriveBlocks&, ParameterList&, Request, const ModuloRecord& units,
///                                uint16_t& master_source);    // all that precedes the target
///
/// Its hooks `notice`, `sent` and `watch` call `note_start_edge`, `take_target` and `start_or_watch_rest`.
#pragma once

#include "frame/axis_rest.h"
#include "frame/unit_conversion.h"
#include "gear/shifts/generator_master.h"
#include "gear/shifts/shift_engine.h"
#include "single_axis/motor.h"

namespace motion_library::shift
{

inline constexpr auto target_variable = dfx::var::variable0_i4;
inline constexpr auto speed_variable = dfx::var::variable0_r4;

template <class Record, class Own>
struct TargetShift : ShiftHooks<Record>
{
    using Block = Record;
    using ShiftHooks<Record>::output;
    using ShiftHooks<Record>::status;

    static bool by_parameter(const Block& block) { return block.ParIDLatch != 0; }
    static bool at_velocity(const Block& block)
    {
        return Own::generator_mode(block) == shift_mode::at_velocity;
    }
    /// Returns whether the block itself gives the generator its targets.
    static bool has_target(const Block& block) { return !by_parameter(block) && !at_velocity(block); }
    static bool is_additive(const Block& block) { return (block.KindLatch & shift_kind::additive) != 0; }

    // ---- Inputs

    static uint16_t take_common_inputs(Block& block)
    {
        block.ModeLatch = block.Mode;
        block.KindLatch = block.ShiftKind;
        block.ParIDLatch = block.ShiftParID;
        return block.KindLatch <= shift_kind::additive_kept ? 0 : error::input_parameter_invalid;
    }

    /// A shift that follows a parameter would only come back after a reset.
    static uint16_t kind(const Block& block)
    {
        return by_parameter(block) && !at_velocity(block) ? shift_kind::absolute_kept : block.KindLatch;
    }

    static CheckedInputs fixed_inputs(const Block& block)
    {
        return {{block.ShiftParID, block.ParIDLatch},
                {block.Mode, block.ModeLatch},
                {block.ShiftKind, block.KindLatch}};
    }

    /// Additive shifts that come faster than the drive takes them are added up, each rounded by itself.
    static void take_step(Block& block)
    {
        if (!edge::waits(block.StartLatch) || !is_additive(block)) {
            block.Step = 0;
            block.StepRefused = false;
        }
        const ModuloRecord* units = shift_units(block.AxisLatch, Own::shift, false);
        int32_t step = 0;
        block.StepRefused |= units == nullptr || !to_drive_position(*units, block.Shift, step);
        block.Step += step;
        block.ShiftDone = false;
    }

    /// Notes an edge of `StartShift`, with the shift that it brings.
    static void note_start_edge(Block& block, bool listens)
    {
        const bool rises = block.StartShift && (block.StartLatch & edge::level) == 0;
        if (rises && listens && has_target(block))
            take_step(block);
        edge::note_request(block.StartLatch, block.StartShift, block.ShiftStarted);
        if (!listens || (at_velocity(block) && !by_parameter(block)))
            edge::take(block.StartLatch);
    }

    /// An input that stays set from one `Enable` to the next has no new edge; one that has been low in between has.
    static void rest_edge(const Block& block, uint8_t& latch, bool input)
    {
        if (!works(block))
            latch &= input ? edge::level : 0;
    }

    // ---- Lists

    static DriveBlocks drive_blocks(const Block& block)
    {
        static constexpr DriveBlockRow table[] = {
            {.kind = DriveBlockKind::mpgen, .booked_as = generator_owner(Own::shift)}, {DriveBlockKind::var}};
        DriveBlocks blocks(block.AxisLatch, Own::id, table);
        if (by_parameter(block))
            blocks.leave_out(DriveBlockKind::var);
        return blocks;
    }

    static void add_output(const Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        add_to_automat(list, *block.AxisLatch, Own::shift, blocks(dfx::mpgen::output_value_i4));
    }

    static void add_sources(const Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        if (!by_parameter(block))
            blocks.create(list, target_variable);
        blocks.set(list, dfx::mpgen::parid_target_position,
                   by_parameter(block) ? block.ParIDLatch : blocks(target_variable));
    }

    /// A generator that is at work keeps its target. Otherwise it begins where it is; the cyclic output may not show yet that a
    /// coupling has set it to 0.
    static int32_t start_value(const Block& block)
    {
        if (block.GeneratorPhase > parked)
            return block.Target;
        return reset_marks(object_of(block.AxisLatch), Own::shift).done == GeneratorReset::set_back
                   ? 0
                   : output(block);
    }

    /// The sum of additive shifts wraps, as the drive's position does.
    static bool find_target(Block& block, Request request)
    {
        if (request == Request::initialise) {
            block.NextTarget = start_value(block);
            return true;
        }
        if (!has_target(block))
            return true;
        block.NextTarget = is_additive(block) ? block.Target + block.Step : block.Step;
        return !block.StepRefused;
    }

    static uint16_t add_parameters(Block& block, const DriveBlocks& blocks, ParameterList& list,
                                   Request request)
    {
        const ModuloRecord* units = shift_units(block.AxisLatch, Own::shift, by_parameter(block));
        if (units == nullptr || !all_finite(block.Velocity, block.Acceleration) ||
            !find_target(block, request))
            return error::input_parameter_invalid;

        uint16_t master_source = 0;
        if (const uint16_t error = Own::add_limits(block, blocks, list, request, *units, master_source))
            return error;
        if (has_target(block))
            blocks.set(list, target_variable, block.NextTarget);
        if (request == Request::run)
            blocks.set(list, speed_variable, to_drive_speed(*units, block.Velocity));
        if (request == Request::initialise) {
            blocks.set(list, dfx::mpgen::parid_master_position, master_source);
            blocks.set(list, dfx::mpgen::mode, Own::generator_mode(block));
        }
        return 0;
    }

    static bool returns_to_zero(const Block& block)
    {
        return has_target(block) && block.KindLatch < shift_kind::absolute_kept &&
               may_return_to_zero(*block.AxisLatch, Own::shift);
    }

    static void add_no_speed(const Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        if (at_velocity(block) && !by_parameter(block))
            blocks.set(list, speed_variable, 0);
    }

    static void add_stop(const Block& block, const DriveBlocks& blocks, ParameterList& list, Request request)
    {
        if (request != Request::stop_running)
            blocks.set(list, dfx::mpgen::mode, generator_off);
        add_no_speed(block, blocks, list);
        if (request == Request::park && returns_to_zero(block)) {
            detach_shift(list, *block.AxisLatch, Own::shift);
            blocks.set(list, dfx::mpgen::target_position, 0);
            blocks.set(list, target_variable, 0);
        }
    }

    static uint16_t build(Block& block, const DriveBlocks& blocks, ParameterList& list, Request request)
    {
        switch (request) {
        case Request::create:
            blocks.create(list, dfx::mpgen::mode);
            blocks.set(list, dfx::mpgen::mode, generator_off);
            Own::add_sources(block, blocks, list);
            add_no_speed(block, blocks, list); // a block that is gone may have left one
            add_output(block, blocks, list);
            return 0;
        case Request::initialise:
        case Request::start:
        case Request::run: return add_parameters(block, blocks, list, request);
        default: add_stop(block, blocks, list, request); return 0;
        }
    }

    /// The target of the list that was sent is the generator's now.
    static void take_target(Block& block, Request request)
    {
        if (request == Request::initialise || request == Request::start)
            block.Target = block.NextTarget;
        if (request != Request::start)
            return;
        edge::take(block.StartLatch);
        if (!by_parameter(block))
            block.GeneratorPhase = shifting;
    }

    static void taken(Block& block, Request request)
    {
        if (request == Request::start)
            block.ShiftStarted = !edge::waits(block.StartLatch);
    }

    // ---- Watching

    /// Returns the start that waits, or else notes whether the shift has come to rest.
    static Request start_or_watch_rest(Block& block)
    {
        if (edge::waits(block.StartLatch))
            return Request::start;
        if (status(block) > GeneratorStatus::at_rest) {
            block.GeneratorPhase = shifting;
            block.ShiftDone = block.ShiftDone && !by_parameter(block);
        } else if (status(block) == GeneratorStatus::at_rest && block.GeneratorPhase == shifting &&
                   (!has_target(block) || output(block) == block.Target)) {
            block.GeneratorPhase = resting;
            block.ShiftDone = true;
        }
        return Request::none;
    }

    /// One call of the block. `ActualShift` counts from `reference`, as it is after the call.
    static void run_and_show(Block& block, const int32_t& reference)
    {
        rest_edge(block, block.StartLatch, block.StartShift);
        run_shift<Own>(block);
        block.ShiftDone = block.ShiftDone && block.Valid;
        block.ShiftStarted = block.ShiftStarted && block.Valid;
        const ModuloRecord* units =
            block.Valid ? shift_units(block.AxisLatch, Own::shift, by_parameter(block)) : nullptr;
        block.ActualShift =
            units != nullptr
                ? static_cast<float>(static_cast<double>(output(block) - reference) / units->units)
                : 0;
    }
};

} // namespace motion_library::shift
