#pragma once

// The channels of a frame buffer in image files.

#include <kelo/frame_buffer.h>

#include <string>

// The image is written aside first and takes the name only when it is whole; the name's extension chooses the
// format. dropEmptyAlpha leaves out an alpha channel that is zero everywhere.
ErrorCode saveChannel(int channel, KUtils::PixelBufferInterface*, const std::wstring& fileName,
                      bool dropEmptyAlpha);
ErrorCode saveChannelByAlias(int alias, KUtils::PixelBufferInterface*, const std::wstring& fileName);
// The colours under the name itself, the others with "-" and their own name behind it.
ErrorCode saveAllChannels(KUtils::PixelBufferInterface*, const std::wstring& fileName);

// Dialogs over the frame buffer's window, on the GUI thread. Events go on meanwhile, and may end that frame
// buffer.
std::wstring askSaveFileName(KUtils::KeloKFB*); // empty: cancelled
void showSaveError(KUtils::KeloKFB*, const std::wstring& fileName, const ErrorCode&);
