#pragma once

// What a workstation sends to its render servers: the log of its scene and the settings of its render, in one
// archive file.

#include "sdk/archive/quick_archive.h"

#include <string>
#include <vector>

class AdvancedPluginRenderer;
namespace KUtils {
class KeloScene;
}

// Names below which received scenes may have files read.
using TrustedFolders = std::vector<std::string>;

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

    using ChangeBuffer = std::vector<unsigned char>;
    std::vector<ChangeBuffer> changes;

private:
    bool readDescription(OrlKeloCore::QuickArchive&, int version);
    bool readChanges(OrlKeloCore::QuickArchive&);
    void readSettings(OrlKeloCore::QuickArchive&);

    std::vector<std::wstring> files;
    std::wstring descriptionPath;
    AdvancedPluginRenderer* renderer;
};

// Assets that come with a scene.
class DRPackFile : public OrlKeloCore::OrlithSerializable {
public:
    bool serialize(OrlKeloCore::QuickArchive&) override;
    bool deserialize(OrlKeloCore::QuickArchive&) override;
};

// 1 when the buffer ends as it should. The first record that does not lie whole inside it is the last. lack
// tells of something that the scene needs and this machine has not.
int applySceneChanges(const XMLDRScene::ChangeBuffer&, KUtils::KeloScene*, const TrustedFolders&,
                      std::string* lack = nullptr);

bool writeDRSceneXml(const std::vector<std::wstring>& files, const std::wstring& path);

// The scripts' temporary folder, or one of our own without scripts.
const std::wstring& getDRTempFolder();

bool setDRControlPort(int port); // false for ports that are taken by others
int getDRControlPort();
