#pragma once

#include "sdk/archive/quick_archive.h"

// In old scenes an entity names its scene material in an attribute, and a linked material stands for one of
// the modeller's. Now the modeller's materials carry the scene's, and entities simply use them.
//
// Asks the user, backs the model's file up and makes that change as one operation of the modeller. Where any
// of it fails, the model and the scene list are as they were: storedMaterials is where the list was read
// from.
void upgradeScene(const OrlKeloCore::QuickArchive& storedMaterials);
