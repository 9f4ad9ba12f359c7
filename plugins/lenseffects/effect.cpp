/*
 * Registers an effect's channels for its result and its mask, and fills the mask while hits are
 * shaded. An effect that is off, or needs no such channel, passes a null list and gets the index
 * -1 instead. registerMask has to run before writeMask, because it decides whether there is a mask
 * at all.
 */
#include "plugins/lenseffects/effect.h"

#include <kelo/shade_data.h>

#include <strings.h>

namespace KUtils {

void findOrAppend(SequenceDataOutputChannels* list, RegionChannelCallback& wanted, RegisteredChannel& place) {
    if (!list) return place.share(-1);
    for (int i = list->channels.count(); i-- > 0;) {
        RegionChannelCallback* other = list->channels[i];
        // Registered before: its place is kept, and no second one is appended.
        if (other == &wanted) return;
        if (other && other->getType() == wanted.getType() && other->getName() &&
            strcasecmp(other->getName(), wanted.getName()) == 0)
            return place.share(i);
    }
    place.append(*list, wanted);
}

void Effect::registerResult(SequenceDataOutputChannels* list) {
    findOrAppend(on && target != imageOnly ? list : nullptr, resultChannel, resultPlace);
}

void Effect::registerMask(SequenceDataOutputChannels* list) {
    masked = on && (mask.byIntensity || mask.byObject || mask.byMaterial);
    findOrAppend(masked ? list : nullptr, maskChannel, maskPlace);
}

void Effect::renderEnd() {
    resultPlace.renderEnd();
    maskPlace.renderEnd();
}

void Effect::writeMask(KeloContext& ctx, Fragment& fragment) const {
    if (!masked) return;
    auto* object = queryInterface<DefaultKeloShadeData>(ctx.shadeData);
    const bool chosen = (mask.byIntensity && ctx.result.color.intensity() > mask.intensity) ||
                        (mask.byObject && (object ? object->getObjectID(ctx) : -1) == mask.objectID) ||
                        (mask.byMaterial && (object ? object->getMaterialValue(ctx) : -1) == mask.materialID);
    const float value = chosen;
    // A 0 is written as well, so that a last surface that is not chosen can replace the mask of
    // those before it.
    fragment.setChannelValue(getMaskChannel(), &value);
}

} // namespace KUtils
