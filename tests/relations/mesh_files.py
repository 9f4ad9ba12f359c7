"""Writes klmesh files, as other programs make them: with frames, velocities and attributes. See scenedata/klmesh/format.h."""
import struct

VERTICES, FACES, NORMALS, FACE_NORMALS, VELOCITIES, ATTRIBUTES, MAP, MAP_FACES = 0, 1, 4, 5, 7, 13, 1001, 2001
NONE = 0xFFFF


def pack(kind, triples):
    return struct.pack(f"<{3 * len(triples)}{kind}", *(x for triple in triples for x in triple))


def write_mesh_file(path, frames):
    """frames: of each, its pieces: meshes as scenekit makes them, which may have "velocities" and "attributes"."""
    data, tables = struct.pack("<7sIQ", b"klmesh", 0x1000, 0), b""
    for pieces in frames:
        tables += struct.pack("<I", len(pieces))
        for mesh in pieces:
            reach = mesh["vertices"] + [[p + 2 * v for p, v in zip(*both)]
                                        for both in zip(mesh["vertices"], mesh.get("velocities", []))]
            tables += struct.pack("<Q6fI", len(data), *map(min, *reach), *map(max, *reach), 1)
            data += piece(mesh)
    data = data[:11] + struct.pack("<Q", len(data)) + data[19:]
    with open(path, "wb") as file:
        file.write(data + tables + struct.pack("<I", 0))


def piece(mesh):
    faces = pack("I", mesh["faces"])
    channels = [(VERTICES, FACES, pack("f", mesh["vertices"])), (FACES, NONE, faces), (NORMALS, FACE_NORMALS, pack("f", mesh["normals"])),
                (FACE_NORMALS, NONE, faces), (MAP, MAP_FACES, pack("f", mesh["uvs"])), (MAP_FACES, NONE, faces)]
    if "velocities" in mesh:
        channels.append((VELOCITIES, NONE, pack("f", mesh["velocities"])))
    headers = [struct.pack("<2I2HI", 12, len(values) // 12, number, indices, 0) for number, indices, values in channels]
    if "attributes" in mesh:
        text = mesh["attributes"].encode() + b"\0"
        headers.append(struct.pack("<2I2HI", 1, len(text), ATTRIBUTES, NONE, 0))
        channels.append((ATTRIBUTES, NONE, text))
    return struct.pack("<I", len(channels)) + b"".join(headers) + b"".join(values for _, _, values in channels) + bytes(4 * len(channels))
