/*
 * Saves the channels of a pixel buffer as separate image files. saveImageChannels chooses one
 * alpha channel to go with them, has makeChannelFileName build each name, makes that name unique
 * within the call and passes the channel on to SaveImageFileEx. A channel that fails does not stop
 * the ones after it; the errors are gathered in the result.
 */
#include "imageio/files/channel_files.h"

#include "imageio/files/image_files.h"
#include "platform/paths.h"
#include "sdk/files/paths.h"

#include <filesystem>
#include <set>

using namespace KUtils;

// A channel's name never leads out of the image's folder.
static std::string folderName(std::string name) {
    // As a folder these would mean the image's own folder or its parent; ".." becomes "__".
    if (name == "." || name == "..") return std::string(name.size(), '_');
    for (char& c : name)
        if (c == '/' || c == '\\') c = '_';
    return name;
}

// Returns true when the name was meant for a channel folder, which the caller then has to create.
// The main channel keeps the base name unless both channelFolders and suffixMainChannel are set.
bool makeChannelFileName(const char* baseName, const ChannelInfo& channel, char separator,
                         bool addFrameNumber, int frame, int digits, std::string* fileName,
                         bool channelFolders, bool suffixMainChannel) {
    const bool isMain = channel.alias == channelColor || channel.alias == channelRGBColor;
    const std::string channelName = isMain ? "rgba" : channel.name ? channel.name : "";
    std::string name = baseName;
    const bool applied = channelFolders && (!isMain || suffixMainChannel);
    if (!isMain || applied) {
        // One character longer than the channel name: the first stays the separator, and
        // sanitizeName writes behind it.
        std::string suffix(channelName.size() + 1, separator);
        sanitizeName(channelName.c_str(), suffix.data() + 1);
        name = insertBeforeExtension(name, suffix, false);
        const size_t slash = name.find_last_of("/\\"), start = slash + 1; // 0 without a folder
        // Channel z turns out/a_z.png into out/z/a_z.png, and a_z.png into z/a_z.png. The slash
        // already used in the path is repeated, and a file directly under the root gets no folder.
        if (applied && slash != 0) name.insert(start, folderName(channelName) + (start ? name[slash] : '/'));
    }
    *fileName = addFrameNumber ? insertFrameNumber(name, digits, frame, true) : name;
    return applied;
}

ErrorCode saveImageChannels(const char* fileName, PixelBufferInterface* pixels, int formatIndex, int frame,
                            char separator, int digits, bool channelFolders, int flags,
                            bool suffixMainChannel) {
    const auto isAlpha = [](const ChannelInfo& channel) {
        return channel.alias == channelAlpha || channel.alias == channelAlphaElement;
    };
    const int count = pixels->getNumChannels();
    ChannelInfo channel = {};
    int alphaChannel = -1;
    // Runs backwards so that the alpha channel with the lowest index wins. With writerNoAlpha the
    // index stays -1.
    for (int i = count - 1; i >= 0 && !(flags & writerNoAlpha); i--)
        if (pixels->getChannelInfo(i, &channel) && isAlpha(channel)) alphaChannel = i;

    ErrorCode result;
    std::set<std::string> taken;
    for (int i = 0; i < count; i++) {
        if (!pixels->getChannelInfo(i, &channel)) continue;
        // Only the separate file is left out; alphaChannel still goes along with the other
        // channels.
        if (flags & writerNoSeparateAlpha && isAlpha(channel)) continue;
        if (flags & writerNoRGB && channel.alias == channelRGBColor) continue;
        const auto makeName = [&](std::string& name) {
            return makeChannelFileName(fileName, channel, separator, flags & writerFrameNumber, frame, digits,
                                       &name, channelFolders, suffixMainChannel);
        };
        std::string name, numbered = channel.name ? channel.name : "";
        bool inFolder = makeName(name);
        while (!taken.insert(name).second) { // the layers of an EXR file are numbered alike
            // The index is appended until the name is free: a second z at index 3 becomes z3, then
            // z33. As channelUser it no longer counts as the main channel, whose fixed name would
            // never change and keep the loop going. numbered must outlive channel, which points
            // into it.
            channel = {channel.type, (numbered += std::to_string(i)).c_str(), channelUser};
            inFolder = makeName(name);
        }
        if (inFolder) {
            // Makes one level only, so the folder above must exist.
            std::error_code ignored; // if this fails, saving the file tells why
            std::filesystem::create_directory(platform::nativePath(platform::folderOf(name)), ignored);
        }
        ErrorCode error = SaveImageFileEx(name.c_str(), pixels, i, alphaChannel, formatIndex, flags);
        if (!error.error()) continue;
        if (!result.error()) result = error; // the first reason
        // Reached for every failed channel, the first one included.
        result.addError(nullptr, int(ImgErrorCode::write), "%s", "");
    }
    return result;
}
