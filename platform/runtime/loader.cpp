/*
 * Loads modules from shared objects, finds their entries and runs them through start and exit.
 * Both open and open_copy rely on load, which resolves the symbols, measures the segments, enters
 * the module in the module table and appends it to modules_. The code expects open for each file,
 * then call_init, call_exit and close. phases_done records how far a module has come, so that
 * call_init repeats no phase and exit runs only for modules that were begun.
 */
#include "loader.h"

#include "fiber.h"
#include "modules.h"
#include "platform_call.h"
#include "runtime/stores.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <link.h>
#include <stdexcept>
#include <unistd.h>
#include <utility>

namespace platform
{
namespace
{

std::string program_folder()
{
    char path[PATH_MAX] = {};
    // readlink writes no terminating zero; the zeroed array and the byte held back supply it.
    if (readlink("/proc/self/exe", path, sizeof path - 1) < 0)
        throw std::runtime_error("the folder of the running program is not known");
    return std::filesystem::path(path).parent_path().string();
}

struct Segments
{
    const char* start = nullptr;
    const char* end = nullptr;
    const char* code = nullptr;
    uint32_t code_length = 0;
};

/// Where a shared object lies in memory.
Segments segments_of(void* library)
{
    const link_map* map = nullptr;
    dlinfo(library, RTLD_DI_LINKMAP, &map);
    struct Search
    {
        const link_map* map;
        Segments found;
    } search{map, {}};
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* argument) {
            Search& search = *static_cast<Search*>(argument);
            // Objects are told apart by load address; returning 0 goes on to the next, 1 ends the
            // walk.
            if (info->dlpi_addr != search.map->l_addr)
                return 0;
            const char* base = reinterpret_cast<const char*>(info->dlpi_addr);
            Segments& found = search.found;
            for (int i = 0; i < info->dlpi_phnum; ++i) {
                const ElfW(Phdr)& header = info->dlpi_phdr[i];
                if (header.p_type != PT_LOAD)
                    continue;
                const char* start = base + header.p_vaddr;
                // The range grows to span all loaded segments: 0x1000 to 0x1800 and 0x3000 to
                // 0x3400 give 0x1000 to 0x3400.
                found.start = found.start ? std::min(found.start, start) : start;
                found.end = std::max(found.end, start + header.p_memsz);
                if (header.p_flags & PF_X) {
                    found.code = start;
                    found.code_length = header.p_memsz;
                }
            }
            return 1;
        },
        &search);
    return search.found;
}

void* required_symbol(void* library, const std::string& file, const char* name)
{
    void* symbol = dlsym(library, name);
    if (!symbol)
        throw std::runtime_error("module " + file + " does not export " + name);
    return symbol;
}

} // namespace

Loader loader;

void Loader::open(const std::string& file) { load(file, program_folder() + "/" + file + ".so", nullptr); }

Loader::Module& Loader::load(const std::string& file, const std::string& path, const char* table_name)
{
    // RTLD_NOLOAD loads nothing; a handle comes back only when the file is still in memory, and it
    // counts as a reference that dlclose gives back.
    if (void* still_loaded = dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD)) {
        dlclose(still_loaded);
        throw std::runtime_error("module " + file + " is still loaded: its globals would not be fresh");
    }
    auto module = std::make_unique<Module>();
    module->file = file;
    module->path = path;
    // RTLD_NOW reports unresolved symbols here instead of at a first call, and RTLD_LOCAL keeps a
    // module's symbols from being used to resolve those of later ones.
    module->library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!module->library)
        throw std::runtime_error("module " + file + " cannot be loaded: " + dlerror());
    try {
        void* library = module->library;
        module->description = static_cast<const ModuleDescription*>(
            required_symbol(library, file, "platform_module_description"));
        module->init = reinterpret_cast<Entry>(required_symbol(library, file, "__KQU__ENTRY_INIT__"));
        module->exit = reinterpret_cast<Entry>(required_symbol(library, file, "__KQU__ENTRY_EXIT__"));
        // Only its presence is required; the address is not kept.
        required_symbol(library, file, "__KQU__ENTRY_CYCLIC__");
    } catch (...) {
        dlclose(module->library);
        throw;
    }
    const Segments segments = segments_of(module->library);
    module->start = segments.start;
    module->end = segments.end;
    if (module->description->exceptionState)
        add_exception_state(module->description->exceptionState);
    module->table_handle =
        stores().modules.add_program(*module->description, segments.code, segments.code_length, table_name);
    modules_.push_back(std::move(module));
    return *modules_.back();
}

void Loader::call_phase(Module& module, int phase)
{
    // Set before the call, so a module whose init throws still gets its exit.
    module.phases_done = phase + 1;
    module.init(phase);
}

void Loader::call_init(const std::vector<int>& phase_one_order)
{
    // A module may load a copy of another one meanwhile.
    for (size_t i = 0; i < modules_.size(); ++i)
        if (modules_[i]->phases_done == 0)
            call_phase(*modules_[i], 0);
    // Places out of range are skipped, negative ones too since size_t makes them huge, and repeats
    // fail the phases_done test. With three modules and the order {2, 2, 7}, module 2 runs once
    // here, and 0 and 1 follow below.
    for (const int place : phase_one_order)
        if (size_t(place) < modules_.size() && modules_[place]->phases_done == 1)
            call_phase(*modules_[place], 1);
    for (size_t i = 0; i < modules_.size(); ++i)
        if (modules_[i]->phases_done == 1)
            call_phase(*modules_[i], 1);
}

void Loader::call_exit()
{
    // Setting phases_done to 0 makes a second call_exit do nothing; a module that got no further
    // than phase 0 still gets its exit.
    for (size_t i = modules_.size(); i-- > 0;)
        if (std::exchange(modules_[i]->phases_done, 0))
            modules_[i]->exit(1);
}

void Loader::close()
{
    for (; !modules_.empty(); modules_.pop_back()) {
        Module& module = *modules_.back();
        // The description lies inside the library, so everything that reads it must come before
        // dlclose.
        stores().modules.remove(module.table_handle);
        if (module.description->exceptionState)
            remove_exception_state(module.description->exceptionState);
        dlclose(module.library);
    }
}

uint32_t Loader::open_copy(const std::string& name, const std::string& copy_name)
{
    const auto original = std::find_if(modules_.begin(), modules_.end(),
                                       [&](const auto& module) { return name == module->description->name; });
    if (original == modules_.end())
        return 0;
    const std::string file = (*original)->file;
    // Opening the same file again would yield the image already in memory; a copy under a new name
    // gets globals of its own.
    std::string path = std::filesystem::temp_directory_path() / "module_copy_XXXXXX";
    const int copy = mkstemp(path.data());
    if (copy < 0)
        return 0;
    ::close(copy);
    Module* module = nullptr;
    std::error_code failure;
    if (std::filesystem::copy_file((*original)->path, path, std::filesystem::copy_options::overwrite_existing,
                                   failure))
        module = &load(file + " (" + copy_name + ")", path, copy_name.c_str());
    unlink(path.c_str()); // what is loaded stays
    if (!module)
        return 0;
    call_phase(*module, 0);
    return module->table_handle;
}

void* Loader::function(const std::string& file, const char* name) const
{
    // An empty file name takes the first match in the order of opening.
    for (const auto& module : modules_)
        if (file.empty() || module->file == file)
            if (void* found = dlsym(module->library, name))
                return found;
    return nullptr;
}

bool Loader::contains(const void* address) const
{
    return std::any_of(modules_.begin(), modules_.end(),
                       [&](const auto& module) { return address >= module->start && address < module->end; });
}

} // namespace platform

Status CopyKqmModuleByName(const char* from, const char* to, uint32_t* handle)
{
    PLATFORM_CALL(CopyKqmModuleByName);
    if (!from || !to || !handle)
        return platform::status::wrong_argument;
    *handle = platform::loader.open_copy(from, to);
    // Handle 0 means failure and has been stored in the caller's variable as well.
    return *handle ? platform::status::done : platform::status::module_missing;
}
