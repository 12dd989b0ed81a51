// MC_KQ_CrossCutterControl on the frame of the couplings: it follows the automat from cut to cut, and gives it the signals for
// `Signal` and `Update`.

#include "coupling/coupling.h"
#include "gear/cross_cutter/cut_program.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace motion_library::cross_cutter
{

namespace
{

enum : uint8_t
{
    update_list = 1,
    start_list,
    signal_list
};

AutomatStatus status_of(const Block& block)
{
    const auto& kept = block.Internal;
    const auto word = cyclic_value<uint16_t>(kept.SlaveLatch, kept.StatusParID, kept.StatusOffset);
    const bool own_program = object_of(kept.SlaveLatch).autParFbId == fb_id::MC_KQ_CrossCutterControl;
    return word && own_program ? packed_status::unpack(*word) : AutomatStatus{};
}

/// Gives the drive the length of the next product. Returns false until the drive has it: its network chooses states of the
/// automat then, and a list that arrived in that cycle would write into the wrong one.
bool length_has_arrived(Block& block)
{
    auto& kept = block.Internal;
    const int32_t length = next_length(block);
    CyclicWriteSlot* slot = own_write_slot(kept.SlaveLatch, kept.LengthParID, kept.LengthSlot);
    if (slot != nullptr && std::memcmp(slot->value, &length, sizeof(length)) != 0) {
        std::memcpy(slot->value, &length, sizeof(length));
        kept.LengthMark = cyclic_mark(kept.SlaveLatch);
        kept.LengthOnItsWay = true;
    }
    // The length leaves with the frame after the mark.
    kept.LengthOnItsWay = kept.LengthOnItsWay && !every_record_served(kept.SlaveLatch, kept.LengthMark, 1);
    return !kept.LengthOnItsWay;
}

/// The next state has begun, with the values that it had at that moment. A correction that still waits was not among them.
void count_cut(Block& block)
{
    ++block.CutCount;
    if (!corrects_at_once(block) && !block.Internal.LengthWaits)
        block.Internal.Values.Correction = 0;
}

/// Notes when the knife begins to go to the offset that was programmed.
void follow_offset(Block& block, uint8_t state)
{
    auto& kept = block.Internal;
    if (std::exchange(kept.LastState, state) == state || state != cut_with_new_offset)
        return;
    kept.KnifeOffset = kept.ProgrammedOffset;
    kept.OffsetSignalled = false;
}

/// Keeps where the automat has left off, for any instance that restarts it.
void note_place(const DRX40AXIS_typ* knife, const DRX40AXIS_typ* material)
{
    CouplingState& state = object_of(knife).coupling;
    state.materialAtCutter = material->status.position;
    state.knifeAtCutter = knife->status.position;
}

/// Returns whether material and knife still fit together as the automat has left them. A drive without power may drift by
/// a degree; anything more would displace every cut.
bool is_in_place(const Block& block)
{
    constexpr int64_t degrees = 360;
    const auto& kept = block.Internal;
    const CouplingState& state = object_of(kept.SlaveLatch).coupling;
    const auto moved = [](const DRX40AXIS_typ* axis, int32_t from) {
        return std::abs(int64_t{static_cast<int32_t>(axis->status.position - from)});
    };
    const bool material_stays =
        kept.MasterParIDLatch != 0 ||
        moved(kept.MasterLatch, state.materialAtCutter) * degrees <= kept.Values.Length;
    return material_stays && moved(kept.SlaveLatch, state.knifeAtCutter) * degrees <= period_of(block);
}

void follow_automat(Block& block)
{
    auto& kept = block.Internal;
    const AutomatStatus automat = status_of(block);
    const bool cuts = automat.runs() && is_cutting(automat.state);
    const bool in_material = cuts && !automat.compensates;
    if (block.OutOfCut && !in_material)
        count_cut(block);
    if (automat.runs()) {
        follow_offset(block, automat.state);
        note_place(kept.SlaveLatch, kept.MasterLatch);
    }
    if (in_material && !block.OutOfCut)
        kept.EndOfCut = kept.SlaveLatch->status.position + kept.Values.SlaveDistance;
    block.OutOfCut = in_material;
    block.InCut = cuts && automat.compensates;
    block.StatusReady = automat.status == automat_status::standby && !kept.Cutting;

    if (kept.ChangeSignalled && cuts != kept.SignalledWhileCutting) // the automat has used the signal up
        kept.ChangeSignalled = false;
    const auto latch = cyclic_value<int32_t>(kept.SlaveLatch, kept.LatchParID, kept.LatchOffset);
    if (cuts && automat.state != corrected_cut && latch && *latch != kept.LastLatch) {
        kept.LastLatch = *latch;
        block.LatchedPosition = *latch - kept.Values.MasterDistance / 2;
    }
}

/// A knife that stands reaches a new offset on its way to the first cut. That way leads forwards, a turn at most.
void aim_at_first_cut(Block& block)
{
    auto& kept = block.Internal;
    const int32_t period = period_of(block);
    const int64_t inside = position_of(object_of(kept.SlaveLatch).modulo).inside;
    kept.FirstSlaveDistance = period - split_position(inside - kept.Values.Offset, period).inside;
    kept.KnifeOffset = kept.Values.Offset;
}

uint16_t start_cutting(const Block& block, AutomatList& automat)
{
    const bool restarts = start_mode(block) == cut_mode::restart;
    if (restarts && !is_in_place(block))
        return error::input_parameter_invalid;
    if (start_position_is_lost(master_of(block)))
        add_start_point(block, automat);
    automat.reset_signals(automat_signal::all).command(restarts ? automat_restart : ncSTART);
    return 0;
}

/// A signal that the automat has already is not given again: it might arrive just when the first has been used.
bool needs_offset_signal(const Block& block)
{
    const auto& kept = block.Internal;
    return kept.Started && !kept.OffsetSignalled && kept.Values.Offset != kept.KnifeOffset;
}

void add_update(Block& block, AutomatList& automat)
{
    const auto& kept = block.Internal;
    const AutomatStatus status = status_of(block);
    if (start_mode(block) != cut_mode::restart && (!kept.Started || status.state == parked))
        aim_at_first_cut(block);
    automat.begin_change(kept.Started ? automat_lock::until_next_state : automat_lock::none);
    add_program(block, automat, kept.Started);
    automat.end_change();
    if (!kept.Started)
        return;
    add_single_ways(block, automat);
    if (corrects_at_once(block) && kept.Values.Correction != 0)
        automat.set_signals(correction_signal);
    if (needs_offset_signal(block))
        automat.set_signals(offset_signal);
}

// In the drive's cycles, with some to spare: how long a list and a cyclic value are on their way.
constexpr float cycles_of_list = 40;
constexpr float cycles_of_value = 12;

/// Returns how far the knife goes in so many of the drive's cycles.
float way_in(const Block& block, float cycles)
{
    const DRX40AXIS_typ* knife = block.Internal.SlaveLatch;
    return std::fabs(knife->status.speed) * cycles * static_cast<float>(object_of(knife).netCycleUs) * 1e-6F;
}

/// Returns whether the knife is in the material, or will be by the time that a list has reached the drive. A fast knife is
/// never further away than that: half its way between two cuts must do, or it would never take a correction.
bool is_at_material(const Block& block)
{
    const auto& kept = block.Internal;
    const McObj& knife = object_of(kept.SlaveLatch);
    const int64_t inside = position_of(knife.modulo).inside;
    const int32_t to_middle = split_position(kept.KnifeOffset - inside, period_of(block)).inside;
    const float ahead = way_in(block, cycles_of_list);
    const int32_t way_between_cuts = period_of(block) - kept.Values.SlaveDistance;
    return block.OutOfCut || (block.InCut && static_cast<float>(to_middle - kept.Values.SlaveDistance / 2) <
                                                 std::min(ahead, static_cast<float>(way_between_cuts) / 2));
}

/// Returns whether the update that has been taken must wait: its correction would take the knife back in the material.
bool update_would_turn_back(const Block& block)
{
    const auto& kept = block.Internal;
    return kept.UpdateWaits && corrects_at_once(block) && kept.Values.Correction != 0 &&
           is_at_material(block);
}

/// Returns whether the cut may end before a length that is given now has reached the drive, or has ended unseen. Nobody could
/// tell afterwards whether the next product has got its correction.
bool correction_would_race_product(const Block& block)
{
    const auto& kept = block.Internal;
    if (corrects_at_once(block) || kept.Values.Correction == 0 || !is_at_material(block))
        return false;
    const int32_t to_end =
        block.OutOfCut ? kept.EndOfCut - kept.SlaveLatch->status.position : kept.Values.SlaveDistance;
    return static_cast<float>(to_end) < way_in(block, cycles_of_value);
}

/// Returns whether the update must wait because it changes an offset that the drive takes at the end of this cut. Nobody
/// could tell afterwards which of the two the knife has got.
bool update_would_race_offset(const Block& block)
{
    const auto& kept = block.Internal;
    return block.OutOfCut && kept.OffsetSignalled && kept.Values.Offset != kept.ProgrammedOffset;
}

/// A knife that parks stands half a turn before its next cut.
void add_signal(Block& block, AutomatList& automat)
{
    auto& kept = block.Internal;
    if (kept.ChangeSignalled) {
        automat.reset_signals(change_signal);
        return;
    }
    if (!kept.Cutting) {
        kept.FirstSlaveDistance = period_of(block) - period_of(block) / 2;
        automat.state(first_cut).set(aut::slave_distance, kept.FirstSlaveDistance);
    }
    automat.set_signals(change_signal);
}

constexpr uint16_t start_states[] = {state_standstill};
constexpr Stage stages[] = {Stage::claim, Stage::application, Stage::link,
                            Stage::reads, Stage::writes,      Stage::program};

struct CrossCutter : CouplingHooks<Block>
{
    static constexpr CouplingKind kind = {
        .fb_id = fb_id::MC_KQ_CrossCutterControl,
        .axis_state = state_cam_coupling,
        .start_states = start_states,
        .stages = stages,
        .automat_states = cut_states,
        .again = Again::nothing,
        .shows_lost_halt = true,
        .errors = {.start_at_rest = error::parameter_list_failed, .list = error::parameter_list_failed}};

    static uint16_t take_inputs(Block& block)
    {
        auto& kept = block.Internal;
        if (kept.SlaveLatch->head.interface_type == interface_type::can)
            return error::not_available_on_can;
        if (period_of(block) == 0)
            return error::no_period;
        kept.Mode = block.CutMode;
        if (!convert_inputs(block, false, false))
            return error::input_parameter_invalid;
        kept.Cutting = block.Signal;
        kept.Started = kept.ChangeSignalled = kept.UpdateWaits = kept.LengthOnItsWay = false;
        kept.OffsetSignalled = kept.LengthWaits = false;
        kept.LastState = waiting_for_start;
        kept.UpdateLatch = 0;
        kept.LastLatch = 0;
        void_shadow(kept.FirstReference);
        kept.KnifeOffset = kept.ProgrammedOffset = kept.Values.Offset;

        // A slave that is off or not homed is refused for that, and not for its state.
        CheckFunctMultiRequest ready = {.slave = kept.SlaveLatch,
                                        .latchedSlave = kept.SlaveLatch,
                                        .master = kept.MasterLatch,
                                        .latchedMaster = kept.MasterLatch,
                                        .flags = coupling::can_move};
        CheckFunctMulti(ready);
        return ready.errorId;
    }

    static float max_master_speed(const Block& block)
    {
        return master_of(block).max_speed(block.Internal.Values.MasterSpeed);
    }

    static DriveBlocks drive_blocks(const Block& block) { return drive_blocks_of(block); }

    static void application(Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        add_network(blocks, list);
        block.Internal.StatusParID = blocks(packed_status::word);
        block.Internal.LatchParID = blocks(latched_cut);
        block.Internal.LengthParID = blocks(product_length);
    }

    static void reads(Block& block, CyclicReadRequest& request)
    {
        auto& kept = block.Internal;
        request.entry[0] = {
            .parId = kept.LatchParID, .size = sizeof(int32_t), .valueOffset = &kept.LatchOffset};
        request.entry[1] = {
            .parId = kept.StatusParID, .size = sizeof(uint16_t), .valueOffset = &kept.StatusOffset};
    }

    static void writes(Block& block, CyclicWriteRequest& request)
    {
        auto& kept = block.Internal;
        request.entry[0] = {
            .parId = kept.LengthParID, .size = sizeof(int32_t), .slotIndex = &kept.LengthSlot};
    }

    /// The length goes into the automat ahead of the program. So another block's program is spoilt from here on, also if
    /// the cutter ends before it has sent its own.
    static bool is_ready_for_program(Block& block)
    {
        uint16_t& writer = object_of(block.Internal.SlaveLatch).autParFbId;
        if (writer != kind.fb_id)
            writer = unfinished_writer;
        return length_has_arrived(block);
    }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        if (start_mode(block) != cut_mode::restart)
            aim_at_first_cut(block);
        add_program(block, automat, false);
        return block.Internal.Cutting ? start_cutting(block, automat) : 0;
    }

    static bool awaits_start(const Block& block)
    {
        return start_mode(block) == cut_mode::at_start_position && block.Internal.Started &&
               status_of(block).runs() && status_of(block).state == waiting_for_start;
    }
    static void place_start(const Block& block, AutomatList& automat) { add_start_point(block, automat); }

    static void notice(Block& block)
    {
        edge::note_request(block.Internal.UpdateLatch, block.Update, block.DataUpdated);
        if (block.Internal.Watching && block.Internal.SlaveLatch != nullptr)
            follow_automat(block);
    }

    /// Signals are given between two cuts only: they then can't come too late for the end of the state.
    static Wish watch(Block& block)
    {
        auto& kept = block.Internal;
        if (!std::exchange(kept.Watching, true))
            follow_automat(block);
        if (!kept.UpdateWaits && edge::take(kept.UpdateLatch)) {
            if (!convert_inputs(block, true, kept.Started))
                return Wish::halt(error::input_parameter_invalid);
            kept.UpdateWaits = kept.LengthWaits = true;
        }
        kept.LengthWaits = kept.LengthWaits && correction_would_race_product(block);
        if (kept.LengthWaits || update_would_turn_back(block) || !length_has_arrived(block))
            return {};

        const bool is_parked = status_of(block).state == parked;
        if (!kept.Started || block.InCut || is_parked) {
            kept.Cutting = block.Signal;
            // The way to the first cut must not change while the knife may be leaving: it stays until it has its new offset.
            const bool is_held = is_parked && kept.UpdateWaits && kept.Values.Offset != kept.KnifeOffset;
            const bool must_change = kept.Started && kept.Cutting == is_parked && !is_held;
            if (must_change != kept.ChangeSignalled)
                return Wish::list(signal_list);
            if (!kept.Started && kept.Cutting && !kept.UpdateWaits)
                return Wish::list(start_list);
        }
        if (!kept.UpdateWaits || update_would_race_offset(block))
            return {};
        return {.what = Wish::For::list, .id = update_list, .resets_shifts = !kept.Started};
    }

    static uint16_t change(Block& block, AutomatList& automat, uint8_t wanted)
    {
        switch (wanted) {
        case update_list: add_update(block, automat); return 0;
        case start_list: return start_cutting(block, automat);
        default: add_signal(block, automat); return 0;
        }
    }

    static void sent(Block& block, uint8_t wanted)
    {
        auto& kept = block.Internal;
        if (wanted == signal_list) {
            kept.ChangeSignalled = !kept.ChangeSignalled;
            kept.SignalledWhileCutting = !kept.Cutting;
        } else if (wanted == update_list) {
            kept.UpdateWaits = false;
            kept.OffsetSignalled |= needs_offset_signal(block);
            kept.ProgrammedOffset = kept.Values.Offset;
        } else {
            kept.Started = kept.Cutting;
        }
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
        if (wanted == update_list)
            block.DataUpdated = !edge::waits(block.Internal.UpdateLatch);
        return {};
    }

    static void halt(Block& block, AutomatList& automat)
    {
        if (block.Internal.Started)
            CouplingHooks::halt(block, automat);
    }

    static void show(Block& block, Phase phase)
    {
        block.Active = phase != Phase::off;
        if (block.Active)
            return;
        block.Internal.Watching = false;
        block.DataUpdated = block.StatusReady = block.InCut = block.OutOfCut = false;
        block.CutCount = 0;
        block.LatchedPosition = 0;
    }
};

} // namespace
} // namespace motion_library::cross_cutter

void MC_KQ_CrossCutterControl(MC_KQ_CrossCutterControl_typ* block)
{
    motion_library::run_coupling<motion_library::cross_cutter::CrossCutter>(*block);
}
