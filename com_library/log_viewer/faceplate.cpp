/*
 * Answers a browser's query about a log viewer block. The service is looked up first, since errors
 * are reported through it too; then the query's text chooses between the types and the values.
 */
#include "log_viewer/faceplate.h"

#include "frame/guarded.h"
#include "services/service_cast.h"

#include <string_view>

namespace vorta
{
namespace
{

void answer(IDataWriter* reply, IDataReader* request, unsigned long instance)
{
    const auto com = serviceCast<IComService>(reinterpret_cast<uintptr_t>(VtComHandle()));
    const auto fp = findService<IFaceplateService>(com.get(), instance_name::faceplates);
    // Without the service there is nothing to write a reply with, so the reply stays untouched.
    if (!fp)
        return;
    if (!request->hasData())
        return fp->writeError(reply, "Query missing", "n/a");

    // A request without "Value" ends up as an unknown query.
    const char* const query = request->getString("Value", "");
    if (std::string_view(query) == "FBcyclic")
        webServiceFBcyclicVtComLoggerUI(*fp, *reply, reinterpret_cast<const struct VtComLoggerUI*>(instance));
    else if (std::string_view(query) == "FBinit")
        webServiceFBinitVtComLoggerUI(*fp, *reply);
    else
        fp->writeError(reply, "Unknown Query", query);
}

} // namespace

void webServiceFBVtComLoggerUI(IDataReader*, IDataWriter* reply, IDataReader* request, unsigned long instance)
{
    tryTo([&] { answer(reply, request, instance); });
}

} // namespace vorta
