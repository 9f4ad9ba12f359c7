// The 2D placement for the GPU engines: one transform, without coverage, noise, textures or motion.

#include "plugins/common/textures/uvwgen_base.h"
#include "plugins/texnodes/place_2d.h"

namespace KUtils {

namespace {

Transform getPlainTransform(const GpuText& gpu) {
    auto value = [&](PlacementValue which) { return gpu.get<float>(placementNames[which]); };
    const Transform intoFrame(Matrix::identity(), {-value(frameU), -value(frameV), 0});
    const Transform repeat({{value(repeatU), 0, 0}, {0, value(repeatV), 0}, {0, 0, 1}},
                           {value(offsetU), value(offsetV), 0});
    return turnAboutMiddle(value(uvAngle)) * repeat * intoFrame * turnAboutMiddle(value(frameAngle));
}

} // namespace

int writePlace2DForGpu(GpuText& gpu) {
    const auto [m, offs] = getPlainTransform(gpu);
    const int channel = gpu.get<int>("uvw_channel");
    if (gpu.wantsParamList()) {
        for (int number : {channel, int(gpu.get<bool>("wrap_u")), int(gpu.get<bool>("wrap_v")), 0, 0, 0, 0})
            gpu.data.addFloat(float(number));
        gpu.data.addFloatArray("uvwtransform", &m.f[0].x, 9);
        for (int i = 0; i < 3; i++) gpu.data.addFloat(offs[i]);
    } else if (gpu.wantsDescriptor()) {
        describeUVWTransform(gpu, {m, offs});
        // This text leaves out coverage, and with it wrap and crop: textures repeat by themselves.
        gpu.source.printf("wrap 0,0,0\ncrop 0,0,0\nmap_channel %i\n", channel);
    } else {
        gpu.write("//TODO: ADD SOURCE GENERATION FOR MULTI KERNEL MODE!\n");
        std::printf("UVWGenMayaPlace2dTexture: NO SOURCE IS GENERATED FOR MULTI-KERNEL MODE!\n");
        return 0;
    }
    return 1;
}

} // namespace KUtils
