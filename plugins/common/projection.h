#pragma once

#include <kelo/setup.h>

namespace KUtils {

// Lets plug-ins project through a view that is not the camera of the render. They ask it to fill records of
// their own, whether or not it takes part in the render. View has setUp for both kinds of records.
template<class View> struct SetupForProjection : KeloSetupForProjectionInterface {
    explicit SetupForProjection(View& view) : view(view) {}
    PluginBase* getPlugin() override { return &view; }
    void setupSequence(KeloSequenceData* sequence) override { view.setUp(*sequence); }
    void setupFrame(KeloFrameData* frame) override { view.setUp(*frame); }
    View& view;
};

} // namespace KUtils
