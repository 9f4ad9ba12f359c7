#pragma once

#include <kelo/renderer.h>

namespace KUtils {

// A progressive engine applies the edits that the host logs while it renders. What was logged before is in
// the scene already.
void beginReplay(KeloRenderer&);
void endReplay(KeloRenderer&);

} // namespace KUtils
