/// Writes the entries of the ring that pass the search into the rows of the HMI's list.
#pragma once

#include "com_logger_ui.h"
#include "log_viewer/log_filters.h"

namespace vorta
{

using LoggerList = VtComLoggerUILoggerListType;

class LogEntryVisitor final : public Logg::ILogEntryVisitor
{
public:
    /// `rows` is at most `com_logger_rows`.
    LogEntryVisitor(const LogEntryFilter& search, LoggerList& list, unsigned rows)
        : search_(search), list_(list), rows_(rows)
    {}

    bool onEntry(const Logg::ILogEntry& entry) override;
    unsigned filledRows() const { return filled_; }

private:
    const LogEntryFilter& search_;
    LoggerList& list_;
    unsigned rows_;
    unsigned filled_ = 0;
};

void clearRow(LoggerList& list, unsigned row);

} // namespace vorta
