// Wood: growth rings of uneven width and strength around a trunk that wobbles along w, and a fine grain.

#include "plugins/texmax/formulas.h"
#include "plugins/texmax/ostrel/fractal_noise.h"
#include "plugins/texmax/ostrel/ostrel_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// The order is fixed by the numbers that the "wood_type" parameter offers, 0 to 3, so a new kind
// belongs at the end.
enum WoodType : int { radialWood, perlinWood, simplexWood, linearWood };

// Long fibres along the trunk.
float grainValue(const Vector& p, float strength, float frequency) {
    // Multiplying z by 0.05 before the noise stretches it twentyfold along the trunk, which turns
    // blotches into fibres. The ramp begins at 1 - strength: with a strength of 0.2 it starts
    // where the noise, brought from -1..1 to 0..1, reaches 0.8, so a greater strength makes more
    // fibres as well as fuller ones.
    constexpr FractalNoiseParams fibres{.fractal = Fractal::brownian, .levels = 4, .exponent = 0.5f};
    return smoothRamp((fractalNoise(mul(p, {1, 1, 0.05f}) * frequency, fibres) + 1) / 2, 1 - strength, 1);
}

class TexOstrelWood : public CurvedTexture {
public:
    using CurvedTexture::CurvedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        ColorSlot::describe(table, colors);
        table.add("wood_size", size.value, 3, "wood size");
        table.add("low_tresh", low.value, 0.3f, "low treshold");
        table.add("high_tresh", high.value, 1, "high treshold");
        table.add("wood_type", type, radialWood,
                  "0:Radial wood, 1:Perlin wood, 2:Simplex wood, 3:Linear wood");
        table.add("trunk_str", trunk.strength.value, 1, "trunk strength");
        table.add("trunk_freq", trunk.frequency.value, 0.04f, "trunk frequency");
        table.add("radial_str", radial.strength.value, 0.25f, "radial strength");
        table.add("radial_freq", radial.frequency.value, 0.1f, "radial frequency");
        table.add("radial_z", radialAlongTrunk.value, 0.01f, "radial Z frequency");
        table.add("angle_str", angular.strength.value, 0.1f, "angle strength");
        table.add("angle_freq", angular.frequency.value, 1, "angle frequency");
        table.add("angle_rad", angularFrom.value, 15, "angle radius");
        table.add("grain_str", grain.strength.value, 0.2f, "grain strength");
        table.add("grain_freq", grain.frequency.value, 5, "grain frequency");
        table.add("grain_lock", grainAsRings, false, "grain lock");
        table.add("width_var", widthVariation.value, 0.5f, "width variation");
        table.add("gain_var", gainVariation.value, 0.75f, "gain variation");
        table.add("rand_seed", seed, 12.345f, "random seed");
        table.add("wood_skew", skew.value, 0.75f, "wood skew");
        // No member is bound to this parameter, so its value has no influence on the methods here.
        table.addUnbound<int>("samples", 4, "samples");
        distortion.describe(table);
        table.add("tex_size", size.map, noDefault, "texture for the size");
        table.add("tex_low", low.map, noDefault, "texture for low treshhold");
        table.add("tex_high", high.map, noDefault, "texture for high greshhold");
        table.add("tex_skew", skew.map, noDefault, "texture for skew");
        table.add("tex_width_var", widthVariation.map, noDefault, "texture for width variation");
        table.add("tex_gain_var", gainVariation.map, noDefault, "texture for gain variation");
        table.add("tex_trunk_str", trunk.strength.map, noDefault, "texture for trunk strength");
        table.add("tex_trunk_freq", trunk.frequency.map, noDefault, "texture for trunk frequency");
        table.add("tex_radial_str", radial.strength.map, noDefault, "texture for radial strength");
        table.add("tex_radial_freq", radial.frequency.map, noDefault, "texture for radial frequency");
        table.add("tex_z_str", radialAlongTrunk.map, noDefault, "texture for radial z strength");
        table.add("tex_ang_str", angular.strength.map, noDefault, "texture for angular strength");
        table.add("tex_ang_freq", angular.frequency.map, noDefault, "texture for angular frequency");
        table.add("tex_ang_rad", angularFrom.map, noDefault, "texture for angular radius");
        table.add("tex_grain_str", grain.strength.map, noDefault, "texture for grain strength");
        table.add("tex_grain_freq", grain.frequency.map, noDefault, "texture for grain frequency");
        describeCurve(table);
    }

private:
    // The colours' own bounds are enough, because evalAt blends them with weights that add up to
    // 1.
    void getBounds(AColor& min, AColor& max) override { ColorSlot::boundsOf(colors).get(min, max); }
    AlphaKind findAlphaKind() override { return ColorSlot::findAlphaKind(colors); }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // The distortion is added before the division by size, so it is measured in the units of
        // uvw and its effect on the rings shrinks as the wood grows larger.
        const Vector warped = warpRadially(ctx, (uvw + distortion(ctx)) / size(ctx));
        // warpRadially leaves z as it is, so the wobble still belongs to the point's true height.
        const Vector wobble = getTrunkShift(ctx, warped.z);
        const float ring = reshape(ctx, getRingValue(ctx, getAge(ctx, warped + wobble)));

        const auto& [early, late, fibre] = colors;
        // The test looks at the plain number and not at the map: at 0.001 or less the grain is
        // left out, and its noise is not computed. Written with a negation, it also leaves the
        // grain out for a NaN.
        if (!(grain.strength.value > 0.001f)) return getMix(ctx, early, late, ring);
        // The fibres follow half of the wobble, so they bend less than the rings do.
        const float share = grainValue(warped + wobble / 2, grain.strength(ctx), grain.frequency(ctx));
        // Fibres cover both kinds of wood alike. A ring of 0.25 and a share of 0.2 give the
        // weights 0.6, 0.2 and 0.2.
        return getMix(ctx, {{early, (1 - ring) * (1 - share)},
                            {late, ring * (1 - share)},
                            {grainAsRings ? late : fibre, share}});
    }

    // Dents the rings by shifting x and y with two noises, whose seeds lie on either side of the
    // common one so that the shifts differ. Height enters through a frequency of its own, which by
    // default is a tenth of the one across, so the dents run on along the trunk.
    Vector warpRadially(KeloContext& ctx, Vector p) const {
        const float strength = radial.strength(ctx), f = radial.frequency(ctx),
                    z = p.z * radialAlongTrunk(ctx);
        p.x += strength * simplexNoise4(p.x * f, p.y * f, z, seed - 1.125f);
        // This reads the x that the line before has just moved. Exchanging the two lines, or
        // keeping the old x, would change the look of existing scenes.
        p.y += strength * simplexNoise4(p.x * f, p.y * f, z, seed + 1.125f);
        return p;
    }

    // Depends on height alone, so a whole slice of the trunk moves together and its rings keep
    // their shape. One noise gives the direction, the other the signed distance.
    Vector getTrunkShift(KeloContext& ctx, float height) const {
        const float z = height * trunk.frequency(ctx);
        const float angle = pi * simplexNoise2(z, seed + 3);
        return Vector(std::cos(angle), std::sin(angle), 0) *
               (simplexNoise2(z, seed - 5.5f) * trunk.strength(ctx));
    }

    // For the two noise types the "radius" is a height in a noise field, so that the rings become
    // its contour lines: noise from -1 to 1 gives 0 to 60 rings. Linear wood measures the distance
    // from the plane x = 0 and so has flat layers, mirrored there.
    float getRadius(const Vector& p) const {
        const Vector q = p * 0.05f;
        switch (type) {
        case radialWood:
            return std::hypot(p.x, p.y);
        case perlinWood:
            return 30 * (perlinNoise4(q.x, q.y, q.z, seed - 7.1f) + 1);
        case simplexWood:
            return 30 * (simplexNoise4(q.x, q.y, q.z, seed + 3.15f) + 1);
        case linearWood:
            return std::abs(p.x);
        default:
            return 0;
        }
    }

    // How many rings lie between the pith and a point. Young rings are round, old ones jagged.
    float getAge(KeloContext& ctx, const Vector& p) const {
        // This noise depends on the radius alone. It makes rings wider or narrower by the same
        // amount all around, which keeps them round.
        const float radius = getRadius(p),
                    age = radius + widthVariation(ctx) * simplexNoise1(radius + 2 * seed);
        // The jaggedness sets in smoothly up to the age angularFrom and is full from there on. If
        // that is 0, ages from 0 up take the branch without the division.
        const float grown = angularFrom(ctx), onset = age >= grown ? 1 : smoothCurve(age / grown);
        const Vector q = p * angular.frequency(ctx);
        return age + onset * angular.strength(ctx) * perlinNoise4(q.x, q.y, q.z / 2, seed + 10.6f);
    }

    // The share of the late wood's colour. Within a ring it rises up to "wood_skew" and falls from there.
    float getRingValue(KeloContext& ctx, float age) const {
        // An age of 12.3 is season 0.3 of year 12. With a peak at 0.75 the profile there is 0.3 /
        // 0.75 = 0.4, and season 0.9 gives 0.4 again on the way down. For a season from 0 to below
        // 1, a peak of 0 or 1 does not lead to a division by zero, as the other branch is taken.
        const float year = std::trunc(age), season = age - year, peak = skew(ctx);
        const float profile = season >= peak ? (1 - season) / (1 - peak) : season / peak;
        // The gain stays the same throughout a year. The large factor puts neighbouring years far
        // apart in the noise, so that a strong ring says nothing about the next.
        const float gain = (simplexNoise1((year + seed) * 314.134f) + 1) / 2;
        return mix(1, gain, gainVariation(ctx)) * smoothRamp(profile, low(ctx), high(ctx));
    }

    struct Waves {
        MappedNumber strength, frequency;
    };

    // In the order in which evalAt unpacks them: early wood, late wood, fibres.
    ColorSlot colors[3];
    int type;
    float seed;
    MappedNumber size, low, high, skew, widthVariation, gainVariation;
    Waves trunk, radial, angular, grain;
    // The first is the frequency along z in warpRadially, the second an age counted in rings.
    MappedNumber radialAlongTrunk, angularFrom;
    bool grainAsRings;
    Distortion distortion;
};

} // namespace

KeloPluginDesc& texOstrelWood() {
    static PluginType<TexOstrelWood> type("TexOstrelWood", 201110011, {TextureInterface::ID});
    return type;
}
