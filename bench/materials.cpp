// What a camera ray costs on each kind of surface, between a floor and a ceiling with a lamp and indirect
// light: processor time relative to the plainest material, and how often memory is asked for on the way.

#include "bench/meters.h"
#include "host/sequence_data.h"
#include "plugins/materials/tests/material_scene.h"

#include <cstdio>

using namespace KUtils;

static thread_local long allocations = 0;

// Counts allocations. Every library has an operator new of its own, but all of them call malloc.
extern "C" void* __libc_malloc(size_t);
extern "C" [[gnu::visibility("default")]] void* malloc(size_t size) {
    allocations++;
    return __libc_malloc(size);
}

int main() {
    MaterialScene scene;
    scene.load("VolumeFog");
    auto paint = [&] { return &scene.make("BRDFDiffuse", {{"color", Color(0.5f)}}); };
    auto coat = [&] {
        return &scene.make("BRDFReflection", {{"transparency", Color(0.2f)}, {"subdivs", 1}});
    };
    auto glass = [&](int translucent) {
        return &scene.make("BRDFRefraction",
                           {{"subdivs", 1}, {"fog_color", Color(0.8f)}, {"translucency_on", translucent}});
    };
    PluginBase* const plain = &scene.stack({paint()});
    struct Row {
        const char* name;
        PluginBase* material;
        double seconds = 1e9;
        long allocations = 0;
    } rows[] = {
        {"MtlSingleBRDF, diffuse", &scene.make("MtlSingleBRDF", {{"brdf", paint()}})},
        {"MtlOrlith, diffuse", plain},
        {"MtlOrlith, coat and diffuse", &scene.stack({coat(), paint()})},
        {"MtlOrlith, coat and glass", &scene.stack({coat(), glass(0)})},
        {"MtlOrlith, translucent", &scene.stack({glass(1)})},
        {"MtlLayeredBRDF, diffuse", &scene.make("MtlLayeredBRDF", {{"brdfs", Plugins{paint()}}})},
        {"MtlMulti", &scene.make("MtlMulti", {{"mtls_list", Plugins{plain}}})},
        {"MtlBump", &scene.make("MtlBump", {{"base_mtl", plain}, {"bump_tex_float", 1.0f}})},
        {"Mtl2Sided", &scene.make("Mtl2Sided", {{"front", plain}, {"translucency", Color(0.3f)}})},
        {"MtlToon", &scene.make("MtlToon", {{"base_mtl", plain}})},
        {"MtlWrapper, matte",
         &scene.make("MtlWrapper", {{"base_material", plain}, {"matte_surface", 1}, {"shadows", 1}})},
    };

    MaterialSurface floor({-50, -50, -1}, {100, 0, 0}, {0, 100, 0}),
        ceiling({-50, -50, 1}, {0, 100, 0}, {100, 0, 0});
    scene.add(floor);
    scene.add(ceiling);
    scene.make("LightOmni", {});
    scene.sequence.gi.on = 1;
    scene.sequence.dmcGI.subdivs = 1;
    SequenceData host(nullptr); // keeps the environments that materials override
    auto& overrides = static_cast<EnvironmentOverrides&>(host);
    scene.sequence.addInterface(&overrides, 0);
    scene.begin();
    host.renderBegin(&scene.renderer);

    // The materials take turns, and the fastest round of each counts: other work on the machine then matters
    // little.
    constexpr int rounds = 15, rays = 10000;
    for (int round = 0; round < rounds; round++)
        for (Row& row : rows) {
            floor.material = ceiling.material = queryInterface<MaterialInterface>(row.material);
            const long before = allocations;
            const double start = processorTime();
            scene.trace({0.5f, 0, 0}, {0.2f, 0.1f, -1}, rays);
            row.seconds = std::min(row.seconds, processorTime() - start);
            if (round > 0) row.allocations += allocations - before;
        }
    for (const Row& row : rows)
        std::printf("%-30s %6.0f ns %5.2f times, %ld allocations\n", row.name, row.seconds / rays * 1e9,
                    row.seconds / rows[0].seconds, row.allocations);
    std::printf("%ld allocations in setting up\n", allocations);
    scene.sequence.removeInterface(&overrides);
}
