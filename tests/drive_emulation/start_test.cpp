// How the emulation is found, started and run by its manager.

#include "emulated_drive_bench.h"
#include "emulation_hardware.h"
#include "state/module_heap.h"

#include <gtest/gtest.h>

using namespace drive_emulation;

extern "C" int32_t DRX40PXC_init(int32_t phase);
extern "C" int32_t DRX40PXC_exit();

namespace
{

PXC_NcCfg* offered;
uint16_t ncalloc_status;

// Stands in for ncalloc and pins down the arguments with which the module asks for its record. The
// record is handed out even with an error status, so a test with a nonzero ncalloc_status shows
// that the status decides and not the pointer.
uint16_t offer_record(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, void** out)
{
    EXPECT_EQ(kind, 0x8000);
    EXPECT_EQ(node, 0xFFFF);
    EXPECT_EQ(type, 0xFFF0);
    EXPECT_EQ(channel, 1);
    *out = offered;
    return ncalloc_status;
}

TEST(ModuleEntries, PublishTheStartFunctionInPhaseOne)
{
    EmulatedDriveBench drive({.start = false});
    offered = &drive.configuration;
    ncalloc_status = 0;
    drive.plc.hide("tmkGetPxcCfgPtr");
    drive.plc.replace("ncalloc", reinterpret_cast<void*>(offer_record));
    // Phase zero reports success but must leave the record alone. Phase one enters the start
    // function, and cyclic stays null until that function has run.
    EXPECT_EQ(DRX40PXC_init(0), 0);
    EXPECT_EQ(drive.configuration.start, nullptr);
    EXPECT_EQ(DRX40PXC_init(1), 0);
    ASSERT_NE(drive.configuration.start, nullptr);
    EXPECT_EQ(drive.configuration.interface_version, pxc_interface_version);
    EXPECT_EQ(drive.configuration.cyclic, nullptr);

    EXPECT_EQ(drive.configuration.start(&drive.configuration, &drive.configuration, "DRX40PXC", 0), 0);
    EXPECT_NE(drive.configuration.cyclic, nullptr);
    DRX40PXC_exit();
    EXPECT_EQ(drive.configuration.start, nullptr);
    EXPECT_EQ(drive.configuration.cyclic, nullptr);
}

TEST(ModuleEntries, StayIdleWithoutAManager)
{
    EmulatedDriveBench drive({.start = false});
    offered = &drive.configuration;
    drive.plc.replace("ncalloc", reinterpret_cast<void*>(offer_record));
    // Both statuses leave the record untouched, and the call still returns 0. The one that logs
    // nothing has to come first, because the check for an empty logbook would fail after 10600.
    ncalloc_status = 10690;
    EXPECT_EQ(DRX40PXC_init(1), 0);
    EXPECT_EQ(drive.plc.logbook().entries().size(), 0U);
    ncalloc_status = 10600;
    EXPECT_EQ(DRX40PXC_init(1), 0);
    EXPECT_TRUE(drive.plc.logbook().has(10560, 10600, "DrxPxc: Error when accessing DRX40MAN NcConfig"));
    EXPECT_EQ(drive.configuration.start, nullptr);
}

TEST(Start, RefusesWhatItCannotRunWith)
{
    {
        EmulatedDriveBench drive({.tolerance_us = 5, .start = false});
        EXPECT_EQ(drive.start(), start_result::tolerance_not_zero);
        EXPECT_EQ(drive.log, (std::vector<LogLine>{{0, 4, 1, "Cyclic#4: Tolerance must be zero"}}));
        EXPECT_EQ(drive.configuration.cyclic, nullptr);
    }
    {
        EmulatedDriveBench drive({.time_source = false, .start = false});
        EXPECT_EQ(drive.start(), start_result::no_time_source);
    }
    // Both benches are gone here, so the null record has to be refused without one.
    EXPECT_EQ(ncPxcStart(nullptr, nullptr, "", 0), start_result::no_record);
}

struct HardwareCase
{
    const char* what;
    AX_HwPv hardware;
    LogLine last_line;
};

TEST(Start, NamesTheHardwareThatDoesNotFit)
{
    // Fields left out are zero, which the interface checks take as ncOFF. The encoder is checked
    // first, then the drive, then the digital I/O, so a case must fill the fields before the one
    // it aims at.
    const HardwareCase cases[] = {
        {"no drive", {.EncIf1_Typ = ncPXC_SIM}, {0, 0, 1, "PXC - DrvIf_Typ ncOFF is not possible"}},
        {"no digital I/O",
         {.EncIf1_Typ = ncPXC_SIM, .DrvIf_Typ = ncPXC_SIM},
         {0, 0, 1, "PXC - DiDoIf_Typ ncOFF is not possible"}},
        {"unknown encoder", {.EncIf1_Typ = 7}, {0, 7, 1, "PXC - Unknown EncIf_Typ"}},
        {"missing variable",
         {.EncIf1_Typ = ncPXC_ENC16, .EncIf1_PvName = "missing"},
         {0, 14710, 1, "PVx_access: AX_HwPv/EncIf-PV"}},
        {"variable of another size",
         {.EncIf1_Typ = ncPXC_SIM, .DrvIf_Typ = ncPXC_SERVO, .DrvIf_PvName = "word"},
         {0, 4, 1, "Error (Size): AX_HwPv/DrvIf-PV"}},
    };
    for (const HardwareCase& c : cases) {
        EmulatedDriveBench drive({.hardware = "gAxis1_HW", .start = false});
        drive.plc.variable<AX_HwPv>("gAxis1_HW") = c.hardware;
        // Exists with four bytes, so that the last case fails on the size and not on the lookup.
        drive.plc.variable<uint32_t>("word");
        EXPECT_EQ(drive.start(), start_result::interface_failed) << c.what;
        ASSERT_FALSE(drive.log.empty()) << c.what;
        EXPECT_EQ(drive.log.front(), (LogLine{0, 1, 1, "NodeNr of Axis NC Object"})) << c.what;
        EXPECT_EQ(drive.log.back(), c.last_line) << c.what << ": " << drive.log.back().text;
    }
    // A name that fills its field, without a terminator, ends there.
    EmulatedDriveBench drive({.hardware = "gAxis1_HW", .start = false});
    const std::string longest(33, 'e');
    drive.plc.variable<pxc_encif16_pv>(longest);
    // The assignment yields the controller's own variable, so the fill below changes what the
    // start reads and not a copy.
    auto& hardware = drive.plc.variable<AX_HwPv>("gAxis1_HW") = {.EncIf1_Typ = ncPXC_ENC16};
    std::fill_n(hardware.EncIf1_PvName, sizeof hardware.EncIf1_PvName, 'e');
    EXPECT_EQ(drive.start(), start_result::interface_failed);
    // The complaint is about the drive, so the encoder variable was found under its full name of
    // 33 characters.
    EXPECT_EQ(drive.log.back().text, "PXC - DrvIf_Typ ncOFF is not possible");
}

TEST(Start, NeedsOneVariableForTheHardware)
{
    EmulatedDriveBench drive({.hardware = "gAxis1_HW", .start = false});
    drive.plc.array<AX_HwPv>("gAxis1_HW", 2);
    EXPECT_EQ(drive.start(), start_result::interface_failed);
    EXPECT_EQ(drive.log.back().text, "AX_HwPv may not be an array");
}

uint32_t measured_time;
// Moves on by 20000 with every call, so two successive readings differ by that much whatever the
// first value was. This is the number in the expected log line.
uint32_t slow_clock() { return measured_time += 20000; }

TEST(Cycle, ReportsAnOverloadOnce)
{
    EmulatedDriveBench drive({.start = false});
    drive.plc.replace("_siosGetTimeStamp", reinterpret_cast<void*>(slow_clock));
    ASSERT_EQ(drive.start(), 0);
    drive.cycle(3);
    // Clearing the peak must not bring the message back: six slow cycles leave one line.
    drive.write(parid::peak_cpu_time_per_cycle, 0);
    drive.cycle(3);
    EXPECT_EQ(drive.log,
              (std::vector<LogLine>{{0, 20000, 2, "Maximum cycle time exceeded - CPU load too high"}}));
}

TEST(ModuleHeap, SplitsMergesAndGrows)
{
    bench::Controller plc;
    ASSERT_FALSE(init_drx_malloc(56320));
    // Taken after the heap has its first segment. The count must still be the same after the
    // requests for 0 and 60000 bytes, so neither of them may fetch another segment.
    const int before = plc.calls_of("RtkAllocateMemory");
    EXPECT_EQ(drx_malloc(0), nullptr);
    EXPECT_EQ(drx_malloc(60000), nullptr);
    void* large = drx_malloc(30000);
    ASSERT_NE(large, nullptr);
    EXPECT_EQ(plc.calls_of("RtkAllocateMemory"), before);

    void* next = drx_malloc(30000); // does not fit beside the first one: a second segment
    ASSERT_NE(next, nullptr);
    EXPECT_EQ(plc.calls_of("RtkAllocateMemory"), before + 1);

    // Freed neighbours become one block again.
    drx_free(large);
    void* first = drx_malloc(10000);
    void* second = drx_malloc(10000);
    EXPECT_EQ(first, large);
    drx_free(first);
    drx_free(second);
    // The two freed blocks were asked for with only 20000 bytes together, so 30001 bytes at the
    // old address need them merged with the free rest behind them as well.
    EXPECT_EQ(drx_malloc(30001), large);
    drx_free(nullptr);
}

} // namespace
