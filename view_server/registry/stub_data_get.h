/// What a setter reads when no client has sent a value.
#pragma once

#include "view_data.h"

namespace vorta::View
{

class StubDataGet final : public IDataGet
{
public:
    void* getRoot() override { return nullptr; }
    void* get(void*, const char*) override { return nullptr; }
    void* getArrayElement(void*, unsigned long) override { return nullptr; }
    const Value& value(void*) override { return null_; }
    unsigned long nrElements(void*) override { return 0; }
    long type(void*) override { return 0; }
    bool accept(IDataVisitor&, void*) override { return false; }

private:
    Value null_;
};

} // namespace vorta::View
