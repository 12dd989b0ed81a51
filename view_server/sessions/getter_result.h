/// One call of a getter that answers later. The component writes the value from its own task into a buffer that nobody
/// else touches until it has reported the end.
#pragma once

#include "replies/call_outcome.h"
#include "replies/component_output.h"
#include "replies/request_result.h"

#include <llvm/ADT/SmallString.h>

namespace vorta::View
{

class GetterResult final : public IResult
{
public:
    GetterResult(Presentation presentation, const DisplayRef& display, llvm::StringRef object,
                 llvm::StringRef method, Parameters parameters)
        : language_(presentation.language), writer_(buffer_, {presentation.unitSystem, language_}, display),
          object_(object), method_(method), parameters_(parameters)
    {}

    CallOutcome& outcome() { return outcome_; }
    IDataSet& value() { return value_; }
    /// Returns the number of bytes that it keeps of what the client has sent.
    size_t keptSize() const { return parameters_.size() + language_.size(); }
    /// Returns the update, when the outcome is known; empty when there is nothing to tell.
    BufferRef update() { return buffer_.data(); }

    bool started() override;
    bool failed(Log::Result reason) override;
    bool completed() override;
    bool aborted() override;

private:
    enum class State
    {
        called,
        started,
        ended,
    };

    template <class Write>
    void write_(Write&& write);
    template <class Write>
    bool end_(Write&& write);

    CallOutcome outcome_;
    State state_ = State::called;
    SendBuffer buffer_{4000};
    llvm::SmallString<10> language_; ///< the client may change its own, or go, before the call ends
    JsonWriter writer_;
    ComponentOutput value_{writer_};
    RequestResult result_{writer_};
    bool hasFailed_ = false; ///< there was no memory for the update
    llvm::SmallString<40> object_;
    llvm::SmallString<40> method_;
    ParameterList parameters_;
};

} // namespace vorta::View
