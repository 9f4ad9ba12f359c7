/*
 * Turns scene text into pixels that tests can look up. The string helpers build pieces of JSON to
 * be joined with +, Stage adds two geometries and passes the whole to its base class, and shoot
 * renders one frame and copies the channels out by name. The pixels that get and mean read exist
 * only after shoot.
 */
#pragma once

// A small picture of a scene that is given as text, with all its channels by their names.

#include "imageio/region/pixel_formats.h"
#include "plugins/common/tests/scene_render.h"

#include <map>

namespace KUtils {

// The comma at the end lets calls be joined with +, and Stage closes the list with an entry that
// has none. The params go in unchanged, so they must be JSON members with commas between them and
// none after the last.
inline std::string plugin(const std::string& type, const std::string& name, const std::string& params = "") {
    return R"({"type": ")" + type + R"(", "name": ")" + name + R"(", "params": {)" + params + "}},";
}
inline std::string refer(const std::string& parameter, const std::string& name) {
    return '"' + parameter + R"(": {"plugin": ")" + name + "\"}";
}
// The matrix lists where the x, y and z axes go, three numbers for each in turn.
inline std::string placement(const std::string& offset, const std::string& matrix = "1,0,0, 0,1,0, 0,0,1") {
    return R"({"matrix": [)" + matrix + R"(], "offset": [)" + offset + "]}";
}
inline std::string at(const std::string& offset, const std::string& matrix = "1,0,0, 0,1,0, 0,0,1") {
    return R"("transform": )" + placement(offset, matrix);
}
constexpr const char* alongY = "1,0,0, 0,0,1, 0,-1,0"; // of a camera or a light that looks that way

// A quarter turn wide.
inline std::string view(const std::string& place) {
    return plugin("RenderView", "view", place + R"(, "fov": 1.5707963)");
}
inline std::string material(const std::string& name, const std::string& params,
                            const char* brdf = "BRDFKeloMtl") {
    return plugin(brdf, name + "/brdf", params) +
           plugin("MtlSingleBRDF", name, refer("brdf", name + "/brdf"));
}
inline std::string node(const std::string& name, const std::string& geometry, const std::string& material,
                        const std::string& params = at("0,0,0")) {
    return plugin("OrlithNode", name,
                  refer("geometry", geometry) + "," + refer("material", material) + "," + params);
}

constexpr const char* black = R"("diffuse": [0,0,0,1])";
constexpr const char* white = R"("diffuse": [1,1,1,1])";
inline std::string glowing(const std::string& color) {
    // The brackets matter: black and the raw text are both plain pointers, which + cannot join
    // until color has made a std::string of one.
    return black + (R"(, "self_illumination": [)" + color + ",1]");
}

// Has the geometries "plane" and "square", which reaches from 0 to 1 along x and y.
class Stage : public SceneRenderWith<KeloRTPluginRenderer> {
public:
    explicit Stage(const std::string& instances, std::vector<const char*> libraries = {})
        : SceneRenderWith(withUsual(libraries), instances + plugin("GeomPlane", "plane") +
                                                    R"({"type": "GeomStaticMesh", "name": "square", "params":
                                  {"vertices": [0,0,0, 1,0,0, 1,1,0, 0,1,0], "faces": [0,1,2, 0,2,3]}})") {
        // The lambda reads subdivs when it is called, not here, so a test can set it between
        // building the Stage and shoot. It holds this, so a Stage must stay where it was built.
        setup = [this](KeloSequenceData& s) {
            s.imageSampler.type = fixedSampler;
            s.imageSampler.fixed_subdivs = subdivs;
        };
    }

    // As it is when the frame has ended.
    void shoot(const std::function<void()>& beforeEnd = [] {}) {
        frame = std::make_unique<KeloFrameData>();
        // A failure here leaves shoot but not the test; after a failed first shoot, get throws
        // because the channel is missing.
        ASSERT_TRUE(renderer.beginSequence(&sequence) && renderer.beginFrame(frame.get())) << progress.text;
        renderer.renderImage({});
        beforeEnd();
        renderer.endFrame();
        KLRegionData& image = *sequence.imageRegion;
        names = image.getChannelNames();
        // A null from getChannel ends the loop. Clearing the vector lets a second shoot replace
        // the pixels instead of adding to them.
        for (int i = 0; KLRegionData::Channel* channel = image.getChannel(i); i++) {
            std::vector<Color>& pixels = channels[channel->name];
            pixels.clear();
            for (int k = 0; k < width * height; k++)
                pixels.push_back(channel->type == channelTypeInt     ? Color(float(channel->pixels<int>()[k]))
                                 : channel->type == channelTypeFloat ? Color(channel->pixels<float>()[k])
                                                                     : channel->pixels<Color>()[k]);
        }
        renderer.endSequence();
    }

    Color get(const std::string& channel, int x, int y) const {
        return channels.at(channel).at(size_t(y * width + x));
    }
    Color get(int x, int y) const { return get("RGB color", x, y); }
    Color mean(const std::string& channel = "RGB color") const {
        Color sum;
        for (const Color& pixel : channels.at(channel)) sum += pixel;
        return sum / float(width * height);
    }

    int subdivs = 1;
    std::vector<std::string> names;

private:
    static std::vector<const char*> withUsual(std::vector<const char*> libraries) {
        libraries.insert(libraries.end(),
                         {"Settings", "RenderView", "OrlithNode", "GeomPlane", "GeomInfinitePlane",
                          "GeomStaticMesh", "MtlSingleBRDF", "BRDFKeloMtl", "BRDFDiffuse", "LightOmni",
                          "LightRectangle", "LightDome", "TexChecker", "UVWGenChannel", "RenderChannelColor",
                          "SettingsRenderChannels"});
        return libraries;
    }

    std::map<std::string, std::vector<Color>> channels;
};

// The negated <= makes NaN fail, which a plain > would let pass. The bound itself is allowed, so a
// tolerance of 0 asks for exact equality.
MATCHER_P2(IsAbout, expected, tolerance, "") {
    const Color wanted(expected);
    for (int i = 0; i < 3; i++)
        if (!(std::abs(arg[i] - wanted[i]) <= tolerance)) return false;
    return true;
}
inline void PrintTo(const Color& c, std::ostream* out) { *out << c.r << ' ' << c.g << ' ' << c.b; }

} // namespace KUtils
