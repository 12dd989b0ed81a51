// MC_KQ_OffsetVelocity: the offset that runs at a speed. Its generator reads the speed from a variable that is written
// cyclically or from the user's parameter, either directly or through a switch of drive blocks.

#include "frame/drive_block_modes.h"
#include "frame/unit_conversion.h"
#include "gear/shifts/shift_engine.h"
#include "single_axis/moves/limits.h"

#include <cfloat>
#include <cmath>

namespace motion_library::shift
{

namespace
{

// Holds the block's Velocity when no VelocityParID is given.
constexpr auto written_speed = dfx::var::variable0_r4;
constexpr auto minus_one = dfx::var::variable0_i2;
constexpr auto positive_wanted = dfx::cmp::result_value[0];
constexpr auto negative_wanted = dfx::cmp::result_value[1];
constexpr auto direction = dfx::bit::result_value1; ///< 1 = positive, 2 = negative, 0 and 3 = neither
constexpr auto reversed_speed = dfx::arith::result_value_r4;
constexpr auto switched_speed = dfx::mux::output_value_r4;

using namespace wiring;

// The two comparison results become one number: the positive one stays in bit 0, the negative one
// goes to bit 1. Positive alone gives 1, negative alone 2, both together 3.
constexpr Wire direction_bits[] = {
    {dfx::bit::operand_a1, 1},
    {dfx::bit::operand_a2, 1},
    {dfx::bit::operand_b1, 0},
    {dfx::bit::operand_b2, 1},
    {dfx::bit::parid_input1, positive_wanted},
    {dfx::bit::parid_input2, negative_wanted},
    {dfx::bit::mode, pack_inputs},
};

// The highest selector is 3, so add_switch() has to wire all four inputs, from 0 to 3.
constexpr Wire speed_selector[] = {{dfx::mux::parid_selector_input, direction},
                                   {dfx::mux::max_selector_value, 3}};

// The largest set of blocks, from which drive_blocks() leaves out what the inputs do not need. The
// generator is booked for the owner that all offset shifts share, not for this block's own id.
constexpr DriveBlockRow velocity_blocks[] = {
    {DriveBlockKind::var},
    {DriveBlockKind::cmp, 2},
    {DriveBlockKind::bit, 1, direction_bits},
    {DriveBlockKind::arith},
    {DriveBlockKind::mux, 1, speed_selector},
    {.kind = DriveBlockKind::mpgen, .booked_as = generator_owner(ShiftOf::offset)},
};

struct OffsetVelocity : ShiftHooks<MC_KQ_OffsetVelocity_typ>
{
    static constexpr ShiftOf shift = ShiftOf::offset;
    static constexpr uint16_t id = fb_id::MC_KQ_OffsetVelocity;
    // build() already sets the generator running in the list that creates the blocks, provided
    // that the slave is coupled.
    static constexpr bool starts_when_created = true;
    static constexpr uint16_t switch_off_tail = 0;

    static bool is_switched(const Block& block)
    {
        // One of the two parameters is enough. The latches are asked, so the set of drive blocks
        // stays the same after the start.
        return block.PositiveLatch != 0 || block.NegativeLatch != 0;
    }
    static float converted(const Block& block, float input)
    {
        return to_drive_speed(object_of(block.AxisLatch).modulo, input);
    }
    // The negated comparison makes a value that is no number differ from everything, itself
    // included; `>` would call it equal.
    static bool differs(float a, float b) { return !(std::abs(a - b) <= FLT_EPSILON); }

    static bool has_numbers(const Block& block)
    {
        // The converted values are checked, so an input that only overflows in drive units is
        // refused too. Velocity is ignored when a parameter supplies the speed.
        return std::isfinite(converted(block, block.Acceleration)) &&
               (block.ParIDLatch != 0 || std::isfinite(converted(block, block.Velocity)));
    }

    static uint16_t take_inputs(Block& block)
    {
        block.ParIDLatch = block.VelocityParID;
        block.PositiveLatch = block.PositiveParID;
        block.NegativeLatch = block.NegativeParID;
        // No speed has been sent yet. The first one that is not 0 thus counts as a change in
        // write_speed().
        block.DriveSpeed = 0;
        block.SpeedOnItsWay = false;
        return has_numbers(block) ? 0 : error::input_parameter_invalid;
    }

    static uint16_t kind(const Block&) { return shift_kind::absolute; }
    static CheckedInputs fixed_inputs(const Block& block)
    {
        return {{block.VelocityParID, block.ParIDLatch}};
    }

    static DriveBlocks drive_blocks(const Block& block)
    {
        DriveBlocks blocks(block.AxisLatch, id, velocity_blocks);
        // A switched speed needs the variables even with a VelocityParID, because minus_one is one
        // of them.
        if (is_switched(block))
            return blocks;
        using enum DriveBlockKind;
        // Without a switch, the generator reads its speed directly: from the variable, or from the
        // user's parameter, which leaves the generator as the only block.
        for (const DriveBlockKind kind : {cmp, bit, arith, mux})
            blocks.leave_out(kind);
        if (block.ParIDLatch != 0)
            blocks.leave_out(var);
        return blocks;
    }

    // ---- The speed

    static void writes(Block& block, CyclicWriteEntry& entry)
    {
        // With a VelocityParID nothing is written cyclically, and the entry stays as it was passed
        // in.
        if (block.ParIDLatch == 0)
            entry = {.parId = drive_blocks(block)(written_speed),
                     .size = sizeof(float),
                     .slotIndex = &block.SpeedSlot};
    }

    static void write_speed(Block& block, const DriveBlocks& blocks, float speed)
    {
        if (block.ParIDLatch != 0)
            return;
        if (CyclicWriteSlot* slot = own_write_slot(block.AxisLatch, blocks(written_speed), block.SpeedSlot))
            std::memcpy(slot->value, &speed, sizeof(speed));
        // Only a changed speed starts a new wait. The mark records where the cyclic traffic
        // stands, so that watch() can tell when the drive has been served since, and InVelocity
        // falls at once instead of showing the old speed as reached.
        if (differs(speed, block.DriveSpeed)) {
            block.DriveSpeed = speed;
            block.SpeedOnItsWay = true;
            block.SpeedMark = cyclic_mark(block.AxisLatch);
            block.InVelocity = false;
        }
    }

    /// A new speed does not wait for a list that is on its way.
    static void notice(Block& block, bool)
    {
        // has_numbers() keeps a value that is not finite away from the drive; watch() then asks
        // for the list that ends the block.
        if (block.Valid && has_numbers(block))
            write_speed(block, drive_blocks(block), converted(block, block.Velocity));
    }

    // ---- Lists

    static void add_switch(const Block& block, const DriveBlocks& blocks, ParameterList& list, uint16_t speed)
    {
        for (const int nth : {0, 1}) {
            const uint16_t condition = nth == 0 ? block.PositiveLatch : block.NegativeLatch;
            blocks.create(list, dfx::cmp::mode[nth]);
            // A direction without a parameter compares `zero`, so its bit stays 0 and it is never
            // wanted.
            blocks.set(list, dfx::cmp::parid_input[nth], condition != 0 ? condition : zero);
            // The mode comes after the input here and in the blocks below, so that a block begins
            // to work with its inputs in place.
            blocks.set(list, dfx::cmp::mode[nth], not_equal);
        }
        blocks.create(list, dfx::bit::mode);

        blocks.create(list, dfx::arith::mode);
        if (block.ParIDLatch == 0)
            blocks.set(list, written_speed, converted(block, block.Velocity));
        blocks.set(list, dfx::arith::parid_input1, speed);
        // The product with -1 is the speed for the negative direction. It is computed in the drive
        // because a speed from a user's parameter is not known here.
        blocks.set(list, minus_one, -1);
        blocks.set(list, dfx::arith::parid_input2, blocks(minus_one));
        blocks.set(list, dfx::arith::mode, product);

        blocks.create(list, dfx::mux::mode);
        // With a speed of 500, selector 1 gives 500 and selector 2 gives -500. Neither direction,
        // or both at once, gives 0.
        blocks.set(list, dfx::mux::parid_input0, zero);
        blocks.set(list, dfx::mux::parid_input1, speed);
        blocks.set(list, dfx::mux::parid_input2, blocks(reversed_speed));
        blocks.set(list, dfx::mux::parid_input3, zero);
        blocks.set(list, dfx::mux::mode, select_input);
    }

    static void add_acceleration(Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        // watch() compares the input with DriveAcceleration to find out whether a new list is
        // needed.
        list.set_always(blocks(dfx::mpgen::max_acceleration), converted(block, block.Acceleration),
                        block.DriveAcceleration);
    }

    static void add_drive_blocks(Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        const uint16_t speed = block.ParIDLatch != 0 ? block.ParIDLatch : blocks(written_speed);
        // The switch needs this block for minus_one even if the speed itself comes from a
        // parameter.
        if (block.ParIDLatch == 0 || is_switched(block))
            blocks.create(list, written_speed);
        put_cyclic_value(block.AxisLatch, blocks(written_speed), 0); // a block that is gone may have left one
        if (is_switched(block))
            add_switch(block, blocks, list, speed);

        blocks.create(list, dfx::mpgen::mode);
        // The generator stays off while it is wired; build() turns it on at the end if the slave
        // is coupled.
        blocks.set(list, dfx::mpgen::mode, generator_off);
        blocks.set(list, dfx::mpgen::parid_target_speed, is_switched(block) ? blocks(switched_speed) : speed);
        blocks.set(list, dfx::mpgen::parid_master_position, 0);
        add_acceleration(block, blocks, list);
        // Velocity is no limit here, since the target speed may change at any time or come from a
        // parameter. The axis limit bounds it instead.
        blocks.set(list, dfx::mpgen::max_speed, limits_by_type(*block.AxisLatch).speedPos);
    }

    static uint16_t build(Block& block, const DriveBlocks& blocks, ParameterList& list, Request request)
    {
        if (request == Request::park || request == Request::switch_off) {
            // A 0 also replaces the speed in the cyclic data, so the old one is not there when the
            // generator is turned on again.
            write_speed(block, blocks, 0);
            blocks.set(list, dfx::mpgen::mode, generator_off);
            // The output is taken off the automat before its target goes back to 0. Where the
            // slave would jump, both are left as they are.
            if (request == Request::park && may_return_to_zero(*block.AxisLatch, shift)) {
                detach_shift(list, *block.AxisLatch, shift);
                blocks.set(list, dfx::mpgen::target_position, 0);
            }
            return 0;
        }
        // This comes after parking and switching off, which must work with bad inputs too.
        if (!has_numbers(block))
            return error::input_parameter_invalid;
        if (request == Request::create) {
            add_drive_blocks(block, blocks, list);
            // A slave that is not coupled has no automat to add the offset to. Its blocks are
            // created, but the generator stays off.
            if (!is_coupled(object_of(block.AxisLatch)))
                return 0;
        } else {
            write_speed(block, blocks, converted(block, block.Velocity));
            add_acceleration(block, blocks, list);
        }
        add_to_automat(list, *block.AxisLatch, shift, blocks(dfx::mpgen::output_value_i4));
        // watch() asks for a start to pass on a new acceleration; the generator is already in this
        // mode then.
        if (request != Request::start)
            blocks.set(list, dfx::mpgen::mode, shift_mode::at_velocity);
        return 0;
    }

    /// The list that is asked for a value which is no number ends the block.
    static Request watch(Block& block)
    {
        if (!has_numbers(block) || differs(converted(block, block.Acceleration), block.DriveAcceleration))
            return Request::start;
        write_speed(block, drive_blocks(block), converted(block, block.Velocity));
        if (block.SpeedOnItsWay && every_record_served(block.AxisLatch, block.SpeedMark, 1))
            block.SpeedOnItsWay = false;
        // The generator may still report at_speed for the previous speed, so its status counts
        // only after the new one has been served. With a VelocityParID, SpeedOnItsWay is never set
        // and the status decides alone.
        block.InVelocity = !block.SpeedOnItsWay && status(block) == GeneratorStatus::at_speed;
        return Request::none;
    }

    static void run(Block& block)
    {
        run_shift<OffsetVelocity>(block);
        // watch() is not the last word: once the block is no longer valid, an InVelocity from an
        // earlier call must not remain.
        block.InVelocity = block.InVelocity && block.Valid;
        // The generator's output is in drive units; the reciprocal of the axis scale brings it
        // back to the user's units, in double precision until the final cast.
        block.ActualOffset =
            block.Valid ? static_cast<float>(output(block) * object_of(block.AxisLatch).modulo.reciprocal64)
                        : 0;
    }
};

} // namespace
} // namespace motion_library::shift

void MC_KQ_OffsetVelocity(MC_KQ_OffsetVelocity_typ* block)
{
    motion_library::shift::OffsetVelocity::run(*block);
}
