/// The blocks of the badly treated machine, family by family. Each gets inputs that make sense by themselves.
#pragma once

#include "dice.h"
#include "operated_block.h"
#include "touch_probes.h"

namespace badly_treated
{

/// The variable of the slave's drive whose edges start the event moves.
inline constexpr uint16_t event_variable = 4096;

/// The slot of the digital inputs and outputs of a servo drive.
inline constexpr uint8_t io_slot = 2;

/// The trigger of the touch probes. Only that or an abort ends them.
inline constexpr TouchProbeInput_typ probe_input = {trigger_source::trigger1, trigger_edge::rising,
                                                    probe_position::set, 1};

/// The cams in the slave's drive; all are periodic.
namespace cam_number
{
inline constexpr uint8_t line = 1;
inline constexpr uint8_t wave = 2;
inline constexpr uint8_t of_automat = 3; ///< a wave that no coupling block uses
inline constexpr uint8_t last = 3;
} // namespace cam_number

/// Returns a cam of the slave's drive in the units of the axes.
const CamProfile_typ& cam_in_drive(int number);
/// Returns it as the drive gets it.
CamProfile_typ in_drive_units(const CamProfile_typ&, const WatchedAxis& master, const WatchedAxis& slave);

/// Returns a position that the axis reaches soon.
inline float position_near(const WatchedAxis& axis, Dice& dice)
{
    if (axis.setup.period != 0)
        return dice.between(0, static_cast<int>(axis.period()) - 1);
    const double last_real = 2147483520. / axis.setup.units; // below 2^31
    const double position = std::round(axis.place()) + dice.between(-500, 500);
    return static_cast<float>(std::clamp(position, -last_real, last_real));
}

/// The pass in which a halted coupling is restarted. If the master has been homed since, the slave may wait there for it until a new
/// start, and is shown in sync.
class OldPass
{
public:
    explicit OldPass(const WatchedAxis& master) : master_(master) {}

    /// After each call of a block that can restart the coupling.
    bool may_wait(bool in_sync, bool starts, bool restarts)
    {
        waits_ = (restarts && homings_ != master_.homings) || (waits_ && (in_sync || !starts));
        if (in_sync && !waits_)
            homings_ = master_.homings;
        return waits_;
    }

private:
    const WatchedAxis& master_;
    int homings_ = 0; ///< of the master, when the slave was last known to follow it
    bool waits_ = false;
};

struct Catalogue
{
    bench::Controller& plc;
    Dice& dice;
    WatchedAxis& master;
    WatchedAxis& slave;
    Family family = {}; ///< of the blocks that are added next
    std::vector<OperatedBlock> blocks = {};

    const Pace& pace = master.pace;

    /// Inputs that name no axis get the slave, and a start position lies near the master.
    template <class Block>
    void add(Block inputs, Habits<Block> habits = {})
    {
        bool of_master = false;
        if constexpr (requires { inputs.Axis; }) {
            of_master = inputs.Axis == master;
            inputs.Axis = of_master ? master : slave;
        }
        if constexpr (requires { inputs.Master; })
            inputs.Master = master;
        if constexpr (requires { inputs.Slave; })
            inputs.Slave = slave;
        if constexpr (requires { inputs.Deceleration; })
            inputs.Deceleration = pace.ramp();
        if constexpr (requires { inputs.Acceleration; })
            inputs.Acceleration = pace.ramp();
        if constexpr (requires { inputs.MasterStartPosition; })
            habits.choose_inputs = [further = habits.choose_inputs, &master = master,
                                    &dice = dice](Block& block) {
                if (!block.Busy)
                    block.MasterStartPosition = position_near(master, dice);
                further(block);
            };
        OperatedBlock& block = blocks.emplace_back(operated(plc, inputs, habits));
        block.name += of_master ? " of the master" : "";
        block.family = family;
        block.axis = of_master ? &master : &slave;
    }
};

/// Adds a block that turns `event_variable` on and off.
void add_event_source(Catalogue&);

void add_moves(Catalogue&);
void add_event_and_cyclic_moves(Catalogue&);
void add_gears(Catalogue&);
void add_cams(Catalogue&);
void add_automat(Catalogue&);
void add_shifts(Catalogue&);
void add_probes_and_switches(Catalogue&);
void add_services(Catalogue&);
/// Adds the blocks that need a servo drive.
void add_servo_blocks(Catalogue&);

inline std::vector<OperatedBlock> all_blocks(Catalogue all)
{
    constexpr std::pair<Family, void (*)(Catalogue&)> families[] = {
        {Family::moves, add_moves},
        {Family::event_and_cyclic_moves, add_event_and_cyclic_moves},
        {Family::gears, add_gears},
        {Family::cams, add_cams},
        {Family::automat, add_automat},
        {Family::shifts, add_shifts},
        {Family::probes_and_switches, add_probes_and_switches},
        {Family::services, add_services},
        {Family::servo, add_servo_blocks}};
    for (const auto& [family, add] : families) {
        all.family = family;
        if (family != Family::servo || all.slave.drive == Drive::on_bus)
            add(all);
    }
    return std::move(all.blocks);
}

} // namespace badly_treated
