/*
 * Stores values in a map ordered by time and finds the one for a given time between its
 * neighbours. Setting and evaluating search in the same way, so both agree on which times are
 * equal. A stored record is read back key by key through setKey, which keeps that rule for files
 * too.
 */
#include "scenedata/values/keyed_values.h"

#include "sdk/params/animated_params.h"

#include <cmath>
#include <limits>

namespace OrlKeloCore {

namespace {

constexpr double sameTime = 1e-12;

template<class T> constexpr bool isTransform = std::is_same_v<T, KUtils::Transform>;
template<class T> constexpr T restValue{};
template<> constexpr KUtils::Transform restValue<KUtils::Transform> = KUtils::Transform::identity();

// Starts a little early to catch a key just before `time`: for 1 + 5e-13 it still finds the key at
// 1.
template<class Keys> auto firstKeyFrom(Keys& keys, double time) { return keys.lower_bound(time - sameTime); }

// The first comparison is needed for equal infinities, whose difference is NaN.
bool isSameTime(double a, double b) { return a == b || std::abs(a - b) < sameTime; }

} // namespace

template<class T> KeyedValue<T>::KeyedValue(bool interpolate) : interpolate(interpolate || isTransform<T>) {
    clear();
}

template<class T> void KeyedValue<T>::clear() { keys = {{0.0, restValue<T>}}; }

template<class T> void KeyedValue<T>::setKey(const T& value, double time) {
    const auto next = firstKeyFrom(keys, time);
    // A key that is close enough keeps its own time and gets the new value.
    keys[next != keys.end() && isSameTime(next->first, time) ? next->first : time] = value;
}

template<class T> T KeyedValue<T>::evaluate(double time) const {
    // A transform read from a record with no keys has none.
    if (keys.empty()) return restValue<T>;
    const auto next = firstKeyFrom(keys, time);
    if (next == keys.end()) return keys.rbegin()->second;
    if (next == keys.begin() || isSameTime(next->first, time)) return next->second;

    const auto previous = std::prev(next);
    if (!interpolate) return previous->second;
    // Between keys at 0 and 2, time 0.5 gives 0.25. The map holds no equal times, so the divisor
    // is above 0.
    const double share = (time - previous->first) / (next->first - previous->first);
    return KUtils::DefaultInterpolater<T>()(share, previous->second, next->second);
}

template<class T> double KeyedValue<T>::getKeyTime(int index) const {
    if (index < 0 || index >= getNumKeys()) return std::numeric_limits<double>::quiet_NaN();
    return std::next(keys.begin(), index)->first;
}

template<class T> bool KeyedValue<T>::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(1));
    archive.writeUInt(uint32_t(keys.size()));
    archive.writeUInt(sizeof(double));
    // Transforms store no flag; readKeys must skip it for the same types.
    if (!isTransform<T>) archive.writeByte(interpolate);
    for (const auto& [time, value] : keys) {
        archive.writeDouble(time);
        archive.put(value);
    }
    return true;
}

template<class T> bool KeyedValue<T>::deserialize(QuickArchive& archive) {
    clear();
    if (archive.take<uint32_t>() != versionWord(1)) return false;
    if (isTransform<T>) keys.clear(); // a number keeps its key at time 0 beside those that are read
    // After a failure, the keys read so far stay; a transform left with none gets its identity
    // back.
    if (readKeys(archive)) return true;
    if (keys.empty()) clear();
    return false;
}

template<class T> bool KeyedValue<T>::readKeys(QuickArchive& archive) {
    const auto count = archive.take<uint32_t>();
    if (archive.take<uint32_t>() != sizeof(double)) return false;
    if (!isTransform<T>) archive.readByte(interpolate);
    // Stops a false count before the loop: 10 float keys need 10 * (8 + 4) = 120 bytes.
    if (archive.ranOut() || count * (sizeof(double) + sizeof(T)) > archive.bytesLeft()) return false;

    for (uint32_t i = 0; i < count; i++) {
        const auto time = archive.take<double>();
        if (!std::isfinite(time)) return false; // NaN and infinity have no place in the order of keys
        setKey(archive.take<T>(), time);
    }
    return true;
}

// The members are defined here and not in the header, so other types would not link.
template class KeyedValue<KUtils::Transform>;
template class KeyedValue<float>;
template class KeyedValue<int32_t>;

} // namespace OrlKeloCore
