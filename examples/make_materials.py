#!/usr/bin/python3
"""Writes the scene with each material on a ball, and the measurement that one of them needs."""
import math
import os

from scenekit import Scene, cage, look, place, quad, sphere, write_png

os.chdir(os.path.dirname(os.path.abspath(__file__)))
s = Scene()


def new(kind, **params):
    return s.add(kind, f"/{len(s.plugins)}/{kind}", **params)


def stack(*layers, **params):
    return new("MtlOrlith", brdfs=list(layers), **params)


def paint(*color):
    return new("BRDFDiffuse", color=list(color))


def coat(glossiness=1, **params):
    """Reflects as lacquer does, unless its share is given."""
    if "transparency" not in params:
        params["transparency_tex"] = new("TexFresnel", white_color=[0, 0, 0, 1], black_color=[1, 1, 1, 1])
    return new("BRDFReflection", hilightGlossiness=glossiness, reflectionGlossiness=glossiness, subdivs=1, **params)


def glass(**params):
    return new("BRDFRefraction", **{"glossiness": 1, "subdivs": 1, "trace_depth": 8, "affect_shadows": True, **params})


def mapped(kind, u, v, **params):
    uvwgen = new("UVWGenChannel", uvw_channel=1, uvw_transform={"matrix": [u, 0, 0, 0, v, 0, 0, 0, 1], "offset": [0, 0, 0]})
    return new(kind, uvwgen=uvwgen, **params)


def two_tone(x, y):
    """Eight tiles: a sheen that turns from green to violet as the light comes from further aside."""
    half, aside = (x % 32 + 0.5) / 32 * math.pi / 2, x // 32 / 7
    sheen = 255 * (0.03 + 0.97 * math.cos(half) ** 40) * math.cos(aside * 1.4)
    return sheen * min(1, 0.1 + 2 * aside), sheen * max(0.1, 1 - 2 * aside), sheen * min(1, 0.5 + aside)


write_png("textures/measured.png", 256, 32, two_tone)
white = [1, 1, 1]
stripes = mapped("TexChecker", 4, 0.5, white_color=[1, 1, 1, 1], black_color=[0, 0, 0, 1])
BALLS = {
    "lacquer": stack(coat(), paint(0.5, 0.04, 0.03)),
    "brushed": stack(coat(0.75, transparency=white, color=[0.9, 0.65, 0.35], anisotropy=0.6)),
    "glass": stack(coat(), glass(fog_color=[0.6, 0.9, 0.8])),
    "frosted": stack(coat(), glass(glossiness=0.8)),
    "wax": stack(coat(0.85), glass(translucency_on=True, glossiness=0.3, fog_color=[0.9, 0.5, 0.2], translucency=[0.8] * 3)),
    "lamp": stack(new("BRDFLight", color=[2.5, 1.5, 0.6], transparency=stripes, multiplyByOpacity=True), paint(0.1, 0.1, 0.1)),

    "measured": stack(new("BRDFSampled", transparency=[0, 0, 0], subdivs=1,
                          brdf_bitmap=new("BitmapBuffer", file="textures/measured.png", color_space=0))),
    "layers": new("MtlLayeredBRDF", brdfs=[coat(0.7, shaderType=2), paint(0.05, 0.25, 0.08)]),
    "bump": new("MtlBump", base_mtl=stack(coat(0.9), paint(0.05, 0.15, 0.45)), bump_tex_color=mapped("TexBulge", 20, 10),
                bump_tex_mult=0.012),
    "angle blend": new("MtlAngleBlend", mtl_one=stack(paint(0.15, 0.01, 0.2)), mtl_two=stack(paint(0.9, 0.6, 0.3)),
                       flip_view_dir=True),
    "multi": new("MtlMulti", mtls_list=[stack(paint(0.7, 0.7, 0.7)), stack(coat(), paint(0.02, 0.02, 0.02))], ids_list=[0, 1]),
    "id": new("MtlMaterialID", base_mtl=stack(paint(0.7, 0.45, 0.05)), material_id_number=7),

    "wrapper": new("MtlWrapper", base_material=stack(paint(0.7, 0.05, 0.3)), generate_gi=4),
    "paper": new("Mtl2Sided", front=stack(paint(0.8, 0.8, 0.7)), back=stack(paint(0.8, 0.3, 0.1)), translucency=[0.4] * 3),
    "two sides": new("MtlSkp2Sided", front=stack(paint(0.1, 0.3, 0.35)), back=stack(paint(0.8, 0.5, 0.1))),
    "toon": new("MtlToon", base_mtl=stack(paint(0.8, 0.6, 0.15)), lineWidth=3),
    "toon block": new("MtlToon", base_mtl=stack(paint(0.3, 0.6, 0.8)), lineWidth=3),
    "round edges": new("MtlRoundEdges", base_mtl=stack(coat(0.9), paint(0.5, 0.5, 0.5)), radius=0.05),
}

s.settings(900, 500)
new("CameraDefault")
new("RenderView", transform=look((0, -8, 5.2), (0, 0, 0.25)), fov=0.72)
new("SettingsGI", on=True, primary_engine=2, secondary_engine=2)
new("SettingsDMCGI", subdivs=1, depth=2)
new("SettingsImageSampler", type=0, fixed_subdivs=6)
new("SettingsColorMapping", type=6, bright_mult=0.5, gamma=2.2, subpixel_mapping=True)
new("LightDome", color=[0.8, 0.9, 1], intensity=0.5, subdivs=1)
new("LightRectangle", transform=look((-3.5, -2, 5), (0, 0, 0.3)), u_size=1.2, v_size=1.2, color=[1, 0.94, 0.85], intensity=18,
    subdivs=1)
tiles = mapped("TexChecker", 20, 20, white_color=[0.5, 0.5, 0.48, 1], black_color=[0.3, 0.31, 0.34, 1])
s.mesh("/floor", quad((-10, -10, 0), (20, 0, 0), (0, 20, 0)), stack(new("BRDFDiffuse", color_tex=tiles)))

# Bowls show both sides of their faces, and blocks have edges.
round_shape = sphere(0.4, 48)
ball, banded = s.shape("/ball", round_shape), s.shape("/banded", round_shape)
s.plugins[-1]["params"]["face_mtlIDs"] = [face // (2 * 48 * 3) % 2 for face in range(len(round_shape["faces"]))]
bowl = s.shape("/bowl", {**round_shape, "faces": round_shape["faces"][:2 * 48 * 15]})
steps = cage({(x, y, z) for x in (-1, 0) for y in (-1, 0) for z in (-1, 0)} - {(0, -1, 0)}, 0.3)
block = s.quads("/block", steps)
shapes = {"multi": banded, "paper": bowl, "two sides": bowl, "toon block": block, "round edges": block}
for i, (name, material) in enumerate(BALLS.items()):
    shape = shapes.get(name, ball)
    s.mesh("/" + name, shape, material, place(i % 6 - 2.5, 1.35 - i // 6 * 1.35, 0.3 if shape is block else 0.4, -25))
s.write("materials.klscene")
