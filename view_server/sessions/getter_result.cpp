#include "sessions/getter_result.h"

namespace vorta::View
{

bool GetterResult::started()
{
    result_.setUpdate(object_, method_, parameters_);
    return true;
}

bool GetterResult::completed()
{
    result_.endUpdate("Data");
    return report_();
}

/// In place of the value, as far as it was written.
bool GetterResult::failed(Log::Result reason)
{
    writer_.newStream(true);
    result_.setUpdate(object_, method_, parameters_);
    result_.writeVortaError("GetError", reason.code, "Method returned error");
    return report_();
}

bool GetterResult::aborted()
{
    writer_.newStream(true);
    return report_();
}

bool GetterResult::report_()
{
    writer_.newStream(false);
    if (outcome_.report(0))
        delete this;
    return true;
}

} // namespace vorta::View
