// Direct light at a point: each light that reaches the object adds its own. Where there are many lights, the
// point asks only a few of them, chosen by chance.

#include "core/render/sample_sequence.h"
#include "core/shading/light_channels.h"
#include "core/shading/light_tree.h"
#include "core/shading/shading.h"
#include "core/shading/tracing.h"

#include <kelo/fragment.h>
#include <kelo/shade_data.h>

namespace KUtils {

namespace {

using Lights = Table<LightInterface*>;

// The lights that shine on the hit object: its own list, else that of the light linker. Null: all lights.
const Lights* linkedLights(KeloContext& ctx) {
    if (!ctx.shadeData) return nullptr;
    auto* own = queryInterface<LightListInterface>(ctx.shadeData);
    const Lights* lights = own ? own->getLightList() : nullptr;
    LightLinkerInterface* linker = ctx.renderer->getState()->lightLinker;
    if (!lights && linker && ctx.objectKey) lights = linker->getLights(ctx.objectKey);
    return lights && lights->count() >= 0 ? lights : nullptr;
}

bool reaches(const Lights* linked, const LightInterface& light) {
    return !linked || std::ranges::find(*linked, &light) != linked->end();
}

// With light_onlyGI the picture shows no direct light, but the surfaces that lights light still light others.
bool showsDirectLight(const KeloContext& ctx) {
    const auto& options = sequenceOf(ctx)->options;
    return options.light_doLights && !(options.light_onlyGI && isBeforeGI(ctx));
}

// Chooses the lights that a point asks: those without bounds always, of the others a few that a LightTree
// draws.
class LightChooser {
public:
    explicit LightChooser(const Lights* all) : all(all) {}

    void build(const KeloSequenceData& sequence) {
        std::vector<LightTree::Entry> entries;
        unbounded.clear();
        samplesOfAll = 0;
        for (LightInterface* light : *all) {
            const std::optional<LightBounds> bounds = light->getBounds();
            if (!bounds || !isFinite(*bounds)) {
                unbounded.push_back(light);
            } else if (bounds->intensity > 0) {
                entries.push_back({light, *bounds});
                samplesOfAll += std::max(1, light->getSampleCount());
            }
        }
        bounded = int(entries.size());
        // Where a pixel takes few samples, each of them asks more lights.
        samplesOfAll = std::max<double>(bounded, samplesOfAll / sequence.imageSampler.getLeastSamples());
        const double ofFew = lightsAtFirstHit + drawsOfSample * samplesOfAll / std::max(bounded, 1);
        firstDraws = std::max(ofFew, drawsInPixel / sequence.imageSampler.getMostSamples());
        tree.build(std::move(entries));
    }

    // Calls visit(light, choice) for each light that the point asks. It returns whether any light has
    // arrived.
    template<class Visit> void forEach(KeloContext& ctx, const Visit& visit) const {
        const Lights* linked = linkedLights(ctx);
        const Lights& reaching = linked ? *linked : *all;
        const int count = countDraws(ctx, reaching.count());
        const bool thins = ctx.isBlurred() && bounded > 1 && bounded <= shortList;
        if (!count && !thins) {
            for (LightInterface* light : reaching)
                if (light) visit(*light, LightChoice());
            return;
        }
        const float u = drawChance(ctx);
        forEachUnbounded(linked, [&](LightInterface& light) { visit(light, LightChoice()); });
        const LightTree::Point point{Vector(ctx.hitPoint), ctx.isUnoriented() ? Vector() : ctx.normal};
        if (thins) return thinOut(point, linked, u, visit);
        tree.choose(point, count, u, [&](LightInterface& light, int times, double probability) {
            if (reaches(linked, light))
                visit(light, LightChoice{float(times / (count * probability)), times});
        });
    }

    bool hasUnbounded() const { return !unbounded.empty(); }
    template<class Visit> void forEachUnbounded(const Lights* linked, const Visit& visit) const {
        for (LightInterface* light : unbounded)
            if (reaches(linked, *light)) visit(*light);
    }

private:
    static constexpr int shortList = 8;
    // laterDraws: how many lights a point draws after its path has branched. Before that it draws
    // lightsAtFirstHit, and drawsOfSample more for each sample that a light takes there on average.
    // drawsInPixel: the least number of draws in a whole pixel. Measured by bench/efficiency.py.
    static constexpr double laterDraws = 4, lightsAtFirstHit = 8, drawsOfSample = 4, drawsInPixel = 64;

    // For scenes with up to shortList lights, at points that the camera sees only by diffuse or glossy rays:
    // visits the lights that should be bright there first. The guesses know no walls, so faint ones are left
    // out by chance only where a brighter one has really arrived.
    template<class Visit>
    void thinOut(const LightTree::Point& point, const Lights* linked, float u, const Visit& visit) const {
        constexpr float faint = 0.5f;       // lights below this share of the brightest are faint
        constexpr float leastChance = 0.1f; // the brighter one may still give less than was guessed
        std::pair<float, LightInterface*> guesses[shortList];
        size_t count = 0;
        tree.guessAll(point, [&](LightInterface& light, float guess) {
            if (!(guess > 0) || !reaches(linked, light)) return;
            size_t place = count++; // the brightest come first
            for (; place > 0 && guesses[place - 1].first < guess; place--)
                guesses[place] = guesses[place - 1];
            guesses[place] = {guess, &light};
        });
        float brightest = 0; // of those that have arrived
        for (const auto& [guess, light] : std::span(guesses, count)) {
            const float chance =
                guess < faint * brightest ? std::max(guess / (faint * brightest), leastChance) : 1;
            if (u < chance && visit(*light, LightChoice{1 / chance}) && brightest == 0) brightest = guess;
        }
    }

    static bool isFinite(const LightBounds& bounds) {
        return std::isfinite(bounds.intensity +
                             (Vector(bounds.box.max) - Vector(bounds.box.min)).lengthSqr());
    }

    // How many lights to draw. 0: ask all of them, which costs no more. Where only some lights are linked to
    // the object, draws that fall on the others are lost, so it draws more.
    int countDraws(const KeloContext& ctx, int linked) const {
        if (std::min(bounded, linked) <= shortList) return 0;
        const bool one = ctx.takesOneSample();
        const double share = std::min(1.0, double(linked) / all->count());
        // A matte surface shows the light with shadows divided by the light without them. That ratio is wrong
        // when it comes from few lights, and the mean over many samples is as wrong.
        const double least = ctx.surfaceFlags & surfaceMatte ? drawsInPixel : 0;
        const double draws = std::ceil(std::max(least, one ? laterDraws : firstDraws) / share);
        return draws < share * (one ? bounded : samplesOfAll) ? int(std::min(draws, 1e6)) : 0;
    }

    LightTree tree;
    const Lights* all; // of the scene
    std::vector<LightInterface*> unbounded;
    int bounded = 0;
    double samplesOfAll = 0, firstDraws = 0; // firstDraws: lights to draw before the path has branched
};

class SceneLights final : public DirectLightManager,
                          public LightListInterface,
                          public LightSelectionInterface {
public:
    PluginInterface* newInterface(InterfaceID id) override {
        if (id == LightListInterface::ID) return static_cast<LightListInterface*>(this);
        if (id == LightSelectionInterface::ID) return static_cast<LightSelectionInterface*>(this);
        return DirectLightManager::newInterface(id);
    }
    PluginBase* getPlugin() override { return this; }

    void renderBegin(KeloRenderer* renderer) override {
        selections = std::vector<Selection>(renderer->getState()->threads.size());
        collect(renderer);
    }
    void renderEnd(KeloRenderer*) override {
        selections.clear();
        lights.setCount(0);
        chooser = LightChooser(&lights);
    }
    void frameBegin(KeloRenderer* renderer) override {
        collect(renderer);
        chooser.build(*renderer->getSequenceData());
    }

    Color evalLight(KeloContext& ctx, BRDFSampler& brdf) override {
        Color sum;
        if (!showsDirectLight(ctx)) return sum;
        // Every light that is asked gets sample dimensions of its own, and what follows starts at a fixed
        // one. So all samples of the pixel draw the same thing from the same dimension: only then are they
        // spread evenly.
        const uint32_t first = ctx.sampleDimension;
        uint32_t next = first;
        const Temporarily chosen(ctx.lightChoice); // a light's texture may ask for light itself
        chooser.forEach(ctx, [&](LightInterface& light, const LightChoice& choice) {
            ctx.sampleDimension = next += dimensionsOfLight;
            ctx.lightChoice = choice;
            Color color;
            light.evalDirectLight(color, ctx, brdf, nullptr);
            brdf.lightFinished(1);
            sum += color;
            return !color.isBlack();
        });
        ctx.sampleDimension = first + dimensionsOfAllLights;
        return sum;
    }

    const LightChooser& getChooser() const { return chooser; }
    Lights* getLightList() override { return &lights; }

    int gatherLights(KeloContext& ctx) override {
        Lights& selected = selections[size_t(ctx.threadIndex)].lights;
        selected.setCount(0);
        if (!showsDirectLight(ctx)) return 0;
        const Lights* linked = linkedLights(ctx);
        for (LightInterface* light : linked ? *linked : lights)
            if (light) selected.append(light);
        return selected.count();
    }
    int getLightCount(KeloContext& ctx) override {
        return selections[size_t(ctx.threadIndex)].lights.count();
    }
    LightInterface* getLight(KeloContext& ctx, int i) override {
        return selections[size_t(ctx.threadIndex)].lights[i];
    }

private:
    static constexpr uint32_t dimensionsOfLight = 4, dimensionsOfAllLights = 1 << 20;

    struct alignas(64) Selection {
        Lights lights;
    };

    void collect(KeloRenderer* renderer) {
        struct Collector : EnumPluginCallback {
            explicit Collector(Lights& lights) : lights(lights) {}
            int process(Plugin* plugin) override {
                if (auto* light = queryInterface<LightInterface>(plugin)) lights.append(light);
                return 1;
            }
            Lights& lights;
        } collector(lights);
        lights.setCount(0);
        if (PluginManager* plugins = renderer->getPluginManager()) plugins->enumPlugins(&collector);
    }

    Lights lights;
    LightChooser chooser{&lights};
    std::vector<Selection> selections;
};

} // namespace

std::unique_ptr<DirectLightManager> newDirectLightManager() { return std::make_unique<SceneLights>(); }

void forEachUnboundedLight(KeloContext& ctx, const std::function<void(LightInterface&)>& visit) {
    const KeloSequenceData& sequence = *sequenceOf(ctx);
    if (!sequence.lightManager || !sequence.options.light_doLights) return;
    const LightChooser& chooser = static_cast<SceneLights*>(sequence.lightManager)->getChooser();
    if (chooser.hasUnbounded()) chooser.forEachUnbounded(linkedLights(ctx), visit);
}

Color DefaultGlobalLightManager::evalLight(KeloContext& ctx, BRDFSampler& brdf) {
    DirectLightManager* lights = sequenceOf(ctx)->lightManager;
    return lights ? lights->evalLight(ctx, brdf) : Color();
}

// Direct light on both sides of the surface. At a camera hit it also writes the channels of light, and
// diffuseFilter.
Color KeloContext::evalLight(BSDFSampler* sampler) {
    Color sum;
    const KeloSequenceData* sequence = sequenceOf(*this);
    Fragment* channels = depth == 0 ? result.fragment : nullptr;
    diffuseFilter = Color();
    if (!sampler || !sequence || !sequence->globalLightManager) return sum;
    const bool apart = channels && wantsLightApart(*this);
    for (int side = 0; side < 2; side++) {
        BRDFSampler* brdf = sampler->getBRDF(side);
        if (!brdf) continue;
        if (side) flipNormal();
        sum += apart ? evalLightApart(*this, *brdf) : sequence->globalLightManager->evalLight(*this, *brdf);
        if (channels) {
            Color white = Color::white();
            diffuseFilter += brdf->getDiffuseColor(white);
        }
        if (side) flipNormal();
    }
    if (channels) channels->setValue(channelDiffuse, &diffuseFilter);
    return sum;
}

Color KeloContext::evalDiffuse() {
    const KeloSequenceData* sequence = sequenceOf(*this);
    if (!sequence || !sequence->globalLightManager) return {};
    const Color light = sequence->globalLightManager->evalDiffuse(*this);
    if (result.fragment && depth == 0) writeIndirectLight(*this, light);
    return light;
}

Color KeloContext::reflectDiffuse(const Color& color, const Color& transparency) {
    Fragment* channels = depth == 0 ? result.fragment : nullptr;
    const bool showsRawLight =
        channels && (channels->getValuePtr(channelRawGI) || channels->getValuePtr(channelRawTotalLight));
    if (color.isBlack() && !showsRawLight) return {};
    const Temporarily filterOfLayer(diffuseFilter, color); // it holds that of all layers
    const Temporarily opacityOfLayer(diffuseOpacity, transparency.whiteComplement());
    const Temporarily reflected(pathWeight);
    if (!color.isBlack()) pathWeight *= color;
    return evalDiffuse() * color;
}

DefaultGlobalLightManager* newDefaultGlobalLightManager() { return new DefaultGlobalLightManager; }
void deleteDefaultGlobalLightManager(DefaultGlobalLightManager* manager) { delete manager; }

} // namespace KUtils
