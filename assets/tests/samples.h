#pragma once

// Every stored class in every version, put together by hand. A field has the same value in all versions that
// hold it, and one that no other field has: so its parameter shows where it was read from.

#include "assets/record/families.h"
#include "scenedata/values/tests/bytes.h"

#include <map>
#include <optional>

struct OldVersion {
    Bytes bytes;
    std::string differences;      // its parameters where they are not those of the newest version
    std::optional<Bytes> becomes; // for a class without parameters: what is stored after reading

    OldVersion(Bytes bytes, const char* differences) : bytes(bytes), differences(differences) {}
    OldVersion(Bytes bytes, Bytes becomes) : bytes(bytes), becomes(becomes) {}
};

struct Sample {
    enum Family { bitmap, uvw, texture, brdf, material, light, camera } family;
    int type;
    Bytes newest;
    std::string parameters; // of its asset, in their order
    std::vector<OldVersion> older = {};

    std::shared_ptr<OrlKeloCore::StoredAsset> create() const;
};
std::vector<Sample> samples();

Bytes optionsOfVersion(int number, const Bytes& channelIds = Bytes(1, 117));
Bytes paramsOfVersion(int number);

// Asset text in short: the urls in their order, and for each "name=value name=r,g,b ...".
struct Document {
    explicit Document(const std::wstring& text);
    explicit Document(OrlithXMLSerializable& object);
    const std::string& lastAsset() const { return parameters.at(urls.back()); }

    std::vector<std::string> urls;
    std::map<std::string, std::string> parameters;
};
