/*
 * Evaluates animated parameters by finding the key frames around a time and mixing their values.
 * The constructor sorts the frames once, and find relies on that order for its binary searches.
 * Blended reads take both neighbours and the fraction from find, while reads that jump use the
 * earlier neighbour alone. newKeyedParam picks the class: single values of suitable types also
 * become textures, whose bounds come from the key frames.
 */
#include "core/params/keyed_params.h"

namespace KUtils {

namespace {

// The sort is stable, so frames with equal times keep the order in which they were given. With a
// at 0 and b, then c, at 1, time 0.5 lies between a and b, while time 1 gives c.
std::vector<KeyFrame> sortedByTime(std::vector<KeyFrame> frames) {
    std::ranges::stable_sort(frames, {}, &KeyFrame::time);
    return frames;
}

// Fraction 0 gives a and 1 gives b. The overload below is preferred for transforms and blends
// matrix and offset separately, the offset in double.
template<class T> T between(const T& a, const T& b, float f) { return a * (1 - f) + b * f; }
TraceTransform between(const TraceTransform& a, const TraceTransform& b, float f) {
    return {between(a.m, b.m, f), a.offs * (1.0 - f) + b.offs * double(f)};
}

template<class T> class KeyedTexture : public WithInterfaces<KeyedParam, ParamTexture<KeyedTexture<T>, T>> {
public:
    using WithInterfaces<KeyedParam, ParamTexture<KeyedTexture<T>, T>>::WithInterfaces;
    static double timeOf(KeloContext& context) { return rayTime(context); }

    // The bounds of all key frames together. Not marked as overrides: only float and colour textures have
    // bounds.
    virtual void getTexFloatBounds(float& min, float& max) {
        min = max = float(this->getDouble(0, this->frames[0].time));
        for (const KeyFrame& frame : this->frames) {
            float value = float(this->getDouble(0, frame.time));
            min = std::min(min, value);
            max = std::max(max, value);
        }
    }
    virtual void getTexColorBounds(AColor& min, AColor& max) {
        min = max = this->getAColor(0, this->frames[0].time);
        for (const KeyFrame& frame : this->frames) {
            AColor value = this->getAColor(0, frame.time);
            // Channels are compared one by one, so the resulting bounds may be colours that no
            // frame has.
            for (int i = 0; i < 3; i++) {
                min.color[i] = std::min(min.color[i], value.color[i]);
                max.color[i] = std::max(max.color[i], value.color[i]);
            }
            min.alpha = std::min(min.alpha, value.alpha);
            max.alpha = std::max(max.alpha, value.alpha);
        }
    }
};

} // namespace

bool blends(KeloParameterType type) {
    // The empty function does nothing: withValueType is called just to learn whether the type has
    // a value type.
    return type != paramtype_int && type != paramtype_bool && withValueType(type, []<class T>() {}) &&
           type != paramtype_string && type != paramtype_object;
}

KeyedParam::KeyedParam(const char* name, std::vector<KeyFrame> frames)
    : WithInterfaces(name), frames(sortedByTime(std::move(frames))) {}

int KeyedParam::isIncremental() { return blends(getType(0, frames[0].time)); }

ListHandle KeyedParam::openList(int i) {
    ListHandle list = nullptr;
    // Every frame is opened because a blended read asks two of them. closeList has to reach the
    // same frames, as a nested list counts how often it was opened.
    for (const KeyFrame& frame : frames) list = frame.value->openList(i);
    return list;
}

void KeyedParam::closeList(ListHandle list) {
    for (const KeyFrame& frame : frames) frame.value->closeList(list);
}

PluginBase* KeyedParam::getObject(int i, double t, const char** output) {
    KeloPluginParameter& value = at(t);
    PluginBase* object = value.getObject(i, t, output);
    // A constant answers that it is its own texture: here this parameter is. One in a list gives null, and
    // whoever reads the list as textures makes a constant of the blended value.
    if (object == &value) return this;
    return blends(value.getType(i, t)) ? nullptr : object;
}

KeyedParam::Place KeyedParam::find(double time) const {
    const auto atOrAfter = std::ranges::lower_bound(frames, time, {}, &KeyFrame::time);
    // A time just below a key frame counts as that frame. Otherwise values that jump would still
    // show the previous frame there.
    if (atOrAfter != frames.end() && atOrAfter->time <= time + keyTolerance) time = atOrAfter->time;
    auto next = std::ranges::upper_bound(frames, time, {}, &KeyFrame::time);
    // Before the first frame and after the last, the nearest frame holds. Fraction 0 tells the
    // callers that there is nothing to blend.
    if (next == frames.begin()) return {*next->value, *next->value, 0};
    auto previous = std::prev(next);
    if (next == frames.end() || previous->time >= time) return {*previous->value, *previous->value, 0};
    // Here previous->time < time < next->time, so the divisor is above zero. With keys at 0 and 4,
    // time 1 gives 0.25, and values 10 and 20 blend to 12.5.
    return {*previous->value, *next->value, float((time - previous->time) / (next->time - previous->time))};
}

template<class T> T KeyedParam::blend(int i, double time) const {
    auto [before, after, fraction] = find(time);
    T value = valueOf<T>(before, i, time);
    // The later frame is read as a T only if it can be mixed with the earlier one: a list of
    // another length or an object there makes the value jump.
    const bool jumps = fraction == 0 || !blends(before.getType(i, time)) ||
                       before.getCount(time) != after.getCount(time) ||
                       after.getType(i, time) == paramtype_object;
    return jumps ? value : between(value, valueOf<T>(after, i, time), fraction);
}

template<class T>
RefList<T> KeyedParam::blendList(RefList<T> (KeloPluginParameter::*get)(double), double time) const {
    auto [before, after, fraction] = find(time);
    RefList<T> a = (before.*get)(time), b = (after.*get)(time);
    // Lists of unequal length have no matching elements, so the earlier one holds until the next
    // key. {1, 2} and {3, 6} halfway give {2, 4}.
    if (fraction == 0 || a.count() != b.count() || a.count() == 0) return a;
    RefList<T> result;
    result.alloc(a.count());
    for (int i = 0; i < a.count(); i++) result[i] = between(a[i], b[i], fraction);
    return result;
}

ParamPtr newKeyedParam(const char* name, std::vector<KeyFrame> frames) {
    ParamPtr result;
    // This is the first frame as given, not the earliest, since sorting happens in the
    // constructor. The vector must not be empty.
    KeloPluginParameter& first = *frames[0].value;
    if (first.getCount(0) == -1)
        withValueType(first.getType(0, 0), [&]<class T>() {
            // frames is moved at most once: if it is moved here, result is set and the fallback
            // below is skipped.
            if constexpr (!std::is_same_v<T, CharString> && !std::is_same_v<T, PluginReference>)
                result = std::make_unique<KeyedTexture<T>>(name, std::move(frames));
        });
    if (!result) result = std::make_unique<KeyedParam>(name, std::move(frames));
    return result;
}

} // namespace KUtils
