#include "core/scene/json_scene.h"

#include "platform/paths.h"
#include "sdk/files/paths.h"

#include <rapidjson/error/en.h>
#include <rapidjson/filereadstream.h>
#include <rapidjson/reader.h>

#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <filesystem>

namespace KUtils {

namespace {

constexpr const char* source = "KeloScene::readFile";
constexpr int sceneVersion = 1;
constexpr size_t deepest = 100; // levels of nesting; the parser and the readers of values are recursive

// Knows in which line the parser is.
struct LineStream : rapidjson::FileReadStream {
    using FileReadStream::FileReadStream;
    Ch Take() {
        const Ch c = FileReadStream::Take();
        if (c == '\n') {
            line++;
            lineStart = Tell();
        }
        return c;
    }
    int line = 1;
    size_t lineStart = 0;
};

class SceneHandler : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, SceneHandler> {
public:
    // Reserves room for all numbers that the text can hold: memory costs nothing until it is used, but a
    // growing vector would copy them.
    SceneHandler(SceneTextReceiver& receiver, const LineStream& text, size_t textSize)
        : receiver(receiver), text(text) {
        run.reserve(std::min<size_t>(textSize / 2, 1 << 26));
    }

    bool Null() { return add({}); }
    bool Bool(bool b) { return add({JsonValue::boolean, double(b)}); }
    // Numbers come as text: RapidJSON itself reads 0e50, or a zero with 25 decimal places, as any number.
    bool RawNumber(const char* text, rapidjson::SizeType length, bool) {
        double value = 0; // as which numbers count that are too small
        if (std::from_chars(text, text + length, value).ec == std::errc::result_out_of_range) {
            const std::string_view digits(text, length);
            const size_t exponent = digits.find_first_of("eE");
            hasTooLargeNumber =
                exponent == digits.npos ? digits[digits[0] == '-'] != '0' : digits[exponent + 1] != '-';
        }
        return !hasTooLargeNumber && number(value);
    }
    bool String(const char* text, rapidjson::SizeType length, bool) {
        JsonValue value(JsonValue::text);
        value.string.assign(text, length);
        return add(std::move(value));
    }
    bool Key(const char* text, rapidjson::SizeType length, bool) {
        open.back().keys.emplace_back(text, length);
        return true;
    }
    bool StartObject() { return begin(JsonValue::object); }
    bool StartArray() { return begin(JsonValue::numbers); }
    bool EndObject(rapidjson::SizeType) { return end(); }
    bool EndArray(rapidjson::SizeType) {
        if (open.back().kind != JsonValue::numbers) return end();
        JsonValue& list = open.back();
        list.list.swap(run);
        bool isParam = open.size() == 5 && inPlugins() && isAtKey(2, "params") && !open[3].keys.empty();
        if (isParam && receiver.numbers(open[2], open[3].keys.back(), list)) {
            run.swap(list.list); // the next list reuses the memory
            run.clear();
            open.pop_back();
            open[3].keys.pop_back();
            return true;
        }
        run.clear();
        return end();
    }

    bool isScene = false, hasWrongPlugins = false, hasTooLargeNumber = false;

private:
    bool begin(JsonValue::Kind kind) {
        spreadRun();
        if (open.size() == 2) pluginLine = text.line;
        open.emplace_back(kind);
        return open.size() <= deepest;
    }
    bool end() {
        JsonValue done = std::move(open.back());
        open.pop_back();
        return add(std::move(done));
    }

    // Collects the numbers of the innermost array in run, until it turns out whether the array holds anything
    // else.
    bool number(double value) {
        if (open.empty() || open.back().kind != JsonValue::numbers) return add({JsonValue::number, value});
        run.push_back(value);
        return true;
    }
    void spreadRun() {
        if (open.empty() || open.back().kind != JsonValue::numbers) return;
        open.back().kind = JsonValue::array;
        for (double value : run) open.back().items.emplace_back(JsonValue::number, value);
        run.clear();
    }

    bool add(JsonValue&& value) {
        spreadRun();
        if (open.empty()) return true;
        if (open.size() == 2 && inPlugins()) {
            const bool isNested = value.isArray() || value.kind == JsonValue::object;
            receiver.plugin(std::move(value), isNested ? pluginLine : text.line);
            return true;
        }
        if (open.size() == 1 && open[0].kind == JsonValue::object) {
            if (isAtKey(0, "kelo_scene"))
                isScene = value.value == sceneVersion;
            else if (isAtKey(0, "plugins"))
                hasWrongPlugins = !value.isArray();
            else
                receiver.unknownKey(open[0].keys.back());
        }
        open.back().items.push_back(std::move(value));
        return true;
    }

    bool isAtKey(size_t level, std::string_view key) const {
        return !open[level].keys.empty() && open[level].keys.back() == key;
    }

    // Whether the parser is inside the array "plugins".
    bool inPlugins() const {
        return open.size() >= 2 && isAtKey(0, "plugins") && open[1].kind == JsonValue::array;
    }

    SceneTextReceiver& receiver;
    const LineStream& text;
    int pluginLine = 1;          // where the element of "plugins" that is being read has begun
    std::vector<JsonValue> open; // values that have begun and not ended, from the document to the innermost
    std::vector<double> run;
};

// Skips the byte-order mark with which some editors begin a text.
void skipMark(std::FILE* file) {
    const int first = std::getc(file);
    if (first != 0xEF) {
        std::ungetc(first, file);
        return;
    }
    std::getc(file);
    std::getc(file);
}

} // namespace

ErrorCode readSceneText(const char* path, SceneTextReceiver& receiver) {
    FileHandle file(fopenUtf8(path, "rb"));
    if (!file) return ErrorCode(source, errno, "%s: %s", path, std::strerror(errno));

    skipMark(file.get());
    std::vector<char> buffer(1 << 16);
    LineStream stream(file.get(), buffer.data(), buffer.size());
    std::error_code noSize;
    const uintmax_t size = std::filesystem::file_size(platform::nativePath(path), noSize);
    SceneHandler handler(receiver, stream, noSize ? 0 : size_t(size));
    rapidjson::Reader reader;
    errno = 0;
    rapidjson::ParseResult result = reader.Parse<rapidjson::kParseNumbersAsStringsFlag>(stream, handler);
    if (std::ferror(file.get())) return ErrorCode(source, errno, "%s: %s", path, std::strerror(errno));
    if (result.IsError()) {
        const auto code = handler.hasTooLargeNumber ? rapidjson::kParseErrorNumberTooBig : result.Code();
        const char* reason = code == rapidjson::kParseErrorTermination ? "Values are nested too deeply."
                                                                       : rapidjson::GetParseError_En(code);
        return ErrorCode(source, 1, "%s, line %d, column %d: %s", path, stream.line,
                         int(result.Offset() - stream.lineStart) + 1, reason);
    }
    if (!handler.isScene)
        return ErrorCode(source, 1, "%s: no scene file of version %d, which has \"kelo_scene\": %d", path,
                         sceneVersion, sceneVersion);
    if (handler.hasWrongPlugins) return ErrorCode(source, 1, "%s: \"plugins\" is not a list: [...]", path);
    return {};
}

} // namespace KUtils
