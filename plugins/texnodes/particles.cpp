// Colours a surface by the particles near it, each fading out to its radius; or lets them pull a map towards
// themselves.

#include "plugins/common/textures/mapped_texture.h"
#include "plugins/texnodes/moved_context.h"
#include "plugins/texnodes/point_tree.h"
#include "sdk/params/parameter.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// Gathers particles from a list of systems once per frame and lets them colour a surface or
// displace the lookup of a map. frameBegin fills two parallel lists, positions and particles, then
// finds the largest radius and builds a search tree over the positions. During shading evalAt
// visits the particles around the point through forEachNear and either blends their colours or
// averages their pull, which ShiftedSurface applies to the context before the map is read. The
// enum picks how overlapping particles combine in both cases. frameEnd empties the shared lists,
// so evaluation belongs between the two calls.
enum BlendMethod : int { blendEqual, blendProportional, blendBiggest };

// Holds one particle's final values, with its position stored apart under the same index. The
// plugin also uses one, plain, as the template that particles are copied from.
struct Particle {
    float radius, amplitude, shift;
    AColor color;
};

// Particle attributes may be absent or shorter than the list of positions, and the fallback then
// takes the place of a missing entry. The index must not be negative, as only the upper end is
// tested.
template<class T> T entryOr(const RefList<T>& list, int i, const T& otherwise) {
    return i < list.count() ? list[i] : otherwise;
}

// The surface of a hit with its mapping and its reference point moved.
class ShiftedSurface : public WithInterfaces<KeloShadeData, MappedSurface> {
public:
    // Everything that comes from the old context is read before the two pointers are replaced; a
    // later query for the mapping would find this object and make getUVWTransform call itself. The
    // context then points into this object, so it must not be copied or moved and has to outlive
    // the lookups made through it.
    ShiftedSurface(KeloContext& ctx, const Vector& shift)
        : moved(ctx), shift(shift), mapping(queryInterface<MappedSurface>(ctx.shadeData)) {
        instance.original = ctx.shadeInstance;
        instance.point = getRestPoint(ctx) + shift;
        ctx.shadeData = this;
        ctx.shadeInstance = &instance;
    }

    Transform getUVWTransform(KeloContext& ctx, int channel) override {
        Transform map = mapping ? mapping->getUVWTransform(ctx, channel) : Transform::identity();
        // Only the offset moves. The matrix stays as it was, so the shift does not change the size
        // or direction of the texture's footprint.
        map.offs += shift;
        return map;
    }

private:
    struct Instance : WithInterfaces<KeloShadeInstance, ReferencedSurface> {
        PluginInterface* newInterface(InterfaceID id) override {
            // Requests for these two interfaces go to the real instance, so code that needs its
            // data still reaches it. Other requests are answered here, which is how the moved
            // reference point gets seen.
            const bool passedOn = id == DefaultKeloShadeInstance::ID || id == ObjectShadeInstance::ID;
            return passedOn ? queryInterface(original, id) : WithInterfaces::newInterface(id);
        }
        Vector getReferencePoint(KeloContext&) override { return point; }

        KeloShadeInstance* original;
        Vector point;
    };

    // Declared first, so it is constructed from ctx before the constructor's body overwrites the
    // context's pointers.
    MovedContext moved;
    Vector shift;
    // Null if the surface offers no mapping; the shift is then applied to the identity.
    MappedSurface* mapping;
    Instance instance;
};

class ParticleTexPlugin : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, has3DMapping);
        table.add("blend_alpha", blendsAlpha, false,
                  "true if the texture is transparent away from the particles");
        table.add("blend_method", method, blendProportional, "0: Equal; 1: Proportional; 2: Biggest");
        table.add("color_mode", colorMode, 1,
                  "0: not per particle; 1: pp color; 2: pp emission 1; 3: pp user color 1; etc...");
        // Not bound to a member: frameBegin reads it for the plain colour, and atAge reads it
        // again for each particle when colorAges is on.
        table.addUnbound<Color>("color", Color(1), "The color of the particles with color_mode 0");
        table.add("map", map.texture, AColor(1, 1, 1, 1),
                  "Multiplies the color of the particles; with shift_mode, the texture that they pull");
        table.add("radius_mode", radiusMode, 1,
                  "0: not per particle; 1: pp radius; 2: pp user scalar 1; etc...");
        table.add("radius", plain.radius, 1, "The radius of the particles; multiplies their own radii");
        table.add("amplitude", plain.amplitude, 1, "The brightness of the particles");
        table.add("shift_mode", shiftsMap, false,
                  "true if the particles pull map towards them, false if they color the surface");
        table.add("shift", plain.shift, 1, "How strongly the particles pull");
        table.addUnbound<bool>("radius_scale", true, "Stored only: true to scale the particles' own radii");
        table.add("pa_color", colorAges, false, "true to read an animated color at the age of each particle");
        table.add("pa_radius", radiusAges, false,
                  "true to read an animated radius at the age of each particle");
        table.add("pa_amplitude", amplitudeAges, false,
                  "true to read an animated amplitude at the age of each particle");
        table.add("pa_shift", shiftAges, false, "true to read an animated shift at the age of each particle");
        table.add("particle_systems", systems, KeloPluginInterface::ID,
                  "List of particle systems to get the particle data from");
        table.add("source_transform", sourceTransform, Transform::identity(),
                  "world to 'object' transformation of the source");
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        // addSystem appends and reach only grows, so leftovers of an earlier frame have to go
        // before gathering starts.
        frameEnd(renderer);
        hasMap = paramList.isSet("map");
        plain.color = AColor(getParameter("color")->getColor(0, 0));
        auto* units = queryInterface<SequenceDataUnitsInfo>(renderer->getSequenceData());
        // Converts ages in seconds to the time units in which parameters are animated. With a
        // seconds_scale of 0.04 there are 25 units per second, so an age of 2 reads a parameter at
        // time 50. Without usable unit data the factor is 1.
        const double unitsPerSecond = units && units->seconds_scale != 0 ? 1 / units->seconds_scale : 1;
        for (PluginBase* system : systems) addSystem(system, renderer->getFrameData()->t, unitsPerSecond);
        // The tree is searched with a single distance, so it must be that of the widest particle;
        // forEachNear then applies each particle's own radius.
        for (const Particle& particle : particles) reach = std::max(reach, particle.radius);
        // Comes last, because the tree reports indices into positions; adding or reordering
        // entries afterwards would break the match.
        tree = iKDTree(positions);
    }
    void frameEnd(KeloRenderer*) override {
        positions = {};
        particles = {};
        tree = {};
        reach = 0;
    }

private:
    bool takesColorParameter() const override { return true; }

    // A system is a source of particles, or a node that places one.
    void addSystem(PluginBase* system, double time, double unitsPerSecond) {
        KeloPlugin* node = getKeloPlugin(system);
        KeloPluginParameter* geometry = node ? node->paramList.getParam("geometry") : nullptr;
        KeloPluginParameter* placement = node ? node->paramList.getParam("transform") : nullptr;
        // A node with a "geometry" parameter is replaced by the object it refers to at this time,
        // otherwise the system itself is asked. Whatever offers no particle data adds nothing and
        // raises no error.
        auto* source =
            queryInterface<ParticleDataInterface>(geometry ? geometry->getObject(0, time) : system);
        if (!source) return;

        VectorList points;
        ParticleAttributes attributes;
        FloatList radii;
        source->getPositions(points, time);
        source->getAttributes(attributes, time);
        if (radiusMode == 1) source->getRadii(radii, time);
        // Modes 2 to 6 select userScalar entries 0 to 4, so mode 3 reads userScalar[1]. Mode 0 or
        // one out of range leaves radii empty, and the own radius then counts as 1.
        if (radiusMode >= 2 && radiusMode <= 6) radii = attributes.userScalar[radiusMode - 2];
        const ColorList colors = colorMode == 1                     ? attributes.color
                                 : colorMode == 2                   ? attributes.emission
                                 : colorMode >= 3 && colorMode <= 6 ? attributes.userColor[colorMode - 3]
                                                                    : ColorList();

        // The node's placement acts first and the source transform second, which brings the points
        // into the space where evalAt compares them with uvw.
        const TraceTransform toTexture =
            placement ? sourceTransform * placement->getTransform(0, time) : sourceTransform;
        for (int i = 1, count = std::min(source->getParticleCount(time), points.count()); i < count; i++) {
            Particle particle =
                i < attributes.age.count() ? atAge(attributes.age[i] * unitsPerSecond) : plain;
            // The parameter scales the particle's own radius: 2 with an own radius of 0.5 gives 1.
            particle.radius *= entryOr(radii, i, 1.0f);
            // With a per-particle colour mode, a missing entry turns white rather than taking the
            // "color" parameter.
            if (colorMode > 0) particle.color.color = entryOr(colors, i, Color::white());
            if (colorMode > 0 || colorAges) particle.color.alpha = entryOr(attributes.opacity, i, 1.0f);
            positions.push_back(Vector(toTexture * points[i]));
            particles.push_back(particle);
        }
    }

    // With a "pa_" switch on, an animated parameter is read at the particle's age instead of the time of the
    // frame.
    Particle atAge(double age) {
        // Starts from the frame's values and replaces those whose switch is on. The age must
        // already be in the renderer's time units. The colour's alpha is left for the caller,
        // which sets it from the opacity.
        Particle particle = plain;
        if (radiusAges) particle.radius = getParameter("radius")->getFloat(0, age);
        if (amplitudeAges) particle.amplitude = getParameter("amplitude")->getFloat(0, age);
        if (shiftAges) particle.shift = getParameter("shift")->getFloat(0, age);
        if (colorAges) particle.color.color = getParameter("color")->getColor(0, age);
        return particle;
    }

    // visit(index, its weight: 1 at the particle, 0 at its radius)
    template<class Visit> void forEachNear(const Vector& place, Visit visit) const {
        tree.query(place, reach, [&](size_t i, float distance2) {
            // The weight is (1 - d²/r²)². With radius 2 and distance 1, rest is 0.75 and the
            // weight 0.5625. A negative rest must be rejected before it is squared, or particles
            // out of range would gain weight again; the comparison also drops the NaN of a zero
            // radius at distance zero.
            const float rest = 1 - distance2 / (particles[i].radius * particles[i].radius);
            if (rest >= 0) visit(i, rest * rest);
        });
    }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        if (!shiftsMap) return particles.empty() ? AColor() : blendColors(ctx, uvw);
        if (!hasMap) return {};
        if (particles.empty()) return map(ctx);
        // Needs a name: an unnamed temporary would be destroyed at the end of its statement,
        // before the map is read through it.
        const ShiftedSurface surface(ctx, getPull(uvw));
        return map(ctx);
    }

    // Returns how far the lookup moves towards the particles. For pulls of 0.6 and 0.2 in one
    // direction with weights 0.75 and 0.25, equal gives their mean 0.4, proportional (0.45 + 0.05)
    // / 1 = 0.5 and biggest 0.6.
    Vector getPull(const Vector& uvw) const {
        Vector sum;
        float weights = 0;
        forEachNear(uvw, [&](size_t i, float weight) {
            const Vector pull = (positions[i] - uvw) * (weight * particles[i].shift);
            if (method == blendBiggest && pull.lengthSqr() >= sum.lengthSqr()) sum = pull;
            if (method != blendEqual && method != blendProportional) return;
            const float share = method == blendEqual ? 1 : weight;
            sum += pull * share;
            weights += share;
        });
        // For the biggest pull weights stays 0 and the sum is returned undivided. The limit also
        // covers the case where no particle is near, so the pull is then zero.
        return weights > 1e-30f ? sum / weights : sum;
    }

    AColor blendColors(KeloContext& ctx, const Vector& uvw) {
        const AColor tint = map(ctx);
        // With color_mode 0 and a map set, the map alone gives the colour and the "color"
        // parameter has no effect. In the other cases the two are multiplied.
        const bool hasOwnColors = colorMode > 0 || !hasMap;
        Color sum;
        // Clear is what still shows through. It starts at 1 for the product and the minimum, which
        // that leaves unchanged, and at 0 for the weighted sum.
        float clear = method == blendProportional ? 0 : 1, weights = 0;
        forEachNear(uvw, [&](size_t i, float weight) {
            const AColor own = hasOwnColors ? particles[i].color * tint : tint;
            const Color color = own.color * (weight * particles[i].amplitude);
            const float passing = 1 - own.alpha * weight;
            if (method == blendEqual) {
                // Colours add up here without being averaged, while the transparencies multiply:
                // passing values of 0.5 and 0.4 leave 0.2, an alpha of 0.8.
                sum += color;
                clear *= passing;
            } else if (method == blendProportional) {
                sum += color * weight;
                clear += passing * weight;
                weights += weight;
            } else if (method == blendBiggest) {
                // Colour and transparency are compared separately, so they may come from different
                // particles.
                sum = greater(sum, color);
                clear = std::min(clear, passing);
            }
        });
        if (method != blendProportional) return AColor(sum, blendsAlpha ? 1 - clear : 1);
        // No particle has weight here, so there is nothing to divide by. The alpha matches the
        // other methods: 0 when alpha is blended, 1 when not.
        if (!(weights > 1e-30f)) return AColor(sum, !blendsAlpha);
        return AColor(sum / weights, blendsAlpha ? 1 - clear / weights : 1);
    }

    void getBounds(AColor& min, AColor& max) override {
        // The empty value is joined in because evalAt returns it where there are no particles.
        const Range<AColor> nothing{},
            shown = hasMap ? map.bounds() : Range<AColor>{plain.color, plain.color};
        (nothing | shown).get(min, max);
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p);
    }

    bool blendsAlpha, shiftsMap;
    int method, colorMode, radiusMode;
    ColorInput map;
    bool hasMap = false;
    // Radius, amplitude and shift are bound to parameters; the colour is filled in by frameBegin.
    Particle plain;
    bool colorAges, radiusAges, amplitudeAges, shiftAges;
    KeloPluginList systems;
    TraceTransform sourceTransform;

    // Kept in texture space, with entry i belonging to particles[i].
    std::vector<Vector> positions;
    std::vector<Particle> particles;
    iKDTree tree;
    float reach = 0; // the largest radius
};

} // namespace

KeloPluginDesc& particleTex() {
    static PluginType<ParticleTexPlugin> type("ParticleTex", 0x77DEACAD, {TextureInterface::ID});
    return type;
}
