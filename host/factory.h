#pragma once

#include "sdk/params/parameter.h"

#include <kelo/scene.h>

#include <memory>
#include <unordered_map>

// The parameters that the host made or was given for its plug-ins: they live until the scene is cleared.
class PluginManagerUtilsBase::Factory {
public:
    void insert(KUtils::KeloPluginParameter* parameter) {
        if (parameter && !parameters.contains(parameter)) parameters.emplace(parameter, parameter);
    }
    template<class Parameter, class... Args> Parameter* make(Args&&... args) {
        auto* parameter = new Parameter(std::forward<Args>(args)...);
        insert(parameter);
        return parameter;
    }
    void deleteAll() { parameters.clear(); }
    size_t count() const { return parameters.size(); }

private:
    std::unordered_map<KUtils::KeloPluginParameter*, std::unique_ptr<KUtils::KeloPluginParameter>> parameters;
};
using Factory = PluginManagerUtilsBase::Factory;
