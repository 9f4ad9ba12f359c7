#include "ruby/embedded/render_control.h"

#include "host/basic_renderer.h"
#include "host/native_renderer.h"
#include "ruby/embedded/python.h"
#include "ruby/embedded/scripts.h"
#include "sdk/params/def_params.h"
#include "sdk/text/wide_text.h"

using namespace KUtils;

namespace {

PyOwned getArchiveRenderer() {
    const PyOwned type = getAttribute(importModule("Orlith.kelorender"), "KeloArchiveRenderer");
    return call(getAttribute(type, "getInstance"));
}

// Holds the renderer by its script object, which the scripts may drop whenever they run.
class CurrentRenderer {
public:
    CurrentRenderer() {
        if (!gil) return;
        object = getAttribute(getArchiveRenderer(), "kelo_renderer");
        if (object && object.get() != Py_None) renderer = getNativeRenderer(object.get());
    }
    explicit operator bool() const { return renderer; }
    BasicKeloRenderer* operator->() const { return renderer; }

private:
    ScopedGIL gil;
    PyOwned object;
    BasicKeloRenderer* renderer = nullptr;
};

} // namespace

bool isRenderingImage() {
    const CurrentRenderer renderer;
    return renderer && renderer->isRenderingImage();
}

bool wasRenderCancelled() {
    const CurrentRenderer renderer;
    return renderer && renderer->get_progress_callback() && renderer->get_progress_callback()->GetAbort();
}

bool isRTActive() {
    const CurrentRenderer renderer;
    if (!renderer || !renderer->isRenderingImage()) return false;
    const PyOwned flag = getAttribute(getArchiveRenderer(), "rt_rendering");
    return flag && PyLong_Check(flag.get()) && _PyLong_Sign(flag.get()) != 0;
}

void cancelCurrentRender() {
    const CurrentRenderer renderer;
    if (!renderer) return;
    InterpreterUnlock unlock; // the render calls Python on its way out
    renderer->cancel_render(true);
}

bool chooseKLSceneExport(bool choose) {
    const CurrentRenderer renderer;
    if (!renderer) return false;
    std::wstring path;
    if (choose) {
        path =
            browseForFile({L"Choose where to save klscene", L"klscene", L"klscene files (*.klscene)", false});
        if (path.empty()) return false;
    }
    const SceneCall turn(renderer->sceneUse, SceneCall::alone);
    renderer->export_klscene_before_render(wideToUtf8(path).c_str());
    return true;
}

void prepareEngines(bool distributed, int engineMode, bool withoutLocalhost) {
    const CurrentRenderer renderer;
    if (!renderer) return;
    const SceneCall turn(renderer->sceneUse, SceneCall::alone);
    renderer->configureInteractive(distributed || engineMode != 0);
    renderer->set_rt_engine_mode(engineMode, true);
    renderer->setDRUseLocalhost(withoutLocalhost);
}

void setRTParams(float noiseThreshold, float timeLimit, int sampleLimit, bool showNoiseMask,
                 bool stopWhenDone) {
    if (const CurrentRenderer renderer; renderer)
        renderer->setRTParams({noiseThreshold, timeLimit, sampleLimit, showNoiseMask, stopWhenDone});
}

void createStaticMeshPlugin(const std::wstring& name, const std::function<ParameterList()>& takeLists,
                            bool dynamic) {
    const CurrentRenderer renderer;
    if (!renderer) return;
    const SceneCall turn(renderer->sceneUse, SceneCall::edit);
    KeloPlugin* mesh = renderer->new_plugin("GeomStaticMesh", name);
    if (!mesh) return;
    ParameterList parameters = takeLists();
    parameters.push_back(std::make_unique<DefIntParam>("dynamic_geometry", int(dynamic)));
    parameters.push_back(std::make_unique<DefFloatParam>("weld_threshold", 1e-6f));
    for (auto& parameter : parameters) renderer->set_plugin_parameter(mesh, parameter.release(), false);
}
