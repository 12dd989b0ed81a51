#include "workshop.h"

#include "cams.h"

#include "automat_values.h"
#include "parameter_ids.h"

namespace behind_others
{

using namespace badly_treated;

namespace
{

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

} // namespace

bool needs_master(const OperatedBlock& block)
{
    constexpr Family coupled[] = {Family::gears, Family::cams, Family::automat, Family::shifts};
    return std::ranges::find(coupled, block.family) != std::end(coupled);
}

bool ends_coupling(const OperatedBlock& block)
{
    return needs_master(block) && block.traits.role == Role::moves;
}

Workshop::Workshop(int seed, Drive slave_drive, Diary& diary)
    : seed_(seed), dice_(seed), diary(diary),
      machine(Construction::any(dice_, slave_drive), dice_, watchers_diary_), plc(machine.plc),
      usual(cast(1)), slower(cast(0.6F)), event_{.Axis = machine.slave,
                                                 .ParID = event_variable,
                                                 .DataAddress = &event_level_,
                                                 .DataType = any_data_type},
      trigger_{.Axis = machine.slave, .Enable = true}
{
    machine.equip_slave_drive();
    plc.program(1, [this] { serve(); });
}

Cast Workshop::cast(float pace)
{
    const Pace own = {machine.pace.cycle, machine.pace.top_speed * pace};
    const auto axis = [&](const WatchedAxis& same) {
        WatchedAxis seen(watchers_diary_, same.axis, same.name, same.drive, same.setup, own);
        seen.drive_shows_movement = same.drive_shows_movement;
        return seen;
    };
    return {axis(machine.watched_master), axis(machine.watched_slave)};
}

void Workshop::serve()
{
    ++diary.cycle;
    for (Cast* cast : {&usual, &slower})
        for (WatchedAxis* axis : {&cast->master, &cast->slave})
            axis->watch(true);
    for (OperatedBlock* block : working) {
        const Outputs before = std::exchange(block->shown, block->call());
        if (block->shown != before)
            diary.note(block->name + " shows " + block->shown.text());
    }
    show_event();
}

/// Keeps the trigger of the slave and the variable of the event moves at the level that the script wants.
void Workshop::show_event()
{
    trigger_.Trigger1 = wanted_level != 0;
    trigger_.Enable = !trigger_.Error; // of a lost drive
    if (machine.watched_slave.is_real())
        plc.call(trigger_);
    if (event_.Done)
        written_level_ = event_level_;
    if (event_.Done || event_.Error) {
        event_.Execute = false;
    } else if (!event_.Busy && written_level_ != wanted_level) {
        event_level_ = wanted_level;
        event_.Execute = true;
    }
    plc.call(event_);
}

std::string Workshop::any_block(Dice& dice, bool comparable)
{
    // `MC_Phasing` keeps its phase for good, and takes minutes to change it in other units. `trigger_` has the hardware inputs.
    constexpr const char* never[] = {"MC_Phasing", "MC_KQ_SetHardwareInputs"};
    // `MC_CamOut` takes the speed of a moment, and what others have done matters to the rest.
    constexpr const char* not_comparable[] = {"MC_CamOut", "MC_KQ_AutCommand", "MC_KQ_ParTrace"};
    const auto is_in = [](const auto& names, const OperatedBlock& block) {
        return std::ranges::find(names, block.name) != std::end(names);
    };
    const bool on_bus = machine.watched_slave.drive == Drive::on_bus; // such a drive only plays events
    dice_ = Dice(seed_);
    std::vector<OperatedBlock> blocks = all_blocks({plc, dice_, usual.master, usual.slave});
    std::erase_if(blocks, [&](const OperatedBlock& block) {
        return is_in(never, block) || (comparable && (is_in(not_comparable, block) ||
                                                      (on_bus && block.name.starts_with("MC_KQ_EventMove"))));
    });
    return blocks[dice.below(static_cast<int>(blocks.size()))].name;
}

std::vector<OperatedBlock>& Workshop::new_instances(Cast& cast)
{
    dice_ = Dice(seed_); // the same blocks in each catalogue
    return blocks_.emplace_back(all_blocks({plc, dice_, cast.master, cast.slave}));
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
    diary.note(block.name + " starts");
    dice_ = Dice(seed);
    if (block.choose_inputs)
        block.choose_inputs();
    *block.trigger = true;
    working.push_back(&block);
}

void Workshop::start_helper(const OperatedBlock& block, Cast& cast, Dice& script, int seed)
{
    if (const std::string name = helper_of(block, script); !name.empty()) {
        start(engage(name, cast), seed);
        plc.cycles(start_up);
    }
}

void Workshop::lock_automat_once()
{
    // The library can't know which lock this write ends, so it goes on as behind one.
    uint8_t none = automat_lock::none;
    const bool is_real = machine.watched_slave.is_real();
    MC_KQ_WriteParID_typ lock = {.Axis = machine.slave,
                                 .ParID = is_real ? parid::automat_parameter_lock
                                                  : parid::vax_automat_parameter_lock,
                                 .DataAddress = &none,
                                 .DataType = any_data_type};
    diary.expect(execute_to_result(plc, lock) == 0, "the automat's lock is not written");
}

void Workshop::run_master(float speed)
{
    diary.note("the master runs at " + std::to_string(speed));
    MC_MoveVelocity_typ& run = machine.master.run;
    run.Velocity = std::abs(speed);
    run.Direction = speed < 0 ? move_direction::negative : move_direction::positive;
    run.Acceleration = run.Deceleration = machine.pace.ramp();
    machine.raise(run.Execute);
}

void Workshop::stop(MachineAxis& axis)
{
    axis.stop.Deceleration = 0; // the axis may have other units
    bool stopped = false;
    for (int tries = 0; tries < 20 && !stopped && axis.axis->plcopen_state != plcopen_state::disabled;
         ++tries) {
        machine.raise(axis.stop.Execute);
        machine.within(2000, [&] { return !axis.stop.Busy; });
        stopped = axis.stop.Done;
    }
    axis.stop.Execute = false;
    if (!stopped) // another `MC_Stop` holds the axis, and in other units it brakes for minutes
        machine.within(400'000, [&] { return axis.axis->plcopen_state != plcopen_state::stopping; });
}

/// Everything is as before: no block works, and both axes stand at 0.
void Workshop::put_in_order()
{
    for (OperatedBlock* block : working) {
        *block->trigger = false;
        for (bool* button : block->buttons)
            *button = false;
    }
    wanted_level = 0;
    for (WatchedAxis* watched : machine.axes())
        stop(watched->axis);
    if (std::ranges::find(working, "MC_TouchProbe", &OperatedBlock::name) != working.end()) {
        MC_AbortTrigger_typ abort = {.Axis = machine.slave, .TriggerInput = probe_input};
        execute_to_result(plc, abort);
    }
    // A block that is not called again holds what it has, such as an `MC_Stop` its axis.
    const auto works = [](const OperatedBlock* block) { return !block->shown.text_without_state().empty(); };
    diary.expect(machine.within(5000, [&] { return std::ranges::none_of(working, works); }),
                 "a block does not end");
    working.clear();

    for (WatchedAxis* watched : machine.axes()) {
        MachineAxis& axis = watched->axis;
        machine.raise(axis.reset.Execute);
        machine.within(200, [&] { return !axis.reset.Busy; });
        axis.reset.Execute = false;
        plc.cycles(2); // the axis structure shows the state a little later
        if (!machine.within(200, [&] { return axis.power.Status; }))
            machine.raise(axis.power.Enable);
        machine.make_ready(axis);
        diary.expect(!testing::Test::HasFatalFailure(), watched->name + " does not get ready");
    }
    written_level_ = -1; // another block may have written the variable, too
    machine.within(100, [&] { return written_level_ == wanted_level; });
}

} // namespace behind_others
