/*
 * Reads the two tables of a module: numbers in one, texts in the other. A text is reached in two
 * steps, from a word of the number table to an index in the text table. The revision word is
 * checked before other words are used, so tables of an unknown layout give empty texts and no
 * properties.
 */
#include "life_cycle/library_info.h"

#include "life_cycle/library_implementation.h"
#include "logging/log.h"

namespace vorta
{
namespace
{

constexpr unsigned long known_revision = 200;
constexpr long unknown_revision_event = static_cast<long>(0xC09003FB);

/// Places in the data table.
enum Word : unsigned long
{
    revision,
    package_name,
    package_version,
    library_name,
    library_version,
    property_count,
    first_property,
};

} // namespace

const char* Internal::StringArrayData::data() const
{
    // The offset counts from this entry itself, so an entry has to be read in place: a copy of it
    // would point elsewhere.
    return length ? reinterpret_cast<const char*>(this) + offset : "";
}

const char* VtLibraryInfo::tpName() const { return textAt_(package_name); }
const char* VtLibraryInfo::tpVersion() const { return textAt_(package_version); }
const char* VtLibraryInfo::name() const { return textAt_(library_name); }
const char* VtLibraryInfo::version() const { return textAt_(library_version); }

unsigned long VtLibraryInfo::propertyCount() const { return isRevisionKnown_() ? data_[property_count] : 0; }

VtLibraryProperty VtLibraryInfo::property(unsigned long index) const
{
    const bool present = index < propertyCount();
    // `data_[first_property]` is a distance in words. With 7 there, property 1 has the index of
    // its name in `data_[9]` and that of its value in `data_[10]`.
    return VtLibraryProperty(*this, present ? data_ + data_[first_property] : nullptr, index);
}

const char* VtLibraryInfo::textAt_(unsigned long word) const
{
    return isRevisionKnown_() ? stringAtIndex_(data_[word]) : "";
}

const char* VtLibraryInfo::stringAtIndex_(unsigned long index) const { return strings_[index].data(); }

bool VtLibraryInfo::isRevisionKnown_() const
{
    if (!strings_ || !data_)
        return false;
    if (data_[revision] == known_revision)
        return true;
    if (!warned_) {
        // Keeps it to one event, as every read of a text or a count comes through here.
        warned_ = true;
        Log::event(unknown_revision_event, "vorta.Library")
            .attach(known_revision)
            .attach(data_[revision])
            .send();
    }
    return false;
}

const char* VtLibraryProperty::name() const { return pairs_ ? info_->stringAtIndex_(valueAt_(0)) : ""; }
const char* VtLibraryProperty::value() const { return pairs_ ? info_->stringAtIndex_(valueAt_(1)) : ""; }
unsigned long VtLibraryProperty::valueAt_(unsigned long place) const { return pairs_[2 * index_ + place]; }

VtLibraryInfo* Internal::registerLibraryInfo(const StringArrayData* strings, const unsigned long* data)
{
    static VtLibraryInfo info(strings, data);
    librarySingleton().setInfo(&info);
    return &info;
}

} // namespace vorta
