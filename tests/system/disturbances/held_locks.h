/// Tells which locks of the motion library are held, and how far its commands are.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

struct DRX40AXIS_typ;

/// Returns the names of the held locks of the axis, of its channel and of the library; "" when all are free.
std::string held_locks(const DRX40AXIS_typ& axis);

/// Makes all blocks that hold these locks, or wait for one, look as if they had not been called for 6 s. Others may then have the
/// locks at once.
void forget_calls(const DRX40AXIS_typ& axis);

/// Returns whether an automat of the user program has the axis.
bool follows_user_automat(const DRX40AXIS_typ& axis);

/// Returns whether the axis's automat has a master, waits for its start position, and then begins with the first of these states,
/// which all have cams.
bool has_whole_automat(const DRX40AXIS_typ& axis, std::initializer_list<uint8_t> states);

/// Returns whether a block has a shift of the axis that outlasts the coupling, and its program.
bool keeps_shift(const DRX40AXIS_typ& axis);

/// Returns whether a block has claimed the axis and does not command it yet.
bool is_claimed(const DRX40AXIS_typ& axis);

/// Returns the number of the axis's last command: the next one has another.
int command_number(const DRX40AXIS_typ& axis);

/// Returns whether the manager has not answered the axis's last parameter list yet.
bool list_on_its_way(const DRX40AXIS_typ& axis);
