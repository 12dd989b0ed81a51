#include "configuration/import_visitor.h"

#include "logging/log.h"

#include <algorithm>

namespace vorta::ConfigManager
{
namespace
{

constexpr long element_skipped_event = static_cast<long>(0xC090060A);
constexpr long property_incomplete_event = static_cast<long>(0xC0900636);
constexpr long type_unknown_event = static_cast<long>(0xC0900637);
constexpr long node_unknown_event = static_cast<long>(0xC0900638);

constexpr unsigned section_depth = 2;

} // namespace

ConfigImportVisitor::Place ConfigImportVisitor::place_() const
{
    if (property_)
        return Place::property;
    switch (depth_) {
    case 0: return Place::outside;
    case 1: return Place::element;
    case section_depth: return Place::section;
    default: return Place::group;
    }
}

bool ConfigImportVisitor::enterNode(const char* name)
{
    refused_ = !opened_ || !enter_(name);
    return !refused_;
}

/// Returns false for a node that doesn't belong here.
bool ConfigImportVisitor::enter_(llvm::StringRef name)
{
    const Place place = place_();
    if (place != Place::property && name == (place == Place::outside ? "Element" : "Group")) {
        ++depth_;
        opened_ = false; // until its "ID" comes
        return true;
    }
    if (place == Place::outside || place == Place::element)
        return false;
    if (place != Place::property && name == "Property") {
        property_ = Property{};
        return true;
    }
    Log::event(node_unknown_event, registry_).attach(name.data()).send();
    return false;
}

bool ConfigImportVisitor::value(const char* name, IDataValue& value)
{
    const char* const text = value.getString("");
    if (property_)
        return takePropertyAttribute_(name, text);
    if (!opened_ && llvm::StringRef(name) == "ID")
        open_(text);
    return true;
}

void ConfigImportVisitor::open_(const char* id)
{
    opened_ = true;
    switch (place_()) {
    case Place::element: opened_ = openElement_(id); break;
    case Place::section: openSection_(id); break;
    default: plugin_->onGroupStart(id, depth_ - section_depth); break;
    }
}

bool ConfigImportVisitor::openElement_(const char* name)
{
    if (!registry_ || isInScope(name, *registry_, branch_)) {
        imported_ = true;
        accessor_ = store_->openAccessor(name, 0, 0);
    }
    if (!accessor_)
        Log::event(element_skipped_event, registry_).attach(name).send();
    return accessor_ != nullptr;
}

/// A plug-in may gather several sections of the file in one of the store, which is then erased only once.
void ConfigImportVisitor::openSection_(const char* name)
{
    const char* const section = selectPlugin_(name);
    if (plugin_ == &defaultPlugin_) {
        accessor_->eraseGroup(section);
    } else if (std::ranges::find(openedSections_, llvm::StringRef(section)) == openedSections_.end()) {
        openedSections_.push_back(section);
        accessor_->eraseGroup(section);
    }
    accessor_->beginGroup(section);
    plugin_->onSectionStart(*accessor_);
}

/// Returns the section's name in the store.
const char* ConfigImportVisitor::selectPlugin_(const char* section)
{
    for (IConfigImportPlugin* plugin : plugins_)
        if (const char* newSection = nullptr; plugin->applyToSection(section, &newSection)) {
            plugin_ = plugin;
            return newSection;
        }
    plugin_ = &defaultPlugin_;
    return section;
}

/// Returns false when the walk has to stop.
bool ConfigImportVisitor::takePropertyAttribute_(llvm::StringRef attribute, const char* text)
{
    if (attribute == "ID") {
        property_->name = text;
    } else if (attribute == "Value") {
        property_->value = text;
    } else if (attribute == "DataType") {
        property_->type = dataTypeNamed(text);
        if (!property_->type) {
            Log::event(type_unknown_event, registry_).attach(text).send();
            closeElement_();
            return false;
        }
    }
    return true;
}

bool ConfigImportVisitor::leaveNode()
{
    if (std::exchange(refused_, false))
        return true;
    if (property_)
        return writeProperty_();
    if (std::exchange(opened_, true)) // whatever holds a node that was entered is open
        close_();
    --depth_;
    return true;
}

/// Returns false when the walk has to stop.
bool ConfigImportVisitor::writeProperty_()
{
    const Property property = *property_;
    property_.reset();
    if (!property.name || !property.type || !property.value) {
        Log::event(property_incomplete_event, registry_).send();
        closeElement_();
        return false;
    }
    plugin_->onProperty(property.name, *property.type, property.value);
    return true;
}

void ConfigImportVisitor::close_()
{
    switch (place_()) {
    case Place::element: closeElement_(); break;
    case Place::section:
        plugin_->onSectionEnd();
        accessor_->endGroup();
        break;
    default: plugin_->onGroupEnd(depth_ - section_depth - 1); break;
    }
}

void ConfigImportVisitor::closeElement_()
{
    if (accessor_)
        store_->closeAccessor(std::exchange(accessor_, nullptr));
    openedSections_.clear();
}

} // namespace vorta::ConfigManager
