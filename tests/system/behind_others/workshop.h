/// A machine on which blocks work one behind another, each time from the same place. What happens while a block works comes from a
/// seed, so it can be repeated to the cycle.
#pragma once

#include "course.h"
#include "drive_settings.h"

#include "../badly_treated/catalogue.h"
#include "../badly_treated/treated_machine.h"
#include "drive_setup.h"
#include "parid_access.h"

#include <deque>

namespace behind_others
{

using badly_treated::Dice;
using badly_treated::OperatedBlock;

/// What is not as usual while a block works.
struct Circumstances
{
    bool in_company = false; ///< other blocks ask the drive for this and that until an axis moves
    int delay = 0;           ///< cycles by which the block's buttons are pressed later
};

class Workshop
{
public:
    /// The seed chooses the machine.
    Workshop(int seed, badly_treated::Drive slave_drive, badly_treated::Diary&);
    ~Workshop() { plc_.stop(); }

    /// Returns the name of any block; with `comparable`, of one that does the same each time by what its header says.
    std::string any_block(Dice&, bool comparable);

    /// Has a new instance work until it has nothing more to do, or for as long as anybody would look.
    Course run(const std::string& block, int seed, Circumstances = {});

    // What may come in between.
    /// Has the block work at other speeds and ramps than `run` does, with other inputs, for any time, and sometimes with another override
    /// or in other units. Its program may be gone in the middle of that. Returns what it has done.
    std::string disturb_by(const std::string& block, int seed);
    /// Writes speeds and ramps by their numbers.
    std::string write_parameters(int seed);
    /// Whatever is created in a drive once for each start takes some cycles in the next `run`.
    std::string lose_drive(int seed);

    std::string text() const { return machine_.construction.text(); }

private:
    /// The axes as blocks of one pace see them.
    struct Cast
    {
        badly_treated::WatchedAxis master, slave;
    };
    struct Scene;

    Cast cast(float pace);
    std::vector<OperatedBlock>& new_instances(Cast&);
    OperatedBlock& engage(const std::string& name, Cast&);
    void start(OperatedBlock&, int seed);
    void start_helper(const OperatedBlock&, Cast&, Dice& script, int seed);
    void engage_company(Dice& chance);
    void press_company(bool may_start);
    std::vector<Ways> play(const Scene&, Course&);
    void run_master(float speed);
    void serve();
    void show_event();
    /// Returns what has happened.
    std::string cause_trouble(Dice& script);
    void leave_blocks();
    void set_override(float factor);
    void set_units(MachineAxis&, uint32_t period, uint32_t unit);
    void put_in_order();
    void stop(MachineAxis&);

    const int seed_;
    Dice dice_;
    badly_treated::Diary& diary_;
    badly_treated::Diary watchers_diary_{0}; ///< what these axes do is judged by comparison alone
    badly_treated::TreatedMachine machine_;
    bench::Controller& plc_;
    Cast usual_, other_;
    std::deque<std::vector<OperatedBlock>> blocks_; ///< the drive may answer one that is no longer called
    std::vector<OperatedBlock*> working_;
    std::vector<OperatedBlock*> company_; ///< some of these
    DriveSettings settings_;
    bool drive_was_lost_ = false;
    MC_KQ_WriteParID_typ event_;
    MC_KQ_SetHardwareInputs_typ trigger_;
    int32_t event_level_ = 0, written_level_ = 0, wanted_level_ = 0;
};

} // namespace behind_others
