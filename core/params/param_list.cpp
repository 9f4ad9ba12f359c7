// The parameters of one plug-in. Its fields are bound to them by name, and filled anew for every frame.

#include "core/params/guarded_outputs.h"
#include "core/params/texture_adapters.h"
#include "core/params/typed_params.h"

#include <kelo/plugin.h>

#include <atomic>
#include <deque>
#include <mutex>
#include <stdexcept>
#include <variant>

namespace KUtils {

namespace {

// An output parameter: through it other plug-ins get the one texture that is bound to it.
class OutputParam : public KeloPluginParameter {
public:
    // The wrapper is made here, while T is still known, so that guard() only has to swap a
    // pointer. The texture itself is not owned and must outlive this parameter.
    template<class T>
    OutputParam(const KeloParameterListDesc::ParamDecl& decl, T* texture)
        : decl(decl), id(T::ID), texture(texture), guarded(std::make_unique<GuardedOutput<T>>(*texture)) {}

    // From now on other plug-ins get the wrapper; a pointer that was handed out earlier still
    // leads to the texture itself.
    void guard() { texture = guarded.get(); }

    const char* getName() override { return decl.name; }
    KeloParameterType getType(int, double) override { return decl.type; }
    PluginInterface* newInterface(InterfaceID wanted) override {
        // Just the one interface that the texture was bound as leads to it; all other requests go
        // to the base class.
        return wanted == id ? texture : KeloPluginParameter::newInterface(wanted);
    }
    PluginInterface* getTexture() const { return texture; }

private:
    const KeloParameterListDesc::ParamDecl& decl;
    InterfaceID id;
    PluginInterface* texture;
    std::unique_ptr<PluginInterface> guarded;
};

// One declared parameter of the instance.
struct Slot {
    std::atomic<KeloPluginParameter*> given = nullptr; // render threads may read it while the host sets it
    std::unique_ptr<KeloPluginParameter> made;         // holds the default until somebody writes it
    std::unique_ptr<OutputParam> output;

    // An output goes before a given parameter. The acquire pairs with the release in setParam, so
    // a thread that sees the pointer also sees what was written to the parameter before.
    KeloPluginParameter* get() const { return output ? output.get() : given.load(std::memory_order_acquire); }
};

// A default that is handed out to be written. Once it has been, it counts as given by the scene.
template<class T> class OfferedValue : public SingleValue<T> {
public:
    OfferedValue(const char* name, const T& value, Slot& slot)
        : SingleValue<T>(name, value, false), slot(slot) {}

protected:
    void store(const T& value, int i) {
        // The value is written before the pointer is published, so a render thread that finds this
        // parameter in the slot reads the new value. The exchange succeeds only on an empty slot:
        // a parameter that the host has set stays.
        SingleValue<T>::store(value, i);
        KeloPluginParameter* none = nullptr;
        slot.given.compare_exchange_strong(none, this, std::memory_order_acq_rel);
    }

private:
    // May be a reference because Bindings sizes its vector of slots once and does not move them
    // afterwards.
    Slot& slot;
};

template<class T, class Plain> class OfferedParam : public ValueParam<OfferedValue<T>> {
public:
    using ValueParam<OfferedValue<T>>::ValueParam;
    // The copy is a plain parameter with the current value and no tie to the slot, so writing to
    // it does not make the default count as given.
    KeloPluginParameter* clone() override { return new Plain(this->getName(), *this->at(0)); }
};

std::unique_ptr<KeloPluginParameter> offerDefault(const KeloParameterListDesc::ParamDecl& decl, Slot& slot) {
    if (!decl.def || decl.count == 0) return nullptr;
    KeloPluginParameter& def = *decl.def;
    // plain is always null and only carries a type: an int default of 5 becomes an
    // OfferedParam<int, DefIntParam> that holds 5.
    auto make = [&]<class T>(const T& value, auto* plain) {
        using Plain = std::remove_pointer_t<decltype(plain)>;
        return std::make_unique<OfferedParam<T, Plain>>(decl.name, value, slot);
    };
    switch (decl.type) {
    case paramtype_int:
    case paramtype_bool:
        return make(def.getInt(0, 0), (DefIntParam*)nullptr);
    case paramtype_float:
        return make(def.getFloat(0, 0), (DefFloatParam*)nullptr);
    case paramtype_double:
        return make(def.getDouble(0, 0), (DefDoubleParam*)nullptr);
    case paramtype_string:
        return make(CharString(def.getString(0, 0)), (DefStringParam*)nullptr);
    case paramtype_color:
        return make(def.getColor(0, 0), (DefColorParam*)nullptr);
    case paramtype_acolor:
        return make(def.getAColor(0, 0), (DefAColorParam*)nullptr);
    default:
        // Vectors, matrices, transforms, textures and references end here, so for them
        // getOrMakeParam returns null until the scene gives a value.
        return nullptr;
    }
}

// Each T can be bound as a single field and as a vector; the types written out after them only as
// a single field. A new kind of field needs an entry here and a setParamCache overload.
template<class... T>
using ValuesAndLists =
    std::variant<T*..., std::vector<T>*..., bool*, double*, Matrix*, KeloPluginList*, TextureIntInterface**,
                 TextureMatrixInterface**, TextureTransformInterface**>;
using Field = ValuesAndLists<int, float, Color, AColor, Vector, TraceTransform, CharString, PluginBase*,
                             TextureInterface*, TextureFloatInterface*, TextureVectorInterface*>;

// Every pointer other than PluginBase* counts as a texture, so a further pointer type among the
// fields would be read as one.
template<class T> constexpr bool isTexture = std::is_pointer_v<T> && !std::is_same_v<T, PluginBase*>;
template<class T> constexpr bool isTexture<std::vector<T>> = isTexture<T>;

// The plug-in that a parameter refers to, or that plug-in's output if the reference names one.
PluginBase* getReferred(KeloPluginParameter& param, const KeloParameterListDesc::ParamDecl& decl, int i,
                        double time) {
    const char* outputName = nullptr;
    // The named output is used only if the plug-in has bound one under that name and the
    // declaration accepts it. Otherwise the reference means the plug-in itself. Asking getOutput
    // first matters, as getParam would also return an input of that name.
    PluginBase* object = param.getObject(i, time, &outputName);
    if (object && outputName && *outputName)
        if (KeloPluginInterface* plugin = queryInterface<KeloPluginInterface>(object))
            if (plugin->paramList.getOutput(outputName))
                if (PluginBase* output = plugin->paramList.getParam(outputName); takesOutput(decl, output))
                    return output;
    return object;
}

// Reads one value of a parameter as a texture of type T, and owns the constant or the adapter made for that.
class TextureReader {
public:
    template<class T>
    T* read(KeloPluginParameter& param, const KeloParameterListDesc::ParamDecl& decl, int i, double time) {
        PluginBase* object = getReferred(param, decl, i, time);
        // Only lists have a count above 0. A single constant has a count of -1 and is left to
        // getReferred.
        if (!object && param.getCount(time) > 0) object = constantAt(param, i, time);
        // An object that already offers T is used directly; the adapter below is only for textures
        // of another kind.
        T* texture = textureOf<T>(object);
        if constexpr (requires { sizeof(TextureAdapter<T>); })
            if (AnyTexture other(object); !texture && other) {
                // The adapter stays while its source does, as other plug-ins may hold a pointer to it.
                if (!adapter || adapted != other) adapter = std::make_unique<TextureAdapter<T>>(other);
                adapted = other;
                // The cast holds because a reader belongs to one binding, whose field type does
                // not change, so each call has the same T.
                texture = static_cast<TextureAdapter<T>*>(adapter.get());
            }
        return texture;
    }

private:
    // Entries of a plain list of numbers or colours are no textures: makes a constant, which is one.
    PluginBase* constantAt(KeloPluginParameter& list, int i, double time) {
        const KeloParameterType type = list.getType(i, time);
        // An empty reference is no constant. It stays null, and readTexture then takes the
        // default.
        if (type == paramtype_object) return nullptr;
        // Each read replaces the constant, so a texture pointer from an earlier read of this
        // element is no longer valid.
        const bool isValue =
            withValueType(type, [&]<class T>() { constant = newSingle("", valueOf<T>(list, i, time)); });
        return isValue ? constant.get() : nullptr;
    }

    ParamPtr constant;
    std::unique_ptr<PluginInterface> adapter;
    AnyTexture adapted{nullptr};
};

// Fills one field of a plug-in from a parameter, and owns what the field borrows beyond the parameter itself.
class Binding {
public:
    // param is the index of the declaration and of the slot. field points into the plug-in, which
    // must outlive the binding.
    Binding(int param, Field field) : param(param), field(field) {}

    void fill(KeloPluginParameter* given, const KeloParameterListDesc::ParamDecl& decl, double time,
              const TracePoint& sceneOffset) {
        const Source source{given, decl, time, sceneOffset};
        std::visit([&](auto* target) { read(source, *target); }, field);
    }

    void* getField(const std::type_info& type) const {
        // The type must match exactly, without conversions: a float field is found with
        // typeid(float), not with typeid(double).
        return std::visit([&]<class T>(T* target) -> void* { return typeid(T) == type ? target : nullptr; },
                          field);
    }

    bool holdsTextures() const {
        return std::visit([]<class T>(T*) { return isTexture<T>; }, field);
    }

    const int param;

private:
    struct Source {
        KeloPluginParameter* given; // null: the scene gave nothing
        const KeloParameterListDesc::ParamDecl& decl;
        double time;
        const TracePoint& sceneOffset;
    };

    // A plain value comes from the scene, else from the default; with neither, the field keeps
    // what it holds. Textures and references are set to null in that case, so they cannot keep an
    // old pointer.
    template<class T> void read(const Source& from, T& value, int i = 0) {
        KeloPluginParameter* source = from.given ? from.given : from.decl.def;
        if constexpr (isTexture<T>) {
            value = readTexture<std::remove_pointer_t<T>>(from, i);
        } else if constexpr (std::is_same_v<T, PluginBase*>) {
            value = source ? getReferred(*source, from.decl, i, from.time) : nullptr;
        } else if (source) {
            value = valueOf<T>(*source, i, from.time);
            // Moves placements to the origin that the scene is rendered around: an offset of 1005
            // with a scene offset of 1000 becomes 5.
            if constexpr (std::is_same_v<T, TraceTransform>)
                if (from.decl.flag) value.offs -= from.sceneOffset;
        }
    }

    void read(const Source& from, bool& value) {
        // Without this return, the 0 below would overwrite a field that has neither a given value
        // nor a default.
        if (!from.given && !from.decl.def) return;
        int number = 0; // not value, which may be uninitialised
        read(from, number);
        value = number;
    }

    template<class T> void read(const Source& from, std::vector<T>& list) {
        // Only a given list has elements. Nothing given, or a single value with its count of -1,
        // makes the field empty; the default does not add an element.
        list.resize(size_t(from.given ? std::max(0, from.given->getCount(from.time)) : 0));
        for (size_t i = 0; i < list.size(); i++) read(from, list[i], int(i));
    }

    void read(const Source& from, KeloPluginList& list) {
        read(from, plugins);
        // The list borrows the memory of plugins, so its pointer is valid only until the next fill
        // of this binding.
        list = {int(plugins.size()), plugins.data()};
    }

    template<class T> T* readTexture(const Source& from, int i) {
        // Every element has its own reader. Readers stay when the list gets shorter, and growth
        // moves only the pointers they own, not the constants and adapters that fields point to.
        if (size_t(i) >= textures.size()) textures.resize(size_t(i) + 1);
        T* texture = from.given ? textures[size_t(i)].read<T>(*from.given, from.decl, i, from.time) : nullptr;
        // The default steps in both when nothing is given and when the given object is no usable
        // texture. Without a default the result is null.
        return texture ? texture : textureOf<T>(from.decl.def);
    }

    Field field;
    std::vector<TextureReader> textures;
    std::vector<PluginBase*> plugins;
};

} // namespace

void guardOutput(KeloPluginParameter* parameter) {
    // Does nothing for null and for parameters that are not outputs.
    if (auto* output = dynamic_cast<OutputParam*>(parameter)) output->guard();
}

struct KeloParameterList::Bindings {
    explicit Bindings(KeloParameterListDesc* desc)
        : desc(desc), slots(desc ? size_t(desc->getNumParams()) : 0) {}

    // slots is empty in the instance through which a type declares its table: that one is made before the
    // table.
    int find(const char* name) const { return slots.empty() ? -1 : desc->findParam(name); }
    // Null for a name that is not declared; callers must expect that.
    Slot* slot(const char* name) {
        int i = find(name);
        return i < 0 ? nullptr : &slots[size_t(i)];
    }
    void fill(Binding& binding, double time, const TracePoint& sceneOffset) {
        const auto& decl = desc->getParamDecl(binding.param);
        // Reads given rather than get(), so that an output is not taken for an input.
        KeloPluginParameter* given = slots[size_t(binding.param)].given.load(std::memory_order_acquire);
        binding.fill(given, decl, time, sceneOffset);
    }
    void bind(const char* name, Field field) {
        // Fills the field at once for time 0, so it has a value before the first cacheParams. An
        // unknown name is ignored, and one parameter may be bound to several fields.
        if (int i = find(name); i >= 0) fill(fields.emplace_back(i, field), 0, {});
    }
    // Binding again replaces the OutputParam and makes pointers to the former one invalid; a null
    // texture removes the output.
    template<class T> void bindOutput(const char* name, T* texture) {
        if (int i = find(name); i >= 0)
            slots[size_t(i)].output.reset(texture ? new OutputParam(desc->getParamDecl(i), texture)
                                                  : nullptr);
    }

    KeloParameterListDesc* desc;
    std::vector<Slot> slots;
    // A deque grows without moving the bindings that are already in it.
    std::deque<Binding> fields;
    double time = 0;
};

// Without a description or a table there are no slots, and each lookup by name fails quietly.
KeloParameterList::KeloParameterList(KeloPluginDesc* desc)
    : bindings(new Bindings(desc ? desc->paramListDesc : nullptr)) {}
KeloParameterList::~KeloParameterList() = default;

// clang-format off
void KeloParameterList::setParamCache(const char* name, int* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, bool* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, float* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, double* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, Color* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, AColor* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, Vector* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, Matrix* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, TraceTransform* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, CharString* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, PluginBase** field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, KeloPluginList* field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, TextureInterface** field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, TextureFloatInterface** field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, TextureIntInterface** field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, TextureVectorInterface** field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, TextureMatrixInterface** field) { bindings->bind(name, field); }
void KeloParameterList::setParamCache(const char* name, TextureTransformInterface** field) { bindings->bind(name, field); }

// The body is visible only in this file, so every element type needs its own instantiation below,
// as well as an entry in Field.
template<class Element> void KeloParameterList::setParamCache(const char* name, std::vector<Element>* field) { bindings->bind(name, field); }
template void KeloParameterList::setParamCache(const char*, std::vector<int>*);
template void KeloParameterList::setParamCache(const char*, std::vector<float>*);
template void KeloParameterList::setParamCache(const char*, std::vector<Color>*);
template void KeloParameterList::setParamCache(const char*, std::vector<AColor>*);
template void KeloParameterList::setParamCache(const char*, std::vector<Vector>*);
template void KeloParameterList::setParamCache(const char*, std::vector<TraceTransform>*);
template void KeloParameterList::setParamCache(const char*, std::vector<CharString>*);
template void KeloParameterList::setParamCache(const char*, std::vector<PluginBase*>*);
template void KeloParameterList::setParamCache(const char*, std::vector<TextureInterface*>*);
template void KeloParameterList::setParamCache(const char*, std::vector<TextureFloatInterface*>*);
template void KeloParameterList::setParamCache(const char*, std::vector<TextureVectorInterface*>*);

// The overload decides under which interface other plug-ins can get the texture.
void KeloParameterList::setOutputParamCache(const char* name, TextureInterface* texture) { bindings->bindOutput(name, texture); }
void KeloParameterList::setOutputParamCache(const char* name, TextureFloatInterface* texture) { bindings->bindOutput(name, texture); }
void KeloParameterList::setOutputParamCache(const char* name, TextureIntInterface* texture) { bindings->bindOutput(name, texture); }
void KeloParameterList::setOutputParamCache(const char* name, TextureVectorInterface* texture) { bindings->bindOutput(name, texture); }
void KeloParameterList::setOutputParamCache(const char* name, TextureTransformInterface* texture) { bindings->bindOutput(name, texture); }
// clang-format on

void KeloParameterList::cacheParams(double time, const TracePoint& sceneOffset) {
    // Writes the fields without a lock: no thread may be reading them meanwhile. Parameters given
    // since the last call reach their fields only here.
    bindings->time = time;
    for (Binding& binding : bindings->fields) bindings->fill(binding, time, sceneOffset);
}

double KeloParameterList::getTime() const { return bindings->time; }

void KeloParameterList::dropTextures() {
    for (Binding& binding : bindings->fields) {
        // Needed before textures of other plug-ins go away: affected fields fall back to their
        // defaults, or to null or an empty list, until the next cacheParams. A single constant is
        // its own object and no plug-in, so it stays.
        KeloPluginParameter* given = bindings->slots[size_t(binding.param)].get();
        if (!binding.holdsTextures() || !given) continue;
        if (given->getCount(0) > 0 || queryInterface<KeloPluginInterface>(given->getObject(0, 0)))
            binding.fill(nullptr, bindings->desc->getParamDecl(binding.param), 0, {});
    }
}

void* KeloParameterList::findBound(const char* name, const std::type_info& type) const {
    const int param = bindings->find(name);
    // Goes on after a binding of the wrong type, as the same parameter can be bound to several
    // fields. An undeclared name has index -1, matches no binding and ends in the exception.
    for (const Binding& binding : bindings->fields)
        if (void* field = binding.param == param ? binding.getField(type) : nullptr) return field;
    throw std::logic_error(std::string("No member of that type is bound to the parameter ") + name);
}

KeloPluginParameter* KeloParameterList::getParam(const char* name) {
    Slot* slot = bindings->slot(name);
    // Null also for a declared parameter that was not given: its default is not reported here.
    return slot ? slot->get() : nullptr;
}

KeloPluginParameter* KeloParameterList::getParam(int index) {
    // The index counts only parameters that are present, not declarations. With three declared and
    // the second not given, index 1 is the third.
    for (const Slot& slot : bindings->slots)
        if (KeloPluginParameter* param = slot.get(); param && index-- == 0) return param;
    return nullptr;
}

void KeloParameterList::enumParams(EnumParamsCallback* callback) {
    // Goes in the order of declaration and stops as soon as the callback returns 0.
    for (const Slot& slot : bindings->slots)
        if (KeloPluginParameter* param = slot.get(); param && !callback->process(param)) return;
}

PluginInterface* KeloParameterList::getOutput(const char* name) {
    Slot* slot = bindings->slot(name);
    // Returns the wrapper once guard() has been called.
    return slot && slot->output ? slot->output->getTexture() : nullptr;
}

bool KeloParameterList::setParam(KeloPluginParameter* param) {
    Slot* slot = param ? bindings->slot(param->getName()) : nullptr;
    // Only the pointer is stored, so the parameter must live as long as it is in the slot. The one
    // it replaces is not released here.
    if (slot) slot->given.store(param, std::memory_order_release);
    return slot;
}

KeloPluginParameter* KeloParameterList::getOrMakeParam(const char* name) {
    int i = bindings->find(name);
    if (i < 0) return nullptr;
    Slot& slot = bindings->slots[size_t(i)];
    // What the scene gave, or a default that has been written to, needs no lock.
    if (KeloPluginParameter* given = slot.get()) return given;
    // One lock for all instances, so that two threads cannot both make the default of a slot.
    static std::mutex making;
    std::lock_guard lock(making);
    // Merely asking changes nothing for the scene: until the first write given stays null,
    // getParam returns null and fields are filled from the declaration.
    if (!slot.made) slot.made = offerDefault(bindings->desc->getParamDecl(i), slot);
    return slot.made.get();
}

} // namespace KUtils
