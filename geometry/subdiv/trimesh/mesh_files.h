#pragma once

// For programs that link this library; the renderer does not use it.
//
// Meshes in files. The text form is a count and a line "(x y z)" for each vertex, then a count and a line
// "(a b c) (three edge values)" for each face. Of a 3DS file the last object is read.

#include "geometry/subdiv/trimesh/tri_mesh.h"

#include <string>
#include <string_view>

namespace KUtils {

std::string writeText(const TriMesh&, float scale);
int saveText(const TriMesh&, const char* fileName, float scale); // 0, or the system's error number

// false: the text or the bytes are damaged, and the mesh is empty.
bool readText(TriMesh&, std::string_view text, float scale);
bool read3DS(TriMesh&, std::string_view bytes);
// Reads a 3DS file or the text form, by the name's extension; the scale is that of the text form. A file that
// cannot be opened leaves the mesh as it is, and so does a PLY file, for which there is no reader.
bool loadMesh(TriMesh&, const char* fileName, float scale);

} // namespace KUtils
