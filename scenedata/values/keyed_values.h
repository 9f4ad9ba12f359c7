#pragma once

// Values that change over time and are stored with their keys.

#include "scenedata/values/xml_serializable.h"
#include "sdk/archive/quick_archive.h"

#include <map>

namespace OrlKeloCore {

// A value with its keys, at first one at time 0: zero, or the identity. Times closer than 1e-12 are the same
// key.
template<class T> class KeyedValue : public OrlithSerializable, public OrlithXMLSerializable {
public:
    using Value = T;

    explicit KeyedValue(bool interpolate = true); // transforms are always interpolated

    bool serialize(QuickArchive&) override;
    bool deserialize(QuickArchive&) override;
    bool readKeys(QuickArchive&); // reads a record without its version word, and adds its keys

    T evaluate(double time) const; // outside the keys: the value of the first or the last one
    void setKey(const T& value, double time);
    int getNumKeys() const { return int(keys.size()); }
    double getKeyTime(int index) const; // NaN if there is no such key
    void clear();
    bool interpolates() const { return interpolate; }

    bool operator==(const KeyedValue& other) const {
        return keys == other.keys && interpolate == other.interpolate;
    }

private:
    std::map<double, T> keys;
    bool interpolate;
};

using AnimatedTransform = KeyedValue<KUtils::Transform>;
using AnimatedReal = KeyedValue<float>;
using AnimatedInt = KeyedValue<int32_t>;

} // namespace OrlKeloCore
