/// The life that all shift blocks with `Enable` share. The engine takes the channel, has the generator created and read
/// cyclically, starts it when the slave is coupled, and switches it off when the coupling ends, when `Enable` falls and
/// before an error shows. It never commands the axis. A block is its record and these hooks:
///
///     static constexpr uint16_t id;  static constexpr ShiftOf shift;
///     static uint16_t take_inputs(Block&);                   // at `Enable`; returns 0 or an error
///     static uint16_t kind(const Block&);                    // one of `shift_kind`, for the start of a coupling
///     static CheckedInputs fixed_inputs(const Block&);
///     static DriveBlocks drive_blocks(const Block&);
///     static uint16_t build(Block&, const DriveBlocks&, ParameterList&, Request);
///     static Request watch(Block&);                          // with a running generator and fresh values
///
/// and those of `ShiftHooks` that it hides.
#pragma once

#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "gear/shifts/generator.h"

#include <algorithm>

namespace motion_library::shift
{

/// 6 to 10 belong to the machines that set up the cyclic data.
enum State : uint8_t
{
    creating = 1,
    watching = 20,
    list_sent,
    fresh_values, ///< the cyclic values are older than the last list
    switching_off = 40,
    off_sent
};

/// What the block knows of its generator.
enum GeneratorPhase : uint8_t
{
    not_booked,
    parked, ///< off, until the slave is coupled
    resting,
    shifting
};

/// The lists of a shift block.
enum class Request : uint8_t
{
    none,
    create,     ///< creates and wires the drive blocks
    initialise, ///< switches the generator on, or off and on again; the slave stays where it is
    start,      ///< new limits, and mostly a target
    run,        ///< new limits and a speed
    stop_running,
    park, ///< the coupling has ended
    switch_off
};

/// Returns whether a block is enabled and has no error.
template <class Block>
bool works(const Block& block)
{
    return block.State != idle_state && block.State < switching_off;
}

template <class Record>
struct ShiftHooks
{
    using Block = Record;

    /// With a coupled slave, the list `Request::create` switches the generator on as well.
    static constexpr bool starts_when_created = false;
    /// So many entries at the end of `Request::switch_off` wait for the others.
    static constexpr uint16_t switch_off_tail = 1;

    /// Runs first in every call. `listens`: the block works and its slave is coupled, so edges count.
    static void notice(Block&, bool /*listens*/) {}
    /// Fills the entry of a value that is written cyclically, if there is one.
    static void writes(Block&, CyclicWriteEntry&) {}
    /// The manager has accepted the list.
    static void sent(Block&, Request) {}
    /// The drive has taken it.
    static void taken(Block&, Request) {}

    static uint16_t generator(const Block& block, BlockParameter parameter)
    {
        return pool_parameter(parameter, block.GeneratorIndex);
    }

    static GeneratorStatus status(const Block& block)
    {
        return cyclic_value<GeneratorStatus>(block.AxisLatch, generator(block, dfx::mpgen::status),
                                             block.StatusOffset)
            .value_or(GeneratorStatus::off);
    }

    static int32_t output(const Block& block)
    {
        return cyclic_value<int32_t>(block.AxisLatch, generator(block, dfx::mpgen::output_value_i4),
                                     block.OutputOffset)
            .value_or(0);
    }
};

template <class Hooks>
class Engine
{
public:
    using Block = typename Hooks::Block;

    explicit Engine(Block& block)
        : block_(block), call_(block, {.fb_id = Hooks::id,
                                       .on_disable = OnDisable::own_way,
                                       .always_checked = 0,
                                       .halt_state = switching_off,
                                       .must_halt = has_generator})
    {}

    void run()
    {
        call_.begin_call();
        notice();
        call_.run_states([this] { return step(); });
        call_.end_call();
        block_.Valid = block_.Valid && works(block_);
    }

private:
    static bool has_generator(const Block& block)
    {
        return block.ShiftLockKey != 0 && block.GeneratorPhase != not_booked;
    }

    bool generator_runs() const { return block_.GeneratorPhase > parked; }
    ResetMarks marks() const { return reset_marks(call_.object(), Hooks::shift); }

    /// The end of a coupling is noted in every call, also while a list is on its way.
    void notice()
    {
        if (!works(block_))
            return;
        const bool coupled = is_coupled(call_.object());
        if (generator_runs() && call_.object().axisState <= state_synchronized_motion)
            block_.CouplingEnded = true;
        block_.Valid = block_.Valid && coupled;
        Hooks::notice(block_, coupled);
    }

    Step step()
    {
        switch (block_.State) {
        case idle_state: return begin();
        case list_sent: return take_answer();
        case switching_off: return send(Request::switch_off);
        case off_sent: return take_last_answer();
        case cyclic_setup::read_list:
        case cyclic_setup::read_confirmation: return set_up_reads();
        case cyclic_setup::write_list: return set_up_write();
        default: break;
        }

        if (!call_.enabled())
            return call_.go(state_after_disable());
        constexpr uint32_t unchanged = check::axis_unchanged | check::input1_unchanged |
                                       check::input2_unchanged | check::input3_unchanged;
        if (!call_.ready(unchanged, Hooks::fixed_inputs(block_)))
            return Step::wait;
        switch (block_.State) {
        case creating: return send(Request::create);
        case cyclic_setup::read: return set_up_reads();
        case cyclic_setup::write: return set_up_write();
        case fresh_values:
            return every_record_served(&call_.axis(), block_.CyclicMark) ? call_.go(watching) : Step::wait;
        default: return watch();
        }
    }

    Step begin()
    {
        block_.GeneratorPhase = not_booked;
        block_.CouplingEnded = false;
        if (!call_.axis_initialised())
            return Step::wait;
        if (const uint16_t error = Hooks::take_inputs(block_))
            return call_.fail(error);
        const AxisLock lock(&call_.axis());
        if (!lock || !take_channel(call_, lock, Hooks::shift))
            return Step::wait;
        shift_channel(&call_.axis(), Hooks::id).activeKind = Hooks::kind(block_);
        marks().wanted = !is_coupled(call_.object());
        Hooks::notice(block_, is_coupled(call_.object()));
        return call_.go(creating);
    }

    uint8_t state_after_disable() const
    {
        return block_.State >= watching || generator_runs() ? uint8_t{switching_off} : idle_state;
    }

    // ---- Cyclic data

    Step set_up_reads()
    {
        CyclicReadRequest request = read_request(call_);
        request.triggerHeld = call_.enabled();
        request.entry[0] = {.parId = Hooks::generator(block_, dfx::mpgen::status),
                            .size = sizeof(GeneratorStatus),
                            .valueOffset = &block_.StatusOffset};
        request.entry[1] = {.parId = Hooks::generator(block_, dfx::mpgen::output_value_i4),
                            .size = sizeof(int32_t),
                            .valueOffset = &block_.OutputOffset};
        return set_up_reading(call_, request, cyclic_setup::write, state_after_disable());
    }

    Step set_up_write()
    {
        CyclicWriteRequest request = write_request(call_);
        Hooks::writes(block_, request.entry[0]);
        if (request.entry[0].parId == 0)
            return await_fresh_values();
        const Step step = set_up_writing(call_, request, fresh_values);
        if (block_.State != fresh_values)
            return step;
        call_.report(MC_TRC_FB_DONE);
        return await_fresh_values();
    }

    Step await_fresh_values()
    {
        block_.CyclicMark = cyclic_mark(&call_.axis());
        return call_.go(fresh_values, Step::wait);
    }

    // ---- The coupling

    /// A coupling may end and the next begin between two calls. That shows in what its start has done to the shift.
    bool coupling_is_new() const
    {
        const uint16_t additive = call_.object().automat.*additive_axis(Hooks::shift).shadow;
        return marks().done != GeneratorReset::none ||
               additive != Hooks::generator(block_, dfx::mpgen::output_value_i4);
    }

    /// A slave counts as stopped before the manager has the stop. It follows its automat until then, and would jump with a
    /// generator that is set back.
    bool stop_is_pending() const
    {
        const uint16_t movement = call_.axis().movement.subject;
        return is_stopped(call_.object()) && movement != movement::none && movement != ncMOVE_STOP;
    }

    Step watch()
    {
        if (stop_is_pending())
            return Step::wait;
        const bool coupled = is_coupled(call_.object());
        if (block_.CouplingEnded || (coupled && generator_runs() && coupling_is_new())) {
            block_.Valid = false;
            return send(Request::park);
        }
        if (!coupled)
            return Step::wait;
        if (!generator_runs())
            return Hooks::status(block_) == GeneratorStatus::off ? send(Request::initialise) : Step::wait;
        block_.Valid = true;
        const Request request = Hooks::watch(block_);
        return request != Request::none ? send(request) : Step::wait;
    }

    // ---- Lists

    Step send(Request request)
    {
        ParameterList list = call_.list();
        if (!list)
            return Step::wait;
        DriveBlocks blocks = Hooks::drive_blocks(block_);
        if (request == Request::create) {
            if (const Booking booking = blocks.book(); !booking)
                return booking.error != 0 ? call_.fail(booking.error) : Step::wait;
            block_.GeneratorIndex = blocks.index(DriveBlockKind::mpgen);
        }
        if (const uint16_t error = Hooks::build(block_, blocks, list, request))
            return call_.fail(error);
        if (list.count() == 0) { // the drive has it all
            note_sent(request);
            Hooks::taken(block_, request);
            return Step::wait;
        }

        const uint8_t answer_state = request == Request::switch_off ? off_sent : list_sent;
        const bool stops =
            request == Request::stop_running || request == Request::park || request == Request::switch_off;
        const ListKind kind = stops ? ListKind::setup_no_shadows : ListKind::setup;
        const Step step = call_.send(list, kind, answer_state, with_drive_blocks, tail_of(request));
        if (block_.State == answer_state)
            note_sent(request);
        return step;
    }

    static constexpr uint16_t tail_of(Request request)
    {
        if (request == Request::switch_off)
            return Hooks::switch_off_tail;
        return request == Request::create || request == Request::park ? 0 : 1;
    }

    /// The list is still held, so no coupling has started since it was built.
    void note_sent(Request request)
    {
        block_.Request = static_cast<uint8_t>(request);
        const bool creates = request == Request::create;
        if (request == Request::initialise ||
            (creates && Hooks::starts_when_created && is_coupled(call_.object()))) {
            block_.GeneratorPhase = std::max<uint8_t>(block_.GeneratorPhase, resting);
            marks().wanted = 0;
            marks().done = GeneratorReset::none;
        } else if (creates || request == Request::park) {
            block_.GeneratorPhase = parked;
            block_.CouplingEnded = false;
        }
        Hooks::sent(block_, request);
    }

    Step take_answer()
    {
        const ListAnswer answer = call_.take_answer();
        if (answer == ListAnswer::pending)
            return Step::wait;
        if (answer != ListAnswer::done)
            return call_.fail(error::input_parameter_invalid);
        const auto request = static_cast<Request>(block_.Request);
        Hooks::taken(block_, request);
        return request == Request::create ? call_.go(cyclic_setup::read, Step::wait) : await_fresh_values();
    }

    Step take_last_answer()
    {
        const ListAnswer answer = call_.take_answer();
        if (answer == ListAnswer::pending)
            return Step::wait;
        block_.GeneratorPhase = not_booked;
        return answer == ListAnswer::done ? call_.halted()
                                          : call_.fail_at_once(error::input_parameter_invalid);
    }

    Block& block_;
    BlockCall<Block> call_;
};

/// One call of a shift block. Outputs that only count beside `Valid` are the caller's.
template <class Hooks>
void run_shift(typename Hooks::Block& block)
{
    unless_idle(block, [&] { Engine<Hooks>(block).run(); });
}

} // namespace motion_library::shift
