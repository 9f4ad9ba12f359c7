// What rays see that leave the scene: a colour or a map for each kind of ray, fog around everything, and
// objects that stand before the background.

#include "plugins/common/installed.h"
#include "plugins/common/settings_table.h"
#include "plugins/settings/environment_geometry.h"

#include <kelo/renderer.h>

#include <algorithm>

namespace KUtils {

// What this puts into the render's structures has to come out again. setupSequence hands over
// sources and volumes, and renderBegin installs the geometry; frameEnd empties that geometry but
// keeps it for the next frame, and renderEnd takes out the geometry and the volumes and clears the
// texture pointers.
struct SettingsEnvironment : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        // chooseSources builds the names of the gi, reflect and refract parameters from a prefix
        // and _color, _tex or _tex_mult, to ask whether the scene sets them. A name changed here
        // but not there would be taken as not set.
        table.add("bg_color", bg_color, Color(0),
                  "Environment color; what is not given for GI, reflections and refractions is as for the "
                  "environment");
        table.add("bg_tex", bg_tex, noDefault, "Environment map");
        table.add("bg_tex_mult", bg_tex_mult, 1.0f, "Multiplies the environment color and map");
        table.add("gi_color", gi_color, Color(0), "GI (skylight) color");
        table.add("gi_tex", gi_tex, noDefault, "GI (skylight) map");
        table.add("gi_tex_mult", gi_tex_mult, 1.0f, "Multiplies the GI color and map");
        table.add("reflect_color", reflect_color, Color(0), "Reflection color");
        table.add("reflect_tex", reflect_tex, noDefault, "Reflection map");
        table.add("reflect_tex_mult", reflect_tex_mult, 1.0f, "Multiplies the reflection color and map");
        table.add("refract_color", refract_color, Color(0), "Refraction color");
        table.add("refract_tex", refract_tex, noDefault, "Refraction map");
        table.add("refract_tex_mult", refract_tex_mult, 1.0f, "Multiplies the refraction color and map");
        // Has no field; addVolumes reads the list from paramList by this name.
        table.addUnbound<KeloPluginList>("environment_volume", VolumetricInterface::ID,
                                         "A list of environment volumes for the scene");
        table.add("num_environment_objects", num_environment_objects, 0,
                  "Used for implementing image planes");
        table.add("global_light_level", &FrameFields::globalLightLevel, Color(1),
                  "Multiplies the light of all lights but MayaLightDirect and LightAmbientMax");
        table.add("use_bg", use_bg, true, "Whether to set the background color/map");
        table.add("use_gi", use_gi, true, "Whether to set the GI color/map");
        table.add("use_reflect", use_reflect, true, "Whether to set the reflect color/map");
        table.add("use_refract", use_refract, true, "Whether to set the refract color/map");
    }
    // Has something to do only if volumes were added and no renderEnd followed; otherwise the list
    // is empty and `extension` isn't touched.
    ~SettingsEnvironment() override { removeVolumes(); }

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        if (auto* map = queryInterface<SequenceDataBgMap>(sequence)) {
            const Sources sources = chooseSources();
            map->background = sources.background;
            map->gi = sources.gi;
            map->reflection = sources.reflection;
            map->refraction = sources.refraction;
        } else if (sequence->progress) {
            sequence->progress->ErrorMsg("[EnvironmentSettings] Cannot get EXT_SDATA_BGMAP interface.\n");
        }
        // Must come before `extension` is set anew, because the volumes of an earlier call are
        // searched for in the list that the old pointer leads to. Without this step a second call
        // would add the same volumes twice.
        removeVolumes();
        extension = queryInterface<SequenceDataEnvironmentVolumes>(sequence);
        if (extension) addVolumes();
    }
    // Gives the frame the colors alone; maps and multipliers stay as setupSequence handed them
    // over.
    void setupFrame(KeloFrameData* frame) override {
        SettingsPlugin::setupFrame(frame);
        const Sources sources = chooseSources();
        frame->background = bg_color;
        frame->keloGIBackground = sources.gi.color;
        frame->keloRRBackground = sources.reflection.color;
        frame->keloRefractBackground = sources.refraction.color;
    }

    void renderBegin(KeloRenderer* renderer) override {
        // The parameters are read at time 0 here, so that num_environment_objects holds the
        // scene's value when the next line tests it.
        paramList.cacheParams(0, TracePoint());
        if (num_environment_objects <= 0) return;
        KeloSequenceData& sequence = *renderer->getSequenceData();
        // Comes first because the assignment below destroys the geometry of an earlier render,
        // which the sequence must not point to any longer.
        installedGeometry.remove();
        geometry = newEnvironmentGeometry(num_environment_objects, sequence);
        installedGeometry.add(sequence, *geometry);
    }
    void frameEnd(KeloRenderer*) override {
        // There is no geometry if the scene has no environment objects.
        if (geometry) geometry->reset();
    }
    void renderEnd(KeloRenderer* renderer) override {
        // Same order as in renderBegin: taken out first, then destroyed.
        installedGeometry.remove();
        geometry = nullptr;
        removeVolumes();
        // The textures aren't owned by the map, so no pointer to them is left in the sequence
        // after the render.
        if (auto* map = queryInterface<SequenceDataBgMap>(renderer->getSequenceData()))
            for (EnvironmentSource* source : {&map->background, &map->gi, &map->reflection, &map->refraction})
                source->texture = nullptr;
    }

    Color bg_color, gi_color, reflect_color, refract_color;
    TextureInterface *bg_tex, *gi_tex, *reflect_tex, *refract_tex;
    float bg_tex_mult, gi_tex_mult, reflect_tex_mult, refract_tex_mult;
    int num_environment_objects;
    int use_bg, use_gi, use_reflect, use_refract;

private:
    struct Sources {
        EnvironmentSource background, gi, reflection, refraction;
    };
    // Fills in what the scene leaves out, separately for color, map and multiplier. If it sets
    // only a red bg_color and a reflect_tex_mult of 2, and all switches are on, GI is red with
    // multiplier 1 and reflection is red with 2. Refraction follows reflection, not the
    // environment, and so is red with 2 as well.
    Sources chooseSources() {
        // The fallback for GI and reflection even when use_bg is off; that switch decides only
        // about the line that assigns it directly.
        const EnvironmentSource common{bg_color, bg_tex, bg_tex_mult};
        // Parameters that the scene doesn't set are those of `other`.
        auto choose = [&](const std::string& name, EnvironmentSource own, const EnvironmentSource& other) {
            if (!paramList.isSet((name + "_color").c_str())) own.color = other.color;
            if (!paramList.isSet((name + "_tex").c_str())) own.texture = other.texture;
            if (!paramList.isSet((name + "_tex_mult").c_str())) own.mult = other.mult;
            return own;
        };
        Sources s;
        // Reflection and refraction show the environment even if their own switches are off. GI is
        // left out: without use_gi it keeps what a new EnvironmentSource holds.
        if (use_bg) s.background = s.reflection = s.refraction = common;
        if (use_gi) s.gi = choose("gi", {gi_color, gi_tex, gi_tex_mult}, common);
        if (use_reflect)
            s.reflection = choose("reflect", {reflect_color, reflect_tex, reflect_tex_mult}, common);
        // Needs s.reflection in its final state, so it has to stay after the choice for
        // reflection.
        if (use_refract)
            s.refraction = choose("refract", {refract_color, refract_tex, refract_tex_mult}, s.reflection);
        return s;
    }

    void addVolumes() {
        KeloPluginParameter* given = paramList.getParam("environment_volume");
        // A negative count stands for a parameter that is no list but a single object, which is
        // then read at index 0. A parameter that isn't there counts as 0.
        const int count = !given ? 0 : given->getCount(0) < 0 ? 1 : given->getCount(0);
        for (int i = 0; i < count; i++)
            if (auto* volume = queryInterface<VolumetricInterface>(given->getObject(i, 0))) {
                // Remembered here too, so that removeVolumes takes out these volumes and leaves
                // those that others added.
                volumes.push_back(volume);
                extension->volumes.append(volume);
            }
    }
    // Looks for each volume by its pointer, since an index kept from addVolumes would be wrong
    // once the list is reordered, as removeUnordered may do. A volume that is no longer there is
    // skipped. With nothing remembered `extension` isn't used, so it may be null then.
    void removeVolumes() {
        for (KeloVolume* volume : volumes) {
            Table<KeloVolume*>& all = extension->volumes;
            const auto found = std::find(all.begin(), all.end(), volume);
            if (found != all.end()) all.removeUnordered(int(found - all.begin()));
        }
        volumes.clear();
    }

    // the render's list, to which `volumes` have been added
    SequenceDataEnvironmentVolumes* extension = nullptr;
    // Not empty only while `extension` is set: volumes are added after the test for null, and
    // removed before the pointer changes.
    std::vector<KeloVolume*> volumes;
    std::unique_ptr<SequenceDataEnvironmentGeometry> geometry;
    // Declared after `geometry` and therefore destroyed before it.
    InstalledInterface installedGeometry;
};

KeloPluginDesc& settingsEnvironment() {
    static SettingsType<SettingsEnvironment> type("SettingsEnvironment", 2005022401);
    return type;
}

} // namespace KUtils
