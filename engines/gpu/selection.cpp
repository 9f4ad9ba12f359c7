/*
 * Turns the user's text into a list of devices. selectDevices hands the text to readSelection,
 * which splits it into items, cuts these into groups at the semicolons and lets readGroup pick
 * devices by their flags. A mistake inside a group drops only that group, while a missing
 * semicolon drops the whole text. Whatever the cause, an empty result makes selectDevices take all
 * devices.
 */
#include "engines/gpu/selection.h"

#include <algorithm>
#include <charconv>
#include <span>

namespace KUtils::gpu {

namespace {

using Items = std::span<const std::string_view>;

// Runs of separators count as one, so empty items vanish. A semicolon is no separator and must
// stand as an item of its own: "{P,GPU,0,1};" gives P, GPU, 0, 1 and ";".
std::vector<std::string_view> split(std::string_view text) {
    constexpr std::string_view separators = ",{}";
    std::vector<std::string_view> items;
    for (size_t at = 0; (at = text.find_first_not_of(separators, at)) != text.npos; at += items.back().size())
        items.push_back(text.substr(at, text.find_first_of(separators, at) - at));
    return items;
}

// Returns the devices that a group chooses: none where the group makes no sense.
std::vector<int> readGroup(Items group, const std::vector<PlatformDevices>& platforms) {
    if (group.size() < 2 || (group[1] != "CPU" && group[1] != "GPU")) return {};
    const auto platform = std::ranges::find(platforms, group[0], &PlatformDevices::name);
    if (platform == platforms.end()) return {};
    const std::vector<int>& devices = group[1] == "CPU" ? platform->processors : platform->cards;
    std::vector<int> chosen;
    // Flags go by position. Devices without a flag are not chosen, and surplus flags are ignored.
    // For cards 4 and 7, the flags 0,1 choose 7.
    for (size_t i = 0; i + 2 < group.size() && i < devices.size(); i++) {
        // from_chars does not skip spaces itself. An item of spaces alone becomes empty and fails
        // below, which drops the whole group with the devices chosen so far.
        const std::string_view item =
            group[i + 2].substr(std::min(group[i + 2].find_first_not_of(' '), group[i + 2].size()));
        int flag = 0;
        if (std::from_chars(item.begin(), item.end(), flag).ec != std::errc()) return {};
        if (flag) chosen.push_back(devices[i]);
    }
    return chosen;
}

// Keeps the order of first mention when two groups choose the same device.
void addNew(std::vector<int>& list, const std::vector<int>& devices) {
    for (int device : devices)
        if (!std::ranges::count(list, device)) list.push_back(device);
}

std::vector<int> readSelection(const std::string& text, const std::vector<PlatformDevices>& platforms,
                               const Log& log) {
    auto fail = [&](const char* reason) {
        log.warn("Error: %s while parsing environment string!", reason);
        return std::vector<int>();
    };
    if (platforms.empty()) return fail("no platforms found");
    if (std::ranges::count(platforms, "", &PlatformDevices::name))
        return fail("platform name does not exist");

    std::vector<int> chosen;
    const std::vector<std::string_view> items = split(text);
    for (auto start = items.begin(); start != items.end();) {
        const auto end = std::find(start, items.end(), ";");
        if (end == items.end()) return fail("missing semicolon");
        addNew(chosen, readGroup({start, end}, platforms));
        start = end + 1;
    }
    if (chosen.empty())
        log.warn("Environment variable contains no valid platforms! Using all available devices!\n");
    else
        log.info("Successfully parsed environment variable %s", selectionVariable);
    return chosen;
}

} // namespace

std::vector<int> selectDevices(const std::string& text, const std::vector<PlatformDevices>& platforms,
                               const Log& log) {
    std::vector<int> chosen;
    if (text.empty())
        log.info("Environment variable %s not found - using all available devices", selectionVariable);
    else
        chosen = readSelection(text, platforms, log);
    if (!chosen.empty()) return chosen;
    // Reached without a text, with a text that failed, and with one whose flags are all 0.
    for (const PlatformDevices& platform : platforms) {
        addNew(chosen, platform.processors);
        addNew(chosen, platform.cards);
    }
    return chosen;
}

} // namespace KUtils::gpu
