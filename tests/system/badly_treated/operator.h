/// An operator who presses the buttons of blocks at random, from three task classes, and does not care what the machine is
/// doing. He only looks whether each call's outputs keep the rules.
#pragma once

#include "diary.h"
#include "dice.h"
#include "operated_block.h"

namespace badly_treated
{

class Operator
{
public:
    enum class Mood : uint8_t
    {
        pressing,
        waiting, ///< he gives no new command, but lets buttons go as he would
        leaving  ///< he lets all buttons go
    };

    Operator(Dice& dice, Diary& diary, const Pace& pace, std::vector<OperatedBlock> blocks);

    Mood mood = Mood::leaving;

    /// Takes a few of the blocks for a round; the others are not called.
    void choose_blocks();
    /// The program of a task class.
    void operate(int task_class);

    ShownSync shown_sync() const;
    bool has_coupling_at_work() const;
    /// Returns the blocks that show anything, or "".
    std::string blocks_at_work() const;

private:
    /// A move or halt that another command has ended.
    struct Abort
    {
        const OperatedBlock* block;
        int edge;
        int cycle;
    };

    /// A program may forget a block in the middle of its work, for a while or until the end of the round.
    bool is_left(OperatedBlock&);
    void press_buttons(OperatedBlock&, bool chained);
    void press_further_button(OperatedBlock&, int calls);
    /// Returns after how many calls, on average, he does what he would do after so many at any other time.
    int calls_until(int calls) const;
    void command(OperatedBlock&, const std::string& what, bool new_inputs = true);
    void call(OperatedBlock&);
    void check_outputs(const OperatedBlock&, const Outputs& before);
    bool others_command_late(const OperatedBlock&) const;
    void judge_aborts();
    bool may_have_lost_axis(const OperatedBlock&) const;

    Dice& dice_;
    Diary& diary_;
    std::vector<OperatedBlock> blocks_;
    std::vector<OperatedBlock*> in_use_;
    OperatedBlock* leading_ = nullptr; ///< it has hardly a rival in this round, and is given time
    int haste_ = 0;                    ///< cycles between two commands of a block, roughly
    bool aims_ = false;                ///< in this round he mostly commands where a pass of a cam ends
    int last_pass_mark_ = 0;           ///< the cycle of it
    int cycles_of_pass_ = 0;           ///< from mark to mark
    bool chained_ = false;             ///< the block before has just succeeded
    std::vector<Abort> aborts_;        ///< that are not judged yet
    const int patience_;               ///< a left block keeps the others waiting for so many cycles
    int last_left_ = -patience_;       ///< the cycle in which a block was called last before it was left
};

} // namespace badly_treated
