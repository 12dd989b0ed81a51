/*
 * Keeps the publications of a client and calls their getters in passes that can be split over
 * several steps. begin adds a publisher or initializes the existing one again; end and endAll
 * remove them. next_ marks how far the pass has come. areDue brings it back into range, so it has
 * to return true before each call of publish, which takes the publisher at next_ without a check.
 */
#include "publishing/publications.h"

#include "clock_and_text.h"

#include <algorithm>
#include <mutex>

namespace vorta::View
{
namespace
{

constexpr unsigned long publish_interval = 500; ///< ms between the starts of two passes
/// Of the values that a client got last. Whoever has more begins no further publication; those that go on may grow.
constexpr size_t most_published_bytes = 16 * 1024 * 1024;

} // namespace

long Publications::begin(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                         RequestResult& result)
{
    const auto known = std::find_if(publishers_.begin(), publishers_.end(), [&](const auto& publisher) {
        return publisher->isFor(object, method, parameters);
    });
    if (known != publishers_.end()) {
        // With repeated names, lists of very different sizes are equal.
        const size_t kept = (*known)->parameters().size();
        // Only the surplus needs room: 5 parameters in place of 3 ask for 2 more.
        if (parameters.size() > kept && !quota_.hasRoomFor(parameters.size() - kept))
            return view_status::no_room;
        return (*known)->initialize(parameters, result);
    }
    if (!quota_.hasRoomFor(parameters.size(), publishers_.size()) || publishedSize_() > most_published_bytes)
        return view_status::no_room;
    auto publisher = std::make_unique<Publisher>(registry_, client_, quota_, object, method);
    const long status = publisher->initialize(parameters, result);
    // A new publication that fails at its start is not kept, while one that is begun anew stays in
    // the list whatever its status.
    if (status >= 0)
        publishers_.push_back(std::move(publisher));
    return status;
}

bool Publications::end(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters)
{
    return std::erase_if(publishers_, [&](const auto& publisher) {
               return publisher->isFor(object, method, parameters);
           }) > 0;
}

void Publications::endAll(llvm::StringRef object)
{
    std::erase_if(publishers_, [&](const auto& publisher) { return publisher->object() == object; });
}

bool Publications::areDue()
{
    // A finished pass leaves next_ at the end of the list, and removals can leave it beyond.
    if (next_ >= publishers_.size())
        next_ = 0;
    return !publishers_.empty() && (next_ > 0 || clock_ms() - passStart_ >= publish_interval);
}

bool Publications::publish(RequestResult& result, const StepTime& step,
                           llvm::function_ref<bool(llvm::StringRef object)> isActive)
{
    // Counted from the start, so a pass that takes longer than the interval is followed by the
    // next without a wait.
    if (next_ == 0)
        passStart_ = clock_ms();
    const std::lock_guard lock(registry_.mutex());
    // One publisher is tried even when the time is already over, so each step gets the pass
    // further.
    do {
        Publisher& publisher = *publishers_[next_++];
        // The getter of an inactive object isn't called; what changes meanwhile shows when a later
        // pass compares again.
        if (isActive(publisher.object()) && publisher.check(result)) {
            result.writer().newStream(false);
            return true;
        }
    } while (next_ < publishers_.size() && !step.isOver());
    return false;
}

size_t Publications::publishedSize_() const
{
    size_t size = 0;
    for (const auto& publisher : publishers_)
        size += publisher->publishedSize();
    return size;
}

} // namespace vorta::View
