// Gears, cam couplings and the shifts of a coupled slave.

#include "catalogue.h"

#include "cam_dwell.h"
#include "cam_in_out.h"
#include "cam_transition.h"
#include "cams.h"
#include "cross_cutter.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "shifts.h"

#include "error_numbers.h"

namespace badly_treated
{
namespace
{

// The relation is built before the call, even when `output` is false. Whatever goes into it must
// therefore be valid at that moment, which is why callers test their optional inputs before they
// dereference them.
std::optional<Relation> while_shown(bool output, const Relation& relation)
{
    return output ? std::optional(relation) : std::nullopt;
}

/// The cams between which couplings change while they run. Any mixture of two is a third one.
const std::vector<Relation>& running_cams()
{
    static const std::vector<Relation> cams = {{1, 2, &cam_in_drive(cam_number::wave)},
                                               {2, 3, &cam_in_drive(cam_number::line)}};
    return cams;
}

/// Chooses one of them, in the inputs of any coupling.
void choose_running_cam(Dice& dice, uint8_t& cam, auto& master_factor, auto& slave_factor)
{
    const Relation& chosen = running_cams()[dice.below(2)];
    // The addresses can be compared because `cam_in_drive` returns references to static objects.
    // Whatever is not the wave counts as the line, so a third entry in `running_cams` needs a
    // further case here and a wider throw above.
    cam = chosen.cam == &cam_in_drive(cam_number::wave) ? cam_number::wave : cam_number::line;
    // The blocks name and type their factors differently, so the cast goes to whatever type the
    // caller's field has. The factors in `running_cams` must be representable in all of these
    // types.
    master_factor = static_cast<std::remove_reference_t<decltype(master_factor)>>(chosen.master_factor);
    slave_factor = static_cast<std::remove_reference_t<decltype(slave_factor)>>(chosen.slave_factor);
}

/// No output tells which of them runs.
Relation any_running_cam(RunsBack runs_back)
{
    // The factor of 0 is only a placeholder beside `choice`, which names the candidates.
    return {.slave_factor = 0, .choice = &running_cams(), .runs_back = runs_back};
}

/// The requests lead forwards from pass to pass, and never back.
Relation any_requested_cam() { return any_running_cam(RunsBack::no_further); }

/// The inputs that a coupling works with: those that were set when `Enable` rose, until the first update. A master that has
/// run back leaves the grid of the passes open.
template <class Block>
class TakenInputs
{
public:
    /// Before each call.
    void follow(const Block& block)
    {
        // A falling `Enable` counts as a change as well: from then on the inputs no longer tell
        // what the slave does.
        bool changes = !block.Enable || block.Master->status.speed < 0;
        if constexpr (requires { block.Update; })
            changes |= block.Update;
        else
            changes |= block.UpdateParameters;
        // `Busy` is still the output of the previous call. In the call in which `Enable` rises it
        // is false, so the copy taken there holds just the inputs of the start. Once dropped, the
        // copy stays empty until the block is no longer busy, since nothing shows when an update
        // has taken effect.
        if (!block.Busy)
            inputs_ = block;
        else if (changes)
            inputs_.reset();
    }
    // Empty means that the block is at work with inputs that are no longer known for certain.
    const std::optional<Block>& inputs() const { return inputs_; }
    void forget() { inputs_.reset(); }

private:
    // Filled anew before each call while the block is idle, and kept or dropped, but never
    // replaced, while it is busy.
    std::optional<Block> inputs_;
};

/// The cam that the inputs of a coupling name.
Relation pass_by(const auto& inputs)
{
    // `CamTableID` must be one of `cam_number`, as `cam_in_drive` takes any number but that of the
    // line for a wave.
    return {.slave_factor = static_cast<double>(inputs.SlaveFactor),
            .master_factor = static_cast<double>(inputs.MasterFactor),
            .cam = &cam_in_drive(inputs.CamTableID),
            .runs_back = RunsBack::either};
}

// Fills the fields that the coupling blocks with a lead-in and a lead-out have in common, and
// leaves the others as the caller set them.
template <class Block>
Block with_leads(const Pace& pace, Block block)
{
    // Both leads take the slave 100 while the master goes 400, an average ratio of 0.25.
    block.LeadInMasterDistance = block.LeadOutMasterDistance = 400;
    block.LeadInSlaveDistance = block.LeadOutSlaveDistance = 100;
    block.MaxMasterSpeed = pace.top_speed;
    return block;
}

// The wave stands in the list twice, so that it is drawn more often than the line.
uint8_t any_cam(Dice& dice) { return dice.of({cam_number::line, cam_number::wave, cam_number::wave}); }

/// A drive has event writers for two of these three.
void add_dwells_and_transition(Catalogue& all)
{
    Dice& dice = all.dice;
    // Drawn once for the whole machine: 0 leaves out the dwell, 1 the automatic dwell and 2 the
    // transition, so two of the blocks are always added.
    const int left_out = dice.below(3);
    const auto choose_dwell = [&dice](auto& block) {
        // A dwell of 0 is a case of its own: the passes then follow each other without a rest.
        block.DwellMasterDistance = dice.of({0.F, 100.F, 400.F});
    };
    const auto choose_cam = [&dice](auto& block) {
        choose_running_cam(dice, block.CamTableID, block.MasterFactor, block.SlaveFactor);
    };
    // With a slave factor of 0 and no cam, the slave stands wherever the master goes.
    constexpr Relation rest = {0};

    using Dwell = MC_KQ_CamDwell_typ;
    // The lambdas below are copied into the block's habits. The shared pointer lets the one that
    // runs before each call and the one that judges the outputs work on the same state; captured
    // by value, each would have its own.
    const auto taken_dwell = std::make_shared<TakenInputs<Dwell>>();
    const auto with_dwell = [](const Dwell& inputs) {
        Relation pass = pass_by(inputs);
        // One interval is a pass and the dwell together. The wave with factors 1 and 2 and a dwell
        // of 100 gives 300 * 2 + 100 = 700 of the master for 250 of the slave.
        const double way = pass.cam->head.master_period * pass.master_factor + inputs.DwellMasterDistance;
        pass.interval = {way, pass.cam->head.slave_period * pass.slave_factor, way};
        return pass;
    };
    if (left_out != 0)
        all.add<Dwell>(with_leads(all.pace, Dwell{}),
                       {.traits = {Role::couples},
                        .choose_inputs =
                            [=](auto& block) {
                                choose_dwell(block);
                                choose_cam(block);
                            },
                        .buttons = {&Dwell::StartCoupling, &Dwell::StartCoupling, &Dwell::EndCoupling,
                                    &Dwell::UpdateParameters},
                        .each_call = [=](const auto& block) { taken_dwell->follow(block); },
                        .relation =
                            [=](const auto& block) {
                                // With known inputs the relation is exact. After an update it is
                                // either of the running cams while `InCam` is shown, and a rest
                                // otherwise. Without `InSync` nothing is claimed at all.
                                const auto& inputs = taken_dwell->inputs();
                                return while_shown(block.InSync, inputs        ? with_dwell(*inputs)
                                                                 : block.InCam ? any_requested_cam()
                                                                               : rest);
                            }});
    // The first section is longer than the others, and the lead-out looks like one of them.
    using Auto = MC_KQ_AutoCamDwell_typ;
    const auto taken_auto = std::make_shared<TakenInputs<Auto>>();
    // Set by `EndCoupling` and held until `InSync` falls, so that a lead-out is not taken for a
    // further section even when the button is released early.
    const auto leaves = std::make_shared<bool>();
    // True once the regular sections have begun, which the first dwell shows.
    const auto repeats = std::make_shared<bool>();
    const auto sections = [](const Auto& inputs) {
        // With a dwell of 100 the sections repeat every 100 + 500 = 600 of the master and move the
        // slave by 100. The factor of 0 describes the dwell, whose length is the third number.
        const double dwell = inputs.DwellMasterDistance;
        return std::optional(
            Relation{.slave_factor = 0,
                     .interval = {dwell + inputs.CamMasterDistance, inputs.CamSlaveDistance, dwell}});
    };
    if (left_out != 1)
        all.add<Auto>(with_leads(all.pace, Auto{.CamMasterDistance = 500, .CamSlaveDistance = 100}),
                      {.traits = {Role::couples},
                       .choose_inputs = choose_dwell,
                       .buttons = {&Auto::StartCoupling, &Auto::StartCoupling, &Auto::EndCoupling,
                                   &Auto::UpdateParameters},
                       .each_call =
                           [=](const auto& block) {
                               // This has to run before the block does, while `Busy` still tells
                               // whether the coming call is the start.
                               taken_auto->follow(block);
                               *leaves = block.EndCoupling || (*leaves && block.InSync);
                           },
                       .relation =
                           [=](const auto& block) {
                               // Waiting for the first `InDwell` skips the longer first section.
                               // Lost inputs, a lost `InSync` or a begun lead-out end the
                               // repetition, and it takes another dwell to resume it.
                               const auto& inputs = taken_auto->inputs();
                               *repeats = inputs && block.InSync && !*leaves && (*repeats || block.InDwell);
                               // `repeats` implies that there are inputs, so the dereference is
                               // valid. Outside the repetition only the dwell itself is certain,
                               // and there the slave rests.
                               return *repeats ? sections(*inputs) : while_shown(block.InDwell, rest);
                           }});

    using Transition = MC_KQ_CamTransition_typ;
    const auto taken_transition = std::make_shared<TakenInputs<Transition>>();
    const auto in_intervals = [](const Transition& inputs) {
        Relation pass = pass_by(inputs);
        // With transitions, each pass is followed by a way that fills up the interval. For the
        // wave with factors 1 and 2 the pass is 600 by 250, which leaves 400 by 150 of the 1000 by
        // 400. The intervals must stay longer than the longest pass. Without the option, pass
        // follows pass and no interval is set.
        if ((inputs.CouplingOptions & coupling_option::transitions) != 0)
            pass.interval = {inputs.MasterInterval, inputs.SlaveInterval,
                             pass.cam->head.master_period * pass.master_factor};
        return pass;
    };
    if (left_out != 2)
        all.add<Transition>(with_leads(all.pace, Transition{.MasterInterval = 1000, .SlaveInterval = 400}),
                            {.traits = {Role::couples},
                             .choose_inputs =
                                 [=, &dice](auto& block) {
                                     choose_cam(block);
                                     // The options change only between couplings, unlike the cam.
                                     // `below` excludes its limit, so the 1 is needed to reach the
                                     // combination of all options.
                                     if (!block.Busy)
                                         block.CouplingOptions =
                                             static_cast<uint16_t>(dice.below(coupling_option::all + 1));
                                 },
                             .buttons = {&Transition::EnterCam, &Transition::EnterCam, &Transition::LeaveCam,
                                         &Transition::UpdateParameters},
                             .each_call = [=](const auto& block) { taken_transition->follow(block); },
                             .relation =
                                 [=](const auto& block) {
                                     // With known inputs `InSync` vouches for the exact cam and
                                     // its interval. After an update only `InCam` does, and just
                                     // for one of the two cams.
                                     const auto& inputs = taken_transition->inputs();
                                     return inputs ? while_shown(block.InSync, in_intervals(*inputs))
                                                   : while_shown(block.InCam, any_requested_cam());
                                 }});
}

/// The shift of a block with `Enable`. One that waits for its coupling or switches its generator off shows nothing certain.
std::optional<double> shift_while_valid(const Outputs& shown, float shift)
{
    // The two results differ: nothing means that the block claims no shift, while NaN means that
    // there may be one of unknown size.
    if (!shown.busy)
        return std::nullopt;
    return shown.reached ? shift : NAN;
}

template <class Block>
void add_shift_to_target(Catalogue& all, Role role, Block inputs)
{
    // At half the top speed even the fastest master does not outrun the speed that the shift
    // itself is allowed.
    inputs.Velocity = all.pace.top_speed / 2;
    inputs.MasterMaxVelocity = all.pace.top_speed;
    // The `ShiftDone` of the previous call, by which `check` finds its rising edge.
    const auto was_done = std::make_shared<bool>();
    all.add<Block>(
        inputs,
        {.traits = {role},
         .choose_inputs =
             [&dice = all.dice](auto& block) {
                 block.Shift = dice.between(-200, 200);
                 // `check` reads the kind when the shift is done, so it must still be the one with
                 // which the block started.
                 if (!block.Busy)
                     block.ShiftKind = static_cast<uint16_t>(dice.below(shift_kind::additive_kept + 1));
             },
         .buttons = {&Block::StartShift},
         .check =
             [was_done](const auto& block) {
                 // The exchange stands on the left so that it runs in every call. Behind the `&&`
                 // it would be skipped while `ShiftDone` is false, and no second arrival would
                 // ever be noticed.
                 const bool arrives = !std::exchange(*was_done, block.ShiftDone) && block.ShiftDone;
                 // Only an absolute shift must end at `Shift` itself. An additive one ends at a
                 // sum that depends on the shifts before it.
                 const bool absolute = (block.ShiftKind & shift_kind::additive) == 0;
                 return arrives && absolute && block.ActualShift != block.Shift
                            ? "is done at " + std::to_string(block.ActualShift)
                            : "";
             },
         .shift = [](const auto& block) { return shift_while_valid(outputs_of(block), block.ActualShift); }});
}

/// `MC_Phasing` shows no shift, but `Done` says that it is `PhaseShift`. After an error it runs on unseen.
void add_plain_phasing(Catalogue& all)
{
    // A time, in cycles of the machine, after which an unseen shift counts as finished.
    const auto longest_shift = 300 * all.pace.cycle;
    // Has three states: empty when nothing is claimed, NaN while a shift is under way, and the
    // value after it is done.
    const auto phase = std::make_shared<std::optional<double>>();
    const auto last_call = std::make_shared<bench::Usec>();
    const auto seen_at_work = std::make_shared<bench::Usec>();
    all.add<MC_Phasing_typ>(
        {.Velocity = all.pace.top_speed / 2},
        {.traits = {Role::shifts_phase, true},
         .choose_inputs = [&dice = all.dice](auto& block) { block.PhaseShift = dice.between(-200, 200); },
         .shift =
             [=, &clock = all.plc.clock(), &slave = all.slave](const auto& block) {
                 // A long gap between two calls means that the block was not watched, and what it
                 // knew of the phase may be outdated. The exchange also notes the present call for
                 // the next one.
                 const bool was_left_out =
                     clock.now() - std::exchange(*last_call, clock.now()) > longest_shift;
                 if (was_left_out || !slave.position_counts()) // the drive may have restarted
                     phase->reset();
                 // Must come before the comparison below, which measures the time since the block
                 // was last busy.
                 if (block.Busy)
                     *seen_at_work = clock.now();
                 // When the block is neither busy nor done, a known phase stays, since the slave
                 // keeps it. Only NaN is given up, and not before `longest_shift` has passed,
                 // because an unfinished shift may still be running. An empty phase reads as 0
                 // here and so is left alone.
                 if (block.Busy || block.Done)
                     *phase = block.Done ? block.PhaseShift : NAN;
                 else if (std::isnan(phase->value_or(0)) && clock.now() - *seen_at_work > longest_shift)
                     phase->reset();
                 return *phase;
             }});
}

} // namespace

// The wave reaches 0.5 * 100 + 100 * 100 / 200 = 100 at the end of its first piece, where the
// second begins, and 100 + 300 - 250 + 100 = 250 at its end. Its slope there is 1.5 - 2.5 + 1.5 =
// 0.5 again, so passes join without a jump in speed.
const CamProfile_typ& cam_in_drive(int number)
{
    // Static, because relations keep pointers to the cams and `choose_running_cam` compares their
    // addresses.
    static const CamProfile_typ line = line_cam(100, 100);
    // Its slope rises from 0.5 to 1.5, and falls back along a curve of the third order.
    static const CamProfile_typ wave =
        cam_of(300, 250, {{{0, 0.5F, 1 / 200.F}, 100}, {{100, 1.5F, -1 / 160.F, 1 / 80'000.F}, 300}});
    // The cam of the automat has the shape of the wave too, so it shares this object.
    return number == cam_number::line ? line : wave;
}

// For a polynomial in x, the drive's master position is x times the master units and its result y
// times the slave units. The coefficient of the k-th power is thus multiplied by the slave units
// and divided by the k-th power of the master units.
CamProfile_typ in_drive_units(const CamProfile_typ& cam, const WatchedAxis& master, const WatchedAxis& slave)
{
    const auto master_units = static_cast<float>(master.setup.units);
    const auto slave_units = static_cast<float>(slave.setup.units);
    CamProfile_typ scaled = cam;
    scaled.head.master_period *= master.setup.units;
    scaled.head.slave_period *= static_cast<int32_t>(slave.setup.units);
    for (CamProfilePolynomial& piece : scaled.polynomial) {
        piece.x_end *= master_units;
        float factor = slave_units;
        for (float& coefficient : piece.a) {
            // With 10 master and 100 slave units, 0.5 becomes 0.5 * 100 / 10 = 5 and 1/200 becomes
            // 100 / 100 / 200 = 0.005. At 1000 in the drive this gives 5000 + 5000 = 10000, which
            // is the 100 of the wave at 100.
            coefficient *= factor;
            // Only after its use, so that the constant coefficient gets the slave units alone.
            factor /= master_units;
        }
    }
    return scaled;
}

void add_gears(Catalogue& all)
{
    Dice& dice = all.dice;
    const auto master_units = static_cast<int>(all.master.setup.units);
    const auto slave_units = static_cast<int>(all.slave.setup.units);
    const auto choose_ratio = [=, &dice](auto& block) {
        // The units are part of the ratio, so 3 to 2 means three units of the slave for two of the
        // master whatever their resolution. Three times the slave units must fit into 16 bits with
        // a sign, and three times the master units into 16 bits without one.
        block.RatioNumerator = static_cast<int16_t>(dice.of({-2, 1, 2, 3}) * slave_units);
        block.RatioDenominator = static_cast<uint16_t>(dice.of({2, 3}) * master_units);
    };
    const auto ratio_of = [=](const auto& block) {
        // Takes the units out again, as relations are in the units of the axes.
        return Relation{static_cast<double>(block.RatioNumerator) / slave_units,
                        static_cast<double>(block.RatioDenominator) / master_units};
    };
    const auto in_gear = [=](const auto& block) { return while_shown(block.InGear, ratio_of(block)); };

    for (int instance = 0; instance < 2; ++instance)
        all.add<MC_GearIn_typ>(
            {.MasterMaxVelocity = all.pace.top_speed},
            {.traits = {Role::couples}, .choose_inputs = choose_ratio, .relation = in_gear});
    all.add<MC_GearOut_typ>({}, {.traits = {Role::moves, true}});
    const auto ratio_in_position = std::make_shared<std::optional<Relation>>();
    all.add<MC_GearInPos_typ>(
        {.SyncMode = sync_mode::shortest_way,
         .MasterStartDistance = 600,
         .Velocity = 10 * all.pace.top_speed,
         .MasterMaxVelocity = all.pace.top_speed},
        {.traits = {Role::couples},
         .choose_inputs =
             [=, &dice, &master = all.master, &slave = all.slave](auto& block) {
                 choose_ratio(block);
                 // The slave starts `MasterStartDistance` before the sync position, so this much
                 // is added to keep the start itself ahead of the master. With a period of 3600, a
                 // place of 3000 and a further way of 100, 3000 + 600 + 100 = 3700 wraps to 100.
                 const double ahead = master.place() + block.MasterStartDistance + master.pace.way_in(75);
                 block.MasterSyncPosition =
                     static_cast<float>(master.setup.period != 0 ? std::fmod(ahead, master.period()) : ahead);
                 block.SlaveSyncPosition = position_near(slave, dice);
             },
         // Behind a further edge nobody knows which ratio it is.
         .each_call =
             [=](const auto& block) {
                 // Before a start the ratio follows the inputs. If they differ while the block is
                 // busy it is dropped, and as an empty value differs from every ratio, it stays so
                 // until the block is idle.
                 if (!block.Busy)
                     *ratio_in_position = ratio_of(block);
                 else if (*ratio_in_position != ratio_of(block))
                     ratio_in_position->reset();
             },
         .relation = [=](const auto& block) { return block.InSync ? *ratio_in_position : std::nullopt; }});
    using Gear = MC_KQ_GearIn_typ;
    all.add<Gear>({}, {.traits = {Role::couples},
                       .choose_inputs =
                           [=, &dice](auto& block) {
                               choose_ratio(block);
                               block.Options = static_cast<uint8_t>(dice.below(gear_option::all + 1));
                           },
                       .buttons = {&Gear::Update},
                       .relation = in_gear});

    using Cutter = MC_KQ_CrossCutterControl_typ;
    const auto taken = std::make_shared<TakenInputs<Cutter>>();
    // Material that runs backwards takes the knife no further than to the begin of its cut. A phase shift does the same.
    const auto runs_back = [](const Cutter& block) {
        return block.Master->status.speed < 0 || block.Slave->status.speed < 0;
    };
    // One cut is one turn of the knife, so the slave needs a period.
    if (all.slave.setup.period != 0)
        all.add<Cutter>(
            {.SyncMasterDistance = 300, .SyncSlaveDistance = 300, .MasterMaxVelocity = all.pace.top_speed},
            {.traits = {Role::couples},
             .choose_inputs = [&dice](auto& block) { block.ProductLength = dice.between(1000, 1400); },
             .buttons = {&Cutter::Signal, &Cutter::Update},
             .each_call =
                 [=](const auto& block) {
                     // `follow` comes first, since it takes the inputs anew while the block is
                     // idle and would undo the `forget`.
                     taken->follow(block);
                     if (runs_back(block))
                         taken->forget();
                 },
             .relation =
                 [=, ran_back = std::make_shared<bool>(), cuts = std::make_shared<bool>(),
                  parks = std::make_shared<bool>(), &slave = all.slave](const auto& block) {
                     *ran_back = block.OutOfCut && (*ran_back || runs_back(block));
                     // `parks` and `cuts` last only while one of the two outputs is shown. A
                     // missing `Signal` sets `parks` for the rest of that time, and `cuts` needs
                     // an `OutOfCut` first, from which the grid of the cuts is known.
                     const bool runs = block.InCut || block.OutOfCut;
                     *parks = runs && (*parks || !block.Signal);
                     *cuts = taken->inputs() && runs && !*parks && (*cuts || block.OutOfCut);
                     Relation cut = {1};
                     // A product length of 1200 means one turn of the slave per 1200 of the
                     // master, of which 300, the sync distance, run one to one. `cuts` implies
                     // that there are inputs.
                     if (*cuts)
                         cut.interval = {taken->inputs()->ProductLength, slave.period(), 300};
                     // Without a known grid, the ratio of one to one is claimed only during
                     // `OutOfCut`, and only if nothing has run backwards since it appeared.
                     return while_shown(*cuts || (block.OutOfCut && !*ran_back), cut);
                 }});
}

void add_cams(Catalogue& all)
{
    Dice& dice = all.dice;
    // The block tells when its own cam runs. In every other machine each pass counts instead, from the first one on.
    const bool counts_passes = dice.one_in(2);
    for (int instance = 0; instance < 2; ++instance)
        all.add<MC_CamIn_typ>(
            {},
            {.traits = {Role::couples},
             .choose_inputs =
                 [=, &dice](auto& block) {
                     block.CamTableID = any_cam(dice);
                     // The steepest case is the wave with 3 to 2, whose slope of 1.5 becomes 2.25.
                     // A slave scaling of 0 lets the slave stand, and a negative one turns it
                     // back.
                     block.MasterScaling = dice.between(2, 3);
                     block.SlaveScaling = dice.between(-2, 3);
                     // Replaces the cam and both scalings drawn above, since counting works only
                     // with the cams that `running_cams` lists.
                     if (counts_passes)
                         choose_running_cam(dice, block.CamTableID, block.MasterScaling, block.SlaveScaling);
                     block.StartMode = dice.of({cam_in_start::relative, cam_in_start::within_cam});
                     block.MasterOffset = dice.between(0, 50);
                     block.SlaveOffset = dice.between(0, 50);
                 },
             .relation =
                 [=, &slave = all.slave, was_in_sync = std::make_shared<bool>()](const auto& block) {
                     // An edge that comes while its coupling ends begins a new one.
                     const bool couples = block.Busy && slave.state() == plcopen_state::synchronized_motion;
                     *was_in_sync = couples && (*was_in_sync || block.InSync);
                     // The flag bridges passes in which `InSync` is gone because another cam has
                     // been requested. It falls when the block is no longer busy or the slave
                     // leaves its synchronized motion.
                     if (counts_passes)
                         return while_shown(*was_in_sync, any_running_cam(RunsBack::into_pass_before));
                     return while_shown(block.InSync, {block.SlaveScaling, block.MasterScaling,
                                                       &cam_in_drive(block.CamTableID)});
                 }});
    all.add<MC_CamOut_typ>({}, {.traits = {Role::moves, true}});

    using Cam = MC_KQ_CamIn_typ;
    const auto taken = std::make_shared<TakenInputs<Cam>>();
    all.add<Cam>(with_leads(all.pace, Cam{}),
                 {.traits = {Role::couples_on_command},
                  .choose_inputs =
                      [&dice](auto& block) {
                          using namespace cam_coupling_mode;
                          block.CouplingMode = dice.of(
                              {plain, lead_in, lead_out, lead_in_and_out, direct, direct_with_lead_out});
                          choose_running_cam(dice, block.CamTableID, block.MasterFactor, block.SlaveFactor);
                      },
                  .buttons = {&Cam::StartCoupling, &Cam::StartCoupling, &Cam::EndCoupling,
                              &Cam::UpdateParameters, &Cam::RestartCoupling},
                  .each_call = [=](const auto& block) { taken->follow(block); },
                  .relation =
                      [=, old_pass = std::make_shared<OldPass>(all.master)](const auto& block) {
                          // Called on its own and not within the condition below, because
                          // `may_wait` keeps state from call to call and must not be skipped while
                          // `InCam` is false.
                          const bool waits =
                              old_pass->may_wait(block.InSync, block.StartCoupling, block.RestartCoupling);
                          const auto& inputs = taken->inputs();
                          // Lost inputs may stem from a master that ran backwards, so either
                          // direction is allowed for the cam that is then assumed.
                          return while_shown(block.InCam && !waits,
                                             inputs ? pass_by(*inputs) : any_running_cam(RunsBack::either));
                      }});
    add_dwells_and_transition(all);
}

void add_shifts(Catalogue& all)
{
    add_shift_to_target(all, Role::shifts_offset, MC_KQ_Offset_typ{.Mode = shift_mode::in_time});
    add_shift_to_target(all, Role::shifts_phase, MC_KQ_Phasing_typ{.Mode = shift_mode::in_time});
    add_shift_to_target(
        all, Role::shifts_offset,
        MC_KQ_OffsetZone_typ{.ZoneEnd = 200, .MasterInterval = 300, .Mode = shift_mode::by_coupling_master});
    add_plain_phasing(all);
    all.add<MC_KQ_OffsetVelocity_typ>(
        {}, {.traits = {Role::shifts_offset},
             .each_call =
                 [&dice = all.dice, &pace = all.pace](auto& block) {
                     // Turns the offset on and off at random calls. A new velocity lies within a
                     // quarter of the top speed in either direction, such as 0.2 of it for a throw
                     // of 20.
                     if (dice.one_in(200))
                         block.Velocity =
                             block.Velocity == 0 ? dice.between(-25, 25) / 100 * pace.top_speed : 0;
                 },
             .shift =
                 [goes_on = std::make_shared<bool>(), &slave = all.slave](const auto& block) {
                     // When others have passed it over, its offset goes on in the drive until the coupling ends.
                     *goes_on = !block.Busy && slave.state() == plcopen_state::synchronized_motion &&
                                (*goes_on || block.ErrorID == error::aborted_by_other_block);
                     // NaN, because the offset still changes but the block no longer shows it. A
                     // new start or the end of the coupling clears the flag, and the block's own
                     // outputs count again.
                     return *goes_on ? NAN : shift_while_valid(outputs_of(block), block.ActualOffset);
                 }});
}

} // namespace badly_treated
