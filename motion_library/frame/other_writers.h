/// The library's lists carry only what changes, so its shadows have to be true or void. This is for what others write: the user
/// program by the numbers of parameters, one by one, in lists, tables and sequences, and the test tool.
///
/// Whoever writes a parameter through the structure of its own axis holds the list lock of that axis until the drive has
/// answered: the shadow is void when the next list is built. Whatever else is written may reach the drive between any two
/// lists. The axes that it may concern are marked, and know nothing of their drive until nobody writes any more.
#pragma once

#include <cstdint>

namespace motion_library
{

struct McObj;

/// Returns whether such a request writes parameters that its sender has chosen. It is handed over under the object locks of both
/// axes of the channel, so that no list relies on shadows which are void a moment later.
bool writes_for_others(uint16_t subject, uint16_t action);
/// Notes what the request writes that the manager has just accepted for the axis.
void note_written_by_others(McObj&, uint16_t subject, uint16_t action);
/// Notes that somebody may write any parameter of the axis's channel at any moment.
void note_unknown_writes(McObj&);

/// Notes what an entry of a list changes in the drive beside its own shadow. Those of an automat are the business of its writer.
void note_entry(McObj&, uint16_t par_id, bool with_shadow);
/// Voids all shadows of an axis for which somebody else writes, or has written since its last list.
void void_doubtful_shadows(McObj&);

/// Returns whether the automat holds a whole record of the user's. `MC_KQ_InitAutData` may rely on the shadows then, and send
/// only what differs from them.
bool has_own_data(const McObj& slave);

} // namespace motion_library
