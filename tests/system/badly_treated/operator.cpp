/*
 * Plays a random operator on a set of function blocks and reports to the diary what their outputs
 * get wrong. `choose_blocks` fills `in_use_` for a round and must run before `operate`, which
 * takes the blocks of one task class: each is left alone, or has its buttons operated, is called,
 * and has its new outputs compared with the last ones. The calls leave behind relations and
 * shifts, which `shown_sync` hands out, and aborts, which `judge_aborts` looks at some cycles
 * later. `in_use_`, `leading_` and the aborts point into `blocks_`, so that vector must keep its
 * size.
 */
#include "operator.h"

#include "../disturbances/held_locks.h"

#include "error_numbers.h"

#include <limits>

namespace badly_treated
{
namespace
{

void release_buttons(OperatedBlock& block)
{
    *block.trigger = false;
    for (bool* button : block.buttons)
        *button = false;
}

bool couples(const OperatedBlock& block)
{
    return block.traits.role == Role::couples || block.traits.role == Role::couples_on_command;
}

bool commands_axis(const OperatedBlock& block)
{
    const Role role = block.traits.role;
    return role != Role::none && role != Role::shifts_offset && role != Role::shifts_phase;
}

/// Returns whether it is a move or a halt that begins at once.
bool commands_at_edge(const OperatedBlock& block)
{
    return block.family == Family::moves && !block.has_enable && commands_axis(block);
}

bool can_lead(const OperatedBlock& block)
{
    return couples(block) || (block.traits.role == Role::moves && block.family != Family::moves &&
                              block.family != Family::gears && block.family != Family::cams);
}

bool succeeds(const Outputs& before, const Outputs& now)
{
    return (now.done && !before.done) || (now.reached && !before.reached);
}

// Counts the results shown at once. Busy and done together make 2 and are wrong, unless the block
// has `done_beside_busy`; then done is left out and the count is 1. No result at all is allowed
// once the trigger is down, but a block without `Enable` that was busy in the last call still owes
// one in this call.
bool has_one_result(const OperatedBlock& block, const Outputs& before)
{
    const Outputs& shown = block.shown;
    const bool done = shown.done && !(shown.busy && block.traits.done_beside_busy);
    const int results = shown.busy + done + shown.aborted + shown.error;
    const bool owes_result = *block.trigger || (before.busy && !block.has_enable);
    return results == 1 || (results == 0 && !owes_result);
}

} // namespace

Operator::Operator(Dice& dice, Diary& diary, const Pace& pace, std::vector<OperatedBlock> blocks)
    : dice_(dice), diary_(diary), blocks_(std::move(blocks)), patience_(pace.patience())
{
    // A task class of 0 is settled here once, for all rounds. Classes 1 and 2 are each twice as
    // likely as 3.
    for (OperatedBlock& block : blocks_)
        if (block.traits.task_class == 0)
            block.traits.task_class = dice.of({1, 1, 2, 2, 3});
}

void Operator::choose_blocks()
{
    // In a crowd hardly any command gets far, so in every other round one block has the slave to itself.
    const auto any_block = [this] { return &blocks_[dice_.below(static_cast<int>(blocks_.size()))]; };
    leading_ = nullptr;
    // Whether a leader is wanted is thrown once, not at each turn. Some block has to pass
    // `can_lead`, or the loop would not end.
    for (const bool wanted = dice_.one_in(2); wanted && (leading_ == nullptr || !can_lead(*leading_));)
        leading_ = any_block();
    const Family favourites[] = {(leading_ != nullptr ? leading_ : any_block())->family,
                                 leading_ != nullptr && dice_.one_in(2) ? Family::shifts
                                                                        : any_block()->family};
    const int share_of_others = dice_.of({6, 15, 100});

    aborts_.clear();
    in_use_.clear();
    for (OperatedBlock& block : blocks_) {
        const bool favourite = block.family == favourites[0] || block.family == favourites[1];
        const bool is_rival = leading_ != nullptr && block.axis == leading_->axis && commands_axis(block);
        // A favourite is in with a chance of 1 in 2, another block with 1 in 6, 15 or 100. A rival
        // for the leader's axis is 15 times rarer: 1 in 30 as a favourite, otherwise 1 in 90 at
        // best. The leader itself needs no throw.
        if (&block == leading_ || dice_.one_in((favourite ? 2 : share_of_others) * (is_rival ? 15 : 1)))
            in_use_.push_back(&block);
        block.shift.reset();
    }
    aims_ = dice_.one_in(2);
    cycles_of_pass_ = 0;
    haste_ = dice_.of({leading_ != nullptr ? 200 : 20, 100, 300});
}

void Operator::operate(int task_class)
{
    judge_aborts();
    // `call` sets this when a block succeeds. The next block whose buttons are operated takes it
    // and, in one case of two, may rise in the same cycle; `std::exchange` keeps it from passing
    // on to the blocks behind.
    chained_ = false;
    for (OperatedBlock* block : in_use_) {
        if (block->traits.task_class != task_class || is_left(*block))
            continue;
        if (mood == Mood::leaving)
            release_buttons(*block);
        else
            press_buttons(*block, std::exchange(chained_, false) && dice_.one_in(2));
        call(*block);
    }
}

// ---- Buttons

bool Operator::is_left(OperatedBlock& block)
{
    if (mood == Mood::leaving)
        block.calls_to_skip = 0;
    if (block.calls_to_skip == 0) {
        if (mood != Mood::pressing || !block.shown.busy || !dice_.one_in(3000))
            return false;
        block.calls_to_skip = dice_.of({20, 1500, 20'000});
        block.relation.reset();
        if (block.find_shift)
            block.shift = std::numeric_limits<double>::quiet_NaN(); // it goes on unseen
        block.axis->last_left = diary_.cycle;
        diary_.note(block.name + " is left for " + std::to_string(block.calls_to_skip) + " calls");
    }
    last_left_ = diary_.cycle;
    // The call that brings the count to 0 is made again: with 20, nineteen calls are skipped and
    // the twentieth goes through.
    return --block.calls_to_skip != 0;
}

void Operator::press_buttons(OperatedBlock& block, bool chained)
{
    const int task_class = block.traits.task_class;
    // Scales `haste_` to the task class: 100 gives 100 calls in class 1, 50 in class 2 and 10 in
    // class 3. The lower limit of 2 matters, since `calls / 2` becomes a chance for `one_in`,
    // which cannot divide by 0.
    const int calls = std::max(2, haste_ / (task_class == 3 ? 10 : task_class));
    const bool leads = &block == leading_ || (leading_ != nullptr && block.family == Family::shifts);
    const int calls_to_edge = block.shown.busy ? 4 * calls : &block == leading_ ? 3 : calls;
    if (*block.trigger) {
        const bool has_result = block.shown.error || block.shown.done || block.shown.aborted;
        if (--block.calls_to_hold > 0 && !(has_result && dice_.one_in(4)))
            return press_further_button(block, calls);
        diary_.note(block.name + " falls");
        release_buttons(block);
    } else if (mood == Mood::pressing && (chained || dice_.one_in(calls_until(calls_to_edge)))) {
        *block.trigger = true;
        block.last_edge = diary_.cycle;
        // A count of 1 lets the trigger fall before the next call, so that the block sees it in a
        // single call.
        block.calls_to_hold = 1 + dice_.below(dice_.of({1, 10, calls, 10 * calls, 10 * calls}));
        if (leads && !dice_.one_in(3))
            block.calls_to_hold = 20 * calls;
        block.relation.reset();
        // A block that has not ended since `Enable` fell may still show what its old inputs have done.
        command(block, "rises", !block.has_enable || !block.shown.busy);
    }
}

void Operator::press_further_button(OperatedBlock& block, int calls)
{
    // The leading block is started soon, and is then left alone for longer.
    const bool leads = &block == leading_;
    const bool waits_for_start = leads && block.shown.reached && !block.relation;
    const int calls_to_press = calls * static_cast<int>(block.buttons.size() + 1) / (leads ? 1 : 2);
    for (bool* const& button : block.buttons) {
        const bool starts = waits_for_start && &button == block.buttons.data();
        const int chance = *button ? dice_.of({1, 4 * calls}) : starts ? calls / 2 : calls_to_press;
        // In any mood but `pressing`, a button can still be let go but not pressed.
        if (!dice_.one_in(calls_until(chance)) || (!*button && mood != Mood::pressing))
            continue;
        // To let go of one of two jog buttons is a command too.
        if (mood == Mood::waiting && block.traits.role == Role::halts_or_jogs && *block.buttons[0] &&
            *block.buttons[1])
            continue;
        *button = !*button;
        const std::string number = std::to_string(&button - block.buttons.data());
        if (*button)
            command(block, "gets command " + number);
        else
            diary_.note(block.name + " loses command " + number);
        return;
    }
}

int Operator::calls_until(int calls) const
{
    constexpr int cycles_around_end = 20;
    // A pass of 40 cycles or less lies near an end throughout, so there is nothing to aim at.
    // Otherwise, with the last mark at 1000, a pass of 100 and `calls` of 80, cycle 1085 is 15
    // before the end and gives 1 in 10, while cycle 1050 gives 1 in 160.
    if (!aims_ || cycles_of_pass_ <= 2 * cycles_around_end)
        return calls;
    const int to_end = last_pass_mark_ + cycles_of_pass_ - diary_.cycle;
    return std::abs(to_end) < cycles_around_end ? std::max(1, calls / 8) : 2 * calls;
}

void Operator::command(OperatedBlock& block, const std::string& what, bool new_inputs)
{
    if (new_inputs && block.choose_inputs)
        block.choose_inputs();
    // Kept for the trigger and the further buttons alike, because `judge_aborts` asks whether a
    // rival got any command since the edge of the aborted block.
    block.last_command = diary_.cycle;
    diary_.note(block.name + " (class " + std::to_string(block.traits.task_class) + ") " + what);
}

// ---- Outputs

void Operator::call(OperatedBlock& block)
{
    const Outputs before = std::exchange(block.shown, block.call());
    const Outputs& shown = block.shown;
    if (shown != before)
        diary_.note(block.name + " shows " + shown.text());
    if (shown.error && !before.error)
        ++diary_.tally[block.name + ": error " + std::to_string(shown.error_id)];
    if (succeeds(before, shown)) {
        ++diary_.tally[block.name + ": success"];
        chained_ = true;
        // What counts is the edge of the stop, not the cycle in which it succeeds. The maximum
        // keeps the latest edge when several stops overlap.
        if (block.traits.role == Role::stops)
            block.axis->last_stop = std::max(block.axis->last_stop, block.last_edge);
    }
    if (const bool before_it = std::exchange(block.shown_pass_mark, block.pass_mark());
        block.shown_pass_mark && !before_it)
        cycles_of_pass_ = diary_.cycle - std::exchange(last_pass_mark_, diary_.cycle);
    check_outputs(block, before);
    // An abort is judged only if the block takes its axis at the edge and no busy rival does so at
    // some later moment, since otherwise the order of the commands proves nothing.
    if (shown.aborted && !before.aborted && commands_at_edge(block) && !others_command_late(block))
        aborts_.push_back({&block, block.last_edge, diary_.cycle});

    // A coupling outlives `Execute`, though its output does not.
    const bool outlives_trigger = !block.has_enable && !*block.trigger && shown.busy &&
                                  block.axis->state() == plcopen_state::synchronized_motion;
    // While a coupling outlives its trigger, the last relation is kept, because the slave still
    // follows though the block may no longer show it.
    if (block.find_relation && !(outlives_trigger && block.relation))
        block.relation = block.find_relation();
    if (block.find_shift)
        block.shift = block.find_shift();
}

void Operator::check_outputs(const OperatedBlock& block, const Outputs& before)
{
    constexpr int longest_command = 4000; // cycles
    const Outputs& shown = block.shown;
    if (!has_one_result(block, before) || (shown.reached && (shown.error || shown.aborted)) ||
        shown.error != (shown.error_id != 0))
        diary_.fail(block.name + " has wrong outputs: " + shown.text());
    if (shown.error_id == error::internal_error || shown.error_id == error::cyclic_configuration_failed)
        diary_.fail(block.name + " blames the library itself: " + shown.text());
    // The time runs from the last command, or from `patience_` cycles after any block was last
    // left, if that is later. With a command in cycle 1000 and no block left lately, a block still
    // busy in cycle 5001 fails.
    if (block.traits.ends && shown.busy &&
        diary_.cycle - std::max(block.last_command, last_left_ + patience_) > longest_command)
        diary_.fail(block.name + " takes too long: " + shown.text() +
                    "; held locks: " + held_locks(*block.axis->axis.axis));

    const bool starts_at_edge = block.traits.role == Role::moves || block.traits.role == Role::couples;
    if (starts_at_edge && succeeds(before, shown) && block.last_edge < block.axis->last_stop)
        diary_.fail(block.name + " succeeds, though a stop came after its edge");
    if (const std::string wrong = block.check ? block.check() : ""; !wrong.empty())
        diary_.fail(block.name + " " + wrong);
}

/// Couplings, event moves and a jog take the axis at a moment of their own.
bool Operator::others_command_late(const OperatedBlock& block) const
{
    return std::ranges::any_of(in_use_, [&](const OperatedBlock* other) {
        return other->axis == block.axis && other->shown.busy && commands_axis(*other) &&
               !commands_at_edge(*other);
    });
}

/// The later of two commands has the axis: whoever loses it has a later rival. What else ends a movement may show some cycles
/// after its abort.
void Operator::judge_aborts()
{
    constexpr int cycles_to_show = 50;
    // Each abort is judged once, when it is at least 50 cycles old, and is then dropped whatever
    // the verdict.
    std::erase_if(aborts_, [this](const Abort& abort) {
        if (diary_.cycle - abort.cycle < cycles_to_show)
            return false;
        const WatchedAxis& axis = *abort.block->axis;
        const auto came_later = [&](const OperatedBlock* other) {
            return other != abort.block && other->axis == &axis && other->last_command >= abort.edge;
        };
        // An interruption of the axis, or a block left on it, explains the abort too if it came in
        // the cycle of the edge or later.
        if (std::max(axis.last_interruption, axis.last_left) < abort.edge &&
            std::ranges::none_of(in_use_, came_later))
            diary_.fail(abort.block->name + " was aborted in cycle " + std::to_string(abort.cycle) +
                        ", though no command came after its own");
        return true;
    });
}

/// A block that is left right after its command has the axis, but nobody notices that at once.
bool Operator::may_have_lost_axis(const OperatedBlock& block) const
{
    // The doubt lasts for `cycles_to_notice` and needs a block on this axis that is still being
    // skipped. Until then `shown_sync` holds the relation back.
    const WatchedAxis& axis = *block.axis;
    return diary_.cycle - axis.last_left < axis.cycles_to_notice() &&
           std::ranges::any_of(in_use_, [&](const OperatedBlock* other) {
               return other->axis == &axis && other->calls_to_skip != 0 && commands_axis(*other);
           });
}

ShownSync Operator::shown_sync() const
{
    ShownSync sync;
    for (const OperatedBlock* block : in_use_) {
        if (block->relation && !may_have_lost_axis(*block)) {
            sync.block = &block->name;
            sync.relation = *block->relation;
        }
        // A block that has the shift now comes before one that remembers what it has done.
        ShownShift& shift = block->traits.role == Role::shifts_phase ? sync.phase : sync.offset;
        if (block->shift && (shift.block == nullptr || block->shown.busy || std::isnan(*block->shift)))
            shift = {block, *block->shift};
    }
    return sync;
}

bool Operator::has_coupling_at_work() const
{
    return std::ranges::any_of(
        in_use_, [](const OperatedBlock* block) { return block->shown.busy && couples(*block); });
}

std::string Operator::blocks_at_work() const
{
    std::string text;
    // Blocks at rest, with no output set and state 0, are passed over.
    for (const OperatedBlock* block : in_use_)
        if (block->shown != Outputs{})
            text += block->name + " (" + block->shown.text() + ") ";
    return text;
}

} // namespace badly_treated
