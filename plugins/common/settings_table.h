#pragma once

// A settings plug-in is a table: each line has a parameter, its default, and where its value goes. That is a
// field of the render's records, of one of their extensions, or of the plug-in itself:
//
//     void describe(SettingsTable table) {
//         table.add("gamma", &KeloParams::ColorMappingParams::gamma, 1.0f);
//         table.add("dark_mult", &FrameFields::dark_mult, 1.0f);
//         table.add("compression", compression, 9);
//     }

#include <kelo/library.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

#include <functional>
#include <set>
#include <string>
#include <tuple>

namespace KUtils {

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

// Reports an error, with the plug-in's type in front.
inline void report(Plugin& plugin, const KeloSequenceData& sequence, const std::string& text) {
    if (sequence.progress) sequence.progress->ErrorMsg("[%s] %s\n", plugin.getPluginTypeName(), text.c_str());
}

// Writes the values of its table into the render's records. Plug-ins that do more extend setupSequence and
// setupFrame.
class SettingsPlugin : public KeloRenderSettings {
public:
    using KeloRenderSettings::KeloRenderSettings;
    PluginBase* getPlugin() override { return this; }

    void setupSequence(KeloSequenceData* sequence) override {
        paramList.cacheParams(0, TracePoint());
        for (auto& write : sequenceValues) write(*sequence);
        if (sequence->progress) warnOfKeys(*sequence->progress);
    }
    void setupFrame(KeloFrameData* frame) override { setupFrameAt(*frame, 0); }

    // A value for the table to bind, which every set-up copies into the record's field.
    template<class Value, class Part, class Field>
    auto& carryTo(Field Part::*field, const char* onlyIfGiven = nullptr) {
        auto value = std::make_shared<Bound<Value>>();
        auto write = [=, this](auto& record) {
            Part* part = findPart<Part>(record);
            if (part && (!onlyIfGiven || paramList.isSet(onlyIfGiven))) part->*field = value->get();
        };
        if constexpr (isOfFrame<Part>)
            frameValues.push_back(write);
        else
            sequenceValues.push_back(write);
        return value->now;
    }

protected:
    // Whether the keys of such parameters move them. Most settings hold for all frames, but their textures
    // move.
    virtual bool heedsKeys(KeloParameterType type) const { return type >= paramtype_texture; }

    void setupFrameAt(KeloFrameData& frame, double time) {
        paramList.cacheParams(time, TracePoint());
        for (auto& write : frameValues) write(frame);
    }

private:
    void warnOfKeys(ProgressCallback& progress) {
        const KeloParameterListDesc& table = *getDesc()->paramListDesc;
        for (int i = 0; KeloPluginParameter* given = paramList.getParam(i); i++) {
            auto* keys = queryInterface<MyInterpolatingInterface>(given);
            const int declared = table.findParam(given->getName());
            if (keys && keys->getNumKeyFrames() > 1 && declared >= 0 &&
                !heedsKeys(table.getParamDecl(declared).type) && toldOfKeys.insert(given->getName()).second)
                progress.WarningMsg(
                    "The keys of \"%s\" in %s change nothing: it has its value at time 0 in all frames\n",
                    given->getName(), getPluginTypeName());
        }
    }

    template<class Field> struct Bound {
        Field get() const { return now; }
        Field now;
    };
    std::vector<std::function<void(KeloSequenceData&)>> sequenceValues;
    std::vector<std::function<void(KeloFrameData&)>> frameValues;
    std::set<std::string> toldOfKeys; // the parameters: a live render sets up anew after each edit
};

// For strings the record's field is a plain pointer, which must hold until the next set-up. The bound string
// is read anew for every frame, so the pointer leads to a copy.
template<> struct SettingsPlugin::Bound<const char*> {
    const char* get() { return (given = now).empty() ? nullptr : given.c_str(); }
    CharString now, given;
};

// The table with rows for the fields of records.
class SettingsTable : public Parameters {
public:
    SettingsTable(const Parameters& table) : Parameters(table) {}

    using Parameters::add;
    template<class Part, class Field, class... Rest>
    void add(const char* name, Field Part::*field, Rest... rest) {
        Parameters::add(name, settings().carryTo<Field>(field), rest...);
    }
    // A float parameter for a field of double precision.
    template<class Part, class... Rest>
    void add(const char* name, double Part::*field, float def, Rest... rest) {
        Parameters::add(name, settings().carryTo<float>(field), def, rest...);
    }
    // The field keeps its value unless the scene gives the parameter.
    template<class Part, class Field, class... Rest>
    void addIfGiven(const char* name, Field Part::*field, Rest... rest) {
        Parameters::add(name, settings().carryTo<Field>(field, name), rest...);
    }

private:
    SettingsPlugin& settings() const { return static_cast<SettingsPlugin&>(owner); }
};

template<class Class> class SettingsType : public PluginType<Class> {
public:
    SettingsType(const char* name, PluginID id)
        : PluginType<Class>(name, id, {RenderSettingsInterface::ID}) {}
};

} // namespace KUtils
