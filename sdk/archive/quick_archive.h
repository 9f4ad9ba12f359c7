#pragma once

// The bytes of stored objects, in pages of 4096: one cursor writes, one reads, and nothing stands between the
// values. Every stored object begins with a version word, so that readers can refuse what they don't know.

#include "sdk/archive/reference_walk.h"
#include "sdk/types/color.h"
#include "sdk/types/vector.h"

#include <array>
#include <bit>
#include <cstdint>
#include <iosfwd>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

namespace OrlKeloCore {

static_assert(std::endian::native == std::endian::little, "values are stored as they lie in memory");

constexpr uint32_t versionWord(int version, int tag = 0) { return uint32_t(version) << 16 | uint32_t(tag); }

struct ImageRect {
    int32_t left = 0, top = 0, right = 0, bottom = 0;
    int32_t width = 0, height = 0;
    bool flag = false;
    int32_t extra = 0;
};

class QuickArchive {
public:
    static constexpr size_t pageSize = 4096;
    using Page = std::array<unsigned char, pageSize>;

    explicit QuickArchive(int initialPages = 1);
    QuickArchive(const char* data, unsigned length);
    // A copy shares the pages that exist now; later pages belong to one of the two.
    QuickArchive(const QuickArchive&) = default;
    QuickArchive& operator=(const QuickArchive&) = default;
    virtual ~QuickArchive() = default;

    void clear();
    void ensurePages(size_t count);
    void addPage() { pages.push_back(std::make_shared<Page>()); }
    size_t getPageCount() const { return pages.size(); }
    std::shared_ptr<Page> getPage(size_t i) const { return pages[i]; }

    void putByte(uint64_t position, unsigned char byte);
    bool getByte(uint64_t position, unsigned char& byte) const;

    // The archive ends with the last byte that was written or loaded, which need not be the end of a page.
    uint64_t bytesLeft() const { return readCursor < size ? size - readCursor : 0; }
    bool ranOut() const { return readCursor > size; } // something was read from behind that end

    template<class T> void put(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        writeBytes(&value, sizeof value);
    }
    template<class T> T take() {
        T value{};
        readBytes(&value, sizeof value);
        return value;
    }

    void writeByte(unsigned char value) { put(value); }
    void writeInt(int32_t value) { put(value); }
    void writeUInt(uint32_t value) { put(value); }
    void writeFloat(float value) { put(value); }
    void writeDouble(double value) { put(value); }
    void writeVector(const KUtils::Vector& value) { put(value); }
    void writeAColor(const KUtils::AColor& value) { put(value); }
    void writeMatrix(const KUtils::Matrix& value) { put(value); }
    void writeTransform(const KUtils::Transform& value) { put(value); }
    void writeTraceTransform(const KUtils::TraceTransform& value) { put(value.toTransform()); }
    void writeImageRect(const ImageRect& value);
    void writeString(const std::string& value) { writeSizedBlock(value.data(), value.size()); }
    void writeWString(const std::wstring& value); // as UTF-8
    void writeBytes(const void* data, size_t length);
    void writeSizedBlock(const void* data, size_t length); // its length first

    // The read functions move on by the stored size, also behind the end. There, plain numbers keep the value
    // that they had, so preset them; all else becomes zero.
    template<class T>
    requires(sizeof(T) == 1) bool readByte(T& value) {
        unsigned char byte;
        bool there = getByte(readCursor++, byte);
        if (there) value = T(byte);
        return there;
    }
    void readInt(int32_t& value) { readBytes(&value, sizeof value); }
    void readUInt(uint32_t& value) { readBytes(&value, sizeof value); }
    void readFloat(float& value) { readBytes(&value, sizeof value); }
    void readDouble(double& value) { readBytes(&value, sizeof value); }
    void readIntValue(int32_t& value) { value = take<int32_t>(); }
    void readVector(KUtils::Vector& value) { value = take<KUtils::Vector>(); }
    void readAColor(KUtils::AColor& value) { value = take<KUtils::AColor>(); }
    void readMatrix(KUtils::Matrix& value) { value = take<KUtils::Matrix>(); }
    void readTransform(KUtils::Transform& value) { value = take<KUtils::Transform>(); }
    void readTraceTransform(KUtils::TraceTransform& value) {
        value = KUtils::TraceTransform(take<KUtils::Transform>());
    }
    void readImageRect(ImageRect& value);
    void readString(std::string& value); // up to its first zero byte
    void readWString(std::wstring& value);
    void readBytes(void* data, size_t length);
    // Copies at most max bytes and gives the stored length. When that is not max, rewindOnMismatch goes back
    // to before the block instead of behind it.
    uint32_t readSizedBlock(void* data, uint32_t max, bool rewindOnMismatch);

    // The page count, then the pages. False when not everything was written or read; a failed load leaves an
    // empty archive, a failed save the old file.
    bool saveToStream(std::ostream& out) const;
    bool loadFromStream(std::istream& in);
    bool saveToFile(const std::string& name) const;
    bool saveToFile(const std::wstring& name) const;
    bool loadFromFile(const std::string& name); // a file that does not open changes nothing
    bool loadFromFile(const std::wstring& name);

    // Objects that carry copies of those they refer to use this walk while they are written.
    ReferenceWalk references;

private:
    std::vector<std::shared_ptr<Page>> pages;
    uint64_t readCursor = 0, writeCursor = 0, size = 0;
};

class OrlithSerializable {
public:
    virtual ~OrlithSerializable() = default;
    virtual bool serialize(QuickArchive&) = 0;
    virtual bool deserialize(QuickArchive&) = 0; // false: not a record that it knows
};

} // namespace OrlKeloCore
