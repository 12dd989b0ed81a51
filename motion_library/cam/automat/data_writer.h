/// Enters a user's automat data into a list, in drive units. The blocks that write the automat send the same values in orders of
/// their own, so this offers them in small groups.
#pragma once

#include "automat_data.h"

#include "coupling/automat_list.h"
#include "coupling/master_link.h"
#include "frame/block_frame.h"
#include "frame/network_channels/link_step.h"
#include "frame/other_writers.h"

namespace motion_library::automat
{

constexpr bool is_coupled_by_block(uint16_t axis_state)
{
    return axis_state == state_gear_coupling || axis_state == state_cam_coupling;
}

/// Returns false when a gear, a cam block or a reset has written the automat last, or when a first record is not complete.
bool has_user_data(const McObj& slave);

/// Returns whether the automat holds data of the user's, whole or in parts, that a refused list only leaves as they are.
bool changes_parts(const McObj& slave);

/// Checks the common part of a record that has just been copied, finds its master and raises a short interval to 1. Returns 0 or
/// an error.
uint16_t take_common_part(CamAutCommon_typ&, DRX40AXIS_typ* slave, DRX40AXIS_typ*& master);

/// Where a state without a compensation enters its cam.
enum class PlainEntry : uint8_t
{
    at_begin,
    as_written
};

class DataWriter
{
public:
    /// `runs` tells that the automat is running, so that the drive refuses some parameters.
    DataWriter(AutomatList& automat, const MasterLink& master, bool runs)
        : automat_(automat), link_(master), master_(master), runs_(runs)
    {}

    /// Returns false when a value had no number in drive units. The list must not be sent then.
    bool all_converted() const { return all_converted_; }

    /// Returns the start position in drive units, without the periods that a periodic master has passed.
    int32_t start_in_period(const CamAutCommon_typ&);
    void start_position(int32_t in_period);
    void start_mode(const CamAutCommon_typ&);
    void intervals(const CamAutCommon_typ&);
    void start_distance_and_speed(const CamAutCommon_typ&);
    /// Enters the additive master and slave; 0 leaves a shift's generator connected.
    void additive_axes(uint16_t master, uint16_t slave, Entering);
    void sources(const CamAutCommon_typ&);

    /// Takes back the masters of single states that the record does not leave them, before it gives any state another one:
    /// the drive follows only a few at a time.
    void release_state_masters(const CamAutData_typ&);
    /// Chooses a state, whose master gives the units from then on.
    void choose(uint8_t index, const CamAutState_typ&);
    /// Enters all that the chosen state needs beside its events.
    void parameters(const CamAutState_typ&, PlainEntry);
    void state_master(const CamAutState_typ&);
    void cam(const CamAutState_typ&);
    void initial_repetitions(const CamAutState_typ&);
    void compensation(const CamAutState_typ&);
    void distances(const CamAutState_typ&);
    void entry_distance(const CamAutState_typ&);
    void own_limits(const CamAutState_typ&);
    /// Takes back the limits that a user has given the state.
    void default_limits();
    void event(uint8_t index, const CamAutEvent_typ&);

private:
    int32_t of_master(float position);
    int32_t of_slave(float distance);
    float finite(float value);
    CamAutStateShadow* shadow() const;

    AutomatList& automat_;
    const MasterLink link_;
    MasterLink master_; ///< of the chosen state
    bool runs_;
    uint8_t state_ = 0;
    bool all_converted_ = true;
};

/// Notes master and start position for the shifts and for the start, when the manager has accepted their list.
void publish(const MasterLink&, int32_t start_in_period, float max_speed);

/// The states `channel_setup` of a block that has not claimed its slave: brings the master's position onto the slave's drive.
template <class Block>
Step link_master(BlockCall<Block>& call, uint16_t master_par_id, uint8_t next_state)
{
    Block& block = call.block;
    if (!call.axis_initialised())
        return Step::wait;
    if (const uint16_t master = initDone(block.MasterLatch); master != init_finished)
        return master == init_not_yet ? Step::wait : call.fail(master);
    return transfer_master(call, master_par_id, [&] { return call.go(next_state); });
}

/// Sends a list of automat data, and calls `accepted` when the manager has accepted it. `changes_data` tells that the automat
/// holds the user's data already: it can be started whatever becomes of the list. Any other automat is unfinished until the
/// drive has taken the last list.
template <class Block, class Accepted>
Step send_data(BlockCall<Block>& call, ParameterList& list, uint8_t answer_state, bool changes_data,
               Accepted accepted)
{
    const Step step = call.send(list, ListKind::setup, answer_state);
    if (call.kept.State == answer_state) {
        accepted();
        call.object().autParFbId = changes_data ? call.fb_id() : unfinished_writer;
    }
    return step;
}

/// The drive has taken all data of the block: from now on the automat can be started.
template <class Block>
Step data_done(BlockCall<Block>& call)
{
    call.object().autParFbId = call.fb_id();
    call.object().automat.writerLock = false;
    return call.done();
}

/// Does the state that waits for a list of automat data. The block keeps the list lock, so that nobody writes or starts
/// the automat before its next list.
template <class Block>
Step after_data(BlockCall<Block>& call, uint8_t next_state)
{
    switch (list_answer(&call.axis())) {
    case ListAnswer::pending: return Step::wait;
    case ListAnswer::refused: return call.aborted();
    case ListAnswer::error: return call.fail(error::input_parameter_invalid);
    default: break;
    }
    return next_state == done_state ? data_done(call) : call.go(next_state);
}

} // namespace motion_library::automat
