/// What the status word of a simulated drive says of its real or its virtual axis: switched on, homed, moving, with
/// errors. The axis follows no profile: a movement to a target takes a fixed time, and any other lasts until it is
/// ended. Only commands change the status word, so a test may set and clear its bits as well.
#pragma once

#include <cstdint>
#include <deque>

#include "drive_frames.h"
#include "powerlink/drive_request.h"

namespace platform::powerlink
{

/// How long the axes of a drive take, in µs.
struct MovementTimes
{
    uint32_t to_target = 100'000;
    uint32_t to_rest = 5'000; ///< after a halt or a stop
};

class SimulatedAxis
{
public:
    enum Kind : uint8_t
    {
        real_axis,
        virtual_axis
    };

    explicit SimulatedAxis(Kind kind) : kind_(kind) {}

    /// Does what a written parameter commands, if it is a command to this axis.
    void obey(const Request& request, input_image& input, const MovementTimes& times, uint64_t now);
    /// Ends the movement when its time has come.
    void process(input_image& input, uint64_t now);

    /// Enters an error or a warning. An error stops the axis, which the status word shows until `end_of_stop`.
    void raise_error(input_image& input, uint16_t number, uint32_t info, uint64_t end_of_stop);
    /// Returns the oldest error record and removes it; number 0 when there is none.
    Answer take_error(input_image& input);

private:
    static constexpr uint64_t never = UINT64_MAX;

    struct ErrorRecord
    {
        uint16_t number;
        uint32_t info;
    };

    void start(input_image& input, uint64_t end, int32_t target, bool reaches_target);
    void come_to_rest(input_image& input, uint64_t end);
    void show_errors(input_image& input) const;

    Kind kind_;
    uint64_t movement_ends_at_ = never;
    int32_t target_ = 0;
    bool reaches_target_ = false;
    std::deque<ErrorRecord> errors_;
};

} // namespace platform::powerlink
