#include "workshop.h"

#include "../disturbances/held_locks.h"
#include "cams.h"
#include "parameter_lists.h"

#include "parameter_ids.h"

namespace behind_others
{
namespace
{

using namespace badly_treated;

// All in cycles.
constexpr int start_up = 250;       ///< until any block has sent its lists, whatever the drive has already
constexpr int first_movement = 100; ///< the script stands still before this moment until an axis moves
constexpr int work_alone = 350;
constexpr int work_with_master = 700;
constexpr int turn = 400; ///< of a master that also runs back
constexpr int way_out = 150;

bool needs_master(const OperatedBlock& block)
{
    constexpr Family coupled[] = {Family::gears, Family::cams, Family::automat, Family::shifts};
    return std::ranges::find(coupled, block.family) != std::end(coupled);
}

bool ends_coupling(const OperatedBlock& block)
{
    return needs_master(block) && block.traits.role == Role::moves;
}

/// Returns the block without which this one has nothing to do, or "".
std::string helper_of(const OperatedBlock& block, Dice& dice)
{
    if (block.name == "MC_Halt" || block.name == "MC_Stop")
        return "MC_MoveVelocity";
    if (block.name == "MC_Halt of the master" || block.name == "MC_Stop of the master")
        return "MC_MoveVelocity of the master";
    if (block.name == "MC_GearOut")
        return "MC_GearIn";
    if (block.name == "MC_CamOut")
        return "MC_CamIn";
    if (block.name == "MC_KQ_AutCommand")
        return "MC_KQ_InitAutData";
    return block.family == Family::shifts
               ? dice.of({"MC_GearIn", "MC_KQ_GearIn", "MC_CamIn", "MC_KQ_CamTransition", "MC_KQ_CamDwell"})
               : "";
}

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
        if (ways.empty() && first_.speed() == speed_)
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

struct Workshop::Scene
{
    const OperatedBlock& block;
    const MachineAxis& first; ///< its movement begins the record
    int length;
    std::vector<Press> presses;
    int seed;
    float way_back = 0; ///< the speed at which the master turns round, 0 = never
};

Workshop::Workshop(int seed, Drive slave_drive, Diary& diary)
    : seed_(seed), dice_(seed), diary_(diary),
      machine_(Construction::any(dice_, slave_drive), dice_, watchers_diary_), plc_(machine_.plc),
      usual_(cast(1)), other_(cast(0.6F)), event_{.Axis = machine_.slave,
                                                  .ParID = event_variable,
                                                  .DataAddress = &event_level_,
                                                  .DataType = any_data_type},
      trigger_{.Axis = machine_.slave, .Enable = true}
{
    machine_.equip_slave_drive();
    plc_.program(1, [this] { serve(); });
}

Workshop::Cast Workshop::cast(float pace)
{
    const Pace own = {machine_.pace.cycle, machine_.pace.top_speed * pace};
    const auto axis = [&](const WatchedAxis& same) {
        WatchedAxis seen(watchers_diary_, same.axis, same.name, same.drive, same.setup, own);
        seen.drive_shows_movement = same.drive_shows_movement;
        return seen;
    };
    return {axis(machine_.watched_master), axis(machine_.watched_slave)};
}

void Workshop::serve()
{
    ++diary_.cycle;
    for (Cast* cast : {&usual_, &other_})
        for (WatchedAxis* axis : {&cast->master, &cast->slave})
            axis->watch(true);
    for (OperatedBlock* block : working_) {
        const Outputs before = std::exchange(block->shown, block->call());
        if (block->shown != before)
            diary_.note(block->name + " shows " + block->shown.text());
    }
    show_event();
}

/// Keeps the trigger of the slave and the variable of the event moves at the level that the script wants.
void Workshop::show_event()
{
    trigger_.Trigger1 = wanted_level_ != 0;
    trigger_.Enable = !trigger_.Error; // of a lost drive
    if (machine_.watched_slave.is_real())
        plc_.call(trigger_);
    if (event_.Done)
        written_level_ = event_level_;
    if (event_.Done || event_.Error) {
        event_.Execute = false;
    } else if (!event_.Busy && written_level_ != wanted_level_) {
        event_level_ = wanted_level_;
        event_.Execute = true;
    }
    plc_.call(event_);
}

// ---- Blocks

std::string Workshop::any_block(Dice& dice, bool comparable)
{
    // `MC_Phasing` keeps its phase for good, and takes minutes to change it in other units. `trigger_` has the hardware inputs.
    constexpr const char* never[] = {"MC_Phasing", "MC_KQ_SetHardwareInputs"};
    // `MC_CamOut` takes the speed of a moment, and what others have done matters to the rest.
    constexpr const char* not_comparable[] = {"MC_CamOut", "MC_KQ_AutCommand", "MC_KQ_ParTrace"};
    const auto is_in = [](const auto& names, const OperatedBlock& block) {
        return std::ranges::find(names, block.name) != std::end(names);
    };
    const bool on_bus = machine_.watched_slave.drive == Drive::on_bus; // such a drive only plays events
    dice_ = Dice(seed_);
    std::vector<OperatedBlock> blocks = all_blocks({plc_, dice_, usual_.master, usual_.slave});
    std::erase_if(blocks, [&](const OperatedBlock& block) {
        return is_in(never, block) || (comparable && (is_in(not_comparable, block) ||
                                                      (on_bus && block.name.starts_with("MC_KQ_EventMove"))));
    });
    return blocks[dice.below(static_cast<int>(blocks.size()))].name;
}

std::vector<OperatedBlock>& Workshop::new_instances(Cast& cast)
{
    dice_ = Dice(seed_); // the same blocks in each catalogue
    return blocks_.emplace_back(all_blocks({plc_, dice_, cast.master, cast.slave}));
}

/// Returns a new instance.
OperatedBlock& Workshop::engage(const std::string& name, Cast& cast)
{
    std::vector<OperatedBlock>& blocks = new_instances(cast);
    const auto found = std::ranges::find(blocks, name, &OperatedBlock::name);
    return found != blocks.end() ? *found : blocks.front(); // a drive has no room for some
}

void Workshop::start(OperatedBlock& block, int seed)
{
    diary_.note(block.name + " starts");
    dice_ = Dice(seed);
    if (block.choose_inputs)
        block.choose_inputs();
    *block.trigger = true;
    working_.push_back(&block);
}

void Workshop::start_helper(const OperatedBlock& block, Cast& cast, Dice& script, int seed)
{
    if (const std::string name = helper_of(block, script); !name.empty()) {
        start(engage(name, cast), seed);
        plc_.cycles(start_up);
    }
}

void Workshop::run_master(float speed)
{
    diary_.note("the master runs at " + std::to_string(speed));
    MC_MoveVelocity_typ& run = machine_.master.run;
    run.Velocity = std::abs(speed);
    run.Direction = speed < 0 ? move_direction::negative : move_direction::positive;
    run.Acceleration = run.Deceleration = machine_.pace.ramp();
    machine_.raise(run.Execute);
}

// ---- The run that is compared

/// Has some blocks that command nothing ask the drive for this and that.
void Workshop::engage_company(Dice& chance)
{
    constexpr int size = 3;
    std::vector<OperatedBlock>& blocks = new_instances(usual_);
    while (company_.size() < size) {
        OperatedBlock& block = blocks[chance.below(static_cast<int>(blocks.size()))];
        if (block.family == Family::services && block.name != "MC_KQ_WriteParID" &&
            std::ranges::find(company_, &block) == company_.end())
            company_.push_back(&block);
    }
    working_.insert(working_.end(), company_.begin(), company_.end());
}

void Workshop::press_company(bool may_start)
{
    for (OperatedBlock* block : company_) {
        const bool starts = may_start && !*block->trigger && !block->shown.busy;
        if (starts && block->choose_inputs)
            block->choose_inputs();
        *block->trigger = starts;
    }
}

std::vector<Ways> Workshop::play(const Scene& scene, Course& course)
{
    // A block that follows an input catches up with it first: that has moved since the first call.
    const bool catches_up = scene.block.name.starts_with("MC_KQ_MoveCyclicPosition");
    Recorder recorder(machine_.master, machine_.slave, scene.first);
    const auto cycle = [&](int time) {
        plc_.cycles(1);
        if (catches_up && time < first_movement)
            recorder.skip(); // it may do so either way round
        else
            recorder.look();
        Outputs shown = scene.block.shown;
        shown.state = 0;
        note_change(course.outputs, shown);
        for (const auto& [axis, states] :
             {std::pair(&machine_.slave, &course.slave), {&machine_.master, &course.master}})
            note_change(*states, {axis->axis->plcopen_state, axis->first_error()});
    };
    for (int time = 0, patience = start_up; time < scene.length; ++time) {
        press_company(recorder.ways.empty() && time < first_movement);
        for (const Press& press : scene.presses)
            if (time == press.begin || time == press.end) {
                *press.button = time == press.begin;
                diary_.note("button " + std::to_string(&press - scene.presses.data()) +
                            (*press.button ? " is pressed" : " is released"));
            }
        if (time == turn && scene.way_back != 0)
            run_master(-scene.way_back);
        if (time == first_movement / 2 || time == 2 * first_movement)
            wanted_level_ = 1 - wanted_level_;
        const bool stood = recorder.ways.empty();
        do
            cycle(time);
        while (time == first_movement - 1 && recorder.ways.empty() && --patience > 0);
        if (stood && !recorder.ways.empty()) {
            time = std::max(time, first_movement - 1);
            dice_ = Dice(scene.seed); // for blocks whose inputs change all the time
        }
    }
    return recorder.ways;
}

Course Workshop::run(const std::string& name, int seed, Circumstances circumstances)
{
    OperatedBlock& block = engage(name, usual_);
    Dice script(seed);
    const float speed = machine_.pace.any_speed(script);
    const float way_back = script.one_in(3) ? speed : 0;
    start_helper(block, usual_, script, seed);
    if (ends_coupling(block)) {
        run_master(speed);
        plc_.cycles(start_up);
    }
    const auto settings_of = [this](const std::string& writer) {
        const WatchedAxis& slave = machine_.watched_slave;
        return slave.drive == Drive::on_bus
                   ? settings_.written_by(writer, machine_.bus_drive(slave).requests())
                   : std::map<uint16_t, uint32_t>();
    };
    settings_of("all before");
    if (circumstances.in_company) {
        Dice chance(seed);
        engage_company(chance);
    }

    Course course = {.has_commands = !block.buttons.empty() || block.family == Family::shifts};
    start(block, seed);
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
        run_master(ends_coupling(block) ? speed / 2 : speed);
        course.led = play(
            {block, machine_.master, work_with_master, presses(work_with_master), seed, way_back}, course);
    }
    *block.trigger = false;
    for (bool* button : block.buttons)
        *button = false;
    course.end = play({block, block.axis->axis, way_out, {}, seed}, course);
    course.settings = settings_of(name + std::to_string(seed));
    if (drive_was_lost_) // its blocks have got other places
        std::erase_if(course.settings,
                      [](const auto& setting) { return setting.first >= first_drive_block; });
    put_in_order();
    return course;
}

// ---- What comes in between

std::string Workshop::disturb_by(const std::string& name, int seed)
{
    OperatedBlock& block = engage(name, other_);
    Dice script(seed);
    const bool is_scaled = script.one_in(5);
    const bool has_other_units = script.one_in(5);
    if (is_scaled)
        set_override(script.between(20, 80) / 100);
    if (has_other_units)
        for (WatchedAxis* axis : machine_.axes())
            set_units(axis->axis, script.of({0U, 1000U, 3600U}), script.of({1U, 5U}));

    const auto any_speed = [&] { return other_.master.pace.any_speed(script) * script.of({1.F, 1.F, -1.F}); };
    start_helper(block, other_, script, seed);
    if (ends_coupling(block) || (needs_master(block) && script.one_in(2)))
        run_master(any_speed());
    start(block, seed);
    std::string story = name;
    for (int part = script.below(6); part >= 0; --part) {
        plc_.cycles(1 + script.below(150));
        if (script.one_in(8)) {
            const std::string other = any_block(script, false);
            start(engage(other, other_), seed);
            story += " and " + other;
        }
        if (script.one_in(12))
            story += " with " + cause_trouble(script);
        if (!block.buttons.empty()) {
            bool* const button = block.buttons[script.below(static_cast<int>(block.buttons.size()))];
            *button = !*button;
        }
        wanted_level_ = script.below(2);
        if (script.one_in(4))
            run_master(any_speed());
    }
    // A program that is loaded anew has to end touch probes, cam switches and load limits before.
    const bool is_left =
        std::ranges::none_of(
            working_, [](const OperatedBlock* working) { return working->traits.role == Role::none; }) &&
        script.one_in(4);
    if (is_left)
        leave_blocks();
    put_in_order();
    if (is_scaled)
        set_override(1);
    if (has_other_units)
        for (WatchedAxis* axis : machine_.axes())
            set_units(axis->axis, axis->setup.period, axis->setup.units);
    return story + (is_scaled ? " with another override" : "") + (has_other_units ? " in other units" : "") +
           (is_left ? " whose program is gone" : "");
}

std::string Workshop::cause_trouble(Dice& script)
{
    WatchedAxis& victim = *machine_.axes()[script.below(2)];
    switch (script.below(3)) {
    case 0: machine_.cause_error(victim); return "an error of " + victim.name;
    case 1: machine_.switch_off(victim); return victim.name + " switched off";
    default: machine_.raise(victim.axis.home.Execute); return "a homing of " + victim.name;
    }
}

/// Scales all movements of the slave.
void Workshop::set_override(float factor)
{
    MC_SetOverride_typ block = {
        .Axis = machine_.slave, .VelFactor = factor, .AccFactor = factor, .Enable = true};
    const int program = machine_.use(block);
    diary_.expect(machine_.within(500, [&] { return block.Enabled; }),
                  "no other override: error " + std::to_string(block.ErrorID));
    plc_.end_program(program);
}

/// Both in drive units.
void Workshop::set_units(MachineAxis& axis, uint32_t period, uint32_t unit)
{
    MC_KQ_InitModPos_typ block = {.Axis = axis, .Period = period, .Factor = unit};
    const int error = execute_to_result(plc_, block);
    diary_.expect(error == 0, "no other units: error " + std::to_string(error));
}

/// As when a program is loaded anew: nobody calls the blocks any more, and the axes have been switched off.
void Workshop::leave_blocks()
{
    diary_.note("the program is gone");
    working_.clear();
    for (WatchedAxis* watched : machine_.axes()) {
        forget_calls(*watched->axis.axis);
        watched->axis.power.Enable = false;
    }
    machine_.within(1000, [&] { return !machine_.slave.power.Busy && !machine_.master.power.Busy; });
}

std::string Workshop::write_parameters(int seed)
{
    constexpr uint16_t speeds_and_ramps = 6; // with numbers in a row
    Dice script(seed);
    const WatchedAxis& axis = script.one_in(3) ? other_.master : other_.slave;
    const uint16_t first = axis.is_real() ? parid::move_speed_positive : parid::vax_move_speed_positive;
    for (uint16_t par_id = first; par_id < first + speeds_and_ramps; ++par_id) {
        const float highest = par_id < first + 2 ? axis.setup.speed_limit : axis.setup.acceleration_limit;
        float value = std::floor(highest * script.between(1, 100) / 100);
        par_entry_text9 entry = {par_id};
        std::snprintf(entry.text, sizeof entry.text, "%.0f", value);
        const ParList list = {.length = sizeof entry, .entries = &entry, .mode = par_list_mode::text9};
        MC_KQ_WriteParID_typ by_number = {
            .Axis = axis, .ParID = par_id, .DataAddress = &value, .DataType = any_data_type};
        MC_KQ_InitParList_typ by_list = {.Axis = axis, .ParList = &list};
        const int error =
            script.one_in(2) ? execute_to_result(plc_, by_number) : execute_to_result(plc_, by_list);
        diary_.expect(error == 0, "parameter " + std::to_string(par_id) + " is not written: error " +
                                      std::to_string(error));
    }
    return "speeds and ramps written by their numbers";
}

std::string Workshop::lose_drive(int seed)
{
    diary_.note("the drive is lost");
    drive_was_lost_ = true;
    dice_ = Dice(seed);
    machine_.lose_drive(machine_.watched_slave);
    put_in_order();
    machine_.equip_slave_drive();
    return "a drive that was lost";
}

// ---- The end

void Workshop::stop(MachineAxis& axis)
{
    axis.stop.Deceleration = 0; // the axis may have other units
    bool stopped = false;
    for (int tries = 0; tries < 20 && !stopped && axis.axis->plcopen_state != plcopen_state::disabled;
         ++tries) {
        machine_.raise(axis.stop.Execute);
        machine_.within(2000, [&] { return !axis.stop.Busy; });
        stopped = axis.stop.Done;
    }
    axis.stop.Execute = false;
}

/// Everything is as before: no block works, and both axes stand at 0.
void Workshop::put_in_order()
{
    for (OperatedBlock* block : working_) {
        *block->trigger = false;
        for (bool* button : block->buttons)
            *button = false;
    }
    wanted_level_ = 0;
    for (WatchedAxis* watched : machine_.axes())
        stop(watched->axis);
    if (std::ranges::find(working_, "MC_TouchProbe", &OperatedBlock::name) != working_.end()) {
        MC_AbortTrigger_typ abort = {.Axis = machine_.slave, .TriggerInput = probe_input};
        execute_to_result(plc_, abort);
    }
    // A block that is not called again holds what it has, such as an `MC_Stop` its axis.
    const auto works = [](const OperatedBlock* block) { return !block->shown.text_without_state().empty(); };
    diary_.expect(machine_.within(5000, [&] { return std::ranges::none_of(working_, works); }),
                  "a block does not end");
    working_.clear();

    for (WatchedAxis* watched : machine_.axes()) {
        MachineAxis& axis = watched->axis;
        machine_.raise(axis.reset.Execute);
        machine_.within(200, [&] { return !axis.reset.Busy; });
        axis.reset.Execute = false;
        plc_.cycles(2); // the axis structure shows the state a little later
        if (!machine_.within(200, [&] { return axis.power.Status; }))
            machine_.raise(axis.power.Enable);
        machine_.make_ready(axis);
        diary_.expect(!testing::Test::HasFatalFailure(), watched->name + " does not get ready");
    }
    written_level_ = -1; // another block may have written the variable, too
    machine_.within(100, [&] { return written_level_ == wanted_level_; });
}

} // namespace behind_others
