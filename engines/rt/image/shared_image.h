#pragma once

// The picture for a window in another process. "KELORTBUFFERFILE<process id>" holds the header, and
// "KELORTBUFFERFILE<process id>_<width>x<height>" three bytes a pixel, row after row. Readers take no lock,
// so one that stalls or dies holds up nothing: a copy is whole when the header's count was the same even
// number before and after it.

#include "platform/ipc.h"

#include <kelo/forward.h>

#include <span>

namespace KUtils {

class SharedImage {
public:
    struct Header {
        uint32_t count, width, height;
    };

    // False: the system has no room, and nothing is written.
    bool open(int width, int height);
    void close();

    void beginUpdate();
    void writeRow(int x, int y, std::span<const AColor>);
    void endUpdate();

private:
    Header* getHeader() const { return static_cast<Header*>(header.view()); }

    IPCSharedMemory header, pixels;
    int width = 0, height = 0; // the header is open to others' mistakes
};

} // namespace KUtils
