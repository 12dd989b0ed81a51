// The blocks of the badly treated machine. Each gets inputs that make sense by themselves.

#include "operated_block.h"

#include "cam_dwell.h"
#include "cam_in_out.h"
#include "cam_transition.h"
#include "cross_cutter.h"
#include "cyclic_moves.h"
#include "event_moves.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "moves.h"
#include "parid_access.h"
#include "power_and_status.h"
#include "shifts.h"
#include "traces.h"

#include "axis_structure.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cmath>

namespace badly_treated
{
namespace
{

// Builds the list of blocks that are commanded at random, each with habits that say how its inputs
// are chosen and, for some, which ratio it promises. The add functions run one after the other on
// a single Catalogue, whose add method fills in the inputs that many blocks share, and the
// finished list is moved out to the caller. The habits refer to the dice and the blocks to the
// axes, so both must outlive the list. One throw of the dice in add_cams already decides which
// blocks are on it.
constexpr float top_speed = 4000;
// Brings an axis from top speed to rest in 4000 / 80,000 = 0.05 s, over a way of 100.
constexpr float ramp = 80'000;
// Not 0, because 0 is a real ratio: a slave in its dwell rests while the master runs on. NAN
// equals nothing, itself included, so a comparison with == cannot find it.
constexpr double not_in_sync = NAN;

// Lives only as long as block_catalogue runs. Habits must therefore not refer to it: they copy the
// period and refer to the dice, which belong to the caller.
struct Catalogue
{
    bench::Controller& plc;
    Dice& dice;
    DRX40AXIS_typ* master;
    DRX40AXIS_typ* slave;
    // 0 stands for an axis without a period.
    int slave_period;
    std::vector<OperatedBlock> blocks = {};

    // Each requires asks at compile time whether the block has an input of that name, so one
    // method serves blocks of different shapes. What is set here replaces the caller's value. Axis
    // is left to the caller, since some blocks are added once for each axis.
    template <class Block>
    void add(Block inputs, const Habits<Block>& habits = {})
    {
        if constexpr (requires { inputs.Master; })
            inputs.Master = master;
        if constexpr (requires { inputs.Slave; })
            inputs.Slave = slave;
        if constexpr (requires { inputs.Deceleration; })
            inputs.Deceleration = ramp;
        if constexpr (requires { inputs.Acceleration; })
            inputs.Acceleration = ramp;
        blocks.push_back(operated(plc, inputs, habits));
        // Tells apart the blocks that exist for both axes.
        if constexpr (requires { inputs.Axis; })
            blocks.back().name += inputs.Axis == master ? " of the master" : "";
    }
};

/// Returns a position that the axis reaches soon, and that a REAL holds exactly also near 2^31.
float position_near(const DRX40AXIS_typ& axis, int period, Dice& dice)
{
    if (period != 0)
        return dice.between(0, period - 1);
    // The sum is made in double, where it cannot overflow like an integer. 2,147,483,520 is 2^31 -
    // 128, the largest REAL below 2^31. Without the clamp, 2,147,483,600 would become 2^31 as a
    // REAL and no longer fit a 32-bit integer.
    const double position = axis.status.position + static_cast<double>(dice.between(-500, 500));
    return static_cast<float>(std::clamp(position, -2147483520.0, 2147483520.0));
}

void add_moves(Catalogue& all)
{
    Dice& dice = all.dice;
    for (DRX40AXIS_typ* axis : {all.master, all.slave}) {
        all.add<MC_MoveVelocity_typ>({.Axis = axis}, {.choose_inputs = [&dice](auto& block) {
                                         block.Velocity = dice.between(500, top_speed);
                                         block.Direction = dice.one_in(5) ? move_direction::negative
                                                                          : move_direction::positive;
                                     }});
        all.add<MC_MoveAdditive_typ>(
            {.Axis = axis, .Velocity = top_speed},
            {.choose_inputs = [&dice](auto& block) { block.Distance = dice.between(-200, 500); }});
        all.add<MC_Halt_typ>({.Axis = axis}, {.ends = true});
        all.add<MC_Stop_typ>({.Axis = axis}, {.ends = true});
        all.add<MC_Reset_typ>({.Axis = axis});
    }
    // The habit reads the axis when it chooses, not when the list is built, so without a period
    // the target stays near a slave that has moved on.
    all.add<MC_MoveAbsolute_typ>(
        {.Axis = all.slave, .Velocity = top_speed, .Direction = move_direction::shortest_way},
        {.choose_inputs = [&dice, period = all.slave_period](
                              auto& block) { block.Position = position_near(*block.Axis, period, dice); },
         .ends = true});
}

void add_gears(Catalogue& all)
{
    Dice& dice = all.dice;
    // The ratios run from -1 to 1.5, and the thirds among them have no exact binary form.
    const auto choose_ratio = [&dice](auto& block) {
        block.RatioNumerator = dice.of<int16_t>({-2, 1, 2, 3});
        block.RatioDenominator = dice.of<uint16_t>({2, 3});
    };
    // Converts before dividing, because 1 / 2 in integers would be 0.
    const auto ratio = [](const auto& block) {
        return outputs_of(block).reached ? double(block.RatioNumerator) / block.RatioDenominator
                                         : not_in_sync;
    };
    // With two of the same kind, one gear can be commanded while the other has the slave.
    for (int instance = 0; instance < 2; ++instance)
        all.add<MC_GearIn_typ>({.MasterMaxVelocity = top_speed},
                               {.choose_inputs = choose_ratio, .ratio = ratio});
    all.add<MC_GearOut_typ>({}, {.ends = true});
    all.add<MC_GearInPos_typ>({.SyncMode = sync_mode::shortest_way,
                               .MasterStartDistance = 600,
                               .Velocity = 40'000,
                               .MasterMaxVelocity = top_speed},
                              {.choose_inputs =
                                   [=, &dice, period = all.slave_period](auto& block) {
                                       choose_ratio(block);
                                       // The axes are to be in step 900 further on, and the slave
                                       // sets off 600 before that. A master running forwards thus
                                       // has 300 left before the synchronisation begins.
                                       block.MasterSyncPosition = float(block.Master->status.position) + 900;
                                       block.SlaveSyncPosition = position_near(*block.Slave, period, dice);
                                   },
                               .ratio = ratio});
    using Gear = MC_KQ_GearIn_typ;
    // The promise of a ratio needs InGear here, in addition to the output that the shared function
    // looks at.
    all.add<Gear>({},
                  {.choose_inputs =
                       [=, &dice](auto& block) {
                           choose_ratio(block);
                           // The bound itself is never thrown, so the + 1 is needed for the value
                           // with all options set.
                           block.Options = static_cast<uint8_t>(dice.below(gear_option::all + 1));
                       },
                   .buttons = {&Gear::Update},
                   .ratio = [=](const auto& block) { return block.InGear ? ratio(block) : not_in_sync; }});
}

void add_cams(Catalogue& all)
{
    Dice& dice = all.dice;
    all.add<MC_CamIn_typ>(
        {.CamTableID = 1},
        {.choose_inputs =
             [&dice](auto& block) {
                 block.MasterScaling = dice.between(2, 3);
                 block.SlaveScaling = dice.between(-2, 3);
                 block.StartMode = dice.of({cam_in_start::relative, cam_in_start::within_cam});
                 block.MasterOffset = dice.between(0, 50);
                 block.SlaveOffset = dice.between(0, 50);
             },
         .ratio =
             [](const auto& block) {
                 // This quotient holds for an even cam whose slave goes as far as its master:
                 // scalings of 3 and 2 then give 1.5.
                 return block.InSync ? block.SlaveScaling / block.MasterScaling : not_in_sync;
             }});
    all.add<MC_CamOut_typ>({}, {.ends = true});

    // Takes the block by value and returns it changed, so it can wrap a block that is just being
    // written down. Both leads take the slave over 100 while the master covers 400.
    const auto with_leads = [](auto block) {
        block.LeadInMasterDistance = block.LeadOutMasterDistance = 400;
        block.LeadInSlaveDistance = block.LeadOutSlaveDistance = 100;
        block.MaxMasterSpeed = top_speed;
        return block;
    };
    using Cam = MC_KQ_CamIn_typ;
    // The factors are not among the inputs chosen later, so the ratio within the cam stays at 1 /
    // 2.
    all.add<Cam>(with_leads(Cam{.CamTableID = 1, .MasterFactor = 2, .SlaveFactor = 1}),
                 {.choose_inputs =
                      [&dice](auto& block) {
                          using namespace cam_coupling_mode;
                          block.CouplingMode = dice.of(
                              {plain, lead_in, lead_out, lead_in_and_out, direct, direct_with_lead_out});
                      },
                  .buttons = {&Cam::StartCoupling, &Cam::StartCoupling, &Cam::EndCoupling,
                              &Cam::UpdateParameters, &Cam::RestartCoupling},
                  .ratio = [](const auto& block) { return block.InCam ? 0.5 : not_in_sync; }});

    // A drive has event writers for two of these three.
    const int left_out = dice.below(3);
    const auto choose_dwell = [&dice](auto& block) {
        block.DwellMasterDistance = dice.of({0.F, 100.F, 200.F});
    };
    // Promises a ratio for the dwell alone, where the slave rests. For the remaining way it makes
    // no claim.
    const auto rests = [](const auto& block) { return block.InDwell ? 0 : not_in_sync; };
    using Dwell = MC_KQ_CamDwell_typ;
    // The number thrown removes exactly one block from this list: 0 this one, 1 the automatic
    // dwell, 2 the transition.
    if (left_out != 0)
        all.add<Dwell>(with_leads(Dwell{.MasterFactor = 2, .SlaveFactor = 1, .CamTableID = 1}),
                       {.choose_inputs = choose_dwell,
                        .buttons = {&Dwell::StartCoupling, &Dwell::EndCoupling, &Dwell::UpdateParameters},
                        .ratio = rests});
    using Auto = MC_KQ_AutoCamDwell_typ;
    if (left_out != 1)
        all.add<Auto>(with_leads(Auto{.CamMasterDistance = 500, .CamSlaveDistance = 100}),
                      {.choose_inputs = choose_dwell,
                       .buttons = {&Auto::StartCoupling, &Auto::EndCoupling, &Auto::UpdateParameters},
                       .ratio = rests});
    using Transition = MC_KQ_CamTransition_typ;
    if (left_out != 2)
        all.add<Transition>(
            with_leads(
                Transition{.MasterInterval = 700, .SlaveInterval = 300, .SlaveFactor = 1, .CamTableID = 1}),
            {.choose_inputs =
                 [&dice](auto& block) {
                     block.MasterFactor = dice.between(2, 3);
                     // The options keep their value while the block is busy, whereas the factor
                     // may change under a running coupling and has UpdateParameters to pass it on.
                     if (!block.Busy)
                         block.CouplingOptions = static_cast<uint16_t>(dice.below(coupling_option::all + 1));
                 },
             .buttons = {&Transition::EnterCam, &Transition::LeaveCam, &Transition::UpdateParameters}});

    using Cutter = MC_KQ_CrossCutterControl_typ;
    // The cutter is added just for a slave with a period. Products are at least 1000 long and 200
    // of that is travelled in step, so the slave has at least 800 of the master's way to adjust.
    if (all.slave_period != 0)
        all.add<Cutter>(
            {.SyncMasterDistance = 200, .SyncSlaveDistance = 200, .MasterMaxVelocity = top_speed},
            {.choose_inputs = [&dice](auto& block) { block.ProductLength = dice.between(1000, 1400); },
             .buttons = {&Cutter::Signal, &Cutter::Update}});
}

void add_shifts(Catalogue& all)
{
    Dice& dice = all.dice;
    // The amount may change during the work, but the kind only while the block is idle.
    const auto choose_shift = [&dice](auto& block) {
        block.Shift = dice.between(-200, 200);
        if (!block.Busy)
            block.ShiftKind = static_cast<uint16_t>(dice.below(shift_kind::additive_kept + 1));
    };
    // The template parameter names the type for the pointer to StartShift, which is a different
    // member in each of the three blocks.
    const auto add_shift = [&]<class Block>(Block block) {
        block.Axis = all.slave;
        block.Velocity = 2000;
        block.MasterMaxVelocity = top_speed;
        all.add<Block>(block,
                       {.choose_inputs = choose_shift, .buttons = {&Block::StartShift}, .shifts = true});
    };
    add_shift(MC_KQ_Offset_typ{.Mode = shift_mode::in_time});
    add_shift(MC_KQ_Phasing_typ{.Mode = shift_mode::in_time});
    add_shift(
        MC_KQ_OffsetZone_typ{.ZoneEnd = 200, .MasterInterval = 300, .Mode = shift_mode::by_coupling_master});
    all.add<MC_Phasing_typ>(
        {.Velocity = 2000},
        {.choose_inputs = [&dice](auto& block) { block.PhaseShift = dice.between(-200, 200); },
         .ends = true,
         .shifts = true});
    // Takes a velocity instead of a distance, so the offset keeps growing while the block acts.
    all.add<MC_KQ_OffsetVelocity_typ>(
        {.Axis = all.slave},
        {.choose_inputs = [&dice](auto& block) { block.Velocity = dice.between(-1000, 1000); },
         .shifts = true});
}

void add_event_and_cyclic_moves(Catalogue& all)
{
    Dice& dice = all.dice;
    const int period = all.slave_period;
    // The edges come from the block in add_services that writes 1 and 0 to this variable in turn.
    const EventInput_typ event = {event_variable, trigger_edge::rising};
    const auto any_mode = [&dice] {
        return dice.of(
            {event_move_mode::once, event_move_mode::after_each_movement, event_move_mode::always});
    };
    // In some modes the block waits for another event after a movement, so Done can appear while
    // Busy is still set.
    all.add<MC_KQ_EventMoveAbsolute_typ>({.Axis = all.slave,
                                          .EventInput = event,
                                          .Velocity = top_speed,
                                          .Direction = move_direction::shortest_way},
                                         {.choose_inputs =
                                              [=, &dice](auto& block) {
                                                  block.Position = position_near(*block.Axis, period, dice);
                                                  block.Mode = any_mode();
                                              },
                                          .done_beside_busy = true});
    all.add<MC_KQ_EventMoveAdditive_typ>(
        {.Axis = all.slave, .EventInput = event, .Distance = 150, .Velocity = top_speed},
        {.choose_inputs = [=](auto& block) { block.Mode = any_mode(); }, .done_beside_busy = true});
    all.add<MC_KQ_EventMoveVelocity_typ>(
        {.Axis = all.slave, .EventInput = event, .Velocity = 1000}, {.choose_inputs = [&dice](auto& block) {
            // Waiting for the end of each movement is no choice here, because a movement at a
            // velocity has no end.
            block.Mode = dice.of({event_move_mode::once, event_move_mode::always});
        }});
    all.add<MC_KQ_MoveCyclicPosition_typ>(
        {.Axis = all.slave, .Velocity = top_speed},
        {.choose_inputs =
             [=, &dice](auto& block) {
                 block.CyclicPosition.Integer =
                     static_cast<int32_t>(position_near(*block.Axis, period, dice));
             },
         .each_call =
             [=](auto& block) {
                 // Moves the set position on by one in each call. With a period of 3600, 3599 is
                 // followed by 0. Without a period, 1U makes the sum unsigned, so 2,147,483,647
                 // goes on to -2,147,483,648 instead of overflowing.
                 int32_t& position = block.CyclicPosition.Integer;
                 position = period != 0 ? (position + 1) % period : static_cast<int32_t>(position + 1U);
             },
         .task_class = 1});
    all.add<MC_KQ_MoveCyclicVelocity_typ>(
        {.Axis = all.slave},
        {.choose_inputs = [&dice](auto& block) { block.Velocity = dice.between(-2000, 2000); },
         .task_class = 1});
}

void add_services(Catalogue& all)
{
    // The block gets the bare address, so the habit holds a shared pointer to keep the number
    // alive.
    const auto level = std::make_shared<int32_t>();
    // The number starts at 0, so the values written go 1, 0, 1. Each 1 after a 0 is a rising edge
    // for the event moves.
    all.add<MC_KQ_WriteParID_typ>(
        {.Axis = all.slave, .ParID = event_variable, .DataAddress = level.get(), .DataType = any_data_type},
        {.choose_inputs = [level](auto&) { *level = 1 - *level; }, .ends = true});
    for (DRX40AXIS_typ* axis : {all.master, all.slave}) {
        const auto value = std::make_shared<int32_t>();
        // This habit chooses nothing. It is there to own the memory behind DataAddress and must
        // not be dropped as empty.
        all.add<MC_KQ_ReadParID_typ>({.Axis = axis,
                                      .ParID = parid::vax_position,
                                      .DataAddress = value.get(),
                                      .DataType = any_data_type},
                                     {.choose_inputs = [value](auto&) {}, .ends = true});
    }
    // The writer above sends 0 and 1, so any other text is reported as a wrong reading.
    all.add<MC_KQ_ReadParIDText_typ>({.Axis = all.slave, .ParID = event_variable},
                                     {.check_done =
                                          [](const auto& block) {
                                              const std::string text = block.DataText;
                                              return text == "0" || text == "1" ? "" : "reads " + text;
                                          },
                                      .ends = true});

    Dice& dice = all.dice;
    const TraceSaveConfig to_file = {"trace", storage_kind::file, 0, "USER"};
    all.add<MC_KQ_NetTrace_typ>({.Configuration = to_file},
                                {.choose_inputs =
                                     [&dice](auto& block) {
                                         using namespace net_trace_command;
                                         block.Command = dice.of({switch_on, switch_off, reset});
                                     },
                                 .ends = true});
    // 0.05 / 0.001 makes 50 samples, which keeps each trace short.
    all.add<MC_KQ_ParTrace_typ>(
        {.Configuration = {to_file,
                           {.tracing_time = 0.05F,
                            .sampling_time = 0.001F,
                            .channel = {{&all.slave->head, parid::position_controller_set_position}}}}},
        {.choose_inputs = [&dice](auto& block) {
            using namespace par_trace_command;
            block.Command = dice.of({start, stop, save, start_and_save});
        }});
}

} // namespace

std::vector<OperatedBlock> block_catalogue(bench::Controller& plc, Dice& dice, DRX40AXIS_typ* master,
                                           DRX40AXIS_typ* slave, int slave_period)
{
    Catalogue all = {plc, dice, master, slave, slave_period};
    // The order fixes the place of each block in the list. Changing it may make a known seed play
    // out differently.
    for (const auto add :
         {add_moves, add_gears, add_cams, add_shifts, add_event_and_cyclic_moves, add_services})
        add(all);
    // A plain return would copy the list, since a member of a local object is not moved by itself.
    return std::move(all.blocks);
}

} // namespace badly_treated
