/*
 * Carries samples into pixels: a pool hands out cleared fragments, a pixel's list finds them by
 * tag, and fragments are layered or summed, then scaled and colour-mapped. Each fragment holds
 * fixed values itself, while its channel values lie in a buffer owned by its pool block, at
 * offsets kept by the region. The pool's value size is the stride of that buffer, so it has to
 * agree with the region's. A fragment remembers in preset which preset its channel values still
 * equal, and code that may change them has to set it to -1.
 */
#include "imageio/region/region_data.h"
#include "sdk/types/value_functions.h"

#include <kelo/image_sampling.h>

#include <cstring>
#include <new>

using namespace KUtils;

namespace {

Color lesser(const Color& a, const Color& b) {
    return {std::min(a.r, b.r), std::min(a.g, b.g), std::min(a.b, b.b)};
}

} // namespace

// Dividing by coverage before mapping matters because a mapper need not be linear: 0.2 at coverage
// 0.5 is mapped as 0.4 and the result halved. Components with almost no coverage skip both steps,
// which avoids dividing by zero.
Color mapCovered(KeloColorMapper& mapper, Color c, const Color& coverage, double x, double y) {
    for (int i = 0; i < 3; i++)
        if (std::abs(coverage[i]) > 1e-12f) c[i] /= coverage[i];
    Color mapped = *mapper.map(&mapped, c, x, y);
    for (int i = 0; i < 3; i++)
        if (std::abs(coverage[i]) > 1e-12f) mapped[i] *= coverage[i];
    return mapped;
}

Color mapBackdrop(KeloColorMapper& mapper, const Color& shown, const Color& mapped, const Color& backdrop,
                  const Color& alpha, double x, double y) {
    // Behind full alpha, a default backdrop stays as it is and the second mapping is saved.
    if (backdrop == Color() && alpha.minComponentValue() > 1 - 1e-6f) return backdrop;
    // With a mapper that squares, shown 0.6, backdrop 0.4 and alpha 0.5 give mapped 0.36. The
    // covering part is 0.2 / 0.5 = 0.4, squared 0.16, times 0.5 = 0.08, which leaves a backdrop of
    // 0.28.
    return mapped - mapCovered(mapper, shown - backdrop, alpha, x, y);
}

// Hands the action the offset as well as the pointer, so that add can find the same value in
// another fragment.
template<class Action> void KLFragment::forEachValue(Action action) {
    for (int i : region->valueChannels) {
        KLRegionData::Channel& channel = region->channels[size_t(i)];
        if (channel.callback) action(*channel.callback, values + channel.valueOffset, channel.valueOffset);
    }
}

// Null for an unknown channel, one without a value, or one whose value would reach past the
// region's value size.
void* KLFragment::valueOf(int i) {
    KLRegionData::Channel* channel = region->getChannel(i);
    if (!channel || !channel->valueSize) return nullptr;
    return channel->valueOffset + channel->valueSize <= region->valueSize ? values + channel->valueOffset
                                                                          : nullptr;
}

// Pointers lead into this fragment, so writing through them changes it. Other aliases give null
// and size 0, which callers use as the test.
KLFragment::FixedValue KLFragment::getFixed(int alias) {
    switch (alias) {
    case channelColor:
        return {&color, sizeof color};
    case channelAlpha:
        return {&alpha, sizeof alpha};
    case channelTransparency:
        return {&transparency, sizeof transparency};
    case channelBackgroundColor:
        return {&background, sizeof background};
    case channelDepth:
        return {&depth, sizeof depth};
    case channelRenderID:
        return {&renderID, sizeof renderID};
    case channelNormal:
        return {&normal, sizeof normal};
    case channelAlphaTransparency:
        return {&alphaTransparency, sizeof alphaTransparency};
    case channelCoverage:
        return {&weight, sizeof weight};
    case channelBackdrop:
        return {&backdrop, sizeof backdrop};
    }
    return {nullptr, 0};
}

void KLFragment::add(Fragment* fragment, const Color& w, int mode) {
    KLFragment& other = *static_cast<KLFragment*>(fragment);
    // Offsets mean the same in both fragments only if their regions have equal value sizes;
    // otherwise just the fixed values are merged. This comes before hasGeometry is set, as the
    // callbacks are told whether an earlier contributor exists.
    if (region->valueSize == other.region->valueSize)
        forEachValue([&](RegionChannelCallback& callback, void* value, int offset) {
            callback.mergeValue(value, other.values + offset, w, hasGeometry, mode);
        });
    preset = -1;

    if (mode != mergeSamples) {
        // This fragment lies in front, so the other is dimmed by the transparency gathered so far.
        // That is why the products at the end come last: with transparency 0.5, another's colour
        // 0.8 adds 0.4, and its transparency 0.4 then leaves 0.2.
        color += transparency * other.color;
        background += transparency * other.background;
        alpha += alphaTransparency * other.alpha;
        transparency *= other.transparency;
        alphaTransparency *= other.alphaTransparency;
        // Only mergeLayers takes over geometry, and only from the first contributor, so the
        // nearest layer keeps its render id, normal and depth.
        if (mode != mergeLayers || hasGeometry) return;
        renderID = other.renderID;
        normal = other.normal;
        depth = other.depth;
        weight = other.weight;
    } else {
        color += other.color * w;
        background += other.background * w;
        alpha += other.alpha * w;
        transparency += other.transparency * w;
        alphaTransparency += other.alphaTransparency * w;
        backdrop += other.backdrop * w;
        // Ids cannot be averaged, so the first sample's stays. Normal and depth become weighted
        // sums, and normal is not brought back to unit length here.
        if (!hasGeometry) renderID = other.renderID;
        float m = w.intensity();
        normal += other.normal * m;
        depth += other.depth * m;
        weight += other.weight * m;
    }
    hasGeometry = true;
}

// The render id and hasGeometry stay as they are, since neither is a quantity that can be scaled.
void KLFragment::scale(const Color& w, int mode) {
    forEachValue(
        [&](RegionChannelCallback& callback, void* value, int) { callback.scaleValue(value, w, mode); });
    preset = -1;
    for (Color* c : {&color, &background, &alpha, &transparency, &alphaTransparency, &backdrop}) *c *= w;
    float m = w.intensity();
    normal *= m;
    depth *= m;
    weight *= m;
}

// Background, alpha and the transparencies are kept; only the colour, backdrop, weight and channel
// values change.
void KLFragment::setColor(const Color& c) {
    forEachValue(
        [&](RegionChannelCallback& callback, void* value, int) { callback.setColorValue(value, c); });
    preset = -1;
    color = c;
    backdrop.makeZero();
    weight = 1;
}

// Leaves out untouched if the channel has no value here.
void KLFragment::copyChannelValue(int channel, void* out) {
    if (void* value = valueOf(channel))
        std::memcpy(out, value, size_t(region->channels[size_t(channel)].valueSize));
}

void KLFragment::setChannelValue(int i, const void* source) {
    KLRegionData::Channel* channel = region->getChannel(i);
    if (!channel) return;
    // Render id and depth live in the fixed values, so a channel with one of these aliases is
    // written there instead of in the buffer.
    if (channel->alias == channelRenderID || channel->alias == channelDepth) {
        FixedValue fixed = getFixed(channel->alias);
        std::memcpy(fixed.value, source, fixed.size);
    } else if (void* value = valueOf(i); value && channel->callback) {
        channel->callback->copyValue(value, source);
    }
    preset = -1;
}

void* KLFragment::getChannelValuePtr(int channel) {
    // The caller may write through the pointer, so the values can no longer be taken for those of
    // a preset.
    preset = -1;
    return valueOf(channel);
}

// Knows only the fixed values: for another alias it returns 0 and leaves out as it was.
int KLFragment::getValue(int alias, void* out) {
    FixedValue fixed = getFixed(alias);
    if (fixed.value) std::memcpy(out, fixed.value, fixed.size);
    return fixed.value != nullptr;
}

void KLFragment::setValue(int alias, const void* source) {
    if (alias <= channelBackdrop) {
        // Colours, vectors and single numbers: copies of a known size need no call.
        const FixedValue fixed = getFixed(alias);
        // An alias without a fixed value has size 0, so neither copy runs and the null pointer is
        // not used.
        if (fixed.size == sizeof(Color)) std::memcpy(fixed.value, source, sizeof(Color));
        if (fixed.size == sizeof(float)) std::memcpy(fixed.value, source, sizeof(float));
    }
    // Every channel with this alias gets the value, and the chain is filtered because the alias of
    // each entry is compared again.
    for (int i = region->getFirstWithAlias(alias); i >= 0; i = region->nextWithAlias[size_t(i)]) {
        KLRegionData::Channel& channel = region->channels[size_t(i)];
        if (channel.alias != alias) continue;
        if (channel.callback) channel.callback->copyValue(values + channel.valueOffset, source);
        preset = -1;
    }
}

// A fixed value leaves preset alone, as preset speaks only for the channel values. Otherwise the
// first channel with the alias is used.
void* KLFragment::getValuePtr(int alias) {
    if (alias >= channelColor && alias <= channelBackdrop) return getFixed(alias).value;
    for (int i = region->getFirstWithAlias(alias); i >= 0; i = region->nextWithAlias[size_t(i)])
        if (region->channels[size_t(i)].alias == alias) return getChannelValuePtr(i);
    return nullptr;
}

void KLFragment::reset(int p) {
    bool known = p >= 0 && p < int(std::size(region->presets));
    // Refilling is skipped if the values still equal the wanted preset. An unknown preset is
    // always initialised by the callbacks.
    if (preset != p || !known) {
        if (known)
            std::copy(region->presets[p].begin(), region->presets[p].end(), values);
        else
            forEachValue(
                [&](RegionChannelCallback& callback, void* value, int) { callback.initValue(value, p); });
    }
    preset = known ? p : -1;
    hasGeometry = false;
    color.makeZero();
    alpha.makeZero();
    background.makeZero();
    backdrop.makeZero();
    // Preset 0 is all zero, ready for summing samples. Others start fully transparent, so that the
    // first layer added comes through undimmed.
    transparency = alphaTransparency = Color(p ? 1.0f : 0.0f);
    renderID = -1;
    normal.makeZero();
    depth = p ? -unlimited : 0;
    weight = p ? 1 : 0;
}

void KLFragment::mapColor(KeloColorMapper* mapper, int mode, double x, double y) {
    forEachValue([&](RegionChannelCallback& callback, void* value, int) {
        callback.mapColorValue(value, this, mapper, mode, x, y);
    });
    preset = -1;
    // Without a mapper the channels have still been called, but the fixed values stay.
    if (!mapper) return;
    bool mapsBackground = mapper->mapsBackground();
    // Files have one alpha for all colours, also where a coloured pane lets more of one through.
    const Color covered(alpha.intensity());
    // The pixel shows colour plus background, so both are mapped as one sum. Background is then
    // cleared, or it would be counted twice.
    if (mapsBackground && mode != mergeLayers) {
        const Color sum = color + background;
        color = *mapper->map(&color, sum, x, y);
        background.makeZero();
        backdrop = mapBackdrop(*mapper, sum, color, backdrop, covered, x, y);
        return;
    }
    const Color seenThrough = clamp(transparency, 0, 1), opacity = seenThrough.whiteComplement();
    // Clear panes and mirrors show some of the backdrop in the colour. Surfaces that count as more opaque
    // than they look keep some of the background as their own.
    const Color behind = lesser(backdrop, background), own = background - behind, inColor = backdrop - behind;
    // The unmapped colour is kept because mapBackdrop needs it beside the mapped one.
    const Color lit = color, coloured = lesser(covered, Color(opacity.intensity()));
    color = mapCovered(*mapper, color, opacity, x, y);
    if (mapsBackground) background = mapCovered(*mapper, background, seenThrough, x, y);
    backdrop = background - own + mapBackdrop(*mapper, lit, color, inColor, coloured, x, y);
}

void KLFragment::getSampleValue(float out[4]) {
    for (int i = 0; i < 3; i++) out[i] = color[i] + background[i];
    out[3] = alpha.intensity();
    forEachValue([&](RegionChannelCallback& callback, void* value, int) {
        // Channel values raise the fourth number too, so samples that differ only in a channel can
        // still be told apart.
        out[3] += callback.getValueColor(value).color.maxComponentValue();
    });
}

// Given-back fragments are used first, then the unused ones of the blocks, and only then is a new
// block allocated. After a rewind the same blocks serve again.
KLFragment* FragmentPool::take() {
    KLFragment* fragment = static_cast<KLFragment*>(freeList);
    if (fragment) {
        freeList = fragment->next;
    } else {
        if (used == blocks.size() * blockSize) {
            Block block;
            block.fragments.reset(new (std::nothrow) KLFragment[blockSize]);
            if (!block.fragments) throw "[_SequenceBlock] Could not allocate memory";
            // The fragments point into heap arrays that stay in place when the block is moved into
            // the vector.
            attachValues(block);
            blocks.push_back(std::move(block));
        }
        // With 2500 used, the next is number 500 of block 2, counted from 0.
        fragment = &blocks[used / blockSize].fragments[used % blockSize];
        used++;
    }
    fragment->next = nullptr;
    fragment->tag = 0;
    fragment->reset(0);
    return fragment;
}

// The fragment is cleared only when taken again. Its next now links the free list, so it must be
// out of its pixel's list and be given back just once.
void FragmentPool::give(KLFragment* fragment) {
    if (!fragment) return;
    fragment->next = freeList;
    freeList = fragment;
}

// Pointers to channel values obtained earlier become invalid, as each block gets a new buffer.
// Fixed values survive.
void FragmentPool::setValueSize(size_t size) {
    valueSize = size;
    for (Block& block : blocks) attachValues(block);
}

void FragmentPool::attachValues(Block& block) {
    block.values = std::make_unique<std::byte[]>(blockSize * valueSize);
    for (size_t i = 0; i < blockSize; i++) {
        block.fragments[i].region = region;
        block.fragments[i].values = block.values.get() + i * valueSize;
        // The new buffer holds no preset yet, so the next reset has to fill it.
        block.fragments[i].preset = -1;
    }
}

// Keeps a pointer to the link rather than the fragment, so a new one can be hung on the end.
// Fragments thus stay in the order in which their tags first came, and a failed request leaves the
// list intact.
Fragment* FragmentList::findOrAdd(int tag) {
    Fragment** end = &first;
    for (; *end; end = &(*end)->next)
        if ((*end)->getTag() == tag) return *end;
    *end = manager ? manager->newFragment() : nullptr;
    if (*end) (*end)->setTag(tag);
    return *end;
}

// Merges fragments of equal tag, so the total adds to the total and each object to itself; the
// other list is only read.
void FragmentList::addList(const FragmentList& other, float weight) {
    for (Fragment* f = other.first; f; f = f->next)
        if (Fragment* mine = findOrAdd(f->getTag())) mine->add(f, Color(weight), mergeSamples);
}

void FragmentList::scaleAll(float weight) {
    for (Fragment* f = first; f; f = f->next) f->scale(Color(weight), mergeSamples);
}

void FragmentList::setColorAll(const Color& color) {
    for (Fragment* f = first; f; f = f->next) f->setColor(color);
}

void FragmentList::mapColorAll(KeloColorMapper* mapper, int mode, double x, double y) {
    for (Fragment* f = first; f; f = f->next) f->mapColor(mapper, mode, x, y);
}

void FragmentList::releaseAll() {
    while (manager && first) {
        Fragment* fragment = first;
        // The list moves on before the fragment is handed back, because next may then be
        // overwritten, as give does.
        first = fragment->next;
        manager->deleteFragment(fragment);
    }
}
