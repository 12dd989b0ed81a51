// What the interfaces do in each cycle: life signs, status, time stamps, counters and edges.

#include <algorithm>
#include <cstring>

#include "controller/stops.h"
#include "encoder/encoder.h"
#include "error_numbers.h"
#include "inputs/digital_inputs.h"
#include "io/interfaces.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// --- Encoder ---

int64_t read_counter(const pxc_encif_rec& interface, const void* counter)
{
    // The pointer is untyped, so the type decides how many bytes are read. The 64-bit result lets
    // callers subtract two 32-bit readings without overflow.
    if (interface.type == ncPXC_ENC16)
        return *static_cast<const uint16_t*>(counter);
    return *static_cast<const uint32_t*>(counter);
}

uint32_t interface_status(const pxc_encif_rec& interface)
{
    // Checked first, because the other values of a module that has stopped are out of date.
    if (*interface.life_sign == interface.last_life_sign)
        return encoder_status::life_sign;
    if (*interface.status != 1)
        return encoder_status::not_ok;
    // In the first cycle there is no earlier stamp to compare with.
    if (!interface.has_time_stamp)
        return 0;
    // The cast to 16 bits carries the difference over the wrap of the stamp: from 65000 to 1464
    // gives 2000, not -63536. The cycle time is cut to 16 bits as well, so that both sides match.
    // With 2000 µs and a tolerance of 400, steps from 1600 to 2400 pass.
    const int32_t step = static_cast<uint16_t>(*interface.time_stamp - interface.last_time_stamp);
    const int32_t deviation = step - static_cast<int32_t>(static_cast<uint16_t>(pxc.tc_cycle_time_us));
    return deviation > interface.tolerance || deviation < -interface.tolerance ? encoder_status::not_ok : 0;
}

/// The way between two readings of a counter that begins anew after its range.
int64_t way_between(const pxc_encif_rec& interface, int64_t from, int64_t to)
{
    // A difference of more than half the range is read as a wrap the other way. In a 16-bit range,
    // from 65530 to 5 is -65525, which becomes 11. This holds as long as the counter really moves
    // by less than half its range between the readings.
    const int64_t difference = to - from;
    if (difference > interface.half_range)
        return difference - interface.range;
    return difference < -interface.half_range ? difference + interface.range : difference;
}

enum class wrap
{
    none,
    upward,
    downward,
};

struct counter_step
{
    int64_t increments;
    wrap wrapped;
};

counter_step step_since_last_cycle(pxc_encif_rec& interface)
{
    const int64_t counter = read_counter(interface, interface.counter);
    const int64_t last = interface.last_counter;
    const int64_t way = way_between(interface, last, counter);
    // Stored before take_reference_mark runs, which measures from this reading.
    interface.last_counter = counter;
    // If way_between had nothing to correct, there was no wrap; otherwise the sign of the way
    // gives its direction.
    if (way == counter - last)
        return {way, wrap::none};
    return {way, way > 0 ? wrap::upward : wrap::downward};
}

/// The counter began anew, and with it the revolutions that it stands for.
void follow_wrap(encod_rec& encoder, wrap wrapped)
{
    // A partial revolution at the end of the range counts as one more. With 65536 counts and 10000
    // increments there are 6 whole ones and a rest, so 7, numbered 0 to 6. An upward wrap from 6
    // gives -1, raised to 0; a downward wrap from 0 gives 7, limited to 6.
    const int32_t revolutions = encoder.revolutions_per_range + (encoder.range_has_remainder ? 1 : 0);
    if (wrapped == wrap::upward)
        encoder.revolutions = std::max(encoder.revolutions - revolutions, 0);
    else if (wrapped == wrap::downward)
        encoder.revolutions = std::min(encoder.revolutions + revolutions, revolutions - 1);
}

void take_reference_mark(const pxc_encif_rec& interface, encod_rec& encoder)
{
    encoder.mark_counter = *interface.mark_counter;
    // As long as the mark is not acknowledged, its position is worked out anew in each cycle.
    if (encoder.mark_counter == encoder.mark_acknowledged)
        return;
    const int64_t at_mark = read_counter(interface, interface.latched_counter);
    const int64_t since = way_between(interface, at_mark, interface.last_counter);
    // Goes back from the present position by the way since the mark. The remainder of a negative
    // number is negative in C++: position 100 and a way of 300 give -200, which the next line
    // turns into 9800 of 10000. Position and last_counter must come from the same reading.
    const int64_t position = (encoder.position_in_revolution - since) % encoder.increments;
    encoder.mark_position = static_cast<int32_t>(position < 0 ? position + encoder.increments : position);
}

void read_encoder(pxc_encif_rec& interface, encod_rec& encoder)
{
    const counter_step step = step_since_last_cycle(interface);
    // From half a revolution per cycle on, the step counts as a jump. The bit is added to the
    // status that pxc_cyc_EncIf has just set, and the step is still applied.
    if (step.increments >= encoder.half_increments || step.increments <= -encoder.half_increments)
        encoder.interface_status |= encoder_status::counter_jump;
    encoder.revolutions += turn_encoder(encoder, static_cast<int32_t>(step.increments));
    follow_wrap(encoder, step.wrapped);
    take_reference_mark(interface, encoder);
}

// --- Triggers ---

int pxc_EdgeDedection_TrigIf(pxc_axis& axis, int index, uint8_t level)
{
    return index == 0 ? follow_input(axis, level, input_bit::trigger1, axis.inputs.trigger1)
                      : follow_input(axis, level, input_bit::trigger2, axis.inputs.trigger2);
}

/// The module counts the edges and stamps them.
void pxc_TriggerFunction(pxc_axis& axis, int index, pxc_trigif_rec& interface)
{
    for (int edge = 0; edge < 2; edge++) {
        const uint8_t counter = *interface.edge_counter[edge];
        // Just a change counts, so an overflow of the counter does no harm. Several edges of one
        // kind within a cycle are reported once, with the stamp that the module holds now.
        if (counter == interface.last_counter[edge])
            continue;
        interface.last_counter[edge] = counter;
        // Extends a 16-bit stamp to the full system time. At time 70000 a stamp of 4000 gives an
        // age of 464 and so the time 69536. The edge must be younger than 65536 units.
        const auto age = static_cast<uint16_t>(pxc.sys_time - *interface.edge_time[edge]);
        get_trigger_time(axis, index + 1, edge, pxc.sys_time - age);
    }
}

// --- Power stage ---

/// While the brake engages, the program may have cut its power already.
bool needs_power_stage(const controller& controller)
{
    return controller.status != 0 && controller.phase != controller_phase::switching_off;
}

} // namespace

int follow_input(pxc_axis& axis, uint8_t level, uint32_t bit, uint32_t& state)
{
    const digital_inputs& inputs = axis.inputs;
    // A forced input keeps its state and reports no edge; once the forcing ends, the next call
    // catches up with the level.
    if (inputs.force_enable & bit)
        return no_edge;
    // With the bit clear in active_level the input is active at level 0.
    const bool active = (level != 0) == ((inputs.active_level & bit) != 0);
    if (active == (state != 0))
        return no_edge;
    state = active ? bit : 0;
    axis.status_bits = (axis.status_bits & ~bit) | state;
    return active ? 0 : 1;
}

void pxc_cyc_EncIf(pxc_axis& axis, pxc_encif_rec& interface)
{
    if (interface.life_sign == nullptr)
        return;
    encod_rec& encoder = *interface.encoder;
    encoder.interface_status = interface_status(interface);
    // In simulation the counter is left alone, but life sign and time stamps are still watched.
    if (!axis.simulation.active)
        read_encoder(interface, encoder);
    encod_error_check(encoder);
    // The old values are replaced after interface_status has compared them; done earlier, every
    // cycle would look like a failed module.
    interface.last_life_sign = *interface.life_sign;
    interface.last_time_stamp = *interface.time_stamp;
    interface.has_time_stamp = true;
}

void pxc_calc_parameter_EncIf(pxc_axis& axis, encod_rec& encoder)
{
    pxc_encif_rec& interface = axis.interfaces.encoder[encoder.number - 1];
    interface.range = encoder.counter_range == 0 ? int64_t{1} << 32 : encoder.counter_range;
    interface.half_range = interface.range / 2;
    const int64_t revolutions = interface.range / encoder.increments;
    // Stays at least 1 even if one revolution is longer than the counter's range.
    encoder.revolutions_per_range = revolutions > 1 ? static_cast<int32_t>(revolutions) : 1;
    encoder.range_has_remainder = interface.range % encoder.increments != 0;
    if (interface.counter == nullptr || axis.simulation.active)
        return;
    // Takes the present reading as the new position: 25000 at 10000 increments is revolution 2,
    // position 5000. Old and new position are made equal, so that the new scaling does not count
    // as movement. The increments must not be 0.
    interface.last_counter = read_counter(interface, interface.counter);
    encoder.position_in_revolution = static_cast<int32_t>(interface.last_counter % encoder.increments);
    encoder.last_position_in_revolution = encoder.position_in_revolution;
    encoder.increments_moved = 0;
    encoder.revolutions = static_cast<int32_t>(interface.last_counter / encoder.increments);
}

void pxc_error_info_EncIf(pxc_axis& axis, encod_rec& encoder)
{
    struct report
    {
        uint32_t bit;
        uint16_t number;
    };
    static constexpr report reports[] = {
        {encoder_status::life_sign, error::encoder_module_failed},
        {encoder_status::not_ok, error::encoder_disturbed},
        {encoder_status::counter_jump, error::encoder_counter_jump},
    };
    // Each bit that is set gets its own entry, since a counter jump can come together with another
    // error.
    for (const report& entry : reports)
        if (encoder.interface_status & entry.bit)
            write_error_fifo_enc(axis, entry.number, encoder.number);
}

void pxc_cyc_DrvIf(pxc_axis& axis)
{
    pxc_drvif_rec& interface = axis.interfaces.drive;
    if (interface.life_sign == nullptr)
        return;
    uint16_t failure = 0;
    if (*interface.life_sign == interface.last_life_sign)
        failure = error::drive_module_failed;
    else if (*interface.drive_ok != 1 && needs_power_stage(axis.controller))
        failure = error::drive_not_ok;
    // Clearing `supervised` makes a lasting failure enter one error and start one ramp instead of
    // doing so in every cycle.
    if (failure != 0 && interface.supervised) {
        interface.supervised = false;
        write_error_fifo(axis, failure);
        init_emergency_ramp(axis, axis.controller.stop.error_ramp);
    }
    *interface.time_stamp =
        static_cast<uint16_t>(pxc.sys_time + static_cast<uint32_t>(axis.output.output_delay));
    // A simulated controller must not release the brake of a real motor, which nothing else holds; but engaging is always safe.
    if (!axis.simulation.active || axis.brake.output == 0)
        *interface.brake = static_cast<uint8_t>(axis.brake.output);
    interface.last_life_sign = *interface.life_sign;
}

void pxc_cyc_TrigIf(pxc_axis& axis, int index)
{
    pxc_trigif_rec& interface = axis.interfaces.trigger[index];
    if (interface.life_sign == nullptr) {
        // The level 0 still goes through follow_input, so an input that is active at 0 becomes
        // active. Its edge is not stamped.
        pxc_EdgeDedection_TrigIf(axis, index, 0);
        return;
    }
    // The input keeps its last state while the module stands still.
    if (*interface.life_sign == interface.last_life_sign) {
        if (interface.supervised) {
            interface.supervised = false;
            write_error_fifo_ui4(axis, error::trigger_module_failed, static_cast<uint32_t>(index + 1));
            init_emergency_ramp(axis, axis.controller.stop.error_ramp);
        }
        return;
    }
    interface.last_life_sign = *interface.life_sign;
    // Needed for both types, as it updates the input's state; a module with time stamps reports
    // its edges through its counters instead.
    const int edge = pxc_EdgeDedection_TrigIf(axis, index, *interface.level);
    if (interface.type == ncPXC_TRIG_TS)
        pxc_TriggerFunction(axis, index, interface);
    else if (edge != no_edge)
        get_trigger_time(axis, index + 1, edge, pxc.sys_time);
}

void pxc_cyc_DiDoIf(pxc_axis& axis)
{
    pxc_didoif_rec& interface = axis.interfaces.digital_io;
    if (interface.variable == nullptr)
        return;
    bool stands_still = false;
    // One of the five life signs standing still is enough for a failure.
    for (int k = 0; k < 5; k++)
        stands_still |= interface.variable->life_sign[k] == interface.last_life_sign[k];
    // Comes before the test of drive_ready, which says nothing once the module has stopped.
    if (interface.supervised && stands_still) {
        interface.supervised = false;
        write_error_fifo(axis, error::digital_io_module_failed);
        init_emergency_stop(axis, axis.controller.stop.error_ramp, true);
    } else if (interface.supervised && interface.variable->drive_ready != 1 &&
               needs_power_stage(axis.controller)) {
        interface.supervised = false;
        write_error_fifo(axis, error::power_stage_not_ready);
        init_emergency_ramp(axis, axis.controller.stop.error_ramp);
    }
    std::memcpy(interface.last_life_sign, interface.variable->life_sign, sizeof(interface.last_life_sign));
}

} // namespace drive_emulation
