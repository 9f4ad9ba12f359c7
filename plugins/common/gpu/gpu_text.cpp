/*
 * Builds the text that describes a plug-in to the GPU engines, either as descriptor lines or as
 * OpenCL statements. The describe functions ask an input's own writer first and fall back to a
 * constant or a given default; success shows in the growth of source. The makeRoom functions read
 * the descriptor's end and open a new step where a further modifier would meet an earlier one, so
 * they belong right after the input they concern. writeColor and writeFloat produce OpenCL
 * assignments instead. Losses are recorded only while a descriptor is wanted.
 */
#include "plugins/common/gpu/gpu_text.h"

#include "plugins/common/gpu/gpu_losses.h"
#include "plugins/common/textures/texture.h"

#include <algorithm>
#include <charconv>

namespace KUtils {

namespace {

// A std::string must not be constructed from a null pointer.
const char* orEmpty(const char* text) { return text ? text : ""; }

void replaceAll(std::string& text, std::string_view name, const std::string& value) {
    // Continues behind the inserted value, so a value that contains the name itself is not
    // replaced again and the loop ends.
    for (size_t at = 0; (at = text.find(name, at)) != std::string::npos; at += value.size())
        text.replace(at, name.size(), value);
}

} // namespace

GpuText::GpuText(KeloPlugin& plugin, const char* output, const char* variable, const char* mode,
                 ShaderSource& source, OCLData& data)
    : plugin(plugin),
      output(orEmpty(output)),
      variable(orEmpty(variable)),
      mode(orEmpty(mode)),
      source(source),
      data(data) {}

void GpuText::write(std::string text, Values values) {
    // The caller's values go in first and in their order, so they may hold $variable or $id, which
    // the next lines fill in.
    for (const auto& [name, value] : values) replaceAll(text, name, value);
    replaceAll(text, "$variable", variable);
    replaceAll(text, "$id", std::to_string(getGpuID(plugin)));
    // $name comes last, as the plug-in's name may itself hold $id or $variable.
    replaceAll(text, "$name", getGpuComment(plugin));
    source.append(text.c_str());
}

// A return of 0 does not show that nothing was written; callers in need of that compare the length
// of source.
int GpuText::ask(PluginBase* other, const std::string& wanted, const std::string& into) {
    auto* writer = queryInterface<RTTexInterface>(other);
    return writer ? writer->writeSource(wanted.c_str(), into.c_str(), mode.c_str(), source, data) : 0;
}

void GpuText::knowUnusedPlacement() {
    constexpr int whole = 0;
    if (plugin.paramList.getBound<int>("placement_type") == whole)
        know({"u", "v", "w", "h", "jitter", "tile_u", "tile_v"});
}

void GpuText::describeMapping() {
    constexpr int placed = 2; // what is placed does not repeat, even where it fills its tile
    if (plugin.paramList.getBound<int>("placement_type") != placed) know({"placement_type"});
    knowUnusedPlacement();
    PluginBase* generator = get<PluginBase*>("uvwgen");
    const int length = source.getLength();
    ask(generator, "color");
    // The generator has described the mapping itself; a second one must not follow. Otherwise the
    // loss is reported and the first channel stands in.
    if (source.getLength() > length) return;
    tellOf(generator, "gives way to the first mapping channel");
    write("map_channel 1\n");
}

std::string toText(float x) {
    char text[64];
    for (const auto& [format, precision] :
         {std::pair(std::chars_format::fixed, 6), {std::chars_format::general, 9}}) {
        const char* end = std::to_chars(text, std::end(text), x, format, precision).ptr;
        float read = 0;
        std::from_chars(text, end, read);
        // The second format is accepted without the comparison, as a NaN never equals itself and
        // would otherwise yield an empty text.
        if (read == x || precision == 9) return {text, size_t(end - text)};
    }
    return {};
}

std::string toText(const Color& color, const char* between) {
    return toText(color.r) + between + toText(color.g) + between + toText(color.b);
}

// Asks for a colour and then for a float: an input may be a texture of either kind, and most textures answer
// only to their own.
int GpuText::describeTexture(const char* name, PluginInterface* texture, const char* otherwise) {
    const int length = source.getLength();
    for (const char* wanted : {"color", "float"}) {
        const int answer = texture ? ask(texture->getPlugin(), wanted) : 0;
        // Stops at the first kind that produced text, so an input is not described twice.
        if (source.getLength() > length) return answer;
    }
    if (texture && isRealTexture(texture)) {
        if (getKeloPlugin(texture->getPlugin()))
            tellOf(texture->getPlugin(), "is a plain colour");
        else // an output of a texture, which cannot name that texture
            tellOf(&plugin, std::string("ignores ") + name);
    }
    // Reached only when neither request wrote anything, so the default never follows a texture's
    // own text.
    source.append(otherwise);
    return 0;
}

void GpuText::tellOf(PluginBase* part, const std::string& how) {
    if (KeloPlugin* told = wantsDescriptor() ? getKeloPlugin(part) : nullptr) data.addLoss(*told, how);
}

void GpuText::tellWhatIsIgnored() {
    if (!wantsDescriptor()) return;
    // Whatever is not yet in asked counts as ignored, so this belongs after all inputs have been
    // described.
    const std::string ignored =
        findIgnoredParameters(plugin, [&](const std::string& name) { return asked.contains(name); });
    if (!ignored.empty()) tell(ignored);
}

int GpuText::describeColor(const char* name, const char* otherwise) {
    TextureInterface* input = get<TextureInterface*>(name);
    // Only a constant that has been set is written as numbers below. An unset parameter goes
    // through describeTexture, where the caller's default can take effect.
    if (!input || isRealTexture(input) || !plugin.paramList.isSet(name))
        return describeTexture(name, input, otherwise);
    const auto [color, alpha] = readParameter(*input, getTime());
    // Alpha is added only if it differs from 1: grey 0.5 at alpha 0.25 gives "color 0.500000
    // 0.500000 0.500000 0.250000".
    write("color " + toText(color) + (alpha != 1 ? ' ' + toText(alpha) : "") + '\n');
    return 0;
}

int GpuText::describeStraightColor(const char* name, const char* otherwise) {
    const int length = source.getLength(), written = describeColor(name, otherwise);
    // The length check keeps the extra step from being added where there is no text for it to act
    // on.
    if (auto* texture = get<TextureInterface*>(name);
        source.getLength() > length && texture && texture->getAlphaKind() == AlphaKind::multiplied)
        source.printf("subtex\nbitmap %i\n", divideByAlpha);
    return written;
}

int GpuText::describeFloat(const char* name, const char* otherwise) {
    TextureFloatInterface* input = get<TextureFloatInterface*>(name);
    if (!input || isRealTexture(input) || !plugin.paramList.isSet(name))
        return describeTexture(name, input, otherwise);
    write("float " + toText(readParameter(*input, getTime())) + '\n');
    return 0;
}

// Looks through the descriptor's last step, from its end. A step begins at "subtex" or at the name of a slot:
// lines of one word.
bool GpuText::lastStepHasAny(std::initializer_list<std::string_view> keywords) const {
    for (std::string_view text = orEmpty(source.getText()); !text.empty();) {
        // Expects the text to end in a line break and drops it to reach the last line. On the
        // first line rfind finds nothing, and npos + 1 wraps to 0, the start of the text.
        text.remove_suffix(1);
        const std::string_view line = text.substr(text.rfind('\n') + 1),
                               keyword = line.substr(0, line.find(' '));
        // Has to come before the test for one-word lines, since blendColor, itself one word, may
        // be among the keywords sought.
        if (std::ranges::count(keywords, keyword)) return true;
        // invert_alpha is a modifier of one word, not the start of a step, so the search goes on
        // past it.
        if (keyword == line && keyword != "invert_alpha") return false;
        text.remove_suffix(line.size());
    }
    return false;
}

void GpuText::makeRoomForModifiers() {
    if (lastStepHasAny(
            {"color_mult", "gamma", "invert_color", "alpha_from_intensity", "bitmap_mult", "blendColor"}))
        source.printf("subtex\nbitmap %i\n", passOn);
}

// Adds at most one step: each of the three checks looks at the end of the text, and a step just
// added holds only its bitmap line, which none of them seeks.
void GpuText::makeRoomForColor(const char* input) {
    if (auto* texture = get<TextureInterface*>(input);
        texture && texture->getAlphaKind() == AlphaKind::straight)
        source.printf("subtex\nbitmap %i\n", multiplyByAlpha);
    makeRoomForModifiers();
    if (lastStepHasAny({"color", "float"})) source.printf("subtex\nbitmap %i\n", passOn);
}

// Textures declare variables of their own, and some give up half-way: each writes into a text of its own,
// which gets its own braces.
bool GpuText::writeTexture(PluginInterface* texture, const char* wanted, const std::string& into,
                           const char* value) {
    // The id in the name keeps this variable apart from those of textures nested inside.
    const std::string input = "input" + std::to_string(getGpuID(plugin));
    ShaderSource aside;
    // On failure nothing has been appended to source, so the caller can try another kind of input.
    if (!RTTexInterface::getRTTexInterfaceSource(texture, wanted, input.c_str(), "OCL", aside, data) ||
        !aside.getText())
        return false;
    source.append("{\n");
    source.indent();
    // Starts as opaque black, so the variable is defined even if the texture's code does not
    // assign it.
    write("float4 $input = (float4)( 0.0f, 0.0f, 0.0f, 1.0f );\n", {{"$input", input}});
    source.append("{\n");
    source.append(aside);
    source.append("}\n");
    // Stands inside the outer braces, where the input variable is still visible, but outside the
    // texture's own.
    write(into + " = " + value + ";\n", {{"$input", input}});
    source.deindent();
    source.append("}\n");
    source.appendShaderSourceFunctions(aside);
    return true;
}

bool GpuText::writeColor(const char* name, const std::string& into, const char* wanted) {
    TextureInterface* input = get<TextureInterface*>(name);
    if (!input || isRealTexture(input)) return writeTexture(input, wanted, into, "$input");
    // A constant has no slope, so as a bump vector it gives a default AColor instead of its own
    // colour.
    const AColor c = std::string_view(wanted) == "bumpVector" ? AColor() : readParameter(*input, getTime());
    // The separator carries the f suffix of each number before it: grey 0.5 becomes (float4)(
    // 0.500000f, 0.500000f, 0.500000f, 1.000000f ).
    write(into + " = (float4)( " + toText(c.color, "f, ") + "f, " + toText(c.alpha) + "f );\n");
    return true;
}

bool GpuText::writeFloat(const char* name, const std::string& into) {
    constexpr char intensity[] = "( $input.x + $input.y + $input.z ) / 3.0f";
    TextureFloatInterface* input = get<TextureFloatInterface*>(name);
    if (!input || isRealTexture(input))
        return writeTexture(input, "float", into, intensity) || writeTexture(input, "color", into, intensity);
    write(into + " = " + toText(readParameter(*input, getTime())) + "f;\n");
    return true;
}

} // namespace KUtils
