// A text that the shaded object carries under a name, read as up to four numbers with commas between them.

#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

#include <charconv>

using namespace KUtils;

namespace {

struct Numbers {
    float values[4] = {0, 0, 0, 1};
    int count = 0; // 0: the object has no such attribute
};

const char* findAttribute(KeloContext& ctx, const char* name) {
    if (auto* ofSurface = queryInterface<KeloSurfaceUserAttributes>(ctx.shadeData))
        return ofSurface->getUserAttribute(ctx, name);
    auto* ofObject = queryInterface<DefaultKeloShadeData>(ctx.shadeData);
    return ofObject ? ofObject->findUserAttribute(name) : nullptr;
}

float readNumber(std::string_view text) { // 0 where the text does not begin with a number
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n+"), text.size()));
    float value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return std::isfinite(value) ? value : 0;
}

// Reads the attribute's text at every call: that costs no more than finding its numbers in a table that
// threads share.
Numbers readAttribute(KeloContext& ctx, const CharString& name) {
    const char* found = name.empty() ? nullptr : findAttribute(ctx, name.c_str());
    Numbers numbers;
    if (!found || !*found) return numbers;
    std::string_view text = std::string_view(found).substr(0, 255);
    for (size_t comma = 0; comma != text.npos && numbers.count < 4; text.remove_prefix(comma + 1)) {
        comma = text.find(',');
        numbers.values[numbers.count++] = readNumber(text.substr(0, comma));
    }
    return numbers;
}

class TexUserColor : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("default_color", otherwise.texture, AColor(0.5f, 0.5f, 0.5f, 1),
                  "Default color when the attribute is not found");
        table.add("user_attribute", name, "", "user attribute name of type color or float");
        table.addOutput("color", *this, "The color that the attribute holds");
    }

    AColor getTexColor(KeloContext& ctx) override {
        const auto [v, count] = readAttribute(ctx, name);
        return count == 0   ? otherwise.joinable(ctx)
               : count == 1 ? AColor(Color(v[0]))
                            : AColor(v[0], v[1], v[2], v[3]);
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        (Range<AColor>::between(0, 1) | otherwise.bounds()).get(min, max);
    }

private:
    AlphaKind findAlphaKind() override { return multiplied(otherwise.alphaKind()); }

    ColorInput otherwise;
    CharString name;
};

class TexUserScalar : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        table.add("default_value", otherwise.texture, 1, "Default value if the attribute is not found");
        table.add("user_attribute", name, "", "user attribute name of type float or color");
        table.addOutput("scalar", *this, "The number that the attribute holds");
    }

    // Two or three numbers count by their mean, and four, which are a colour with alpha, by the last one.
    float getTexFloat(KeloContext& ctx) override {
        const auto [v, count] = readAttribute(ctx, name);
        return count == 0 ? otherwise(ctx) : count == 4 ? v[3] : (v[0] + v[1] + v[2]) / float(count);
    }
    void getTexFloatBounds(float& min, float& max) override {
        (Range<float>{0, 1} | otherwise.bounds()).get(min, max);
    }

private:
    FloatInput otherwise;
    CharString name;
};

} // namespace

KeloPluginDesc& texUserColor() {
    static PluginType<TexUserColor> type("TexUserColor", 0x77DE39D5, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texUserScalar() {
    static PluginType<TexUserScalar> type("TexUserScalar", 0x77DE3A39, {TextureInterface::ID});
    return type;
}
