// Texts, status words, times and what the controller tells about itself.

#include "bench/controller.h"
#include "runtime/runtime_queries.h"
#include "runtime/status.h"
#include "runtime/symbol_table.h"
#include "runtime/system_time.h"
#include "text/text_functions.h"

#include <climits>
#include <gtest/gtest.h>

using namespace bench;

namespace
{

TEST(Texts, AreCopiedWithinTheirRoom)
{
    // The size counts the terminator: with 5 there is room for "abcd", and the result points at
    // the terminator, room + 4. With 0 nothing is written, so the old text is still there. With 1
    // just the terminator fits.
    char room[8] = "-------";
    EXPECT_EQ(vorta::copyCString(room, "abcdefg", 5), room + 4);
    EXPECT_STREQ(room, "abcd");
    EXPECT_EQ(vorta::copyCString(room, "x", 0), room);
    EXPECT_STREQ(room, "abcd");
    EXPECT_EQ(vorta::copyCString(room, "x", 1), room);
    EXPECT_STREQ(room, "");
}

TEST(Texts, MatchPatterns)
{
    struct Case
    {
        const char* text;
        const char* pattern;
        bool matches;
    };
    // A star takes any run of characters, also an empty one, and a question mark takes exactly
    // one. For "aXbXc" the star must not stop at the first X: it has to take "Xb", so that X and
    // one last character remain.
    for (const Case& tried : {
             Case{"abc", "a*c", true},
             Case{"ac", "a*c", true},
             Case{"abc", "a?c", true},
             Case{"abc", "a?", false},
             Case{"", "*", true},
             Case{"", "", true},
             Case{"x", "", false},
             Case{"", "?", false},
             Case{"x", "?", true},
             Case{"ABC", "a*", false},
             Case{"aXbXc", "a*X?", true},
             Case{"aaaab", "*a*ab", true},
             Case{"abcabd", "*ab?*c", false},
             Case{"abc", "***", true},
             Case{"abc", "abc**", true},
         })
        EXPECT_EQ(vorta::comparePattern(tried.text, tried.pattern, true), tried.matches)
            << tried.text << " " << tried.pattern;
    EXPECT_TRUE(vorta::comparePattern("ABC", "a*", false));
    // The comparison ends at the ';' of both strings, so "abc" meets "a*" and the different
    // letters behind it do not count.
    EXPECT_TRUE(vorta::compareString("abc;x", "a*;y", true, ';'));
}

TEST(Texts, TakeNumbersAndFormats)
{
    const auto number = [](int value, int base) {
        llvm::SmallString<256> text;
        vorta::appendNumber(text, value, base);
        return text.str().str();
    };
    // The magnitude of INT_MIN does not fit into an int, so its digits cannot come from simply
    // negating the value.
    EXPECT_EQ(number(INT_MIN, 10), "-2147483648");
    EXPECT_EQ(number(255, 16), "ff");
    EXPECT_EQ(number(0, 10), "0");
    EXPECT_EQ(number(INT_MAX, 2), std::string(31, '1'));

    // 1023 characters are the most that fit; with one more the result is an empty string, not a
    // shortened one.
    const std::string long_text(1023, 'x');
    EXPECT_EQ(vorta::stringCreateF("%s", long_text.c_str()), long_text);
    EXPECT_EQ(vorta::stringCreateF("%sx", long_text.c_str()), "");
    // The text has to outgrow its 8 inline characters: "a", "5" and a "b" padded to 300 make 302.
    llvm::SmallString<8> text("a");
    vorta::stringAppendF(text, "%d%300s", 5, "b");
    EXPECT_EQ(text.size(), 302u);
}

TEST(StatusWord, NamesItsFields)
{
    EXPECT_STREQ(vorta::Status(0xC0910005).severityByName(), "Error");
    EXPECT_STREQ(vorta::Status(0xC0910005).facilityByName(), "VORTA_CORE");
    EXPECT_STREQ(vorta::Status(0).severityByName(), "Success");
    EXPECT_STREQ(vorta::Status(0).facilityByName(), "HXCORE");
    // A facility without a name gives a text too, not a null pointer.
    EXPECT_STREQ(vorta::Status(0x81230000).facilityByName(), "UNKNOWN");
}

TEST(SystemTime, CountsSecondsSince1970)
{
    struct Case
    {
        KQ::Core::CRealtime time;
        unsigned long seconds;
        long nanoseconds;
    };
    // The fourth number is the weekday. It stays 0 whatever the date, so the result must not
    // depend on it.
    for (const Case& tried : {
             Case{{1970, 1, 1}, 0, 0}, Case{{2000, 3, 1}, 951'868'800, 0},
             Case{{2024, 12, 31, 0, 23, 59, 59, 999, 999}, 1'735'689'599, 999'999'000},
             Case{{2100, 3, 1}, 4'107'628'800, 0}, // as if 2100 were a leap year
         }) {
        unsigned long seconds = 0;
        long nanoseconds = 0;
        vorta::SysTime::realToSysTime(tried.time, seconds, nanoseconds);
        EXPECT_EQ(seconds, tried.seconds) << tried.time.year;
        EXPECT_EQ(nanoseconds, tried.nanoseconds) << tried.time.year;
    }
}

TEST(SystemTime, GoesBackToAStamp)
{
    Controller plc;
    const KQ::Core::CRealtime now{1970, 1, 1, 0, 0, 0, 10, 200, 0};
    const auto back_by = [&](long milliseconds) {
        unsigned long seconds = 0;
        long nanoseconds = 0;
        vorta::SysTime::realToCorrectedSysTime(now, long(vorta::SysTime::msCount()) - milliseconds, seconds,
                                               nanoseconds);
        return std::pair(seconds, nanoseconds);
    };
    // 10.2 s less 1.5 s has to borrow a second for the nanoseconds, which gives 8 s and 700 ms;
    // 10.2 s less 1.1 s needs no borrowing.
    EXPECT_EQ(back_by(1500), std::pair(8ul, 700'000'000l));
    EXPECT_EQ(back_by(1100), std::pair(9ul, 100'000'000l));
}

/// One test: what the module has once found out stays.
TEST(RuntimeQueries, WaitForTheController)
{
    Controller plc({.version = "J493", .target_kind = 3});
    // The first questions have to come before the globals are offered: they get false and a null
    // pointer, and this early answer must not be kept once the globals are there.
    platform::offer_system_globals(false);
    EXPECT_FALSE(KQ::Core::IsServiceMode());
    EXPECT_EQ(KQ::Core::GetHxVersionStr(), nullptr);
    platform::offer_system_globals(true);
    EXPECT_STREQ(KQ::Core::GetHxVersionStr(), "J4.93");
    EXPECT_STREQ(GetHxVersionStr(), "J4.93");

    plc.hide("targetIsHxSim");
    EXPECT_EQ(KQ::Core::GetAddressOfSymbol("targetIsHxSim"), nullptr);
    EXPECT_TRUE(KQ::Core::IsHxSim());

    KQ::Core::CRealtime time{};
    KQ::Core::GetRealtime(time);
    EXPECT_EQ(time.weekday, 0); // a Sunday, which the clock shows as 7
}

} // namespace
