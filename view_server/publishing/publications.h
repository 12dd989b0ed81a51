/// All publications of one client. Twice a second a pass calls their getters, in as many steps as it takes.
#pragma once

#include "publishing/publisher.h"
#include "transport/step_time.h"

#include <llvm/ADT/STLExtras.h>
#include <memory>
#include <vector>

namespace vorta::View
{

class Publications
{
public:
    Publications(ServerImpl& registry, IClientListener& client, ClientQuota& quota)
        : registry_(registry), client_(client), quota_(quota)
    {}

    /// Begins a publication, or begins it anew. Returns a status.
    long begin(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
               RequestResult& result);
    /// Returns false when there is no such publication.
    bool end(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters);
    void endAll(llvm::StringRef object);

    /// Returns whether a pass goes on, or is to begin.
    bool areDue();
    /// Goes on with the pass up to the next publication that has something to tell. Returns false when there was none, or
    /// the time is over.
    bool publish(RequestResult& result, const StepTime& step,
                 llvm::function_ref<bool(llvm::StringRef object)> isActive);

private:
    size_t publishedSize_() const;

    ServerImpl& registry_;
    IClientListener& client_;
    ClientQuota& quota_;
    std::vector<std::unique_ptr<Publisher>> publishers_;
    size_t next_ = 0;             ///< in the pass that goes on
    unsigned long passStart_ = 0; ///< ms
};

} // namespace vorta::View
