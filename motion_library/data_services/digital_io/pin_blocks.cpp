// MC_ReadDigitalInput, MC_ReadDigitalOutput and MC_WriteDigitalOutput. The type of a drive is known only once its axis is
// initialised, so the pin is checked after that.

#include "digital_io.h"

#include "data_services/digital_io/pins.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

namespace motion_library
{

namespace
{

/// Around the states of `cyclic_setup`.
enum PinState : uint8_t
{
    writing_pin = 1,
    waiting_for_pin,
    showing_pin = 200
};

// ---- Reading

template <class Block>
Step begin_reading_pin(BlockCall<Block>& call, Pin pin, PinUse use)
{
    if (!call.axis_initialised())
        return Step::wait;
    // The pin is latched only after this check. From then on changes to the block's inputs have no
    // effect until it is idle again.
    if (!has_pin(call.axis(), pin, use))
        return call.fail(error::input_parameter_invalid);
    call.kept.SlotLatch = pin.slot;
    call.kept.NumberLatch = pin.number;
    return call.go(cyclic_setup::read);
}

template <class Block>
Step show_pin(BlockCall<Block>& call, Block& block, Pin pin, uint16_t word)
{
    if (!call.enabled())
        return call.go(idle_state);
    const auto bits = cyclic_value<uint16_t>(&call.axis(), word, call.kept.ValueOffset);
    // Value is false whenever Valid is, and the word is read only if it is there. Pin 3 has the
    // mask 4, so a word of 0b0110 gives true.
    block.Valid = bits && call.object().axisState >= state_disabled;
    block.Value = block.Valid && (*bits & pin.mask()) != 0;
    // Going back to idle makes a block that is still enabled set up its reading anew.
    return bits ? Step::wait : call.go(idle_state); // the drive has restarted between two calls
}

template <class Block>
Step set_up_pin_word(BlockCall<Block>& call, uint16_t word)
{
    CyclicReadRequest request = read_request(call);
    request.triggerHeld = call.enabled();
    request.refusal = error::input_parameter_invalid;
    // One word holds all pins of a slot, so the pin's number matters only when the word is shown.
    request.entry[0] = {.parId = word, .size = sizeof(uint16_t), .valueOffset = &call.kept.ValueOffset};
    return set_up_reading(call, request, showing_pin);
}

template <class Block>
void read_pin(Block& block, uint16_t fb_id, uint8_t number, PinUse use, uint16_t word_of_slot_0)
{
    const auto step = [&](BlockCall<Block>& call, Block&) {
        // Built from the latches in each call. They are stale while idle, so that state gets the
        // block's own inputs instead.
        const Pin pin = {call.kept.SlotLatch, call.kept.NumberLatch};
        switch (call.kept.State) {
        case idle_state: return begin_reading_pin(call, {block.Slot, number}, use);
        case showing_pin: return show_pin(call, block, pin, pin.parameter(word_of_slot_0));
        default: return set_up_pin_word(call, pin.parameter(word_of_slot_0));
        }
    };
    // The steps handle disabling themselves: `show_pin` goes idle, and the setup is told through
    // `triggerHeld`.
    run_block(block, {.fb_id = fb_id, .on_disable = OnDisable::own_way}, step, block.Value);
}

// ---- Writing

using WriteCall = BlockCall<MC_WriteDigitalOutput_typ>;

Step write_pin(WriteCall& call, MC_WriteDigitalOutput_typ& block)
{
    if (!call.ready(check::ready))
        return Step::wait;
    const Pin pin = {block.SlotLatch, block.NumberLatch};
    if (!has_pin(call.axis(), pin, PinUse::write_output))
        return call.fail(error::input_parameter_invalid);
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // The pin is made an output in the same list, ahead of the command that gives it its level.
    make_output(list, call.axis(), pin);
    // Setting and clearing are separate parameters that take a mask, so the slot's other outputs
    // keep their level. Pin 5 sends 16 to one of the two.
    list.set(pin.parameter(block.ValueLatch ? parid::fb_dio_command_set_outputs
                                            : parid::fb_dio_command_clear_outputs),
             pin.mask());
    return call.send(list, ListKind::setup_no_shadows, waiting_for_pin);
}

Step write_step(WriteCall& call, MC_WriteDigitalOutput_typ& block)
{
    switch (block.State) {
    case idle_state:
        // The inputs count as they are at the start; a Value that changes while the block waits
        // for the drive is not written.
        block.SlotLatch = block.Slot;
        block.NumberLatch = block.OutputNumber;
        block.ValueLatch = block.Value;
        return call.go(writing_pin);
    case writing_pin: return write_pin(call, block);
    // Reached while the list is under way; it ends in `done_state` or with a drive error.
    default: return call.after_list(done_state, error::drive_error);
    }
}

} // namespace
} // namespace motion_library

void MC_ReadDigitalInput(MC_ReadDigitalInput_typ* block)
{
    using namespace motion_library;
    read_pin(*block, fb_id::MC_ReadDigitalInput, block->InputNumber, PinUse::read_input,
             parid::fb_dio_input_values);
}

void MC_ReadDigitalOutput(MC_ReadDigitalOutput_typ* block)
{
    using namespace motion_library;
    read_pin(*block, fb_id::MC_ReadDigitalOutput, block->OutputNumber, PinUse::read_output,
             parid::fb_dio_output_values);
}

void MC_WriteDigitalOutput(MC_WriteDigitalOutput_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_WriteDigitalOutput}, write_step);
}
