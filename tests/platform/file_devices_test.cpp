// File calls work in steps, and no name leads out of its device.

#include "bench/controller.h"
#include "files.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

/// Repeats the call as modules do. Returns how often it was busy.
template <class Call>
int run(void (*function)(Call*), Call& call)
{
    // The call keeps its progress in the structure, so the same one is passed until its status is
    // no longer busy. The first call is made in any case, and busy counts the answers before the
    // final one.
    call.enable = 1;
    int busy = 0;
    for (function(&call); call.status == platform::status::file_call_busy; function(&call))
        ++busy;
    return busy;
}

TEST(FileDevices, WriteReadCopyAndDelete)
{
    Controller plc;
    FileCreateCall create{"USER", "traces.txt"};
    // One busy answer means that the work is done by the second call, so a single call is not
    // enough.
    EXPECT_EQ(run(FileCreate, create), 1);
    ASSERT_EQ(create.status, 0);
    char text[] = "0123456789";
    // Offset 0 and 10 bytes: the terminating zero of the text is not written.
    FileDataCall write{create.ident, 0, text, 10};
    run(FileWrite, write);
    EXPECT_EQ(write.status, 0);
    FileCloseCall close{create.ident};
    run(FileClose, close);
    EXPECT_EQ(plc.files().read("traces.txt"), "0123456789");

    // The assignment replaces the whole structure, including the ident, so the file had to be
    // closed before.
    run(FileCreate, create = {"USER", "traces.txt"});
    EXPECT_EQ(create.status, platform::status::file_exists);

    FileOpenCall open{"USER", "traces.txt"};
    run(FileOpen, open);
    EXPECT_EQ(open.length, 10u);
    FileDataCall read{open.ident, 8, text, 2};
    run(FileRead, read);
    EXPECT_EQ(std::string(text, 2), "89");
    // Bytes 8 to 10 are wanted but the last one is 9. The call fails rather than delivering the
    // two that exist.
    run(FileRead, read = {open.ident, 8, text, 3});
    EXPECT_EQ(read.status, platform::status::host_error) << "beyond the end";
    run(FileClose, close = {open.ident});

    FileCopyCall copy{"USER", "traces.txt", "USER", "other"};
    run(FileCopy, copy);
    FileDeleteCall remove{"USER", "traces.txt"};
    run(FileDelete, remove);
    uint32_t directory = 0;
    char entry[272];
    ASSERT_EQ(DirOpen("USER", "", &directory), 0u);
    EXPECT_EQ(DirReadEx(directory, entry, sizeof entry), 0u);
    // The copy remains after its source has been deleted, and it is the one entry left.
    EXPECT_STREQ(entry, "other");
    EXPECT_EQ(DirReadEx(directory, entry, sizeof entry), platform::status::end_of_directory);
    DirClose(directory);
}

TEST(FileDevices, NoNameLeadsOutOfTheDevice)
{
    Controller plc;
    plc.files().write("folder/file", "inside");
    // A backslash separates folders like a slash does. "folder/../../file" goes down once and up
    // twice, so it ends above the device.
    for (const char* name : {"../file", "folder/../../file", "..\\file", "/../file"}) {
        FileCreateCall create{"USER", name};
        run(FileCreate, create);
        EXPECT_EQ(create.status, platform::status::file_missing) << name;
    }
    // Going up is allowed as long as the path stays inside: this one comes down to folder/file.
    FileOpenCall open{"USER", "/folder/../folder\\file"};
    run(FileOpen, open);
    EXPECT_EQ(open.status, 0);
    run(FileOpen, open = {"NONE", "file"});
    EXPECT_EQ(open.status, platform::status::device_unknown);
}

} // namespace
