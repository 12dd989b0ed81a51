/// The value of a "Set" request as a setter reads it. Where the client sends a value with a unit, as it got one from the
/// server, the setter sees one number in the base unit.
#pragma once

#include "display_and_text.h"
#include "services/service_ref.h"
#include "view_data.h"
#include "json/json_value.h"

#include <llvm/ADT/SmallVector.h>

namespace vorta::View
{

class JsonDataGet final : public IDataGet
{
public:
    JsonDataGet(const JsonValue& root, ServiceRef<IDisplayService>& display) : root_(root), display_(display)
    {}

    void* getRoot() override;
    void* get(void* node, const char* key) override;
    void* getArrayElement(void* node, unsigned long index) override;
    const Value& value(void* node) override;
    unsigned long nrElements(void* node) override;
    long type(void* node) override;
    bool accept(IDataVisitor& visitor, void* node) override;

private:
    /// An object or array that the visitor is in.
    struct OpenNode
    {
        const JsonValue* value;
        unsigned next; ///< member or element
    };
    using OpenNodes = llvm::SmallVector<OpenNode, deepest_nesting>;

    Value calcUnitDatapoint_(llvm::StringRef unit, llvm::StringRef id, double value);
    Value readUnitDatapoint_(const JsonValue& object);
    bool enter_(IDataVisitor& visitor, const JsonValue& value, OpenNodes& open);
    bool enterObject_(IDataVisitor& visitor, const JsonValue& object, OpenNodes& open);

    const JsonValue& root_;
    ServiceRef<IDisplayService>& display_;
    Value lastValue_;
};

} // namespace vorta::View
