#include <kelo/raytree/geometry_server.h>

namespace KUtils {

namespace {

class RayServer final : public GeometryServer<DefaultRayServer> {
public:
    // The values are measures for trees of planes; these trees find their own.
    void setParams(const RayServerParams&) override { startAfresh(); }
};

} // namespace

DefaultRayServer* newDefaultRayServer() { return new RayServer; }
void deleteDefaultRayServer(DefaultRayServer* server) { delete server; }

} // namespace KUtils
