/// The part of the ring that the list shows. It follows the newest entry until the HMI's buttons move it away; from
/// then on it stays with the entries that it shows. Whoever calls it holds the ring's lock.
#pragma once

#include "com_logger_ui.h"

namespace vorta
{

class ListWindow
{
public:
    using List = VtComLoggerUILoggerListType;

    /// `overlap` rows stay in view when a page is turned.
    void setSize(int rows, int overlap);
    int rows() const { return rows_; }
    /// Returns the number of entries that are newer than the first row.
    int offset() const { return offset_; }

    void requestRefresh() { refresh_ = true; }
    /// `count` is the number of entries in the ring, here and in the next function.
    void onNewEntry(int count);
    /// Takes the buttons and writes the range. Returns true when the rows have to be written anew.
    bool page(List& list, int count);

private:
    int limited_(int offset, int count) const;
    int takeButtons_(List& list, int count) const;
    void writeRange_(List& list, int count) const;

    int rows_ = 0;
    int overlap_ = 0;
    int offset_ = 0;
    bool refresh_ = true;
};

} // namespace vorta
