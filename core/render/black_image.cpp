// Says why an image is black. A beginner sees nothing else of a missing light or of a camera that looks away.

#include "core/render/render_session.h"
#include "core/renderer_state.h"
#include "core/scene/plugin_list.h"
#include "imageio/region/pixel_formats.h"

#include <kelo/light.h>

#include <algorithm>

namespace KUtils {

namespace {

template<class T> bool hasPlugin(PluginManager& manager) {
    return std::ranges::any_of(allPlugins(manager), [](Plugin* plugin) { return queryInterface<T>(plugin); });
}

// Whether nobody sees anything: a few rays may slip out through the joints of a closed room.
bool isBlack(PixelBufferInterface& image, ChannelAlias alias, const KeloFrameData& frame) {
    const int channel = image.findChannelByAlias(alias), width = image.getWidth(), height = image.getHeight();
    // One pixel in 10000 may be lit: 207 at 1920 x 1080, and none in an image of fewer than 10000
    // pixels. The product is taken in 64 bits, since that of two int sizes could overflow.
    const int64_t mostLit = int64_t(frame.r_width) * frame.r_height / 10000; // of what was rendered
    int64_t lit = 0;
    std::vector<Color> row(size_t(std::max(width, 0)));
    for (int y = 0; y < height; y++) {
        // One row is read at a time, so the buffer stays small however high the image is. A row
        // that cannot be read makes the answer false, and then no warning is given.
        const int rect[] = {0, y, width, y + 1, width, 1};
        if (!image.getPixels(channel, -1, rect, pixelRGBFloat, int(row.size() * sizeof(Color)), row.data(), 0,
                             0, nullptr))
            return false;
        lit += std::ranges::count(row, false, &Color::isBlack);
        if (lit > mostLit) return false;
    }
    return true;
}

// Tests what the scene itself can prove first, and falls back to the likely causes when neither
// the lights nor the alpha channel explain the black.
std::string findReason(KeloRenderer& renderer) {
    KeloSequenceData& sequence = *renderer.getSequenceData();
    const KeloFrameData& frame = *renderer.getFrameData();
    const auto* surroundings = queryInterface<SequenceDataBgMap>(&sequence);
    const bool hasSky = !frame.keloGIBackground.isBlack() || (surroundings && surroundings->gi.texture);
    if (!hasPlugin<LightInterface>(*renderer.getPluginManager())) {
        if (!hasSky) return "the scene has no light, such as a LightDome";
        // With GI on, the sky does give light, so the search goes on with what the camera sees.
        if (!sequence.gi.on) return "its only light is the sky, which shines with SettingsGI";
    }
    // Three finite %g numbers take at most 13 characters each, 45 with the brackets and commas, so
    // the text fits.
    char eye[100];
    const TracePoint at = frame.camToWorld.offs + frame.getSceneOffset();
    std::snprintf(eye, sizeof eye, "(%g, %g, %g)", at.x, at.y, at.z);
    // Alpha is held to the same limit as color: a few covered pixels still count as seeing
    // nothing.
    if (isBlack(*sequence.imageRegion, channelAlphaElement, frame))
        return std::string("from ") + eye + " the camera sees nothing of the scene";
    return std::string("no light reaches what the camera sees. Do the lights face it with their -z? Does the "
                       "camera stand inside of something, at ") +
           eye + "?";
}

} // namespace

// The order of the tests matters. The pointers come before their use, the cheap search for
// geometry before the walk over the pixels, and the exchange last: it marks the session as told
// only when the warning really follows.
void explainBlackImage(KeloRenderer& renderer) {
    const KeloSequenceData& sequence = *renderer.getSequenceData();
    if (sequence.progress && sequence.imageRegion &&
        hasPlugin<GeomGenInterface>(*renderer.getPluginManager()) &&
        isBlack(*sequence.imageRegion, channelRGBColor, *renderer.getFrameData()) &&
        !std::exchange(renderer.getState()->session->toldOfBlack, true))
        sequence.progress->WarningMsg("The picture is black: %s\n", findReason(renderer).c_str());
}

} // namespace KUtils
