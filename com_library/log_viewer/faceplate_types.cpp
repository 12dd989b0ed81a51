// The types of the log viewer's block, as its faceplate learns them.

#include "log_viewer/faceplate.h"
#include "text/text_functions.h"

#include <span>

namespace vorta
{
namespace
{

// An input or output of the block itself. Unlike a member it carries a use, "par" or "cmd", and no
// default text.
struct Variable
{
    const char* name;
    const char* type;
    const char* use;
};

// A field of a structure. An array carries its bounds in the type's text, as in "UDINT[0..1]".
struct Member
{
    const char* name;
    const char* type;
    const char* defaultText = "";
};

// The macro below makes both fields from one identifier, so the text and the number can't drift
// apart.
struct Enumerator
{
    const char* name;
    int value;
};
// clang-format off
#define ENUMERATOR(name) {#name, name}
// clang-format on

/// A structure has members, an enumeration has enumerators.
struct Type
{
    const char* name;
    std::span<const Member> members = {};
    std::span<const Enumerator> enumerators = {};
};

// The order is a contract with `ValueWriter::writeVariables`, which sends the values without their
// names. Whoever inserts a line here must insert the value at the same place there.
constexpr Variable inputs[] = {
    {"VtLink", "VtComIdentType", "par"},
    {"Enable", "BOOL", "par"},
    {"ErrorReset", "BOOL", "par"},
    {"Scope", "VtComConfigScopeEnum", "par"},
    {"EntryFilter", "STRING", "par"},
    {"BufferSize", "UINT", "par"},
    {"UISetup", "VtComLoggerUISetupType", "par"},
    {"UIConnect", "VtComLoggerUIConnectType", "cmd"},
    {"Clear", "BOOL", "cmd"},
};
// Bound to the "Out" group of the value writer in the same way. `Info` is a structure, so only a
// placeholder stands at its position and its values follow in a separate element.
constexpr Variable outputs[] = {
    {"Active", "BOOL", "par"},
    {"Error", "BOOL", "par"},
    {"StatusID", "DINT", "par"},
    {"Info", "VtComLoggerUIInfoType", "cmd"},
};

// The value writer fills the two elements with `address` and `check`, in that order.
constexpr Member link_members[] = {
    {"Internal", "UDINT[0..1]"},
};
// The only members with a default text of their own; the others fall back to the empty one of
// `Member`.
constexpr Member setup_members[] = {
    {"LoggerListSize", "UINT", "20"},
    {"LoggerScrollWindow", "USINT", "0"},
};
// `List` is nested here, so its values come between those of `Status` and `Clear`.
constexpr Member connect_members[] = {
    {"Status", "VtComLoggerUIStatusEnum"},
    {"List", "VtComLoggerUILoggerListType"},
    {"Clear", "BOOL"},
    {"SearchFilter", "STRING"},
};
constexpr Member info_members[] = {
    {"CurrentBufferEntries", "UINT"},
    {"Diag", "VtComDiagType"},
};
// The list is a set of parallel columns, not an array of rows: index 3 of each array belongs to
// the same entry. The bounds 0..19 mean 20 rows and must agree with `com_logger_rows`, up to which
// the value writer loops.
constexpr Member list_members[] = {
    {"Message", "STRING[0..19]"},
    {"StatusID", "DINT[0..19]"},
    {"ErrorNumber", "UINT[0..19]"},
    {"Time", "VtComLoggerUIDateTimeType[0..19]"},
    {"Component", "STRING[0..19]"},
    {"Facility", "VtComFacilitiesEnum[0..19]"},
    {"Severity", "VtComSeveritiesEnum[0..19]"},
    {"PageUp", "BOOL"},
    {"PageDown", "BOOL"},
    {"StepUp", "BOOL"},
    {"StepDown", "BOOL"},
    {"RangeStart", "REAL"},
    {"RangeEnd", "REAL"},
};
constexpr Member diag_members[] = {
    {"StatusID", "VtComStatusIDType"},
};
// Each row of `Time` is such a pair, so the value writer opens a group per row instead of writing
// a plain column.
constexpr Member time_members[] = {
    {"DateTime", "DATE_AND_TIME"},
    {"Microseconds", "UDINT"},
};
// `writeInfo` sends the parts of a status in just this order.
constexpr Member status_members[] = {
    {"ID", "VtComErrorEnum"},
    {"Severity", "VtComSeveritiesEnum"},
    {"Facility", "VtComFacilitiesEnum"},
    {"Code", "UINT"},
};

constexpr Enumerator scopes[] = {
    ENUMERATOR(vtCOM_CONFIG_SCOPE_COMPONENT),
    ENUMERATOR(vtCOM_CONFIG_SCOPE_BRANCH),
};
constexpr Enumerator search_states[] = {
    ENUMERATOR(vtCOM_LOGGERUI_IDLE),
    ENUMERATOR(vtCOM_LOGGERUI_REFRESH),
    ENUMERATOR(vtCOM_LOGGERUI_ERROR),
};
constexpr Enumerator facilities[] = {
    ENUMERATOR(vtCOM_FAC_UNDEFINED),
    ENUMERATOR(vtCOM_FAC_HXCORE),
    ENUMERATOR(vtCOM_FAC_SAFETY1),
    ENUMERATOR(vtCOM_FAC_SAFETY2),
    ENUMERATOR(vtCOM_FAC_TMK1),
    ENUMERATOR(vtCOM_FAC_TMK2),
    ENUMERATOR(vtCOM_FAC_TMKAXIS),
    ENUMERATOR(vtCOM_FAC_TMKAXESGROUP),
    ENUMERATOR(vtCOM_FAC_TMKHXNCGROUP),
    ENUMERATOR(vtCOM_FAC_QRX),
    ENUMERATOR(vtCOM_FAC_VORTA_INTERNAL),
    ENUMERATOR(vtCOM_FAC_VORTA_CORE),
    ENUMERATOR(vtCOM_FAC_VORTA_INFRASTRUCTURE),
    ENUMERATOR(vtCOM_FAC_VORTA_MECHATRONIC),
    ENUMERATOR(vtCOM_FAC_VORTA_INDUSTRY),
};
constexpr Enumerator severities[] = {
    ENUMERATOR(vtCOM_SEV_SUCCESS),
    ENUMERATOR(vtCOM_SEV_INFORMATIONAL),
    ENUMERATOR(vtCOM_SEV_WARNING),
    ENUMERATOR(vtCOM_SEV_ERROR),
};
// These are the names for the `ID` of a status. `vtCOM_ERR_WRONG_FILTER_STRING`, for example, is
// what `FilterElements::parse` returns for a bad filter text.
constexpr Enumerator errors[] = {
    ENUMERATOR(vtCOM_NO_ERROR),
    ENUMERATOR(vtCOM_ERR_ACTIVATION),
    ENUMERATOR(vtCOM_ERR_VTLINK_NULL),
    ENUMERATOR(vtCOM_ERR_VTLINK_INVALID),
    ENUMERATOR(vtCOM_ERR_VTLINK_CHANGED),
    ENUMERATOR(vtCOM_ERR_VTLINK_CORRUPT),
    ENUMERATOR(vtCOM_ERR_LINK_NOT_POSSIBLE),
    ENUMERATOR(vtCOM_ERR_FILE_SYSTEM),
    ENUMERATOR(vtCOM_ERR_INVALID_FILE_DEV),
    ENUMERATOR(vtCOM_ERR_INVALID_FILE_NAME),
    ENUMERATOR(vtCOM_ERR_NO_CONFIG_IMPORT),
    ENUMERATOR(vtCOM_ERR_MISSING_UICONNECT),
    ENUMERATOR(vtCOM_ERR_CONFIG_IMPORT_ERR),
    ENUMERATOR(vtCOM_ERR_WRONG_FILTER_STRING),
    ENUMERATOR(vtCOM_ERR_COMPONENT_NOT_FOUND),
};

// A type that is named in the tables above and isn't elementary needs an entry here, under the
// same name but without array bounds: "VtComFacilitiesEnum[0..19]" is described by
// "VtComFacilitiesEnum". An entry sets either members or enumerators, because `writeType` tells
// the two kinds apart by that.
constexpr Type types[] = {
    {.name = "VtComIdentType", .members = link_members},
    {.name = "VtComConfigScopeEnum", .enumerators = scopes},
    {.name = "VtComLoggerUISetupType", .members = setup_members},
    {.name = "VtComLoggerUIConnectType", .members = connect_members},
    {.name = "VtComLoggerUIInfoType", .members = info_members},
    {.name = "VtComLoggerUIStatusEnum", .enumerators = search_states},
    {.name = "VtComLoggerUILoggerListType", .members = list_members},
    {.name = "VtComDiagType", .members = diag_members},
    {.name = "VtComLoggerUIDateTimeType", .members = time_members},
    {.name = "VtComFacilitiesEnum", .enumerators = facilities},
    {.name = "VtComSeveritiesEnum", .enumerators = severities},
    {.name = "VtComStatusIDType", .members = status_members},
    {.name = "VtComErrorEnum", .enumerators = errors},
};

void writeVariables(IFaceplateService& fp, IDataWriter& reply, const char* group,
                    std::span<const Variable> variables)
{
    // The node needs a name: an unnamed temporary would be destroyed at the end of this statement
    // and close the group before its variables are written.
    const auto node = ReplyNode::group(reply, group);
    for (const Variable& variable : variables)
        fp.writeVariable(&reply, variable.name, variable.type, variable.use, 0, "");
}

void writeBlock(IFaceplateService& fp, IDataWriter& reply)
{
    // Stays open across both calls, so the groups "In" and "Out" become children of the block's
    // element.
    const auto node = ReplyNode::element(reply, "VtComLoggerUI", "FB");
    writeVariables(fp, reply, "In", inputs);
    writeVariables(fp, reply, "Out", outputs);
}

void writeType(IFaceplateService& fp, IDataWriter& reply, const Type& type)
{
    // Having no members is what makes a type an enumeration. A structure with an empty member
    // table would therefore be announced as "enum".
    const auto node = ReplyNode::element(reply, type.name, type.members.empty() ? "enum" : "struc");
    for (const Member& member : type.members)
        fp.writeMember(&reply, member.name, member.type, member.defaultText, "");
    for (const Enumerator& enumerator : type.enumerators) {
        // Made anew for each enumerator because `appendNumber` adds to what is there. The longest
        // 32-bit number, "-2147483648", has 11 characters and fits with its terminator.
        llvm::SmallString<16> value;
        appendNumber(value, enumerator.value, 10);
        fp.writeEnumValue(&reply, enumerator.name, value.c_str(), "");
    }
}

} // namespace

void webServiceFBinitVtComLoggerUI(IFaceplateService& fp, IDataWriter& reply)
{
    // The block comes first, then the types in the order of the table.
    writeBlock(fp, reply);
    for (const Type& type : types)
        writeType(fp, reply, type);
}

} // namespace vorta
