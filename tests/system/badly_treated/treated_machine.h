/// A master and its slave on emulated or simulated drives, and the harm that can come to those drives.
#pragma once

#include "dice.h"
#include "servo_motor.h"
#include "watched_axis.h"

#include <optional>

namespace badly_treated
{

/// What a seed makes of the machine.
struct Construction
{
    Drive slave_drive; ///< on the bus, the master is there too
    MasterOn master;
    bool virtual_slave; ///< its master is a real axis
    Pace pace;
    AxisSetup master_axis;
    AxisSetup slave_axis;

    static Construction any(Dice&, Drive slave_drive);
    std::string text() const;
};

class TreatedMachine : public CoupledMachine
{
public:
    TreatedMachine(const Construction&, Dice&, Diary&);
    ~TreatedMachine() { plc.stop(); }

    const Construction construction;
    const Pace& pace = construction.pace;
    WatchedAxis watched_slave;
    WatchedAxis watched_master;

    std::array<WatchedAxis*, 2> axes() { return {&watched_slave, &watched_master}; }

    /// Returns whether the condition came to hold within so many cycles.
    template <class Condition>
    bool within(int cycles, Condition condition)
    {
        return plc.run_until(condition, cycles * pace.cycle);
    }

    /// Gives the slave's drive the cams and the variable that the blocks need, unless it has them.
    void equip_slave_drive();

    // Each of these returns when the harm is over; its consequences stay.
    void switch_off(WatchedAxis&);
    void cause_error(WatchedAxis&);
    void lose_drive(WatchedAxis&);

    /// Acknowledges errors and switches the axis on again, as far as the blocks at work allow that.
    void revive(WatchedAxis&);

    /// Returns the settings of the slave's servo drive that a block has changed and not put back, or "".
    std::string bent_settings();

    bench::SimulatedDrive& bus_drive(const WatchedAxis&);

private:
    void preset(bench::SimulatedDrive&);
    void restart_emulated_drive(WatchedAxis&);
    void interrupt_bus_drive(WatchedAxis&);
    bool has_slave_drive(const WatchedAxis& axis) const
    {
        return &axis == &watched_slave || construction.master == MasterOn::same_drive;
    }

    Dice& dice_;
    Diary& diary_;
    std::optional<ServoMotor> motor_;
    bool slave_drive_is_new_ = true;
};

} // namespace badly_treated
