// A file of a thousand materials as asset text: glass, reflection and a textured diffuse layer under a bump.

#include "assets/files/asset_files.h"
#include "assets/model/brdfs.h"
#include "assets/model/materials.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>

using namespace OrlKeloCore;

// Builds the material from the inside out: three layers, then the bump around them. Only the bump
// gets a name, "Material0" for number 0. Each call makes new layers, so the size of the file grows
// with the number of materials.
static MaterialPtr richMaterial(int number) {
    const auto layered = std::make_shared<MaterialLayeredBRDF>();
    const auto diffuse = std::make_shared<Diffuse_BRDF>();
    diffuse->color_tex = createBitmapTextureForFile(L"C:\\maps\\brick.png");
    layered->brdfs = {std::make_shared<Glass_BRDF>(), std::make_shared<Phong_BRDF>(), diffuse};

    const auto bump = std::make_shared<MaterialBump>();
    bump->name = L"Material" + std::to_wstring(number);
    bump->bumpTexture = createBitmapTextureForFile(L"C:\\maps\\brick_bump.png");
    bump->baseMaterial = layered;
    return bump;
}

// Building and writing the materials happens before the timed loop. What counts is toXml, which is
// given only the path and so has to read the file as well. The counter shows the length of the
// text, which should stay the same from run to run.
static void convertMaterialFile(benchmark::State& state) {
    const auto path = std::filesystem::temp_directory_path() / "bench_materials.orlmat";
    OrlMatFile file;
    for (int i = 0; i < state.range(); i++) file.materials.push_back(richMaterial(i));
    std::ofstream out(path, std::ios::binary);
    if (!file.write(out)) state.SkipWithError("not written");

    for (auto _ : state) state.counters["characters"] = double(OrlMatFile::toXml(path.wstring()).size());
    std::filesystem::remove(path);
}
BENCHMARK(convertMaterialFile)->Arg(1000)->Unit(benchmark::kMillisecond);
