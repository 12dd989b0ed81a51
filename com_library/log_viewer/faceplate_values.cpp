// The values of one instance of the log viewer, as its faceplate shows them. They are read without a lock while the
// block runs, so each pointer is read once and no text is trusted to end.

#include "frame/field_text.h"
#include "log_viewer/faceplate.h"
#include "text/text_functions.h"

#include <type_traits>

namespace vorta
{
namespace
{

// Sends the values of one block by position. Its methods mirror the tables of types: a structure
// inside a group leaves a placeholder there and gets its own element afterwards. Nodes close when
// their method returns, even on an early return, so the nesting follows the calls.
class ValueWriter
{
public:
    ValueWriter(IFaceplateService& fp, IDataWriter& reply) : fp_(fp), reply_(reply) {}

    void writeInstance(const struct VtComLoggerUI& block)
    {
        // The block's own variables go first, then the structures in the order in which their
        // placeholders appeared.
        writeVariables(block);
        writeLink(block.VtLink);
        writeSetup(block.UISetup);
        writeConnect(block.UIConnect);
        writeInfo(block.Info);
    }

    void writeNullPointer(const char* detail) { fp_.writeError(&reply_, "Invalid Pointer", detail); }

private:
    /// Stands for a structure, whose values follow in an element of their own.
    static constexpr char structure[] = "";

    void writeVariables(const struct VtComLoggerUI& block)
    {
        const auto node = ReplyNode::element(reply_, "VtComLoggerUI", nullptr);
        // The three placeholders hold the positions of `VtLink`, `UISetup` and `UIConnect`, so
        // that `Enable` stays second and `Clear` ninth as in the table of inputs. The casts to
        // `bool` make `writeValue` choose `writeBool`, whatever type the field has.
        writeGroup("In", structure, bool(block.Enable), bool(block.ErrorReset), block.Scope,
                   block.EntryFilter, block.BufferSize, structure, structure, bool(block.Clear));
        writeGroup("Out", bool(block.Active), bool(block.Error), block.StatusID, structure);
    }

    // The pointer arrives by value, so the test for NULL and the access below use the same copy,
    // even if the program changes the block's pointer in between.
    void writeLink(const VtComIdentType* link)
    {
        const auto node = ReplyNode::element(reply_, "VtLink", "VtComIdentType");
        // The error lands inside the open element, which still gets closed on return.
        if (!link)
            return writeNullPointer("pFB->VtLink Pointer is 0");
        writeGroup("struc_0->Internal", link->address, link->check);
    }

    void writeSetup(const VtComLoggerUISetupType& setup)
    {
        const auto node = ReplyNode::element(reply_, "UISetup", "VtComLoggerUISetupType");
        write(setup.LoggerListSize, setup.LoggerScrollWindow);
    }

    // Takes a copy of the pointer for the same reason as `writeLink`. The calls keep the order of
    // the connect type: status, list, clear, search filter.
    void writeConnect(const VtComLoggerUIConnectType* hmi)
    {
        const auto node = ReplyNode::element(reply_, "UIConnect", "VtComLoggerUIConnectType");
        if (!hmi)
            return writeNullPointer("pFB->UIConnect Pointer is 0");
        write(hmi->Status);
        writeList(hmi->List);
        write(bool(hmi->Clear), hmi->SearchFilter);
    }

    // The columns follow the table of list members one by one, with the buttons and the range at
    // the end.
    void writeList(const VtComLoggerUILoggerListType& list)
    {
        const auto node = ReplyNode::group(reply_, "struc_2->List");
        writeColumn("struc_2->List.Message", list.Message);
        writeColumn("struc_2->List.StatusID", list.StatusID);
        writeColumn("struc_2->List.ErrorNumber", list.ErrorNumber);
        writeTimes(list.Time);
        writeColumn("struc_2->List.Component", list.Component);
        writeColumn("struc_2->List.Facility", list.Facility);
        writeColumn("struc_2->List.Severity", list.Severity);
        write(bool(list.PageUp), bool(list.PageDown), bool(list.StepUp), bool(list.StepDown), list.RangeStart,
              list.RangeEnd);
    }

    // A time has two parts, so each row gets a group with an indexed name; row 7 becomes
    // "struc_2->List.Time[7]".
    void writeTimes(const VtComLoggerUIDateTimeType (&times)[com_logger_rows])
    {
        const auto node = ReplyNode::group(reply_, "struc_2->List.Time");
        for (int row = 0; row < com_logger_rows; ++row) {
            llvm::SmallString<32> id("struc_2->List.Time[");
            appendNumber(id, row, 10);
            id += "]";
            writeGroup(id.c_str(), times[row].DateTime, times[row].Microseconds);
        }
    }

    void writeInfo(const VtComLoggerUIInfoType& info)
    {
        const auto node = ReplyNode::element(reply_, "Info", "VtComLoggerUIInfoType");
        write(info.CurrentBufferEntries);
        // Declared after `node`, so it is destroyed first and the inner group closes before the
        // element does.
        const auto diag = ReplyNode::group(reply_, "pFB->Info.Diag");
        const VtComStatusIDType& status = info.Diag.StatusID;
        writeGroup("pFB->Info.Diag.StatusID", status.ID, status.Severity, status.Facility, status.Code);
    }

    // The reference to an array keeps the length in the type: a column with another number of rows
    // doesn't compile. For a column of texts, `Value` is itself a character array and each row
    // goes out as one string.
    template <class Value>
    void writeColumn(const char* id, const Value (&column)[com_logger_rows])
    {
        const auto node = ReplyNode::group(reply_, id);
        for (const Value& value : column)
            write(value);
    }

    template <class... Values>
    void writeGroup(const char* id, const Values&... values)
    {
        const auto node = ReplyNode::group(reply_, id);
        write(values...);
    }

    // The fold over the comma runs from left to right, so the order of the arguments is the order
    // in the reply.
    template <class... Values>
    void write(const Values&... values)
    {
        (writeValue(values), ...);
    }

    /// The type of a value chooses the service's operation.
    template <class Value>
    void writeValue(const Value& value)
    {
        // The order of the tests matters: `bool` counts as an unsigned type and has to be caught
        // before that test. A `uint32_t` goes to `writeULong`, while signed numbers and
        // enumerations fall through to `writeLong`.
        if constexpr (std::is_array_v<Value>)
            fp_.writeString(&reply_, TerminatedText(value).c_str());
        else if constexpr (std::is_same_v<Value, bool>)
            fp_.writeBool(&reply_, value);
        else if constexpr (std::is_floating_point_v<Value>)
            fp_.writeReal(&reply_, value);
        else if constexpr (std::is_unsigned_v<Value>)
            fp_.writeULong(&reply_, value);
        else
            fp_.writeLong(&reply_, value);
    }

    IFaceplateService& fp_;
    IDataWriter& reply_;
};

} // namespace

void webServiceFBcyclicVtComLoggerUI(IFaceplateService& fp, IDataWriter& reply,
                                     const struct VtComLoggerUI* instance)
{
    ValueWriter writer(fp, reply);
    // A missing instance is answered with an error in place of the values.
    if (instance)
        writer.writeInstance(*instance);
    else
        writer.writeNullPointer("Functionblock Instance Pointer is 0");
}

} // namespace vorta
