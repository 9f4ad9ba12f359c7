#include "engines/gpu/opencl/program_cache.h"

#include "platform/private_file.h"
#include "sdk/files/paths.h"

#include <algorithm>

namespace KUtils::gpu {

namespace {

constexpr size_t longestPath = 512, sealBytes = sizeof(uint64_t);

std::string toFileName(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return std::string_view(R"(\/|:*"?<>)").find(c) != std::string_view::npos; }, '_');
    return text;
}

// XOR with a fixed word, which also undoes it. The last one to three bytes stay as they are.
void mask(std::string& body) {
    constexpr char word[] = {0x4B, 0x65, 0x6C, 0x6F};
    for (size_t i = 0; i < body.size() / 4 * 4; i++) body[i] ^= word[i % 4];
}

} // namespace

std::string makeDeviceTag(const std::string& platformName, const std::string& deviceName) {
    return toFileName(platformName + "_" + deviceName);
}

ProgramCache::ProgramCache(const std::string& deviceTag, const std::string& driverVersion,
                           std::string program)
    : program(std::move(program)) {
    char folder[longestPath];
    getTempFolder(folder, sizeof folder);
    path = folder + ("misc_prog_2014_03_04_15_50" + deviceTag) + "_x86_ubt_moblur_lt_cp_lm_" +
           toFileName(driverVersion) + ".clbin";
    if (path.size() >= longestPath) path.clear();
}

// The FNV-1a hash of the body and the program.
std::string ProgramCache::getSeal(std::string_view body) const {
    uint64_t hash = 0xCBF29CE484222325;
    for (std::string_view part : {body, std::string_view(program)})
        for (char c : part) hash = (hash ^ uint8_t(c)) * 0x100000001B3;
    return {reinterpret_cast<const char*>(&hash), sealBytes};
}

std::optional<std::string> ProgramCache::load() const {
    const std::optional<std::string> file = platform::readPrivateFile(path);
    if (!file || file->size() <= sealBytes) return {};
    std::string body = file->substr(0, file->size() - sealBytes);
    if (!file->ends_with(getSeal(body))) return {};
    mask(body);
    return body;
}

void ProgramCache::store(std::string binary) const {
    mask(binary);
    if (!path.empty() && !binary.empty()) platform::writePrivateFile(path, binary + getSeal(binary));
}

} // namespace KUtils::gpu
