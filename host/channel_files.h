#pragma once

// The channels of a frame buffer in image files.

#include <kelo/framebuffer.h>

#include <string>

// The image is written aside first and takes the name only when it is whole; the name's extension chooses the
// format. dropEmptyAlpha leaves out an alpha channel that is zero everywhere.
bool saveChannel(int channel, KUtils::PixelBufferInterface*, const std::wstring& fileName,
                 bool dropEmptyAlpha);
bool saveChannelByAlias(int alias, KUtils::PixelBufferInterface*, const std::wstring& fileName);
// The colours under the name itself, the others with "-" and their own name behind it.
bool saveAllChannels(KUtils::PixelBufferInterface*, const std::wstring& fileName);

std::wstring askSaveFileName(KUtils::KeloKFB*); // empty: cancelled
