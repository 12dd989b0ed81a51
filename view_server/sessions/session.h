/// The protocol on one connection: answers a client's requests and keeps what the client has subscribed to. All of it
/// runs in the server's task, except `stop` and the reports of components. What `stop` touches is guarded by the
/// registry's mutex.
#pragma once

#include "publishing/publisher.h"
#include "replies/call_outcome.h"
#include "requests/request_dispatch.h"
#include "sessions/getter_result.h"
#include "json/json_parser.h"

#include <atomic>
#include <llvm/ADT/STLExtras.h>
#include <vector>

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
    BufferRef onData(BufferRef& received, ISendBuffer& out) override;
    BufferRef onCyclic(ISendBuffer& out) override;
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
        llvm::SmallString<40> object;
        llvm::SmallString<40> method;
    };
    struct GetterCall
    {
        std::unique_ptr<GetterResult> result;
        bool sent;
    };

    // Requests.
    BufferRef handleMessage_(BufferRef messages, RequestResult& result);
    Presentation presentation_() const { return {unitSystem_, language_}; }

    // Objects.
    ObjectInfo* getActiveObject_(llvm::StringRef object);
    bool isActive_(llvm::StringRef object);
    void initObject_(ObjectInfo& object, RequestResult& result);
    bool checkInactiveObjects_(ISendBuffer& out);

    // Calls that answer later.
    /// Returns whether the session may keep so many more bytes of what the client has sent.
    bool hasRoomFor_(size_t bytes) const;
    bool mayKeep_(size_t ofThisKind, size_t bytes) const;
    bool handleAsyncResults_(ISendBuffer& out);
    void sendAsyncResult_(ISendBuffer& out, const ResultInfo& info);
    BufferRef handleAsyncGetters_();

    // Publications.
    BufferRef doPublish_(ISendBuffer& out);
    bool isPassDue_();
    long publish_(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                  RequestResult& result);
    bool removePublishers_(llvm::function_ref<bool(const Publisher&)> condition);

    ServerImpl& registry_;
    DisplayRef& display_;
    llvm::SmallVector<ObjectInfo, 4> subscribedObjects_;
    std::atomic<unsigned> inactiveCount_ = 0; ///< of them

    llvm::SmallString<10> language_;
    llvm::SmallString<40> user_;
    int unitSystem_ = static_cast<int>(unit_system::metric);
    BaseRequestHandler requests_;

    llvm::SmallVector<ResultInfo, 4> pendingSetters_;
    std::unique_ptr<SetterResult> spareResult_; ///< most setters answer at once
    llvm::SmallVector<GetterCall, 4> asyncGetters_;

    static constexpr unsigned long publishInterval = 500; ///< ms between the starts of two passes
    std::vector<std::unique_ptr<Publisher>> publishers_;
    unsigned publishIndex_ = 0;   ///< the next one in the pass that goes on
    unsigned long passStart_ = 0; ///< ms
    bool passHasEnded_ = false;   ///< with output, so that the server asks again at once

    ParserRoom parserRoom_;
};

} // namespace vorta::View
