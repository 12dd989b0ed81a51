/// A machine on which blocks work one behind another, each time from the same place. What happens while a block works comes from a
/// seed, so it can be repeated to the cycle.
#pragma once

#include "../badly_treated/catalogue.h"
#include "../badly_treated/treated_machine.h"
#include "drive_setup.h"
#include "parid_access.h"

#include <deque>

namespace behind_others
{

using badly_treated::Dice;
using badly_treated::OperatedBlock;

/// Cycles until any block has sent its lists, whatever the drive has already.
inline constexpr int start_up = 250;

bool needs_master(const OperatedBlock&);
bool ends_coupling(const OperatedBlock&);

/// The axes as blocks of one pace see them.
struct Cast
{
    badly_treated::WatchedAxis master, slave;
};

class Workshop
{
    const int seed_;
    Dice dice_;                              ///< of the machine and of all blocks
    badly_treated::Diary watchers_diary_{0}; ///< what these axes do is judged by comparison alone

public:
    /// The seed chooses the machine.
    Workshop(int seed, badly_treated::Drive slave_drive, badly_treated::Diary&);
    ~Workshop() { plc.stop(); }

    badly_treated::Diary& diary;
    badly_treated::TreatedMachine machine;
    bench::Controller& plc;
    Cast usual;
    Cast slower;                         ///< for what comes in between
    std::vector<OperatedBlock*> working; ///< are called in every cycle
    int32_t wanted_level = 0;            ///< of the slave's trigger and of the variable of the event moves
    bool drive_was_lost = false;

    /// Returns the name of any block; with `comparable`, of one that does the same each time by what its header says.
    std::string any_block(Dice&, bool comparable);
    std::vector<OperatedBlock>& new_instances(Cast&);
    /// Returns a new instance.
    OperatedBlock& engage(const std::string& name, Cast&);
    void start(OperatedBlock&, int seed);
    /// Starts what the block needs to have anything to do.
    void start_helper(const OperatedBlock&, Cast&, Dice& script, int seed);
    /// Once an automat has been locked, each start of the user's one is a longer list, until a coupling resets it. From here on it is
    /// so whatever came before.
    void lock_automat_once();
    void run_master(float speed);
    /// Blocks choose their inputs by this seed from now on.
    void seed_inputs(int seed) { dice_ = Dice(seed); }
    /// Everything is as before: no block works, and both axes stand at 0.
    void put_in_order();

private:
    Cast cast(float pace);
    void serve();
    void show_event();
    void stop(MachineAxis&);

    std::deque<std::vector<OperatedBlock>> blocks_; ///< the drive may answer one that is no longer called
    MC_KQ_WriteParID_typ event_;
    MC_KQ_SetHardwareInputs_typ trigger_;
    int32_t event_level_ = 0, written_level_ = 0;
};

} // namespace behind_others
