#pragma once

// The renderer belongs to the scripts, and is looked up anew every time. Without one, all of this gives false
// and does nothing. What would change a scene under its render throws.

#include "sdk/params/parameter.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

bool isRenderingImage();
bool wasRenderCancelled();
bool isRTActive();
void cancelCurrentRender();            // and waits for its end
bool chooseKLSceneExport(bool choose); // asks for the file that renders write their scene to, or ends that

void prepareEngines(bool distributed, int engineMode, bool withoutLocalhost);
void setRTParams(float noiseThreshold, float timeLimit, int sampleLimit, bool showNoiseMask,
                 bool stopWhenDone);

// The lists are asked for only when there is a plug-in to take them.
using ParameterList = std::vector<std::unique_ptr<KUtils::KeloPluginParameter>>;
void createStaticMeshPlugin(const std::wstring& name, const std::function<ParameterList()>& takeLists,
                            bool dynamic);
