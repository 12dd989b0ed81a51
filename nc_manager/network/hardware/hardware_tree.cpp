/*
 * Enters the component that a drive's hardware reader has just finished into the controller's
 * hardware tree, below the drive's station. The station is looked up once per drive and its ident
 * kept in the drive record; then place and attributes are gathered in local objects and handed
 * over in a single call. A component without a place is left out, and a refused entry is logged
 * without stopping the caller. A separate function writes the tree to a file.
 */
#include "network/hardware/hardware_tree.h"

#include "core/runtime/platform_functions.h"
#include "core/state/logbook_entries.h"
#include "core/state/participation.h"
#include "core/xml/counted_text.h"
#include "files.h"
#include "network/drive_access/drive_families.h"
#include "network/interfaces/node_access.h"

namespace nc_manager
{
namespace
{

/// Returns true when the drive's station is in the tree.
bool find_station(drive_node& node)
{
    // Both outcomes are remembered, so a missing station isn't searched again for the next
    // component until the state is back at not_done.
    hardware_tree_place& place = node.hardware_tree;
    if (place.state != hardware_tree_place::not_done)
        return place.state == hardware_tree_place::found;

    const log_text name = station_name(node);
    NameQuestion question{.name = name, .answer = 0};
    // The unplug action needs the ident from the first call, hence the order. It runs once, before
    // the first component is entered; repeated per component it would come between entries that
    // belong together.
    const bool found =
        node.powerlink->plAction(0, platform::pl_action::get_ident, &question, sizeof question) == 0 &&
        node.powerlink->plAction(question.answer, platform::pl_action::node_unplugged, nullptr, 0) == 0;
    place.ident = question.answer;
    place.state = found ? hardware_tree_place::found : hardware_tree_place::missing;
    return found;
}

/// Attributes of an entry, in the order in which they are added.
class Attributes
{
public:
    void add_text(const char* name, const char* text)
    {
        // Empty texts take no place in the list, so the attributes stay contiguous.
        if (text[0] != '\0')
            attribute_[count_++] = {.name = name, .text = text, .number = 0};
    }
    void add_number(const char* name, uint32_t number)
    {
        attribute_[count_++] = {.name = name, .text = nullptr, .number = number};
    }
    // The entry gets a pointer to the array in this object, not a copy. This object and the texts
    // it points to must live until the entry has been handed over.
    void enter_into(PluggedComponent& entry) const
    {
        entry.attributes = attribute_;
        entry.attribute_count = count_;
    }

private:
    uint32_t count_ = 0;
    // Nothing checks the bounds. A drive can fill all six places: three texts, firmware, serial
    // number and one closing number. Another attribute needs a larger array.
    PluggedAttribute attribute_[6];
};

/// Returns false when the component has no place in the tree.
bool describe_place(const drive_node& node, PluggedComponent& entry)
{
    const hardware_reader& component = node.hardware_step;
    // The drive itself keeps the zeroed place of the entry: no type name, position 0.
    if (component.component == hardware_component::drive)
        return true;
    // Cards and motors count only once their memory has been read completely.
    if (component.eprom_status != eprom_complete)
        return false;

    const bool is_card = component.component == hardware_component::card;
    const drive_family* const family = family_of(node.drive_type);
    if (family == nullptr) {
        log_error(log_text("DrxHwInfo_InsertHwTree(%s): Undefined DRAXIS type %u",
                           is_card ? "plug-in card" : "motor", node.drive_type));
        return false;
    }
    // A family without a card name gets neither cards nor motors into the tree, and no error is
    // logged.
    if (family->card_name == nullptr)
        return false;
    if (is_card) {
        entry.type_name = family->card_name;
        entry.product_code = component.product_code;
        // Positions count from 1, so slot 0 becomes position 1; motors are numbered in the same
        // way.
        entry.position = component.slot + 1u;
    } else {
        entry.type_name = "DRAXIS-Q5";
        entry.product_code = family->tree_index;
        entry.position = component.motor + 1u;
    }
    return true;
}

void describe_component(const drive_node& node, const char* firmware, Attributes& attributes)
{
    const hardware_reader& component = node.hardware_step;
    const bool is_drive = component.component == hardware_component::drive;
    attributes.add_text("BarCode_String", component.serial_text);
    attributes.add_text("PluggedOrderNumber", component.order_number);
    attributes.add_text("HardwareRevision_String", component.revision);
    if (is_drive)
        attributes.add_text("FirmwareVersion_String", firmware);
    // A serial number of 0 counts as unknown and is left out.
    if (component.serial_number != 0)
        attributes.add_number("Serial_Number", component.serial_number);

    // The first slot of the oldest drives holds their network interface.
    const bool is_interface = component.component == hardware_component::card && component.slot == 0 &&
                              node.drive_type == oldest_drive_type;
    if (is_drive)
        attributes.add_number("PlugModuleSuppressWarning", 1);
    else if (!is_interface)
        attributes.add_number("HvcType", 2);
}

} // namespace

void DrxHwInfo_InsertHwTree(drive_node& node)
{
    PluggedComponent entry{};
    if (is_virtual(node) || !find_station(node) || !describe_place(node, entry))
        return;
    char firmware[7] = "";
    // Without a known version the text stays empty, and add_text then drops the attribute.
    if (node.operating_system.version != 0)
        nc_version_to_string(node.operating_system.version, firmware);
    Attributes attributes;
    describe_component(node, firmware, attributes);
    attributes.enter_into(entry);
    // The call comes while firmware and attributes are still in scope, because the entry points
    // into both.
    if (const Status status = node.powerlink->plAction(
            node.hardware_tree.ident, platform::pl_action::node_plugged, &entry, sizeof entry))
        log_error(log_text("DrxHwInfo_InsertHwTree(): plAction(PNP_PLUGGED) error=%lu",
                           static_cast<unsigned long>(status)));
}

void DrxHwInfo_CreateHwTreeTextFile(const char* file_name)
{
    decltype(&::platform_fopen) open = nullptr;
    decltype(&::hwtreeShowEx) show = nullptr;
    // Both functions are looked up by name at run time. If either is missing, no file is opened.
    if (get_p_hx_function("_hwtreeShowEx", &show, when_missing::silent) ||
        get_p_hx_function("_fopen", &open, when_missing::silent))
        return;
    if (void* const file = open(file_name, "w"))
        show(file, 7, 0, 1);
}

} // namespace nc_manager
