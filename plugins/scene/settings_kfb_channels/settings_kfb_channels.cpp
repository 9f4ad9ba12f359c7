// Adds render channels to the image by the names under which the frame buffer shows them.

#include "imageio/region/basic_channels.h"
#include "plugins/common/channels/channel_callbacks.h"
#include "plugins/common/channels/registered.h"
#include "sdk/text/similar.h"

#include <kelo/library.h>
#include <kelo/setup.h>

#include <list>
#include <set>
#include <strings.h>

namespace KUtils {

namespace {

// Channels that differ only in name and alias, so one callback class serves them. Names are
// matched without regard to case, but the spelling here is the one the image gets.
constexpr struct {
    const char* name;
    ChannelAlias alias;
} colorElements[] = {
    {"Atmosphere", channelAtmosphere},
    {"Diffuse", channelDiffuse},
    {"Reflection", channelReflection},
    {"Refraction", channelRefraction},
    {"Self-illumination", channelSelfIllumination},
    {"Shadow", channelShadow},
    {"Specular", channelSpecular},
    {"Lighting", channelLighting},
    {"GI", channelGI},
    {"Caustics", channelCaustics},
    {"Raw GI", channelRawGI},
    {"Raw Light", channelRawLight},
    {"Raw Shadow", channelRawShadow},
    {"Material ID", channelMaterialID},
    {"Node ID", channelNodeID},
    {"Reflection Filter", channelReflectionFilter},
    {"Raw Reflection", channelRawReflection},
    {"Refraction Filter", channelRefractionFilter},
    {"Raw Refraction", channelRawRefraction},
    {"Real Color", channelRealColor},
    {"Background", channelBackground},
    {"Wire Color", channelWireColor},
    {"Matte Shadow", channelMatteShadow},
    {"Total Light", channelTotalLight},
    {"Raw Total Light", channelRawTotalLight},
    {"Bump Normal", channelBumpNormal},
    {"Sample Rate", channelSampleRate},
    {"SSS2", channelSSS2},
};

// Names that makeCallback handles one by one. A name added here without a branch there would be
// offered as a choice and then rejected as unknown.
constexpr const char* otherElements[] = {"RGB color", "Alpha", "ZDepth", "Velocity", "RenderID", "Normals"};

// The views point at string literals, so they stay valid after the vector is gone. Both the
// choices in the parameter's hint and the suggestions for misspelt names come from this list.
std::vector<std::string_view> getKnownNames() {
    std::vector<std::string_view> names(std::begin(otherElements), std::end(otherElements));
    for (const auto& element : colorElements) names.push_back(element.name);
    return names;
}

// Gives text of the form "enum=(RGB color; Alpha; ...; SSS2)". The string is static because the
// caller gets a bare pointer into it; it is built on the first call.
const char* getChoices() {
    static const std::string choices = [] {
        std::string text = "enum=(";
        for (std::string_view name : getKnownNames())
            text.append(text.back() == '(' ? "" : "; ").append(name);
        return text + ")";
    }();
    return choices.c_str();
}

// Orders names so that "diffuse" and "Diffuse" count as equal; a set with this order keeps
// whichever of them was inserted first.
struct IgnoringCase {
    bool operator()(const char* a, const char* b) const { return strcasecmp(a, b) < 0; }
};

} // namespace

class SettingsKFBChannels : public RenderChannelBase {
public:
    using RenderChannelBase::RenderChannelBase;
    PluginBase* getPlugin() override { return this; }

    void describe(Parameters& table) {
        table.addList(
            "channel_names", paramtype_string,
            "A list of strings that represent render channel names. There are too many to list here - "
            "see pixelbuffer for the list of RegionChannelAlias items that are available for the kfb",
            ParamHint{getChoices()});
        table.add("zdepth_black", depthBlack, 0.001f, "Where the black color starts in zdepth");
        table.add("zdepth_white", depthWhite, 1500, "Where the white color starts in zdepth");
        table.add("zdepth_clamp", depthClamp, false,
                  "whether we should clamp between near and far or allow outliers");
    }

    void registerChannel(KeloSequenceData* sequence) override {
        // Must come before makeCallback, which copies the depth settings into the ZDepth callback.
        paramList.cacheParams(0, TracePoint());
        auto* list = queryInterface<SequenceDataOutputChannels>(sequence);
        if (!list) {
            if (sequence->progress)
                sequence->progress->WarningMsg(
                    "Missing Render Channel interface-  KFB render channels will not be available");
            return;
        }
        // Callbacks of a finished render are freed here, not in renderEnd. Without a renderEnd in
        // between, a further call keeps the channels it already has and adds to them.
        if (std::exchange(hasEnded, false)) channels.clear();

        // Holds the parameter's own string pointers, not copies, so it must not outlive this call.
        // Duplicates fall out here, and the order of the user's list is lost: the names come out
        // alphabetically.
        std::set<const char*, IgnoringCase> names;
        KeloPluginParameter* given = paramList.getParam("channel_names");
        for (int i = 0; given && i < given->getCount(0); i++)
            if (const char* name = given->getString(i, 0)) names.insert(name);
        // These three go ahead of the others in this fixed order, if asked for. Erasing them keeps
        // the loop below from adding them again.
        for (const char* first : {"RGB color", "Alpha", "ZDepth"})
            if (names.erase(first)) add(*list, makeCallback(first));
        for (const char* name : names) {
            // Null for an unknown name: the user gets a warning with a similar name, if one is
            // found, and add() ignores the null.
            Callback callback = makeCallback(name);
            if (!callback && sequence->progress)
                sequence->progress->WarningMsg("There is no render channel \"%s\"%s\n", name,
                                               suggestName(name, getKnownNames()).c_str());
            add(*list, std::move(callback));
        }
    }
    int getChannelIndex() override { return 0; }

    // `channels` stays until the next registerChannel: the image may ask the callbacks until the core has
    // emptied its own list.
    void renderEnd(KeloRenderer*) override {
        for (Channel& channel : channels) channel.registered.renderEnd();
        hasEnded = true;
    }

private:
    using Callback = std::unique_ptr<RegionChannelCallback>;
    // The registration refers to the callback, so the callback is declared first: members are
    // destroyed in reverse order, and the registration goes before what it refers to.
    struct Channel {
        Callback callback;
        RegisteredChannel registered;
    };

    // Makes the callback for a name in any case, or returns null if the name is unknown. It
    // registers nothing; the caller passes the result to add().
    Callback makeCallback(const char* name) const {
        const auto is = [&](const char* known) { return strcasecmp(name, known) == 0; };
        if (is("RGB color")) return std::make_unique<RGBChannelCallback>();
        if (is("Alpha")) return std::make_unique<AlphaChannelCallback>();
        if (is("Velocity")) return std::make_unique<VelocityChannelCallback>();
        if (is("RenderID")) return std::make_unique<RenderIDChannelCallback>();
        if (is("Normals")) return std::make_unique<NormalChannelCallback>();
        if (is("ZDepth")) {
            auto depth = std::make_unique<ZDepthChannelCallback>();
            depth->black = depthBlack;
            depth->white = depthWhite;
            depth->clamp = depthClamp;
            return depth;
        }
        for (const auto& element : colorElements)
            if (is(element.name)) return std::make_unique<ColorChannelCallback>(element.name, element.alias);
        return nullptr;
    }

    // Registers the callback unless it is null or its alias is already in the image, whether from
    // this plug-in or another. A channel the user set up separately under the same alias thus
    // wins, and the new callback is simply freed.
    void add(SequenceDataOutputChannels& list, Callback callback) {
        const auto isSame = [&](RegionChannelCallback* other) {
            return other && other->getAlias() == callback->getAlias();
        };
        // The null test must stand first, as isSame reads the callback's alias.
        if (!callback || std::ranges::any_of(list.channels, isSame)) return;
        Channel& channel = channels.emplace_back();
        channel.callback = std::move(callback);
        channel.registered.append(list, *channel.callback);
    }

    float depthBlack, depthWhite;
    bool depthClamp;
    // A list, not a vector: its elements keep their addresses while others are added, so what was
    // registered stays where it is.
    std::list<Channel> channels;
    bool hasEnded = false;
};

KeloPluginDesc& settingsKFBChannels() {
    static PluginType<SettingsKFBChannels> type("SettingsKFBChannels", 200909121303,
                                                {RenderSettingsInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("SettingsKFBChannels",
                    "This plugin will let you specify which render channels to utilize",
                    KUtils::settingsKFBChannels)
