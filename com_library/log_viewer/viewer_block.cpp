// The block of the log viewer. It checks its inputs, owns the engine, and keeps it until the worker is done with it.

#include "frame/block_object.h"
#include "log_viewer/viewer_engine.h"

#include <algorithm>
#include <cstring>

namespace vorta
{
namespace
{

using State = VtComJobRecord::State;

constexpr unsigned default_buffer_size = 100;

/// Returns what keeps the block from starting, or 0.
long checkInputs(const ViewerBlock& block)
{
    if (!block.UIConnect)
        return vtCOM_ERR_MISSING_UICONNECT;
    return block.VtLink ? linkStatus(*block.VtLink) : 0;
}

void zeroHmiRecord(const ViewerBlock& block)
{
    if (block.UIConnect)
        std::memset(block.UIConnect, 0, sizeof *block.UIConnect);
}

/// Lives from the rise of `Enable` until the block has stopped.
class VtComLoggerUIFB final : public BlockObject
{
public:
    explicit VtComLoggerUIFB(const ViewerBlock& block)
        : BlockObject(&block), engine_(block, block.BufferSize ? block.BufferSize : default_buffer_size,
                                       block.Scope == vtCOM_CONFIG_SCOPE_BRANCH),
          clearLatch_(block.Clear), resetLatch_(block.ErrorReset),
          listSize_(std::min(block.UISetup.LoggerListSize, com_logger_rows)),
          scrollWindow_(std::min<unsigned>(block.UISetup.LoggerScrollWindow, listSize_ - 1)),
          linkAtStart_(block.VtLink)
    {}

    void work(ViewerBlock& block) { engineStarted_ ? run(block) : start(block); }
    /// Returns true when the object has stopped and is freed. Until then it is to be called again.
    bool end()
    {
        if (!engine_.exit())
            return false;
        delete this;
        return true;
    }

private:
    void start(ViewerBlock& block)
    {
        if (const long status = engine_.status() ? engine_.status() : checkInputs(block))
            return showStatus(block, status);
        engineStarted_ = engine_.init(block, listSize_, scrollWindow_);
        if (!engineStarted_)
            return;
        block.Active = true;
        block.Error = false;
        block.StatusID = vtCOM_NO_ERROR; // `Info` still tells what has delayed the start
    }

    void run(ViewerBlock& block)
    {
        if (!block.UIConnect)
            return showStatus(block, vtCOM_ERR_MISSING_UICONNECT);
        if (block.VtLink != linkAtStart_)
            showStatus(block, vtCOM_ERR_VTLINK_CHANGED);
        engine_.cyclic(block);
        if (engine_.status())
            showStatus(block, engine_.status());

        if (rises(block.ErrorReset, resetLatch_)) {
            engine_.reset();
            clearStatus(block);
        }
        if (rises(block.Clear || block.UIConnect->Clear, clearLatch_))
            engine_.clear(block);
    }

    static bool rises(bool input, bool& latch) { return !std::exchange(latch, input) && input; }
    void withdraw() override { engine_.exit(); }

    LoggerUIFunc engine_;
    bool clearLatch_;
    bool resetLatch_;
    bool engineStarted_ = false;
    unsigned listSize_;
    unsigned scrollWindow_;
    const VtComIdentType* linkAtStart_;
};

void becomeIdle(ViewerBlock& block)
{
    block.Internal = {nullptr, State::idle};
    block.Active = false;
    block.Info.CurrentBufferEntries = 0;
    clearStatus(block);
}

void awaitEnable(ViewerBlock& block)
{
    if (!block.Enable)
        return becomeIdle(block);
    if (const long status = checkInputs(block))
        return showStatus(block, status);
    becomeIdle(block);
    if (auto* const forgotten = BlockObject::of<VtComLoggerUIFB>(&block); forgotten && !forgotten->end())
        return; // it still has the name of this instance
    zeroHmiRecord(block);
    auto* const viewer = new VtComLoggerUIFB(block);
    block.Internal = {viewer, State::running};
    viewer->work(block);
}

/// Once the block is stopping, `Enable` no longer counts.
void runOrStop(ViewerBlock& block)
{
    VtComLoggerUIFB* const viewer = BlockObject::inRecordOf<VtComLoggerUIFB>(block);
    if (!viewer)
        return becomeIdle(block);
    if (block.Internal.state == State::running && block.Enable)
        return viewer->work(block);
    block.Internal.state = State::stopping;
    if (!viewer->end())
        return;
    zeroHmiRecord(block);
    becomeIdle(block);
}

void step(ViewerBlock& block)
{
    switch (block.Internal.state) {
    case State::idle: return awaitEnable(block);
    case State::running:
    case State::stopping: return runOrStop(block);
    default: return becomeIdle(block);
    }
}

} // namespace
} // namespace vorta

void VtComLoggerUI(struct VtComLoggerUI* block) { vorta::callGuarded(*block, vorta::step); }
