#!/usr/bin/python3
"""Writes the sheets of textures: each on a tile, above as colour and below as bump."""

import os

from scenekit import Scene, look, place, quad

COLUMNS = 6


def sheet(path, tiles):
    """A tile is (type, how often the map repeats, parameters); a parameter may be a function of the scene."""
    s = Scene()
    rows = -(-len(tiles) // COLUMNS)
    width, height = COLUMNS * 1.1, rows * 1.6
    s.settings(200 * COLUMNS, round(200 * COLUMNS * height / width))
    s.add("CameraDefault", "/camera", orthographic=True)
    s.add("RenderView", "/view", orthographic=True, orthographicWidth=width,
          transform=look((width / 2, -height / 2, 10), (width / 2, -height / 2, 0), up=(0, 1, 0)))
    s.add("SettingsImageSampler", "/sampler", type=0, fixed_subdivs=2)
    s.add("SettingsColorMapping", "/colors", gamma=2.2)
    s.add("LightOmni", "/sun", transform=look((-60, 60, 70), (0, 0, 0)), decay=0, intensity=1.5, shadows=False)
    plaster = s.material("/plaster", diffuse=[0.45, 0.45, 0.45, 1])
    for i, (kind, repeat, params) in enumerate(tiles):
        name = f"/{i}/{kind}"
        params = {key: value(s, f"{name}/{key}") if callable(value) else value for key, value in params.items()}
        if repeat:
            params["uvwgen"] = s.add("UVWGenChannel", name + "/uvw", uvw_channel=1, uvw_transform={
                "matrix": [repeat, 0, 0, 0, repeat, 0, 0, 0, 1], "offset": [-repeat / 2, -repeat / 2, 0]})
        texture = s.add(kind, name, **params)
        x, y = i % COLUMNS * 1.1 + 0.05, -(i // COLUMNS) * 1.6 - 1.05
        s.mesh(name + "/color", quad([-0.5, -0.5, 0], [1, 0, 0], [0, 1, 0]), s.material(name + "/color/mtl", diffuse=texture),
               {"matrix": [1, 0, 0, 0, 1, 0, 0, 0, 1], "offset": [x + 0.5, y + 0.5, 0]})
        relief = s.add("MtlBump", name + "/bump/mtl", base_mtl=plaster, bump_tex_color=texture, bump_tex_mult=0.01)
        s.mesh(name + "/bump", quad([-0.5, -0.5, 0], [1, 0, 0], [0, 0.45, 0], repeat=(1, 0.45)), relief,
               place(x + 0.5, y + 0.02))
    s.write(path)


SMALL_LIBRARIES = [
    ("TexChecker", 3, {}),
    ("TexGrid", 4, {}),
    ("TexBulge", 4, {}),
    ("TexCloth", 3, dict(u_color=[0.7, 0.1, 0.08, 1], v_color=[0.8, 0.7, 0.5, 1], randomness=0.1, bright_spread=0.4)),
    ("TexMarble", 2, dict(vein_color_tex=[0.08, 0.1, 0.1, 1], filler_color_tex=[0.75, 0.73, 0.7, 1], amplitude=1)),
    # The rings repeat in every unit square, and only near this age are they as wide as their layer_size says.
    ("TexWood", 1, dict(age=-0.125, layer_size=0.02, center_u=0.3, amplitude_x=0.1, amplitude_y=0.1, ripples_x=3, ripples_y=3,
                        depth_max=4, u=0.45, v=-0.25, w=0.8, h=0.8, placement_type=1)),
    ("TexGranite", 0.6, {}),
    ("TexRock", 0.6, dict(diffusion=0.3)),
    ("TexLeather", 1, dict(cell_color=[0.3, 0.12, 0.05], crease_color=[0.04, 0.015, 0.01])),
    ("TexCellular", 2, dict(density=2.5)),
    ("TexCellular", 2, dict(density=2.5, type=1, fractal=True)),
    ("TexCellular", 2, dict(density=2.5, type=3, spread=0.05)),
    ("TexNoise", 6, dict(use_3d_mapping=False, noiseType=1, octaves=5, persistence=2, amplitude1=2)),
    ("TexNoise", 20, dict(use_3d_mapping=False, noiseType=3, octaves=4, frequency1=0.3)),
    ("TexWater", 1, dict(use_3d_mapping=False, resolution=2, wind_magnitude=8, choppy_mult=40, height_mult=40)),
    ("TexUVW", 2, {}),
]


def node(kind, **params):
    return lambda s, name: s.add(kind, name, **{
        key: value(s, f"{name}/{key}") if callable(value) else value for key, value in params.items()})


def placed(**params):
    return node("UVWGenMayaPlace2dTexture", **params)


def noise(**params):
    return ("TexNoiseMaya", 1, dict(use_3d_mapping=False, dimensions=2) | params)


def fluid(**params):
    colors = [[1, 0, 0], [0, 0, 0], [0, 1, 0], [0, 0, 1], [1, 1, 1], [1, 1, 0]]
    return ("TexMayaFluidTransformed", 0,
            dict(fluid_tex=node("TexMayaFluid", size_x=3, size_y=2, color_values=colors, **params)))


CLOUDS = node("TexNoiseMaya", uvwgen=placed(), use_3d_mapping=False, noise_type=0)
NODES = [
    noise(noise_type=0),
    noise(),
    noise(falloff=3, depth_max=1, density=0.7, size_rand=0.5),
    noise(noise_type=2),
    noise(noise_type=3),
    noise(noise_type=4, dimensions=3),
    noise(noise_type=0, implode=0.9, implode_center=[0, 0, 0, 1]),
    ("TexChecker", 0, dict(uvwgen=placed(repeat_u=3, repeat_v=3, rotate_uv=0.4, noise_u=0.02, noise_v=0.02))),
    ("TexGrid", 0, dict(uvwgen=placed(repeat_u=3, repeat_v=6, stagger=True))),
    ("TexUVW", 0, dict(uvwgen=placed(coverage_u=0.7, coverage_v=0.7, translate_frame_u=0.15, translate_frame_v=0.15,
                                     rotate_frame=0.3))),
    ("TexStencil", 0, dict(uvwgen=placed(repeat_u=2, repeat_v=2), image=CLOUDS, default_color=[0.5, 0.05, 0.02, 1],
                           edge_blend=0.4)),
    ("TexMayaContrast", 0, dict(value=CLOUDS, contrast=[8, 4, 2, 1])),
    fluid(),
    fluid(interpolation_type=1),
    ("TexTemperatureToColor", 0, dict(input=CLOUDS, temperature=6000)),
    ("TexHSVToRGB", 0, dict(inHsv=node("TexSetRange", value=CLOUDS, oldMax=[1, 1, 1, 1], newMin=[0, 0.9, 0.8, 1],
                                       newMax=[360, 0.9, 0.8, 1]))),
    ("MayaGamma", 0, dict(input=CLOUDS, gamma=[0.3, 0.6, 1, 1])),
    ("TexCondition2", 0, dict(operation=2, first_term=node("TexLuminance", input=CLOUDS), second_term=0.5)),
]

if __name__ == "__main__":
    os.chdir(os.path.dirname(os.path.abspath(__file__)))
    sheet("textures.klscene", SMALL_LIBRARIES)
    sheet("texture_nodes.klscene", NODES)
