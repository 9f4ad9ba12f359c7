#pragma once

// Writes a whole render, with all its channels, from what the raw-image settings hold.

#include <kelo/pixels.h>

// The old file stays until the new one is whole.
ErrorCode SaveKLIMGFile(const char* fileName, KUtils::RawImageSettingsInterface&);

// The same for a frame of an animation, whose number goes into the name.
ErrorCode saveKLImgFrame(const char* fileName, KUtils::RawImageSettingsInterface&, bool addFrame, int frame,
                         int digits);

ErrorCode saveEXRRender(const char* fileName, KUtils::RawImageSettingsInterface&, bool cropToAlpha);
