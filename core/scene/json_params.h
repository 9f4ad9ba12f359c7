#pragma once

// Makes parameters from what a scene file says about them.

#include "core/params/typed_params.h"
#include "core/scene/json_value.h"

#include <kelo/param_list.h>

#include <functional>

namespace KUtils {

class JsonParamReader {
public:
    // Finds what {"plugin": ...} refers to; called for such values only.
    using Resolve = std::function<PluginReference(const JsonValue&)>;
    explicit JsonParamReader(Resolve resolve) : resolve(std::move(resolve)) {}

    // Null when the value does not fit the declaration.
    ParamPtr read(const KeloParameterListDesc::ParamDecl&, const JsonValue&) const;

    // Whether the value refers to no plug-in for sure, and so can be read before all plug-ins exist.
    static bool standsAlone(const JsonValue& json) {
        return json.kind == JsonValue::numbers || json.isNumber();
    }

private:
    ParamPtr readOpen(const char* name, const JsonValue&) const;
    ParamPtr readTexture(const char* name, KeloParameterType, const JsonValue&) const;
    ParamPtr readTextures(const char* name, KeloParameterType, const JsonValue&) const;
    ParamPtr readSingle(const char* name, KeloParameterType, const JsonValue&) const;
    ParamPtr readList(const char* name, KeloParameterType, const JsonValue&) const;
    ParamPtr readNamedList(const char* name, const JsonValue&) const;
    ParamPtr readNested(const char* name, const JsonValue&) const;
    ParamPtr readPlainList(const char* name, const JsonValue&) const;
    ParamPtr readChannels(const char* name, const JsonValue&) const;
    ParamPtr readMaterials(const char* name, const JsonValue&) const;
    ParamPtr readKeys(const KeloParameterListDesc::ParamDecl&, const JsonValue&) const;
    template<class T> bool get(const JsonValue&, T&) const;

    Resolve resolve;
};

} // namespace KUtils
