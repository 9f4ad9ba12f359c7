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
    for (int i = 0; i < 3; i++) // a matte may be opaque and show the alpha behind it, too
        alpha[i] += std::min(alphaTransparency[i] * behind.alpha[i], std::max(1 - alpha[i], 0.0f));
    alphaTransparency *= behind.alphaTransparency;
}

} // namespace KUtils
