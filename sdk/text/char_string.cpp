/*
 * Keeps text in reference-counted buffers that copies share until one of them is written.
 * Assigning a text, or resizing a shared string, fills a new buffer before release drops the old
 * one. The buffer is deleted with its last reference.
 */
#include "sdk/text/char_string.h"

#include "sdk/text/format.h"

#include <new>

namespace KUtils {

char* CharStringBuf::resize(int size) {
    if (size <= 0) {
        std::free(text);
        return text = nullptr;
    }
    auto* larger = static_cast<char*>(std::realloc(text, size_t(size)));
    // A failed realloc leaves the old block valid, and text still owns it.
    if (!larger) throw std::bad_alloc();
    return text = larger;
}

CharString& CharString::operator=(const char* text) {
    if (!text) {
        release();
        return *this;
    }
    // the text may be this string's own
    auto* copy = new CharStringBuf(int(std::strlen(text)) + 1);
    std::strcpy(copy->text, text);
    release();
    buffer = copy;
    return *this;
}

void CharString::resize(int n, bool keep) {
    // A sole owner is resized in place, where realloc preserves the old characters whatever keep
    // says.
    if (buffer && buffer->references == 1) {
        if (char* text = buffer->resize(n + 1)) text[n] = 0; // a shorter one has lost its terminator
        return;
    }
    auto* own = new CharStringBuf(n + 1);
    own->text[0] = 0;
    if (keep && buffer) copyString(own->text, buffer->text, n + 1);
    release();
    buffer = own;
}

char* CharString::writable() {
    if (!buffer) return nullptr;
    if (buffer->references > 1) resize(length() + 1, true);
    return buffer->text;
}

void CharString::release() {
    if (buffer && --buffer->references == 0) delete buffer;
    buffer = nullptr;
}

} // namespace KUtils
