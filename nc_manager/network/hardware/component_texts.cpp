#include "network/hardware/component_texts.h"

#include "network/drive_access/drive_families.h"
#include "network/hardware/order_numbers.h"

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace nc_manager
{
namespace
{

constexpr const char* no_text = "-";
constexpr uint32_t has_product_type = 2; ///< bit of the EPROM's status

/// A text that fills its field has no terminator there.
template <size_t Size>
void store(char (&field)[Size], const char* text)
{
    const size_t length = strnlen(text, Size);
    std::memset(field, 0, Size);
    std::memcpy(field, text, length);
}

template <typename Record>
void store_texts(Record& record, const hardware_reader& component)
{
    store(record.order_number, component.order_number);
    store(record.serial_text, component.serial_text);
    store(record.revision, component.revision);
}

template <size_t Size>
void set_text(char (&text)[Size], const char* value)
{
    std::snprintf(text, Size, "%s", value);
}

/// The oldest drives tell no order number, but their products are known.
void look_up_order_number(const drive_node& node, hardware_reader& component)
{
    if (node.drive_type != oldest_drive_type)
        return;
    if (const char* const order_number = DrxHwInfo_DrxOrderInfo(component.product_code))
        std::snprintf(component.order_number, sizeof component.order_number, "%.*s",
                      static_cast<int>(sizeof order_information::order_number), order_number);
}

void treat_drive(drive_node& node, hardware_reader& drive)
{
    write_serial_text(drive.serial_text, drive.product_code, drive.serial_number);
    write_revision_text(drive.revision, drive.hw_revision);
    look_up_order_number(node, drive);
    if (drive.order_number[0] == '\0') {
        if (const drive_family* const family = family_of(node.drive_type))
            set_text(drive.order_number, family->order_number);
        else
            std::snprintf(drive.order_number, sizeof drive.order_number, "Unknown DRAXIS %d",
                          node.drive_type);
    }
    drive.eprom_status = eprom_complete;
    store_texts(node.hardware.drive, drive);
}

void treat_card(drive_node& node, hardware_reader& card)
{
    const bool has_type = (card.eprom_status & has_product_type) && card.product_type != 0;
    write_serial_text(card.serial_text, card.product_code, card.serial_number);
    write_revision_text(card.revision, card.hw_revision);
    look_up_order_number(node, card);
    if (has_type && card.order_number[0] == '\0')
        std::snprintf(card.order_number, sizeof card.order_number, "DRAXIS-CARD-%lu",
                      static_cast<unsigned long>(card.product_type));
    if (has_type && card.product_code == 0) {
        card.product_code = card.product_type;
        card.eprom_status = eprom_complete;
    }
    if (card.eprom_status == eprom_complete)
        store_texts(node.hardware.card[card.slot], card);
}

/// Memory that was never written reads as 0xFF.
bool is_written(const char* text) { return *text != '\0' && *text != '\xFF'; }

/// "12340000042A1" ends with the motor's revision.
void split_off_revision(hardware_reader& motor)
{
    constexpr size_t shortest = 13, longest = 15, revision_length = 2;
    const size_t length = std::strlen(motor.serial_text);
    if (length < shortest || length > longest)
        return;
    char* const revision = motor.serial_text + length - revision_length;
    if (!std::isalpha(static_cast<unsigned char>(*revision)))
        return;
    set_text(motor.revision, revision);
    *revision = '\0';
}

void treat_motor(drive_node& node, hardware_reader& motor)
{
    constexpr int serial_length = 16, order_length = 32, product_length = 4;
    const char* const serial = motor.motor_data;
    const char* const order = motor.motor_data + serial_length;
    motor.eprom_status = 0;
    if (!is_written(serial) && !is_written(order))
        return;
    motor.eprom_status = eprom_complete;
    std::snprintf(motor.serial_text, sizeof motor.serial_text, "%.*s", serial_length,
                  is_written(serial) ? serial : no_text);
    std::snprintf(motor.order_number, sizeof motor.order_number, "%.*s", order_length,
                  is_written(order) ? order : no_text);
    split_off_revision(motor);
    if (std::strlen(motor.serial_text) > product_length)
        motor.serial_number = std::strtoul(motor.serial_text + product_length, nullptr, 10);
    store_texts(node.hardware.motor[motor.motor], motor);
}

} // namespace

void write_serial_text(char (&text)[20], uint32_t product_code, uint32_t serial_number)
{
    constexpr uint32_t longest_decimal = 9999;
    if (product_code == 0)
        set_text(text, no_text);
    else
        std::snprintf(text, sizeof text, product_code <= longest_decimal ? "%04lu%07lu" : "%04lX%07lu",
                      static_cast<unsigned long>(product_code), static_cast<unsigned long>(serial_number));
}

void write_revision_text(char (&text)[4], uint16_t revision)
{
    std::memset(text, 0, sizeof text);
    if (revision == 0 || revision == 0xFFFF)
        return;
    text[0] = static_cast<char>(revision >> 8);
    text[1] = static_cast<char>(revision);
}

void DrxHwInfo_TreatData(drive_node& node)
{
    hardware_reader& component = node.hardware_step;
    switch (component.component) {
    case hardware_component::drive: treat_drive(node, component); break;
    case hardware_component::card: treat_card(node, component); break;
    default: treat_motor(node, component);
    }
}

} // namespace nc_manager
