// The data server as a module: its service, its TCP server and the task that runs it.

#include "life_cycle/library.h"
#include "logging/local_log.h"
#include "logging/log.h"
#include "module/component_module.h"
#include "server/server_service.h"
#include "services/service_cast.h"
#include "tasks/background_task.h"
#include "transport/tcp_server.h"

#include <mutex>

namespace vorta
{
namespace
{

constexpr unsigned short tcp_port = 4213;
constexpr unsigned short task_priority = 55;
constexpr unsigned long task_size = 0x4000;
constexpr long step_time = 10'000; ///< µs
constexpr long exit_pause = 1'000; ///< µs
constexpr long server_ended_event = static_cast<long>(0xC09003F2);

/// Serves the clients step by step.
class TcpServer final : public KQ::Core::Runnable
{
public:
    explicit TcpServer(View::IEventListener& listener) : server_(tcp_port, listener) {}

    void run() override
    {
        while (step_() >= 0)
            KQ::Core::SleepUsecs(step_time);
        Log::event(server_ended_event, "vortaServer").send();
    }

    /// Held while a step goes on. Whoever ends the task holds it, so that no lock of the step stays taken.
    KQ::Core::Mutex& stepMutex() { return stepMutex_; }

private:
    int step_()
    {
        const std::lock_guard lock(stepMutex_);
        return server_.listen();
    }

    KQ::Core::Mutex stepMutex_;
    View::Server server_;
};

LocalLog log("$hxlogconn", 1);
View::DisplayRef displayRef(instance_name::display);
View::ServerService* pViewService = nullptr;
std::unique_ptr<TcpServer> pServer;
std::unique_ptr<KQ::Core::BackgroundTask> pIdleTask;

void initialize(IComService*, IService* libraryService)
{
    displayRef.open();
    pViewService = new View::ServerService(displayRef);
    XpIfl::Pointer<IService> service(pViewService);
    GetServiceRegistry()->registerService(service, libraryService);

    pServer = std::make_unique<TcpServer>(pViewService->server());
    pIdleTask = std::make_unique<KQ::Core::BackgroundTask>("VtServer", task_priority, task_size, task_size,
                                                           pServer.get());
    pIdleTask->start();
}

void stopServer()
{
    if (!pServer)
        return;
    {
        const std::lock_guard betweenSteps(pServer->stepMutex());
        pIdleTask.reset();
    }
    pServer.reset();
}

void withdrawService()
{
    XpIfl::Pointer<IService> service = serviceCast<IService>(
        GetServiceRegistry()->findService(instance_name::view_server, classification::service));
    if (service)
        GetServiceRegistry()->unregisterService(service);
}

/// Returns false when a component still holds the service.
bool exit(IComService*)
{
    stopServer();
    displayRef.close();
    withdrawService();
    if (pViewService && pViewService->remove() > 0) {
        KQ::Core::SleepUsecs(exit_pause); // let others release it
        return false;
    }
    pViewService = nullptr;
    return true;
}

} // namespace
} // namespace vorta

extern "C" int32_t lib_init(int32_t phase)
{
    vorta::Log::redirect(vorta::log);
    vorta::VtLibrary::init(phase, "VtServer", vorta::initialize);
    return 0;
}

extern "C" int32_t libraryExit(int32_t phase)
{
    vorta::VtLibrary::exit(phase, vorta::exit);
    return 0;
}

const ModuleDescription platform_module_description = vorta::componentModule("VtServer");
PLATFORM_MODULE_ENTRIES(lib_init, libraryExit)
