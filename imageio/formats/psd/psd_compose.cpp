// Puts a group of a Photoshop document together from its layers: blend modes, masks, clipping, dissolving
// layers and groups that let their layers through.
#include "imageio/formats/psd/psd_document.h"

#include "sdk/types/color.h"

#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <optional>

using KUtils::AColor;
using KUtils::Color;

namespace psd {

namespace {

// Blend modes: b is the backdrop's colour, s the source's; with coverage see blend().

template<auto f> Color each(const Color& b, const Color& s) {
    // The function is a template argument, so every instance is a plain function that fits the mix
    // pointer of BlendMode.
    return {f(b.r, s.r), f(b.g, s.g), f(b.b, s.b)};
}

// The order of the tests settles the corner cases: black stays black even under a white source,
// and s = 1 never reaches the division. b = 0.25 with s = 0.5 gives 0.5.
float colorDodge(float b, float s) { return b == 0 ? 0 : s == 1 ? 1 : std::min(1.0f, b / (1 - s)); }
float colorBurn(float b, float s) { return s == 0 ? float(b == 1) : std::max(0.0f, 1 - (1 - b) / s); }
float hardLight(float b, float s) { return s < 0.5f ? 2 * s * b : 1 - 2 * (1 - b) * (1 - s); }
float softLight(float b, float s) {
    return s < 0.5f ? b * (2 * s + b * (1 - 2 * s)) : std::sqrt(b) * (2 * s - 1) + 2 * b * (1 - s);
}
float vividLight(float b, float s) {
    if (s >= 0.5f) return colorDodge(b, 2 * (s - 0.5f));
    return s == 0 ? 0 : std::max(0.0f, 1 - (1 - b) / (2 * s));
}
float linearLight(float b, float s) { return std::clamp(b + 2 * s - 1, 0.0f, 1.0f); }
float pinLight(float b, float s) { return s < 0.5f ? std::min(b, 2 * s) : std::max(b, 2 * (s - 0.5f)); }
// Yields 0 or 1 by comparing a vivid light with one half. Rounding aside, both branches ask
// whether b + s reaches 1: 0.3 with 0.8 gives 1, 0.3 with 0.6 gives 0. The extra tests keep s = 0
// and s = 1 out of the divisions and leave a black backdrop black.
float hardMix(float b, float s) {
    if (b < 0.5f) return s != 0 && b != 0 && 1 - (1 - b) / (2 * s) >= 0.5f;
    return s == 1 || b / (1 - 2 * (s - 0.5f)) >= 0.5f;
}

float luminanceOf(const Color& c) { return 0.299f * c.r + 0.587f * c.g + 0.114f * c.b; }

// All three run from 0 to 1; the hue is a fraction of a full turn, with red at 0, green at a third
// and blue at two thirds.
struct HSL {
    float h, s, l;
};

// Wraps once, which is enough because its callers stray less than a whole turn out of range.
float intoUnit(float t) { return t < 0 ? t + 1 : t > 1 ? t - 1 : t; }

HSL toHSL(const Color& c) {
    float low = c.minComponentValue(), high = c.maxComponentValue(), d = high - low, l = (low + high) / 2;
    // A grey has no hue, and d would be a divisor below. With d above 0 neither divisor of the
    // saturation can be 0 for components from 0 to 1.
    if (d == 0) return {0, 0, l};
    auto distance = [&](float v) { return ((high - v) / 6 + d / 2) / d; };
    float r = distance(c.r), g = distance(c.g), b = distance(c.b);
    // The largest component picks the third of the circle, and the other two shift the hue within
    // it. For pure green the distances of red and blue are equal, which leaves 0.3333333.
    float h = c.r == high ? b - g : c.g == high ? 0.3333333f + r - b : 0.666666f + g - r;
    return {intoUnit(h), l < 0.5f ? d / (high + low) : d / (2 - high - low), l};
}

Color toRGB(const HSL& c) {
    if (c.s == 0) return Color(c.l);
    float high = c.l < 0.5f ? c.l * (1 + c.s) : c.l + c.s - c.s * c.l, low = 2 * c.l - high;
    // Each component follows the same curve over the hue, rising for a sixth, high up to a half,
    // falling until two thirds and then low. Red and blue read it a third of a turn ahead and
    // behind.
    auto component = [&](float t) {
        t = intoUnit(t);
        return t < 0.166667f   ? low + 6 * t * (high - low)
               : t < 0.5f      ? high
               : t < 0.666666f ? low + (high - low) * (0.666666f - t) * 6
                               : low;
    };
    return {component(c.h + 0.333333f), component(c.h), component(c.h - 0.333333f)};
}

struct BlendMode {
    char key[5];
    Color (*mix)(const Color& b, const Color& s);
    bool replacesSource = false; // the mix stands for the source's colour also where there is no backdrop
};

// "norm" must stay first, since findBlendMode() falls back to it. "diss" and "pass" are missing
// here because they are no colour formulas: dissolve() and addGroup() deal with them.
constexpr BlendMode blendModes[] = {
    {"norm", each<[](float, float s) { return s; }>},
    {"dark", each<[](float b, float s) { return std::min(b, s); }>},
    {"mul ", each<[](float b, float s) { return b * s; }>},
    {"idiv", each<colorBurn>},
    {"lbrn", each<[](float b, float s) { return std::max(0.0f, b + s - 1); }>},
    {"dkCl", [](const Color& b, const Color& s) { return luminanceOf(b) < luminanceOf(s) ? b : s; }},
    {"lite", each<[](float b, float s) { return std::max(b, s); }>},
    {"scrn", each<[](float b, float s) { return 1 - (1 - b) * (1 - s); }>},
    {"div ", each<colorDodge>},
    {"lddg", each<[](float b, float s) { return std::min(1.0f, b + s); }>},
    {"lgCl", [](const Color& b, const Color& s) { return luminanceOf(b) > luminanceOf(s) ? b : s; }},
    {"over", each<[](float b, float s) { return hardLight(s, b); }>},
    {"sLit", each<softLight>},
    {"hLit", each<hardLight>},
    {"vLit", each<vividLight>},
    {"lLit", each<linearLight>},
    {"pLit", each<pinLight>},
    {"hMix", each<hardMix>},
    {"diff", each<[](float b, float s) { return std::abs(b - s); }>},
    {"smud", each<[](float b, float s) { return std::max(0.0f, b + s - 2 * b * s); }>},
    {"hue ",
     [](const Color& b, const Color& s) {
         return toRGB({toHSL(s).h, toHSL(b).s, toHSL(b).l});
     },
     true},
    {"sat ",
     [](const Color& b, const Color& s) {
         return toRGB({toHSL(b).h, toHSL(s).s, toHSL(b).l});
     },
     true},
    {"colr",
     [](const Color& b, const Color& s) {
         return toRGB({toHSL(s).h, toHSL(s).s, toHSL(b).l});
     },
     true},
    {"lum ",
     [](const Color& b, const Color& s) {
         return toRGB({toHSL(b).h, toHSL(b).s, toHSL(s).l});
     },
     true},
};

const BlendMode& findBlendMode(const std::string& key) {
    for (const BlendMode& mode : blendModes)
        if (key == mode.key) return mode;
    return blendModes[0];
}

// Splits the result into three areas: backdrop alone, source alone and both, where the mix
// applies. With both alphas at 0.5 each area has 0.25 of 0.75, so each colour counts a third.
// Colours are not premultiplied, hence the division, and an alpha of 0 has to leave before it.
AColor blend(const BlendMode& mode, const AColor& backdrop, const AColor& source) {
    float ab = backdrop.alpha, as = source.alpha, alpha = ab + as - ab * as;
    if (alpha == 0) return {};
    Color mixed = mode.mix(backdrop.color, source.color), own = mode.replacesSource ? mixed : source.color;
    return AColor((backdrop.color * (ab * (1 - as)) + own * (as * (1 - ab)) + mixed * (as * ab)) / alpha,
                  alpha);
}

// Ignores the pixel's own alpha; the caller works it into coverage together with masks and
// opacity.
AColor fromPixel(const Pixel& p, float coverage) {
    return AColor(p.r / 255.0f, p.g / 255.0f, p.b / 255.0f, coverage);
}

// A layer or a group while it is put together.
struct Node {
    // Points into document.layers, as parent and children point into Compositor::nodes, so neither
    // vector may change its size while nodes are in use.
    Layer* layer = nullptr;
    size_t index = 0; // in the document
    Node* parent = nullptr;
    std::vector<Node*> children; // the lowest first
    // A copy, as are opacity and visible, because compositing overwrites them and the document
    // should keep its own.
    std::string blendKey;
    float opacity = 1;
    bool visible = true;
    Rect rect; // within the image; of a group, that of its layers
    Canvas canvas;
    // Set by readMask() and null again after release() or dissolve().
    const LayerMask* mask = nullptr;
    Rect maskRect;
    std::vector<uint8_t> maskSamples;

    bool isGroup() const { return layer->section == Layer::group; }

    // The share of a pixel that the mask lets through, 1 without an active mask. Outside the
    // stored area its fixed outside value counts. Inversion comes last and covers both: a sample
    // of 64 gives about 0.25, or 0.75 inverted.
    float maskAt(int64_t x, int64_t y) const {
        if (!mask || mask->disabled) return 1;
        float value = (maskRect.contains(x, y) ? maskSamples[maskRect.index(x, y)] : mask->outside) / 255.0f;
        return mask->inverted ? 1 - value : value;
    }
};

// The C library's random sequence without its global state: a dissolving layer looks the same at every load.
class DissolveNoise {
public:
    // The fixed seed makes the sequence repeatable. The C library keeps pointers into state inside
    // data, so an object must stay where it was made, and data must be zeroed before this call.
    DissolveNoise() { initstate_r(737893334, state.data(), state.size(), &data); }
    float next() {
        int32_t value;
        random_r(&data, &value);
        // Steps of 0.001 from 0 to 1, both included.
        return float(value % 1001) * 0.001f;
    }

private:
    std::array<char, 128> state = {};
    random_data data = {};
};

class Compositor {
public:
    // Builds the tree from the flat list, which is stored from the lowest layer up with a group's
    // end marker below its contents. Walking down from the top meets the group first, then its
    // layers, then the marker. For marker, A, B, group the children are gathered as B, A and
    // reversed at the end.
    explicit Compositor(Document& document) : document(document), nodes(document.layers.size()) {
        constexpr int deepest = 64; // groups within groups
        Node* parent = nullptr;
        int depth = 0;
        for (size_t i = nodes.size(); i-- > 0;) {
            Layer& layer = document.layers[i];
            Node& node = nodes[i];
            node.layer = &layer;
            node.index = i;
            node.parent = parent;
            node.blendKey = layer.blendKey;
            node.opacity = layer.opacity / 255.0f;
            node.visible = layer.visible;
            node.rect = layer.rect.cut(document.rect);
            if (layer.section == Layer::groupEnd) {
                // A marker without an open group is ignored. Markers become nobody's child.
                if (parent) {
                    parent = parent->parent;
                    depth--;
                }
                continue;
            }
            if (parent) parent->children.push_back(&node);
            if (!node.isGroup()) continue;
            // This limit also bounds the recursion of addGroup() and contentRect().
            if (++depth > deepest) throw ImgErrorCode::format;
            parent = &node;
        }
        for (Node& node : nodes) std::reverse(node.children.begin(), node.children.end());
    }

    // Null unless there is such a visible group at the top level.
    Node* findGroup(const std::u16string& name) {
        for (Node& node : nodes)
            if (!node.parent && node.isGroup() && node.visible && node.layer->name == name) return &node;
        return nullptr;
    }

    // Can be used once for a group, since compositing hides clipped layers and changes blend keys.
    // Over an empty canvas the group's own mode has nothing to blend with, so anything but
    // dissolving becomes normal, also "pass", which gives the group a canvas of its own. Its
    // opacity and mask still apply.
    Canvas composeGroup(Node& group) {
        if (group.blendKey != "diss") group.blendKey = "norm";
        Canvas target(document.rect);
        addGroup(group, target);
        return target;
    }

private:
    // The area that holds all children, hidden ones included. Layer areas are already cut to the
    // image, so this one is too.
    static Rect contentRect(const Node& group) {
        Rect rect;
        for (const Node* child : group.children)
            rect = rect.join(child->isGroup() ? contentRect(*child) : child->rect);
        return rect;
    }

    void addGroup(Node& group, Canvas& target) {
        if (group.children.empty() || !group.visible || group.opacity == 0) return;
        // The mask must be loaded before the children are drawn: in a group that passes through,
        // merge() applies it to each child, as it does the opacity. It is released only after the
        // last of them.
        readMask(group);
        bool passThrough = group.blendKey == "pass";
        if (!passThrough) {
            group.rect = contentRect(group);
            group.canvas = Canvas(group.rect);
        }
        for (Node* child : group.children) {
            Canvas& onto = passThrough ? target : group.canvas;
            if (child->isGroup())
                addGroup(*child, onto);
            else
                addLayer(*child, onto);
        }
        if (!passThrough) merge(group, target);
        release(group);
    }

    void addLayer(Node& node, Canvas& target) {
        if (!node.visible) return;
        readPixels(node);
        // The layers clipped to this one follow it directly in the document. The first that is not
        // clipped, or is a group, ends the run.
        for (size_t i = node.index + 1; i < nodes.size() && nodes[i].layer->clipped && !nodes[i].isGroup();
             i++)
            if (nodes[i].visible) clipOnto(node, nodes[i]);
        merge(node, target);
        release(node);
    }

    // Blends a clipped layer into its base, whose outline stays.
    void clipOnto(Node& base, Node& clipped) {
        readPixels(clipped);
        const BlendMode& mode = findBlendMode(clipped.blendKey);
        const Rect common = base.rect.cut(clipped.rect);
        for (int64_t y = common.top; y < common.bottom; y++)
            for (int64_t x = common.left; x < common.right; x++) {
                // Takes the base's mask into account for the colour but leaves its alpha alone.
                // Mask and opacity of the base are applied to the combined result later, in
                // merge().
                Pixel &under = base.canvas.at(x, y), &over = clipped.canvas.at(x, y);
                Color color = blend(mode, fromPixel(under, under.a / 255.0f * base.maskAt(x, y)),
                                    fromPixel(over, over.a / 255.0f * clipped.maskAt(x, y) * clipped.opacity))
                                  .color;
                under = {toByte(color.r), toByte(color.g), toByte(color.b), under.a};
            }
        // addGroup() still comes to this layer as a child of the group and must not draw it a
        // second time.
        clipped.visible = false;
        release(clipped);
    }

    // Puts the pixels of a layer or a finished group onto the target.
    void merge(Node& node, Canvas& target) {
        // Has to come first, because it replaces the opacity, mask and blend key that are read
        // below.
        if (node.blendKey == "diss") dissolve(node);
        float opacity = node.opacity;
        std::vector<const Node*> masked = {&node};
        // Groups that pass through have no canvas, so their opacity and masks are applied to each
        // child here. A layer at 0.5 in such a group at 0.5 ends up at 0.25. The walk stops at the
        // first group with a canvas, which is merged by itself later.
        for (const Node* up = node.parent; up && up->blendKey == "pass"; up = up->parent) {
            opacity *= up->opacity;
            masked.push_back(up);
        }
        const BlendMode& mode = findBlendMode(node.blendKey);
        const Rect common = node.rect.cut(target.rect);
        for (int64_t y = common.top; y < common.bottom; y++)
            for (int64_t x = common.left; x < common.right; x++) {
                const Pixel& source = node.canvas.at(x, y);
                float coverage = source.a / 255.0f * opacity;
                for (const Node* up : masked) coverage *= up->maskAt(x, y);
                if (coverage == 0) continue;
                Pixel& pixel = target.at(x, y);
                AColor result = blend(mode, fromPixel(pixel, pixel.a / 255.0f), fromPixel(source, coverage));
                pixel = {toByte(result.color.r), toByte(result.color.g), toByte(result.color.b),
                         toByte(result.alpha)};
            }
    }

    // Partly covered pixels become covered or empty by chance.
    void dissolve(Node& node) {
        DissolveNoise noise;
        for (int64_t y = node.rect.top; y < node.rect.bottom; y++)
            for (int64_t x = node.rect.left; x < node.rect.right; x++) {
                uint8_t& alpha = node.canvas.at(x, y).a;
                // For a layer its own alpha decides as well, and a covered pixel becomes opaque.
                // In a group only mask and opacity are left to chance, and a covered pixel keeps
                // the alpha it has.
                float coverage = node.maskAt(x, y) * node.opacity * (node.isGroup() ? 1 : alpha / 255.0f);
                // Full coverage is tested apart because next() can return 1, which would drop a
                // covered pixel.
                bool covered = coverage > 0 && (coverage >= 1 || noise.next() < coverage);
                alpha = !covered ? 0 : node.isGroup() ? alpha : 255;
            }
        // Mask and opacity are used up in the choice of pixels; left in place they would be
        // applied again by merge().
        node.mask = nullptr;
        node.opacity = 1;
        node.blendKey = "norm";
    }

    void readMask(Node& node) {
        node.mask = node.layer->mask.get();
        const Channel* channel = node.layer->find(userMask);
        // A mask without a channel stays in force with its outside value everywhere, as maskRect
        // is empty then.
        if (!node.mask || !channel) return;
        // readChannel() cuts the same area by the same rectangle, so maskRect gives the right
        // index into the samples.
        node.maskRect = node.mask->area.cut(document.rect);
        node.maskSamples = document.readChannel(*channel, document.rect);
    }

    void readPixels(Node& node) {
        readMask(node);
        node.canvas = Canvas(node.rect);
        const int colors = document.colorCount();
        std::vector<uint8_t> planes[5]; // the colours, then the transparency
        for (int i = 0; i <= colors; i++)
            if (const Channel* channel = node.layer->find(i < colors ? i : int(transparency)))
                planes[i] = document.readChannel(*channel, document.rect);
        // Canvas and planes cover the same cut of the layer's area, so one index serves them all.
        // A missing colour counts as 0, and without a transparency channel the pixel stays opaque.
        for (size_t p = 0; p < node.canvas.pixels.size(); p++) {
            uint8_t components[4] = {};
            for (int i = 0; i < colors; i++)
                if (!planes[i].empty()) components[i] = planes[i][p];
            node.canvas.pixels[p] = document.toRGB(components);
            if (!planes[colors].empty()) node.canvas.pixels[p].a = planes[colors][p];
        }
    }

    // Frees the canvas as soon as it has been merged, so only the groups still open and the layers
    // at work hold pixels.
    static void release(Node& node) {
        node.canvas = {};
        node.maskSamples = {};
        node.maskRect = {};
        node.mask = nullptr;
    }

    Document& document;
    std::vector<Node> nodes;
};

Canvas composeMerged(Document& document) {
    Canvas canvas(document.rect);
    std::vector<uint8_t> planes[4];
    const int colors = document.colorCount();
    // Indexing is sound because readMerged() refuses documents with fewer channels than colours,
    // and each merged channel covers the whole image.
    for (int i = 0; i < colors; i++)
        planes[i] = document.readChannel(document.merged[size_t(i)], document.rect);
    for (size_t p = 0; p < canvas.pixels.size(); p++) {
        uint8_t components[4] = {};
        for (int i = 0; i < colors; i++) components[i] = planes[i][p];
        canvas.pixels[p] = document.toRGB(components);
    }
    return canvas;
}

// The merged image is stored as it looks on white paper. This takes the paper away.
void makeTransparent(Document& document, Canvas& canvas) {
    const size_t channel = size_t(document.colorCount());
    if (!document.mergedIsTransparent || channel >= document.merged.size()) return;
    const std::vector<uint8_t> alpha = document.readChannel(document.merged[channel], document.rect);
    for (size_t p = 0; p < canvas.pixels.size(); p++) {
        Pixel& pixel = canvas.pixels[p];
        pixel.a = alpha[p];
        // Such a pixel has no colour to recover, and its alpha would be the divisor below.
        if (!pixel.a) continue;
        // Takes off the white that shows through, 255 - a, and scales the rest up. With a = 128, a
        // stored 191 leaves 64 and becomes 127, which at half cover on white looks like 191 again.
        // The maximum catches colours darker than the alpha allows.
        for (uint8_t* c : {&pixel.r, &pixel.g, &pixel.b})
            *c = uint8_t(std::max(*c + pixel.a - 255, 0) * 255 / pixel.a);
    }
}

// The names are in the order of the channels that follow the colours: in an RGB document the
// second name is channel 4, counted from 0. An unknown name, or one without a channel, gives no
// value.
std::optional<std::vector<uint8_t>> readAlpha(Document& document, const char* alphaName) {
    const auto& names = document.alphaNames;
    size_t index = size_t(std::find(names.begin(), names.end(), fromUTF8(alphaName)) - names.begin());
    size_t channel = index + size_t(document.colorCount());
    if (index == names.size() || channel >= document.merged.size()) return {};
    return document.readChannel(document.merged[channel], document.rect);
}

} // namespace

// If either name is empty, the merged image is used whatever the other says. It is also used when
// no visible top-level group has the name asked for. Only an empty alpha name restores the
// transparency of the merged image, and only an empty name or "Default" keeps the canvas's alpha.
Canvas compose(Document& document, const char* layerName, const char* alphaName) {
    // Both flags must be taken before alphaName is replaced below.
    const bool isUnnamed = !*alphaName, keepAlpha = isUnnamed || !std::strcmp(alphaName, "Default");
    if (!*layerName || !*alphaName) {
        layerName = "Composite";
        alphaName = "Transparency";
    }
    std::optional<Canvas> canvas;
    if (std::strcmp(layerName, "Composite")) {
        Compositor compositor(document);
        if (Node* group = compositor.findGroup(fromUTF8(layerName))) canvas = compositor.composeGroup(*group);
    }
    if (!canvas) {
        canvas = composeMerged(document);
        if (isUnnamed) makeTransparent(document, *canvas);
    }
    if (keepAlpha) return *std::move(canvas);

    const auto alpha = readAlpha(document, alphaName);
    for (size_t p = 0; p < canvas->pixels.size(); p++) {
        Pixel& pixel = canvas->pixels[p];
        // Empty pixels turn white, since the new alpha may make them visible. Without a matching
        // channel the result is opaque. One index fits both because either canvas covers the whole
        // document, as the alpha does.
        if (!pixel.a) pixel = {255, 255, 255};
        pixel.a = alpha ? (*alpha)[p] : 255;
    }
    return *std::move(canvas);
}

} // namespace psd
