#pragma once

// What parameters of every kind share: their name, the conversions between kinds of value, and the getters
// and setters over one stored type.

#include "sdk/params/parameter.h"
#include "sdk/plugin/with_interfaces.h"

#include <cmath>
#include <type_traits>

namespace KUtils {

class DefParamBase : public KeloPluginParameter {
public:
    // Without copyName the caller's text must outlive the parameter and its clones.
    explicit DefParamBase(const char* name, bool copyName = true)
        : ownName(copyName ? name : nullptr), name(copyName ? ownName.c_str() : name) {}
    DefParamBase(const DefParamBase& other) : DefParamBase(other.name, bool(other.ownName)) {}
    DefParamBase& operator=(const DefParamBase&) = delete;

    const char* getName() override { return name; }

private:
    CharString ownName;
    const char* name;
};

// A plug-in and, where it has several outputs, the name of the one that is meant. Owns neither.
struct PluginReference {
    PluginBase* plugin = nullptr;
    const char* outputName = nullptr;
};

template<class T> constexpr KeloParameterType paramTypeOf = paramtype_unspecified;
template<> inline constexpr KeloParameterType paramTypeOf<int> = paramtype_int;
template<> inline constexpr KeloParameterType paramTypeOf<float> = paramtype_float;
template<> inline constexpr KeloParameterType paramTypeOf<double> = paramtype_double;
template<> inline constexpr KeloParameterType paramTypeOf<Vector> = paramtype_vector;
template<> inline constexpr KeloParameterType paramTypeOf<Color> = paramtype_color;
template<> inline constexpr KeloParameterType paramTypeOf<AColor> = paramtype_acolor;
template<> inline constexpr KeloParameterType paramTypeOf<Matrix> = paramtype_matrix;
template<> inline constexpr KeloParameterType paramTypeOf<TraceTransform> = paramtype_transform;
template<> inline constexpr KeloParameterType paramTypeOf<CharString> = paramtype_string;
template<> inline constexpr KeloParameterType paramTypeOf<PluginReference> = paramtype_object;

// convert has an overload for each pair of kinds that can be converted; other pairs do not compile.
template<class T> void convert(const T& from, T& to) { to = from; }
template<class From, class To>
requires(std::is_arithmetic_v<From>&& std::is_arithmetic_v<To> &&
         !std::is_same_v<From, To>) void convert(const From& from, To& to) {
    to = To(from);
}
inline void convert(const AColor& from, Color& to) { to = from.color; }
inline void convert(const Color& from, AColor& to) { to = AColor(from); }
inline void convert(const TraceTransform& from, Matrix& to) { to = from.m; }
inline void convert(const Matrix& from, TraceTransform& to) { to = TraceTransform(from, {}); }
inline void convert(const CharString& from, const char*& to) { to = from.c_str(); }
inline void convert(const char* const& from, CharString& to) { to = from; }

// Gives a value that is about to be handed out a text of its own: two threads must not share one counted
// text.
template<class T> void unshare(T&) {}
inline void unshare(CharString& text) { text.writable(); }

// Getters and setters over the values of Store, which offers `const T* at(i)` (null outside the list) and
// `store(value, i)`.
template<class Store>
class ValueParam : public WithInterfaces<Store, KeloSettableParamInterface, KeloCloneableParamInterface> {
    using T = typename Store::Value;

public:
    using WithInterfaces<Store, KeloSettableParamInterface, KeloCloneableParamInterface>::WithInterfaces;

    KeloParameterType getType(int, double) override { return paramTypeOf<T>; }

    int getInt(int i, double) override { return read<int>(i); }
    float getFloat(int i, double) override { return read<float>(i); }
    double getDouble(int i, double) override { return read<double>(i); }
    int getBool(int i, double) override { return std::abs(read<double>(i)) >= 1e-12f; }
    Vector getVector(int i, double) override { return read<Vector>(i); }
    Color getColor(int i, double) override { return read<Color>(i); }
    AColor getAColor(int i, double) override { return read<AColor>(i); }
    Matrix getMatrix(int i, double) override { return read<Matrix>(i); }
    TraceTransform getTransform(int i, double) override { return read<TraceTransform>(i); }
    const char* getString(int i, double) override { return read<const char*>(i); }
    PluginBase* getObject(int i, double, const char** outputName) override {
        auto reference = read<PluginReference>(i);
        if (std::is_same_v<T, PluginReference> && outputName) *outputName = reference.outputName;
        return reference.plugin;
    }

    void setInt(int v, int i, double) override { write(v, i); }
    void setFloat(float v, int i, double) override { write(v, i); }
    void setDouble(double v, int i, double) override { write(v, i); }
    void setBool(int v, int i, double) override { write(v, i); }
    void setColor(const Color& v, int i, double) override { write(v, i); }
    void setAColor(const AColor& v, int i, double) override { write(v, i); }
    void setString(const char* v, int i, double) override { write(v, i); }
    void setObject(PluginBase* v, const char* output, int i, double) override {
        write(PluginReference{v, output}, i);
    }
    void setUserObject(PluginBase* v, int i, double) override { write(PluginReference{v}, i); }
    void setVector(const Vector& v, int i, double) override { write(v, i); }
    void setMatrix(const Matrix& v, int i, double) override { write(v, i); }
    void setTransform(const Transform& v, int i, double) override { write(TraceTransform(v), i); }

private:
    template<class To> To read(int i) {
        To result{};
        if constexpr (requires(const T& value) { convert(value, result); })
            if (const T* value = this->at(i)) convert(*value, result);
        return result;
    }
    template<class From> void write(const From& from, int i) {
        if constexpr (requires(T & value) { convert(from, value); }) {
            T value{};
            convert(from, value);
            this->store(value, i);
        }
    }
};

} // namespace KUtils
