/*
 * Copies ring entries into the parallel columns of the HMI's list. The visitor gets the entries
 * one at a time, writes those that pass the search into the next free row and stops the walk once
 * the rows are full.
 */
#include "log_viewer/list_rows.h"

#include "frame/status_outputs.h"
#include "text/text_functions.h"

namespace vorta
{
namespace
{

template <size_t size>
void writeText(char (&field)[size], const char* text)
{
    copyCString(field, text ? text : "", size);
}

void writeRow(LoggerList& list, unsigned row, const Logg::ILogEntry& entry)
{
    const VtComStatusIDType status = decomposeStatus(entry.errorCode());
    writeText(list.Message[row], entry.message());
    writeText(list.Component[row], entry.origin());
    list.StatusID[row] = status.ID;
    list.ErrorNumber[row] = status.Code;
    list.Facility[row] = status.Facility;
    list.Severity[row] = status.Severity;
    list.Time[row] = {uint32_t(entry.epoch()), uint32_t(entry.timeMicroSec())};
}

} // namespace

bool LogEntryVisitor::onEntry(const Logg::ILogEntry& entry)
{
    // With `rows_` at 0 this ends the walk at the first entry.
    if (filled_ == rows_)
        return false;
    if (search_.accepts(entry))
        writeRow(list_, filled_++, entry);
    return true;
}

// A default entry overwrites the columns, so no separate clearing code is needed.
void clearRow(LoggerList& list, unsigned row) { writeRow(list, row, Logg::LogEntry()); }

} // namespace vorta
