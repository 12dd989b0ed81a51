/*
 * Turns the inputs of a cross cutter into a program for the knife's drive: the states of an
 * automat, and a network of drive blocks that feeds them. `convert_inputs` must succeed first,
 * because the program is computed from the `Internal.Values` that it stores. `add_network` wires
 * the blocks, which copy a changed product length into two of the states and latch where each
 * regular cut ends. `add_program` writes the states; when the automat already runs, it leaves out
 * the ways that the network or `add_single_ways` supplies.
 */
#include "gear/cross_cutter/cut_program.h"

#include "frame/unit_conversion.h"

#include "function_block_ids.h"

#include <algorithm>
#include <array>
#include <numbers>
#include <tuple>

namespace motion_library::cross_cutter
{

namespace
{

// ---- The inputs

constexpr int16_t lowest_speed_percent = -50;

// Returns true for inputs that can be used. A NaN among the distances checked here fails its
// comparison and is refused; a NaN radius gets past, but `cut_off` refuses it if it is used at
// all.
bool ErrorInputsValid114(const Block& block)
{
    const ModuloRecord& knife = object_of(block.Internal.SlaveLatch).modulo;
    // The inputs are still in user units, so the period is brought into them for the comparisons.
    const float period = static_cast<float>(knife.period) * knife.reciprocal;
    const uint16_t mode = block.CutMode & ~cut_mode::correct_at_once;
    return block.SyncSlaveDistance > 0 && block.SyncSlaveDistance < period && block.SyncMasterDistance >= 0 &&
           block.ProductLength > block.SyncMasterDistance && block.SyncSpeedPercent >= lowest_speed_percent &&
           (mode == cut_mode::at_once || mode == cut_mode::at_start_position || mode == cut_mode::restart) &&
           (block.SyncMasterDistance != 0 || (block.KnifeRadius != 0 && block.KnifeCount != 0)) &&
           std::abs(block.CutOffset) <= period && block.StartInterval >= 0 && block.FirstCutDistance >= 0 &&
           (block.CamIndex <= cam_index::last_loaded || block.CamIndex == cam_table_id::line);
}

/// Unlike everywhere else, the half unit is added behind the factor.
bool scale(const ModuloRecord& units, float half, float input, int32_t& drive)
{
    // With 1000 drive units to a user unit, `half` is 0.0005, so 1.0007 becomes 1000, where the
    // usual order would give 1001. Only with coarse units does this really round.
    return to_dint(half + static_cast<float>(units.units) * input, drive);
}

bool cut_off(double value, int32_t& whole)
{
    // The negated comparison refuses NaN and infinity as well. They can arise when a tiny
    // SyncMasterDistance passes the input check, becomes 0 drive units and so brings a KnifeCount
    // of 0 into the division.
    if (!(std::abs(value) < INT32_MAX))
        return false;
    whole = static_cast<int32_t>(value);
    return true;
}

bool convert_cut(const Block& block, const ModuloRecord& master, const ModuloRecord& knife, Block::Cut& cut)
{
    int32_t way = 0;
    if (!scale(master, master.halfReciprocal, block.SyncMasterDistance, way) ||
        !scale(knife, knife.halfReciprocal, block.SyncSlaveDistance, cut.SlaveDistance))
        return false;
    // Without a usable way of the material, the arc of the blade serves instead. One period
    // belongs to one knife, so a turn has KnifeCount periods. A radius of 100, 2 knives, a period
    // of 3600 and a SlaveDistance of 360 give a share of 0.05 and a way of 31. The radius gets no
    // unit factor: it counts directly in the master's drive units.
    if (way <= 0) {
        const float turn = static_cast<float>(block.KnifeCount) * static_cast<float>(knife.period);
        const float share = static_cast<float>(cut.SlaveDistance) / turn;
        if (!cut_off(0.5 + 2.0 * block.KnifeRadius * std::numbers::pi * share, way))
            return false;
    }
    // A faster knife meets less material during the cut: a way of 100 becomes 80 at +25 percent
    // and 200 at -50. As -50 is the lowest speed accepted, the divisor is at least 50.
    return cut_off(way * 100.0 / (block.SyncSpeedPercent + 100.0), cut.MasterDistance);
}

bool convert_start(const Block& block, const ModuloRecord& master, float half, Block::Cut& cut)
{
    // These are the defaults for inputs that are zero or smaller than `half`. They need
    // `cut.Length`, so the product length must be converted before this is called.
    cut.StartInterval = start_mode(block) != cut_mode::at_once ? cut.Length : 1;
    cut.FirstDistance = cut.Length / 2;
    return scale(master, master.halfReciprocal, block.StartPosition, cut.StartPosition) &&
           (block.StartInterval < half || scale(master, half, block.StartInterval, cut.StartInterval)) &&
           (block.FirstCutDistance < half || scale(master, half, block.FirstCutDistance, cut.FirstDistance));
}

/// Every compensation needs some way of the master.
bool leaves_room(const Block::Cut& cut)
{
    // The sum is formed in 64 bits because it may exceed 32. With a Length of 1000 and a
    // MasterDistance of 200, a correction of -850 would leave 150 and is refused. The first way
    // has a cut only at its end, so it is compared with half the cut.
    const int64_t corrected = int64_t{cut.Length} + cut.Correction;
    return cut.MasterDistance > 0 && cut.MasterDistance < cut.Length && cut.MasterDistance < corrected &&
           corrected <= INT32_MAX && cut.MasterDistance / 2 < cut.FirstDistance;
}

// ---- The network

using namespace wiring;

constexpr auto first_reference = dfx::var::variable1_i4;
constexpr auto index_of_next_cut = dfx::var::variable0_ui1;
constexpr auto index_of_offset_cut = dfx::var::variable1_ui1;
constexpr auto length_changes = dfx::count::event_status;
// Both outputs follow the automat's actual state. The first is the master's way up to the end of
// the coming cut; the second is one in states 1, 2 and 5 and zero in the others, so a corrected
// cut is not latched.
constexpr auto way_to_cut = dfx::mux::output_value_i4[0];
constexpr auto heads_for_cut = dfx::mux::output_value_i4[1];

/// The block is off while it is wired.
constexpr auto status_word = std::apply(
    [](auto... wires) {
        return std::array{Wire{dfx::bit::mode, 0}, wires...};
    },
    std::to_array(packed_status::wires));
// The writers copy from parameters and can't take constants, so the state numbers have to stand in
// variables.
constexpr Wire state_numbers[] = {{index_of_next_cut, next_cut}, {index_of_offset_cut, cut_with_new_offset}};
constexpr Wire change_detector[] = {{dfx::count::parid_event_input2, product_length},
                                    {dfx::count::mode, inputs_differ}};

// clang-format off
/// Two pairs, each of which chooses a state and writes the length into it.
constexpr Wire length_writers[] = {
    {dfx::evwr::parid_input[3], index_of_next_cut},   {dfx::evwr::parid_output_value[3], Slot::automat_state_index},
    {dfx::evwr::parid_event_input[3], length_changes}, {dfx::evwr::event_level[3], 1}, {dfx::evwr::mode[3], while_event_lasts},
    {dfx::evwr::parid_input[2], product_length},      {dfx::evwr::parid_output_value[2], Slot::automat_comp_master_distance},
    {dfx::evwr::parid_event_input[2], length_changes}, {dfx::evwr::event_level[2], 1}, {dfx::evwr::mode[2], while_event_lasts},
    {dfx::evwr::parid_input[1], index_of_offset_cut}, {dfx::evwr::parid_output_value[1], Slot::automat_state_index},
    {dfx::evwr::parid_event_input[1], length_changes}, {dfx::evwr::event_level[1], 1}, {dfx::evwr::mode[1], while_event_lasts},
    {dfx::evwr::parid_input[0], product_length},      {dfx::evwr::parid_output_value[0], Slot::automat_comp_master_distance},
    {dfx::evwr::parid_event_input[0], length_changes}, {dfx::evwr::event_level[0], 1}, {dfx::evwr::mode[0], while_event_lasts}};

/// Both choose by the automat's state.
constexpr Wire by_state[] = {
    {dfx::mux::mode[1], 0}, {dfx::mux::parid_selector_input[1], Slot::automat_actual_state}, {dfx::mux::max_selector_value[1], corrected_cut},
    {dfx::mux::parid_input0[1], zero}, {dfx::mux::parid_input1[1], one},  {dfx::mux::parid_input2[1], one},
    {dfx::mux::parid_input3[1], zero}, {dfx::mux::parid_input4[1], zero}, {dfx::mux::parid_input5[1], one},
    {dfx::mux::parid_input6[1], zero}, {dfx::mux::mode[1], select_input},
    {dfx::mux::mode[0], 0}, {dfx::mux::parid_selector_input[0], Slot::automat_actual_state}, {dfx::mux::max_selector_value[0], corrected_cut},
    {dfx::mux::parid_input0[0], zero}, {dfx::mux::parid_input1[0], first_reference}, {dfx::mux::parid_input2[0], product_length},
    {dfx::mux::parid_input3[0], zero}, {dfx::mux::parid_input4[0], zero}, {dfx::mux::parid_input5[0], product_length},
    {dfx::mux::parid_input6[0], zero}, {dfx::mux::mode[0], select_input}};
// clang-format on

constexpr Wire compensation_begins[] = {{dfx::logic::parid_input1, Slot::automat_actual_cam_type},
                                        {dfx::logic::parid_input2, heads_for_cut},
                                        {dfx::logic::mode, first_and_second}};
// Adds the way of the present state to the automat's cam offset. The latch below takes the sum
// when a compensation begins in a state that heads for a cut.
constexpr Wire end_of_cut[] = {{dfx::arith::mode, no_result},
                               {dfx::arith::parid_input1, Slot::automat_cam_offset},
                               {dfx::arith::parid_input2, way_to_cut},
                               {dfx::arith::mode, sum}};
constexpr Wire cut_latch[] = {{dfx::latch::mode, 0},
                              {dfx::latch::parid_input, dfx::arith::result_value_i4},
                              {dfx::latch::parid_trigger_event_input, dfx::logic::result_value},
                              {dfx::latch::trigger_event_type, 0},
                              {dfx::latch::mode, latch_without_window}};

// The delay has no wires here: `add_network` connects it, together with the counter's other input.
constexpr DriveBlockRow network[] = {
    {DriveBlockKind::bit, 1, status_word},           {DriveBlockKind::mux, 2, by_state},
    {DriveBlockKind::logic, 1, compensation_begins}, {DriveBlockKind::latch, 1, cut_latch},
    {DriveBlockKind::var, 1, state_numbers},         {DriveBlockKind::delay},
    {DriveBlockKind::count, 1, change_detector},     {DriveBlockKind::evwr, 4, length_writers},
    {DriveBlockKind::arith, 1, end_of_cut}};

// ---- The program

constexpr AutomatEvent at_end(uint8_t event, CutState next)
{
    return {event, event_attribute::at_state_end, next};
}

// The same signal parks a cutting knife and sends a parked one back to work, so what it does
// depends on the state that receives it.
constexpr AutomatEvent parks = at_end(automat_event::signal_4, parking);
constexpr AutomatEvent goes_on = at_end(automat_event::signal_4, first_cut);
constexpr AutomatEvent takes_offset = at_end(automat_event::signal_3, cut_with_new_offset);
constexpr AutomatEvent cuts_again = at_end(automat_event::state_end, next_cut);
constexpr AutomatEvent stays_parked = at_end(automat_event::state_end, parked);
// Unlike the others, this event doesn't wait for the end of the state. The caller must therefore
// hold a correction back while the knife is in the material.
constexpr AutomatEvent corrects = {automat_event::signal_2, event_attribute::at_once, corrected_cut};

/// Returns the way of the master while the knife parks. With the first cut's it makes whole products.
int32_t parking_distance(const Block::Cut& cut)
{
    // A Length of 1000 and a FirstDistance of 300 leave 700, and both ways together make one
    // product. With a FirstDistance of 950 only 50 would be left, too little for a MasterDistance
    // of 200, so another product is added: 1050.
    const int32_t rest = cut.Length - cut.FirstDistance % cut.Length;
    return rest > cut.MasterDistance / 2 ? rest : rest + cut.Length;
}

int32_t way_to_new_offset(const Block& block)
{
    // One turn plus the shift: with a period of 3600, going from offset 100 to 150 takes 3650.
    // KnifeOffset must still be the offset that the knife has before this state.
    return period_of(block) + block.Internal.Values.Offset - block.Internal.KnifeOffset;
}

} // namespace

bool convert_inputs(Block& block, bool is_update, bool runs)
{
    if (!ErrorInputsValid114(block))
        return false;
    const ModuloRecord& master = object_of(block.Internal.MasterLatch).modulo;
    const ModuloRecord& knife = object_of(block.Internal.SlaveLatch).modulo;
    const float correction = is_update ? block.LengthCorrection : 0;
    // The work is done on a copy, so refused inputs leave the values of the running program
    // untouched. When `runs` is set, the copy also keeps the earlier start values, which are not
    // converted again.
    Block::Cut cut = block.Internal.Values;
    cut.MasterSpeed = to_drive_speed(master, block.MasterMaxVelocity);
    cut.Cam = block.CamIndex == 0 || block.CamIndex == cam_table_id::line ? cam_index::line : block.CamIndex;
    const bool converted = std::isfinite(cut.MasterSpeed) && convert_cut(block, master, knife, cut) &&
                           scale(master, master.halfReciprocal, block.ProductLength, cut.Length) &&
                           scale(master, correction < 0 ? -master.halfReciprocal : master.halfReciprocal,
                                 correction, cut.Correction) &&
                           scale(knife, knife.halfReciprocal, block.CutOffset, cut.Offset) &&
                           (runs || convert_start(block, master, knife.halfReciprocal, cut));
    if (!converted || !leaves_room(cut))
        return false;
    block.Internal.Values = cut;
    return true;
}

DriveBlocks drive_blocks_of(const Block& block)
{
    return {block.Internal.SlaveLatch, fb_id::MC_KQ_CrossCutterControl, network};
}

/// The drive runs its blocks in this order: the counter sees the length before the delay has caught up with it, and each
/// state is chosen before its length is written.
void add_network(const DriveBlocks& blocks, ParameterList& list)
{
    blocks.create(list, dfx::bit::mode);
    blocks.create(list, index_of_next_cut);
    blocks.create(list, dfx::count::mode);
    if (blocks.create(list, dfx::delay::parid_input)) {
        // The counter compares this delayed copy with the length itself, so its inputs differ for
        // a short time after each change, and the writers act during that time.
        blocks.set(list, dfx::count::parid_event_input1, blocks(dfx::delay::result_value_i4));
        blocks.set(list, dfx::delay::time, 0);
        blocks.set(list, dfx::delay::parid_input, blocks(product_length));
    }
    // Writer 3 selects `next_cut` and 2 writes its length; then 1 selects `cut_with_new_offset`
    // and 0 writes. In another order a length would land in the wrong state.
    for (const int nth : {3, 2, 1, 0})
        blocks.create(list, dfx::evwr::mode[nth]);
    // From here on each block comes after those that it reads, so the latch finds its trigger and
    // the sum up to date.
    blocks.create(list, dfx::mux::mode[1]);
    blocks.create(list, dfx::logic::mode);
    blocks.create(list, dfx::mux::mode[0]);
    blocks.create(list, dfx::arith::mode);
    blocks.create(list, dfx::latch::mode);
}

void add_start_point(const Block& block, AutomatList& automat)
{
    const Block::Cut& cut = block.Internal.Values;
    // StartPosition is the place of the first cut, so the automat has to start FirstDistance
    // earlier: 5000 and 300 give 4700.
    if (start_mode(block) == cut_mode::at_start_position)
        add_start_position(automat, master_of(block), cut.StartPosition - cut.FirstDistance);
}

void add_program(Block& block, AutomatList& automat, bool runs)
{
    auto& kept = block.Internal;
    const Block::Cut& cut = kept.Values;
    const MasterLink link = master_of(block);
    const int32_t period = period_of(block);

    automat.master(link.source());
    if (!runs)
        add_start_point(block, automat);
    automat.set(aut::start_interval, cut.StartInterval)
        .set(aut::max_master_speed, link.max_speed(cut.MasterSpeed));

    automat.state(waiting_for_start).event(0);
    if (start_mode(block) != cut_mode::restart)
        automat.set(aut::type, start_mode(block) == cut_mode::at_once ? automat_event::state_end
                                                                      : automat_event::start_position);
    automat.set(aut::next_state, first_cut);

    const auto add_state = [&](CutState state, int32_t master_way, int32_t knife_way,
                               std::initializer_list<AutomatEvent> events) {
        // States without a cut get the point cam and a slave factor of 0, so their cam doesn't
        // move the knife.
        const bool cuts = is_cutting(state);
        automat.state(state).set(aut::compensation, compensation_mode::with_cams);
        automat.set(aut::cam, cuts ? cut.Cam : cam_index::point);
        automat.set(aut::master_factor, cut.MasterDistance)
            .set(aut::slave_factor, cuts ? cut.SlaveDistance : 0);
        // In a running automat the network keeps the length in `next_cut` and
        // `cut_with_new_offset`, and `add_single_ways` writes the correction. Writing these ways
        // here as well would compete with those sources.
        if (!runs || (state != next_cut && state != cut_with_new_offset && state != corrected_cut))
            automat.set(aut::master_distance, master_way);
        if (!runs || (state != first_cut && state != cut_with_new_offset))
            automat.set(aut::slave_distance, knife_way);
        automat.events(events);
    };
    add_state(first_cut, cut.FirstDistance, kept.FirstSlaveDistance, {parks, corrects, cuts_again});
    add_state(next_cut, next_length(block), period, {parks, corrects, takes_offset, cuts_again});
    // Parking takes the knife half a period on, and `add_signal` gives the first cut the
    // remainder: a period of 3601 is split into 1800 and 1801.
    add_state(parking, parking_distance(cut), period / 2, {goes_on, stays_parked});
    // This state repeats with the knife at rest, one product each time, so cutting resumes at a
    // whole number of products.
    add_state(parked, cut.Length, 0, {goes_on, stays_parked});
    add_state(cut_with_new_offset, next_length(block), way_to_new_offset(block),
              {parks, corrects, cuts_again});
    // A second correction must not wait for the next state: it would leave that at once, unseen by the block.
    add_state(corrected_cut, cut.Correction, 0, {parks, takes_offset, cuts_again, corrects});

    // No cut precedes the first way, so the first cut ends half a MasterDistance after
    // FirstDistance: 300 and 200 give 400. Later ways run from the end of one cut to the end of
    // the next, which is just the product length.
    automat.list().set_changed(drive_blocks_of(block)(first_reference),
                               cut.FirstDistance + cut.MasterDistance / 2, kept.FirstReference);
}

// Supplies the ways that `add_program` leaves out for a running automat and that the network
// doesn't write. `add_update` calls it after `end_change`, so they are not part of the locked
// change. A way added to one function's exceptions must be matched in the other.
void add_single_ways(const Block& block, AutomatList& automat)
{
    const auto& kept = block.Internal;
    automat.state(first_cut).set(aut::slave_distance, kept.FirstSlaveDistance);
    automat.state(cut_with_new_offset).set(aut::slave_distance, way_to_new_offset(block));
    automat.state(corrected_cut).set(aut::master_distance, kept.Values.Correction);
}

} // namespace motion_library::cross_cutter
