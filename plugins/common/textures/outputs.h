#pragma once

// Output parameters that are told by their formulas:
//
//     table.addOutput("sum", outputs.add<float>({[this](KeloContext& ctx) { return a(ctx) + b(ctx); },
//                                                [this] { return a.bounds() + b.bounds(); }}));

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/inputs.h"

#include <memory>
#include <vector>

namespace KUtils {

template<class Value> struct Formula {
    std::function<Value(KeloContext&)> value;
    std::function<Range<Value>()> bounds;
    std::function<Vector(KeloContext&)> gradient = nullptr; // none: flat
};

// A texture of each of the three kinds. The value, its bounds and its gradient have the same names in all.
template<class Value> class FormulaTexture;
template<> class FormulaTexture<float> : public TextureFloatInterface, public Formula<float> {
public:
    float getTexFloat(KeloContext& ctx) override { return value(ctx); }
    void getTexFloatBounds(float& min, float& max) override { bounds().get(min, max); }
};
template<> class FormulaTexture<AColor> : public TextureInterface, public Formula<AColor> {
public:
    AColor getTexColor(KeloContext& ctx) override { return value(ctx); }
    void getTexColorBounds(AColor& min, AColor& max) override { bounds().get(min, max); }
    AlphaKind getAlphaKind() override { return alphaKind ? alphaKind() : AlphaKind::unknown; }

    std::function<AlphaKind()> alphaKind;
};
template<> class FormulaTexture<Vector> : public TextureVectorInterface, public Formula<Vector> {
public:
    Vector getTexVector(KeloContext& ctx) override { return value(ctx); }
    void getTexVectorBounds(Vector& min, Vector& max) override { bounds().get(min, max); }
};

template<class Value>
class Output final : public WithInterfaces<PluginBase, FormulaTexture<Value>, RTTexInterface> {
public:
    explicit Output(Formula<Value> formula) { static_cast<Formula<Value>&>(*this) = std::move(formula); }
    Vector getTexGradient(KeloContext& ctx) override {
        return this->gradient ? this->gradient(ctx) : Vector();
    }

    // Without this the output has no GPU text.
    Output& withGpuText(KeloPlugin& plugin, std::function<int(GpuText&)> write) {
        owner = &plugin;
        writer = std::move(write);
        return *this;
    }
    int writeSource(const char* output, const char* variable, const char* mode, ShaderSource& source,
                    OCLData& data) override {
        if (!owner) return 0;
        GpuText text(*owner, output, variable, mode, source, data);
        return writer(text);
    }

private:
    KeloPlugin* owner = nullptr;
    std::function<int(GpuText&)> writer;
};

// Keeps a plug-in's outputs.
class Outputs {
public:
    template<class Value> Output<Value>& add(Formula<Value> formula) {
        auto output = std::make_unique<Output<Value>>(std::move(formula));
        Output<Value>& added = *output;
        all.push_back(std::move(output));
        return added;
    }

private:
    std::vector<std::unique_ptr<PluginBase>> all;
};

} // namespace KUtils
