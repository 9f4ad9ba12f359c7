#pragma once

#include "plugins/common/settings_table.h"

#include <kelo/pixels.h>

namespace KUtils {

// Finds what the render's image writer keeps for one format, such as its PngSettingsInterface. Null, with a
// message, if the writer doesn't know the format.
template<class Format> Format* findFormat(Plugin& plugin, KeloSequenceData& sequence) {
    auto* output = queryInterface<SequenceDataOutputOptions>(&sequence);
    if (!output) {
        report(plugin, sequence, "Cannot get EXT_SDATA_OUTPUT_OPTIONS interface.");
        return nullptr;
    }
    if (!output->imageWriter) {
        report(plugin, sequence, "No image writer specified.");
        return nullptr;
    }
    auto* format = queryInterface<Format>(output->imageWriter->getPlugin());
    const std::string name = plugin.getPluginTypeName() + std::string("Settings").size();
    if (!format) report(plugin, sequence, "Image writer does not support " + name + " settings.");
    return format;
}

template<class Format> class FormatSettings : public SettingsPlugin {
public:
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        if (auto* format = findFormat<Format>(*this, *sequence)) write(*format);
    }

private:
    virtual void write(Format&) = 0;
};

} // namespace KUtils
