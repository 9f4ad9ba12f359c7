/*
 * Writes the pieces of OpenCL text that textures with noise share, and stores the noise tables
 * they read. The text works on "uvwMat" and "rayState", which the caller's code must have
 * declared. declareFootprint needs the matrix that leads to the map, so it has to come before
 * invertMapping, which overwrites that matrix in place.
 */
#include "plugins/texmax/noise_code.h"

#include "plugins/common/textures/noise.h"

namespace KUtils {

namespace {

constexpr char footprint[] = R"(float4 dTDdx = $product( &uvwMat, rayState->dPdx );
float4 dTDdy = $product( &uvwMat, rayState->dPdy );
float4 pmin = (float4)(0.0f,0.0f,0.0f,0.0f);
float4 pmax = (float4)(0.0f,0.0f,0.0f,0.0f);
)";
constexpr char includeStep[] = "$end.x = $pick( $step.x, $end.x ); $end.y = $pick( $step.y, $end.y ); $end.z "
                               "= $pick( $step.z, $end.z );\n";
constexpr char inversion[] = R"(matInvertSelf43( &uvwMat );
uvwMat.col1 = normalize( uvwMat.col1 );
uvwMat.col2 = normalize( uvwMat.col2 );
uvwMat.col3 = rayState->rayHitNormal;
)";

} // namespace

NoiseOffsets ensureNoiseTables(OCLData& data) {
    const NoiseOffsets known{data.getFloatArrayOffset("noise_perm"), data.getFloatArrayOffset("noise_grad")};
    // A negative offset means that the table isn't there yet.
    if (known.permutation >= 0 && known.gradients >= 0) return known;

    const PerlinNoise noise;
    const std::vector<float> permutation(noise.permutation.begin(), noise.permutation.end());
    std::vector<float> gradients;
    // Laid out flat, so gradient i starts at 3 * i.
    for (const Vector& g : noise.gradients) gradients.insert(gradients.end(), {g.x, g.y, g.z});
    return {data.addFloatArray("noise_perm", permutation.data(), int(permutation.size())),
            data.addFloatArray("noise_grad", gradients.data(), int(gradients.size()))};
}

void declareNoiseParams(ShaderSource& source) {
    const NoiseParams p;
    source.printf("NoiseParams noiseParams;\nNoiseParams_set(\n&noiseParams,\n%ff,%ff,%ff,%ff,%ff,\n%d,%d,\n"
                  "%ff,%ff,%ff,\n%d,\n%ff,%ff\n);\n",
                  p.amplitudeDivisor, p.gain, p.lacunarity, p.frequency, p.reserved4, p.octaves, p.kind,
                  p.reserved7, p.reserved8, 1.0, p.absolute, 0.5, 0.0);
}

void declareFootprint(GpuText& gpu, const char* product) {
    gpu.write(footprint, {{"$product", product}});
    // The box starts at zero and grows by both steps: x steps of 0.3 and -0.1 make it 0.3 - (-0.1)
    // = 0.4 wide.
    for (const char* step : {"dTDdx", "dTDdy"}) {
        gpu.write(includeStep, {{"$end", "pmin"}, {"$pick", "min"}, {"$step", step}});
        gpu.write(includeStep, {{"$end", "pmax"}, {"$pick", "max"}, {"$step", step}});
    }
    gpu.write("float4 duvw = pmax - pmin;\n");
}

void invertMapping(GpuText& gpu) { gpu.write(inversion); }

void addFunction(GpuText& gpu, const char* name, void writeText(GpuText&)) {
    const std::string numbered = name + std::to_string(getGpuID(gpu.plugin));
    if (gpu.source.findFunctionIndex(numbered.c_str()) >= 0) return;
    // The function gets a text of its own, or its body would land in the caller's. It shares the
    // data, so that table offsets stay valid in both.
    ShaderSource text;
    GpuText function(gpu.plugin, "", "", "OCL", text, gpu.data);
    writeText(function);
    gpu.source.addFunction(numbered.c_str(), text);
}

} // namespace KUtils
