/*
 * Brings the images of one module onto the drives that run something else. `transfer_ncsysmod`
 * opens the module and runs the pass in `transfer_ncsysmod_execute`: select drives, reset them
 * into the boot loader, send, wait for the burning, reset again and compare.
 * `drive_node::download_image` marks a selected drive and points into the module's image array, so
 * it must be cleared before the module is closed. A drive that fails a step is deselected with its
 * reason, and `transfer_ncsysmod_error_handling` enters the collected `download_error` values at
 * the end.
 */
#include "network/drive_startup/system_module_download.h"

#include "core/channels/acyclic_parameter_channel.h"
#include "core/channels/net_phase.h"
#include "core/state/error_entry.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "core/state/startup_steps.h"
#include "error_numbers.h"
#include "kernel.h"
#include "network/drive_access/drive_identification.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/module_trace.h"
#include "network/drive_access/parameter_access.h"
#include "network/drive_startup/boot_state_change.h"
#include "network/drive_startup/download_pass.h"
#include "parameter_ids.h"

#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint32_t burn_limit_us = 90000000;
constexpr uint32_t burn_poll_ms = 500;

/// A drive that still lacks its image gets it no more by itself. Its start is tried again all the time, and flash memory wears out.
constexpr uint8_t most_burns = 3;

/// Bit in the answer to `parid::system_module_burn_status`
constexpr uint8_t burn_error = 0x80;

// Selection.

void transfer_ncsysmod_init(const download_pass& pass)
{
    for_concerned(pass, [&](drive_node& node) {
        node.download_image = nullptr;
        node.before_download = drive_data(pass, node);
        // `image_available` speaks of operating systems, so the boot loader pass leaves it as it
        // is. `transfer_ncsysmod_drx_init` sets it again for a drive that an image fits.
        if (pass.for_system())
            node.image_available = 0;
        node.download_pending = 0;
    });
}

void write_ncsysmod_drx_info_net_trace(const download_pass& pass, const ncsysmod_drx_desc& image)
{
    if (pass.target && !ncmod_compatibel_to_ncsysmod_drx(*pass.target, image))
        return;
    const drive_node& node = pass.target ? *pass.target : *pass.manager.global_node;
    system_module_data data{.length = image.length, .version = image.version};
    std::memcpy(data.date, image.date, sizeof data.date);
    const trace_scope scope = pass.target ? trace_scope::node : trace_scope::global;
    trace_module(node, image.announce_par_id, data, scope);
    trace_module_hardware(node, image.drive_type == type_is_exact ? image.exact_type : image.drive_type,
                          image.hw_revision, scope);
}

bool differs(const ncsysmod_drx_desc& image, const system_module_data& drive)
{
    return image.version != drive.version || image.length != drive.length ||
           std::memcmp(image.date, drive.date, sizeof image.date) != 0;
}

/// Even versions of the boot loader are releases: they are never replaced by an older one.
bool is_too_old(const download_pass& pass, const ncsysmod_drx_desc& image, const drive_node& node)
{
    const uint16_t version = node.before_download.version;
    // A drive at version 6 refuses version 5, whereas one at 7, an odd number, takes it. Operating
    // systems may go back in either case.
    if (pass.for_system() || image.version >= version || version % 2 != 0)
        return false;
    log_warning("DRAXIS NodeNr (see Bin.Data)", node.node);
    log_warning("NCBSL version is too low");
    log_warning("Transfer will not be executed");
    return true;
}

burnt_module& last_burnt(const download_pass& pass, drive_node& node)
{
    return pass.for_system() ? node.burnt_system : node.burnt_boot_loader;
}

// Stops the repetition for a single drive that still differs after `most_burns` burns of this same
// image. A pass over all drives, a requested reinitialisation or a changed image lets the burning
// go on.
bool is_burnt_in_vain(const download_pass& pass, const ncsysmod_drx_desc& image, drive_node& node)
{
    const burnt_module& last = last_burnt(pass, node);
    const bool by_itself = pass.target && node.reinit.request == reinit_request::none;
    return by_itself && last.burns >= most_burns && !differs(image, last.image);
}

void wait_until_idle(drive_node& node)
{
    nc_err_rec ignored{};
    const acyclic_request& request = node.acyclic;
    // An answer still due from an earlier request would otherwise get mixed up with the requests
    // of the download. Its error is dropped because it doesn't belong to this download.
    while (request.pending && acyc_resp(node, ignored, request.par_id,
                                        static_cast<request_type>(request.type), acyclic_data_size, 0))
        nc_sleep_milliseconds(10);
}

void prepare_selected(drive_node& node)
{
    wait_until_idle(node);
    nc_err_rec error{};
    node.init_record = {};
    // The comparison that selected the drive means nothing if its data could not be read, so such
    // a drive is taken out with the error of that reading. The checks stop at the first failure.
    if (node.before_download.state == system_module_data::unread)
        deselect(node, error::system_module_data_unreadable_at_init, 0, node.before_download.error);
    else if (abort_drv_block_access(node, error))
        deselect(node, error::download_abort_access_failed, 0, error);
    else if (read_parameter(node, error, parid::boot_state, &node.boot_state, sizeof node.boot_state))
        deselect(node, error::download_boot_state_unreadable, 0, error);
}

void transfer_ncsysmod_drx_init(download_pass& pass, ncsysmod_drx_desc& image)
{
    for_concerned(pass, [&](drive_node& node) {
        if (!ncmod_compatibel_to_ncsysmod_drx(node, image))
            return;
        if (pass.for_system())
            node.image_available = 1;
        // The first fitting image that differs is taken; later ones find `download_image` set and
        // pass the drive over.
        if (node.download_image || !differs(image, node.before_download) || is_too_old(pass, image, node))
            return;
        if (is_burnt_in_vain(pass, image, node)) {
            // The error of the last burn stands in for the one that this pass doesn't produce;
            // without it the drive would stay out and give no reason.
            node.download_error = last_burnt(pass, node).image.error;
            return;
        }
        node.download_image = &image;
        node.download_pending = 1;
        ++image.selected_nodes;
        prepare_selected(node);
    });
}

// Software reset.

void transfer_ncsysmod_sw_reset(download_pass& pass, bool skip_if_already, uint16_t number)
{
    // Drives already in the boot loader may be skipped before the download, but not after it, when
    // the reset has to start the new module. Failures arrive in `init_record` and are handed to
    // `deselect`, which leaves the record empty for the steps that follow.
    const boot_state_change change{boot_state::boot_loader, true, skip_if_already};
    if (pass.target) {
        pass.target->init_record = {};
        ChangeBootState(*pass.target, pass.target->init_record, change);
    } else {
        change_and_read_boot_states(pass.manager, change);
    }
    for_selected(pass, nullptr, [&](drive_node& node) {
        if (node.init_record.number == 0)
            return;
        deselect(node, number, 0, node.init_record);
        node.init_record = {};
    });
}

void transfer_ncsysmod_set_net_phase(const download_pass& pass)
{
    // Drives without an image are put one phase further than those about to receive one.
    for_concerned(
        pass, [&](drive_node& node) { set_net_phase(node, pass.phase() + (node.download_image ? 0 : 1)); });
}

// Burning and verification.

void count_burn(burnt_module& last, const ncsysmod_drx_desc& image)
{
    // Another image starts its own count: after two burns of version 5, the first of version 6
    // makes `burns` 1. The same image counts up to `most_burns` and stays there.
    if (differs(image, last.image)) {
        last = {.image = {.length = image.length, .version = image.version}};
        std::memcpy(last.image.date, image.date, sizeof last.image.date);
    }
    // A drive may take its image and fall back to its old software.
    last.image.error = {0, error::download_data_differ, 0};
    if (last.burns < most_burns)
        ++last.burns;
}

void wait_for_burn(drive_node& node, uint32_t start)
{
    for (;;) {
        uint8_t status = 0;
        nc_err_rec error{};
        if (read_parameter(node, error, parid::system_module_burn_status, &status, sizeof status))
            return deselect(node, error::burn_status_unreadable, 0, error);
        // The error bit is tested before the status is compared, and the time last, so a drive
        // that has finished is accepted even when the limit has passed.
        if (status & burn_error)
            return deselect(node, error::burn_failed, status);
        if (status == module_burnt)
            return;
        if (elapsed(start) > burn_limit_us)
            return deselect(node, error::burn_timeout, status);
        nc_sleep_milliseconds(burn_poll_ms);
    }
}

void transfer_ncsysmod_wait_burn_complete(download_pass& pass)
{
    // One start time serves all drives: if the first takes 80 s, the next has 10 s left, but one
    // that is done by then passes at its first poll. The burn is counted before the wait, so
    // failed ones count too.
    const uint32_t start = RtkReadUsecCounter();
    for_selected(pass, nullptr, [&](drive_node& node) {
        count_burn(last_burnt(pass, node), *image_of(node));
        wait_for_burn(node, start);
    });
}

void transfer_ncsysmod_test_sw_reset_config(download_pass& pass)
{
    // Without permission to reset, the drives leave the pass here, so the second reset and the
    // comparison find nothing to work on.
    if (!pass.manager.configured.reset_after_download)
        for_selected(pass, nullptr,
                     [&](drive_node& node) { deselect(node, error::manual_restart_necessary); });
}

/// Returns true when the drive tells nothing about its new module.
Failed read_new_module(const download_pass& pass, drive_node& node, nc_err_rec& error)
{
    // The identification block is tried first. If it can't be had, `init_record` is cleared of
    // that attempt and the module data are read on their own.
    if (!read_draxis_ident_data(node, pass.for_system() ? identification_purpose::system_check
                                                        : identification_purpose::boot_loader_check))
        return false;
    node.init_record = {};
    return read_drv_sysmod_dat(node, pass.module_par_id(), node.before_download, error);
}

void transfer_ncsysmod_drx_test(download_pass& pass, const ncsysmod_drx_desc& image)
{
    // By now `before_download` holds what the drive reports after the restart. Only when this
    // equals the image does it become the drive's known data.
    for_selected(pass, &image, [&](drive_node& node) {
        nc_err_rec error{};
        if (read_new_module(pass, node, error))
            deselect(node, error::system_module_data_unreadable_after_download, 0, error);
        else if (differs(image, node.before_download))
            deselect(node, error::download_data_differ);
        else
            drive_data(pass, node) = node.before_download;
    });
}

template <typename Work>
void for_images(const download_pass& pass, Work work)
{
    for (uint16_t i = 0; i < pass.module.image_count; ++i)
        work(pass.module.images[i]);
}

void transfer_ncsysmod_execute(download_pass& pass)
{
    transfer_ncsysmod_init(pass);
    for_images(pass, [&](ncsysmod_drx_desc& image) {
        write_ncsysmod_drx_info_net_trace(pass, image);
        transfer_ncsysmod_drx_init(pass, image);
    });
    transfer_ncsysmod_sw_reset(pass, true, error::download_reset_before_failed);
    transfer_ncsysmod_set_net_phase(pass);
    for_images(pass, [&](ncsysmod_drx_desc& image) { transfer_ncsysmod_drx(pass, image); });
    // Waiting starts after the last image is sent, so drives with different images can burn at the
    // same time.
    transfer_ncsysmod_wait_burn_complete(pass);
    transfer_ncsysmod_test_sw_reset_config(pass);
    transfer_ncsysmod_sw_reset(pass, false, error::download_reset_after_failed);
    for_images(pass, [&](ncsysmod_drx_desc& image) { transfer_ncsysmod_drx_test(pass, image); });
}

// Errors.

/// Drives that stay out for it try to start again twice a second, so the logbook hears of it once.
void log_module_error(const download_pass& pass, const char* module_name)
{
    const uint8_t logged = pass.for_system() ? module_presence::unusable_system_logged
                                             : module_presence::unusable_boot_loader_logged;
    uint8_t& known = pass.manager.download.modules_present;
    if (pass.module.error.number == 0) {
        // A usable module clears the mark, so its next failure is logged again.
        known &= static_cast<uint8_t>(~logged);
    } else if (!(known & logged)) {
        known |= logged;
        log_error(log_text("%s '%s': Error occured", pass.for_system() ? "NCSYS" : "NCBSL", module_name));
    }
}

/// A module that cannot be used concerns every drive that might have got something from it.
void hand_out_module_error(download_pass& pass, const char* module_name)
{
    const nc_err_rec& error = pass.module.error;
    log_module_error(pass, module_name);
    if (error.number == 0)
        return;
    write_global_ncman_err_net_trace(pass.manager, error);
    for_concerned(pass, [&](drive_node& node) { node.download_error = error; });
}

void transfer_ncsysmod_error_handling(download_pass& pass, const char* module_name)
{
    hand_out_module_error(pass, module_name);
    for_concerned(pass, [&](drive_node& node) {
        if (node.download_error.number == 0)
            return;
        // An error of the module itself says nothing about this drive's burn, so it isn't kept as
        // the reason that is reported when `is_burnt_in_vain` holds a drive back.
        if (pass.module.error.number == 0)
            last_burnt(pass, node).image.error = node.download_error;
        write_err_rec_all(node, node.download_error, true);
        if (node.download_request_error.number != 0)
            write_err_rec_all(node, node.download_request_error, true);
        // The transfer may have stopped halfway; the abort closes the drive's block write. Its own
        // failure is ignored so that the first error stays the reported one.
        if (node.download_pending) {
            nc_err_rec ignored{};
            write_command(node, ignored, parid::abort_block_write);
            node.download_pending = 0;
        }
    });
    // The pointers lead into the image array that `clear_ncsysmod_struct` is about to free.
    for (drive_node& node : nodes(pass.manager))
        node.download_image = nullptr;
}

void report_missing_system(global_block& manager, const char* module_name)
{
    write_global_ncman_err_net_trace(manager, {0, error::system_module_missing, 0});
    if (manager.download.modules_present & module_presence::missing_system_logged)
        return;
    manager.download.modules_present |= module_presence::missing_system_logged;
    log_warning(log_text("'%s' does not exist on the target system", module_name));
}

} // namespace

void transfer_ncsysmod(global_block& manager, const char* module_name, system_module_kind kind,
                       drive_node* target)
{
    for (drive_node& node : nodes(manager))
        if (!target || target == &node)
            node.download_error = node.download_request_error = {};

    system_module module{.kind = kind};
    // Nothing is held when opening fails, so there is nothing to give back. A missing module is
    // reported for the operating system alone.
    if (open_system_module(manager, module_name, module)) {
        if (!module.properties.address && kind == system_module_kind::operating_system)
            report_missing_system(manager, module_name);
        return;
    }
    download_pass pass{manager, module, target};
    init_ncsysmod(manager, module);
    // Without images the pass is skipped, but the error handling still runs: it hands the module's
    // error from `init_ncsysmod` to the drives.
    if (module.image_count != 0)
        transfer_ncsysmod_execute(pass);
    transfer_ncsysmod_error_handling(pass, module_name);
    clear_ncsysmod_struct(manager, module);
}

} // namespace nc_manager
