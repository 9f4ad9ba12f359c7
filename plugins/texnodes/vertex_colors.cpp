// Colours that are painted on the corners of a mesh. Corners may lack one: a default then fills their share.

#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"
#include "plugins/texnodes/colors.h"
#include "plugins/texnodes/lists.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// Expects painted to be weighted already, with nothing in it for the missing share, so the fill is
// added and not blended: with 0.25 missing, painted holds three quarters and a quarter of the fill
// joins it. Without a gap the fill is not evaluated at all.
AColor fillIn(KeloContext& ctx, const AColor& painted, float missing, const ColorInput& fill) {
    return missing > 0 ? painted + fill.joinable(ctx) * missing : painted;
}
// The same for colours that are opaque also where they are missing, which would show in the holes of a
// picture.
AColor fillInOpaque(KeloContext& ctx, AColor painted, float missing, const ColorInput& fill) {
    // painted counts its holes as opaque. With 0.25 missing and a fill of alpha 1, the sum is 1 -
    // 0.25 + 0.25 = 1; without this step it would be 1.25, and a transparent fill would leave the
    // holes opaque.
    if (fill.alphaKind() != AlphaKind::unknown) painted.alpha -= missing;
    return fillIn(ctx, painted, missing, fill);
}

// Holds the colours in its own parameters. Its float value is the share of the hit that has no colour.
class TexMeshVertexColor : public WithInterfaces<KeloTexture, TextureFloatInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.addUnbound<std::vector<Color>>("colors", Color(0), "The color of each vertex");
        table.addUnbound<std::vector<float>>(
            "alphas", 1, "The alpha of each vertex; 1 for vertices beyond the end of the list");
        table.addUnbound<std::vector<int>>("faces", 0,
                                           "Three indices into colors for each triangle of the mesh");
    }

    // Takes the lists at the time of the frame, so hits at other times within it see the same
    // colors. The methods below read only these members, which are empty again after frameEnd.
    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        const double time = renderer->getFrameData()->t;
        colors = shareColors(paramList.getParam("colors"), time);
        alphas = shareFloats(paramList.getParam("alphas"), time);
        faces = shareInts(paramList.getParam("faces"), time);
    }
    void frameEnd(KeloRenderer*) override {
        colors = {};
        alphas = {};
        faces = {};
    }

    AColor getTexColor(KeloContext& ctx) override {
        AColor sum;
        // Three corners follow each other in faces for every triangle. The index is widened before
        // it is multiplied, so that a large faceIndex cannot overflow. A corner without a color
        // adds black, but still adds its alpha.
        for (int i = 0; i < 3; i++) sum += getColorAt(3 * int64_t(ctx.faceIndex) + i) * ctx.bary[i];
        return sum;
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        // Starting from corner 0 also covers an empty faces list, for which getColorAt gives
        // opaque black. Blends within a triangle stay between the colors of its corners.
        min = max = getColorAt(0);
        for (int corner = 1; corner < faces.count(); corner++) {
            min = lesser(min, getColorAt(corner));
            max = greater(max, getColorAt(corner));
        }
    }

    // Adds up the weights of the corners without a color: with weights 0.5, 0.3 and 0.2 and only
    // the second one lacking, the result is 0.3.
    float getTexFloat(KeloContext& ctx) override {
        float missing = 0;
        for (int i = 0; i < 3; i++)
            if (!hasColor(3 * int64_t(ctx.faceIndex) + i)) missing += ctx.bary[i];
        return missing;
    }
    void getTexFloatBounds(float& min, float& max) override {
        min = max = 0;
        // Looks at one corner at least: with no faces, corner 0 has no color and the upper bound
        // has to be 1.
        for (int corner = 0; corner < std::max(faces.count(), 1); corner++)
            if (!hasColor(corner)) max = 1;
    }

private:
    size_t getVertex(int64_t corner) const {
        // As size_t, -1 becomes the largest value, and so a corner outside the list or a negative
        // entry in faces fails the same "less than count" tests as an index that is too high.
        return size_t(corner >= 0 && corner < faces.count() ? faces[int(corner)] : -1);
    }
    bool hasColor(int64_t corner) const { return getVertex(corner) < size_t(colors.count()); }
    AColor getColorAt(int64_t corner) const {
        const size_t vertex = getVertex(corner);
        // Color and alpha are looked up separately, as their lists may differ in length: a vertex
        // can have an alpha without a color, or a color with the alpha 1.
        return AColor(hasColor(corner) ? colors[int(vertex)] : Color(),
                      vertex < size_t(alphas.count()) ? alphas[int(vertex)] : 1);
    }

    ColorList colors;
    FloatList alphas;
    IntList faces;
};

class TexMeshVertexColorWithDefault : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("vertex_color", painted.texture, noDefault,
                  "The painted color, such as a TexMeshVertexColor");
        table.add("default_color", fill.texture, noDefault, "The color of vertices that have none");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        // Asks the plugin behind the painted color for a float value as well, and takes that for
        // the missing share, which is what TexMeshVertexColor gives. Any other plugin with a float
        // interface is read in the same way.
        missing.texture = isRealTexture(painted.texture)
                              ? queryInterface<TextureFloatInterface>(painted.texture->getPlugin())
                              : nullptr;
    }

    AColor getTexColor(KeloContext& ctx) override {
        return fillInOpaque(ctx, painted.joinable(ctx), missing(ctx), fill);
    }
    // Joins two cases: painted alone, for hits where nothing is missing, and painted with the
    // fill's share on top.
    void getTexColorBounds(AColor& min, AColor& max) override {
        (painted.bounds() | (painted.bounds() + fill.bounds() * missing.bounds())).get(min, max);
    }

private:
    AlphaKind findAlphaKind() override { return multiplied(mix(painted.alphaKind(), fill.alphaKind())); }

    ColorInput painted, fill;
    FloatInput missing;
};

// Shows a mapping channel of the mesh as colours.
class TexMeshVertexColorChannel : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("channelIndex", index, 0, "The mapping channel whose coordinates are shown as colors");
        table.add("channel_name", name, "",
                  "Name of the channel to use (it will match one of the channels in "
                  "GeomStaticMesh::map_channels_names)");
        table.add("default_color", fill.texture, noDefault, "The color of vertices that have none");
    }

    AColor getTexColor(KeloContext& ctx) override {
        auto* surface = queryInterface<MappedSurface>(ctx.shadeData);
        // An object without mapping gives opaque black, not default_color.
        if (!surface) return {0, 0, 0, 1};
        auto* names = name.empty() ? nullptr : queryInterface<MappedSurface2>(ctx.shadeData);
        // A name takes precedence over channelIndex. The index still serves if the name is empty
        // or the object cannot look up channels by name.
        const int channel = names ? names->getMapChannelByName(name.c_str()) : index;
        const Vector color = surface->getUVW(ctx, channel);
        return fillInOpaque(ctx, toColor(color), float(surface->getLastVertexWeight(ctx, channel)), fill);
    }
    void getTexColorBounds(AColor& min, AColor& max) override { Range<AColor>::unbounded().get(min, max); }

private:
    AlphaKind findAlphaKind() override { return multiplied(fill.alphaKind()); }

    int index;
    CharString name;
    ColorInput fill;
};

class TexVertexColorDirect : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("color_set_name", name, "", "The name of the color set of the mesh");
        table.add("default_color", fill.texture, AColor(0, 0, 0, 1), "The color of vertices that have none");
    }

    AColor getTexColor(KeloContext& ctx) override {
        auto* sets = queryInterface<ColorSetInterface>(ctx.shadeData);
        if (!sets) return {0, 0, 0, 1};
        // Filled in by the call below. It starts at 0, so that default_color stays out unless a
        // missing share is reported.
        float missing = 0;
        const AColor painted = sets->getColorSetColor(ctx, name.empty() ? nullptr : name.c_str(), missing);
        // Unlike the channel texture, this leaves the alpha of the color set as it comes and only
        // adds the fill's share to it.
        return fillIn(ctx, painted, missing, fill);
    }
    void getTexColorBounds(AColor& min, AColor& max) override { Range<AColor>::unbounded().get(min, max); }

private:
    AlphaKind findAlphaKind() override { return multiplied(fill.alphaKind()); }

    CharString name;
    ColorInput fill;
};

} // namespace

KeloPluginDesc& texMeshVertexColor() {
    static PluginType<TexMeshVertexColor> type("TexMeshVertexColor", 0x77BF3F5D, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texMeshVertexColorWithDefault() {
    static PluginType<TexMeshVertexColorWithDefault> type("TexMeshVertexColorWithDefault", 0x77BFD6ED,
                                                          {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texMeshVertexColorChannel() {
    static PluginType<TexMeshVertexColorChannel> type("TexMeshVertexColorChannel", 0x77BFB42A,
                                                      {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texVertexColorDirect() {
    static PluginType<TexVertexColorDirect> type("TexVertexColorDirect", 0x77CECD66, {TextureInterface::ID});
    return type;
}
