/*
 * Takes a module through its start and its end as the loader asks, with one state object behind
 * the static functions of `VtLibrary`. The start stores the name, installs the terminate handler,
 * announces the version and registers the module's service before the callback runs. The end
 * begins with the callback, goes on with the package service and then runs the exit handlers. The
 * module's tables have to be registered before the start, because the version entry and the
 * service take them from the state object.
 */
#include "life_cycle/library.h"

#include "clock_and_text.h"
#include "life_cycle/exit_handlers.h"
#include "life_cycle/library_implementation.h"
#include "life_cycle/terminate_handler.h"
#include "logging/log.h"
#include "modules.h"
#include "runtime/runtime_queries.h"
#include "services/service_cast.h"
#include "small_services.h"
#include "text/text_functions.h"

#include <exception>
#include <string_view>

namespace vorta
{
namespace
{

constexpr long no_com_service = static_cast<long>(0xC09003E8);
constexpr long argument_missing = static_cast<long>(0xC09003EF);
constexpr long faceplate_refused_event = static_cast<long>(0xC09003FA);
constexpr unsigned long exit_time_limit = 5'000'000; ///< µs

/// How the packages of this system announce their version.
struct Package
{
    std::string_view name;
    long version_event;
    const char* origin;
};
// The name must equal the package name in the module's tables. For a package that isn't listed,
// the library details go to the log instead.
constexpr Package packages[] = {
    {"vortaServices", 0x40900407, "$vorta"},
    {"vorta", 0x40900407, "$vorta"},
    {"vortaLegacy", 0x4090040F, "$vorta"},
    {"vortaControl", 0x40900410, "$control"},
};

const Package* findPackage(std::string_view name)
{
    for (const Package& package : packages)
        if (package.name == name)
            return &package;
    return nullptr;
}

/// Looked up once. The service outlives the module, so no reference is kept.
ITechnologyPackageService* tpService()
{
    // A failed lookup is remembered too: NULL then stays for the life of the module.
    static ITechnologyPackageService* const service =
        findService<ITechnologyPackageService>(vortaCom::get(), instance_name::packages).get();
    return service;
}

/// "5.24.3" from the bytes 0x52 and 0x43.
std::string moduleVersion(const char* moduleName)
{
    uint32_t module = 0;
    moFindByName(moduleName, 1, 0, &module);
    moAttach(module);
    const uint8_t version = moGetVersion(module);
    const uint8_t revision = moGetRevision(module);
    moDetach(module);
    const auto digit = [](int value) { return static_cast<char>('0' + value); };
    return {digit(version >> 4), '.', digit(version & 15), digit(revision >> 4), '.', digit(revision & 15)};
}

/// Asks without a pause: whoever has to wait for others sleeps in the callback.
void waitForExit(VtLibrary::ExitCallback exit, IComService* com)
{
    const unsigned long start = KQ::Core::GetUsecCounter();
    // The callback runs at least once, and the time is looked at only after it has returned false.
    // A callback that sleeps can therefore overrun the limit by the length of its last call.
    while (!exit(com) && KQ::Core::GetUsecCounter() - start <= exit_time_limit) {}
}

// Needs no constructor at run time. `registerLibraryInfo` stores its pointer here while the
// module's static objects are still being built, and a later construction would wipe it out.
constinit Internal::VtLibraryImpl singleton;

} // namespace

namespace Internal
{

VtLibraryImpl& librarySingleton() { return singleton; }

long VtLibraryImpl::init(long phase, const char* libraryName, VtLibrary::InitCallback initialize)
{
    if (!libraryName)
        return argument_missing;
    // In service mode nothing is stored or registered, yet the caller gets a success.
    if (KQ::Core::IsServiceMode())
        return 0;
    // Stored before the handler is installed, because `terminateLibHandler` puts this name into
    // its text.
    name_ = libraryName;
    if (phase == loader_phase::prepare || phase == loader_phase::everything)
        std::set_terminate(terminateLibHandler);
    if (phase == loader_phase::start || phase == loader_phase::everything)
        initialize_(libraryName, initialize);
    return 0;
}

void VtLibraryImpl::initialize_(const char* libraryName, VtLibrary::InitCallback initialize)
{
    writeVersionToLog_();
    // The service object is built even without a communication service. It is then just not
    // registered, and the callback gets NULL for `com`.
    service_.emplace(libraryName, info_);
    IComService* com = vortaCom::tryGet();
    if (com) {
        XpIfl::Pointer<IService> service(&*service_);
        com->registerService(service, nullptr);
    }
    if (initialize)
        initialize(com, &*service_);
}

void VtLibraryImpl::writeVersionToLog_() const
{
    if (!info_)
        return;
    const Package* package = findPackage(info_->tpName());
    if (!package)
        return writeLibraryDetails_();
    ITechnologyPackageService* service = tpService();
    if (!service)
        return;
    service->registerPackage(info_->tpName(), info_->tpVersion(), package->version_event, package->origin);
    if (service->registerLibrary(info_->tpName(), libraryName_(), info_->version()) < 0)
        writeLibraryDetails_();
}

// Callers must have checked `info_`, which is used here without a test. The text may grow past 256
// characters, but `Log::debug` cuts it to 255.
void VtLibraryImpl::writeLibraryDetails_() const
{
    llvm::SmallString<256> text;
    const auto add = [&text](llvm::StringRef name, llvm::StringRef value) {
        text += "<";
        text += name;
        text += ":";
        text += value;
        text += ">";
    };
    add("Version", moduleVersion(libraryName_()));
    for (unsigned long i = 0; i < info_->propertyCount(); ++i)
        add(info_->property(i).name(), info_->property(i).value());
    Log::debug(libraryName_(), "%s", text.c_str());
}

long VtLibraryImpl::exit(long phase, VtLibrary::ExitCallback exit)
{
    if (phase == loader_phase::none)
        return 0;
    IComService* com = vortaCom::tryGetSafe();
    // The callback comes first, while the module's service, its static objects and its log are all
    // still there.
    if (exit)
        waitForExit(exit, com);
    if (info_ && com)
        if (ITechnologyPackageService* service = tpService())
            service->unregisterLibrary(libraryName_());
    // Ends the logger along with the other static objects: what the module logs after this is
    // dropped.
    vorta_finalize();
    if (service_ && com) {
        XpIfl::Pointer<IService> service(&*service_);
        com->unregisterService(service);
    }
    if (service_)
        service_->remove();
    return 0;
}

long VtLibraryImpl::faceplateInit(long phase, const char* name, const char* text)
{
    if (!name || !text)
        return argument_missing;
    // Each of these phases is a new try until one has reached the faceplate service. If that is
    // missing at `prepare` (0), the call returns 0 and `start` (1) asks again.
    if (faceplateDone_ ||
        (phase != loader_phase::prepare && phase != loader_phase::start && phase != loader_phase::everything))
        return 0;
    IComService* com = vortaCom::tryGet();
    if (!com)
        return no_com_service;
    const auto faceplates = findService<IFaceplateService>(com, instance_name::faceplates);
    if (!faceplates)
        return 0;
    if (const long status = faceplates->registerFaceplate(name, text); status < 0)
        Log::event(status, faceplate_refused_event, libraryName_()).send();
    // Also set after a refusal: that is logged once and not tried again.
    faceplateDone_ = true;
    return 0;
}

const char* VtLibraryImpl::libraryName_() const
{
    if (name_)
        return name_;
    // Before `init` has stored a name, the one from the tables serves, and without tables a fixed
    // text, so callers need no test for NULL.
    return info_ ? info_->name() : "vorta.Library";
}

} // namespace Internal

long VtLibrary::init(long phase, const char* libraryName)
{
    return singleton.init(phase, libraryName, nullptr);
}

long VtLibrary::init(long phase, const char* libraryName, InitCallback initialize)
{
    return singleton.init(phase, libraryName, initialize);
}

long VtLibrary::init(long phase, const char* libraryName, InitCallback initialize, bool (*)())
{
    return singleton.init(phase, libraryName, initialize);
}

long VtLibrary::exit(long phase) { return singleton.exit(phase, nullptr); }
long VtLibrary::exit(long phase, ExitCallback exit) { return singleton.exit(phase, exit); }

long VtLibrary::initFaceplate(long phase, const char* name, const char* text)
{
    return singleton.faceplateInit(phase, name, text);
}

ILibraryService* VtLibrary::getHandle() { return singleton.service(); }
VtLibraryInfo* VtLibrary::getInfo() { return singleton.info(); }
const char* VtLibrary::getName() { return singleton.libraryName_(); }

long VtLibrary::incrementReferenceCount()
{
    ILibraryService* service = singleton.service();
    return service ? service->acquire() : -1;
}

long VtLibrary::decrementReferenceCount()
{
    ILibraryService* service = singleton.service();
    return service ? service->release() : -1;
}

} // namespace vorta
