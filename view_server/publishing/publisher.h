/// One getter that a client has subscribed to, with one set of parameters: the getter is called again and again, and the
/// client gets what has changed. The component hears of it through its setters "__INIT_" and "__EXIT_" + getter.
#pragma once

#include "publishing/diff_writer.h"
#include "registry/object_registry.h"
#include "requests/client_quota.h"

namespace vorta::View
{

class Publisher
{
public:
    Publisher(ServerImpl& server, IClientListener& client, ClientQuota& quota, llvm::StringRef object,
              llvm::StringRef method)
        : server_(server), client_(client), quota_(quota), object_(object), method_(method),
          exitSetter_("__EXIT_")
    {
        exitSetter_ += method;
    }
    ~Publisher() { callSetter_(exitSetter_); }
    Publisher(const Publisher&) = delete;
    Publisher& operator=(const Publisher&) = delete;

    llvm::StringRef object() const { return object_; }
    const ParameterList& parameters() const { return parameters_; }
    size_t publishedSize() const { return last_.size(); }
    bool isFor(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters) const
    {
        return object_ == object && method_ == method && parameters_ == parameters;
    }

    /// Begins, or begins anew: the client gets the whole value. Negative = the getter can't be published.
    long initialize(const ParameterList& parameters, RequestResult& result);
    /// Writes the changes since the last time, or the getter's error. Returns false when there is nothing to tell.
    bool check(RequestResult& result);

private:
    void callSetter_(llvm::StringRef name)
    {
        server_.notifySetter(object_, name, parameters_, client_.session());
    }

    ServerImpl& server_;
    IClientListener& client_;
    ClientQuota& quota_;
    llvm::SmallString<40> object_;
    llvm::SmallString<40> method_;
    llvm::SmallString<47> exitSetter_; ///< ready for the end, which must not need memory
    ParameterList parameters_;
    ClientQuota::Share share_; ///< for the parameters
    PublishedValue last_;
};

} // namespace vorta::View
