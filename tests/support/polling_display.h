/// A page of a display that shows parameters of an axis: each of its readers asks again as soon as it has its answer.
#pragma once

#include "bench/controller.h"
#include "parid_access.h"

#include "parameter_ids.h"

#include <algorithm>
#include <vector>

class PollingDisplay
{
public:
    PollingDisplay(bench::Controller& plc, DRX40AXIS_typ* axis, int readers, int task_class)
        : answers(readers), plc_(plc), readers_(readers, {.Axis = axis,
                                                          .ParID = parid::position_controller_actual_position,
                                                          .DataAddress = &value_,
                                                          .DataType = any_data_type})
    {
        program_ = plc.program(task_class, [this] { poll(); });
    }
    ~PollingDisplay()
    {
        pause();
        plc_.end_program(program_);
    }
    PollingDisplay(const PollingDisplay&) = delete;
    PollingDisplay& operator=(const PollingDisplay&) = delete;

    /// Returns when no reader waits for an answer any more.
    bool pause()
    {
        asks_ = false;
        return plc_.run_until([this] { return std::ranges::none_of(readers_, &MC_KQ_ReadParID_typ::Busy); },
                              std::chrono::seconds(10));
    }
    void go_on() { asks_ = true; }

    std::vector<int> answers; ///< counted for each reader

private:
    void poll()
    {
        for (size_t i = 0; i < readers_.size(); ++i) {
            MC_KQ_ReadParID_typ& reader = readers_[i];
            reader.Execute = asks_ && !reader.Done && !reader.Error;
            plc_.call(reader);
            answers[i] += reader.Done;
        }
    }

    bench::Controller& plc_;
    int32_t value_ = 0;
    std::vector<MC_KQ_ReadParID_typ> readers_;
    bool asks_ = true;
    int program_ = 0;
};
