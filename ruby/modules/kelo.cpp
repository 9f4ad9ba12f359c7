// The Ruby module Kelo: native objects for the plug-in's scripts.

#include "host/bitmap_wrapper.h"
#include "ruby/modules/modules.h"
#include "ruby/spawner.h"

using namespace KUtils;

Transform ruby::From<Transform>::convert(VALUE raw) {
    const Value numbers(raw);
    if (!numbers.isExactly(rb_cArray) || numbers.size() != 16)
        raise(rb_eArgError, "expected 16 element transformation as array");
    // Reads three neighbouring numbers. An array that ends in 5, 6, 7, 1 thus gives the offset (5,
    // 6, 7), from elements 12 to 14.
    const auto column = [&](int first) {
        return Vector{numbers[first].as<float>(), numbers[first + 1].as<float>(),
                      numbers[first + 2].as<float>()};
    };
    return {Matrix{column(0), column(4), column(8)}, column(12)};
}

void defineKelo() {
    // Created first, because the calls below add their classes and functions to it.
    const ruby::Module kelo("Kelo");
    defineLists(kelo);
    defineProxyMeshes(kelo);
    defineNodeGraph(kelo);
    defineImages(kelo);
    kelo.function<startSpawner>("launchDRSpawner");
    BitmapWrapper::init();
}
