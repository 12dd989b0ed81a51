#include "sessions/getter_result.h"

namespace vorta::View
{

bool GetterResult::started()
{
    if (state_ == State::called) {
        state_ = State::started;
        write_([&] { result_.setUpdate(object_, method_, parameters_); });
        value_.begin();
    }
    return true;
}

bool GetterResult::completed()
{
    started(); // a component may have forgotten it
    return end_([&] {
        result_.endUpdate("Data");
        writer_.newStream(false);
    });
}

/// In place of the value, as far as it was written.
bool GetterResult::failed(Log::Result reason)
{
    return end_([&] {
        writer_.newStream(true);
        result_.setUpdate(object_, method_, parameters_);
        result_.writeVortaError("GetError", reason.code, RequestResult::method_failed);
        writer_.newStream(false);
    });
}

bool GetterResult::aborted()
{
    return end_([&] { writer_.newStream(true); });
}

/// No exception runs through the component, whose task this is.
template <class Write>
void GetterResult::write_(Write&& write)
{
    try {
        write();
    } catch (const std::bad_alloc&) {
        hasFailed_ = true;
    }
}

/// Only the first report counts.
template <class Write>
bool GetterResult::end_(Write&& write)
{
    if (std::exchange(state_, State::ended) == State::ended)
        return true;
    value_.finish();
    write_(write);
    if (hasFailed_ || value_.hasFailed())
        buffer_.clear();
    if (outcome_.report(0))
        delete this;
    return true;
}

} // namespace vorta::View
