"""Shapes and plug-ins for the example scenes: small functions that return lists, and a writer for scene files.

Lengths are metres, z points up. A mesh is a dict of flat lists: vertices and normals (x, y, z each), faces
(three indices each) and one uv set.
"""
import itertools
import json
import math
import random
import struct
import zlib


# --- vectors

def sub(a, b): return [a[i] - b[i] for i in range(3)]
def dot(a, b): return sum(a[i] * b[i] for i in range(3))
def cross(a, b): return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]


def unit(a):
    size = math.sqrt(dot(a, a)) or 1
    return [x / size for x in a]


# --- placements: {"matrix": three columns, "offset": a point}

def place(x=0, y=0, z=0, turn=0, scale=1):
    """Turned about z, in degrees."""
    c, s = math.cos(math.radians(turn)) * scale, math.sin(math.radians(turn)) * scale
    return {"matrix": [c, s, 0, -s, c, 0, 0, 0, scale], "offset": [x, y, z]}


def look(eye, target, up=(0, 0, 1)):
    """Looks along its own -z: cameras and lights stand this way."""
    back = unit(sub(eye, target))
    right = unit(cross(up, back))
    return {"matrix": right + cross(back, right) + back, "offset": list(eye)}


# --- meshes

def grid(rows, columns, point):
    """point(v, u), both 0 to 1, gives a position; faces look along d/du x d/dv."""
    positions = [point(i / rows, j / columns) for i in range(rows + 1) for j in range(columns + 1)]
    mesh = {"vertices": positions, "uvs": [[j / columns, i / rows, 0] for i in range(rows + 1) for j in range(columns + 1)],
            "faces": []}
    for i in range(rows):
        for j in range(columns):
            a = i * (columns + 1) + j
            b = a + columns + 1
            mesh["faces"] += [[a, a + 1, b + 1], [a, b + 1, b]]
    return smooth(mesh)


def smooth(mesh):
    """Normals at the corners, weighted by area; corners at one place share theirs."""
    sums = {}
    key = lambda p: tuple(round(x, 6) for x in p)
    vertices = mesh["vertices"]
    for a, b, c in mesh["faces"]:
        n = cross(sub(vertices[b], vertices[a]), sub(vertices[c], vertices[a]))
        for i in (a, b, c):
            total = sums.setdefault(key(vertices[i]), [0, 0, 0])
            for k in range(3): total[k] += n[k]
    mesh["normals"] = [unit(sums.get(key(p), [0, 0, 1])) for p in vertices]
    return mesh


def lathe(profile, segments=48):
    """A profile of (radius, height), from bottom to top outside, turned about z."""
    steps = len(profile) - 1

    def point(v, u):
        r, h = profile[round(v * steps)]
        return [r * math.cos(2 * math.pi * u), r * math.sin(2 * math.pi * u), h]
    return grid(steps, segments, point)


def sphere(radius, segments=48):
    half = segments // 2
    return lathe([(radius * math.sin(math.pi * i / half), -radius * math.cos(math.pi * i / half)) for i in range(half + 1)],
                 segments)


def box(width, depth, height, bevel=0.0, steps=2):
    """Stands on z = 0, centred; a bevel rounds its edges. Each side has the uv square."""
    size, middle = (width / 2, depth / 2, height / 2), (0, 0, height / 2)
    mesh = {"vertices": [], "uvs": [], "normals": [], "faces": []}
    sides = [(0, 1, 2, 1), (1, 2, 0, 1), (2, 0, 1, 1), (0, 2, 1, -1), (1, 0, 2, -1), (2, 1, 0, -1)]
    inner = [s - bevel for s in size]
    stops = [-1 - (steps - i) / steps for i in range(steps)] + [-1, 1] + [1 + (i + 1) / steps for i in range(steps)] \
        if bevel else [-1, 1]
    for axis, u_axis, v_axis, sign in sides:
        first = len(mesh["vertices"])
        for v in stops:
            for u in stops:
                core, out = [0, 0, 0], [0, 0, 0]
                core[axis], out[axis] = sign * inner[axis], sign
                for a, t in ((u_axis, u), (v_axis, v)):
                    core[a] = max(-1, min(1, t)) * inner[a]
                    out[a] = math.tan((abs(t) - 1) * math.pi / 4) * (1 if t > 0 else -1) if abs(t) > 1 else 0
                normal = unit(out)
                mesh["vertices"].append([core[k] + normal[k] * bevel + middle[k] for k in range(3)])
                mesh["normals"].append(normal)
                mesh["uvs"].append([max(0, min(1, (u + 1) / 2)), max(0, min(1, (v + 1) / 2)), 0])
        n = len(stops)
        for i in range(n - 1):
            for j in range(n - 1):
                a = first + i * n + j
                mesh["faces"] += [[a, a + 1, a + n + 1], [a, a + n + 1, a + n]]
    return mesh


def quad(corner, u, v, repeat=(1, 1)):
    """A rectangle that looks along u x v."""
    add = lambda *vs: [sum(x) for x in zip(*vs)]
    n = unit(cross(u, v))
    return {"vertices": [list(corner), add(corner, u), add(corner, u, v), add(corner, v)], "normals": [n] * 4,
            "uvs": [[0, 0, 0], [repeat[0], 0, 0], [repeat[0], repeat[1], 0], [0, repeat[1], 0]],
            "faces": [[0, 1, 2], [0, 2, 3]]}


def cage(blocks, size):
    """The outside of cubes on a lattice, as quads that share their vertices: a rough shape to be smoothed."""
    numbers, quads = {}, []
    for block in sorted(blocks):
        for axis, sign in itertools.product(range(3), (1, -1)):
            if tuple(x + sign * (k == axis) for k, x in enumerate(block)) in blocks: continue
            corners = []
            for u, v in ((0, 0), (1, 0), (1, 1), (0, 1))[::sign]:
                step = {axis: int(sign > 0), (axis + 1) % 3: u, (axis + 2) % 3: v}
                corners.append(numbers.setdefault(tuple(x + step[k] for k, x in enumerate(block)), len(numbers)))
            quads.append(corners)
    return {"vertices": [[x * size for x in p] for p in numbers], "quads": quads}


def moved(mesh, x=0, y=0, z=0, turn=0):
    c, s = math.cos(math.radians(turn)), math.sin(math.radians(turn))
    rotate = lambda p: [c * p[0] - s * p[1], s * p[0] + c * p[1], p[2]]
    shift = lambda p: [p[0] + x, p[1] + y, p[2] + z]
    return {**mesh, "vertices": [shift(rotate(p)) for p in mesh["vertices"]], "normals": [rotate(n) for n in mesh["normals"]]}


def joined(*meshes):
    whole = {"vertices": [], "normals": [], "uvs": [], "faces": []}
    for mesh in meshes:
        first = len(whole["vertices"])
        whole["faces"] += [[i + first for i in face] for face in mesh["faces"]]
        for part in ("vertices", "normals", "uvs"): whole[part] += mesh[part]
    return whole


# --- textures

def write_png(path, width, height, pixel):
    """pixel(x, y) gives red, green and blue, 0 to 255, and alpha if the picture has one."""
    rows = b"".join(b"\0" + bytes(int(max(0, min(255, c))) for x in range(width) for c in pixel(x, y)) for y in range(height))
    chunk = lambda kind, data: struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))
    color_type = 6 if len(rows) == height * (1 + 4 * width) else 2
    with open(path, "wb") as f:
        f.write(b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", struct.pack(">IIBBBBB", width, height, 8, color_type, 0, 0, 0))
                + chunk(b"IDAT", zlib.compress(rows, 9)) + chunk(b"IEND", b""))


class Noise:
    """Smooth noise in [-1, 1] that repeats after a whole number of cells."""
    def __init__(self, seed, cells_x, cells_y):
        rng = random.Random(seed)
        self.size = cells_x, cells_y
        self.values = [[rng.uniform(-1, 1) for _ in range(cells_x)] for _ in range(cells_y)]

    def __call__(self, u, v):
        nx, ny = self.size
        x, y = u * nx, v * ny
        i, j = math.floor(x), math.floor(y)
        ease = lambda t: t * t * (3 - 2 * t)
        s, t = ease(x - i), ease(y - j)
        at = lambda a, b: self.values[b % ny][a % nx]
        top, bottom = at(i, j) * (1 - s) + at(i + 1, j) * s, at(i, j + 1) * (1 - s) + at(i + 1, j + 1) * s
        return top * (1 - t) + bottom * t


# --- scenes

class Scene:
    def __init__(self):
        self.plugins = []

    def add(self, kind, name, **params):
        """Adds an instance; what it returns stands for it in other parameters."""
        self.plugins.append({"type": kind, "name": name, "params": params})
        return {"plugin": name}

    def settings(self, width, height, **params):
        self.add("SettingsOutput", "/output", img_width=width, img_height=height, **params)

    def material(self, name, **params):
        return self.add("MtlSingleBRDF", name, brdf=self.add("BRDFKeloMtl", name + "/brdf", **params))

    def bitmap(self, name, file):
        """The texture over the first uv set."""
        return self.add("TexBitmap", name, bitmap=self.add("BitmapBuffer", name + "/buffer", file=file, color_space=2),
                        uvwgen=self.add("UVWGenChannel", name + "/uvw", uvw_channel=1))

    def shape(self, name, mesh):
        flat = lambda lists, digits: [round(x, digits) for one in lists for x in one]
        return self.add("GeomStaticMesh", name, vertices=flat(mesh["vertices"], 4), normals=flat(mesh["normals"], 3),
                        faces=flat(mesh["faces"], 0),
                        map_channels=[{"channel": 1, "vertices": flat(mesh["uvs"], 4), "faces": flat(mesh["faces"], 0)}])

    def quads(self, name, mesh):
        """Each as two triangles whose common edge is hidden: three bits a triangle, ten triangles a number."""
        shown = [0b011, 0b110] * len(mesh["quads"])
        return self.add("GeomStaticMesh", name, vertices=[round(x, 4) for p in mesh["vertices"] for x in p],
                        faces=[i for a, b, c, d in mesh["quads"] for i in (a, b, c, a, c, d)],
                        edge_visibility=[sum(bits << 3 * k for k, bits in enumerate(shown[i:i + 10])) for i in range(0, len(shown), 10)])

    def mesh(self, name, mesh, material, transform=None, **params):
        """A node that places a mesh, or a shape that several nodes share."""
        geometry = mesh if "plugin" in mesh else self.shape(name + "/mesh", mesh)
        return self.add("OrlithNode", name, geometry=geometry, material=material, transform=transform or place(), **params)

    def write(self, path):
        with open(path, "w") as f:
            f.write('{ "kelo_scene": 1,\n  "plugins": [\n    ')
            f.write(",\n    ".join(json.dumps(plugin, separators=(",", ":")) for plugin in self.plugins))
            f.write("\n  ]\n}\n")
