/*
 * Builds a machine of two coupled axes from throws of the dice, and then harms it.
 * Construction::any() draws the cycle, the speeds and the axes; the TreatedMachine constructor
 * hands them to its base class together with deploy(), which makes an axis, and prepares a
 * simulated bus drive or a motor where one is used. The harm functions switch an axis off, give it
 * errors or take its drive away. A slave drive that has lost its contents is marked in
 * slave_drive_is_new_, so that equip_slave_drive() loads it again; revive() brings an axis back to
 * power and homing.
 */
#include "treated_machine.h"

#include "axis_errors.h"
#include "cams.h"
#include "catalogue.h"
#include "parid_access.h"

#include "block_parameter.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "parameter_ids.h"

#include <sstream>

namespace badly_treated
{
namespace
{

using namespace std::chrono_literals;
namespace powerlink = platform::powerlink;

bench::PlkBus& bus_of(bench::Controller& plc, const Pace& pace)
{
    const auto& buses = platform::powerlink::driver().buses();
    return buses.empty() ? plc.bus("IF1", pace.cycle) : *buses.front();
}

DRX40AXIS_typ& deploy(const Construction& machine, bench::Controller& plc, const std::string& name,
                      bench::AxisOptions options)
{
    const bool is_slave = name == "gSlave";
    // With a virtual slave the two axes change roles: the master becomes the real one, which is
    // why any() counts it as real then.
    if (machine.virtual_slave)
        options.type = is_slave ? ncV_AXIS : ncAXIS;
    if (machine.slave_drive == Drive::on_bus) {
        bench::SimulatedDrive& drive = bus_of(plc, machine.pace).drive(options.node);
        drive.start_time = drive.system_time = drive.ready_time = 2000;
        options.simulation = "OFF";
        return bench::powerlink_axis(plc, name, bus_of(plc, machine.pace), options.node, options);
    }
    // The node decides here, not the name: a master on the same drive has its simulation switched
    // off too, while only the slave gets motor parameters.
    if (machine.slave_drive == Drive::with_motor && options.node == CoupledMachine::slave_node)
        options.simulation = "OFF";
    // The order matters: the common parameters may overwrite those of the motor, and gain and
    // input levels come last so that neither overwrites them. The gain falls with a longer cycle:
    // 0.05 / 0.0004 s = 125 at 400 us, but 5 at 10 ms.
    if (machine.slave_drive == Drive::with_motor && is_slave)
        options.parameters = [common = options.parameters, &machine](DRX40AXIS_typ& axis) {
            set_motor_parameters(axis);
            common(axis);
            axis.controller.pos_gain = 0.05F / machine.pace.seconds();
            for (uint16_t& setting : axis.digital_inputs.setting)
                setting |= input_setting::active_level;
        };
    return bench::emulated_axis(plc, name, options);
}

/// The settings of a servo drive that blocks change for as long as they work.
constexpr struct
{
    uint16_t par_id;
    // preset() writes this value, and bent_settings() reports a setting that differs from it.
    uint16_t standard;
} servo_settings[] = {
    {parid::torque_limiter_mode, 1},
    {parid::torque_limiter_parid_lim_t1_pos, parid::torque_limiter_max_acceleration_torque_positive},
    {parid::torque_limiter_parid_lim_t2_pos, parid::torque_limiter_max_deceleration_torque_positive},
    {parid::torque_limiter_parid_lim_t1_neg, parid::torque_limiter_max_acceleration_torque_negative},
    {parid::torque_limiter_parid_lim_t2_neg, parid::torque_limiter_max_deceleration_torque_negative},
    {parid::torque_limiter_parid_stator_current, parid::feed_forward_stator_current},
    {parid::torque_limiter_parid_additiv_output_current, 0},
    {parid::position_controller_encoder_position_parid, 91},
    {parid::current_filter3_type, 0},
};

/// The simulated drive computes nothing. Here its shifts come to rest at once, its meter counts, and the status of torque
/// control reaches the drive block that packs it.
void feign_results(bench::SimulatedDrive& drive, int cycle)
{
    using namespace drive_block;
    constexpr uint8_t instances = 8;
    for (uint8_t instance = first_library_instance; instance < first_library_instance + instances;
         ++instance) {
        // The status follows the mode within the same call: 1 for any mode other than 0, otherwise
        // 0.
        const bool generates = drive.get<uint16_t>(block_parameter(Type::mpgen, mpgen::mode, instance)) != 0;
        drive.set<uint8_t>(block_parameter(Type::mpgen, mpgen::status, instance), generates);
        const auto packed = drive.get<uint16_t>(block_parameter(Type::bit, bit::parid_input1, instance));
        drive.set<uint16_t>(block_parameter(Type::bit, bit::result_value1_ui2, instance),
                            packed == parid::torque_control_status ? drive.get<uint16_t>(packed) : 0);
    }
    // The counter goes up once in 100 cycles, so cycle 250 gives 2, and it wraps after 65535.
    drive.set(parid::powermeter_cycle_counter, static_cast<uint16_t>(cycle / 100));
}

struct AxisKind
{
    uint32_t turn; ///< length of the period in units, roughly; 0 = none
    bool is_real;
    bool has_motor;
    // The slave's 4.5 is 3 * 1.5: a knife three times as fast as a master that a phase shift has
    // raised to one and a half times the top speed.
    float least_headroom; ///< speed limit for each top speed
};

AxisSetup any_axis(Dice& dice, const Pace& pace, const AxisKind& kind)
{
    // A real axis without a period gets small units to have room: 8388608 drive units are 838860
    // units at 10 to a unit, but would be only 8388 at 1000.
    const auto [turn, is_real, has_motor, least_headroom] = kind;
    // Without a period the library gives a real axis 2^23 drive units in either direction.
    const uint32_t units = has_motor              ? 1
                           : is_real && turn == 0 ? dice.of({1U, 7U, 10U})
                                                  : dice.of({1U, 10U, 360U, 1000U});
    // From here on speeds and accelerations are in drive units. A period gets a third of a unit on
    // top, so with 10 drive units to a unit a turn of 2000 becomes 20003, which is no whole number
    // of units.
    const float top_speed = pace.top_speed * static_cast<float>(units);
    AxisSetup axis = {.period = turn * units + (turn != 0 ? units / 3 : 0),
                      .units = units,
                      .speed_limit = dice.of({12.5F, 12.5F, least_headroom}) * top_speed,
                      .acceleration_limit = 1.25F * pace.ramp() * static_cast<float>(units)};
    if (has_motor)
        axis.speed_limit = axis.basis_speed = std::min(axis.speed_limit, 0.9F * ServoMotor::highest_speed);
    return axis;
}

} // namespace

Construction Construction::any(Dice& dice, Drive slave_drive)
{
    using std::chrono::microseconds;
    Construction machine = {.slave_drive = slave_drive,
                            .master = dice.of({MasterOn::same_drive, MasterOn::other_drive}),
                            .virtual_slave = slave_drive == Drive::emulated && dice.one_in(5)};
    machine.pace.cycle = dice.of<microseconds>({400us, 1ms, 2ms, 10ms});
    // The way in a cycle is drawn, not the speed: 4 units in a cycle of 2 ms give 2000 units/s.
    machine.pace.top_speed = dice.of({4.F, 4.F, 10.F}) / machine.pace.seconds();

    // A master on the slave's drive is the virtual axis there, unless the slave itself is virtual.
    const bool has_real_master = machine.master == MasterOn::other_drive || machine.virtual_slave;
    machine.master_axis = any_axis(dice, machine.pace, {dice.of({0U, 2000U}), has_real_master, false, 1});
    // On its way to the first cut a knife is up to three times as fast as its master, and a phase shift adds half the top speed
    // to that of the master.
    machine.slave_axis =
        any_axis(dice, machine.pace,
                 {dice.of({0U, 1000U}), !machine.virtual_slave, slave_drive == Drive::with_motor, 4.5F});
    machine.slave_axis.jolt_time = dice.of({0.F, 0.F, 10.F}) * machine.pace.seconds();
    if (dice.one_in(3))
        machine.master_axis.basis_speed =
            machine.pace.top_speed * static_cast<float>(machine.master_axis.units) / 10;
    return machine;
}

std::string Construction::text() const
{
    std::ostringstream text;
    const auto tell = [&](const char* name, const AxisSetup& axis) {
        text << name << " with period " << axis.period << ", " << axis.units
             << " drive units to a unit, speed limit " << axis.speed_limit << ", basis speed "
             << axis.basis_speed;
    };
    text << "a cycle of " << pace.cycle.count() << " us, top speed " << pace.top_speed << "; ";
    tell(virtual_slave ? "a virtual slave" : "a real slave", slave_axis);
    text << ", jolt time " << slave_axis.jolt_time << "; ";
    tell(master == MasterOn::same_drive ? "a master on the same drive" : "a master on another drive",
         master_axis);
    text << "\n";
    return text.str();
}

TreatedMachine::TreatedMachine(const Construction& built, Dice& dice, Diary& diary)
    : CoupledMachine({built.master, built.master_axis, built.slave_axis, built.pace.cycle,
                      std::bind_front(deploy, built)}),
      construction(built),
      watched_slave(diary, slave, "the slave", built.slave_drive, built.slave_axis, built.pace),
      watched_master(diary, master, "the master",
                     built.slave_drive == Drive::on_bus ? Drive::on_bus : Drive::emulated, built.master_axis,
                     built.pace),
      dice_(dice), diary_(diary)
{
    if (built.slave_drive == Drive::with_motor)
        motor_.emplace(plc, 0, "gSlave", built.pace.cycle);
    // The status word has one bit for the movement of the real axis and another for that of the
    // virtual one, hence the test of is_real().
    if (built.slave_drive == Drive::on_bus) {
        preset(bus_drive(watched_slave));
        for (WatchedAxis* axis : axes())
            axis->drive_shows_movement = [axis, &input = bus_drive(*axis).input()] {
                return (input.status_word &
                        (axis->is_real() ? drive_status::MOVING : drive_status::VAX_MOVING)) != 0;
            };
    }
    start();
}

// A master on the slave's drive shares its node; one on a drive of its own has the next node.
bench::SimulatedDrive& TreatedMachine::bus_drive(const WatchedAxis& axis)
{
    return bus_of(plc, pace).drive(has_slave_drive(axis) ? slave_node : slave_node + 1);
}

void TreatedMachine::preset(bench::SimulatedDrive& drive)
{
    for (const auto& [par_id, standard] : servo_settings)
        drive.set<uint32_t>(par_id, standard);
    drive.set(parid::motor_torque_constant, 1.F);
    drive.set<uint16_t>(parid::fb_dio_input_values + io_slot, 0); // only so it knows the length
    // The simulated drive computes no torque control, so this answers for it: switching on gives
    // status 3 at once, any other command gives 0. feign_results() then passes the status on to a
    // bit block that has it as its input.
    drive.script(parid::torque_control_command, [&drive](const powerlink::Request& request, auto&) {
        constexpr uint16_t active_and_reached = 3;
        drive.set<uint16_t>(parid::torque_control_status,
                            request.value<uint16_t>() == ncSWITCH_ON ? active_and_reached : 0);
        return false;
    });
    plc.program(3, [this, &drive] { feign_results(drive, diary_.cycle); });
}

// Lists the settings that are not at their standard, as "number = value " each, so "" means that
// nothing was left changed. Drives that are not on the bus are not asked, and for them the result
// is always "".
std::string TreatedMachine::bent_settings()
{
    std::string text;
    if (construction.slave_drive != Drive::on_bus)
        return text;
    for (const auto& [par_id, standard] : servo_settings)
        if (const auto value = bus_drive(watched_slave).get<uint16_t>(par_id); value != standard)
            text += std::to_string(par_id) + " = " + std::to_string(value) + " ";
    return text;
}

void TreatedMachine::equip_slave_drive()
{
    // The mark is cleared before the work, so a further call does nothing until the slave's drive
    // has lost its contents again.
    if (!std::exchange(slave_drive_is_new_, false))
        return;
    uint16_t variable = event_variable;
    MC_KQ_WriteParID_typ create = {.Axis = slave,
                                   .ParID = parid::function_block_create,
                                   .DataAddress = &variable,
                                   .DataType = any_data_type};
    diary_.expect(execute_to_result(plc, create) == 0, "the variable is not created");
    // The cams are converted with the units of both axes, and these differ from machine to
    // machine, so no ready table would fit.
    for (uint16_t cam = 1; cam <= cam_number::last; ++cam)
        diary_.expect(download_cam(plc, *slave.axis, cam,
                                   in_drive_units(cam_in_drive(cam), watched_master, watched_slave),
                                   true) == 0,
                      "a cam is not loaded");
}

// ---- Harm

void TreatedMachine::switch_off(WatchedAxis& victim)
{
    diary_.note(victim.name + " is switched off");
    victim.axis.power.Enable = false;
    // The 1 makes sure that Enable is off for at least a cycle, even when the dice give 0.
    plc.cycles(1 + dice_.below(dice_.of({3, 100})));
    victim.axis.power.Enable = true;
}

void TreatedMachine::cause_error(WatchedAxis& victim)
{
    if (victim.drive == Drive::on_bus) {
        diary_.note(victim.name + " has an error");
        using powerlink::SimulatedAxis;
        bus_drive(victim).raise_error(error::cyclic_life_sign_lost, 0, 0,
                                      victim.is_real() ? SimulatedAxis::real_axis
                                                       : SimulatedAxis::virtual_axis);
    } else if (victim.drive == Drive::with_motor && dice_.one_in(2)) {
        diary_.note(victim.name + " loses its I/O module");
        // Set before the module goes and cleared only some cycles after it is back, so that the
        // mark also covers the drive's late reaction.
        victim.io_is_lost = true;
        motor_->connected = false;
        plc.cycles(1 + dice_.below(dice_.of({5, 200})));
        motor_->connected = true;
        plc.cycles(20); // the axis structure shows the drive's reaction only when no command is on its way
        victim.io_is_lost = false;
    } else {
        diary_.note(victim.name + " has an error");
        MC_KQ_CommandError_typ block = {.Axis = victim,
                                        .Command = dice_.of({error_command::error, error_command::stop})};
        execute_to_result(plc, block);
    }
}

void TreatedMachine::lose_drive(WatchedAxis& victim)
{
    if (victim.drive == Drive::on_bus)
        interrupt_bus_drive(victim);
    else
        restart_emulated_drive(victim);
    diary_.expect(until([&] { return victim.axis.axis->network.initialised != 0; }),
                  "the drive does not come back");
    diary_.note("the drive is back");
    plc.cycles(dice_.below(200));
    for (WatchedAxis* watched : axes()) // the library takes an axis up again when it has no errors
        pulse(watched->axis.reset.Execute);
}

void TreatedMachine::restart_emulated_drive(WatchedAxis& victim)
{
    diary_.note("the drive of " + victim.name + " restarts");
    // With |= a restart of the master's own drive keeps a mark that is still set for the slave's.
    slave_drive_is_new_ |= has_slave_drive(victim);
    const DRX40AXIS_typ& axis = *victim.axis.axis;
    nc_object* const object = axis.head.nc_object;
    plc.in_cycle(1, [&] { object->action_table->ncaction_hw(object, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD); });
    // Without this wait for the drop, lose_drive() could take the value from before the restart
    // for the drive's return.
    within(100, [&] { return axis.network.initialised == 0; });
}

void TreatedMachine::interrupt_bus_drive(WatchedAxis& victim)
{
    bench::SimulatedDrive& drive = bus_drive(victim);
    const int cycles = 1 + dice_.below(dice_.of({10, 300}));
    const std::string how_long = " for " + std::to_string(cycles) + " cycles";
    const bool restarts = dice_.one_in(2);
    if (restarts) {
        diary_.note("the drive of " + victim.name + " is without power" + how_long);
        // Of the three interruptions only the loss of power empties the drive, so only here it is
        // marked as new.
        slave_drive_is_new_ |= has_slave_drive(victim);
        drive.power_off();
        plc.cycles(cycles);
        drive.power_on(powerlink::boot_state::boot_loader);
    } else if (dice_.one_in(2)) {
        diary_.note("the drive of " + victim.name + " is off the network" + how_long);
        drive.force_state(powerlink::node_state::absent);
        plc.cycles(cycles);
        drive.release_state();
    } else {
        diary_.note("the frames of " + victim.name + " are lost" + how_long);
        drive.faults.lost_frames = cycles;
        plc.cycles(cycles);
    }
    plc.cycles(20); // by now the manager has missed the drive, if it ever does
    // Nothing more is done after a restart, nor after a gap so short that the drive still counts
    // as initialised.
    if (restarts || victim.axis.axis->network.initialised != 0)
        return;

    // A servo drive that has lost its controller stops and switches off. The simulated one has to be told so.
    for (const auto axis : {powerlink::SimulatedAxis::real_axis, powerlink::SimulatedAxis::virtual_axis})
        drive.raise_error(error::cyclic_life_sign_lost, 0, 0, axis);
    drive.input().status_word &= ~drive_status::CONTROLLER_ON;
}

// The steps build on each other: errors are reset first, then the power block gets a new edge if
// it still reports one. Homing waits for power and is left out when the axis still has its
// reference.
void TreatedMachine::revive(WatchedAxis& watched)
{
    MachineAxis& axis = watched.axis;
    diary_.note(watched.name + " is revived");
    pulse(axis.reset.Execute);
    within(200, [&] { return !axis.reset.Busy; });
    if (axis.power.Error) {
        raise(axis.power.Enable);
        watched.last_interruption = diary_.cycle; // it was switched off for a cycle
    }
    if (within(200, [&] { return axis.power.Status; }) && axis.axis->homing.homed == 0)
        raise(axis.home.Execute);
}

} // namespace badly_treated
