/// The protocol on one connection: answers a client's requests and keeps what the client has subscribed to. All of it
/// runs in the server's task, except `stop` and the reports of components. What `stop` touches is guarded by the
/// registry's mutex.
#pragma once

#include "publishing/publications.h"
#include "replies/call_outcome.h"
#include "requests/request_dispatch.h"
#include "sessions/getter_result.h"
#include "json/json_parser.h"

#include <atomic>

namespace vorta::View
{

class Session final : public ISession, public IClientListener
{
public:
    Session(ServerImpl& registry, DisplayRef& display);
    ~Session() override;

    // What getters and setters may ask.
    llvm::StringRef language() override { return language_; }
    llvm::StringRef user() override { return user_; }
    int unitSystem() override { return unitSystem_; }
    bool inRole(llvm::StringRef role) override;

    // What the TCP server calls.
    BufferRef onData(BufferRef& received, ISendBuffer& out, const StepTime& step) override;
    BufferRef onCyclic(ISendBuffer& out, const StepTime& step) override;
    ISession& session() override { return *this; }
    // What the registry calls.
    void stop(llvm::StringRef object) override;
    std::pair<IResult*, IDataSet*> getAsyncResult(llvm::StringRef object, llvm::StringRef method,
                                                  Parameters parameters) override;

    // What requests do.
    void setLanguage(llvm::StringRef language) { language_ = language; }
    void setUser(llvm::StringRef user) { user_ = user; }
    /// "metric", "imperial" or "imperial-us"; anything else is metric.
    void setUnitsystem(llvm::StringRef name);
    /// Replies, and tells whether the object is there.
    void subscribe(llvm::StringRef object, RequestResult& result);
    /// Returns false when the client has not subscribed to it.
    bool unsubscribe(llvm::StringRef object);
    // The next three return a status, those of `view_status` among them.
    long callGetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                    IDataSet& out);
    long callSetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                    IDataGet& data);
    long publishGetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                       RequestResult& result);
    /// Returns false when there is no such publication.
    bool unpublishGetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters);

private:
    struct ObjectInfo
    {
        std::string name;
        bool active; ///< registered, as far as the client knows
    };
    /// A setter that answers later.
    struct ResultInfo
    {
        std::unique_ptr<SetterResult> result;
        ParameterList parameters;
        ClientQuota::Share share; ///< for the parameters
        llvm::SmallString<40> object;
        llvm::SmallString<40> method;
    };
    struct GetterCall
    {
        std::unique_ptr<GetterResult> result;
        ClientQuota::Share share;
        bool sent;
    };

    // Requests.
    BufferRef handleMessage_(BufferRef messages, RequestResult& result);
    Presentation presentation_() const { return {unitSystem_, language_}; }

    // Objects.
    ObjectInfo* getActiveObject_(llvm::StringRef object);
    bool isActive_(llvm::StringRef object);
    void initObject_(ObjectInfo& object, RequestResult& result);
    bool checkInactiveObjects_(ISendBuffer& out, const StepTime& step);

    // Calls that answer later.
    bool handleAsyncResults_(ISendBuffer& out);
    void sendAsyncResult_(ISendBuffer& out, const ResultInfo& info);
    BufferRef handleAsyncGetters_();

    bool publish_(ISendBuffer& out, const StepTime& step);

    ServerImpl& registry_;
    DisplayRef& display_;
    llvm::SmallVector<ObjectInfo, 4> subscribedObjects_;
    std::atomic<unsigned> inactiveCount_ = 0; ///< of them

    llvm::SmallString<10> language_;
    llvm::SmallString<40> user_;
    int unitSystem_ = static_cast<int>(unit_system::metric);
    BaseRequestHandler requests_;

    ClientQuota quota_;
    llvm::SmallVector<ResultInfo, 4> pendingSetters_;
    std::unique_ptr<SetterResult> spareResult_; ///< most setters answer at once
    llvm::SmallVector<GetterCall, 4> asyncGetters_;
    Publications publications_{registry_, *this, quota_};

    ParserRoom parserRoom_;
};

} // namespace vorta::View
