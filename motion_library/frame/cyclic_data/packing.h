/// Moves the cyclic data between the frames of a drive channel and the slots of its `CyclicDataArea`.
#pragma once

#include <cstdint>

namespace motion_library
{

struct McNode;

/// Copies 1, 2 or 4 bytes from or to any address, each size at once: whoever interrupts the copy finds the old or the new
/// value.
void copy_value(void* to, const void* from, uint8_t size);

/// Returns where a value lies in a frame, behind the counter and a spare byte.
constexpr uint8_t* value_in_frame(uint8_t* frame, uint32_t offset) { return frame + 2 + offset; }

/// Takes the record that has arrived from a drive channel, and fills the next frame to it.
void ProcessCyclicPlkData(uint16_t channel, McNode&);

/// Takes over set position and set speed of the channel's axes.
void ProcessMonitorData(uint16_t channel, McNode&);

/// Serves all channels of a task class. The manager calls it in every cycle of a task class that carries cyclic data;
/// the argument is the `McList`. The begin hook serves the channels of the NC task class.
void TcFunctCyclicPlkData(uint8_t task_class, void* list);

} // namespace motion_library
