/// The engine of one enabled log viewer. Three tasks meet here:
///
/// - the block's task calls everything but `execute` and `onNewLogEvent`;
/// - the worker does the start and parses search texts. While it has such a job, the block leaves alone what the job
///   works on;
/// - the event service fills the ring. The ring's lock also guards the window.
#pragma once

#include "com_logger_ui.h"
#include "frame/async_result.h"
#include "log_viewer/list_rows.h"
#include "log_viewer/list_window.h"

namespace vorta
{

using ViewerBlock = struct VtComLoggerUI;

class LoggerUIFunc final : public Logg::ILogEventListener, public IFunction
{
public:
    /// Parses the block's `EntryFilter` and allocates the ring.
    LoggerUIFunc(const ViewerBlock& inst, unsigned bufferSize, bool scopeBranch);
    /// The engine may be destroyed only after `exit` has returned true, or when the module ends.
    ~LoggerUIFunc() override;

    /// Hands the start to the worker. To be called until it returns true, or until there is a `status`.
    bool init(const ViewerBlock& inst, unsigned listSize, unsigned scrollWindow);
    /// Follows the search and pages the list. The block must have a `UIConnect`, here and in `clear`.
    void cyclic(ViewerBlock& inst);
    void clear(ViewerBlock& inst);
    /// Forgets the errors.
    void reset();
    /// Takes back what the start has registered. To be called until it returns true.
    bool exit();

    /// Returns the error that the block has to show, or 0.
    long status() const { return status_; }

    long execute() override;
    void onNewLogEvent() override;

private:
    enum class Search
    {
        none,
        wanted,    ///< there is a new text, and the worker has not yet taken the job
        searching, ///< the filter belongs to the worker
        done,      ///< this outcome and the next are shown in the call after the one that has seen them
        failed,
    };

    void queueStart_(const ViewerBlock& inst);
    long start_();
    void showSearchOutcome_(VtComLoggerUIConnectType& hmi);
    void takeSearchText_(const VtComLoggerUIConnectType& hmi);
    void queueSearch_();
    void takeSearchResult_();
    void page_(LoggerList& list);
    void refreshList_(LoggerList& list);
    void emptyList_(LoggerList& list);

    long status_ = 0;

    // The start.
    WorkerJob startJob_;
    const ViewerBlock* blockInstance_ = nullptr; ///< only its address is used
    std::optional<VtComIdentType> link_;
    std::string instanceName_;
    Component registry_;                   ///< the viewer's own component, never the linked one
    XpIfl::Pointer<IEventService> events_; ///< where the ring is subscribed

    // The ring and the list.
    LogEventFilter eventFilter_;
    Logg::EventLogger eventLogger_;
    ListWindow window_;
    unsigned filledRows_ = 0;

    // The search.
    LogEntryFilter entryFilter_;
    ReportedJob searchJob_;
    Search search_ = Search::none;
    long searchStatus_ = 0; ///< status of a search that has failed; meanwhile the list stays empty
};

} // namespace vorta
