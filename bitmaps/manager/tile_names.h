#pragma once

// File names that stand for many files: one for each unit square of the texture, such as "skin.<UDIM>.exr" or
// "skin_$2U_$2V.exr", and one for each value of a user's token, such as "<plate>.png".

#include <functional>
#include <string>
#include <vector>

namespace KUtils {

enum TileKind : int {
    tilesUDIM = 1,
    tilesUVTile = 2,
    tilesPattern = 3,
    tilesOfAnyKind = 3,
    tilesByToken = 4
};

// A combination of TileKinds; 0 for the name of a single file. tokens, which may be null, receives the user's
// tokens in the name.
int getTileNameKind(const std::string& name, std::vector<std::string>* tokens);
// Whether the name is that of the file, or stands for a series to which the file belongs: the tiles of a
// texture, or a mesh's frames.
bool standsFor(const std::string& name, const std::string& file);

std::string expandTileName(const std::string& name, int kind, int u, int v);
// Tokens without a value vanish.
std::string expandUserTokens(std::string name, const std::vector<std::string>& tokens,
                             const std::function<const char*(const char* token)>& getValue);

} // namespace KUtils
