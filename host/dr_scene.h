#pragma once

// What a workstation sends to its render servers: the log of its scene and the settings of its render, in one
// archive file.

#include "host/dr_changes.h"
#include "sdk/archive/quick_archive.h"

class AdvancedPluginRenderer;

class XMLDRScene : public OrlKeloCore::OrlithSerializable {
public:
    // To save: the scene changes are taken from the renderer's log, unless its engine asks for them itself.
    XMLDRScene(std::vector<std::wstring> files, AdvancedPluginRenderer*);
    // To load: old files hold a scene description, which goes to its path.
    XMLDRScene(std::wstring descriptionPath, AdvancedPluginRenderer*);

    bool serialize(OrlKeloCore::QuickArchive&) override;
    bool deserialize(OrlKeloCore::QuickArchive&) override;
    virtual bool saveToFile(const std::wstring& path);
    virtual bool LoadFromFile(const std::wstring& path);

    std::vector<ChangeBuffer> changes;

private:
    bool readDescription(OrlKeloCore::QuickArchive&, int version);
    bool readChanges(OrlKeloCore::QuickArchive&);
    void readSettings(OrlKeloCore::QuickArchive&);

    std::vector<std::wstring> files;
    std::wstring descriptionPath;
    AdvancedPluginRenderer* renderer;
};
