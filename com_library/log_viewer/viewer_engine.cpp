/*
 * Drives a viewer from the repeated calls of its block, with a start job and a search job that the
 * worker executes. init queues the start and is repeated until the result is in. After that,
 * cyclic either waits for a running search or shows its outcome, takes a changed text and pages
 * the list. New events reach the window through onNewLogEvent, so the block's task takes the
 * ring's mutex before it touches the window. Both jobs use this object, which is why exit refuses
 * to finish while one of them runs.
 */
#include "log_viewer/viewer_engine.h"

#include "frame/field_text.h"
#include "log_viewer/viewer_registration.h"
#include "services/service_cast.h"

#include <mutex>

namespace vorta
{

// ---- start and end

LoggerUIFunc::LoggerUIFunc(const ViewerBlock& inst, unsigned bufferSize, bool scopeBranch)
    : eventFilter_(getOptionalVtLink(inst.VtLink), scopeBranch, fieldText(inst.EntryFilter)),
      eventLogger_(bufferSize, &eventFilter_, this)
{}

// The event service was given the ring by reference, so the ring is unsubscribed here, before the
// members are destroyed.
LoggerUIFunc::~LoggerUIFunc()
{
    if (events_)
        events_->unsubscribe(eventLogger_);
}

bool LoggerUIFunc::init(const ViewerBlock& inst, unsigned listSize, unsigned scrollWindow)
{
    // Only the first call, or one after a refused start, gets in here. The window gets its size
    // before the job is queued, and so before the ring is subscribed.
    if (!startJob_.isRunning() && !startJob_.isDone()) {
        window_.setSize(listSize, scrollWindow);
        queueStart_(inst);
    }
    if (!startJob_.isDone())
        return false;
    status_ = startJob_.result();
    return status_ == vtCOM_NO_ERROR;
}

/// A start that the worker refuses is tried again in the next call.
void LoggerUIFunc::queueStart_(const ViewerBlock& inst)
{
    IComService* const com = vortaCom::tryGet();
    status_ = com ? eventFilter_.parseStatus() : long(vtCOM_ERR_ACTIVATION);
    if (status_)
        return;
    // The worker reads these members later, in start_. The link is copied, so a change of the
    // user's record meanwhile does not reach the job.
    blockInstance_ = &inst;
    link_ = inst.VtLink ? std::optional(*inst.VtLink) : std::nullopt;
    startJob_.start(com, [this](IComService& worker) { return worker.executeAsync(this, nullptr, 0, 0); });
}

long LoggerUIFunc::execute()
{
    // finish comes last: once the job counts as done, the block's task may go on to exit and free
    // this object, so no member may be used after it.
    startJob_.finish(guarded([this] { return start_(); }));
    return 0;
}

long LoggerUIFunc::start_()
{
    // The name comes first because both the component and the faceplate connection are entered
    // under it. A missing component or event service does not fail the start.
    IComService* const com = vortaCom::tryGet();
    createRegParName(com, instanceName_, reinterpret_cast<uintptr_t>(blockInstance_));
    registry_ = addInstanceRegistry(com, getParentRegistry(com, link_ ? &*link_ : nullptr), instanceName_);
    addFaceplateConnection(instanceName_, blockInstance_);
    events_ = findService<IEventService>(com, instance_name::events);
    if (events_)
        events_->subscribe(eventLogger_);
    return vtCOM_NO_ERROR;
}

bool LoggerUIFunc::exit()
{
    if (startJob_.isRunning() || searchJob_.isRunning())
        return false;
    removeFaceplateConnection(instanceName_);
    // The pointer is emptied before the deletion, so a repeated call does not ask for the same
    // deletion twice.
    return !registry_ || deleteInstanceRegistry(std::exchange(registry_, nullptr));
}

void LoggerUIFunc::reset()
{
    searchStatus_ = 0;
    status_ = 0;
}

// ---- every cycle

void LoggerUIFunc::cyclic(ViewerBlock& inst)
{
    VtComLoggerUIConnectType& hmi = *inst.UIConnect;
    if (search_ == Search::searching) {
        takeSearchResult_();
    } else {
        // The outcome goes first, since a new text sets search_ to wanted and would overwrite it.
        // For a text that parses: one call queues it and shows REFRESH, a later one takes the
        // result, and the call after that shows IDLE and fills the list again.
        showSearchOutcome_(hmi);
        takeSearchText_(hmi);
        if (search_ == Search::wanted)
            queueSearch_();
        else if (!searchStatus_)
            page_(hmi.List);
    }
    if (search_ == Search::wanted || search_ == Search::searching)
        hmi.Status = vtCOM_LOGGERUI_REFRESH;
    inst.Info.CurrentBufferEntries = uint16_t(eventLogger_.count());
}

// ---- the search

void LoggerUIFunc::takeSearchText_(const VtComLoggerUIConnectType& hmi)
{
    const llvm::StringRef text = fieldText(hmi.SearchFilter);
    // An unchanged text is not parsed again, even if it has failed. The HMI has to change it to
    // start another search.
    if (text == entryFilter_.filterText())
        return;
    entryFilter_.setFilterText(text);
    searchStatus_ = 0;
    search_ = Search::wanted;
}

void LoggerUIFunc::queueSearch_()
{
    const auto handOver = [this](IComService& com) {
        return com.executeAsync(&entryFilter_, &searchJob_, 0, 0);
    };
    // A negative result means that the job was not taken. search_ then stays at wanted, and the
    // next cyclic offers it again.
    if (searchJob_.start(vortaCom::tryGet(), handOver) >= 0)
        search_ = Search::searching;
}

void LoggerUIFunc::takeSearchResult_()
{
    if (!searchJob_.isDone())
        return;
    searchStatus_ = searchJob_.result();
    search_ = searchStatus_ ? Search::failed : Search::done;
    if (searchStatus_ == vtCOM_ERR_ACTIVATION) // no memory: that is not the fault of the text
        status_ = searchStatus_;
}

void LoggerUIFunc::showSearchOutcome_(VtComLoggerUIConnectType& hmi)
{
    if (search_ == Search::done) {
        hmi.Status = vtCOM_LOGGERUI_IDLE;
        emptyList_(hmi.List);
        const std::lock_guard lock(eventLogger_.mutex());
        // The list has just been emptied, so it must be filled again even if neither the position
        // nor the ring has changed.
        window_.requestRefresh();
        search_ = Search::none;
    } else if (search_ == Search::failed) {
        hmi.Status = vtCOM_LOGGERUI_ERROR;
        emptyList_(hmi.List);
        search_ = Search::none;
    }
}

// ---- the list

void LoggerUIFunc::onNewLogEvent() { window_.onNewEntry(eventLogger_.count()); }

void LoggerUIFunc::page_(LoggerList& list)
{
    // The lock is held until the rows are written, so the count, the offset and the entries belong
    // to the same state of the ring.
    const std::lock_guard lock(eventLogger_.mutex());
    if (window_.page(list, eventLogger_.count()))
        refreshList_(list);
}

void LoggerUIFunc::refreshList_(LoggerList& list)
{
    LogEntryVisitor rows(entryFilter_, list, window_.rows());
    eventLogger_.iterEntries(window_.offset(), rows);
    // Clears only rows left over from the last refresh: with 12 rows filled before and 5 now, rows
    // 5 to 11 are cleared.
    for (unsigned row = rows.filledRows(); row < filledRows_; ++row)
        clearRow(list, row);
    filledRows_ = rows.filledRows();
}

void LoggerUIFunc::emptyList_(LoggerList& list)
{
    list = {};
    filledRows_ = 0;
}

void LoggerUIFunc::clear(ViewerBlock& inst)
{
    emptyList_(inst.UIConnect->List);
    const std::lock_guard lock(eventLogger_.mutex());
    eventLogger_.clear();
    window_.requestRefresh();
}

} // namespace vorta
