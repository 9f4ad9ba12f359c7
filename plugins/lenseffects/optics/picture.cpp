#include "plugins/lenseffects/optics/picture.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace KUtils {

namespace {

struct Tap {
    int index;
    float weight;
};

float lanczos(double x) {
    const double angle = std::numbers::pi * std::floor(x * 1000) / 1000;
    return angle == 0 ? 1 : float(std::sin(angle) * std::sin(angle / 3) / (angle * angle / 3));
}

// When `from` samples are resampled to `to`: which of the old ones make the new sample i.
std::vector<Tap> getTaps(int i, int from, int to) {
    if (to >= from) {
        const double position = i == to - 1 ? from - 1 : double(from - 1) / (to - 1) * i;
        const int left = int(position);
        const float share = float(position - left);
        return {{left, 1 - share}, {std::min(left + 1, from - 1), share}};
    }
    const double ratio = double(from) / to, centre = ratio * (i + 0.5);
    const int reach = int(std::ceil(1.5 * ratio));
    std::vector<Tap> taps;
    float sum = 0;
    for (int j = std::max(int(centre) - reach, 0); j <= std::min(int(centre) + reach + 1, from - 1); j++)
        if (const double distance = 2 / ratio * std::abs(j - centre); distance <= 3)
            sum += taps.emplace_back(Tap{j, lanczos(distance)}).weight;
    for (Tap& tap : taps) tap.weight /= sum;
    return taps;
}

// Resamples each row to a new length and writes it as a column. Done twice, this resamples both sides.
Picture resampleRowsAndTurn(const Picture& picture, int length) {
    Picture turned(picture.height, length);
    for (int i = 0; i < length; i++) {
        const std::vector<Tap> taps = getTaps(i, picture.width, length);
        for (int row = 0; row < picture.height; row++)
            for (const Tap& tap : taps) turned.at(row, i) += picture.at(tap.index, row) * tap.weight;
    }
    return turned;
}

} // namespace

Picture resample(const Picture& picture, int width, int height) {
    return resampleRowsAndTurn(resampleRowsAndTurn(picture, width), height);
}

} // namespace KUtils
