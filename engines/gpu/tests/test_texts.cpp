// Every type of texture and material that any library has, with constant inputs and with textures in them,
// must write descriptors whose programs are sound and code that compiles in the real templates.

#include "engines/gpu/scene/material_descriptor.h"
#include "engines/gpu/source/compose.h"
#include "plugins/common/tests/scene_render.h"

#include <kelo/bsdf.h>
#include <kelo/material.h>

using namespace KUtils;
using namespace KUtils::gpu;

namespace {

std::string item(const std::string& type, const std::string& name, const std::string& params = "") {
    return R"({"type": ")" + type + R"(", "name": ")" + name + R"(", "params": {)" + params + "}}";
}
std::string refer(const std::string& parameter, const std::string& name) {
    return '"' + parameter + R"(": {"plugin": ")" + name + R"("})";
}

std::string makeInputs(const KeloParameterListDesc& params, bool textured) {
    std::string text;
    for (int i = 0; i < params.getNumParams(); i++) {
        const auto& param = params.getParamDecl(i);
        const std::string name = param.name;
        const bool isTexture = param.type == paramtype_texture || param.type == paramtype_texture_float;
        const bool isPart = name == "brdf" || name == "base_mtl" || name == "front" || name == "back";
        if (param.count >= 0 || !(isTexture || isPart || name == "uvwgen")) continue;
        text += text.empty() ? "" : ",";
        if (isTexture && !textured)
            text += '"' + name + (param.type == paramtype_texture ? "\": [0.25, 0.5, 1, 1]" : "\": 1");
        else
            text += refer(name, isTexture          ? "/checker"
                                : name == "uvwgen" ? "/uvw"
                                : name == "brdf"   ? "/brdf"
                                                   : "/material");
    }
    return text;
}

struct AllTypes : EnumPluginDescCallback {
    // A texture is seen through a material, as a colour and as a number.
    int process(PluginDesc* desc) override {
        const std::string type = desc->getName();
        const bool isMaterial = type.starts_with("BRDF") || type.starts_with("Mtl");
        const bool isTexture = desc->supportsInterface(TextureInterface::ID) ||
                               desc->supportsInterface(TextureFloatInterface::ID);
        if ((!isMaterial && !isTexture) || type.starts_with("Light") || type.starts_with("UVWGen")) return 1;
        for (bool textured : {false, true}) {
            std::string name = type + (textured ? " with textures" : " with constants");
            while (scene.find('"' + name + '"') != scene.npos) name += " of another library";
            scene += "," + item(type, name,
                                makeInputs(*static_cast<KeloPluginDesc*>(desc)->paramListDesc, textured));
            if (!isMaterial) scene += "," + item("BRDFKeloMtl", name + "/user", refer("diffuse", name));
            subjects.emplace_back(name, isMaterial);
        }
        return 1;
    }
    std::string scene =
        item("UVWGenChannel", "/uvw") + "," + item("TexChecker", "/checker", refer("uvwgen", "/uvw")) + "," +
        item("BRDFDiffuse", "/brdf") + "," + item("MtlSingleBRDF", "/material", refer("brdf", "/brdf"));
    std::vector<std::pair<std::string, bool>> subjects;
};

// No step lacks an input, and one value is left.
bool isSound(const TextureSlot& slot, const std::vector<TextureSlot>& steps) {
    int size = 0;
    bool isData = false;
    for (const TextureSlot* step = &slot; step;
         step = step->next < 0 ? nullptr : &steps[size_t(step->next)]) {
        if (std::exchange(isData, !isData && takesNextAsData(step->bitmap))) continue;
        size += 1 - countInputs(step->bitmap);
        if (size < 1 || size > textureStackSize) return false;
    }
    return size == 1 && !isData;
}

bool compiles(const std::string& source) {
    FILE* compiler = popen(KELO_CLANG " -x cl -cl-std=CL1.2 -fsyntax-only -w -", "w");
    std::fputs(source.c_str(), compiler);
    return pclose(compiler) == 0;
}

bool hasCode(PluginBase* plugin) {
    ShaderSource source;
    OCLData data;
    auto* texture = queryInterface<RTTexInterface>(plugin);
    return texture && texture->writeSource("color", "value", "OCL", source, data) && source.getText();
}

} // namespace

TEST(Texts, OfAllTypesAreSoundAndCompile) {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(KELO_STAGE "/keloplugins"))
        for (const char* family : {"kelo_Tex", "kelo_UVWGen", "kelo_BRDF", "kelo_Mtl", "kelo_Volume"})
            if (const std::string name = file.path().stem(); name.starts_with(family))
                names.push_back(name.substr(5));
    std::vector<const char*> libraries;
    for (const std::string& name : names) libraries.push_back(name.c_str());
    AllTypes all;
    SceneRender(libraries, "").plugins->enumPluginDescs(&all);

    int programs = 0, kernels = 0;
    SceneRender render(libraries, all.scene);
    render.render([&](KLRegionData&) {
        for (const auto& [name, isMaterial] : all.subjects) {
            auto* material = queryInterface<RTMtlInterface>(render.find(isMaterial ? name : name + "/user"));
            if (!material) continue;
            OCLBitmapTable bitmaps;
            OCLData data(&bitmaps);
            const MaterialDescription description = describeMaterial(*material, data);
            programs += !description.steps.empty();
            for (const MaterialRecord& layer : description.layers)
                for (const TextureSlot& slot : layer.slots)
                    EXPECT_TRUE(isSound(slot, description.steps)) << name << ", slot " << &slot - layer.slots;

            if (!isMaterial && !hasCode(render.find(name))) continue;
            if (const auto code = composeMaterialKernel(*material, bitmaps)) {
                kernels++;
                EXPECT_TRUE(compiles(code->source)) << name;
            }
        }
    });
    EXPECT_GT(programs, 20) << render.progress.text;
    EXPECT_GT(kernels, 10);
}
