// The render channels as one library.

#include <kelo/library.h>

namespace KUtils {

// Declared by hand, as no header has them: each must match its definition in the channel files, in
// this namespace, or the library won't link.
KeloPluginDesc& renderChannelDRBucket();
KeloPluginDesc& renderChannelNodeID();
KeloPluginDesc& renderChannelCoverage();
KeloPluginDesc& renderChannelExtraTex();
KeloPluginDesc& renderChannelVelocity();
KeloPluginDesc& renderChannelRenderID();
KeloPluginDesc& renderChannelZDepth();
KeloPluginDesc& renderChannelBumpNormals();
KeloPluginDesc& renderChannelNormals();
KeloPluginDesc& renderChannelColor();

} // namespace KUtils

using namespace KUtils;

// A new channel needs its function here as well as a declaration above. The functions are named,
// not called.
KELO_PLUGIN_LIBRARY("RenderChannels", "Render channels for Kelo", renderChannelDRBucket, renderChannelNodeID,
                    renderChannelCoverage, renderChannelExtraTex, renderChannelVelocity,
                    renderChannelRenderID, renderChannelZDepth, renderChannelBumpNormals,
                    renderChannelNormals, renderChannelColor)
