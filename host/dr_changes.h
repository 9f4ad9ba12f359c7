#pragma once

// A workstation's log of its scene, applied to the scene of a render server.

#include <kelo/scene.h>

#include <string>
#include <vector>

using ChangeBuffer = std::vector<unsigned char>;

// Names below which received scenes may have files read.
using TrustedFolders = std::vector<std::string>;

// 1 when the buffer ends as it should. The first record that does not lie whole inside it is the last. lack
// tells of something that the scene needs and this machine has not. The renderer takes the view that was
// chosen.
int applySceneChanges(const ChangeBuffer&, KUtils::KeloScene*, const TrustedFolders&,
                      std::string* lack = nullptr, KUtils::KeloRenderer* = nullptr);
