// The digital inputs and outputs of the three kinds of drives.

#include "bus_drive.h"

#include "digital_io.h"

namespace digital_io
{

TEST(DigitalPins, AnOutputIsWrittenAsItsDriveNeedsIt)
{
    // Each row gets a machine of its own, so the setting up is among its writes every time. The
    // output is written as a bit, 4 for number 3 and 256 for number 9. The value false is not a 0
    // but the same bit sent to another parameter, as in the first row. Number 9 is refused on type
    // 5 and accepted on type 12.
    const struct
    {
        uint8_t type, slot, number;
        bool value;
        Writes expected; ///< none = refused
    } rows[] = {{8, 2, 3, false, {{6010, 12}, {5914, 4}}},
                {8, 1, 3, true, {}},
                {5, 1, 3, true, {{97, 2}, {6009, 12}, {5905, 4}}},
                {5, 1, 9, true, {}},
                {12, 1, 9, true, {{5905, 256}}}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "type " << +row.type << ", output " << +row.number);
        BusDrive machine(row.type);
        MC_WriteDigitalOutput_typ write{.Axis = machine.axis,
                                        .Slot = row.slot,
                                        .OutputNumber = row.number,
                                        .Execute = true,
                                        .Value = row.value};
        machine.run(write);
        EXPECT_EQ(write.Done, !row.expected.empty());
        EXPECT_EQ(write.ErrorID, row.expected.empty() ? 29217 : 0);
        EXPECT_EQ(machine.writes(), row.expected);
    }
}

TEST(DigitalPins, TheWordBehindAnotherOneIsReadAtItsPlace)
{
    BusDrive machine(5);
    // 0x02 is the bit of output 2. The word of the inputs stays 0, so the output reads true only
    // if it is taken from its own word.
    machine.drive.set<uint16_t>(5641, 0x02);
    MC_ReadDigitalInput_typ input{.Axis = machine.axis, .Slot = 1, .InputNumber = 7, .Enable = true};
    // The input runs alone first, so that its word is set up before that of the output.
    machine.run(input);
    MC_ReadDigitalOutput_typ output{.Axis = machine.axis, .Slot = 1, .OutputNumber = 2, .Enable = true};
    machine.run(input, output);
    EXPECT_TRUE(input.Valid && !input.Value && output.Valid && output.Value);
}

TEST(DigitalPins, ReadersShareAWordAndSetItUpAgainAfterARestart)
{
    BusDrive machine(5);
    // Bit 6, 0x40, belongs to input 7 and bit 7, 0x80, to input 8.
    machine.drive.set<uint16_t>(5633, 0x40);
    machine.drive.set<uint16_t>(5641, 0x02);
    MC_ReadDigitalInput_typ seventh{.Axis = machine.axis, .Slot = 1, .InputNumber = 7, .Enable = true};
    MC_ReadDigitalInput_typ eighth = seventh, sixth = seventh;
    eighth.InputNumber = 8;
    sixth.InputNumber = 6;
    MC_ReadDigitalOutput_typ output{.Axis = machine.axis, .Slot = 1, .OutputNumber = 2, .Enable = true};
    machine.run(seventh, eighth, sixth, output);
    EXPECT_TRUE(seventh.Valid && seventh.Value && output.Valid && output.Value);
    EXPECT_TRUE(eighth.Valid && !eighth.Value);
    EXPECT_EQ(sixth.ErrorID, 29217);
    // Only two words are set up, one for the inputs and one for the outputs. A set of writes for
    // each reader would exceed this count.
    EXPECT_EQ(machine.writes().size(), 6U);

    machine.interrupt(true);
    // The other input is on now, so a value kept from before the restart would be noticed. The
    // readers are also called in reverse order, which lets the outputs come first.
    machine.drive.set<uint16_t>(5633, 0x80);
    machine.run(output, eighth, seventh);
    EXPECT_TRUE(seventh.Valid && !seventh.Value && eighth.Value && output.Value);

    machine.enable(eighth, false);
    // The bit of input 8 is still set on the drive, so Value is false because the block is
    // disabled.
    EXPECT_FALSE(eighth.Valid || eighth.Value || eighth.Busy);
}

} // namespace digital_io
