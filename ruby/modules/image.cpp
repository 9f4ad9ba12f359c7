// Kelo::QImage, for swatches and previews, and the preview of an environment map. A pixel is [r, g, b, a].

#include "host/environment_projection.h"
#include "ruby/modules/modules.h"

#include <QImage>

#include <vector>

using namespace KUtils;
using ruby::Value;

namespace {

Value colorToRubyArray(QRgb color) {
    return Value::array({qRed(color), qGreen(color), qBlue(color), qAlpha(color)});
}

QRgb rubyArrayToColor(const Value& rgba) {
    // Both setPixel and setPixels convert through here, so this check covers every pixel that a
    // script hands in.
    if (!rgba.isExactly(rb_cArray) || rgba.size() != 4)
        ruby::raise(rb_eArgError, "expected 4 element array (RGBA)");
    // Components are not clamped: qRgba keeps the low eight bits of each, so 256 becomes 0.
    return qRgba(rgba[0].as<int>(), rgba[1].as<int>(), rgba[2].as<int>(), rgba[3].as<int>());
}

// The image starts out null, with no width or height, until setSize or load gives it some.
Value initialize(ruby::Object<QImage> self) { return self.value; }

void setSize(QImage& image, int width, int height) {
    image = QImage(width, height, QImage::Format_ARGB32);
    // A new QImage has undefined pixels; this makes them transparent black.
    image.fill(0);
}

Value getPixel(QImage& image, int x, int y) { return colorToRubyArray(image.pixel(x, y)); }

// Row by row from the top, so pixel (x, y) is at y * width + x: in an image 3 wide, (1, 2) is
// element 7. setPixels expects the same order.
Value getPixels(QImage& image) {
    if (image.isNull()) return {};
    const Value pixels = Value::array();
    for (int y = 0; y < image.height(); y++)
        for (int x = 0; x < image.width(); x++) pixels.push(getPixel(image, x, y));
    return pixels;
}

bool setPixel(QImage& image, int x, int y, Value rgba) {
    image.setPixel(x, y, rubyArrayToColor(rgba));
    return true;
}

void setPixels(QImage& image, Value pixels) {
    if (!pixels.isExactly(rb_cArray))
        ruby::raise(rb_eArgError, "expected array containing pixel info( 4 element array (RGBA) )");
    // Multiplied as long so that large sizes do not overflow an int. A null image counts 0 pixels
    // and accepts only an empty array.
    if (pixels.size() != long(image.width()) * image.height())
        ruby::raise(rb_eArgError, "number of pixels does not match image size!");
    long next = 0;
    for (int y = 0; y < image.height(); y++)
        for (int x = 0; x < image.width(); x++) setPixel(image, x, y, pixels[next++]);
}

bool load(QImage& image, QString path) {
    // Loaded into a separate image, so that a failure leaves the present one untouched.
    QImage loaded;
    if (!loaded.load(path)) return false;
    // Qt takes a pixel for an index where an image has a palette.
    image = loaded.colorCount() > 0 ? loaded.convertToFormat(QImage::Format_ARGB32) : loaded;
    return true;
}

// Qt picks the file format from the path's suffix.
bool save(QImage& image, QString path) { return image.save(path); }
Value width(QImage& image) { return image.isNull() ? Value() : Value(image.width()); }
Value height(QImage& image) { return image.isNull() ? Value() : Value(image.height()); }

// Clamps to 0..1 and truncates: 0.5 gives 127 and 2.0 gives 255. A NaN fails the comparison and
// gives 0, so it never reaches the conversion to int.
int toByte(float component) { return component > 0 ? int(std::min(component, 1.0f) * 255) : 0; }

Value renderHDR(std::string file, std::string mapping, int width, int height, Transform camera) {
    // Limits the colour buffer to 2 GiB. The product below is taken in 64 bits, so the check
    // itself cannot overflow.
    constexpr int64_t mostPixels = (int64_t(1) << 31) / sizeof(AColor);
    if (width < 1 || height < 1 || int64_t(width) * height > mostPixels) return {};
    std::vector<AColor> colors(size_t(width) * size_t(height));
    // Fills the buffer that the loops below read row by row; if it fails, the script gets nil.
    if (!projectEnvironment(file.c_str(), mapping.c_str(), width, height, camera, colors.data())) return {};
    QImage image(width, height, QImage::Format_ARGB32);
    // QImage reports a failed allocation by being null, not by throwing.
    if (image.isNull()) throw std::bad_alloc();
    const AColor* seen = colors.data();
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++, seen++)
            image.setPixel(x, y,
                           qRgba(toByte(seen->color.r), toByte(seen->color.g), toByte(seen->color.b),
                                 toByte(seen->alpha)));
    return ruby::Wrapped<QImage>::make(std::move(image));
}

} // namespace

void defineImages(const ruby::Module& kelo) {
    ruby::Class<QImage>(kelo, "QImage")
        .method<initialize>("initialize")
        .method<setSize>("setSize")
        .method<getPixel>("getPixel")
        .method<getPixels>("getPixels")
        .method<setPixel>("setPixel")
        .method<setPixels>("setPixels")
        .method<load>("load")
        .method<save>("save")
        .method<width>("width")
        .method<height>("height");
    kelo.function<renderHDR>("renderHDR");
}
