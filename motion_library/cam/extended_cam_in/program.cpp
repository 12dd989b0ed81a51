#include "cam/extended_cam_in/program.h"

#include "frame/drive_block_modes.h"

#include "function_block_ids.h"

namespace motion_library::extended_cam_in
{

namespace
{

using namespace wiring;

// ---- The drive blocks

constexpr auto exit_armed = dfx::var::variable0_i4;
constexpr auto exit_signal = dfx::var::variable0_ui1;
constexpr auto place_in_state = dfx::arith::result_value_i4[0];
constexpr auto place_in_cam = dfx::arith::result_value_r4[1];
constexpr auto past_exit = dfx::cmp::result_value;
constexpr auto not_waiting = dfx::mux::output_value_i4;
constexpr auto exit_due = dfx::logic::result_value;

/// The second one takes the length of the lead-in off while a compensation runs.
constexpr Wire places[] = {{dfx::arith::mode[0], difference},
                           {dfx::arith::parid_input2[0], Slot::automat_cam_offset},
                           {dfx::arith::parid_input1[1], place_in_state},
                           {dfx::arith::factor1[1], 1.0F},
                           {dfx::arith::parid_input2[1], Slot::automat_actual_cam_type},
                           {dfx::arith::mode[1], weighted_sum}};

constexpr Wire exit_comparator[] = {{dfx::cmp::parid_input, place_in_cam}, {dfx::cmp::mode, at_or_above}};

constexpr Wire coupled_states[] = {{dfx::mux::parid_selector_input, Slot::automat_actual_state},
                                   {dfx::mux::max_selector_value, repeating},
                                   {dfx::mux::parid_input1, one},
                                   {dfx::mux::parid_input2, one},
                                   {dfx::mux::mode, select_input}};

constexpr Wire exit_condition[] = {{dfx::logic::parid_input1, past_exit},
                                   {dfx::logic::parid_input2, not_waiting},
                                   {dfx::logic::parid_input3, exit_armed},
                                   {dfx::logic::parid_input4, one},
                                   {dfx::logic::mode, all_four}};

constexpr Wire exit_writers[] = {{dfx::evwr::parid_event_input[0], exit_due},
                                 {dfx::evwr::parid_input[0], exit_signal},
                                 {dfx::evwr::parid_output_value[0], Slot::automat_set_signal},
                                 {dfx::evwr::mode[0], when_event_begins},
                                 {dfx::evwr::parid_event_input[1], exit_due},
                                 {dfx::evwr::parid_input[1], zero},
                                 {dfx::evwr::parid_output_value[1], exit_armed},
                                 {dfx::evwr::mode[1], when_event_begins}};

/// Each reads only earlier ones.
constexpr DriveBlockRow application[] = {{DriveBlockKind::var},
                                         {DriveBlockKind::bit, 1, packed_status::wires},
                                         {DriveBlockKind::arith, 2, places},
                                         {DriveBlockKind::cmp, 1, exit_comparator},
                                         {DriveBlockKind::mux, 1, coupled_states},
                                         {DriveBlockKind::logic, 1, exit_condition},
                                         {DriveBlockKind::evwr, 2, exit_writers}};

CamInShadow& shadow_of(const Block& block) { return object_of(block.Internal.SlaveLatch).camCouplings.camIn; }

void add_exit_inputs(const Block& block, const DriveBlocks& blocks, ParameterList& list)
{
    const auto& kept = block.Internal;
    list.set_changed(blocks(dfx::arith::factor2[1]), kept.LeadInShift, shadow_of(block).leadInShift);
    list.set_changed(blocks(dfx::cmp::threshold), kept.ExitPosition, shadow_of(block).exitPosition);
}

void add_application_inputs(const Block& block, const DriveBlocks& blocks, ParameterList& list)
{
    list.set_changed(blocks(dfx::arith::parid_input1[0]), master_of(block).source(),
                     shadow_of(block).masterParId);
    add_exit_inputs(block, blocks, list);
}

// ---- The automat

AutomatList& add_cam(AutomatList& automat, const StretchedCam& cam)
{
    return automat.set(aut::cam, cam.Index)
        .set(aut::master_factor, cam.MasterFactor)
        .set(aut::slave_factor, cam.SlaveFactor);
}

void add_lead_in(const Block& block, AutomatList& automat, bool with_mode)
{
    const auto& kept = block.Internal;
    const bool by_cam = kept.LeadInCam.Index != cam_index::none;
    add_cam(automat, by_cam ? kept.LeadInCam : kept.Cam);
    if (with_mode)
        automat.set(aut::compensation, by_cam ? compensation_mode::none : compensation_mode::distances);
    if (!by_cam)
        automat.set(aut::master_distance, kept.LeadInMaster).set(aut::slave_distance, kept.LeadInSlave);
    automat.set(aut::entry_distance, by_cam ? 0 : kept.LeadInEntry);
}

void add_lead_out(const Block& block, AutomatList& automat, bool with_mode)
{
    const auto& kept = block.Internal;
    const bool by_cam = kept.LeadOutCam.Index != cam_index::none;
    add_cam(automat, by_cam ? kept.LeadOutCam : StretchedCam{cam_index::point, kept.Cam.MasterFactor, 0});
    if (with_mode)
        automat.set(aut::compensation, by_cam ? compensation_mode::none : compensation_mode::distances);
    if (!by_cam)
        automat.set(aut::master_distance, kept.LeadOutMaster).set(aut::slave_distance, kept.LeadOutSlave);
}

void add_start_conditions(const Block& block, AutomatList& automat)
{
    const auto& kept = block.Internal;
    const MasterLink link = master_of(block);
    automat.set(aut::max_master_speed, link.max_speed(kept.MasterSpeed));
    automat.set(aut::start_state, starts_directly(kept.Mode) ? repeating : waiting);
    if (starts_directly(kept.Mode))
        return;
    const int32_t entry = kept.StartPosition - (has_lead_in(kept.Mode) ? kept.LeadInLength : 0);
    automat.set(aut::start_position, link.start_position(entry, kept.Period))
        .set(aut::start_interval, kept.Period);
}

/// A drive refuses another compensation mode while its automat runs: with `started`, it is only asked for where the
/// coupling would use it.
void add_states(const Block& block, AutomatList& automat, bool started)
{
    using namespace automat_event;
    using namespace event_attribute;
    constexpr uint8_t end = automat_state::end;
    const uint16_t mode = block.Internal.Mode;
    const uint8_t after_cam = has_lead_out(mode) ? uint8_t{leading_out} : end;

    // The signal only counts at the end of the state, which never comes: so it waits for the start position.
    automat.state(waiting).events({{both_next, at_once, has_lead_in(mode) ? leading_in : repeating},
                                   {signal_1, at_state_end, waiting},
                                   {start_position, at_once, waiting},
                                   {signal_2, at_once, end}});

    add_lead_in(block, automat.state(leading_in), !started || has_lead_in(mode));
    automat.events({{signal_2, at_state_end, after_cam},
                    {before_state, at_once, repeating},
                    {state_end, at_state_end, repeating},
                    {signal_3, at_once, leading_out},
                    {signal_4, at_once, end}});

    add_cam(automat.state(repeating), block.Internal.Cam);
    automat.events({{both_next, at_once, after_cam},
                    {signal_2, at_state_end, after_cam},
                    {before_state, at_once, repeating},
                    {signal_3, at_once, leading_out},
                    {signal_4, at_once, end}});

    add_lead_out(block, automat.state(leading_out), !started || has_lead_out(mode));
    automat.events({{signal_1, at_state_end, leading_in},
                    {state_end, at_state_end, end},
                    {signal_4, at_state_end, end},
                    {before_state, at_once, end}});
}

/// A direct start makes no change of state, at which an update under the lock would take effect.
void enter_factors_at_once(const Block& block, AutomatList& automat)
{
    const StretchedCam& cam = block.Internal.Cam;
    automat.state(repeating).set(aut::master_factor, cam.MasterFactor, Entering::everything);
    automat.set(aut::slave_factor, cam.SlaveFactor, Entering::everything);
}

/// Returns how far into the cam the master's value is.
int32_t start_distance(const Block& block)
{
    const auto& kept = block.Internal;
    const int32_t rest = (kept.MasterValue - kept.StartPosition) % kept.Period;
    return rest < 0 ? rest + kept.Period : rest;
}

} // namespace

bool has_program(const Block& block)
{
    return object_of(block.Internal.SlaveLatch).autParFbId == fb_id::MC_KQ_CamIn;
}

bool is_loaded(const Block& block) { return shadow_of(block).loadedBy == &block; }

void note_loaded(const Block& block) { shadow_of(block).loadedBy = &block; }

AutomatStatus status_of(const Block& block)
{
    const auto& kept = block.Internal;
    const std::optional<uint16_t> word =
        cyclic_value<uint16_t>(kept.SlaveLatch, kept.StatusParID, kept.StatusOffset);
    return word && has_program(block) ? packed_status::unpack(*word) : AutomatStatus{};
}

DriveBlocks drive_blocks_of(const Block& block)
{
    return {block.Internal.SlaveLatch, fb_id::MC_KQ_CamIn, application};
}

void add_application(Block& block, const DriveBlocks& blocks, ParameterList& list)
{
    if (!blocks.created(DriveBlockKind::arith, 1))
        void_shadow(shadow_of(block).leadInShift); // a new drive block's factor is not 0
    blocks.create_all(list);
    add_application_inputs(block, blocks, list);
    shadow_of(block).loadedBy = nullptr;
    blocks.set(list, exit_signal, leave_now_signal);
    block.Internal.StatusParID = blocks(dfx::bit::result_value1_ui2);
}

void add_program(const Block& block, AutomatList& automat)
{
    automat.master(master_of(block).source());
    add_start_conditions(block, automat);
    add_states(block, automat, false);
    add_application_inputs(block, drive_blocks_of(block), automat.list());
    automat.reset_signals(automat_signal::all);
}

void add_update(const Block& block, AutomatList& automat)
{
    automat.begin_change(automat_lock::until_next_state);
    add_start_conditions(block, automat);
    add_states(block, automat, status_of(block).status != automat_status::stopped);
    add_exit_inputs(block, drive_blocks_of(block), automat.list());
    automat.end_change();
}

void add_start(const Block& block, AutomatList& automat, bool running)
{
    disarm_exit(block, automat.list()); // first, so that its signal can't come after the reset
    // A halted automat goes on watching the master, and would use the signal up before it is started anew.
    if (!running && is_real(*block.Internal.SlaveLatch))
        automat.command(ncSTOP);
    if (starts_directly(block.Internal.Mode))
        automat.reset_signals(automat_signal::all); // nothing else takes back those of the last end
    else
        automat.reset_signals(automat_signal::all & ~enter_signal).set_signals(enter_signal);
    if (starts_directly(block.Internal.Mode) && !running)
        enter_factors_at_once(block, automat);
    automat.set(aut::start_distance, start_distance(block));
    if (!running)
        automat.set(aut::start_position, block.Internal.GridStart).command(ncSTART);
}

void add_end(const Block& block, AutomatList& automat)
{
    const auto& kept = block.Internal;
    const uint8_t signal = kept.Mode == cam_coupling_mode::direct ? end_now_signal : leave_at_cam_end_signal;
    automat.reset_signals(automat_signal::all & ~signal).set_signals(signal);
    // Last: the drive blocks may give their signal at once, and it must not be reset.
    if (has_lead_out(kept.Mode) && kept.ExitPosition > 0 && kept.LeadOutCam.Index == cam_index::none)
        drive_blocks_of(block).set(automat.list(), exit_armed, 1);
}

void disarm_exit(const Block& block, ParameterList& list) { drive_blocks_of(block).set(list, exit_armed, 0); }

} // namespace motion_library::extended_cam_in
