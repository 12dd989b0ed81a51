/// "vorta.Com.Text" and "vorta.Com.Display" with the texts and units that a test or a sample machine gives them.
#pragma once

#include "display_and_text.h"
#include "framework/framework_service.h"
#include "registry.h"

#include <map>
#include <optional>
#include <tuple>
#include <vector>

namespace platform
{

class TextService final : public FrameworkService<vorta::ITextService>
{
public:
    TextService() : FrameworkService(vorta::instance_name::texts) {}

    void set(const std::string& name_space, const std::string& id, const std::string& language,
             std::string text);
    void clear() { texts_.clear(); }

    long getText(llvm::StringRef name_space, llvm::StringRef id, llvm::StringRef language,
                 vorta::ITextObserver& observer) override;
    /// Leaves the text as it is, like the next one.
    long formatText(llvm::StringRef text, llvm::StringRef language, vorta::ITextObserver& observer) override;
    long formatTextWithArguments(llvm::StringRef text, llvm::StringRef language, unsigned long units,
                                 vorta::ITextObserver& observer,
                                 vorta::ITextArgumentProvider& provider) override;

private:
    std::map<std::tuple<std::string, std::string, std::string>, std::string> texts_;
};

/// How a value is shown: value × factor, followed by the unit.
struct Unit
{
    std::string code; ///< at most 6 characters
    std::string text;
    double factor = 1;
    std::optional<double> minimum = {}; ///< as shown
    std::optional<double> maximum = {};
    int8_t decimal_places = -1; ///< negative = not given
    int8_t minimum_integer_digits = -1;
    int8_t maximum_integer_digits = -1;
};

class DisplayService final : public FrameworkService<vorta::IDisplayService>
{
public:
    DisplayService() : FrameworkService(vorta::instance_name::display) {}

    /// One unit for each system: metric, imperial, imperial-us. The last one given serves those that are missing.
    void set(const std::string& id, std::vector<Unit> by_system) { units_[id] = std::move(by_system); }
    void clear() { units_.clear(); }

    /// A value without a known unit is shown as it is.
    long formatDatapoint(double value, llvm::StringRef unit_id, unsigned long units, unsigned long one,
                         vorta::DisplayRecord* record) override;
    long convertDatapoint(double value, llvm::StringRef unit_id, const char* unit_code, const char* unit_text,
                          unsigned long one, double* out) override;

private:
    const std::vector<Unit>* find(llvm::StringRef id) const;

    std::map<std::string, std::vector<Unit>> units_;
};

} // namespace platform
