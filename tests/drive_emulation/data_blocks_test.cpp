// Blocks of data in segments, and the parameter sequences that arrive in them.

#include "emulated_drive_bench.h"

#include <gtest/gtest.h>
#include <numeric>

using namespace drive_emulation;

namespace
{

using Bytes = std::vector<uint8_t>;

// Bytes 1, 2, 3 and so on, so that the data differ from zero padding at their start. After 255 the
// count wraps: in a block of 300, byte 255 is 0 and byte 256 is 1 again.
Bytes counting(size_t length)
{
    Bytes bytes(length);
    std::iota(bytes.begin(), bytes.end(), uint8_t{1});
    return bytes;
}

// Lowest byte first, as block lengths are announced: 300 is 0x12C and becomes 2C 01 00 00.
Bytes little_endian(uint32_t value)
{
    return {static_cast<uint8_t>(value), static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value >> 16),
            static_cast<uint8_t>(value >> 24)};
}

/// Through the cyclic channel, six bytes in a request.
uint16_t download(EmulatedDriveBench& drive, uint16_t par_id, const Bytes& block)
{
    // Writing the length to the parameter itself opens the download; the segments then go to
    // parameters common to all blocks. The first refusal ends the function and its error is
    // returned, 0 meaning that the whole block was taken.
    if (const Answer answer = drive.write_bytes(par_id, little_endian(static_cast<uint32_t>(block.size())));
        answer.refused())
        return answer.error();
    // The second condition lets an empty block through once, so that it too is closed by a last
    // segment.
    for (size_t at = 0; at < block.size() || at == 0; at += 6) {
        // Counts a full segment as the last one if nothing follows it. 13 bytes go as 6, 6 and 1,
        // while 6 bytes go as a single last segment and not as 6 and 0.
        const bool last = at + 6 >= block.size();
        const Bytes segment(block.begin() + static_cast<long>(at),
                            block.begin() + static_cast<long>(std::min(at + 6, block.size())));
        const uint16_t command = last ? parid::write_last_block_segment : parid::write_block_segment;
        if (const Answer answer = drive.write_bytes(command, segment); answer.refused())
            return answer.error();
        if (last)
            break;
    }
    return 0;
}

// Reading the parameter returns the length and opens the upload, after which the segments have to
// be read in order, the final one through its own parameter.
Bytes upload(EmulatedDriveBench& drive, uint16_t par_id)
{
    const uint32_t length = drive.read(par_id).u4();
    Bytes block;
    // Strictly less, so that a remainder of exactly six bytes is left for the last segment. For 13
    // bytes the loop reads two segments and the last one brings one byte; for 6 it reads none.
    while (block.size() + 6 < length) {
        const Answer segment = drive.read(parid::read_block_segment);
        block.insert(block.end(), segment.data.begin(), segment.data.begin() + 6);
    }
    const Answer segment = drive.read(parid::read_last_block_segment);
    block.insert(block.end(), segment.data.begin(), segment.data.begin() + 6);
    // The cyclic channel has no length for a segment, so the drive has to fill the unused bytes of
    // the last one with zeros. They are checked before they are cut off.
    for (size_t k = length; k < block.size(); k++)
        EXPECT_EQ(block[k], 0) << "behind the block's end";
    block.resize(length);
    return block;
}

TEST(DataBlocks, ComeBackAsTheyWereSent)
{
    EmulatedDriveBench drive;
    // One byte, exactly one segment, one byte more, remainders of four and one, and a length that
    // is too long for a single mailbox answer.
    for (size_t length : {1U, 6U, 7U, 10U, 13U, 300U}) {
        EXPECT_EQ(download(drive, parid::sequence_data, counting(length)), 0);
        EXPECT_EQ(upload(drive, parid::sequence_data), counting(length));
        // Reads the same data a second time, now through the mailbox, so an upload must not use
        // them up.
        const Answer announced = drive.mailbox(parid::sequence_data, false);
        EXPECT_EQ(announced.u4(), length);
        Bytes block;
        // A mailbox segment holds up to 252 bytes, so 300 come as 252 and 48. Its answer has a
        // length of its own and brings no padding, hence the comparison without a cut.
        if (length > 252)
            block = drive.mailbox(parid::read_block_segment, false).data;
        const Bytes last = drive.mailbox(parid::read_last_block_segment, false).data;
        block.insert(block.end(), last.begin(), last.end());
        EXPECT_EQ(block, counting(length));
    }
}

// Runs through refusals in which each step depends on the state that the one before has left.
TEST(DataBlocks, RefuseSegmentsThatDoNotFit)
{
    EmulatedDriveBench drive;
    EXPECT_EQ(drive.read(parid::read_block_segment).error(), error::no_upload);
    EXPECT_EQ(drive.write_bytes(parid::write_block_segment, {1}).error(), error::no_download);
    EXPECT_EQ(drive.read(parid::sequence_data).error(), error::upload_data_missing);

    EXPECT_EQ(download(drive, parid::sequence_data, counting(6)), 0);
    // Opens the upload. The second read is refused but leaves it open, as the next error shows: it
    // is about the kind of segment and not about a missing upload.
    drive.read(parid::sequence_data);
    EXPECT_EQ(drive.read(parid::sequence_data).error(), error::upload_active);
    EXPECT_EQ(drive.read(parid::read_block_segment).error(), error::upload_segment_is_last);
    EXPECT_EQ(drive.read(parid::read_last_block_segment).error(), error::no_upload); // the error has ended it

    // Here too the repeated announcement leaves the first one valid. The last segment comes too
    // early, with 1 of 20 bytes, and ends the download; otherwise the next announcement would be
    // refused as download_active and not for its size.
    drive.write_bytes(parid::sequence_data, little_endian(20));
    EXPECT_EQ(drive.write_bytes(parid::sequence_data, little_endian(20)).error(), error::download_active);
    EXPECT_EQ(drive.write_bytes(parid::write_last_block_segment, {1}).error(),
              error::download_segment_not_last);
    EXPECT_EQ(drive.write_bytes(parid::sequence_data, little_endian(0xFFFFFFFF)).error(),
              error::out_of_drive_memory);
}

// An upload that is half read must not go on with bytes of a newer block. The new download ends
// it, and a fresh upload delivers the new data from their start.
TEST(DataBlocks, ReplacedDataEndTheirUpload)
{
    EmulatedDriveBench drive;
    download(drive, parid::sequence_data, counting(20));
    drive.read(parid::sequence_data);
    drive.read(parid::read_block_segment);
    EXPECT_EQ(download(drive, parid::sequence_data, counting(30)), 0);
    EXPECT_EQ(drive.read(parid::read_block_segment).error(), error::no_upload);
    EXPECT_EQ(upload(drive, parid::sequence_data), counting(30));
}

// Sequence data that were never sent are refused as missing, but an empty diagnosis block is a
// valid answer, and its upload is still closed with a last segment.
TEST(DataBlocks, TheEmptyDiagnosisBlockHasLengthZero)
{
    EmulatedDriveBench drive;
    EXPECT_EQ(drive.read(parid::diagnosis_data).u4(), 0U);
    EXPECT_EQ(drive.read(parid::read_last_block_segment).error(), 0);
}

/// Index and length, padding, then the items: 584 = 7; 417 = -5000 and 418 = 20; 585 = 9.
Bytes sequence_with_three_items(uint16_t second_parameter = parid::stop_after_trigger)
{
    // Index 1 in two bytes, then length 24 in four. The length counts only the items and not these
    // twelve bytes.
    Bytes data = {1, 0, 24, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    // Groups of six bytes, a parameter number and four bytes of value, lowest byte first: -5000 is
    // 0xFFFFEC78. The second item is a record and takes two groups, with 0 in place of the number
    // in its second one.
    const Bytes items = {0x48,
                         0x02,
                         7,
                         0,
                         0,
                         0,
                         static_cast<uint8_t>(second_parameter),
                         static_cast<uint8_t>(second_parameter >> 8),
                         0x78,
                         0xEC,
                         0xFF,
                         0xFF,
                         0,
                         0,
                         20,
                         0,
                         0,
                         0,
                         0x49,
                         0x02,
                         9,
                         0,
                         0,
                         0};
    data.insert(data.end(), items.begin(), items.end());
    return data;
}

TEST(Sequences, WriteOneItemInEachCycle)
{
    EmulatedDriveBench drive;
    const Answer stored = drive.mailbox(parid::sequence_index_and_data, true, sequence_with_three_items());
    EXPECT_EQ(stored.par_id, parid::sequence_index_and_data);
    EXPECT_EQ(stored.data.size(), 6U);

    EXPECT_EQ(drive.write(parid::sequence_init, 1).error(), 0);
    // The write of sequence_init already takes a cycle, so with these two there are three cycles
    // for three items.
    drive.cycle(2);
    EXPECT_TRUE(drive.status() & drive_status::SEQUENCE_DONE);
    EXPECT_EQ(drive.read(parid::function_block_user_i4_variable1).i4(), 7);
    EXPECT_EQ(drive.read(417).i4(), -5000);
    EXPECT_EQ(drive.read(418).u1(), 20);
    EXPECT_EQ(drive.read(parid::function_block_user_i4_variable2).i4(), 9);
    // An index without a sequence is refused, and it also clears the bit of the sequence that was
    // done before.
    EXPECT_EQ(drive.write(parid::sequence_init, 2).error(), error::sequence_missing);
    EXPECT_FALSE(drive.status() & drive_status::SEQUENCE_DONE);
    const Answer refused = drive.write(parid::sequence_init, 11);
    EXPECT_EQ(refused.error(), error::u4_above_max);
    EXPECT_EQ(refused.info(), 10U);
}

TEST(Sequences, ARefusedItemEndsThemWithoutTouchingOtherAnswers)
{
    EmulatedDriveBench drive;
    drive.mailbox(parid::sequence_index_and_data, true,
                  sequence_with_three_items(parid::position_controller_set_position));
    // The first item is written in the cycle of this request. That leaves the second one, which is
    // read-only here, for the cycle of the read below.
    drive.write(parid::sequence_init, 1);
    const Answer other = drive.read(parid::boot_state); // served in the cycle of the refused item
    EXPECT_EQ(other.par_id, parid::boot_state);
    EXPECT_EQ(other.u2(), 16);
    drive.cycle(3);
    // Still 0 although there was time for the third item: the sequence has ended at the refused
    // one.
    EXPECT_EQ(drive.read(parid::function_block_user_i4_variable2).i4(), 0);
    // Two entries, read in order: first that the sequence failed, then the error of the write that
    // caused it.
    const Answer first = drive.read(parid::drive_error_record);
    EXPECT_EQ(first.u2(), error::sequence_write_failed);
    EXPECT_EQ(first.at<uint32_t>(2), 1U);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::parameter_read_only);
}

} // namespace
