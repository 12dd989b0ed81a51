// Single parameters, lists, sequences and transfers over the network under disturbances.

#include "disturbances.h"

#include "parameter_lists.h"
#include "parid_access.h"
#include "parid_transfer.h"

#include "data_module.h"
#include "parameter_ids.h"

namespace disturbances::transfer_rows
{

// Runs the blocks for single parameters, lists, sequences, tables and network transfers through
// disturb. Every row passes disturb_service, which marks that the axis goes on after an error and
// adds the block's name to failure messages. Blocks that work on something prepared, such as a
// downloaded sequence, a table in the controller or a network channel, get it from a set_up
// function in their row.
constexpr uint16_t written = parid::lag_error_warning;
constexpr uint16_t sent = parid::position_controller_actual_position;

/// None of these blocks commands the axis.
template <class Block>
void disturb_service(Row<Block> row)
{
    // One test runs several blocks, so a failure inside disturb would not tell by itself which of
    // them it belongs to.
    SCOPED_TRACE(Block::exported_name);
    row.after_error = AfterError::goes_on;
    disturb(row);
}

TEST(Disturbed, SingleParameters)
{
    // Shared by the two blocks that follow: the first stores what it reads here, the second sends
    // what is here.
    float value = 100;
    disturb_service<MC_KQ_ReadParID_typ>(
        {{.ParID = written, .DataAddress = &value, .DataType = any_data_type}});
    value = 100; // the simulated drive has answered 0, which the emulated one does not take
    disturb_service<MC_KQ_WriteParID_typ>(
        {{.ParID = written, .DataAddress = &value, .DataType = any_data_type}});
    disturb_service<MC_KQ_ReadParIDText_typ>({{.ParID = written}});
    disturb_service<MC_KQ_WriteParIDText_typ>({{.ParID = written, .DataText = "100"}});
}

TEST(Disturbed, ParameterListsTablesAndSequences)
{
    // The list and the sequence hold pointers into this array, and the rows hold pointers to them,
    // so all three have to live until the last row is done.
    par_entry_text9 entries[] = {{written, "100"}};
    // The length is in bytes, not in entries: sizeof takes in the whole array.
    const ParList list = {.length = sizeof(entries), .entries = entries, .mode = par_list_mode::text9};
    const ParSequ sequence = {
        .length = sizeof(entries), .entries = entries, .index = 1, .format = par_list_mode::text9};
    disturb_service<MC_KQ_InitParList_typ>({{.ParList = &list}});
    disturb_service<MC_KQ_DownloadParSequ_typ>({{.ParSequ = &sequence}});
    // The block starts a sequence that is already in the drive, so set_up downloads the same one,
    // with index 1, first.
    disturb_service<MC_KQ_InitParSequ_typ>(
        {.inputs = {.ParSequ = &sequence}, .set_up = [&](Machine& machine) {
             machine.execute(MC_KQ_DownloadParSequ_typ{.Axis = &machine.axis, .ParSequ = &sequence});
         }});
    disturb_service<MC_KQ_ReadParList_typ>({{.ParList = &list}});
    disturb_service<MC_KQ_InitParTabObj_typ>(
        {.inputs = {.DataObjectName = "table"}, .set_up = [](Machine& machine) {
             const char* table =
                 R"(<DraxisParameters><Parameter ID="161" Value="1000" /></DraxisParameters>)";
             // The name has to be that of DataObjectName in the row, or the block would not find
             // the table.
             machine.plc.add(
                 {.name = "table", .nc_type = data_module_type::parameter_table, .sections = {{2, table}}});
         }});
}

TEST(Disturbed, MC_KQ_InitModPos) { disturb_service<MC_KQ_InitModPos_typ>({{.Period = 3600}}); }

TEST(Disturbed, SendChannels)
{
    // Changes the parameter with each preparation, so the channel never gets what it had. The
    // inputs leave ParID out, so the first preparation makes it the actual position, the second
    // the set position, the third the actual position again.
    disturb_service<MC_KQ_InitSendParID_typ>({.inputs = {.Channel = 1}, .prepare = [](Machine&, auto& block) {
                                                  block.ParID = block.ParID == sent
                                                                    ? parid::position_controller_set_position
                                                                    : sent;
                                              }});
    disturb_service<MC_KQ_ReadCyclicPosition_typ>({.drives = Drives::simulated, .fresh_drive = true});
}

TEST(Disturbed, ReceiveChannels)
{
    // Receiving needs a sender, so the master lies on another drive than the axis.
    disturb_service<MC_KQ_InitMasterParIDTransfer_typ>({.master = MasterAxis::on_other_drive});
    disturb_service<MC_KQ_InitReceiveParID_typ>(
        {.inputs = {.SendChannel = 1}, .master = MasterAxis::on_other_drive});
    disturb_service<MC_KQ_InitReceiveNetworkData_typ>(
        {{.StationNumber = 9, .DataType = 4}, Drives::simulated});
    disturb_service<MC_KQ_InitReceiveNetworkEnc_typ>(
        {.inputs = {.Mode = 1, .DeviceName = "Encoder", .DataPoint = {"Position"}},
         .drives = Drives::simulated,
         .set_up = [](Machine&) {
             // The key is made of the DeviceName and the DataPoint of the inputs; with other names
             // the block would not find its channel. The bus IF1 has to exist by now, as the
             // result of find_bus is used at once.
             platform::powerlink::driver().find_bus("IF1")->channels[{"Encoder", "Position"}] = {.node = 9};
         }});
}

} // namespace disturbances::transfer_rows
