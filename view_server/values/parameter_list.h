/// The named parameters of a call, with the texts that they refer to: it outlives the request.
#pragma once

#include "view_data.h"
#include "json/json_value.h"

#include <llvm/ADT/SmallVector.h>

namespace vorta::View
{

class ParameterList
{
public:
    ParameterList() = default;
    ParameterList(const ParameterList& other) { *this = other; }
    ParameterList(ParameterList&& other) noexcept { *this = std::move(other); }
    ParameterList(Parameters parameters);
    ParameterList& operator=(const ParameterList& other);
    ParameterList& operator=(ParameterList&& other) noexcept;

    void clear();
    void push(llvm::StringRef name, const Value& value);
    /// Takes the members of an object, and of the objects in it, as entries of their own. Returns false when one can't
    /// be a parameter; it is the last entry then.
    bool read(const JsonValue& object);

    bool empty() const { return entries_.empty(); }
    /// Returns the size in bytes.
    size_t size() const { return text_.size() + entries_.size() * sizeof(NamedValue); }
    operator Parameters() const { return entries_; }

    void accept(IDataSet& out) const;
    /// Kinds matter. The order doesn't, unless a name is repeated with another value. Only one task at a time may
    /// compare a list.
    bool operator==(const ParameterList& other) const;

private:
    llvm::StringRef saveStringRef_(llvm::StringRef text);
    void correct_(const char* textBefore);
    /// Returns the digests of the entries, sorted and each once.
    llvm::ArrayRef<uint64_t> sortedDigests_() const;

    llvm::SmallVector<char, 100> text_; ///< all names and texts, one behind the other
    llvm::SmallVector<NamedValue, 4> entries_;
    mutable llvm::SmallVector<uint64_t, 4> digests_; ///< empty until the list is compared
};

} // namespace vorta::View
