/*
 * Turns meshes into text and reads them back from text or 3DS bytes. Both readers empty the mesh,
 * let a parser fill its vertices and faces, and pass the outcome to finish, which checks the
 * vertex indexes, drops a damaged mesh and builds the edges. The parsers may therefore stop
 * halfway and leave a partial mesh behind. Saving goes through a ReplacementFile, which takes the
 * target's place only after the text has been written and closed.
 */
#include "geometry/subdiv/trimesh/mesh_files.h"

#include "platform/file.h"
#include "sdk/files/replacement_file.h"

#include <cerrno>
#include <charconv>
#include <climits>
#include <cstring>
#include <sstream>

namespace KUtils {

namespace {

// Reads numbers and brackets between any white space. Numbers are in C's form, whatever the host's locale is.
class TextReader {
public:
    explicit TextReader(std::string_view text) : rest(text) {}

    // The sign and the prefix are taken off first, because from_chars knows neither "+" nor "0x".
    // So "0x1F" is 31 and "010" is 8. The number is negated only after reading, which puts
    // -2147483648 out of range.
    bool read(int& value) {
        const bool negative = takeSign();
        const bool hexadecimal = rest.starts_with("0x") || rest.starts_with("0X");
        if (hexadecimal) rest.remove_prefix(2);
        const int base = hexadecimal ? 16 : rest.starts_with('0') ? 8 : 10;
        return take(value, negative, base);
    }
    bool read(float& value) { return take(value, takeSign()); }
    template<class Triple> bool readTriple(Triple& values) {
        return expect('(') && read(values[0]) && read(values[1]) && read(values[2]) && expect(')');
    }
    // Reads the number of items that follow. false: the rest of the text is too short for so many.
    bool readCount(int& count) {
        constexpr size_t shortestItem = sizeof "(0 0 0)" - 1;
        // Dividing the size avoids an overflow, and the test comes before the caller allocates:
        // 2000000000 followed by " (0 0 0)" fails, as 8 / 7 allows one item.
        return read(count) && count >= 0 && size_t(count) <= rest.size() / shortestItem;
    }

private:
    bool expect(char wanted) {
        // With nothing but white space left the search gives npos, which min cuts down to the
        // size. The space is gone even if the wanted character does not follow; take relies on
        // that, since from_chars does not skip it.
        rest.remove_prefix(std::min(rest.find_first_not_of(" \t\n\v\f\r"), rest.size()));
        if (!rest.starts_with(wanted)) return false;
        rest.remove_prefix(1);
        return true;
    }
    bool takeSign() { return !expect('+') && expect('-'); }
    template<class Number> bool take(Number& value, bool negative, auto... base) {
        // from_chars would accept a minus of its own, and "--1" would pass as a number.
        if (rest.starts_with('-')) return false;
        const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), value, base...);
        if (error != std::errc()) return false;
        rest.remove_prefix(size_t(end - rest.data()));
        if (negative) value = -value;
        return true;
    }

    std::string_view rest;
};

bool parseText(TriMesh& mesh, TextReader text, float scale) {
    int count;
    if (!text.readCount(count)) return false;
    mesh.vertices().resize(size_t(count));
    for (Vector& p : mesh.vertices()) {
        if (!text.readTriple(p)) return false;
        p *= scale;
    }
    if (!text.readCount(count)) return false;
    mesh.faces.resize(size_t(count));
    // Stops at the first face that cannot be read. Text behind the last face is not looked at.
    return std::ranges::all_of(mesh.faces, [&](TriMeshFace& face) {
        return text.readTriple(face.vertex) && text.readTriple(face.edgeValue);
    });
}

enum Chunk : uint16_t {
    mainChunk = 0x4D4D,
    editorChunk = 0x3D3D,
    objectChunk = 0x4000,
    meshChunk = 0x4100,
    vertexListChunk = 0x4110,
    faceListChunk = 0x4120,
};

// Copies the bytes, since a number in the file need not be aligned. The view moves on only on
// success.
template<class T> bool take(std::string_view& bytes, T& value) {
    if (bytes.size() < sizeof value) return false;
    std::memcpy(&value, bytes.data(), sizeof value);
    bytes.remove_prefix(sizeof value);
    return true;
}

// Reads a 16-bit count and that many items, each laid out in the file as T is in memory. Earlier
// items are replaced, which is why the last object wins, and bytes behind the list stay in the
// view.
template<class T> bool takeList(std::string_view& bytes, std::vector<T>& items) {
    uint16_t count;
    if (!take(bytes, count) || bytes.size() / sizeof(T) < count) return false;
    items.resize(count);
    for (T& item : items) take(bytes, item);
    return true;
}

// Chunks lie inside each other; they are read in a row, stepping into those that lead to a mesh.
bool parse3DS(TriMesh& mesh, std::string_view rest) {
    constexpr size_t headerSize = 6, longestName = 20;
    std::vector<std::array<uint16_t, 4>> faces; // three vertices and flags
    while (!rest.empty()) {
        uint16_t id;
        uint32_t length;
        if (!take(rest, id) || !take(rest, length)) return false;
        // The length includes the header, already taken, so the rest must hold 6 bytes less.
        if (length < headerSize || length - headerSize > rest.size()) return false;
        const std::string_view whole = rest.substr(0, length - headerSize);
        // What stays in unread is parsed next as chunks of its own. Containers leave it whole,
        // lists leave what follows their items, and unknown chunks leave nothing.
        std::string_view unread = whole;
        switch (id) {
        case mainChunk:
        case editorChunk:
        case meshChunk:
            break;
        case objectChunk:
            // Drops the name with its zero, but at most 20 bytes: "a" takes 2. Without a zero,
            // find gives npos and the limits apply.
            unread.remove_prefix(std::min(std::min(unread.find('\0'), longestName - 1) + 1, unread.size()));
            break;
        case vertexListChunk:
            if (!takeList(unread, mesh.vertices())) return false;
            break;
        case faceListChunk:
            if (!takeList(unread, faces)) return false;
            break;
        default:
            unread = {};
        }
        rest.remove_prefix(whole.size() - unread.size());
    }
    // Done after the loop, when faces holds just the last list. The flags are left out.
    for (const auto& face : faces) mesh.faces.push_back({{face[0], face[1], face[2]}});
    return true;
}

bool finish(TriMesh& mesh, bool whole) {
    for (const TriMeshFace& face : mesh.faces)
        for (int vertex : face.vertex) whole &= vertex >= 0 && vertex < mesh.vertexCount();
    // The arrays go before the edges are built, so buildEdges never meets an index out of range.
    if (!whole) mesh.freeArrays();
    mesh.buildEdges();
    return whole;
}

bool hasExtension(std::string_view name, std::string_view extension) {
    return name.size() >= extension.size() &&
           !strncasecmp(name.data() + name.size() - extension.size(), extension.data(), extension.size());
}

} // namespace

std::string writeText(const TriMesh& mesh, float scale) {
    std::ostringstream text;
    // Another global locale could write decimal commas or group the digits, which the reader would
    // not understand.
    text.imbue(std::locale::classic());
    const auto write = [&](const auto& triple, char behind) {
        text << '(' << triple[0] << ' ' << triple[1] << ' ' << triple[2] << ')' << behind;
    };
    text << mesh.vertexCount() << '\n';
    for (const Vector& p : mesh.vertices()) write(p * scale, '\n');
    text << mesh.faceCount() << '\n';
    for (const TriMeshFace& face : mesh.faces) {
        write(face.vertex, ' ');
        write(face.edgeValue, '\n');
    }
    return text.str();
}

int saveText(const TriMesh& mesh, const char* fileName, float scale) {
    const std::string text = writeText(mesh, scale);
    // The file's write takes an unsigned size, and a longer text would be cut by the conversion.
    if (text.size() > UINT_MAX) return EFBIG;
    ReplacementFile target;
    platform::File file;
    unsigned written;
    // Each step runs only if those before it succeeded, so replace is not reached after an error.
    int error = target.create(fileName);
    if (!error) error = file.open(target.path(), false, true, platform::File::existing);
    if (!error) error = file.write(text.data(), unsigned(text.size()), written);
    if (!error) error = file.close();
    return error ? error : target.replace();
}

bool readText(TriMesh& mesh, std::string_view text, float scale) {
    mesh.freeArrays();
    return finish(mesh, parseText(mesh, TextReader(text), scale));
}

bool read3DS(TriMesh& mesh, std::string_view bytes) {
    mesh.freeArrays();
    return finish(mesh, parse3DS(mesh, bytes));
}

bool loadMesh(TriMesh& mesh, const char* fileName, float scale) {
    platform::File file;
    // The name is tested first, so a PLY file is not even opened. A nonzero result of open is an
    // error.
    if (hasExtension(fileName, ".ply") || file.open(fileName, true, false, platform::File::existing))
        return false;
    const int64_t size = file.size();
    if (size < 0 || size > UINT_MAX) return false;
    std::string bytes(size_t(size), '\0');
    unsigned count;
    if (file.read(bytes.data(), unsigned(size), count)) return false;
    // The read may deliver fewer bytes than the size promised; the zeros behind them must not
    // reach the parser.
    bytes.resize(count);
    return hasExtension(fileName, ".3ds") ? read3DS(mesh, bytes) : readText(mesh, bytes, scale);
}

} // namespace KUtils
