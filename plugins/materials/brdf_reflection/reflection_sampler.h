#pragma once

// A mirror or a glossy reflection at one point: highlights of the lights, and rays for all else.

#include "plugins/common/materials/reflection_lobes.h"
#include "plugins/common/materials/traced_layer.h"

namespace KUtils {

// What holds for all points of a frame.
struct ReflectionSettings {
    float cutoff;
    bool backSide, traceReflections;
    int traceDepth, affectAlpha;
    float dimDistance;
    bool dimOn;
    float dimFalloff;
    int subdivs, glossyAsGI;
    float soften;
    bool fixDarkEdges;

    ReflectionType type = blinnReflection;
    UVWGenInterface* brushing = nullptr; // its v runs along the grooves; null: the world's z
    LayerMap map;
};

struct ReflectionPoint {
    Color color, exitColor;
    float hilightGlossiness = 1, reflectionGlossiness = 1;
    float anisotropy = 0, rotation = 0; // radians
};

class ReflectionBRDF : public ReflectingLayer {
public:
    // reflected: the share of the light that the layer takes. False: it shows nothing, and needs no point.
    bool init(KeloContext&, const ReflectionSettings&, const Color& reflected, int flags);
    void setPoint(KeloContext&, const ReflectionPoint&);

    // Highlights without reflections let all light pass. The surface then claims to be opaque when a ray asks
    // whether to pass without shading (rayAskTransparency).
    Color getTransparency(KeloContext& ctx) override {
        const bool isHighlight = !settings->traceReflections && hilightExponent != sharp && !filter.isBlack();
        return ctx.rayFlags & rayAskTransparency && isHighlight ? Color() : passThrough;
    }
    Color getDiffuseColor(Color& light) override;
    Color getLightMult(Color& light) override;
    Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override;
    void traceForward(KeloContext&, int doDiffuse) override;
    bool drawsRay() override;
    KeloContext* drawRay(KeloContext&) override;
    Color getColor(KeloContext&, const Color& traced) override;
    Color getAlpha(KeloContext&, const Color& traced) override;
    KeloContext* getNewContext(KeloContext&, int& sequenceID, int kind) override;
    float setupContext(KeloContext&, KeloContext& child, float u, int flags) override;

private:
    static constexpr float sharp = -1; // as an exponent: stands for a mirror

    float remapGlossiness(float glossiness) const;
    SurfaceFrame buildAnisotropicFrame(KeloContext&, const ReflectionPoint&) const;
    LobeGround getGround() const {
        return {geomNormal, normal, settings->fixDarkEdges && settings->type != phongReflection,
                settings->soften};
    }
    Color getLightBelow() const { return settings->subdivs ? passThrough : Color::white(); }

    const ReflectionSettings* settings = nullptr;
    const ReflectionModel* model = nullptr;
    Color share, exitColor;
    bool reflects = false, atLastDepth = false;
    float hilightExponent = sharp, reflectionExponent = sharp;
    ReflectionLobe hilightLobe, reflectionLobe;
    float sharedDensity = 0; // see weighHilight
};

} // namespace KUtils
