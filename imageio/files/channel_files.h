#pragma once

// Saves every render channel of an image to a file of its own.

#include "sdk/text/error_code.h"

#include <kelo/pixels.h>

#include <string>

// formatIndex: as for SaveImageFile. flags: WriterFlags. Goes on after a channel that failed; the result has
// one error for each of them.
ErrorCode saveImageChannels(const char* fileName, KUtils::PixelBufferInterface* pixels, int formatIndex,
                            int frame, char separator, int digits, bool channelFolders, int flags,
                            bool suffixMainChannel);

// "out/beauty.png" and the channel "Z Depth" give "out/beauty.Z_Depth.png", with folders
// "out/Z Depth/beauty.Z_Depth.png". The main channel has a suffix only when both options are on. True when
// folders were applied.
bool makeChannelFileName(const char* baseName, const KUtils::ChannelInfo& channel, char separator,
                         bool addFrameNumber, int frame, int digits, std::string* fileName,
                         bool channelFolders, bool suffixMainChannel);
