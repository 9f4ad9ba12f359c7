/*
 * Builds the source of a kernel by filling the tags of a template with code that a plug-in writes.
 * A Composer serves one kernel: ask collects the texts, getFragment gives the parameter lists, and
 * fill puts everything into the template. The asks share one `data`, from which the floats,
 * bitmaps and include files are taken too, so fragments and fill come after the last ask.
 */
#include "engines/gpu/source/compose.h"

#include "engines/gpu/source/kernel_source.h"
#include "plugins/common/gpu/gpu_names.h"
#include "sdk/text/format.h"

#include <kelo/plugin.h>
#include <kelo/texture.h>

#include <map>

namespace KUtils::gpu {

namespace {

// A null text must not reach the constructor of std::string.
std::string textOf(const ShaderSource& source) { return source.getText() ? source.getText() : ""; }

// Asks a plug-in for the texts that stand for a template's tags, and fills them in at the end.
class Composer {
public:
    explicit Composer(OCLBitmapTable& bitmaps) : data(&bitmaps) {}

    template<class Writer>
    bool ask(const char* tag, Writer* writer, const char* function, const char* variable) {
        const bool hasWritten = writer && writer->writeSource(function, variable, "OCL", source, data);
        // The tag gets an entry even if nothing was written or there is no writer. Without an
        // entry, fillTags would leave the tag's name in the source.
        tags[tag] = hasWritten ? textOf(source) : "";
        source.clear();
        return hasWritten;
    }

    std::string getFragment(const char* name) const {
        ShaderSource fragment;
        data.getSource(name, fragment);
        // The space keeps the fragment from fusing with a word right before its tag.
        return " " + textOf(fragment);
    }

    KernelCode fill(const char* templateName, std::string kernelName) {
        tags["$additionalFunctionsTag"] = source.getFunctionsSource().orEmpty();
        // This tag may already hold text from an ask, as for the sky, so the includes are added
        // behind it. They are expanded here because loadKernelModule expands only the template,
        // before the tags are filled, and fillTags does not look into what it puts in.
        std::string& includes = tags["$additionalIncludesTag"];
        for (int i = 0; i < data.getNumIncludeFiles(); i++)
            includes += std::string("#include \"") + data.getIncludeFile(i) + "\"\n";
        preprocessIncludes(includes);
        return {fillTags(loadKernelModule(templateName), tags),
                std::move(kernelName),
                {data.getFloats(), data.getFloats() + data.getNumFloats()},
                getBitmapsOf(data)};
    }

    std::map<std::string, std::string> tags;

private:
    ShaderSource source;
    OCLData data;
};

} // namespace

std::optional<KernelCode> composeMaterialKernel(RTMtlInterface& material, OCLBitmapTable& bitmaps) {
    Composer composer(bitmaps);
    composer.ask("$transparencyCodeTag", &material, "getTransparencyColor", "transpMult");
    composer.ask("$getModifyNormalCodeTag", &material, "modifyNormal", "addToNormal");
    // Only this part is required; the others may stay blank. Without it the result is empty, and
    // Materials gives the material the number noMaterial.
    if (!composer.ask("$initBRDFTag", &material, "initBRDF", "")) {
        debugPrintf("Grey Material Kernel has no source! Skipping kernel build!\n");
        return {};
    }
    composer.ask("$evalBRDFTag", &material, "evalBRDF", "brdfContrib");
    composer.ask("$traceForwardTag", &material, "traceForward", "rayGenerated");
    // One string goes both into the template and into the kernel's name, so that the two agree: an
    // id of 7 gives "7_inst" and "brdfKernel7_inst".
    const std::string id = std::to_string(getGpuID(*getKeloPlugin(material.getPlugin()))) + "_inst";
    composer.tags["$MtlID"] = id;
    composer.tags["$specificParamsTag"] = composer.getFragment("specificParamsDefinition");
    composer.tags["$specificParamsCallTag"] = composer.getFragment("specParamsCallList");
    return composer.fill("flatmtl_kernel.hker", "brdfKernel" + id);
}

KernelCode composeSkyKernel(const EnvironmentSource& gi, OCLBitmapTable& bitmaps) {
    Composer composer(bitmaps);
    // ask accepts a null writer, so a sky without such a texture still gets a kernel, with these
    // tags blank.
    auto* texture = queryInterface<RTTexInterface>(gi.texture ? gi.texture->getPlugin() : nullptr);
    composer.ask("$additionalIncludesTag", texture, "additionalIncludes", "na");
    composer.ask("$otherFunctionsTag", texture, "otherFunctions", "na");
    composer.ask("$getGIEnvColorTag", texture, "color", "outEnvColor");
    for (const char* tag : {"$getGIEnvColor_specificParamsTag", "$skyHitShade_specificParamsTag"})
        composer.tags[tag] = composer.getFragment("specificParamsDefinition");
    composer.tags["$getGIEnvColor_SPCTag"] = composer.getFragment("specParamsCallList");
    return composer.fill("skyhit_kernel.hker", "skyHitShade");
}

std::vector<int> getBitmapsOf(const OCLData& data) {
    std::vector<int> bitmaps;
    for (int i = 0; i < data.getNumBitmapFiles(); i++) bitmaps.push_back(data.getBitmapFile(i));
    return bitmaps;
}

} // namespace KUtils::gpu
