#pragma once

// The files that users exchange: materials (orlmat) and render options (orlopt).
//
// As XML each gives its assets inside one root element. A file that is no readable archive gives its own
// text, as newer files hold assets already; one that cannot be opened gives nothing.

#include "assets/record/families.h"

#include <iosfwd>

namespace OrlKeloCore {

// A version word, the number of materials, and an archive of their type numbers and records.
class OrlMatFile {
public:
    virtual ~OrlMatFile() = default;
    virtual bool write(std::ostream&); // nothing is written unless every material can be stored
    virtual bool read(std::istream&);  // a failure changes nothing
    bool load(const std::wstring& path);
    static std::wstring toXml(const std::wstring& path, std::vector<std::wstring>* warnings = nullptr);

    int indexOf(const std::wstring& name) const; // -1 when there is none

    std::vector<MaterialPtr> materials;
};

// A file of render options: the bytes of one record, with nothing before them.
class OrlOptFile {
public:
    static bool read(OrlithSerializable& target, const std::wstring& path);
    static std::wstring getXml(const std::wstring& path);
};

} // namespace OrlKeloCore
