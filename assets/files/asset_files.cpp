/*
 * Reads and writes material files, reads option files, and turns both into XML text. A material
 * file starts with a raw header whose version word decides how the bytes after it get into a
 * QuickArchive; the materials are then read from that archive in the same way for each version.
 * The XML functions load into a local object and write its assets inside one root element, or fall
 * back to the file's own text. They hold a DefaultSunKeeper from before the load, since reading
 * can replace the content of the shared default sun.
 */
#include "assets/files/asset_files.h"

#include "assets/model/lights.h"
#include "assets/model/material_layouts.h"
#include "assets/options/all_options.h"
#include "assets/record/asset_xml_writer.h"
#include "sdk/text/format.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace OrlKeloCore {

namespace {

enum MaterialFileVersion { textMode = 1, plainBytes = 2, pages = 3 };

// Goes to and from the file as raw memory, so the order and size of the two members are part of
// the file format: eight bytes, the word first.
struct MaterialFileHeader {
    uint32_t word = 0, count = 0;
};

// Only regular files: a folder opens too, and reading a pipe or a device may never end.
std::ifstream openRegularFile(const std::wstring& path) {
    const std::string name = wideToUtf8(path);
    // With an error code the test gives false for a missing file instead of throwing. The unopened
    // stream then fails at its first read, so callers need no check of their own.
    std::error_code error;
    return std::filesystem::is_regular_file(name, error) ? std::ifstream(name, std::ios::binary)
                                                         : std::ifstream();
}

// The first material files were written in text mode, which put a CR before every LF.
bool readRest(std::istream& in, QuickArchive& archive, bool dropAddedReturns) {
    std::string piece;
    for (char byte; in.get(byte);) {
        // peek leaves the LF for the next turn, and a CR before anything else is data. So CR CR LF
        // becomes CR LF: the first CR stays, the second goes.
        if (dropAddedReturns && byte == '\r' && in.peek() == '\n') continue;
        piece += byte;
        if (piece.size() < QuickArchive::pageSize) continue;
        archive.writeBytes(piece.data(), piece.size());
        piece.clear();
    }
    archive.writeBytes(piece.data(), piece.size());
    // Reaching the end sets the fail bit too, so bad() is asked, which tells of a real read error.
    // An empty rest is refused as well.
    return !in.bad() && archive.bytesLeft() > 0;
}

std::wstring ownText(const std::wstring& path) {
    std::ifstream file = openRegularFile(path);
    std::string text;
    // Stops at the first zero byte, so a binary file gives at most the text before it.
    std::getline(file, text, '\0');
    return narrowToWide(text);
}

template<class Write> std::wstring document(const char* root, size_t entries, const Write& writeEntries) {
    // Three entries ask for 98304 characters; from 2048 entries on, the upper limit holds.
    constexpr size_t roomPerEntry = 1 << 15, mostRoom = 1 << 26; // characters
    const auto write = [&](AssetXmlWriter& writer) {
        writer.beginRootElement(root);
        writeEntries(writer);
        writer.endRootElement();
    };
    return assetText(write, std::min(entries * roomPerEntry, mostRoom));
}

} // namespace

bool OrlMatFile::write(std::ostream& out) {
    QuickArchive archive;
    for (const MaterialPtr& material : materials) {
        // Each material starts with an empty reference table, so nothing that an earlier one left
        // there is carried over.
        archive.references = {};
        if (writeMaterial(archive, material)) continue;
        if (material)
            KUtils::debugPrintf(
                "An error has occurred while attempting to serialize \"%s\" - aborting orlmat creation\n",
                wideToUtf8(material->name).c_str());
        return false;
    }
    // read() refuses a count of zero, so an empty list must not become a file.
    if (materials.empty()) return false;

    const MaterialFileHeader header{versionWord(pages), uint32_t(materials.size())};
    out.write(reinterpret_cast<const char*>(&header), sizeof header);
    return archive.saveToStream(out);
}

bool OrlMatFile::read(std::istream& in) {
    MaterialFileHeader header;
    if (!in.read(reinterpret_cast<char*>(&header), sizeof header) || header.count == 0) return false;

    QuickArchive archive;
    const bool isTextMode = header.word == versionWord(textMode);
    if (isTextMode || header.word == versionWord(plainBytes)) {
        if (!readRest(in, archive, isTextMode)) return false;
    } else if (header.word != versionWord(pages) || !archive.loadFromStream(in)) {
        return false;
    }

    std::vector<MaterialPtr> stored;
    while (stored.size() < header.count)
        if (!readMaterial(archive, stored.emplace_back())) return false;
    materials = std::move(stored);
    return true;
}

bool OrlMatFile::load(const std::wstring& path) {
    std::ifstream file = openRegularFile(path);
    return read(file);
}

std::wstring OrlMatFile::toXml(const std::wstring& path, std::vector<std::wstring>* warnings) {
    // Declared before the load, so it is destroyed after the text is made: the sun that the file
    // brought stays in place while the assets are written.
    const DefaultSunKeeper keeper;
    OrlMatFile file;
    if (!file.load(path)) return ownText(path);
    return document("orlmat", file.materials.size(), [&](AssetXmlWriter& writer) {
        for (const MaterialPtr& material : file.materials) writeMaterialLayoutAssets(writer, material);
        // Taken after the last material, since each may add warnings. If the load fails, the
        // caller's list is left as it was.
        if (warnings) *warnings = writer.warnings;
    });
}

int OrlMatFile::indexOf(const std::wstring& name) const {
    const auto isNamed = [&](const MaterialPtr& each) { return each && equalIgnoringCase(each->name, name); };
    const auto found = std::ranges::find_if(materials, isNamed);
    return found == materials.end() ? -1 : int(found - materials.begin());
}

bool OrlOptFile::read(OrlithSerializable& target, const std::wstring& path) {
    std::ifstream file = openRegularFile(path);
    QuickArchive archive;
    return readRest(file, archive, false) && target.deserialize(archive);
}

std::wstring OrlOptFile::getXml(const std::wstring& path) {
    const DefaultSunKeeper keeper;
    AllOptions options;
    if (!read(options, path)) return ownText(path);
    return document("orlopt", 1, [&](AssetXmlWriter& writer) { options.writeXML(writer, L""); });
}

} // namespace OrlKeloCore
