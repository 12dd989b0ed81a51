/// The page on which a browser shows an instance of the log viewer. The faceplate service asks from its own task: once
/// for the types of the block, then again and again for its values.
#pragma once

#include "com_logger_ui.h"
#include "data_document.h"
#include "small_services.h"

namespace vorta
{

/// Replies to the queries "FBinit" and "FBcyclic". `instance` is the address of the block's record.
void webServiceFBVtComLoggerUI(IDataReader*, IDataWriter* reply, IDataReader* request,
                               unsigned long instance);

/// Writes the tree of types, which is the same for all instances.
void webServiceFBinitVtComLoggerUI(IFaceplateService& fp, IDataWriter& reply);
/// Writes the values as they stand in the program's memory now, in the order of the tree of types.
void webServiceFBcyclicVtComLoggerUI(IFaceplateService& fp, IDataWriter& reply,
                                     const struct VtComLoggerUI* instance);

/// A node of a reply, open as long as this object lives.
class ReplyNode
{
public:
    static ReplyNode element(IDataWriter& reply, const char* id, const char* type)
    {
        return {reply, "Element", id, type};
    }
    static ReplyNode group(IDataWriter& reply, const char* id) { return {reply, "Group", id, nullptr}; }

    ~ReplyNode() { reply_.endNode(); }
    ReplyNode(const ReplyNode&) = delete;
    ReplyNode& operator=(const ReplyNode&) = delete;

private:
    ReplyNode(IDataWriter& reply, const char* kind, const char* id, const char* type) : reply_(reply)
    {
        reply.beginNode(kind);
        reply.attribute("ID", id);
        if (type)
            reply.attribute("DT", type);
    }

    IDataWriter& reply_;
};

} // namespace vorta
