/*
 * Puts program text together from modules that are built into the library. loadKernelModule finds
 * a module by its name and expands its includes recursively, and fillTags then puts texts in the
 * place of tags. The order matters, since fillTags does not expand includes inside the texts it
 * puts in.
 */
#include "engines/gpu/source/kernel_source.h"

#include "sdk/text/format.h"

#include <algorithm>

namespace KUtils::gpu {

namespace {

struct Module {
    std::string_view name;
    const char* text;
};
constexpr Module modules[] = {
#include "kernel_modules.inc"
};
// A change in the number of modules in kernel_modules.inc needs a change here too.
static_assert(std::size(modules) == 33);

// Ends the recursion of modules that include each other: at this depth the directive is still
// removed, but nothing takes its place.
constexpr int deepestInclude = 32;

// Appends the text to `out`, with modules in the place of the lines that include them. False: such a line
// cannot be read, and the rest stays as it is.
bool expand(std::string_view text, int depth, std::string& out) {
    constexpr std::string_view directive = "#include";
    for (size_t at; (at = text.find(directive)) != text.npos;) {
        const size_t open = text.find_first_of("\"<", at);
        // A directive right behind a slash counts as commented out. Copying up to and including
        // its '#' makes the next search pass it by.
        if (at > 0 && text[at - 1] == '/') {
            out += text.substr(0, at + 1);
            text.remove_prefix(at + 1);
            continue;
        }
        if (open == text.npos) {
            debugPrintf("WARNING: #include without quotes! Aborting preprocess!\n");
            out += text;
            return false;
        }
        const size_t close = std::min(text.find(text[open] == '<' ? '>' : '"', open + 1), text.size());
        const std::string name(text.substr(open + 1, close - open - 1));
        debugPrintf("GENERATION_TIME includeFilename = %s\n", name.c_str());
        out += text.substr(0, at);
        text.remove_prefix(std::min(close + 1, text.size()));
        // An unknown module is an empty text, so its directive just vanishes. After a failure
        // inside, each outer level appends its own rest unexpanded and stops too.
        if (depth < deepestInclude && !expand(findKernelModule(name), depth + 1, out)) {
            out += text;
            return false;
        }
    }
    out += text;
    return true;
}

} // namespace

std::string_view findKernelModule(std::string_view name) {
    auto fold = [](char c) { return c == '.' ? '_' : c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; };
    // Only the name asked for is folded, so the table must hold lower case with '_': "Sky.H" finds
    // "sky_h".
    for (const Module& module : modules)
        if (std::ranges::equal(name, module.name, {}, fold)) return module.text;
    return {};
}

void preprocessIncludes(std::string& text) {
    std::string expanded;
    // Views into `text` are read until the end, so the result needs a string of its own.
    expand(text, 0, expanded);
    text = std::move(expanded);
}

std::string loadKernelModule(std::string_view name) {
    std::string text(findKernelModule(name));
    preprocessIncludes(text);
    return text;
}

std::string fillTags(std::string_view text, const std::map<std::string, std::string>& tags) {
    std::string filled;
    for (size_t at; (at = text.find('$')) != text.npos;) {
        filled += text.substr(0, at);
        text.remove_prefix(at);
        // The first match in map order wins, and a shorter name sorts first, so no tag may begin
        // with another whole tag. A '$' that starts no tag is copied alone.
        const auto tag =
            std::ranges::find_if(tags, [&](const auto& entry) { return text.starts_with(entry.first); });
        filled += tag == tags.end() ? "$" : tag->second;
        text.remove_prefix(tag == tags.end() ? 1 : tag->first.size());
    }
    return filled += text;
}

} // namespace KUtils::gpu
