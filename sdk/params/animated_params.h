#pragma once

// Values that move: key frames over time, and the parameters that hand them to a plug-in. As a texture they
// follow the time of the ray that asks.

#include "sdk/params/param_texture.h"
#include "sdk/params/param_values.h"

#include <iterator>
#include <map>
#include <stdexcept>
#include <vector>

namespace KUtils {

template<class T> struct DefaultInterpolater {
    T operator()(double f, const T& a, const T& b) const { return T((1 - f) * a + f * b); }
};
template<> struct DefaultInterpolater<Transform> {
    Transform operator()(double f, Transform a, Transform b) const {
        return (a *= float(1 - f)) += (b *= float(f));
    }
};

// A key frame counts from this many seconds before its time: scripts add up the times of frames, and people
// round them. Frame 8 at 30 frames a second comes before 0.266667.
constexpr double keyTolerance = 1e-6;

template<class T, class Interpolater = DefaultInterpolater<T>> class AnimatedValue {
public:
    using Value = T;

    // Incremental values blend from one key frame to the next, others jump.
    explicit AnimatedValue(bool incremental) : incremental(incremental) {}
    AnimatedValue(const AnimatedValue&) = default;
    AnimatedValue& operator=(const AnimatedValue&) = default;
    virtual ~AnimatedValue() = default;

    void SetValue(const T& value, double time) { keyFrames.insert_or_assign(time, value); }

    T GetValue(double time) const {
        if (keyFrames.empty())
            throw std::runtime_error(
                "[AnimatedValue::GetValue] - Exception: no key frames given... no value to return");
        auto next = keyFrames.lower_bound(time);
        const bool isKey = next != keyFrames.end() && next->first <= time + keyTolerance;
        if (isKey || next == keyFrames.begin()) return next->second;
        auto previous = std::prev(next);
        if (next == keyFrames.end() || !incremental) return previous->second;
        double f = (time - previous->first) / (next->first - previous->first);
        return Interpolater()(f, previous->second, next->second);
    }

    const std::map<double, T>& getKeyFrames() const { return keyFrames; }
    bool isIncremental() const { return incremental; }

private:
    std::map<double, T> keyFrames;
    bool incremental;
};

using AnimatedInteger = AnimatedValue<int>;
using AnimatedFloat = AnimatedValue<float>;
using AnimatedTransform = AnimatedValue<Transform>;

// Key frames under a parameter's name. On its own it has no owner and gives no values.
template<class Animated>
class BaseAnimatedParamInterface : public KeloPluginParameter, public MyInterpolatingInterface {
public:
    BaseAnimatedParamInterface(const char* name, const Animated& animated) : animated(animated), name(name) {
        for (const auto& [time, value] : animated.getKeyFrames()) times.push_back(time);
    }

    const char* getName() override { return name.c_str(); }
    int getNumKeyFrames() override { return int(times.size()); }
    double getKeyFrameTime(int i) override { // -1 outside
        return i >= 0 && size_t(i) < times.size() ? times[size_t(i)] : -1;
    }
    int isIncremental() override { return animated.isIncremental(); }

protected:
    const Animated animated;

private:
    CharString name;
    std::vector<double> times; // of the key frames, which a map finds by their times, but not by their number
};

using AnimatedIntParam = BaseAnimatedParamInterface<AnimatedInteger>;
using AnimatedFloatParam = BaseAnimatedParamInterface<AnimatedFloat>;
using AnimatedTransformParam = BaseAnimatedParamInterface<AnimatedTransform>;

// The ray's time within the motion interval of the frame that is being rendered, which the core knows.
double rayTime(KeloContext& context);

template<class Self, class Animated, class Shown = typename Animated::Value>
class AnimatedTextureParam
    : public WithInterfaces<BaseAnimatedParamInterface<Animated>, ParamTexture<Self, Shown>> {
    using Base = WithInterfaces<BaseAnimatedParamInterface<Animated>, ParamTexture<Self, Shown>>;

public:
    using Base::Base;
    PluginInterface* newInterface(InterfaceID id) override {
        return id == MyInterpolatingInterface::ID ? static_cast<MyInterpolatingInterface*>(this)
                                                  : Base::newInterface(id);
    }
    KeloParameterType getType(int, double) override { return paramTypeOf<Shown>; }
    PluginBase* getObject(int, double, const char**) override { return this; }
    static double timeOf(KeloContext& context) { return rayTime(context); }
};

class DefAnimatedIntParam : public AnimatedTextureParam<DefAnimatedIntParam, AnimatedInteger> {
public:
    using AnimatedTextureParam::AnimatedTextureParam;
    int getInt(int, double time) override { return animated.GetValue(time); }
    float getFloat(int, double time) override { return float(animated.GetValue(time)); }
    int getBool(int, double time) override { return animated.GetValue(time); }
};

class DefAnimatedFloatParam : public AnimatedTextureParam<DefAnimatedFloatParam, AnimatedFloat> {
public:
    DefAnimatedFloatParam(const char* name, const AnimatedFloat& animated)
        : AnimatedTextureParam(name, animated) {
        for (auto [time, value] : animated.getKeyFrames()) {
            lowest = std::min(lowest, value);
            highest = std::max(highest, value);
        }
    }
    int getInt(int, double time) override { return int(animated.GetValue(time)); }
    float getFloat(int, double time) override { return animated.GetValue(time); }
    int getBool(int, double time) override { return std::abs(animated.GetValue(time)) >= 1e-12f; }
    void getTexFloatBounds(float& min, float& max) override {
        min = lowest;
        max = highest;
    }

private:
    float lowest = 1e6f, highest = -1e6f;
};

class DefAnimatedTransformParam
    : public AnimatedTextureParam<DefAnimatedTransformParam, AnimatedTransform, TraceTransform> {
public:
    using AnimatedTextureParam::AnimatedTextureParam;
    TraceTransform getTransform(int, double time) override { return TraceTransform(animated.GetValue(time)); }
};

} // namespace KUtils
