/*
 * Puts the accumulated picture where it can be seen. For each resolved row, Display::show maps the
 * colours, stores backdrop and pixels in the sequence's image region, and hands the row on either
 * to shared memory or to the host's callback. begin comes first, since it fetches the sequence
 * that show and writeRow read.
 */
#include "engines/rt/image/display.h"

#include "imageio/region/region_data.h"

#include <kelo/sequence.h>

namespace KUtils {

constexpr float noiseTint = 0.7f;

KeloColorMapper* getPixelMapper(const KeloSequenceData& sequence) {
    return sequence.colorMapping.subpixel_mapping ? nullptr : sequence.colorMapper;
}

void mapPixel(KeloColorMapper& mapper, AColor& pixel, Color& backdrop) {
    // mapPixels writes over its input, and mapBackdrop needs the colour from before as well as
    // after the mapping.
    const Color shown = pixel.color;
    mapper.mapPixels(&pixel, &pixel, 1, 0);
    backdrop = mapBackdrop(mapper, shown, pixel.color, backdrop, Color(pixel.alpha), 0, 0);
}

void Display::begin(KeloRenderer& renderer, bool separateWindow) {
    sequence = renderer.getSequenceData();
    separate = separateWindow;
    const KeloFrameData& frame = *renderer.getFrameData();
    // A failure here costs only the separate window: SharedImage ignores updates and rows without
    // pixel memory, and the image region is still filled.
    if (separate && !shared.open(frame.bmp_width, frame.bmp_height) && sequence->progress)
        sequence->progress->WarningMsg("There is no shared memory for the separate window's image\n");
}

void Display::show(const AccumulationImage& image, int spacing, const PixelMask* mask,
                   const Schedule& schedule) {
    const Region& region = image.getRegion();
    auto indexOf = [&](int x, int y) { return size_t(y) * size_t(region.width) + size_t(x); };
    // The mask's marks are indices into the schedule's pixel order, while rows arrive from top to
    // bottom, so they are first turned into flags by place.
    std::vector<bool> marked(mask ? size_t(region.area()) : 0);
    if (mask)
        for (uint32_t i : mask->getMarks())
            marked[indexOf(schedule.pixelOrder[i].x, schedule.pixelOrder[i].y)] = true;

    KeloColorMapper* mapper = getPixelMapper(*sequence);
    shared.beginUpdate();
    image.resolve(spacing, [&](int y, std::span<AColor> row, std::span<Color> backdrop) {
        for (size_t x = 0; mapper && x < row.size(); x++) mapPixel(*mapper, row[x], backdrop[x]);
        sequence->imageRegion->setRowBackdrop(region.x, region.y + y, region.width, backdrop.data());
        // The tint follows the colour mapping, so the mapper neither changes it nor carries it
        // into the backdrop.
        for (int x = 0; mask && x < region.width; x++)
            if (marked[indexOf(x, y)]) row[size_t(x)].color.r += noiseTint;
        writeRow(region.x, region.y + y, row);
    });
    shared.endUpdate();

    RegionDoneCallback* receiver = separate ? nullptr : sequence->regionDone;
    if (!receiver) return;
    receiver->updateRegion(sequence->imageRegion, 0);
    receiver->regionDone(region.x, region.y, region.x + region.width, region.y + region.height);
}

void Display::writeRow(int x, int y, std::span<const AColor> row) {
    KLRegionData& image = *sequence->imageRegion;
    image.setRowPixels(x, y, int(row.size()), row.data(), image.findChannelByAlias(channelRGBColor),
                       image.findChannelByAlias(channelAlphaElement));
    RegionDoneCallback* receiver = sequence->regionDone;
    if (separate) return shared.writeRow(x, y, row);
    // A receiver that works on this very image already has the row from setRowPixels.
    if (!receiver || receiver->getRegionData() == &image) return;
    if (auto* rows = queryInterface<RowWriterInterface>(receiver))
        return rows->writeRow(x, y, int(row.size()), row.data());
    // Receivers without a row interface get rectangles of one pixel each.
    for (const AColor& pixel : row) {
        receiver->fillRegion(pixel.color, Color(pixel.alpha), x, y, x + 1, y + 1);
        x++;
    }
}

} // namespace KUtils
