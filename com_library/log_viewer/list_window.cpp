#include "log_viewer/list_window.h"

#include <algorithm>
#include <utility>

namespace vorta
{

void ListWindow::setSize(int rows, int overlap)
{
    rows_ = rows;
    overlap_ = overlap;
}

/// Even when the window stays with its entries, the oldest of them may have left the ring.
void ListWindow::onNewEntry(int count)
{
    if (offset_ > 0)
        offset_ = limited_(offset_ + 1, count);
    refresh_ = true;
}

bool ListWindow::page(List& list, int count)
{
    const int wanted = takeButtons_(list, count);
    if (wanted == offset_ && !refresh_)
        return false;
    offset_ = limited_(wanted, count);
    refresh_ = false;
    writeRange_(list, count);
    return true;
}

int ListWindow::limited_(int offset, int count) const
{
    return std::clamp(offset, 0, std::max(count - rows_, 0));
}

/// Returns the offset that the buttons ask for, which may lie outside the ring.
int ListWindow::takeButtons_(List& list, int count) const
{
    const int page = rows_ - overlap_;
    const int oldest = count - rows_;
    int offset = offset_;
    if (std::exchange(list.PageUp, false) && offset > 0)
        offset -= page;
    if (std::exchange(list.StepUp, false) && offset > 0)
        offset -= 1;
    if (std::exchange(list.PageDown, false) && offset < oldest)
        offset += page;
    if (std::exchange(list.StepDown, false) && offset < oldest)
        offset += 1;
    return offset;
}

void ListWindow::writeRange_(List& list, int count) const
{
    const auto percent = [count](int entries) { return float(100.0 * entries / count); };
    const int upToFirstRow = count - offset_;
    list.RangeStart = upToFirstRow > rows_ ? percent(upToFirstRow - rows_) : 0;
    list.RangeEnd = offset_ > 0 ? percent(upToFirstRow) : 100;
}

} // namespace vorta
