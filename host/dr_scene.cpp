/*
 * Packs a scene's logged changes and its settings for light and sampling into an archive, and
 * unpacks them on the other side. forSettings names the settings once, and writing and reading
 * both walk through it, which keeps their order the same. In a file the scene comes first and the
 * pack of assets directly behind it, so the pack can be read only after the whole scene part.
 * Versions 1 and 2 hold a scene description, which is written out to descriptionPath.
 */
#include "host/dr_scene.h"

#include "host/advanced_plugin_renderer.h"
#include "host/dr_assets.h"
#include "sdk/text/format.h"
#include "sdk/text/wide_text.h"

#include <fstream>

using namespace KUtils;
using namespace OrlKeloCore;

namespace {

// The numbers that light and sampling need, in the order of the archive.
template<class Visit> void forSettings(KeloParams& p, const Visit& visit) {
    // The archive holds bare values without names, so the order of these calls is the format. A
    // setting that is added, moved or removed shifts all values behind it and calls for a new
    // version number.
    const auto visitAll = [&](auto&... values) { (visit(values), ...); };
    auto& gi = p.gi;
    auto& map = p.irradianceMap;
    auto& cache = p.lightCache;
    auto& sampler = p.imageSampler;
    visitAll(gi.on, gi.refract_caustics, gi.saturation, gi.contrast, gi.contrast_base, gi.primary_engine,
             gi.secondary_engine, gi.primary_multiplier);
    visitAll(map.min_rate, map.max_rate, map.subdivs, map.interp_samples, map.mode, map.lookup_mode);
    visitAll(gi.secondary_multiplier, map.color_threshold, map.interpolation_mode, cache.mode, map.file,
             cache.file);
    visitAll(cache.subdivs, cache.depth, p.dmcGI.subdivs, p.dmcGI.depth, cache.sample_size,
             map.normal_threshold);
    visitAll(sampler.type, sampler.dmc_threshold, sampler.dmc_minSubdivs, sampler.dmc_maxSubdivs,
             sampler.subdivision_minRate, sampler.subdivision_maxRate, gi.reflect_caustics);
}

} // namespace

XMLDRScene::XMLDRScene(std::vector<std::wstring> files, AdvancedPluginRenderer* renderer)
    : files(std::move(files)), renderer(renderer) {
    // In other running modes no changes are collected, and the archive carries a count of 0 with
    // the settings behind it.
    if (!renderer || renderer->getRunningMode() != 0) return;
    CommandQueue& queue = *renderer->getCommandQueue();
    for (int position = 0; position < queue.getNumSceneChanges();) {
        int next = position;
        // The first call, without a buffer, tells the size and where the next part begins; the
        // second one fills a buffer of that size. A position that does not move forward ends the
        // loop, which would otherwise never finish.
        const int size = queue.copySceneChangesToBuffer(nullptr, position, &next);
        if (next <= position) break;
        ChangeBuffer& buffer = changes.emplace_back(size_t(size));
        queue.copySceneChangesToBuffer(buffer.data(), position, &next);
        position = next;
    }
}

XMLDRScene::XMLDRScene(std::wstring descriptionPath, AdvancedPluginRenderer* renderer)
    : descriptionPath(std::move(descriptionPath)), renderer(renderer) {}

bool XMLDRScene::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(4));
    archive.writeInt(int(changes.size()));
    for (const ChangeBuffer& buffer : changes) {
        // The size stands ahead of the block too, so that readChanges can make the buffer before
        // it reads the block.
        archive.writeInt(int(buffer.size()));
        archive.writeSizedBlock(buffer.data(), buffer.size());
    }
    archive.writeInt(1);
    // Without sequence data the default values are written, so that the layout stays the same for
    // the reader.
    KeloParams defaults;
    KeloSequenceData* sequence = renderer ? renderer->getHostSequenceData() : nullptr;
    forSettings(sequence ? *sequence : defaults, [&](auto& value) {
        // The visitor gets references, hence the comparison with int& and float&. What is neither
        // is a text, and a null one is written as an empty text.
        if constexpr (std::is_same_v<decltype(value), int&>)
            archive.writeInt(value);
        else if constexpr (std::is_same_v<decltype(value), float&>)
            archive.writeFloat(value);
        else
            archive.writeString(value ? value : "");
    });
    return true;
}

bool XMLDRScene::deserialize(QuickArchive& archive) {
    uint32_t version = 0;
    archive.readUInt(version);
    // The version is in the upper 16 bits: 0x00040000 is version 4. A word with something in the
    // lower half is passed over like a newer version, and that is no failure.
    if (version & 0xffff) return true;
    switch (version >> 16) {
    case 1:
        return readDescription(archive, 1);
    case 2:
        return readDescription(archive, 2) && readChanges(archive);
    case 3:
        return readChanges(archive);
    case 4: {
        if (!readChanges(archive)) return false;
        int marker = 0;
        archive.readInt(marker);
        if (marker == 1) readSettings(archive);
        return true;
    }
    default:
        return true; // a newer version, ignored
    }
}

bool XMLDRScene::readDescription(QuickArchive& archive, int version) {
    std::ofstream out(wideToUtf8(descriptionPath), std::ios::binary);
    if (version == 2) {
        constexpr uint32_t blockSize = 2048; // of all but the last, which is shorter
        // A block shorter than 2048 bytes ends the description: 5000 bytes come as 2048, 2048 and
        // 904, and 4096 bytes need an empty block at the end. If a block is missing, length is
        // empty, which ends the loop and makes the result false.
        std::optional<uint32_t> length;
        do length = copyBlock(archive, out, blockSize);
        while (length == blockSize);
        return length && out;
    }
    int size = 0;
    archive.readInt(size);
    // Checked before memory is taken, so that a damaged size cannot ask for gigabytes.
    if (size < 0 || size_t(size) > archive.bytesLeft()) return false;
    std::vector<char> text(size_t(size), 0);
    archive.readBytes(text.data(), text.size());
    out.write(text.data(), std::streamsize(text.size()));
    return bool(out);
}

bool XMLDRScene::readChanges(QuickArchive& archive) {
    int count = 0;
    archive.readInt(count);
    // Each buffer takes more than one byte in the archive, so a count above the bytes left cannot
    // be right.
    if (count < 0 || size_t(count) > archive.bytesLeft()) return false;
    for (int i = 0; i < count; i++) {
        int size = 0;
        archive.readInt(size);
        if (size < 0 || size_t(size) > archive.bytesLeft()) return false;
        ChangeBuffer buffer(size_t(size), 0);
        if (archive.readSizedBlock(buffer.data(), uint32_t(size), false) != uint32_t(size)) return false;
        changes.push_back(std::move(buffer));
    }
    return true;
}

void XMLDRScene::readSettings(QuickArchive& archive) {
    SequenceData* sequence = renderer ? renderer->getHostSequenceData() : nullptr;
    if (!sequence) return;
    // The text settings are bare pointers, so the strings behind them must live elsewhere: each is
    // read into the next element of receivedTexts in the sequence, and the setting points there.
    // The array needs an element for every text that forSettings visits.
    auto text = std::begin(sequence->receivedTexts);
    forSettings(*sequence, [&](auto& value) {
        if constexpr (std::is_same_v<decltype(value), int&>) {
            archive.readInt(value);
        } else if constexpr (std::is_same_v<decltype(value), float&>) {
            archive.readFloat(value);
        } else {
            archive.readString(*text);
            value = text++->c_str();
        }
    });
}

bool XMLDRScene::saveToFile(const std::wstring& path) {
    QuickArchive archive;
    return serialize(archive) && DRPackFile().serialize(archive) && archive.saveToFile(path);
}

bool XMLDRScene::LoadFromFile(const std::wstring& path) {
    QuickArchive archive;
    if (!archive.loadFromFile(path)) {
        debugPrintf("[XMLDRScene::LoadFromFile] - failed to load DR scene at path '%s'\n",
                    wideToUtf8(path).c_str());
        return false;
    }
    const bool isScene = deserialize(archive);
    if (!isScene) debugPrintf("[XMLDRScene::LoadFromFile] - failed to deserialize DR scene\n");
    // After a broken scene part it is not known where the assets begin.
    if (isScene && !DRPackFile().deserialize(archive))
        debugPrintf("[XMLDRScene::LoadFromFile] - failed to deserialize DR PackFile\n");
    // A pack that cannot be read is logged but does not change the result, which speaks for the
    // scene alone.
    return isScene;
}
