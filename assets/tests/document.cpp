/*
 * Reduces an asset XML text to one string of parameters per asset URL, such as "color=1,2,3
 * tile?=0". An object is first written out by AssetXmlWriter and the text then read line by line,
 * with urls keeping the order of the assets.
 */
#include "assets/record/asset_xml_writer.h"
#include "assets/tests/samples.h"

namespace {

std::string between(const std::string& line, const std::string& before, char after) {
    const size_t start = line.find(before) + before.size();
    return line.substr(start, line.find(after, start) - start);
}

} // namespace

Document::Document(OrlithXMLSerializable& object)
    : Document(assetText([&](AssetXmlWriter& writer) { object.writeXML(writer, L""); })) {}

// A flag is marked with "?", user data with "*"; behind a reference to a bitmap stands its file.
Document::Document(const std::wstring& text) {
    std::istringstream lines(wideToUtf8(text));
    for (std::string line; std::getline(lines >> std::ws, line);) {
        if (line.starts_with("<Asset ")) urls.push_back(between(line, "url=\"", '"'));
        if (urls.empty()) continue;
        std::string& all = parameters[urls.back()];
        if (line.starts_with("<parameter ")) {
            all += (all.empty() ? "" : " ") + between(line, "name=\"", '"');
            if (line.find("type=\"bool\"") != line.npos) all += '?';
            all += line.find("isUserData=\"1\"") != line.npos ? "*=" : "=";
        } else if (const size_t end = line.find("</"); end != line.npos && end > 0) {
            const std::string value = between(line, ">", '<');
            // The first value follows the "=", later ones a comma: value lines with 1, 2 and 3
            // give 1,2,3.
            all += (all.ends_with('=') ? "" : ",") + value;
            // Finds the file only if the buffer's asset came earlier in the text.
            if (const auto buffer = parameters.find(value + "/buffer/BitmapBuffer");
                buffer != parameters.end())
                all += "(" + between(buffer->second, "file=", ' ') + ")";
        }
    }
}
