// Image filters: how much a sample counts for a pixel, by its distance from the pixel's centre.

#include "plugins/common/installed.h"
#include "plugins/common/settings_table.h"

namespace KUtils {

namespace {

// Gives each image sample a weight from its offset to the pixel's centre. The weights come from
// plain functions, and the Filter template builds a plugin around one of them. setupSequence
// copies the parameters into a Shape and puts the filter into the sequence data; getRadius and
// getWeight then read that Shape alone, until renderEnd takes the filter out. Functions of a
// distance go through disc, which cuts them off at the radius, while box and gaussian take x and y
// themselves.
struct Shape {
    double radius, blur, ringing;
};
using Weight = double(const Shape&, double x, double y); // x and y: from the pixel's centre, in pixels

// The test keeps the centre sample from dividing 0 by 0; just above it the quotient differs from 1
// by less than 1e-12. A negative x gives 1 too, so callers must pass a distance.
double sinc(double x) { return x > 1e-6 ? std::sin(x) / x : 1; }
// `pi` is the float constant, in these double formulas too: more digits would change existing images.

// A round filter: `inside` gives the weight up to the radius, beyond it is 0.
template<auto inside> double disc(const Shape& shape, double x, double y) {
    const double square = x * x + y * y;
    if (square > shape.radius * shape.radius) return 0;
    // With a radius of 0 only the exact centre gets past the test above. It counts 1 here, because
    // triangle, lanczos and others would divide by the radius.
    return shape.radius > 0 ? inside(std::sqrt(square), shape) : 1;
}

double area(double, const Shape&) { return 1; }
double triangle(double d, const Shape& shape) { return 1 - d / shape.radius; }
double lanczos(double d, const Shape& shape) { return sinc(pi * d / shape.radius); }
// The first factor is 0 at each whole pixel and changes sign there; the second fades it to 0 at
// the radius. With radius 2, a distance of 1.5 gives about -0.21 * 0.30 = -0.06.
double windowedSinc(double d, const Shape& shape) { return sinc(pi * d) * sinc(pi * d / shape.radius); }
double cookVariable(double d, const Shape& shape) {
    // Subtracting the value at the edge makes the weight end at 0 there instead of jumping. With
    // radius 1.5 the centre gets 1 - 0.105 = 0.895.
    return std::exp(-d * d) - std::exp(-shape.radius * shape.radius);
}
// Both pieces give 0 at t = 1, and the second ends at 0 at t = 2. The radius is not read, so the
// curve fits a radius of 2 only.
double catmullRom(double t, const Shape&) {
    return t < 1 ? (t * t * (3 * t - 5) + 2) / 2 : (t * (t * (5 - t) - 8) + 4) / 2;
}
// six times the published formula; only the weights' ratios matter
double mitchellNetravali(double d, const Shape& shape) {
    // t runs from 0 to 2 over the radius, whatever the size. With blur and ringing at 1/3 the
    // pieces meet at t = 1 with 0.333 each, and the second reaches 0 at t = 2.
    const double t = 2 * d / shape.radius, b = shape.blur, c = shape.ringing;
    if (t < 1) return t * t * (t * (12 - 9 * b - 6 * c) + (-18 + 12 * b + 6 * c)) + (6 - 2 * b);
    return t * (t * t * (-b - 6 * c) + (-12 * b - 48 * c)) + t * t * (6 * b + 30 * c) + (8 * b + 24 * c);
}

double box(const Shape& shape, double x, double y) {
    const double r = shape.radius;
    if (r <= 0) return x == 0 && y == 0;
    // Open at one end: with radius 0.5 a sample halfway between two pixels counts for one of them,
    // not for both.
    return -r <= x && x < r && -r <= y && y < r;
}
double gaussian(const Shape& shape, double x, double y) { // not cut off at the radius
    if (shape.radius <= 0) return x == 0 && y == 0;
    const double spread = shape.radius * shape.radius / 2; // 2 sigma^2, with sigma half the radius
    return std::exp(-(x * x + y * y) / spread) / (pi * spread);
}

} // namespace

template<Weight weight> struct Filter : SettingsPlugin, ImageFilter {
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        // The parameter is the full width: a size of 1.5 becomes a radius of 0.75.
        shape = {size * 0.5, blur, ringing};
        installed.put(sequence->pixelFilter, this);
    }
    void renderEnd(KeloRenderer*) override { installed.remove(); }

    float getRadius() override { return float(shape.radius); }
    long double getWeight(double x, double y) override { return weight(shape, x, y); }

    float size = 4, blur = 0, ringing = 0;

private:
    Shape shape{};
    Installed<ImageFilter> installed;
};

template<Weight weight, float defaultSize> struct SizedFilter : Filter<weight> {
    using Filter<weight>::Filter;
    // The base depends on a template parameter, so size is found only through this.
    void describe(Parameters& table) { table.add("size", this->size, defaultSize, "Filter width"); }
};

struct MitNetFilter : SizedFilter<disc<mitchellNetravali>, 4.0f> {
    using SizedFilter::SizedFilter;
    void describe(Parameters& table) {
        SizedFilter::describe(table);
        table.add("blur", blur, 1 / 3.0f, "How soft the filter is (0 to 1)");
        table.add("ringing", ringing, 1 / 3.0f,
                  "How much the filter sharpens edges, which then get faint halos (0 to 1)");
    }
};

template<class Class> KeloPluginDesc& filter(const char* name, PluginID id) {
    // There is one static object for each Class, not for each name: two filters with the same
    // Class would share the name and ID of whichever was asked for first.
    static SettingsType<Class> type(name, id);
    return type;
}
// clang-format off
KeloPluginDesc& filterArea() { return filter<SizedFilter<disc<area>, 1.5f>>("FilterArea", 2005052601); }
KeloPluginDesc& filterBox() { return filter<SizedFilter<box, 1.5f>>("FilterBox", 2005052602); }
KeloPluginDesc& filterTriangle() { return filter<SizedFilter<disc<triangle>, 1.5f>>("FilterTriangle", 2005052603); }
KeloPluginDesc& filterLanczos() { return filter<SizedFilter<disc<lanczos>, 1.5f>>("FilterLanczos", 2005052604); }
KeloPluginDesc& filterSinc() { return filter<SizedFilter<disc<windowedSinc>, 4.0f>>("FilterSinc", 2005052606); }
KeloPluginDesc& filterGaussian() { return filter<SizedFilter<gaussian, 3.0f>>("FilterGaussian", 2007020101); }
KeloPluginDesc& filterCookVariable() { return filter<SizedFilter<disc<cookVariable>, 3.0f>>("FilterCookVariable", 2010051101); }
// Built on Filter itself, as SizedFilter is what adds the size parameter. The size stays 4, which
// gives the radius of 2 that catmullRom needs.
KeloPluginDesc& filterCatmullRom() { return filter<Filter<disc<catmullRom>>>("FilterCatmullRom", 2005052605); }
KeloPluginDesc& filterMitNet() { return filter<MitNetFilter>("FilterMitNet", 2010092707); }
// clang-format on

KELO_PLUGIN_LIBRARY("Filters", "AA filters for Kelo", filterMitNet, filterCookVariable, filterGaussian,
                    filterSinc, filterCatmullRom, filterLanczos, filterTriangle, filterBox, filterArea)

} // namespace KUtils
