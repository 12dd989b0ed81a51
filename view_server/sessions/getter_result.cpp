#include "sessions/getter_result.h"

namespace vorta::View
{

bool GetterResult::started()
{
    return write_([&] { result_.setUpdate(object_, method_, parameters_); });
}

bool GetterResult::completed()
{
    write_([&] {
        result_.endUpdate("Data");
        writer_.newStream(false);
    });
    return end_();
}

/// In place of the value, as far as it was written.
bool GetterResult::failed(Log::Result reason)
{
    writer_.newStream(true);
    write_([&] {
        result_.setUpdate(object_, method_, parameters_);
        result_.writeVortaError("GetError", reason.code, RequestResult::method_failed);
        writer_.newStream(false);
    });
    return end_();
}

bool GetterResult::aborted()
{
    writer_.newStream(true);
    return end_();
}

/// No exception runs through the component, whose task this is.
template <class Write>
bool GetterResult::write_(Write&& write)
{
    try {
        write();
    } catch (const std::bad_alloc&) {
        hasFailed_ = true;
    }
    return true;
}

bool GetterResult::end_()
{
    if (hasFailed_ || value_.hasFailed())
        buffer_.clear();
    if (outcome_.report(0))
        delete this;
    return true;
}

} // namespace vorta::View
