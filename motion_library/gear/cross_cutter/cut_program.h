/// What the cross cutter puts into its drive: the inputs in drive units, a network of drive blocks that passes a new product
/// length on to the automat and latches the position of each cut, and the automat's program.
#pragma once

#include "cross_cutter.h"

#include "coupling/automat_status.h"
#include "coupling/coupling_kind.h"

namespace motion_library::cross_cutter
{

using Block = MC_KQ_CrossCutterControl_typ;

/// States of the automat. Each is a compensation and then, unless the knife parks, a cut.
enum CutState : uint8_t
{
    waiting_for_start,
    first_cut,
    next_cut,
    parking,
    parked,
    cut_with_new_offset,
    corrected_cut,
    cut_states
};

constexpr bool is_cutting(uint8_t state)
{
    return state == first_cut || state == next_cut || state == cut_with_new_offset || state == corrected_cut;
}

inline constexpr uint8_t correction_signal = automat_signal::signal_2;
inline constexpr uint8_t offset_signal = automat_signal::signal_3;
/// This signal parks a knife that cuts, and lets a parked one go on.
inline constexpr uint8_t change_signal = automat_signal::signal_4;

inline constexpr auto product_length = dfx::var::variable0_i4;
inline constexpr auto latched_cut = dfx::latch::result_value;

inline uint16_t start_mode(const Block& block) { return block.Internal.Mode & ~cut_mode::correct_at_once; }
inline bool corrects_at_once(const Block& block)
{
    return (block.Internal.Mode & cut_mode::correct_at_once) != 0;
}
inline int32_t period_of(const Block& block)
{
    return static_cast<int32_t>(object_of(block.Internal.SlaveLatch).modulo.period);
}

/// Returns the length of the next product that the drive begins.
inline int32_t next_length(const Block& block)
{
    const Block::Cut& values = block.Internal.Values;
    return corrects_at_once(block) ? values.Length : values.Length + values.Correction;
}

/// Checks and converts the inputs. A knife that runs keeps the values of its start. Returns false, and changes nothing, when
/// the inputs give no program.
bool convert_inputs(Block&, bool is_update, bool runs);

DriveBlocks drive_blocks_of(const Block&);
void add_network(const DriveBlocks&, ParameterList&);

/// Enters where the master is when the knife sets off, for the mode that has such a place.
void add_start_point(const Block&, AutomatList&);

/// Enters all that differs from the program which the drive has. For a knife that runs it leaves out what the network
/// writes, and the distances of `add_single_ways`.
void add_program(Block&, AutomatList&, bool runs);

/// Enters the distances that a running knife goes only once: to its first cut, to a new offset, for a correction. They must
/// not stand under the automat's lock. A state that begins while a later list holds the lock would get the old ones.
void add_single_ways(const Block&, AutomatList&);

} // namespace motion_library::cross_cutter
