// The hardware tree as text: each interface with its stations, and what was entered below them.
#include "files.h"
#include "powerlink/driver.h"
#include "runtime/platform_call.h"

#include <cstdio>

// Prints lines such as "IF1", "  IF1.ST3 state 5" and, further in, the texts that plAction has
// added for plugged components. Without a file nothing is printed.
void hwtreeShowEx(void* file, uint32_t, uint32_t, uint32_t)
{
    PLATFORM_CALL_ELSE(hwtreeShowEx, return );
    if (file == nullptr)
        return;
    auto* text = static_cast<std::FILE*>(file);
    for (const auto& bus : platform::powerlink::driver().buses()) {
        std::fprintf(text, "%s\n", bus->interface_name.c_str());
        for (const auto& [node, drive] : bus->drives()) {
            std::fprintf(text, "  %s.ST%u state %u\n", bus->interface_name.c_str(), node,
                         static_cast<unsigned>(drive->state()));
            for (const std::string& entry : drive->plugged_entries)
                std::fprintf(text, "    %s\n", entry.c_str());
        }
    }
    // The function takes over the file: the caller must neither write to it nor close it
    // afterwards.
    std::fclose(text);
}
