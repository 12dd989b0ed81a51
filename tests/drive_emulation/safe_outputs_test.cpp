// Whatever is commanded: an axis that is off or simulated moves nothing, and its brake holds. A load that hangs on it is held by the
// motor or by the brake.

#include "hardware_bench.h"

#include <cmath>
#include <random>

using namespace drive_emulation;

namespace
{

/// A motor with a holding brake, which follows its set value.
class Machine : public HardwareBench
{
public:
    // Puts the motor model behind the cycle hook that the bench has already set. The hook captures
    // this, so a Machine must stay where it was built.
    explicit Machine(const AX_HwPv& hardware)
        : HardwareBench(hardware, [](auto& b) { b.encoder.counter = 0; })
    {
        before_cycle = [this, modules = before_cycle, servo = hardware.DrvIf_Typ == ncPXC_SERVO] {
            // The bench's own hook runs first, so that the motor follows the outputs of this cycle
            // and not those of the one before.
            modules();
            // A servo output is a speed: the full 32767 moves 100000 / 64 = 1562.5 counts per
            // cycle. For the other drives the set value is the position itself.
            place_ = servo ? place_ + drive16.set_value * (100000.0 / 32767 / 64) : drive16.set_value;
            // Rounding down and then cutting to 16 bits lets the counter wrap as a real one does:
            // -0.5 becomes -1 and then 65535.
            encoder.counter = static_cast<uint16_t>(static_cast<int64_t>(std::floor(place_)));
            // A brake output of 0 lets the brake close, which takes until the third such cycle. In
            // the first two the load falls unless the motor is enabled.
            engaged_cycles_ = drive16.brake != 0 ? 0 : engaged_cycles_ + 1;
            falls = engaged_cycles_ < 3 && inputs.enable == 0;
        };
        const std::pair<uint16_t, double> parameters[] = {
            {parid::motor_holding_brake_release_delay, 0.05},
            {parid::motor_holding_brake_engaging_delay, 0.05},
            {parid::motor_holding_brake_mode, 77},
            {parid::digital_inputs_ignore_limit_switch, 1},
            {parid::stepper_steps_per_motor_rev, 2000},
            {parid::stepper_units_per_motor_revs, 2000},
        };
        for (const auto& [par_id, value] : parameters)
            EXPECT_EQ(write(par_id, value).error(), 0) << par_id;
    }

    struct Outputs
    {
        int set_value;
        int enable;
        int brake;
        bool operator==(const Outputs&) const = default;
    };
    Outputs outputs() const { return {drive16.set_value, inputs.enable, drive16.brake}; }
    bool is_still() { return axis().controller.phase == controller_phase::off || axis().simulation.active; }

    bool falls = false; ///< the motor has no power, and the brake is open or still closes

private:
    double place_ = 0;
    // Starts above the three closing cycles, so the brake counts as closed from the beginning.
    int engaged_cycles_ = 10;
};

/// One command in two cycles.
void command_anything(Machine& machine, std::mt19937& random)
{
    const auto below = [&](uint32_t limit) { return static_cast<double>(random() % limit); };
    // Twelve of the 22 draws are commands, the other ten let a cycle pass. Answers are ignored,
    // since a refused command must keep the outputs still as well.
    switch (random() % 22) {
    case 0: machine.write(parid::controller_command, 258); break;
    case 1: machine.write(parid::controller_command, 259); break;
    case 2: machine.write(parid::controller_command, 279); break;
    case 3: machine.write(parid::simulation_command, 258); break;
    case 4: machine.write(parid::simulation_command, 259); break;
    case 5: machine.write(parid::start_homing, {below(1000), 0, 0}); break;
    case 6: machine.write(parid::start_absolute_move, {below(20000), 0}); break;
    case 7: machine.write(parid::start_positive_move, {below(5000), 0}); break;
    case 8: machine.write(parid::stop_movement, below(4)); break;
    case 9: machine.write(parid::error_reaction, below(6)); break;
    case 10: machine.command(parid::controller_power_off); break;
    case 11:
        machine.command(parid::system_sw_reset);
        machine.write(parid::system_change_boot_state, 24);
        break;
    default: machine.cycle();
    }
}

TEST(SafeOutputs, KeepAnAxisStillThatIsOffOrSimulated)
{
    static constexpr AX_HwPv kinds[] = {
        servo, stepper, {.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SM16_PCTRL, .DiDoIf_Typ = ncPXC_DIDO}};
    for (uint32_t seed = 0; seed < 25; seed++) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        // Seeds 0, 1 and 2 take servo, stepper and the third kind, and then the order repeats.
        Machine machine(kinds[seed % std::size(kinds)]);
        for (int k = 0; k < 1500; k++) {
            const bool was_still = machine.is_still();
            const Machine::Outputs before = machine.outputs();
            command_anything(machine, random);
            // Only a command with the axis still before and after it is judged. Switching on or
            // off may change the outputs.
            if (!was_still || !machine.is_still())
                continue;
            ASSERT_EQ(machine.outputs(), before) << "command " << k;
            // The outputs equal those from before, so this holds for both moments: no enable, and
            // the brake not released.
            ASSERT_EQ(before.enable + before.brake, 0) << "command " << k;
        }
    }
}

TEST(SafeOutputs, HoldALoadUntilTheBrakeDoes)
{
    for (uint32_t seed = 0; seed < 12; seed++) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        Machine machine(servo);
        for (int k = 0; k < 1500; k++) {
            // Faults are drawn anew before each command: the drive fails in one of ten, the
            // encoder in one of fifty. They so meet the axis while it switches on, stands or
            // stops, when the load changes between motor and brake.
            machine.drive16.drive_ok = random() % 10 != 0;
            machine.encoder.status = random() % 50 != 0;
            switch (random() % 8) {
            case 0:
            case 1: machine.write(parid::controller_command, 258); break;
            case 2: machine.write(parid::controller_command, 259); break;
            case 3: machine.command(parid::quickstop); break;
            case 4: machine.write(parid::error_reaction, random() % 5); break;
            default: machine.cycle();
            }
            ASSERT_FALSE(machine.falls) << "command " << k;
        }
    }
}

} // namespace
