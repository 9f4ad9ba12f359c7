// A board of two colours: squares half a uv unit wide, which fade into their mean where pixels grow large.

#include "plugins/common/gpu_names.h"
#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// The board is the product of two square waves, and so is its mean over a box.
float getWave(double x) { return std::fmod(std::floor(x), 2) == 0 ? 1 : -1; }

double getWaveArea(double x) { // from 0 to x
    const double rest = x - 2 * std::floor(x / 2);
    return rest < 1 ? rest : 2 - rest;
}

double getMeanWave(double x, double radius) {
    return (getWaveArea(x + radius) - getWaveArea(x - radius)) / (2 * radius);
}

// White's share of the square, or of the pixel.
float getWhite(const Vector& uvw) { return (1 + getWave(2.0 * uvw.x) * getWave(2.0 * uvw.y)) / 2; }
float getWhite(const UVWPoint& p) {
    const double du = p.footprint.x, dv = p.footprint.y;
    if (!(std::abs(4 * du * dv) >= 1e-12)) return getWhite(p.uvw);
    return float(1 + getMeanWave(2.0 * p.uvw.x, du) * getMeanWave(2.0 * p.uvw.y, dv)) / 2;
}

constexpr char declarePlace[] = "float4 hitTexUV = (float4)( 0.0f, 0.0f, 0.0f, 0.0f );\n";
constexpr char readSquare[] = R"(float2 _uv = (float2)( hitTexUV.x, hitTexUV.y ) * 2.0f;
float f = 1.0f-(float)((int)(floor(_uv.x)+floor(_uv.y))&1);
float4 whiteCol = (float4)( 1.0f, 1.0f, 1.0f, 1.0f );
float4 blackCol = (float4)( 0.0f, 0.0f, 0.0f, 1.0f );
float4 $temp;
)";
constexpr char readSquaresAround[] = R"(float4 dTDdx = matPostMultVec( &uvwMat, rayState->dPdx );
float4 dTDdy = matPostMultVec( &uvwMat, rayState->dPdy );
float4 pmin = (float4)(0.0f,0.0f,0.0f,0.0f);
float4 pmax = (float4)(0.0f,0.0f,0.0f,0.0f);
pmin.x = min( dTDdx.x, pmin.x ); pmin.y = min( dTDdx.y, pmin.y ); pmin.z = min( dTDdx.z, pmin.z );
pmax.x = max( dTDdx.x, pmax.x ); pmax.y = max( dTDdx.y, pmax.y ); pmax.z = max( dTDdx.z, pmax.z );
pmin.x = min( dTDdy.x, pmin.x ); pmin.y = min( dTDdy.y, pmin.y ); pmin.z = min( dTDdy.z, pmin.z );
pmax.x = max( dTDdy.x, pmax.x ); pmax.y = max( dTDdy.y, pmax.y ); pmax.z = max( dTDdy.z, pmax.z );
float4 duvw = pmax - pmin;
float2 _uv = (float2)( hitTexUV.x, hitTexUV.y ) * 2.0f;
float2 _uvDX = (float2)( hitTexUV.x + duvw.x, hitTexUV.y ) * 2.0f;
float2 _uvDY = (float2)( hitTexUV.x, hitTexUV.y + duvw.y ) * 2.0f;
float f =   1.0f-(float)((int)(floor(_uv.x)+floor(_uv.y))&1);
float fDX = 1.0f-(float)((int)(floor(_uvDX.x)+floor(_uvDX.y))&1);
float fDY = 1.0f-(float)((int)(floor(_uvDY.x)+floor(_uvDY.y))&1);
float whiteIntens = 0.f;
float blackIntens = 0.f;
float4 whiteCol = (float4)( 1.0f, 1.0f, 1.0f, 1.0f );
float4 blackCol = (float4)( 0.0f, 0.0f, 0.0f, 1.0f );
float4 whiteBump = (float4)( 1.0f, 1.0f, 1.0f, 1.0f );
float4 blackBump = (float4)( 0.0f, 0.0f, 0.0f, 1.0f );
float4 $temp;
)";
constexpr char mixBumps[] = R"(whiteIntens = (whiteCol.x+whiteCol.y+whiteCol.z) / 3.0f;
blackIntens = (blackCol.x+blackCol.y+blackCol.z) / 3.0f;
float difIntens = whiteIntens - blackIntens;
fDX -= f;
fDY -= f;
if( duvw.x ) { fDX *= 1.0f / duvw.x; }
if( duvw.y ) { fDY *= 1.0f / duvw.y; }
matInvertSelf43( &uvwMat );
$variable = matPostMultVec43MtxOnly( &uvwMat, (float4)( -fDX, -fDY, 0.0f, 0.0f ) ) + whiteBump*f + blackBump*(1.0f-f);
)";

class TexChecker : public MappedTexture {
public:
    explicit TexChecker(KeloPluginDesc* desc) : MappedTexture(desc, 0) {
        paramList.setParamCache("white_color", &whiteColor);
        paramList.setParamCache("black_color", &blackColor);
        paramList.setParamCache("contrast", &contrast);
    }

    int writeSource(const char* output, const char* variable, const char* mode, ShaderSource& source,
                    OCLData& data) override {
        const std::string_view wanted = output ? output : "", form = mode ? mode : "";
        if (form == "ParamList") {
            source.append("white_color\nblack_color\nuvwgen\n");
            return 1;
        }
        if (!variable) return 0;
        if (form != "MaterialDescriptor") return writeCode(wanted, variable, source, data);
        if (wanted != "color") return 0;

        auto describe = [&](const char* name, TextureInterface* texture, const char* unset) {
            int written = 0;
            if (isRealTexture(texture))
                written = getRTTexInterfaceSource(texture, output, variable, mode, source, data);
            else if (texture && paramList.isSet(name))
                describeConstant(*texture, source);
            else
                source.append(unset);
            source.append("subtex\n");
            return written;
        };
        const int white = describe("white_color", whiteColor, "color 1.0 1.0 1.0\n");
        const int black = describe("black_color", blackColor, "color 0.0 0.0 0.0\n");
        source.printf("bitmap %i\n", mixAsChecker);
        getRTTexInterfaceSource(uvwGenerator, output, "", mode, source, data);
        describeModifiers(mode, source, data);
        return white | black;
    }

private:
    static void describeConstant(TextureInterface& texture, ShaderSource& source) {
        AColor color, same;
        texture.getTexColorBounds(color, same);
        source.printf("color %f %f %f\n", color.color.r, color.color.g, color.color.b);
    }

    // Only for colours that are textures with code of their own.
    int writeCode(std::string_view output, const char* variable, ShaderSource& source, OCLData& data) {
        const bool bump = output == "bumpVector", bumpColor = output == "colorForBump";
        auto* white = queryInterface<RTTexInterface>(whiteColor ? whiteColor->getPlugin() : nullptr);
        auto* black = queryInterface<RTTexInterface>(blackColor ? blackColor->getPlugin() : nullptr);
        if ((!bump && !bumpColor && output != "color") || !white || !black) return 0;

        const std::string temp = "tempColor" + std::to_string(int(getGpuID(*this)));
        auto write = [&](const char* text) {
            source.append(fillGpuText(text, {{"$variable", variable}, {"$temp", temp}}).c_str());
        };
        auto read = [&](RTTexInterface* texture, const char* what, const char* assign) {
            source.append("{\n");
            source.indent();
            texture->writeSource(what, temp.c_str(), "OCL", source, data);
            source.deindent();
            source.append("}\n");
            write(assign);
        };
        if (bump) {
            source.append("{\n");
            source.indent();
            write("Matrix43 uvwMat;\n");
            write(declarePlace);
            getRTTexInterfaceSource(uvwGenerator, "hitAndMatrixUVW", "hitTexUV,uvwMat", "OCL", source, data);
            write(readSquaresAround);
            read(white, "bumpVector", "whiteBump = $temp;\n");
            read(white, "color", "whiteCol = $temp;\n");
            read(black, "bumpVector", "blackBump = $temp;\n");
            read(black, "color", "blackCol = $temp;\n");
            write(mixBumps);
            source.append("}\n");
            source.deindent();
            return 1;
        }
        if (bumpColor) {
            write("float4 hitTexUV = hitUV;\n");
        } else {
            write("float4 hitP = rayState->rayHitPoint * 0.3f;\n");
            write(declarePlace);
            getRTTexInterfaceSource(uvwGenerator, "hitUVW", "hitTexUV", "OCL", source, data);
        }
        write(readSquare);
        read(white, "color", "whiteCol = $temp;\n");
        read(black, "color", "blackCol = $temp;\n");
        write("$variable = whiteCol*f + blackCol*(1.0f-f);\n");
        return 1;
    }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override { return getMix(ctx, getWhite(uvw)); }
    AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) override { return getMix(ctx, getWhite(p)); }

    AColor getMix(KeloContext& ctx, float share) {
        const AColor white = whiteColor ? whiteColor->getTexColor(ctx) : AColor(1, 1, 1, 1);
        const AColor black = blackColor ? blackColor->getTexColor(ctx) : AColor();
        const float sharpness = contrast ? contrast->getTexFloat(ctx) : 1;
        const float k = share + (1 - sharpness) * (0.5f - share);
        return black * (1 - k) + white * k;
    }

    void getBounds(AColor& min, AColor& max) override {
        AColor whiteMin(1, 1, 1, 1), whiteMax = whiteMin, blackMin(0, 0, 0, 1), blackMax = blackMin;
        if (whiteColor) whiteColor->getTexColorBounds(whiteMin, whiteMax);
        if (blackColor) blackColor->getTexColorBounds(blackMin, blackMax);
        for (int i = 0; i < 3; i++) {
            min.color[i] = std::min(whiteMin.color[i], blackMin.color[i]);
            max.color[i] = std::max(whiteMax.color[i], blackMax.color[i]);
        }
        min.alpha = std::min(whiteMin.alpha, blackMin.alpha);
        max.alpha = std::max(whiteMax.alpha, blackMax.alpha);
    }

    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p) * 100;
    }

    TextureInterface *whiteColor = nullptr, *blackColor = nullptr;
    TextureFloatInterface* contrast = nullptr;
};

KeloPluginDesc& texChecker() {
    static PluginType<TexChecker> type("TexChecker", 2004110502, {TextureInterface::ID}, [](auto& params) {
        addMappedTextureParams(params, 0);
        params.addParamTexture("white_color", {1, 1, 1, 1}, -1, "The white checker color");
        params.addParamTexture("black_color", {0, 0, 0, 0}, -1, "The black checker color");
        params.addParamTextureFloat("contrast", 1, -1, "Contrast value");
    });
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexChecker", "Checker-board Texture plugin for Kelo", texChecker)
