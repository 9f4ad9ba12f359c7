#pragma once

// The host works out when a frame is, from settings of the animation. Edits may change these amid the render.

#include <kelo/forward.h>

namespace KUtils {

// Answered by the renderer of a host that renders animations.
class FrameTimesInterface : public Interface<2026122901, "EXT_FRAME_TIMES"> {
public:
    // Gives the frame, whose number is that from before all edits, its number and times of now.
    virtual void updateFrameTimes(KeloFrameData&) = 0;
};

} // namespace KUtils
