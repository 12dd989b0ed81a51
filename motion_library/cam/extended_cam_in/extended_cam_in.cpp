// MC_KQ_CamIn: its inputs, commands and outputs. It has the slave only from a start or a restart to the end of the automat.

#include "cam/cam_lengths.h"
#include "cam/extended_cam_in/program.h"
#include "coupling/coupling.h"
#include "frame/unit_conversion.h"

#include "function_block_ids.h"

#include <cmath>
#include <utility>

namespace motion_library::extended_cam_in
{

namespace
{

// Numbers of the lists that `change` builds. `watch` picks one, and `sent` and `taken` get the
// same number back; `taken` compares it with list_id::program too, so no entry here may have that
// value.
enum OwnList : uint8_t
{
    update = 1,
    start,
    finish,
    restart,
    new_grid,
    reload, ///< the program once more, after another instance has loaded its own
    stay    ///< leads the automat back to the pass that it runs
};

// ---- Inputs

constexpr bool is_mode(uint16_t mode)
{
    return mode == cam_coupling_mode::plain || has_lead_in(mode) || has_lead_out(mode) ||
           starts_directly(mode);
}

/// Takes a cam whose index is still to be found, and gives its length for the master. Returns 0 or an error.
uint16_t take_cam(const Block& block, uint8_t table_id, StretchedCam& cam, int32_t& length)
{
    NamedCam found;
    if (const uint16_t error = find_cam(block.Internal.SlaveLatch, table_id, found))
        return error;
    cam.Index = found.index;
    return stretch(found.masterPeriod, cam.MasterFactor, length) ? 0 : error::input_parameter_invalid;
}

uint16_t take_cams(Block& block)
{
    auto& kept = block.Internal;
    // Each index starts as none, because a table id of 0 for the lead-in or the lead-out skips the
    // search, and `convert` then takes the length from a distance. The cam itself has no such way
    // out: its id is looked up whatever it is.
    kept.Cam = {cam_index::none, block.MasterFactor, block.SlaveFactor};
    kept.LeadInCam = {cam_index::none, block.LeadInMasterFactor, block.LeadInSlaveFactor};
    kept.LeadOutCam = {cam_index::none, block.LeadOutMasterFactor, block.LeadOutSlaveFactor};

    uint16_t error = take_cam(block, block.CamTableID, kept.Cam, kept.Period);
    if (error == 0 && block.LeadInCamTableID != 0)
        error = take_cam(block, block.LeadInCamTableID, kept.LeadInCam, kept.LeadInLength);
    if (error == 0 && block.LeadOutCamTableID != 0)
        error = take_cam(block, block.LeadOutCamTableID, kept.LeadOutCam, kept.LeadOutLength);
    return error;
}

bool take_distances(Block& block)
{
    auto& kept = block.Internal;
    const MasterLink link = master_of(block);
    const ModuloRecord& slave = object_of(link.slave).modulo;
    const auto units = static_cast<float>(link.units().units);
    kept.MasterSpeed = link.to_speed(block.MaxMasterSpeed);
    kept.ExitPosition = block.LeadOutMasterPosition * units;
    kept.LeadInShift = -(block.LeadInMasterDistance * units);
    return link.to_position(block.MasterStartPosition, kept.StartPosition) &&
           link.to_distance(block.LeadInMasterDistance, kept.LeadInMaster) &&
           link.to_distance(block.LeadInEntryDistance, kept.LeadInEntry) &&
           link.to_distance(block.LeadOutMasterDistance, kept.LeadOutMaster) &&
           to_drive_position(slave, block.LeadInSlaveDistance, kept.LeadInSlave) &&
           to_drive_position(slave, block.LeadOutSlaveDistance, kept.LeadOutSlave) &&
           std::isfinite(kept.MasterSpeed) && std::isfinite(kept.ExitPosition);
}

uint16_t convert(Block& block)
{
    auto& kept = block.Internal;
    kept.Mode = block.CouplingMode;
    if (!is_mode(kept.Mode))
        return error::input_parameter_invalid;
    if (const uint16_t error = take_cams(block))
        return error;
    if (!take_distances(block))
        return error::input_parameter_invalid;
    // A cam for the lead-in has already set the length from its table. Only without one does the
    // distance count, and that is known only after take_distances: LeadInMaster 2000 with table id
    // 0 gives a LeadInLength of 2000.
    if (kept.LeadInCam.Index == cam_index::none)
        kept.LeadInLength = kept.LeadInMaster;
    if (kept.LeadOutCam.Index == cam_index::none)
        kept.LeadOutLength = kept.LeadOutMaster;
    return 0;
}

/// A drive takes a start position that its master has passed by 2^31 for one that lies ahead. So it is moved on, by whole
/// passes, behind a master that turns for ever. A master that has got another position begins anew, also one that now
/// stands far before the old start.
void keep_grid_near_master(Block& block)
{
    constexpr int32_t far = 1 << 30;
    auto& kept = block.Internal;
    if (master_of(block).units().period == 0 || starts_directly(kept.Mode))
        return;
    const McObj& master = object_of(kept.MasterLatch);
    const bool is_lost = !is_current(kept.GridMark, master);
    kept.GridMark = present_mark(master);
    // The flag is kept over calls, since the list for a new grid may have to wait.
    kept.GridIsNew |= is_lost;
    const int32_t next = next_start(block);
    const int32_t beyond = next - kept.GridStart; // wraps
    // Moving on by whole passes keeps the phase of the grid. With a period of 1000 and a next
    // start 1200000000 ahead, 663129000 is added, which leaves the next start 536871000 ahead,
    // about half of `far`.
    if (is_lost || beyond <= -kept.Period)
        kept.GridStart = next;
    else if (beyond > far)
        kept.GridStart += (beyond - far / 2) / kept.Period * kept.Period;
}

// ---- Outputs

/// The automat moves the start of its cam on with every pass. The status word is a cycle older than that value, so a pass
/// may show its end a call after the value has changed.
bool has_ended_pass(Block& block, const AutomatStatus& status)
{
    auto& kept = block.Internal;
    // Outside the cam and the lead-out the old start is worthless. The next pass in the cam stores
    // a new one and shows no end for it.
    if (!block.InCam && !block.InLeadOut) {
        kept.HasPassStart = kept.WasInCam = false;
        return false;
    }
    const auto pass_start =
        automat_value<int32_t>(kept.SlaveLatch, Slot::automat_cam_offset, kept.PassStartOffset);
    // WasInCam speaks of the call before, so the last pass can still show its end in the first
    // call of the lead-out. While the status says leading_in, a changed value is left unstored;
    // the difference remains, and the end shows once the status moves on.
    const bool ended =
        kept.HasPassStart && pass_start != kept.PassStart && kept.WasInCam && !is_in(status, leading_in);
    if (ended || (block.InCam && !kept.HasPassStart)) {
        kept.PassStart = pass_start;
        kept.HasPassStart = true;
    }
    kept.WasInCam = block.InCam;
    return ended;
}

struct ExtendedCamIn : CouplingHooks<Block>
{
    // There is no Stage::claim, unlike in the dwell couplings: the slave is claimed by the wishes
    // for start and restart.
    static constexpr Stage stages[] = {Stage::link, Stage::application, Stage::reads, Stage::program};
    static constexpr CouplingKind kind = {
        .fb_id = fb_id::MC_KQ_CamIn,
        .axis_state = state_cam_coupling,
        .stages = stages,
        .automat_states = state_count,
        .again = Again::nothing, // a halted automat is kept for `RestartCoupling`
        .shows_lost_halt = true,
        .always_checked = coupling::can_move,
        .errors = {.wrong_state = error::axis_state_not_allowed, .halt = error::drive_error}};

    static uint16_t take_inputs(Block& block)
    {
        auto& kept = block.Internal;
        kept.UpdateLatch = kept.StartLatch = kept.EndLatch = kept.RestartLatch = 0;
        kept.HasMasterValue = kept.StartWasSignal = kept.UpdateIsConverted = kept.EndsStart = false;
        kept.GridIsNew = false;
        return convert(block);
    }

    /// An end takes back a start that still waits.
    static void call_off_start(Block& block)
    {
        auto& kept = block.Internal;
        // EndsStart lets `watch` drop the end as well if the slave turns out not to be coupled;
        // otherwise wish_for_command would halt with axis_state_not_allowed.
        edge::take(kept.StartLatch);
        edge::take(kept.RestartLatch);
        kept.EndsStart = true;
    }

    static void notice(Block& block)
    {
        auto& kept = block.Internal;
        edge::note_request(kept.UpdateLatch, block.UpdateParameters, block.ParametersUpdated);
        // Read before new edges are noted: only a start that has waited since an earlier call is
        // taken back, and one that comes together with the end is noted after it.
        const bool start_waited = edge::waits(kept.StartLatch) || edge::waits(kept.RestartLatch);
        if (edge::note(kept.EndLatch, block.EndCoupling && block.Active) && start_waited)
            call_off_start(block);
        note_start(block, block.StartCoupling && block.Active, block.RestartCoupling && block.Active);
    }

    static float max_master_speed(const Block& block) { return block.Internal.MasterSpeed; }

    // ---- Setting up

    static DriveBlocks drive_blocks(const Block& block) { return drive_blocks_of(block); }
    static void application(Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        add_application(block, blocks, list);
    }

    static void reads(Block& block, CyclicReadRequest& request)
    {
        auto& kept = block.Internal;
        request.entry[0] = {
            .parId = kept.StatusParID, .size = sizeof(uint16_t), .valueOffset = &kept.StatusOffset};
        request.entry[1] =
            automat_read<int32_t>(kept.SlaveLatch, Slot::automat_cam_offset, kept.PassStartOffset);
    }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        add_program(block, automat);
        return 0;
    }

    // ---- Commands

    /// The frame has aborted every instance but the one that commands the slave.
    static bool has_slave(const Block& block)
    {
        return coupling::is_coupled_by(kind, object_of(block.Internal.SlaveLatch));
    }

    static uint16_t master_value(Block& block, int32_t position)
    {
        // Counted from the base of the master's period: position 1250 with base 1000 gives 250.
        // `sent` clears the flag, so a later start asks for a new value.
        block.Internal.MasterValue = position - position_of(master_of(block).units()).base;
        block.Internal.HasMasterValue = true;
        return 0;
    }

    static Wish claiming(OwnList list) { return {.what = Wish::For::list, .id = list, .claims = true}; }

    static Wish wish_for_command(Block& block)
    {
        auto& kept = block.Internal;
        const bool at_rest = object_of(kept.SlaveLatch).axisState == state_standstill;
        const bool restarts = edge::waits(kept.RestartLatch);
        constexpr Wish wrong_state = Wish::halt(error::axis_state_not_allowed);

        // A restart excludes the other two commands. After that the end is decided before a start,
        // so it needs neither a program nor a standstill.
        if (restarts && (edge::waits(kept.StartLatch) || edge::waits(kept.EndLatch)))
            return Wish::halt(error::multiple_commands_not_possible);
        if (edge::waits(kept.EndLatch))
            return has_slave(block) ? Wish::list(finish) : wrong_state;
        if (!has_program(block))
            return Wish::halt(error::automat_data_not_initialized);
        if (restarts)
            return at_rest ? claiming(restart) : wrong_state;
        // A start is allowed from standstill, or while this block already has the slave.
        if (!at_rest && !has_slave(block))
            return wrong_state;
        // The position of an axis costs nothing, so it is taken anew for as long as the list has to wait.
        if (starts_directly(kept.Mode) && master_of(block).is_axis())
            master_value(block, kept.MasterLatch->status.position);
        // A master that is not an axis has its value read first. The start keeps waiting, and this
        // wish repeats, until `master_value` has stored it.
        if (starts_directly(kept.Mode) && !kept.HasMasterValue)
            return {.what = Wish::For::master_value};
        return claiming(start);
    }

    static Wish wish_for_update(Block& block)
    {
        // This overwrites the kept inputs before the drive has the update, and UpdateIsConverted
        // remembers that. After `stay` the update latch still waits, so a later call comes back
        // here and decides anew.
        const uint16_t error = has_program(block) ? convert(block) : error::automat_data_not_initialized;
        block.Internal.UpdateIsConverted = true;
        return error != 0 ? Wish::halt(error) : Wish::list(has_to_follow(block) ? stay : update);
    }

    static Wish watch(Block& block)
    {
        auto& kept = block.Internal;
        keep_grid_near_master(block);
        // A slave that is not coupled has nothing to end then. An earlier start may have been on its way until now.
        if (std::exchange(kept.EndsStart, false) && !has_slave(block))
            edge::take(kept.EndLatch);
        const AutomatStatus status = status_of(block);
        // The new grid is sent only while the automat still waits for its start; during a pass the
        // flag stays set.
        if (kept.GridIsNew && has_slave(block) && status.runs() && status.state == waiting)
            return Wish::list(new_grid);
        // A start has to let the lead-out finish if the grid is new or the lead-out has no way
        // into the lead-in.
        const bool ends_first =
            is_in(status, leading_out) && (kept.GridIsNew || !leads_in_from_lead_out(block));
        // The signal may have come too late, or an update has given the lead-out another way. An end that waits has taken the
        // start back.
        if (kept.StartWasSignal && !edge::waits(kept.EndLatch) &&
            (status.status == automat_status::stopped || ends_first))
            kept.StartLatch |= edge::waiting;
        kept.StartWasSignal = kept.StartWasSignal && is_in(status, leading_out) && !ends_first;
        // The slave is still held though the automat no longer runs. Updates and starts stay
        // latched meanwhile, because nothing below is reached; rest is asked for only when the
        // slave no longer moves.
        if (has_slave(block) && !status.runs()) {
            edge::take(kept.EndLatch);
            return {.what = coupling::moves(*kept.SlaveLatch) ? Wish::For::nothing : Wish::For::rest};
        }
        const bool starts = edge::waits(kept.StartLatch) && !ends_first;
        const bool is_wanted = starts || edge::waits(kept.RestartLatch) || edge::waits(kept.UpdateLatch);
        // The program is loaded again only when a command needs it, and not while this block has
        // the slave.
        if (is_wanted && has_program(block) && !is_loaded(block) && !has_slave(block))
            return Wish::list(reload);
        // A direct start goes before an update that waits with it, as the kept inputs are still
        // the old ones. Once the update is converted they are its own, and the update has to go
        // first.
        const bool starts_first = starts && starts_directly(kept.Mode) && !kept.UpdateIsConverted;
        if (edge::waits(kept.UpdateLatch) && !starts_first)
            return wish_for_update(block);
        if (starts || edge::waits(kept.EndLatch) || edge::waits(kept.RestartLatch))
            return wish_for_command(block);
        return {};
    }

    static uint16_t change(Block& block, AutomatList& automat, uint8_t wanted)
    {
        switch (wanted) {
        case update: add_update(block, automat); break;
        case start: add_start(block, automat, has_slave(block)); break;
        case finish: add_end(block, automat); break;
        case stay: add_stay(block, automat); break;
        case new_grid: add_new_grid(block, automat); break;
        case reload: add_program(block, automat.lock(automat_lock::none)); break;
        default:
            // This is the restart. The exit is disarmed before the command, so an end that was
            // armed earlier does not act on the restarted automat.
            disarm_exit(block, automat.list());
            automat.command(automat_restart);
            break;
        }
        return 0;
    }

    static void sent(Block& block, uint8_t wanted)
    {
        auto& kept = block.Internal;
        kept.HasMasterValue = false;
        kept.UpdateIsConverted = wanted == stay;
        // A start counts as a signal if the slave was already coupled. An end clears the mark,
        // other lists leave it as it was.
        kept.StartWasSignal = wanted == start ? has_slave(block) : kept.StartWasSignal && wanted != finish;
        switch (wanted) {
        case update: edge::take(kept.UpdateLatch); break;
        case start:
            edge::take(kept.StartLatch);
            kept.GridIsNew = kept.GridIsNew && has_slave(block);
            break;
        case new_grid: kept.GridIsNew = false; break;
        case finish: edge::take(kept.EndLatch); break;
        case restart: edge::take(kept.RestartLatch); break;
        // `reload`, `stay` and the frame's program list come here. They take no latch, so the
        // command that waits behind them follows in a later call.
        default: note_loaded(block); break;
        }
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
        if (wanted == list_id::program || wanted == reload || wanted == update) {
            // The grid is taken from what the axis object holds after the list, not from the
            // inputs, so keep_grid_near_master goes on from there.
            block.Internal.GridStart = object_of(block.Internal.SlaveLatch).automat.startPosition;
            block.Internal.GridMark = object_of(block.Internal.SlaveLatch).coupling.startMark;
        }
        if (wanted == update)
            block.ParametersUpdated = !edge::waits(block.Internal.UpdateLatch);
        return {};
    }

    static void halt(Block& block, AutomatList& automat)
    {
        CouplingHooks::halt(block, automat);
        disarm_exit(block, automat.list());
    }

    static void show(Block& block, Phase phase)
    {
        const AutomatStatus status = phase == Phase::coupled ? status_of(block) : AutomatStatus{};
        const bool lead_in_by_cam = block.Internal.LeadInCam.Index != cam_index::none;
        block.Active = phase == Phase::starting || phase == Phase::coupled;
        block.ParametersUpdated = block.ParametersUpdated && block.Active;
        block.Standby = status.status == automat_status::standby;
        // The state leading_in counts as the lead-in if that has a cam of its own, or as long as a
        // compensation runs. Otherwise it is already a pass of the cam and shows as InCam, which
        // is why InLeadIn is set first.
        block.InLeadIn = is_in(status, leading_in) && (lead_in_by_cam || status.compensates);
        block.InCam = is_in(status, repeating) || (is_in(status, leading_in) && !block.InLeadIn);
        block.InLeadOut = is_in(status, leading_out);
        block.InSync = block.InLeadIn || block.InCam || block.InLeadOut;
        // Reads InCam and InLeadOut of this call, so it has to follow them.
        block.EndOfProfile = has_ended_pass(block, status);
    }
};

} // namespace
} // namespace motion_library::extended_cam_in

void MC_KQ_CamIn(MC_KQ_CamIn_typ* block)
{
    motion_library::run_coupling<motion_library::extended_cam_in::ExtendedCamIn>(*block);
}
