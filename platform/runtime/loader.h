/// Loads the deliverables as the controller does: opens the shared objects beside the running program, enters them in
/// the module table and calls their entries. Each start opens the files anew, so that all module globals are fresh.
#pragma once

#include "module_entry.h"

#include <memory>
#include <string>
#include <vector>

namespace platform
{

class Loader
{
public:
    /// Opens "<file>.so". Throws std::runtime_error that names what is missing.
    void open(const std::string& file);
    /// Phase 0 of all modules, then phase 1, in the order of opening or in the one given (places, from 0).
    void call_init(const std::vector<int>& phase_one_order);
    /// Once for each module, in reverse order.
    void call_exit();
    void close();

    /// Opens a copy of a loaded module's file, with globals of its own, and runs its phase 0; its phase 1 comes with
    /// the others. Returns the handle in the module table, 0 = failed.
    uint32_t open_copy(const std::string& module, const std::string& name);

    bool empty() const { return modules_.empty(); }
    /// Returns an exported function of one module or, with an empty name, of any; NULL = missing.
    void* function(const std::string& file, const char* name) const;
    /// Returns whether an address lies in a loaded module.
    bool contains(const void* address) const;

private:
    using Entry = int32_t (*)(int32_t phase);
    struct Module
    {
        std::string file; ///< "DRX40MAN"
        std::string path;
        void* library = nullptr;
        const ModuleDescription* description = nullptr;
        const char* start = nullptr; ///< where its segments lie
        const char* end = nullptr;
        uint32_t table_handle = 0;
        Entry init = nullptr;
        Entry exit = nullptr;
        int phases_done = 0;
    };

    Module& load(const std::string& file, const std::string& path, const char* table_name);
    static void call_phase(Module& module, int phase);

    std::vector<std::unique_ptr<Module>> modules_;
};

extern Loader loader;

} // namespace platform
