#pragma once

// For small programs that write stored files, as the modeller's dialogs would. A failure ends them.

#include "assets/files/asset_files.h"
#include "assets/model/brdfs.h"
#include "assets/model/materials.h"
#include "assets/options/all_options.h"

#include <fstream>

namespace OrlKeloCore {

template<class T> std::shared_ptr<T> make(auto fill) {
    auto object = std::make_shared<T>();
    fill(*object);
    return object;
}

inline BRDFPtr matt(const Color& color, TexturePtr texture = nullptr) {
    return make<Diffuse_BRDF>([&](auto& layer) {
        layer.color = color;
        layer.color_tex = texture;
    });
}

inline MaterialPtr layered(const wchar_t* name, std::vector<BRDFPtr> layers) { // the topmost first
    return make<MaterialLayeredBRDF>([&](auto& material) {
        material.name = name;
        material.brdfs = layers;
    });
}

inline void save(const std::string& path, const MaterialPtr& material) {
    OrlMatFile file;
    file.materials = {material};
    std::ofstream out(path, std::ios::binary);
    if (!file.write(out) || !out.flush()) throw std::runtime_error("cannot write " + path);
}

// The bytes of its record, with nothing before them.
inline void save(const std::string& path, StoredObject& object) {
    QuickArchive archive;
    if (!object.serialize(archive)) throw std::runtime_error("cannot store " + path);
    std::string bytes(archive.bytesLeft(), 0);
    archive.readBytes(bytes.data(), bytes.size());
    if (!(std::ofstream(path, std::ios::binary) << bytes << std::flush))
        throw std::runtime_error("cannot write " + path);
}

} // namespace OrlKeloCore
