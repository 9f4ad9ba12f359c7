/*
 * Holds a rectangle of an image as one buffer per channel, together with the layout of the values
 * that fragments carry. layOut sets the region, reuses or replaces the channels and allocates
 * missing buffers; storePixel hands each callback its element, and getPixelsEx reads elements back
 * in a requested format. The lock named drawing keeps layOut's changes apart from the queries that
 * share it, while setters such as setRegion and setChannels take no lock themselves. After a
 * change of channels layOutValues has to run before fragments use them, which allocBuffers sees
 * to.
 */
#include "imageio/region/region_data.h"

#include "imageio/region/basic_channels.h"
#include "imageio/region/pixel_formats.h"
#include "imageio/region/rect.h"
#include "platform/host.h"

#include <cstring>
#include <strings.h>

using namespace KUtils;

// Shared by the KLRegionData objects, whose channels keep a pointer to it, so it lives as long as
// the program.
static BackdropChannelCallback backdropChannel;

void KLRegionData::Channel::setName(const char* text) {
    // A cut that falls inside a UTF-8 letter moves back to the letter's first byte: if a two-byte
    // letter has room for one byte, both go. Null gives an empty name.
    size_t length = text ? strnlen(text, sizeof name - 1) : 0;
    while (length && (text[length] & 0xC0) == 0x80) length--; // UTF-8 letters stay whole
    std::memcpy(name, text ? text : "", length);
    name[length] = 0;
}

KLRegionData::KLRegionData() : hostName(platform::hostName()) { layOutValues(); }

KLRegionData::~KLRegionData() = default;

PluginInterface* KLRegionData::newInterface(InterfaceID id) {
    return id == PixelBufferInterface::ID || id == PixelBufferInterface2::ID
               ? static_cast<PixelBufferInterface2*>(this)
               : nullptr;
}

// --- channels

int KLRegionData::addChannel(RegionChannelCallback* callback) {
    // Read before emplace_back, while back() is still the previous channel. Values lie end to end:
    // a colour, an int and a float begin at 0, 12 and 16. The caller has to see to layOutValues.
    int offset = channels.empty() ? 0 : channels.back().valueOffset + channels.back().valueSize;
    Channel& channel = channels.emplace_back();
    channel.valueOffset = offset;
    // A null callback still takes a place, so that channel indices stay those of the caller's
    // table.
    if (!callback) return int(channels.size()) - 1;
    channel.type = callback->getType();
    channel.setName(callback->getName());
    channel.alias = callback->getAlias();
    channel.flags = callback->getFlags();
    channel.callback = callback;
    channel.valueSize = channel.flags & channelWithoutFragmentValue ? 0 : getChannelElementSize(channel.type);
    return int(channels.size()) - 1;
}

void KLRegionData::setChannels(const Table<RegionChannelCallback*>& callbacks) {
    freeChannelBuffers();
    channels.clear();
    hasBackdrop = false;
    // With no channels this empties the presets, so the layOutValues that allocBuffers runs later
    // sees a change, once there are values, and sets the pool's value size anew.
    layOutValues();
    for (RegionChannelCallback* callback : callbacks) addChannel(callback);
    setBackdrop(true);
}

void KLRegionData::setBackdrop(bool wanted) {
    const auto has = [&](int alias) {
        return std::ranges::find(channels, alias, &Channel::alias) != channels.end();
    };
    // The backdrop needs both a colour and an alpha channel. It is appended last and hasBackdrop
    // remembers it, so a repeated call adds no second one and pop_back removes the right one; a
    // channel added behind it would break that.
    const bool before =
        std::exchange(hasBackdrop, wanted && has(channelRGBColor) && has(channelAlphaElement));
    if (hasBackdrop && !before) addChannel(&backdropChannel);
    if (!hasBackdrop && before) channels.pop_back();
}

void KLRegionData::setPlainChannels(int count) {
    freeChannelBuffers();
    channels.clear();
    hasBackdrop = false;
    channels.resize(size_t(std::max(count, 0)));
    for (Channel& channel : channels) channel.type = channelTypeFloat;
    layOutValues();
}

// The channel starts anew, so its old buffer and callback are gone, and allocBuffers has to make a
// new buffer before pixels can be kept.
void KLRegionData::setChannelInfo(int i, int type, int alias, const char* name) {
    Channel* channel = getChannel(i);
    if (!channel) return;
    *channel = Channel();
    channel->type = type;
    channel->alias = alias;
    channel->setName(name);
    layOutValues();
}

void KLRegionData::setChannelNames(const Table<RegionChannelCallback*>& callbacks) {
    if (callbacks.count() != getNumChannels()) return;
    for (int i = 0; i < callbacks.count(); i++)
        channels[size_t(i)].setName(callbacks[i] ? callbacks[i]->getName() : "Unknown channel");
}

int KLRegionData::channelsMatch(const Table<RegionChannelCallback*>& callbacks) const {
    if (callbacks.count() != countChannels()) return 0;
    for (int i = 0; i < callbacks.count(); i++) {
        if (!callbacks[i]) continue;
        const char* name = callbacks[i]->getName();
        const Channel& channel = channels[size_t(i)];
        if (channel.type != callbacks[i]->getType() || std::strcmp(channel.name, name ? name : "") != 0)
            return 0;
    }
    return 1;
}

// The pixels stay readable, but storePixel skips channels that have no callback.
void KLRegionData::detachCallbacks() {
    std::lock_guard lock(drawing);
    for (int i = getNumChannels(); i-- > 0;) channels[size_t(i)].callback = nullptr;
}

bool KLRegionData::attachCallbacks(const Table<RegionChannelCallback*>& callbacks) {
    // Checks the whole table before it sets the first pointer, so a refusal leaves the old
    // callbacks in place.
    if (!channelsMatch(callbacks)) return false;
    for (int i = 0; i < callbacks.count(); i++) {
        const Channel& channel = channels[size_t(i)];
        RegionChannelCallback* callback = callbacks[i];
        if (!callback || callback->getAlias() != channel.alias || callback->getFlags() != channel.flags)
            return false;
    }
    for (int i = 0; i < callbacks.count(); i++) channels[size_t(i)].callback = callbacks[i];
    return true;
}

int KLRegionData::findChannelByName(const char* name) const {
    for (int i = countChannels(); i-- > 0;)
        if (strcasecmp(channels[size_t(i)].name, name) == 0) return i;
    return -1;
}

int KLRegionData::findChannelByAlias(int alias) {
    std::shared_lock lock(drawing);
    for (int i = getNumChannels(); i-- > 0;)
        if (channels[size_t(i)].alias == alias) return i;
    return -1;
}

int KLRegionData::findFileAlpha() { return savesAlpha ? findChannelByAlias(channelAlphaElement) : -1; }

int KLRegionData::getChannelInfo(int i, ChannelInfo* info) {
    std::shared_lock lock(drawing);
    if (i < 0 || i >= getNumChannels()) return 0;
    const Channel& channel = channels[size_t(i)];
    *info = {channel.type, channel.name, channel.alias};
    return 1;
}

KLRegionData::Size KLRegionData::getSize() {
    std::shared_lock lock(drawing);
    return {width, height};
}

std::vector<std::string> KLRegionData::getChannelNames() {
    std::shared_lock lock(drawing);
    std::vector<std::string> names;
    for (int i = 0; i < getNumChannels(); i++) names.emplace_back(channels[size_t(i)].name);
    return names;
}

// --- memory

std::byte* KLRegionData::getElement(Channel& channel, int64_t index) {
    return channel.buffer.get() + index * getChannelElementSize(channel.type);
}

// The threads share this work: the elements of a huge image take many gigabytes.
void KLRegionData::clearElements(const Channel& channel, std::byte* elements, int64_t count,
                                 ThreadManager* threads) {
    constexpr int64_t atOnce = 1 << 18;
    const int size = getChannelElementSize(channel.type);
    // Rounded up, the last part taking the rest: 600000 elements make three parts, the third of
    // 75712. Threads may run the same callback's clearBuffer on different parts at once.
    parallelFor(threads, int((count + atOnce - 1) / atOnce), [&](int i) {
        std::byte* part = elements + i * atOnce * size;
        const int64_t partCount = std::min(atOnce, count - i * atOnce);
        std::memset(part, 0, size_t(partCount * size));
        if (channel.callback) channel.callback->clearBuffer(part, int(partCount));
    });
}

void KLRegionData::allocChannelBuffer(int i, ThreadManager* threads) {
    Channel* channel = getChannel(i);
    if (!channel) return;
    // The first buffer after a free fixes the pixel count for the others, so they hold equally
    // many pixels even if the region has shrunk since.
    if (!allocatedPixels) allocatedPixels = getPixelCount();
    if (channel->buffer || channel->flags & channelWithoutPixelBuffer) return;
    auto buffer = std::make_unique_for_overwrite<std::byte[]>(
        size_t(allocatedPixels * getChannelElementSize(channel->type)));
    clearElements(*channel, buffer.get(), allocatedPixels, threads);
    // The buffer is cleared before the lock is taken, so readers under the lock find either none
    // or a finished one. Callers must not hold drawing, or this would wait for itself.
    std::lock_guard lock(drawing);
    channel->buffer = std::move(buffer);
}

void KLRegionData::layOut(const int region[4], const Table<RegionChannelCallback*>& callbacks,
                          bool keepPixels, bool keepsBackdrop, ThreadManager* threads) {
    std::unique_lock lock(drawing);
    // Taken before setRegion overwrites the size. Pixels survive if keepPixels is set, the
    // channels match and the size is equal; the position may differ.
    const bool fits = region[2] - region[0] == width && region[3] - region[1] == height;
    setRegion(region);
    if (!attachCallbacks(callbacks))
        setChannels(callbacks);
    else if (!keepPixels || !fits)
        freeChannelBuffers();
    setBackdrop(keepsBackdrop);
    savesAlpha = keepsBackdrop;
    lock.unlock(); // the buffers of a huge image take seconds: until then others see it black
    allocBuffers(threads);
}

void KLRegionData::allocBuffers(ThreadManager* threads) {
    // Buffers grow but don't shrink: going from 64 by 64 to 32 by 32 pixels keeps room for 4096
    // and the old contents. Freeing resets allocatedPixels to 0, so that allocChannelBuffer takes
    // the new count.
    if (allocatedPixels < getPixelCount()) {
        std::lock_guard lock(drawing);
        freeChannelBuffers();
    }
    for (int i = int(channels.size()); i-- > 0;) allocChannelBuffer(i, threads);
    layOutValues();
}

void KLRegionData::freeChannelBuffers() {
    for (Channel& channel : channels) channel.buffer.reset();
    allocatedPixels = 0;
}

void KLRegionData::clear() {
    freeChannelBuffers();
    pool.freeMem();
    settings = Settings();
    hostName = platform::hostName();
}

// Rebuilds what leads to a fragment's values: the channels that have one, last first, and for each
// alias a chain from aliasHeads through nextWithAlias that ends in -1. If channels 1 and 4 share
// an alias, the head is 4, its next is 1, and the next of 1 is -1. Aliases outside the table share
// chain 0, so being in that chain doesn't tell the alias.
void KLRegionData::layOutValues() {
    valueChannels.clear();
    nextWithAlias.assign(channels.size(), -1);
    std::fill(std::begin(aliasHeads), std::end(aliasHeads), -1);
    valueSize = 0;
    for (int i = 0; i < getNumChannels(); i++) {
        const Channel& channel = channels[size_t(i)];
        if (!channel.valueSize) continue;
        valueSize = channel.valueOffset + channel.valueSize;
        valueChannels.insert(valueChannels.begin(), i);
        int& head = aliasHeads[channel.alias > 0 && channel.alias < aliasCount ? channel.alias : 0];
        nextWithAlias[size_t(i)] = std::exchange(head, i);
    }
    const size_t size = size_t(valueSize);
    bool changed = false;
    for (int p = 0; p < int(std::size(presets)); p++) {
        std::vector<std::byte> values(size);
        for (int i : valueChannels) {
            const Channel& channel = channels[size_t(i)];
            if (channel.callback) channel.callback->initValue(values.data() + channel.valueOffset, p);
        }
        changed |= values != presets[p];
        presets[p] = std::move(values);
    }
    // Equal presets leave the pool alone. Sizes are rounded up to a multiple of 8 bytes: 20
    // becomes 24.
    if (changed) pool.setValueSize((size + 7) & ~size_t(7));
}

void KLRegionData::clearBuffers() {
    std::lock_guard lock(drawing);
    for (Channel& channel : channels)
        if (channel.buffer) clearElements(channel, channel.buffer.get(), getPixelCount());
    resetFragments();
}

// --- pixels

void KLRegionData::getRegion(int out[8]) {
    const int values[] = {x0, y0, x1, y1, width, height};
    std::copy(std::begin(values), std::end(values), out);
}

void KLRegionData::setRegion(const int region[4]) {
    x0 = region[0];
    y0 = region[1];
    x1 = region[2];
    y1 = region[3];
    width = x1 - x0;
    height = y1 - y0;
}

void KLRegionData::storePixel(int x, int y, FragmentList* list) {
    if (!list || !list->getFirst() || x < x0 || x >= x1 || y < y0 || y >= y1) return;
    Fragment *dominant = nullptr, *total = list->getFirst();
    float best = -1e28f, dominantWeight = 0;
    for (Fragment* f = list->getFirst(); f; f = f->next) {
        int tag = f->getTag();
        if (tag == FragmentList::total) total = f;
        if (settings.selectByDepth ? tag < -1 : tag == FragmentList::total || tag == FragmentList::hidden)
            continue;
        float weight = 0, value;
        f->getValue(channelCoverage, &weight);
        value = weight;
        if (settings.selectByDepth) {
            f->getValue(channelDepth, &value);
            // Depth comes multiplied by coverage: 5 at coverage 0.5 is a depth of 10. The largest
            // value wins, and of equal ones the first.
            value /= weight;
        }
        if (value > best) {
            best = value;
            dominant = f;
            dominantWeight = weight;
        }
    }
    int64_t index = (x - x0) + int64_t(y - y0) * width;
    for (int i = int(channels.size()); i-- > 0;) {
        Channel& channel = channels[size_t(i)];
        // Channels flagged to keep no pixels still get the call, with a null element; one that
        // should have a buffer but has none yet is skipped.
        if (!channel.callback || (!channel.buffer && !(channel.flags & channelWithoutPixelBuffer))) continue;
        channel.callback->storePixel(x, y, channel.buffer ? getElement(channel, index) : nullptr, dominant,
                                     total, dominantWeight, i);
    }
}

int KLRegionData::fragmentsDiffer(FragmentList* listA, FragmentList* listB, float scale) {
    Fragment *a = listA->findOrAdd(FragmentList::total), *b = listB->findOrAdd(FragmentList::total);
    if (!a || !b) return 0;
    auto get = [](Fragment* f, int alias, auto value) {
        f->getValue(alias, &value);
        return value;
    };
    if (settings.checkRenderIDs && get(a, channelRenderID, 0) != get(b, channelRenderID, 0)) return 1;
    if (settings.checkNormals) {
        Vector na = get(a, channelNormal, Vector()), nb = get(b, channelNormal, Vector());
        // For unit normals this is 0 for equal directions and 1 from a right angle on. It is
        // compared as a square, so scale acts by its root: at threshold 0.1 and scale 1, normals
        // 60 degrees apart give 0.01 < 0.25 and differ. A normal of length 0 doesn't count.
        float d = 1 - std::clamp(dot(na, nb), 0.0f, 1.0f);
        bool valid = na.lengthSqr() > 0 && nb.lengthSqr() > 0;
        if (valid && settings.normalThreshold * settings.normalThreshold < d * d * scale) return 1;
    }
    return settings.checkDepth &&
           std::abs(get(b, channelDepth, 0.0f) - get(a, channelDepth, 0.0f)) > settings.depthThreshold;
}

int KLRegionData::getPixels(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                            void* buffer, int bgr, int filterCount, PixelFilter** filters) {
    return getPixelsEx(channel, alphaChannel, rect, format, bufferSize, buffer, bgr, filterCount, filters, 1);
}

int KLRegionData::getPixelsEx(int channelIndex, int alphaChannel, const int rect[6], int format,
                              int bufferSize, void* buffer, int bgr, int filterCount, PixelFilter** filters,
                              int filterArgument) {
    std::lock_guard lock(drawing);
    // rect is left, top, right, bottom, width, height; right and bottom are merely checked against
    // the image, while the loops use width and height. Pixels count from the region's own corner,
    // so x0 and y0 play no part.
    const int left = rect[0], top = rect[1], w = rect[4], h = rect[5];
    if (left < 0 || top < 0 || w < 0 || h < 0 || rect[2] > width || rect[3] > height) return 0;
    if (int64_t(left) + w > width || int64_t(top) + h > height) return 0;
    const int pixelSize = getPixelFormatSize(format);
    if (bufferSize < int64_t(pixelSize) * w * h) return 0;
    Channel *channel = getChannel(channelIndex), *alpha = getChannel(alphaChannel);
    if (!channel || !getChannelElementSize(channel->type)) return 0;
    if (channel->flags & channelWithoutPixelBuffer) return 0;
    if (!channel->buffer) { // layOut is still at it
        std::memset(buffer, 0, size_t(pixelSize) * size_t(w) * size_t(h));
        return 1;
    }
    // The loop reads alpha as Color, so a channel with another element size counts as no alpha,
    // and coverage is 1.
    if (alpha && (!alpha->buffer || getChannelElementSize(alpha->type) != sizeof(Color))) alpha = nullptr;

    if (channel->type != channelTypeColor || channel->alias == channelAlphaElement) filterCount = 0;
    const bool isCutOut = alpha && channel->alias == channelRGBColor && hasAlpha(format);
    const Color* backdrop = isCutOut ? getBackdrop() : nullptr;
    auto forEachFilter = [&](auto action) {
        for (int i = 0; i < filterCount; i++)
            if (filters[i]) action(*filters[i]);
    };
    forEachFilter([&](PixelFilter& filter) { filter.begin(filterArgument); });
    uint8_t* out = static_cast<uint8_t*>(buffer);
    for (int y = top; y < top + h; y++)
        for (int x = left; x < left + w; x++, out += pixelSize) {
            int64_t index = int64_t(y) * width + x;
            const void* element = getElement(*channel, index);
            const float coverage = alpha ? alpha->pixels<Color>()[index].intensity() : 1;
            Color filtered;
            if (filterCount || backdrop) {
                filtered = *static_cast<const Color*>(element);
                if (backdrop) filtered -= backdrop[index];
                // A curve, such as that of sRGB, is meant for the colour of what covers a part of the pixel.
                const float share = isCutOut && coverage > 0 ? coverage : 1;
                // The colour is stored times its coverage. At coverage 0.25 a stored 0.2 is
                // divided to 0.8, filtered, and multiplied by 0.25 again; a curve applied to 0.2
                // itself would give soft edges another brightness.
                if (filterCount && share < 1) filtered /= share;
                forEachFilter([&](PixelFilter& filter) { filter.apply(&filtered, 1, filterArgument); });
                if (filterCount && share < 1) filtered *= share;
                element = &filtered;
            }
            PixelSample sample = readElement(channel->type, element, format);
            sample.alpha = coverage;
            writePixel(channel->type, sample, format, bgr, out);
        }
    forEachFilter([&](PixelFilter& filter) { filter.end(filterArgument); });
    return 1;
}

// --- copies

void KLRegionData::copyCutOut(int64_t first, int64_t count, Color* out) const {
    const auto picture = std::ranges::find(channels, channelRGBColor, &Channel::alias);
    if (picture == channels.end() || !picture->buffer) return;
    std::copy_n(picture->pixels<Color>() + first, count, out);
    if (const Color* backdrop = getBackdrop())
        for (int64_t i = 0; i < count; i++) out[i] -= backdrop[first + i];
}

void KLRegionData::copyFrom(const KLRegionData& other) {
    // Shared, as elements are written but no buffer is replaced. other is not locked here, so the
    // caller must keep it from changing.
    std::shared_lock lock(drawing);
    Rect overlap = intersect({x0, y0, x1, y1}, {other.x0, other.y0, other.x1, other.y1});
    if (overlap.empty()) return;
    // Channels pair up by position, and it is the element size that has to agree, not the name or
    // type.
    for (size_t i = std::min(channels.size(), other.channels.size()); i-- > 0;) {
        Channel& to = channels[i];
        const Channel& from = other.channels[i];
        int size = getChannelElementSize(to.type);
        if (!to.buffer || !from.buffer || size != getChannelElementSize(from.type)) continue;
        for (int y = overlap.y0; y < overlap.y1; y++) {
            // Each side counts from its own corner: with this one at 0 to 64 and other at 32 to
            // 96, columns 32 to 63 come from other's 0 to 31.
            int64_t source = (overlap.x0 - other.x0) + int64_t(y - other.y0) * other.width;
            std::memcpy(getElement(to, (overlap.x0 - x0) + int64_t(y - y0) * width),
                        from.buffer.get() + source * size, size_t(overlap.x1 - overlap.x0) * size_t(size));
        }
    }
}

void KLRegionData::copyChannelRect(const void* source, int elementSize, int i, int x, int y, int w, int h) {
    Channel* channel = getChannel(i);
    if (!channel) return;
    // Takes drawing itself if it has to allocate, so the caller must not hold it. The buffer is
    // still null afterwards for a channel flagged channelWithoutPixelBuffer.
    allocChannelBuffer(i);
    Rect part = intersect({x0, y0, x1, y1}, {x, y, x + w, y + h});
    if (!channel->buffer || elementSize != getChannelElementSize(channel->type) || part.empty()) return;
    for (int row = part.y0; row < part.y1; row++) {
        // Source rows are w elements long whatever is cut off: with x 8, w 8 and x0 10, copying
        // starts at element 2 of the row.
        const std::byte* from =
            static_cast<const std::byte*>(source) + (int64_t(row - y) * w + part.x0 - x) * elementSize;
        std::memcpy(getElement(*channel, int64_t(row - y0) * width + part.x0 - x0), from,
                    size_t(part.x1 - part.x0) * size_t(elementSize));
    }
}
