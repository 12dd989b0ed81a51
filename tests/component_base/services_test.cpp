// Services, the references that follow them, and links to components.

#include "bench/controller.h"
#include "life_cycle/library.h"
#include "services/component_link.h"
#include "services/service_cast.h"
#include "services/service_object.h"
#include "services/weak_service_ref.h"

#include <gtest/gtest.h>

using namespace bench;
using vorta::IDisplayService;
using vorta::IRegistry;

namespace
{

// A small service stands in the centre: the tests count its references, register it, look it up by
// name and interface, and hand it to a reference that expects another interface. The simulated
// controller removes and restores its own services by name, which shows how a weak reference
// follows them. Links to components and the answers of the library before a module has started
// come last. The flag is global so that it can still be read when the service is gone.
bool deleted = false;

// The constructor clears the flag, so it speaks of the service made last.
class SampleService final : public vorta::ServiceBase<vorta::ILibraryService>
{
public:
    SampleService() : ServiceBase("Sample") { deleted = false; }
    ~SampleService() override { deleted = true; }
    void gcovFlush() override {}
    bool reinitialize() override { return true; }
};

// Release answers the count that is left, so taking one reference and giving it back reads the
// count without changing it.
long references_of(const XpIfl::Pointer<IRegistry>& registry)
{
    registry->acquire();
    return registry->release();
}

TEST(Service, IsDeletedByRemoveAlone)
{
    auto* service = new SampleService;
    EXPECT_EQ(service->acquire(), 1);
    EXPECT_EQ(service->remove(), 1);
    // The count falls to 0 and the object stays. Only the remove() that finds no reference deletes
    // it, after which the pointer must not be used.
    EXPECT_EQ(service->release(), 0);
    EXPECT_FALSE(deleted);
    EXPECT_EQ(service->remove(), 0);
    EXPECT_TRUE(deleted);
}

TEST(Service, NamesItsInterfacesByBothWords)
{
    SampleService service;
    EXPECT_TRUE(service.hasInterface({0x00300001, 0xB90F1381}));
    EXPECT_TRUE(service.hasInterface({0x00300001, 0x3875EB8C}));
    // The second word is one that was just accepted, so it is the first word that makes the
    // difference.
    EXPECT_FALSE(service.hasInterface({0x00300002, 0x3875EB8C}));
}

TEST(Service, HoldsTheRegistryThatOwnsIt)
{
    Controller plc;
    const auto first = plc.framework().component("first");
    const auto second = plc.framework().component("second");
    const long before = references_of(first);
    {
        SampleService service;
        service.onRegistration(first.get());
        // The same registry again takes no second reference. Another registry releases the one
        // before, and the destructor releases the last.
        service.onRegistration(first.get());
        EXPECT_EQ(references_of(first), before + 1);
        service.onRegistration(second.get());
        EXPECT_EQ(references_of(first), before);
        EXPECT_EQ(references_of(second), before + 1);
    }
    EXPECT_EQ(references_of(second), before);
}

TEST(Service, IsFoundWhileItIsRegistered)
{
    Controller plc;
    vorta::IComService* com = vorta::vortaCom::tryGet();
    ASSERT_TRUE(com);
    SampleService service;
    // A counted pointer may hold an object on the stack, because a count of 0 does not delete a
    // service.
    XpIfl::Pointer<vorta::IService> pointer(&service);
    EXPECT_EQ(GetServiceRegistry()->registerService(pointer, nullptr), 0);
    EXPECT_LT(com->registerService(pointer, nullptr), 0); // the name is taken
    EXPECT_EQ(vorta::findService<vorta::ILibraryService>(com, "Sample").get(), &service);
    // The name fits but the interface does not, so the lookup finds nothing.
    EXPECT_FALSE(vorta::findService<IDisplayService>(com, "Sample"));
    EXPECT_EQ(com->unregisterService(pointer), 0);
    EXPECT_FALSE(vorta::findService<vorta::ILibraryService>(com, "Sample"));
    pointer = nullptr;
    // An answer of 1 means that the count was 0 before, so the registry and the pointers have let
    // go.
    EXPECT_EQ(service.acquire(), 1); // nobody holds it any more
}

TEST(ServiceReference, FollowsItsService)
{
    Controller plc;
    vorta::IComService* com = vorta::vortaCom::tryGetSafe();
    vorta::WeakServiceRef<IDisplayService, vorta::TryUnregister> display;
    EXPECT_FALSE(display.get());
    plc.framework().remove("vorta.Com.Display");
    // Binding fails while the service is away, and the test binds again once it is back.
    EXPECT_LT(com->bindService("vorta.Com.Display", 0x00300001, display), 0);
    plc.framework().restore("vorta.Com.Display");
    EXPECT_EQ(com->bindService("vorta.Com.Display", 0x00300001, display), 0);
    EXPECT_TRUE(display.get());

    plc.framework().remove("vorta.Com.Text"); // another one
    EXPECT_TRUE(display.get());
    plc.framework().remove("vorta.Com.Display");
    EXPECT_FALSE(display.get());
    plc.framework().restore("vorta.Com.Text");
    EXPECT_FALSE(display.get());
    plc.framework().restore("vorta.Com.Display");
    // This time no new binding is needed: a reference that was bound once is filled again when its
    // own service returns, and the other service had no effect on it.
    EXPECT_TRUE(display.get());

    SampleService other;
    other.acquire();
    display.assign(&other); // serves another interface
    EXPECT_FALSE(display.get());
}

TEST(ComponentLink, IsCheckedBeforeItIsFollowed)
{
    Controller plc;
    constexpr uint32_t mask = 0x5A5A5A5A;
    struct Case
    {
        unsigned long link[2];
        unsigned long status;
    };
    // The second word has to be the first one combined with the mask by exclusive or, and this is
    // checked first: 0 and 0 do not match and give 0xC0910005. 0 and the mask do match, but the
    // address 0 is too low, as 1000 is, and gives 0xC0910003.
    for (const Case& tried :
         {Case{{5000, 5000 ^ mask}, 0}, Case{{1000, 1000 ^ mask}, 0xC0910003}, Case{{5000, 5000}, 0xC0910005},
          Case{{0, 0}, 0xC0910005}, Case{{0, mask}, 0xC0910003}})
        EXPECT_EQ(vorta::Internal::validateLink(tried.link), long(tried.status)) << tried.link[0];

    const auto press = plc.framework().component("Press1");
    const auto address = uint32_t(reinterpret_cast<uintptr_t>(press.get()));
    VtComIdentType good{address, address ^ mask};
    VtComIdentType corrupt{address, address};
    EXPECT_EQ(vorta::vtLinkCast(good).get(), press.get());
    EXPECT_FALSE(vorta::vtLinkCast(corrupt));

    vorta::VtLinkPolicies::ImmutableLink policy;
    EXPECT_EQ(policy.check(good), 0);
    EXPECT_EQ(policy.check(good), 0);
    // The policy remembers the first link it was shown. This one has a wrong second word too, but
    // the change is what gets reported.
    EXPECT_EQ(policy.check({address + 4, 0}), long(0xC0910004));
}

/// Answers before any module life has begun.
TEST(Library, HasANameAndNoService)
{
    Controller plc;
    EXPECT_EQ(vorta::VtLibrary::init(0, nullptr), long(0xC09003EF));
    EXPECT_STREQ(vorta::VtLibrary::getName(), "vorta.Library");
    // There is no handle yet, so there is nothing to count and the answer is -1.
    EXPECT_EQ(vorta::VtLibrary::incrementReferenceCount(), -1);
    EXPECT_EQ(vorta::VtLibrary::getHandle(), nullptr);
    EXPECT_EQ(vorta::VtLibrary::init(7, "Lib"), 0);
    EXPECT_STREQ(vorta::VtLibrary::getName(), "Lib");
    // The name is taken over at once, but a handle does not come with it.
    EXPECT_EQ(vorta::VtLibrary::getHandle(), nullptr);
    EXPECT_EQ(vorta::VtLibrary::initFaceplate(1, "page", nullptr), long(0xC09003EF));
    plc.framework().remove("vorta.Faceplate");
    EXPECT_EQ(vorta::VtLibrary::initFaceplate(1, "page", "text"),
              0); // no such service: tried again next time
}

} // namespace
