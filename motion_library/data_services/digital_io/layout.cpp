// Proves the layout of the records.

#include "cam_switches.h"
#include "digital_io.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_ReadDigitalInput_layout {
using Block = MC_ReadDigitalInput_typ;
    // The checks name no type; they take it from the `Block` alias, so each record gets a
    // namespace of its own. Slot stands at 4, directly behind the pointer at 0, so the numbers
    // hold only where a pointer takes four bytes.
    SIZE(44)
    AT(0, Axis) AT(4, Slot) AT(5, InputNumber) AT(8, ErrorID) AT(12, Internal) AT(36, Enable) AT(37, Valid)
    AT(38, Busy) AT(39, Error) AT(40, Value)
}

namespace MC_ReadDigitalOutput_layout {
using Block = MC_ReadDigitalOutput_typ;
    SIZE(44)
    AT(0, Axis) AT(4, Slot) AT(5, OutputNumber) AT(8, ErrorID) AT(12, Internal) AT(36, Enable) AT(37, Valid)
    AT(38, Busy) AT(39, Error) AT(40, Value)
}

namespace MC_WriteDigitalOutput_layout {
using Block = MC_WriteDigitalOutput_typ;
    SIZE(40)
    AT(0, Axis) AT(4, Slot) AT(5, OutputNumber) AT(8, ErrorID) AT(12, AxisLatch) AT(30, Execute) AT(31, Value)
    AT(32, Done) AT(33, Busy) AT(34, Error)
}

namespace MC_DigitalCamSwitch_layout {
using Block = MC_DigitalCamSwitch_typ;
    // Offsets of nested members count from the start of the block, not of their own structure:
    // Switches begins at 4 and its FirstOnPosition at 8, so that array lies 4 bytes into the
    // structure.
    SIZE(376)
    AT(0, Axis) AT(4, Switches) AT(8, Switches.FirstOnPosition) AT(72, Switches.LastOnPosition)
    AT(136, Switches.Period) AT(140, Outputs.Axis) AT(144, Outputs.Slot) AT(145, Outputs.OutputNumber)
    AT(148, TrackOptions.OnCompensation) AT(152, TrackOptions.OffCompensation) AT(156, TrackOptions.Hysteresis)
    AT(160, EnableMask) AT(164, ErrorID) AT(168, SwitchesLatch) AT(358, Internal.State) AT(359, Internal.OwnerId)
    AT(361, Enable) AT(362, UpdateSwitches) AT(363, UpdateTrackOptions) AT(364, InOperation) AT(365, Busy)
    AT(366, SwitchesUpdated) AT(367, TrackOptionsUpdated) AT(368, Error)
}

namespace MC_KQ_DigitalCamSwitch_layout {
using Block = MC_KQ_DigitalCamSwitch_typ;
    // Tracks has the bytes from 12 up to MasterParID at 2572, that is 2560. A change to the number
    // of tracks or windows moves the members behind it, so the offsets from MasterParID on and the
    // size must then be worked out again.
    SIZE(5316)
    AT(0, Axis) AT(4, Period) AT(8, PeriodOffset) AT(12, Tracks) AT(2572, MasterParID) AT(2576, OutputAxis)
    AT(2580, TargetParID) AT(2582, Slot) AT(2583, OutputNumber) AT(2584, OnCompensation)
    AT(2588, OffCompensation) AT(2592, AdditionalValue) AT(2596, Hysteresis) AT(2600, StartOption)
    AT(2604, TrackNumber) AT(2606, ErrorID) AT(2608, ActualTrack) AT(2616, PeriodLatch) AT(5300, Enable)
    AT(5301, ReadOutputState) AT(5302, EnableTargetParID) AT(5303, EnableOutput) AT(5304, SwitchTrack)
    AT(5305, LoadTrack) AT(5306, UpdateOptions) AT(5307, InOperation) AT(5308, Busy) AT(5309, Error)
    AT(5310, TrackSwitched) AT(5311, TrackLoaded) AT(5312, OptionsUpdated) AT(5313, OutputState)
}
