#pragma once

#include <kelo/environment.h>

#include <memory>

namespace KUtils {

// Objects that only rays see which leave the scene, such as image planes: they stand before the background.
std::unique_ptr<SequenceDataEnvironmentGeometry> newEnvironmentGeometry(int objectCount, KeloSequenceData&);

} // namespace KUtils
