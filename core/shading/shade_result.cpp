// What a ray brings back, and how it joins with what lies behind.

#include <kelo/context.h>
#include <kelo/fragment.h>

namespace KUtils {

void ShadeResult::clear() {
    if (fragmentManager && fragment) fragmentManager->deleteFragment(fragment);
    *this = ShadeResult();
}

void ShadeResult::scale(const Color& k) {
    color *= k;
    transparency *= k;
    alpha *= k;
    alphaTransparency *= k;
    backdrop *= k;
    if (fragment) fragment->scale(k, mergeLayers);
}

void ShadeResult::composite(const ShadeResult& behind) {
    if (fragment && behind.fragment && fragment != behind.fragment) {
        fragment->setValue(channelTransparency, &transparency);
        fragment->add(behind.fragment, transparency, mergeLayers);
    }
    color += transparency * behind.color;
    backdrop += transparency * behind.backdrop;
    transparency *= behind.transparency;
    alpha += alphaTransparency * behind.alpha;
    alphaTransparency *= behind.alphaTransparency;
}

} // namespace KUtils
