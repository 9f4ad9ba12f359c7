#pragma once

// The host works out when a frame is, from settings of the animation. Edits may change these amid the render.

#include <kelo/forward.h>

namespace KUtils {

// Answered by the renderer of a host that renders animations.
class FrameTimesInterface : public Interface<2026122901, "EXT_FRAME_TIMES"> {
public:
    // Brings the frame, which has the number that it began with, to the number and times that the edited
    // settings give it.
    virtual void updateFrameTimes(KeloFrameData&) = 0;
};

} // namespace KUtils
