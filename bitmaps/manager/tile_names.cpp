#include "bitmaps/manager/tile_names.h"

#include "platform/paths.h"
#include "sdk/text/format.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fnmatch.h>
#include <string_view>
#include <strings.h>

namespace KUtils {

namespace {

bool contains(const std::string& text, const char* part) { return text.find(part) != text.npos; }

std::string replaceTokenNoCase(const std::string& text, const std::string& token,
                               const std::string& replacement) {
    std::string result;
    for (size_t i = 0; i < text.size();) {
        if (strncasecmp(&text[i], token.c_str(), token.size())) {
            result += text[i++];
        } else {
            result += replacement;
            i += token.size();
        }
    }
    return result;
}

// "$u", "$3V": its length, 0 for any other text.
size_t getPatternLength(const char* text) {
    if (*text != '$') return 0;
    const size_t digit = text[1] >= '0' && text[1] <= '9';
    return text[1 + digit] && std::strchr("uUvV", text[1 + digit]) ? 2 + digit : 0;
}

// The length of a placeholder such as "%d" or "%04i" at the start of the text, where formatInt puts the frame
// into the name of a mesh file. 0: the text begins with none.
size_t getFrameLength(const char* text) {
    if (*text != '%') return 0;
    const size_t digits = std::strspn(text + 1, "0123456789");
    return text[1 + digits] && std::strchr("diuDIU", text[1 + digits]) ? 2 + digits : 0;
}

// A part of a name that differs between the files of a series, and the texts that may stand there as fnmatch
// names them.
struct Placeholder {
    size_t length; // 0: the text begins with none
    const char* mask;
};

Placeholder findPlaceholder(const char* text) {
    if (!strncasecmp(text, "<UDIM>", 6)) return {6, "[0-9][0-9][0-9][0-9]?([0-9])"};
    if (!strncasecmp(text, "<UVTILE>", 8)) return {8, "_u+([0-9])_v+([0-9])"};
    if (const char* end = *text == '<' ? std::strchr(text, '>') : nullptr)
        return {size_t(end + 1 - text), "*"};
    if (const size_t length = getPatternLength(text)) return {length, "+([0-9])"};
    return {getFrameLength(text), "*( )?(-)+([0-9])"};
}

std::string formatNumber(int number, int digits) {
    char text[32];
    safeSprintf(text, sizeof text, "%0*i", digits, number);
    return text;
}

// A small letter counts the tiles from 0, a capital from 1.
std::string expandPatterns(const std::string& name, int u, int v) {
    std::string result;
    for (size_t i = 0; i < name.size();) {
        const size_t length = getPatternLength(&name[i]);
        if (!length) {
            result += name[i++];
            continue;
        }
        const char axis = name[i + length - 1];
        const int number = (axis == 'u' || axis == 'U' ? u : v) + (axis == 'U' || axis == 'V');
        result += formatNumber(number, length == 3 ? name[i + 1] - '0' : 0);
        i += length;
    }
    return result;
}

} // namespace

int getTileNameKind(const std::string& name, std::vector<std::string>* tokens) {
    int kind = 0;
    if (contains(name, "<UDIM>") || contains(name, "<udim>"))
        kind = tilesUDIM;
    else if (contains(name, "<UVTILE>") || contains(name, "<uvtile>"))
        kind = tilesUVTile;
    else
        for (const char* c = name.c_str(); *c; c++)
            if (getPatternLength(c)) kind = tilesPattern;

    for (size_t at = 0; (at = name.find('<', at)) != name.npos; at++) {
        if (!strncasecmp(&name[at], "<UDIM>", 6) || !strncasecmp(&name[at], "<UVTILE>", 8)) continue;
        kind |= tilesByToken;
        const size_t end = name.find('>', at);
        if (tokens && end != name.npos) tokens->push_back(name.substr(at + 1, end - at - 1));
    }
    return kind;
}

bool standsFor(const std::string& name, const std::string& file) {
    if (name == file) return true;
    const std::string pattern = platform::nativePath(name), path = platform::nativePath(file);
    if (pattern.find_first_of("<$%") == pattern.npos) return pattern == path;
    // Which beginnings of the path the pattern stands for so far, by their lengths. A mask of the whole name
    // would have fnmatch try the placeholders' texts in all combinations.
    std::vector<bool> reached(path.size() + 1);
    reached[0] = true;
    for (size_t i = 0; i < pattern.size();) {
        const Placeholder found = findPlaceholder(&pattern[i]);
        const std::string text = pattern.substr(i, std::max<size_t>(found.length, 1));
        std::vector<bool> next(path.size() + 1);
        for (size_t start = 0; start <= path.size(); start++) {
            if (!reached[start]) continue;
            // What looks like a placeholder may be none, as in "50%Dark.<UDIM>.png".
            if (!path.compare(start, text.size(), text)) next[start + text.size()] = true;
            const size_t last = found.length ? std::min(path.find('/', start), path.size()) : 0;
            for (size_t end = start; end <= last; end++)
                if (!next[end])
                    next[end] = !fnmatch(found.mask, path.substr(start, end - start).c_str(), FNM_EXTMATCH);
        }
        reached = std::move(next);
        i += text.size();
    }
    const auto countStepsUp = [](const std::filesystem::path& steps) {
        return std::count(steps.begin(), steps.end(), "..");
    };
    return reached.back() && path.find('\0') == path.npos && countStepsUp(path) == countStepsUp(pattern);
}

std::string expandTileName(const std::string& name, int kind, int u, int v) {
    switch (kind & tilesOfAnyKind) {
    case tilesUDIM:
        return replaceTokenNoCase(name, "<UDIM>",
                                  contains(name, "<udim>") ? formatNumber(u + 10 * v, 4)
                                                           : formatNumber(1001 + u + 10 * v, 0));
    case tilesUVTile: {
        const int first = !contains(name, "<uvtile>");
        return replaceTokenNoCase(name, "<UVTILE>",
                                  "_u" + std::to_string(u + first) + "_v" + std::to_string(v + first));
    }
    case tilesPattern:
        return expandPatterns(name, u, v);
    default:
        return name;
    }
}

std::string expandUserTokens(std::string name, const std::vector<std::string>& tokens,
                             const std::function<const char*(const char* token)>& getValue) {
    for (const std::string& token : tokens) {
        const char* value = getValue(token.c_str());
        name = replaceTokenNoCase(name, "<" + token + ">", value ? value : "");
    }
    return name;
}

} // namespace KUtils
