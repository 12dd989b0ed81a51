/*
 * Tests the XML scanner and the helpers for counted text. The scanner works as a cursor: opening
 * the next element enters it, closing it moves behind its end past any children left unread, and a
 * search that finds no further child leaves the parent still to be closed. Scan keeps a document
 * together with its cursor, and the tests compare the order of names and return codes. The text
 * helpers take explicit lengths or buffer sizes, so their tests look at where reading and copying
 * stop.
 */
#include "core/xml/counted_text.h"
#include "core/xml/xml_scanner.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace nc_manager;

namespace
{

// The scanner state keeps reading from text after the constructor, so a Scan must not be copied or
// moved and its text must not be changed.
struct Scan
{
    explicit Scan(std::string document) : text(std::move(document))
    {
        nc_xmlMemOpen(text.data(), text.size(), &state, sizeof state);
    }

    /// Name of the next element, or "" when there is none.
    std::string next_element()
    {
        char name[20] = "";
        return nc_xmlElOpenNext_GetName(state, name, sizeof name) == 0 ? name : "";
    }

    std::string text;
    nc_xml_scan state;
};

TEST(XmlScanner, WalksSiblingsAndSkipsChildren)
{
    // Closing b without opening c or d has to skip both, so that e comes next.
    Scan scan("<?xml version=\"1.0\"?> <r> <a x='1'/> <b> <c y='2' /> <d>text</d> </b> <e></e> </r>");
    EXPECT_EQ(scan.next_element(), "r");
    for (const char* name : {"a", "b", "e"}) {
        EXPECT_EQ(scan.next_element(), name);
        EXPECT_EQ(nc_xmlElClose(scan.state), 0);
    }
    EXPECT_EQ(scan.next_element(), "");
    EXPECT_EQ(nc_xmlElClose(scan.state), 0);
    // r was the last open element, so there is nothing left to close.
    EXPECT_EQ(nc_xmlElClose(scan.state), -1);
}

TEST(XmlScanner, PassesOverCommentsAndValues)
{
    // Each document shows the same picture, r with the children a and b, if markup in comments, in
    // quoted values and in plain text is told apart. Quotes count inside a tag and not in text,
    // and a comment does not begin inside a value.
    const struct
    {
        const char* name;
        const char* document;
    } cases[] = {
        {"elements in comments", "<!-- <x> --><r><!-- <x y='1' /> --><a><!-- <x> --></a><b /></r>"},
        {"closings in comments", "<r><!-- </r> --><a><!--> </a> /> --></a><b /><!----></r>"},
        {"closings in values", R"(<r n="in/>out"><a n='</a>'><c n="'/>" m='"<x'/></a><b n="/>" /></r>)"},
        {"quotes outside of tags", "<r>it's<a>6\"<!-- don't --></a>'<b /></r>"},
        {"a comment in a value is none", "<r n='<!--'><a n='<!--' /><b n='-->' /></r>"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Scan scan(test.document);
        EXPECT_EQ(scan.next_element(), "r");
        for (const char* name : {"a", "b"}) {
            EXPECT_EQ(scan.next_element(), name);
            EXPECT_EQ(nc_xmlElClose(scan.state), 0);
        }
        EXPECT_EQ(scan.next_element(), "");
        EXPECT_EQ(nc_xmlElClose(scan.state), 0);
    }
}

TEST(XmlScanner, ClosesAnEmptyElementWithoutItsParent)
{
    // Without a blank the slash stays part of the name, so "b/" is reported. Closing it must still
    // end b alone. Were it taken for an open element, the search for its end would run on into r
    // and d would be lost.
    Scan scan("<r><a><c/></a><b/><d /></r>");
    for (const char* name : {"r", "a", "b/", "d"}) {
        EXPECT_EQ(scan.next_element(), name);
        EXPECT_TRUE(*name == 'r' || nc_xmlElClose(scan.state) == 0);
    }
    EXPECT_EQ(scan.next_element(), "");
    // This holds already, before r has been closed by a call.
    EXPECT_TRUE(is_whole(scan.state));
}

TEST(XmlScanner, DescendsAndComesBack)
{
    // Here a blank separates the slash from the bracket, so c is not an empty element and the
    // closing tag behind it belongs to it.
    Scan scan("<r><a><c/ ></c></a><b></b></r>");
    EXPECT_EQ(scan.next_element(), "r");
    EXPECT_EQ(scan.next_element(), "a");
    EXPECT_EQ(scan.next_element(), "c/"); // the name ends at the blank
    EXPECT_EQ(nc_xmlElClose(scan.state), 0);
    // b is not offered yet, because it lies outside of a, which is still open.
    EXPECT_EQ(scan.next_element(), "");
    EXPECT_EQ(nc_xmlElClose(scan.state), 0);
    EXPECT_EQ(scan.next_element(), "b");
}

TEST(XmlScanner, ReadsAttributesWhateverTheirForm)
{
    struct Attribute
    {
        std::string name, value;
        bool operator==(const Attribute&) const = default;
    };
    // The buffers hold 7 characters and the terminating zero, so longer names and values are cut
    // but the scan goes on behind them. A value without quotes is not taken: x comes out empty and
    // 5 follows as a name of its own. A name counts once a blank or '=' has ended it, so "<a x "
    // yields x and "<a xy" yields nothing.
    const struct
    {
        const char* document;
        std::vector<Attribute> attributes;
    } cases[] = {
        {"<a x=\"1\" y = '2\"' zzzzzzzzz=\"longer than the buffer\">",
         {{"x", "1"}, {"y", "2\""}, {"zzzzzzz", "longer "}}},
        {"<a />", {}},
        {"<a x=5 y='6'/>", {{"x", ""}, {"5", ""}, {"y", "6"}}},
        {"<a x='' />", {{"x", ""}}},
        {"<a x='1", {{"x", ""}}}, // the text ends first, whatever is missing
        {"<a x=", {{"x", ""}}},
        {"<a x ", {{"x", ""}}},
        {"<a xy", {}},
        {"<a ", {}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.document);
        Scan scan(test.document);
        EXPECT_EQ(scan.next_element(), "a");
        std::vector<Attribute> attributes;
        char name[8], value[8];
        // The limit ends the loop should the scanner stop moving forward. It lies above the three
        // attributes expected at most.
        while (attributes.size() < 10 &&
               nc_xmlAttrNext_GetData(scan.state, name, sizeof name, value, sizeof value) == 0)
            attributes.push_back({name, value});
        EXPECT_EQ(attributes, test.attributes);
    }
}

TEST(XmlScanner, FindsTheEndOfATag)
{
    Scan scan("<a x='1>2'>text");
    scan.next_element();
    // The bracket inside the quoted value does not end the tag.
    EXPECT_STREQ(nc_xmlElAct_PtrAfterLineEnd(scan.state), "text");
    scan.state.pos = scan.state.end;
    EXPECT_EQ(nc_xmlElAct_PtrAfterLineEnd(scan.state), nullptr);
    // The size given is one byte short of the state.
    EXPECT_EQ(nc_xmlMemOpen("", 0, &scan.state, sizeof scan.state - 1), nullptr);
}

TEST(CountedText, ReadsNumbers)
{
    EXPECT_EQ(nc_text_to_UINT("0x1F"), 31);
    // The result has 16 bits, so 65537 wraps to 1.
    EXPECT_EQ(nc_text_to_UINT("65537"), 1);
    // A leading zero does not mean octal, which would give 8.
    EXPECT_EQ(nc_text_to_ulong("010"), 10u);
    EXPECT_EQ(nc_text_to_ulong("4294967295"), 4294967295u);
    // Reading stops at the counted length although more digits follow in memory.
    EXPECT_EQ(nc_text_to_ulong(std::string_view("123456", 3)), 123u);
    EXPECT_EQ(nc_text_to_ulong(""), 0u);
    EXPECT_EQ(nc_text_to_REAL("-1.5e3"), -1500.0f);
}

TEST(CountedText, CopiesUpToASeparator)
{
    // The separator is found at its place in the whole text even when the copy is cut: "Much too
    // long" has its comma at 13 while the copy keeps 7 characters. Without a separator the text is
    // copied up to its end and the result is null, shown here as -1.
    const struct
    {
        std::string text;
        blanks treatment;
        const char* copied;
        int separator; ///< position, -1 = none
    } cases[] = {
        {"  Name , 5", blanks::trim, "Name", 7},
        {"  Name , 5", blanks::keep, "  Name ", 7},
        {"  Name , 5", blanks::skip_leading, "Name ", 7},
        {"   ,", blanks::trim, "", 3},
        {"Name", blanks::trim, "Name", -1},
        {"Much too long,5", blanks::trim, "Much to", 13},
    };
    for (const auto& test : cases) {
        char copy[8];
        const char* start = test.text.data();
        const char* found = string_copy_until_separator(copy, sizeof copy, start, start + test.text.size(),
                                                        ',', test.treatment);
        EXPECT_STREQ(copy, test.copied) << test.text;
        EXPECT_EQ(found ? found - start : -1, test.separator) << test.text;
    }
}

TEST(CountedText, ComparesAndFormats)
{
    // The length applies to the first text, and the second has to end exactly there. With 6
    // "gAxis12" matches "gAxis1", but not itself.
    EXPECT_EQ(text_string_compare("gAxis12", "gAxis1", 6), 0);
    EXPECT_NE(text_string_compare("gAxis12", "gAxis1", 5), 0);
    EXPECT_NE(text_string_compare("gAxis12", "gAxis12", 6), 0);
    EXPECT_EQ(nc_xml_txt_compare({"ab", 2}, {"abc", 2}), 0);
    EXPECT_EQ(nc_xml_txt_compare({"ab", 2}, {"abc", 3}), 1);
    char version[7];
    // The hexadecimal digits are the digits of the version, and the buffer just holds its 6
    // characters and the zero.
    nc_version_to_string(0x2450, version);
    EXPECT_STREQ(version, "2.45.0");
    char text[8] = "Node";
    strcat_number_and_string(text, sizeof text, 12, " is off");
    // The number fits but the text behind it is cut after one blank, as 7 characters fill the
    // buffer.
    EXPECT_STREQ(text, "Node12 ");
}

} // namespace
