/// The blocks that wait for the list lock of an axis, in the order in which they have asked. So commands go out in the
/// order of their edges, and a fast task does not keep a slower one waiting for ever.
///
/// A block that is refused gets a place, and keeps it while it asks in each of its calls. The address of the block's key
/// tells whose a place is. Blocks of all tasks come and go at any moment, and nobody waits for anybody: the line only says
/// whose turn it is, and the lock itself sees to it that one block has it.
#pragma once

#include "state/try_locks.h"

#include <cstdint>

namespace motion_library
{

/// A list lock has a line for blocks that start movements and one for all others, and serves them in turn. So a halt does
/// not wait for a whole display, and a program that changes its speed in every cycle leaves the display its turn.
enum class Line : uint8_t
{
    services,
    movements
};

struct WaitingLine
{
    static constexpr int places = 32; ///< a block that finds none takes its chance

    struct Place
    {
        const uint8_t* key; ///< 0 = nobody's
        uint32_t number;    ///< the lowest is the first in line
        uint32_t last_ask;  ///< µs
        bool asks;          ///< the block has asked in the state that runs, or has run last
    };

    uint32_t taken; ///< a bit for each place
    uint32_t last_number;
    Place place[places];
};

struct ListLock : KeyedLock
{
    WaitingLine line[2]; ///< by `Line`
    Line served;         ///< the line of the block that has sent a request last
};

/// The key of a waiting block tells in which line it stands. No lock ever has such a key.
constexpr bool waits(uint8_t key) { return key > last_key; }
constexpr uint8_t waiting_key(Line line) { return last_key + 1 + static_cast<uint8_t>(line); }
constexpr Line line_of(uint8_t waiting_key) { return static_cast<Line>(waiting_key - last_key - 1); }

/// Returns whether nobody is to be served before the block. Blocks that are no longer called lose their places here.
bool is_turn_of(ListLock&, const uint8_t& key, Line);

/// Gives a refused block a place, unless it has one, and marks its key.
void wait_in_line(ListLock&, uint8_t& key, Line);
/// Gives the holder of the lock a place for its next command, which has come before the drive has answered the last one. It
/// asks for the lock again when it has dealt with that answer.
void keep_place_for_next(ListLock&, const uint8_t& key, Line);
/// Takes the place of a block back. Its key stays as it is.
void leave_line(ListLock&, const uint8_t& key, Line);
/// Returns whether any block stands in the line.
bool is_waited_for(ListLock&, Line);
/// Returns whether a waiting block still has its place.
bool has_place(ListLock&, const uint8_t& key);

/// A block that has had its turn and has sent nothing may ask once more in the same state.
void stand_aside(ListLock&, uint8_t& key, Line);

/// The frame calls these before and after each state of a waiting block. One that asks no more leaves the line, for it
/// would bar the axis.
void expect_request(ListLock&, const uint8_t& key);
void leave_line_unless_asked(ListLock&, uint8_t& key);

} // namespace motion_library
