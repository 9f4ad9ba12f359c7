// The core's interpolation map, which interpolates nothing: every point gets a value of its own.

#include <kelo/light_manager.h>

namespace KUtils {

int IrradianceMap::init(int, const IrradianceMapParams&, int) { return 1; }

void IrradianceMap::lookup(Color& out, KeloContext& ctx, IrradianceSampler* sampler, float, const Color&,
                           int) {
    IrradianceRecord record{&ctx, {}, unlimited};
    out = sampler->sampleIrradiance(ctx, record);
}

IrradianceMap* newDefaultIrradianceMap() { return new IrradianceMap; }
void deleteDefaultIrradianceMap(IrradianceMap* map) { delete map; }

} // namespace KUtils
