/// What a module tells about itself: its package, its name and versions, and build properties. The build makes the two
/// tables.
#pragma once

#include <cstdint>

namespace vorta
{

namespace Internal
{

/// One entry of a table of texts; the texts follow the entries.
struct StringArrayData
{
    uint32_t offset; ///< place of the text, counted from this entry
    uint32_t length; ///< without the NUL; 0 = the empty text

    const char* data() const;
};
static_assert(sizeof(StringArrayData) == 8);

} // namespace Internal

class VtLibraryInfo;

/// A name with its value.
class VtLibraryProperty
{
public:
    /// With `pairs` NULL the property is empty.
    VtLibraryProperty(const VtLibraryInfo& info, const unsigned long* pairs, unsigned long index)
        : info_(&info), pairs_(pairs), index_(index)
    {}

    const char* name() const;
    const char* value() const;

private:
    unsigned long valueAt_(unsigned long place) const;

    const VtLibraryInfo* info_;
    const unsigned long* pairs_;
    unsigned long index_;
};

/// Reads the tables. Those of another revision read as empty.
class VtLibraryInfo
{
public:
    VtLibraryInfo(const Internal::StringArrayData* strings, const unsigned long* data)
        : strings_(strings), data_(data)
    {}

    const char* tpName() const; ///< name of the package
    const char* tpVersion() const;
    const char* name() const;
    const char* version() const;
    unsigned long propertyCount() const;
    VtLibraryProperty property(unsigned long index) const;

private:
    friend class VtLibraryProperty;
    const char* textAt_(unsigned long word) const;
    const char* stringAtIndex_(unsigned long index) const;
    bool isRevisionKnown_() const;

    const Internal::StringArrayData* strings_;
    const unsigned long* data_;
    mutable bool warned_ = false;
};

namespace Internal
{
/// Registers the module's tables, while the module is constructed. The tables of the first call stay.
VtLibraryInfo* registerLibraryInfo(const StringArrayData* strings, const unsigned long* data);
} // namespace Internal

} // namespace vorta
