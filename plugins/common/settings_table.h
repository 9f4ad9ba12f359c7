#pragma once

// A settings plug-in is a table: each line has a parameter, its default, and where its value goes. That is a
// field of the render's records, of one of their extensions, or of the plug-in itself:
//
//     KeloPluginDesc& settingsColorMapping() {
//         using Mapping = KeloParams::ColorMappingParams;
//         static SettingsType type("SettingsColorMapping", 2006031300, {
//             {"affect_background", true, &Mapping::affect_background},
//             {"gamma", 1.0f, &Mapping::gamma},
//             {"dark_mult", 1.0f, &FrameFields::dark_mult}});
//         return type;
//     }
//
// The type of the default is that of the parameter.

#include <kelo/library.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

#include <functional>
#include <string>
#include <tuple>

namespace KUtils {

// What belongs to a user interface: the shown name, choices, when the control is enabled.
struct ParamHint {
    const char* text = nullptr;
};
constexpr ParamHint operator""_hint(const char* text, size_t) { return {text}; }

// In place of a default.
struct TextureParam {};
struct PluginParam {
    InterfaceID required;
    int count = -1;
};
struct ListParam {};

// The field keeps its value unless the scene gives one.
template<class Part, class Field> struct IfGiven { Field Part::*field; };
template<class Part, class Field> IfGiven<Part, Field> ifGiven(Field Part::*field) { return {field}; }

// The part of a record that a field belongs to; null where the render lacks the extension.
template<class Part> Part* findPart(KeloSequenceData& s) {
    if constexpr (std::is_base_of_v<PluginInterface, Part>)
        return queryInterface<Part>(&s);
    else if constexpr (std::is_base_of_v<Part, KeloSequenceData>)
        return &s;
    else
        return &std::get<Part&>(std::tie(s.imageSampler, s.camera, s.cameraDof, s.motionBlur, s.gi, s.dmcGI,
                                         s.irradianceMap, s.photonMap, s.lightCache, s.caustics, s.raycaster,
                                         s.regionsGenerator, s.dmcSampler, s.colorMapping, s.options,
                                         s.defaultDisplacement, s.renderChannels));
}
template<class Part> Part* findPart(KeloFrameData& frame) {
    if constexpr (std::is_base_of_v<Part, KeloFrameData>)
        return &frame;
    else
        return queryInterface<Part>(&frame);
}
template<class Part>
constexpr bool isOfFrame = std::is_same_v<Part, FrameFields> || std::is_same_v<Part, FrameDataExposure>;

// Begins with the plug-in's type.
inline void report(Plugin& plugin, const KeloSequenceData& sequence, const std::string& text) {
    if (sequence.progress) sequence.progress->ErrorMsg("[%s] %s\n", plugin.getPluginTypeName(), text.c_str());
}

// Writes what its table says. Plug-ins that do more extend the two set-ups.
class SettingsPlugin : public KeloRenderSettings {
public:
    using KeloRenderSettings::KeloRenderSettings;
    PluginBase* getPlugin() override { return this; }

    void setupSequence(KeloSequenceData* sequence) override {
        paramList.cacheParams(0, TracePoint());
        for (auto& write : sequenceValues) write(*sequence);
    }
    void setupFrame(KeloFrameData* frame) override { setupFrameAt(*frame, 0); }

    template<class Part, class Field>
    void bind(const char* name, Field Part::*field, bool onlyIfGiven = false) {
        auto value = std::make_shared<Bound<Field>>();
        paramList.setParamCache(name, &value->now);
        auto write = [=, this](auto& record) {
            Part* part = findPart<Part>(record);
            if (part && !(onlyIfGiven && !paramList.isSet(name))) part->*field = value->get();
        };
        if constexpr (isOfFrame<Part>)
            frameValues.push_back(write);
        else
            sequenceValues.push_back(write);
    }

protected:
    void setupFrameAt(KeloFrameData& frame, double time) {
        paramList.cacheParams(time, TracePoint());
        for (auto& write : frameValues) write(frame);
    }

private:
    template<class Field> struct Bound {
        Field get() const { return now; }
        Field now;
    };
    std::vector<std::function<void(KeloSequenceData&)>> sequenceValues;
    std::vector<std::function<void(KeloFrameData&)>> frameValues;
};

// The record keeps a plain pointer until the next set-up, while the bound string is read anew for every
// frame.
template<> struct SettingsPlugin::Bound<const char*> {
    const char* get() { return (given = now).empty() ? nullptr : given.c_str(); }
    CharString now, given;
};

// clang-format off
using ParamTable = KeloParameterListDesc;
inline void addParam(ParamTable& t, const char* name, bool def, const char* text, const char* hint) { t.addParamBool(name, def, -1, text, hint); }
inline void addParam(ParamTable& t, const char* name, int def, const char* text, const char* hint) { t.addParamInt(name, def, -1, text, hint); }
inline void addParam(ParamTable& t, const char* name, float def, const char* text, const char* hint) { t.addParamFloat(name, def, -1, text, hint); }
inline void addParam(ParamTable& t, const char* name, double def, const char* text, const char* hint) { t.addParamDouble(name, def, -1, text, hint); }
inline void addParam(ParamTable& t, const char* name, const char* def, const char* text, const char* hint) { t.addParamString(name, def, -1, text, hint); }
inline void addParam(ParamTable& t, const char* name, Color def, const char* text, const char* hint) { t.addParamColor(name, def, -1, text, hint); }
inline void addParam(ParamTable& t, const char* name, Vector def, const char* text, const char* hint) { t.addParamVector(name, def, -1, text, hint); }
inline void addParam(ParamTable& t, const char* name, TextureParam, const char* text, const char* hint) { t.addParamTexture(name, -1, text, hint); }
inline void addParam(ParamTable& t, const char* name, PluginParam def, const char* text, const char* hint) { t.addParamPlugin(name, def.required, def.count, text, hint); }
inline void addParam(ParamTable& t, const char* name, ListParam, const char* text, const char* hint) { t.addParam(name, paramtype_list, 0, text, hint); }
// clang-format on

// One line of the table.
template<class Class> class Setting {
public:
    template<class Default, class Part, class Field>
    Setting(const char* name, Default def, Field Part::*field, const char* description = nullptr,
            ParamHint hint = {})
        : Setting(name, def, description, hint) {
        bind = [=](Class& plugin) {
            if constexpr (std::is_base_of_v<Part, Class>)
                plugin.paramList.setParamCache(name, &(plugin.*field));
            else
                plugin.bind(name, field);
        };
    }
    template<class Default, class Part, class Field>
    Setting(const char* name, Default def, Field Part::*field, ParamHint hint)
        : Setting(name, def, field, nullptr, hint) {}

    template<class Default, class Part, class Field>
    Setting(const char* name, Default def, IfGiven<Part, Field> target, const char* description = nullptr,
            ParamHint hint = {})
        : Setting(name, def, description, hint) {
        bind = [=](Class& plugin) { plugin.bind(name, target.field, true); };
    }

    // The plug-in reads it for itself, or nobody does.
    template<class Default>
    Setting(const char* name, Default def, const char* description = nullptr, ParamHint hint = {})
        : declare(
              [=](KeloParameterListDesc& params) { addParam(params, name, def, description, hint.text); }) {}

    std::function<void(KeloParameterListDesc&)> declare;
    std::function<void(Class&)> bind = [](Class&) {};
};

template<class Class = SettingsPlugin> class SettingsType : public PluginType<Class> {
public:
    SettingsType(const char* name, PluginID id, std::initializer_list<Setting<Class>> settings)
        : PluginType<Class>(name, id, {RenderSettingsInterface::ID, KeloPluginInterface::ID},
                            [&](auto& params) {
                                for (const auto& setting : settings) setting.declare(params);
                            }),
          settings(settings) {}

    Plugin* newPlugin(PluginHost*) override {
        auto* plugin = new Class(this);
        for (const auto& setting : settings) setting.bind(*plugin);
        return plugin;
    }

private:
    std::vector<Setting<Class>> settings;
};

} // namespace KUtils
