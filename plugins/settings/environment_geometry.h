#pragma once

#include <kelo/environment.h>

#include <memory>

namespace KUtils {

// Objects between the scene and its background, such as image planes: only rays that leave the scene see
// them.
std::unique_ptr<SequenceDataEnvironmentGeometry> newEnvironmentGeometry(int objectCount, KeloSequenceData&);

} // namespace KUtils
