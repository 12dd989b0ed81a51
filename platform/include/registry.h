/// The service registry, the communication service "vorta.Com" and the tree of components behind it.
#pragma once

#include "service_base.h"

/// A link to a component as user programs keep it. The second word guards the first: they may overwrite both.
struct VtComIdentType
{
    uint32_t address; ///< of the component's registry, 0 = not linked
    uint32_t check;   ///< address XOR the link mask
};
static_assert(sizeof(VtComIdentType) == 8);

namespace vorta
{

class IComService;

/// The registry in which services are entered and found, also before the communication service exists.
class IServiceRegistry
{
public:
    virtual void reserved0() {}
    virtual void reserved1() {}
    virtual void reserved2() {}
    virtual void reserved3() {}
    virtual void reserved4() {}
    virtual void reserved5() {}
    virtual void reserved6() {}
    virtual long registerService(XpIfl::Pointer<IService>& service, IService* parent) = 0;
    virtual long unregisterService(XpIfl::Pointer<IService>& service) = 0;
    /// Returns the service of that name and classification, or an empty pointer.
    virtual XpIfl::Pointer<KQ::IAbstractService> findService(const char* name,
                                                             unsigned long classification) = 0;

protected:
    ~IServiceRegistry() = default;
};

/// The communication service: it finds services, and runs work on its worker.
class IComService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x16816CEC};
    static constexpr KQ::IfIdentifierType earlier_id_{classification::service, 0x16816CEB};

    /// Runs `function` later, on the worker. Without a result object nobody touches it after `execute`.
    virtual long executeAsync(IFunction* function, IAsyncResult* result, unsigned long, unsigned long) = 0;
    virtual void reserved12() {}
    /// Writes what all services tell about themselves into a file. Negative = refused, the result hears nothing.
    virtual long createDump(const char* file, const char* device, IAsyncResult& result) = 0;
    virtual long registerService(XpIfl::Pointer<IService>& service, IService* parent) = 0;
    virtual long unregisterService(XpIfl::Pointer<IService>& service) = 0;
    virtual XpIfl::Pointer<KQ::IAbstractService> getService(const char* name,
                                                            unsigned long classification) = 0;
    /// Makes the reference hold the service before the call returns. Returns a negative status when there is none.
    virtual long bindService(const char* name, unsigned long classification, IServiceRef& reference) = 0;
    virtual void slot18(unsigned long) = 0;
    virtual void addServiceRef(IServiceRef& reference) = 0;
    /// Removes a reference, also one that was never added.
    virtual void removeServiceRef(IServiceRef& reference) = 0;
    virtual void reserved21() {}
    /// Returns the mask that guards the links to components. It is the same for the whole run.
    virtual unsigned long linkMask() = 0;
};

/// A component: a node in the tree, with its children.
class IRegistry : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::registry, 0xACA8440D};

    virtual void reserved11() {}
    virtual void reserved12() {}
    virtual long attachChild(XpIfl::Pointer<IRegistry>& child, IComService* com) = 0; ///< negative = refused
    virtual void reserved14() {}
    virtual long detachChild(XpIfl::Pointer<IRegistry>& child) = 0; ///< negative = refused
    /// Calls back for each matching service below, parents first; never for the node itself.
    virtual void forEachService(const KQ::IfIdentifierType& id, IServiceCallback& callback,
                                bool recursive) = 0;
    virtual XpIfl::Pointer<IRegistry> getParent() = 0;
    virtual XpIfl::Pointer<IRegistry> findChild(const char* name) = 0;
};

/// The service that makes, finds and deletes components.
class IRegistryFactory : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0xB6E498CC};

    virtual XpIfl::Pointer<IRegistry> findRegistry(const char* name) = 0;
    virtual XpIfl::Pointer<IRegistry> createRegistry(const char* name, unsigned long one) = 0;
    /// Deletes a component. Returns 0x9000FFFF while that is still under way: the caller asks again.
    virtual long deleteRegistry(XpIfl::Pointer<IRegistry>& registry) = 0;
    /// Makes a component with a name of its own below `parent` and fills the link to it.
    virtual long createLinkedRegistry(VtComIdentType& link, const XpIfl::Pointer<IRegistry>& parent) = 0;
};

/// The names under which the framework's own services and components are found.
namespace instance_name
{
inline constexpr char com[] = "vorta.Com";
inline constexpr char factory[] = "vorta.Com.Factory";
inline constexpr char main_registry[] = "vorta.Com.Main";
inline constexpr char default_registry[] = "vorta.Com.Default";
inline constexpr char diagnostics[] = "vorta.Com.Diag";
inline constexpr char events[] = "vorta.Com.Event";
inline constexpr char configuration[] = "vorta.Com.Config";
inline constexpr char data_documents[] = "vorta.Com.XML";
inline constexpr char variable_names[] = "vorta.Com.PVName";
inline constexpr char texts[] = "vorta.Com.Text";
inline constexpr char display[] = "vorta.Com.Display";
inline constexpr char faceplates[] = "vorta.Faceplate";
inline constexpr char packages[] = "vorta.TechnologyPackage";
} // namespace instance_name

} // namespace vorta

// Neither returns NULL.
extern "C" vorta::IServiceRegistry* GetServiceRegistry();
extern "C" vorta::IComService* VtComHandle();
