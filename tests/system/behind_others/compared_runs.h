/// The run that is compared: a block works, its buttons are pressed at moments that a seed chooses, and all that can be seen is noted.
#pragma once

#include "course.h"
#include "drive_settings.h"
#include "workshop.h"

namespace behind_others
{

/// What is not as usual while a block works.
struct Circumstances
{
    bool in_company = false; ///< other blocks ask the drive for this and that until an axis moves
    int delay = 0;           ///< cycles by which the master starts and the block's buttons are pressed later
};

class ComparedRuns
{
public:
    explicit ComparedRuns(Workshop& workshop) : workshop_(workshop) {}

    /// Has a new instance work until it has nothing more to do, or for as long as anybody would look.
    Course run(const std::string& block, int seed, Circumstances = {});

private:
    struct Scene;

    std::vector<Ways> play(const Scene&, Course&);
    void engage_company(Dice& chance);
    void press_company(bool may_start);
    std::map<uint16_t, uint32_t> settings_of(const std::string& writer);

    Workshop& workshop_;
    std::vector<OperatedBlock*> company_; ///< some of those at work
    DriveSettings settings_;
};

} // namespace behind_others
