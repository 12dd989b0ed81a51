// Compiled user programs hold these records, so sizes and offsets are the same on every target.

#include "com_blocks.h"

#include <cstddef>

// Each assertion stops the build when a member changes its size or place. Here the offsets 4, 8
// and 12 divide the 16 bytes into four equal parts.
static_assert(sizeof(VtComStatusIDType) == 16);
static_assert(offsetof(VtComStatusIDType, Severity) == 4);
static_assert(offsetof(VtComStatusIDType, Facility) == 8);
static_assert(offsetof(VtComStatusIDType, Code) == 12);

// The object pointer lies in front of state and has 4 bytes of room, so a build with 64-bit
// pointers stops here.
static_assert(sizeof(VtComJobRecord) == 8);
static_assert(offsetof(VtComJobRecord, state) == 4);

// VtLink has 4 bytes of room, from 8 to 12, while VtLinkOut has 8, from 12 to 20.
static_assert(sizeof(struct VtComLinkToParent) == 24);
static_assert(offsetof(struct VtComLinkToParent, VtLink) == 8);
static_assert(offsetof(struct VtComLinkToParent, VtLinkOut) == 12);
static_assert(offsetof(struct VtComLinkToParent, StatusID) == 20);

// Here VtLink has 8 bytes of room, from 4 to 12. The four single bytes from 16 to 19 fill the
// record exactly, so another flag would enlarge it.
static_assert(sizeof(struct VtComGetLink) == 20);
static_assert(offsetof(struct VtComGetLink, VtLink) == 4);
static_assert(offsetof(struct VtComGetLink, StatusID) == 12);
static_assert(offsetof(struct VtComGetLink, Execute) == 16);
static_assert(offsetof(struct VtComGetLink, Error) == 17);
static_assert(offsetof(struct VtComGetLink, Done) == 18);
static_assert(offsetof(struct VtComGetLink, ExecuteLatch) == 19);

// FileName starts at the odd offset 21 and has room up to 64. CommandDone at 74 leaves a spare
// byte before the end at 76. A flag inserted among the others could use it without changing the
// size, and only the offsets would show that.
static_assert(sizeof(struct VtComDump) == 76);
static_assert(offsetof(struct VtComDump, FileName) == 21);
static_assert(offsetof(struct VtComDump, StatusID) == 64);
static_assert(offsetof(struct VtComDump, DumpLatch) == 68);
static_assert(offsetof(struct VtComDump, Enable) == 69);
static_assert(offsetof(struct VtComDump, Dump) == 70);
static_assert(offsetof(struct VtComDump, Active) == 71);
static_assert(offsetof(struct VtComDump, Error) == 72);
static_assert(offsetof(struct VtComDump, CommandBusy) == 73);
static_assert(offsetof(struct VtComDump, CommandDone) == 74);

// Internal is a job record of 8 bytes, so Enable follows at 36 + 8 = 44. The eight flags from 44
// to 51 then fill the record to its end.
static_assert(sizeof(struct VtComConfigManager) == 52);
static_assert(offsetof(struct VtComConfigManager, DeviceName) == 4);
static_assert(offsetof(struct VtComConfigManager, FileName) == 8);
static_assert(offsetof(struct VtComConfigManager, Scope) == 12);
static_assert(offsetof(struct VtComConfigManager, StatusID) == 16);
static_assert(offsetof(struct VtComConfigManager, Info) == 20);
static_assert(offsetof(struct VtComConfigManager, Internal) == 36);
static_assert(offsetof(struct VtComConfigManager, Enable) == 44);
static_assert(offsetof(struct VtComConfigManager, ErrorReset) == 45);
static_assert(offsetof(struct VtComConfigManager, Export) == 46);
static_assert(offsetof(struct VtComConfigManager, Import) == 47);
static_assert(offsetof(struct VtComConfigManager, Active) == 48);
static_assert(offsetof(struct VtComConfigManager, Error) == 49);
static_assert(offsetof(struct VtComConfigManager, CommandBusy) == 50);
static_assert(offsetof(struct VtComConfigManager, CommandDone) == 51);

// EntryFilter has 264 - 8 = 256 bytes, and BufferSize the 2 bytes before UISetup. Internal again
// has 8 bytes, from 300 to 308. Behind Error at 312 the record is padded to 316, so the size alone
// would not reveal an added flag.
static_assert(sizeof(struct VtComLoggerUI) == 316);
static_assert(offsetof(struct VtComLoggerUI, Scope) == 4);
static_assert(offsetof(struct VtComLoggerUI, EntryFilter) == 8);
static_assert(offsetof(struct VtComLoggerUI, BufferSize) == 264);
static_assert(offsetof(struct VtComLoggerUI, UISetup) == 266);
static_assert(offsetof(struct VtComLoggerUI, UISetup.LoggerScrollWindow) == 268);
static_assert(offsetof(struct VtComLoggerUI, UIConnect) == 272);
static_assert(offsetof(struct VtComLoggerUI, StatusID) == 276);
static_assert(offsetof(struct VtComLoggerUI, Info) == 280);
static_assert(offsetof(struct VtComLoggerUI, Info.Diag) == 284);
static_assert(offsetof(struct VtComLoggerUI, Internal) == 300);
static_assert(offsetof(struct VtComLoggerUI, Enable) == 308);
static_assert(offsetof(struct VtComLoggerUI, ErrorReset) == 309);
static_assert(offsetof(struct VtComLoggerUI, Clear) == 310);
static_assert(offsetof(struct VtComLoggerUI, Active) == 311);
static_assert(offsetof(struct VtComLoggerUI, Error) == 312);

// List starts at 4 and has 6592 bytes, so Clear follows at 4 + 6592 = 6596. A list of another size
// would move everything behind it.
static_assert(sizeof(VtComLoggerUIConnectType) == 6856);
static_assert(offsetof(VtComLoggerUIConnectType, List) == 4);
static_assert(offsetof(VtComLoggerUIConnectType, Clear) == 6596);
static_assert(offsetof(VtComLoggerUIConnectType, SearchFilter) == 6597);

// The list is stored column by column. With 20 rows, the distances give 5120 / 20 = 256 bytes a
// row in front of StatusID, 80 / 20 = 4 for StatusID and 1020 / 20 = 51 for Component.
static_assert(sizeof(VtComLoggerUILoggerListType) == 6592);
static_assert(offsetof(VtComLoggerUILoggerListType, StatusID) == 5120);
static_assert(offsetof(VtComLoggerUILoggerListType, ErrorNumber) == 5200);
static_assert(offsetof(VtComLoggerUILoggerListType, Time) == 5240);
static_assert(offsetof(VtComLoggerUILoggerListType, Component) == 5400);
static_assert(offsetof(VtComLoggerUILoggerListType, Facility) == 6420);
static_assert(offsetof(VtComLoggerUILoggerListType, Severity) == 6500);
// The four single bytes from 6580 to 6583 end just where RangeStart begins, so no padding lies
// between them.
static_assert(offsetof(VtComLoggerUILoggerListType, PageUp) == 6580);
static_assert(offsetof(VtComLoggerUILoggerListType, PageDown) == 6581);
static_assert(offsetof(VtComLoggerUILoggerListType, StepUp) == 6582);
static_assert(offsetof(VtComLoggerUILoggerListType, StepDown) == 6583);
static_assert(offsetof(VtComLoggerUILoggerListType, RangeStart) == 6584);
static_assert(offsetof(VtComLoggerUILoggerListType, RangeEnd) == 6588);
