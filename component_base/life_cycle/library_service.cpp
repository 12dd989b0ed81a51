/*
 * Writes what the module's service knows about the module as nested nodes: the base data, then the
 * library's name, version and properties. Each `beginNode` needs its own `endNode`, or the nodes
 * that follow end up at the wrong depth.
 */
#include "life_cycle/library_service.h"

namespace vorta::Internal
{
namespace
{

void dumpProperties(IDataWriter& writer, const VtLibraryInfo& info)
{
    const unsigned long count = info.propertyCount();
    // Also zero when the revision of the tables is unknown; no empty node is written then.
    if (count == 0)
        return;
    writer.beginNode("Properties");
    for (unsigned long i = 0; i < count; ++i) {
        const VtLibraryProperty property = info.property(i);
        writer.beginNode("Property");
        writer.attribute("Name", property.name());
        writer.attribute("Value", property.value());
        writer.endNode();
    }
    writer.endNode();
}

} // namespace

long LibraryServiceImpl::dumpInfo(IDataWriter& writer)
{
    beginBaseInfo(writer, "RefCnt");
    if (info_) {
        writer.beginNode("LibraryInfo");
        writer.attribute("Name", info_->name());
        writer.attribute("Version", info_->version());
        dumpProperties(writer, *info_);
        writer.endNode();
    }
    // Closes the node that `beginBaseInfo` has opened.
    return writer.endNode();
}

} // namespace vorta::Internal
