// The parameters of a simulated drive behind which something happens: boot states, identification, data blocks, download.
#include <algorithm>
#include <iterator>

#include "error_numbers.h"
#include "parameter_ids.h"
#include "powerlink/drive_services.h"
#include "powerlink/simulated_drive.h"

namespace platform::powerlink
{

/// One function for each such parameter.
struct DriveServices
{
    using Service = Answer (*)(SimulatedDrive& drive, const Request& request);

    struct Entry
    {
        uint16_t par_id;
        Service read; ///< NULL: an ordinary value
        Service write;
    };

    static BlockTransfer& transfer(SimulatedDrive& drive, const Request& request)
    {
        return drive.transfer_[request.channel];
    }

    // Boot states.

    static Answer read_boot_state(SimulatedDrive& drive, const Request&)
    {
        return {bytes_of(drive.boot_state_)};
    }

    static Answer reset(SimulatedDrive& drive, const Request&)
    {
        drive.software.reset(drive.now_);
        drive.restart(boot_state::boot_loader);
        return {};
    }

    static Answer change_boot_state(SimulatedDrive& drive, const Request&)
    {
        drive.start_operating_system();
        return {};
    }

    /// Bits that a test has set come on top.
    static Answer read_general_status(SimulatedDrive& drive, const Request& request)
    {
        return {
            bytes_of(drive.general_status() | drive.get<uint32_t>(parid::general_status, request.channel))};
    }

    template <SimulatedAxis::Kind axis>
    static Answer read_error(SimulatedDrive& drive, const Request& request)
    {
        return drive.behaviour_[request.channel].axis[axis].take_error(drive.input_[request.channel]);
    }

    // Identification.

    static std::string identification_part(const SoftwareModule& module)
    {
        return bytes_of(module.length) + bytes_of(module.version) + bytes_of(module.date) + '\0';
    }

    static Answer read_identification(SimulatedDrive& drive, const Request& request)
    {
        if (!drive.has_identification)
            return Answer::refused(error::parameter_unknown);
        if (transfer(drive, request).reading())
            return Answer::refused(error::upload_active);
        return transfer(drive, request)
            .open_read(
                std::string{static_cast<char>(drive.type), static_cast<char>(drive.hardware_revision), 0, 0} +
                identification_part(drive.software.operating_system) +
                identification_part(drive.software.boot_loader));
    }

    /// Section 0 of a module tells at this place for which drive and hardware it is.
    static std::string module_section(const SimulatedDrive& drive)
    {
        constexpr size_t drive_type_at = 29;
        std::string section(drive_type_at + 8, '\0');
        section[drive_type_at] = static_cast<char>(drive.type);
        section[drive_type_at + 3] = static_cast<char>(drive.hardware_revision);
        return section;
    }

    static Answer select_module(SimulatedDrive& drive, const Request& request, SoftwareKind kind)
    {
        constexpr uint16_t module_missing = 2;
        drive.selected_module_ = kind;
        const SoftwareModule& module = drive.software.module(kind);
        if (!module.present())
            return Answer::refused(module_missing);
        transfer(drive, request).open_read(module_section(drive));
        return {bytes_of(module.length)};
    }

    static Answer select_boot_loader(SimulatedDrive& drive, const Request& request)
    {
        return select_module(drive, request, SoftwareKind::boot_loader);
    }

    static Answer select_operating_system(SimulatedDrive& drive, const Request& request)
    {
        return select_module(drive, request, SoftwareKind::operating_system);
    }

    static Answer read_version(SimulatedDrive& drive, const Request&)
    {
        return {bytes_of(drive.software.module(drive.selected_module_).version)};
    }

    static Answer read_date(SimulatedDrive& drive, const Request&)
    {
        return {bytes_of(drive.software.module(drive.selected_module_).date)};
    }

    static Answer select_section(SimulatedDrive& drive, const Request&)
    {
        return drive.type == 1 ? Answer::refused(error::parameter_unknown) : Answer{};
    }

    // Hardware.

    static const HardwareUnit& unit(SimulatedDrive& drive)
    {
        static const HardwareUnit empty_slot{.status = 0};
        const auto found = drive.hardware.find(drive.selected_unit_);
        return found != drive.hardware.end() ? found->second : empty_slot;
    }

    static Answer select_unit(SimulatedDrive& drive, const Request& request)
    {
        drive.selected_unit_ = request.value<uint8_t>();
        return {};
    }

    template <auto member>
    static Answer read_unit(SimulatedDrive& drive, const Request&)
    {
        return {bytes_of(unit(drive).*member)};
    }

    static Answer read_power_stages(SimulatedDrive& drive, const Request&)
    {
        return {bytes_of(drive.power_stages)};
    }
    static Answer read_slots(SimulatedDrive& drive, const Request&) { return {bytes_of(drive.slots)}; }

    static Answer read_order_text(SimulatedDrive& drive, const Request& request)
    {
        return transfer(drive, request).open_read(drive.order_text);
    }

    static Answer read_motor_text(SimulatedDrive& drive, const Request& request)
    {
        return transfer(drive, request).open_read(drive.motor_text);
    }

    // Data blocks.

    static Answer read_segment(SimulatedDrive& drive, const Request& request)
    {
        return transfer(drive, request).read_segment(request, false);
    }

    static Answer read_last_segment(SimulatedDrive& drive, const Request& request)
    {
        return transfer(drive, request).read_segment(request, true);
    }

    static Answer end_read(SimulatedDrive& drive, const Request& request)
    {
        transfer(drive, request).end_read();
        return {};
    }

    static Answer set_read_offset(SimulatedDrive& drive, const Request& request)
    {
        transfer(drive, request).set_position(request.value<uint32_t>());
        return {};
    }

    static Answer read_remaining(SimulatedDrive& drive, const Request& request)
    {
        return {bytes_of(transfer(drive, request).remaining())};
    }

    static Answer write_segment(SimulatedDrive& drive, const Request& request)
    {
        bool complete = false;
        return transfer(drive, request).write_segment(request, false, complete);
    }

    static Answer write_last_segment(SimulatedDrive& drive, const Request& request)
    {
        bool complete = false;
        Answer answer = transfer(drive, request).write_segment(request, true, complete);
        if (complete)
            take_block(drive, request);
        return answer;
    }

    static Answer end_write(SimulatedDrive& drive, const Request& request)
    {
        transfer(drive, request).end_write();
        return {};
    }

    /// The index parameter of a block says which one is meant.
    static uint16_t index_of(SimulatedDrive& drive, const Request& request, uint16_t par_id)
    {
        switch (par_id) {
        case parid::cam_data: return drive.get<uint16_t>(parid::automat_cam_data_index, request.channel);
        case parid::sequence_data: return drive.get<uint16_t>(parid::sequence_data_index, request.channel);
        default: return 0;
        }
    }

    static void take_block(SimulatedDrive& drive, const Request& request)
    {
        const uint16_t par_id = transfer(drive, request).target();
        std::string block = transfer(drive, request).end_write();
        if (par_id == parid::system_module_boot_loader)
            drive.software.receive(SoftwareKind::boot_loader, block);
        else if (par_id == parid::system_module_operating_system)
            drive.software.receive(SoftwareKind::operating_system, block);
        else
            drive.block(par_id, index_of(drive, request, par_id), request.channel) = std::move(block);
    }

    static Answer open_read(SimulatedDrive& drive, const Request& request)
    {
        if (transfer(drive, request).reading())
            return Answer::refused(error::upload_active);
        return transfer(drive, request)
            .open_read(
                drive.block(request.par_id, index_of(drive, request, request.par_id), request.channel));
    }

    /// A text is a block that always has the length of its parameter.
    static Answer open_text(SimulatedDrive& drive, const Request& request)
    {
        const size_t length = drive.values_.find(request.channel, request.par_id)->size();
        drive.block(request.par_id, 0, request.channel).resize(length);
        return open_read(drive, request);
    }

    static Answer announce(SimulatedDrive& drive, const Request& request)
    {
        return transfer(drive, request).open_write(request.par_id, request.value<uint32_t>());
    }

    /// Index, length and the first data in one request; an open download ends.
    static Answer announce_with_data(SimulatedDrive& drive, const Request& request, uint16_t block,
                                     uint16_t index)
    {
        struct Announcement
        {
            uint8_t index[2];
            uint8_t length[4];
            uint8_t reserved[6];
        };
        BlockTransfer& open = transfer(drive, request);
        drive.values_.write(request.channel, index, request.data);
        open.end_write();
        open.open_write(block,
                        Request{.data = request.data.substr(sizeof Announcement::index)}.value<uint32_t>());
        if (request.data.size() > sizeof(Announcement))
            open.take(request.data.substr(sizeof(Announcement)));
        if (open.is_complete())
            take_block(drive, request);
        return {};
    }

    static Answer announce_cam(SimulatedDrive& drive, const Request& request)
    {
        return announce_with_data(drive, request, parid::cam_data, parid::automat_cam_data_index);
    }

    static Answer announce_sequence(SimulatedDrive& drive, const Request& request)
    {
        return announce_with_data(drive, request, parid::sequence_data, parid::sequence_data_index);
    }

    // Download.

    static Answer burn(SimulatedDrive& drive, const Request&)
    {
        return drive.software.burn(drive.now_) ? Answer{} : Answer::refused(error::no_download);
    }

    static Answer read_burn_status(SimulatedDrive& drive, const Request&)
    {
        return {bytes_of(drive.software.burn_status(drive.now_))};
    }

    static constexpr Entry entries[] = {
        {parid::boot_state, read_boot_state, nullptr},
        {parid::system_sw_reset, nullptr, reset},
        {parid::system_change_boot_state, nullptr, change_boot_state},
        {parid::general_status, read_general_status, nullptr},
        {parid::drive_error_record, read_error<SimulatedAxis::real_axis>, nullptr},
        {parid::vax_error_record, read_error<SimulatedAxis::virtual_axis>, nullptr},
        {parid::drive_identification, read_identification, nullptr},
        {parid::system_module_boot_loader, select_boot_loader, announce},
        {parid::system_module_operating_system, select_operating_system, announce},
        {parid::system_module_version, read_version, nullptr},
        {parid::system_module_date_time, read_date, nullptr},
        {parid::system_module_section, nullptr, select_section},
        {parid::system_module_burn, nullptr, burn},
        {parid::system_module_burn_status, read_burn_status, nullptr},
        {parid::read_block_segment, read_segment, nullptr},
        {parid::read_last_block_segment, read_last_segment, nullptr},
        {parid::abort_block_read, nullptr, end_read},
        {parid::block_read_offset, nullptr, set_read_offset},
        {parid::block_read_remaining, read_remaining, nullptr},
        {parid::write_block_segment, nullptr, write_segment},
        {parid::write_last_block_segment, nullptr, write_last_segment},
        {parid::abort_block_write, nullptr, end_write},
        {parid::cam_data, open_read, announce},
        {parid::cam_data_with_index, nullptr, announce_cam},
        {parid::sequence_data, open_read, announce},
        {parid::sequence_index_and_data, nullptr, announce_sequence},
        {parid::trace_data, open_read, nullptr},
        {parid::encoder_position_data_block, open_read, nullptr},
        {parid::fb_eprom_id, nullptr, select_unit},
        {parid::fb_eprom_product_type, read_unit<&HardwareUnit::product_type>, nullptr},
        {parid::fb_eprom_product_code, read_unit<&HardwareUnit::product_code>, nullptr},
        {parid::fb_eprom_serial_number, read_unit<&HardwareUnit::serial_number>, nullptr},
        {parid::fb_eprom_hardware_revision, read_unit<&HardwareUnit::revision>, nullptr},
        {parid::fb_eprom_status, read_unit<&HardwareUnit::status>, nullptr},
        {parid::inverter_number_power_stages, read_power_stages, nullptr},
        {parid::number_of_module_slots, read_slots, nullptr},
        {parid::order_text, read_order_text, nullptr},
        {parid::motor_data_hardware_information, read_motor_text, nullptr},
        {parid::motor_order_text, open_text, announce},
        {parid::motor_serial_number, open_text, announce},
    };
};

bool serve_special_parameter(SimulatedDrive& drive, const Request& request, Answer& answer)
{
    const auto* entry =
        std::find_if(std::begin(DriveServices::entries), std::end(DriveServices::entries),
                     [&](const DriveServices::Entry& known) { return known.par_id == request.par_id; });
    if (entry == std::end(DriveServices::entries))
        return false;
    const DriveServices::Service service = request.write ? entry->write : entry->read;
    if (service != nullptr)
        answer = service(drive, request);
    return service != nullptr;
}

} // namespace platform::powerlink
