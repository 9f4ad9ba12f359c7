#pragma once

// ProxyFrame: what the plug-in has settled for a frame. ProxyInstance: what its two kinds of instance have in
// common.

#include "geometry/mesh/base_instance.h"
#include "scenedata/klmesh/mesh_file.h"

namespace KUtils {

struct ProxyFrame {
    std::shared_ptr<MeshFile> file;        // at the frame that shows; null: none
    Matrix placement = Matrix::identity(); // of the file's points in the node's space
    float playbackSpeed = 1;               // frames of the file in a unit of time
    bool animated = false;                 // other frames show something else
};

class ProxyInstance : public BaseInstance {
public:
    template<class... Arguments>
    explicit ProxyInstance(ProxyFrame proxy, const Arguments&... arguments)
        : BaseInstance(arguments...), proxy(std::move(proxy)) {}

    // Afterwards the transforms lead from the file's space to the world. An animated file moves even where
    // its node stands still: then it gets a sample at either end of the motion interval.
    void compile(KeloRenderer*, const TraceTransform* transforms, const double* times, int count) override;

    const ProxyFrame proxy;
};

} // namespace KUtils
