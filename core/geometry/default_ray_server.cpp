// The core's own ray server: the ray trees, with none of the settings that stored scenes have for them.

#include <kelo/raytree/geometry_server.h>

namespace KUtils {

namespace {

class RayServer final : public GeometryServer<DefaultRayServer> {
public:
    // RayServerParams has limits for trees of split planes. The trees here choose their own.
    void setParams(const RayServerParams&) override { startAfresh(); }
};

} // namespace

DefaultRayServer* newDefaultRayServer() { return new RayServer; }
void deleteDefaultRayServer(DefaultRayServer* server) { delete server; }

} // namespace KUtils
