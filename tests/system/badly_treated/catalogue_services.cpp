// The blocks that move nothing: touch probes, cam switches, parameter access, downloads and traces.

#include "catalogue.h"

#include "axis_errors.h"
#include "cam_download.h"
#include "cam_switches.h"
#include "cyclic_data.h"
#include "drive_setup.h"
#include "parid_access.h"
#include "touch_probes.h"
#include "traces.h"

#include "parameter_ids.h"

namespace badly_treated
{
namespace
{

/// A recorded position is one that the axis has had since the probe was armed.
void add_touch_probe(Catalogue& all, const TouchProbeInput_typ& input)
{
    // The stretch that the axis has covered since the probe was last idle. Each call widens it,
    // and check compares the recorded position with it.
    struct Way
    {
        double lowest, highest;
        // Goes false when part of the way was not seen or the position does not count, and can
        // only recover once the block is idle again.
        bool counts;
    };
    // Starts with counts false, so a Done before the first idle call is not judged. each_call
    // writes it and check reads it, each through its own copy of the pointer.
    const auto way = std::make_shared<Way>();
    const auto last_call = std::make_shared<bench::Usec>();
    const auto longest_pause = 15 * all.pace.cycle; // a slow task takes 10
    const WatchedAxis& axis = all.slave;
    all.add<MC_TouchProbe_typ>(
        {.TriggerInput = input},
        {.each_call =
             [=, &axis, &clock = all.plc.clock()](auto& block) {
                 // Where the axis goes while the block is left, nobody sees.
                 const bool sees_way = clock.now() - std::exchange(*last_call, clock.now()) <= longest_pause;
                 if (!block.Busy && !block.Done)
                     *way = {axis.travel(), axis.travel(), true};
                 *way = {std::min(way->lowest, axis.travel()), std::max(way->highest, axis.travel()),
                         way->counts && axis.position_counts() && (sees_way || !block.Busy)};
             },
         .check = [=, &axis](const auto& block) -> std::string {
             constexpr double margin = 130; // a REAL near 2^31, or a turn between two calls
             if (!block.Done || !way->counts)
                 return "";
             // Positions repeat after one period or, without a period, after the full 32-bit range
             // in axis units: with units of 1000 that is about 4294967.
             const double length = axis.setup.period != 0 ? axis.period() : 0x1p32 / axis.setup.units;
             // Measures how far the record lies past the lower end, folded into one length. With a
             // period of 1000 and a way from 900 to 1100, a record of 50 gives 50 - 770 = -720,
             // then 280, which is within the allowed 460. A record of 500 gives 730 and fails.
             double ahead = std::fmod(block.RecordedPosition - (way->lowest - margin), length);
             ahead += ahead < 0 ? length : 0;
             const bool passed = ahead <= way->highest - way->lowest + 2 * margin;
             return passed ? "" : "records " + std::to_string(block.RecordedPosition);
         }});
}

/// The signal is on in the first half of the master's period, or of the block's own.
void add_cam_switch(Catalogue& all)
{
    using Switch = MC_KQ_DigitalCamSwitch_typ;
    const WatchedAxis& master = all.master;
    const WatchedAxis& slave = all.slave;
    // The 1000 must match the Period given to the block below, since check works out the signal
    // from it.
    const double period = master.setup.period != 0 ? master.period() : 1000;
    Switch inputs = {.Axis = master,
                     .Period = master.setup.period != 0 ? 0.F : 1000.F,
                     .OutputAxis = all.slave,
                     .ReadOutputState = true};
    // The tracks all get the same switching point, so the expected signal does not depend on the
    // TrackNumber drawn.
    for (CamSwitchTrack_typ& track : inputs.Tracks)
        track.LastOnPosition[0] = static_cast<float>(period / 2);
    struct Expected
    {
        bool on;
        int calls;
        bool waits; ///< the drive may not know yet that the master has been homed
    };
    const auto expected = std::make_shared<Expected>();
    all.add<Switch>(
        inputs,
        {.choose_inputs =
             [&dice = all.dice](auto& block) { block.TrackNumber = static_cast<uint8_t>(dice.below(5)); },
         .buttons = {&Switch::SwitchTrack, &Switch::LoadTrack, &Switch::UpdateOptions},
         .check =
             [=, &master, &slave](const auto& block) {
                 constexpr int settled = 200;                 // a display is asked in between
                 const double margin = master.pace.way_in(5); // while the signal can settle
                 const double turns = master.travel() / period;
                 // floor also brings a negative travel into the period: -250 of 1000 gives -0.25
                 // turns, hence 0.75 and a place of 750, where the signal is off.
                 const double place = (turns - std::floor(turns)) * period;
                 const bool on = place < period / 2;
                 // Shifting by the margin moves the band around both edges to the start of a half.
                 // With a period of 1000 and a margin of 20, places 490 and 985 give 10 and 5,
                 // which are below 40, while 250 gives 270.
                 const bool near_edge = std::fmod(place + margin, period / 2) < 2 * margin;
                 const bool has_wrapped = master.setup.period == 0 && master.travel() != master.place();
                 // Once set, this stays on even when the master's position counts again, until the
                 // slave can no longer be held up or the block leaves operation.
                 expected->waits = block.InOperation && slave.may_be_held_up() &&
                                   (expected->waits || !master.position_counts());
                 const bool certain = block.InOperation && master.position_counts() && !expected->waits &&
                                      !near_edge && !has_wrapped;
                 // Compares with the signal of the previous call, so it must run before on is
                 // replaced. Any doubt or change starts the count again, and a wrong output is
                 // reported only when the count exceeds 200.
                 expected->calls = certain && expected->on == on ? expected->calls + 1 : 0;
                 expected->on = on;
                 return expected->calls > settled && block.OutputState != on ? "shows the wrong signal" : "";
             }});
}

void add_parameter_access(Catalogue& all)
{
    constexpr Traits ends = {.ends = true};
    for (DRX40AXIS_typ* axis : {all.master.axis.axis, all.slave.axis.axis}) {
        // The block gets only a raw address; the callback's copy of the pointer keeps the number
        // alive after this function returns.
        const auto value = std::make_shared<int32_t>();
        all.add<MC_KQ_ReadParID_typ>(
            {.Axis = axis, .ParID = parid::vax_position, .DataType = any_data_type},
            {.traits = ends, .choose_inputs = [value](auto& block) { block.DataAddress = value.get(); }});
    }
    all.add<MC_KQ_ReadParIDText_typ>({.ParID = event_variable},
                                     {.traits = ends, .check = [](const auto& block) {
                                          const std::string text = block.DataText;
                                          // Only 0 and 1 are accepted, the two values that
                                          // add_event_source writes.
                                          return !block.Done || text == "0" || text == "1" ? ""
                                                                                           : "reads " + text;
                                      }});
    const auto value = std::make_shared<int32_t>();
    all.add<MC_KQ_CyclicRead_typ>(
        {.ParID = parid::vax_position, .DataType = any_data_type},
        {.choose_inputs = [value](auto& block) { block.DataAddress = value.get(); }});
    add_event_source(all);
}

void add_traces(Catalogue& all)
{
    Dice& dice = all.dice;
    const TraceSaveConfig to_file = {"trace", storage_kind::file, 0, "USER"};
    all.add<MC_KQ_NetTrace_typ>({.Configuration = to_file},
                                {.traits = {.ends = true}, .choose_inputs = [&dice](auto& block) {
                                     using namespace net_trace_command;
                                     block.Command = dice.of({switch_on, switch_off, reset, save});
                                 }});
    // The trace lasts fifty sampling times, and both times follow the pace, so their ratio stays
    // the same for any pace.
    all.add<MC_KQ_ParTrace_typ>({.Configuration = {to_file,
                                                   {.tracing_time = 50 * all.pace.seconds(),
                                                    .sampling_time = all.pace.seconds(),
                                                    .channel = {{&all.slave.axis.axis->head,
                                                                 parid::position_controller_set_position}}}}},
                                {.choose_inputs = [&dice](auto& block) {
                                    using namespace par_trace_command;
                                    block.Command = dice.of({start, stop, save, start_and_save});
                                }});
}

} // namespace

void add_event_source(Catalogue& all)
{
    // Starts at 0 and flips between 1 and 0 with each choice of inputs. DataAddress keeps pointing
    // at this number, which the callback's copy of the pointer keeps alive.
    const auto level = std::make_shared<int32_t>();
    all.add<MC_KQ_WriteParID_typ>(
        {.ParID = event_variable, .DataAddress = level.get(), .DataType = any_data_type},
        {.traits = {.ends = true}, .choose_inputs = [level](auto&) { *level = 1 - *level; }});
}

void add_probes_and_switches(Catalogue& all)
{
    // Both instances use the same input and so can compete for it, but each has its own way and
    // last_call.
    for (int instance = 0; instance < 2; ++instance)
        add_touch_probe(all, probe_input);
    all.add<MC_AbortTrigger_typ>({.TriggerInput = probe_input}, {.traits = {.ends = true}});
    using Inputs = MC_KQ_SetHardwareInputs_typ;
    // The exclusive or flips the trigger when the dice say so and otherwise keeps its level.
    all.add<Inputs>({},
                    {.each_call = [&dice = all.dice](auto& block) { block.Trigger1 ^= dice.one_in(20); }});
    all.add<MC_KQ_TouchProbe_typ>({.TriggerParID = parid::digital_inputs_status_trigger1,
                                   .PositionParID = parid::position_controller_set_position,
                                   .Flags = probe_flag::without_window});
    add_cam_switch(all);
}

void add_services(Catalogue& all)
{
    add_parameter_access(all);
    add_traces(all);
    // The profile is converted once, while the catalogue is being built. The callback below shares
    // ownership, as the block holds only the address of its head.
    const auto wave = std::make_shared<CamProfile_typ>(
        in_drive_units(cam_in_drive(cam_number::wave), all.master, all.slave));
    all.add<MC_KQ_DownloadCamProfileData_typ>(
        {.Index = cam_number::wave, .Periodic = true},
        {.traits = {.ends = true},
         .choose_inputs = [wave](auto& block) { block.DataAddress = &wave->head; }});
    all.add<MC_KQ_ReadAxisError_typ>({}, {.buttons = {&MC_KQ_ReadAxisError_typ::Acknowledge}});
}

} // namespace badly_treated
