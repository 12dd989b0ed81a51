/// Walks one configuration document and writes it into the store:
///
///     <Element ID="Axis1">                                         a component
///       <Group ID="Limits">                                        a section, which replaces the one in the store
///         <Property ID="Speed" DataType="LREAL" Value="12.5"/>
///         <Group ID="Software"> ... </Group>                       groups, to any depth
///
/// What doesn't belong there is skipped with all that is inside it. Only a faulty property stops the walk. The
/// visitor copies no text and allocates nothing: the texts of a document stay valid as long as the document.
#pragma once

#include "configuration/import_plugin.h"
#include "frame/components.h"

#include "data_document.h"

#include <llvm/ADT/SmallVector.h>
#include <llvm/ADT/StringRef.h>

namespace vorta::ConfigManager
{

class ConfigImportVisitor final : public IDataVisitor
{
public:
    /// An empty registry takes the elements of all components.
    ConfigImportVisitor(XpIfl::Pointer<IConfigService> store, Component registry, bool branch)
        : store_(std::move(store)), registry_(std::move(registry)), branch_(branch)
    {}
    ~ConfigImportVisitor() override { closeElement_(); }
    ConfigImportVisitor(const ConfigImportVisitor&) = delete;
    ConfigImportVisitor& operator=(const ConfigImportVisitor&) = delete;

    /// Plug-ins are asked for a section in the order in which they were added.
    void addPlugin(IConfigImportPlugin& plugin) { plugins_.push_back(&plugin); }
    /// Returns whether the document had an element for this import.
    bool hasImported() const { return imported_; }

    bool enterNode(const char* name) override;
    bool value(const char* name, IDataValue& value) override;
    bool leaveNode() override;

private:
    /// The kind of node that the walk stands in.
    enum class Place
    {
        outside,
        element,
        section,
        group,
        property,
    };
    struct Property
    {
        const char* name = nullptr;
        std::optional<ConfigDataTypesEnum> type;
        const char* value = nullptr;
    };

    Place place_() const;
    bool enter_(llvm::StringRef name);
    void open_(const char* id);
    bool openElement_(const char* name);
    void openSection_(const char* name);
    const char* selectPlugin_(const char* section);
    bool takePropertyAttribute_(llvm::StringRef attribute, const char* text);
    bool writeProperty_();
    void close_();
    void closeElement_();

    XpIfl::Pointer<IConfigService> store_;
    Component registry_;
    bool branch_;
    bool imported_ = false;

    ConfigDefaultPlugin defaultPlugin_;
    llvm::SmallVector<IConfigImportPlugin*, 4> plugins_;
    IConfigImportPlugin* plugin_ = &defaultPlugin_;        ///< the plug-in of the current section
    llvm::SmallVector<llvm::StringRef, 4> openedSections_; ///< by added plug-ins, in the current element
    IConfigAccessor* accessor_ = nullptr;

    unsigned depth_ = 0;   ///< the element, its section and the groups that the walk stands in
    bool opened_ = true;   ///< false while the innermost of these has not been opened in the store
    bool refused_ = false; ///< the next `leaveNode` is that of a node which was not entered
    std::optional<Property> property_;
};

} // namespace vorta::ConfigManager
