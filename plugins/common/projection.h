#pragma once

#include <kelo/setup.h>

namespace KUtils {

// Plug-ins that project through a second view ask it to set up records of theirs, whether or not the view
// takes part in the render. The view has setUp for both kinds of records.
template<class View> struct SetupForProjection : KeloSetupForProjectionInterface {
    explicit SetupForProjection(View& view) : view(view) {}
    PluginBase* getPlugin() override { return &view; }
    void setupSequence(KeloSequenceData* sequence) override { view.setUp(*sequence); }
    void setupFrame(KeloFrameData* frame) override { view.setUp(*frame); }
    View& view;
};

} // namespace KUtils
