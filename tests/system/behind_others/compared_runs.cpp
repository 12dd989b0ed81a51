#include "compared_runs.h"

namespace behind_others
{

using namespace badly_treated;

namespace
{

// All in cycles.
constexpr int first_movement = 100; ///< the script stands still before this moment until an axis moves
constexpr int work_alone = 350;
constexpr int work_with_master = 700;
constexpr int turn = 400; ///< of a master that also runs back
constexpr int way_out = 150;

/// When a button is pressed and released.
struct Press
{
    bool* button;
    int begin, end;
};

/// The first one starts something, so it comes before the others.
std::vector<Press> any_presses(const OperatedBlock& block, int length, Dice& dice)
{
    std::vector<Press> presses;
    for (bool* const button : block.buttons) {
        const int later = first_movement + 20 + dice.below(length - first_movement - 50);
        const int begin = !presses.empty() ? later : needs_master(block) ? first_movement : 20;
        presses.push_back({button, begin, std::max(begin, first_movement) + 1 + dice.below(200)});
    }
    return presses;
}

template <class Shown>
void note_change(std::vector<Shown>& all, const Shown& shown)
{
    if (all.empty() || all.back() != shown)
        all.push_back(shown);
}

/// Records the ways of both axes from the moment on when one of them changes its speed. So it does not count how long a start has
/// taken.
class Recorder
{
public:
    Recorder(const MachineAxis& master, const MachineAxis& slave, const MachineAxis& first)
        : master_(master), slave_(slave), first_(first)
    {}

    void skip() { start_ = here(); }
    void look()
    {
        // A jolt time rounds a steady speed now and then. That of a coupled axis is never quite steady.
        const bool is_coupled = first_.axis->plcopen_state == plcopen_state::synchronized_motion;
        const float rounding = is_coupled ? 0 : 1e-5F * std::abs(speed_);
        if (ways.empty() && std::abs(first_.speed() - speed_) <= rounding)
            start_ = here();
        else
            ways.push_back({master_.position() - start_.master, slave_.position() - start_.slave});
    }

    std::vector<Ways> ways;

private:
    Ways here() const { return {master_.position(), slave_.position()}; }

    const MachineAxis& master_;
    const MachineAxis& slave_;
    const MachineAxis& first_;
    const float speed_ = first_.speed();
    Ways start_ = here();
};

} // namespace

struct ComparedRuns::Scene
{
    const OperatedBlock& block;
    const MachineAxis& first; ///< its movement begins the record
    int length;
    std::vector<Press> presses;
    int seed;
    float way_back = 0; ///< the speed at which the master turns round, 0 = never
};

/// Has some blocks that command nothing ask the drive for this and that.
void ComparedRuns::engage_company(Dice& chance)
{
    constexpr int size = 3;
    std::vector<OperatedBlock>& blocks = workshop_.new_instances(workshop_.usual);
    while (company_.size() < size) {
        OperatedBlock& block = blocks[chance.below(static_cast<int>(blocks.size()))];
        if (block.family == Family::services && block.name != "MC_KQ_WriteParID" &&
            std::ranges::find(company_, &block) == company_.end())
            company_.push_back(&block);
    }
    workshop_.working.insert(workshop_.working.end(), company_.begin(), company_.end());
}

void ComparedRuns::press_company(bool may_start)
{
    for (OperatedBlock* block : company_) {
        const bool starts = may_start && !*block->trigger && !block->shown.busy;
        if (starts && block->choose_inputs)
            block->choose_inputs();
        *block->trigger = starts;
    }
}

std::vector<Ways> ComparedRuns::play(const Scene& scene, Course& course)
{
    // A block that follows an input catches up with it first: that has moved since the first call.
    const bool catches_up = scene.block.name.starts_with("MC_KQ_MoveCyclicPosition");
    Recorder recorder(workshop_.machine.master, workshop_.machine.slave, scene.first);
    int cycles_in_sync = 0;
    const auto cycle = [&](int time) {
        workshop_.plc.cycles(1);
        if (catches_up && time < first_movement)
            recorder.skip(); // it may do so either way round
        else
            recorder.look();
        Outputs shown = scene.block.shown;
        shown.state = 0;
        // A coupling that the drive gives up at once is shown in sync for a cycle, or the error comes first.
        if (shown.error && cycles_in_sync == 1)
            course.outputs.pop_back();
        cycles_in_sync = shown.busy && shown.reached ? cycles_in_sync + 1 : 0;
        note_change(course.outputs, shown);
        for (const auto& [axis, states] : {std::pair(&workshop_.machine.slave, &course.slave),
                                           {&workshop_.machine.master, &course.master}})
            note_change(*states, {axis->axis->plcopen_state, axis->first_error()});
    };
    for (int time = 0, patience = start_up; time < scene.length; ++time) {
        press_company(recorder.ways.empty() && time < first_movement);
        for (const Press& press : scene.presses)
            if (time == press.begin || time == press.end) {
                *press.button = time == press.begin;
                workshop_.diary.note("button " + std::to_string(&press - scene.presses.data()) +
                                     (*press.button ? " is pressed" : " is released"));
            }
        if (time == turn && scene.way_back != 0)
            workshop_.run_master(-scene.way_back);
        if (time == first_movement / 2 || time == 2 * first_movement)
            workshop_.wanted_level = 1 - workshop_.wanted_level;
        const bool stood = recorder.ways.empty();
        do
            cycle(time);
        while (time == first_movement - 1 && recorder.ways.empty() && --patience > 0);
        if (stood && !recorder.ways.empty()) {
            time = std::max(time, first_movement - 1);
            workshop_.seed_inputs(scene.seed); // for blocks whose inputs change all the time
        }
    }
    return recorder.ways;
}

/// Returns what the writer has written into a drive on the bus.
std::map<uint16_t, uint32_t> ComparedRuns::settings_of(const std::string& writer)
{
    const WatchedAxis& slave = workshop_.machine.watched_slave;
    return slave.drive == Drive::on_bus
               ? settings_.written_by(writer, workshop_.machine.bus_drive(slave).requests())
               : std::map<uint16_t, uint32_t>();
}

Course ComparedRuns::run(const std::string& name, int seed, Circumstances circumstances)
{
    OperatedBlock& block = workshop_.engage(name, workshop_.usual);
    Dice script(seed);
    const float speed = workshop_.machine.pace.any_speed(script);
    const float way_back = script.one_in(3) ? speed : 0;
    workshop_.start_helper(block, workshop_.usual, script, seed);
    if (ends_coupling(block)) {
        workshop_.run_master(speed);
        workshop_.plc.cycles(start_up);
    }
    if (name == "MC_KQ_AutControl")
        workshop_.lock_automat_once();
    settings_of("all before");
    if (circumstances.in_company) {
        Dice chance(seed);
        engage_company(chance);
    }

    Course course = {.has_commands = !block.buttons.empty() || block.family == Family::shifts};
    workshop_.start(block, seed);
    const bool needs_master = behind_others::needs_master(block);
    const auto presses = [&](int length) {
        std::vector<Press> presses = any_presses(block, length, script);
        for (Press& press : presses) {
            press.begin += circumstances.delay;
            press.end += circumstances.delay;
        }
        return presses;
    };
    course.alone = play({block, block.axis->axis, work_alone,
                         needs_master ? std::vector<Press>() : presses(work_alone), seed},
                        course);
    press_company(false);
    company_.clear();
    if (needs_master) {
        workshop_.plc.cycles(circumstances.delay);
        workshop_.run_master(ends_coupling(block) ? speed / 2 : speed);
        course.led = play(
            {block, workshop_.machine.master, work_with_master, presses(work_with_master), seed, way_back},
            course);
    }
    *block.trigger = false;
    for (bool* button : block.buttons)
        *button = false;
    course.end = play({block, block.axis->axis, way_out, {}, seed}, course);
    course.settings = settings_of(name + std::to_string(seed));
    if (workshop_.drive_was_lost) // its blocks have got other places
        std::erase_if(course.settings,
                      [](const auto& setting) { return setting.first >= first_drive_block; });
    workshop_.put_in_order();
    return course;
}

} // namespace behind_others
