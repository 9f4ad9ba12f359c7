#!/usr/bin/python3
"""Writes the sheets of textures: each on a tile, above as colour and below as bump."""

import os

from scenekit import Scene, look, place, quad, sphere

COLUMNS = 6
BALL = None  # instead of a tile's repeat: the texture goes by the normal, and is shown on a ball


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
    s.add("MayaLightDirect", "/sun", transform=look((-60, 60, 70), (0, 0, 0)), intensity=1.5, shadows=False)
    square = s.shape("/square", quad([-0.5, -0.5, 0], [1, 0, 0], [0, 1, 0]))
    strip = s.shape("/strip", quad([-0.5, -0.5, 0], [1, 0, 0], [0, 0.45, 0], repeat=(1, 0.45)))
    plaster = s.material("/plaster", diffuse=[0.4, 0.4, 0.4, 1])
    ball = s.shape("/ball", sphere(0.5, 32)) if any(repeat is BALL for _, repeat, _ in tiles) else None
    for i, (kind, repeat, params) in enumerate(tiles):
        name = f"/{i}/{kind}"
        if repeat:
            params = params | {"uvwgen": repeated(repeat)}
        texture = node(kind, **params)(s, name)
        x, y = i % COLUMNS * 1.1 + 0.55, -(i // COLUMNS) * 1.6 - 0.55
        s.mesh(name + "/color", ball if repeat is BALL else square, s.material(name + "/color/mtl", diffuse=texture), place(x, y))
        if repeat is not BALL:
            bumped = s.add("MtlBump", name + "/bump/mtl", base_mtl=plaster, bump_tex_color=texture, bump_tex_mult=0.01)
            s.mesh(name + "/bump", strip, bumped, place(x, y - 0.48))
    s.write(path)


def build(s, name, value):
    """A parameter, or an entry of one, may be a function of the scene that adds a plug-in."""
    if isinstance(value, dict):
        return {key: build(s, f"{name}/{key}", entry) for key, entry in value.items()}
    if isinstance(value, list):
        return [build(s, f"{name}/{i}", entry) for i, entry in enumerate(value)]
    return value(s, name) if callable(value) else value


def node(kind, output=None, **params):
    def add(s, name):
        added = s.add(kind, name, **build(s, name, params))
        return added | {"output": output} if output else added
    return add


def scaled(factor, shift=0):
    return {"matrix": [factor, 0, 0, 0, factor, 0, 0, 0, 1], "offset": [shift, shift, 0]}


def repeated(times):
    """Around the origin of the map, where seams would show."""
    return node("UVWGenChannel", uvw_channel=1, uvw_transform=scaled(times, -times / 2))


PILLOWS, LINES = node("TexBulge", uvwgen=repeated(2)), node("TexGrid", uvwgen=repeated(6), line_color=[0.8, 0.3, 0.05, 1])
BLUE = [0.02, 0.1, 0.5, 1]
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
    ("TexBlend", 0, dict(color_a=LINES, color_b=BLUE, blend_amount=PILLOWS)),
    ("TexInvert", 0, dict(texture=node("TexAColor", texture=LINES))),
    ("TexAColorOp", 0, dict(color_a=LINES, color_b=PILLOWS, mode=9)),
    ("Float3ToAColor", 0, dict(float1=PILLOWS, float2=node("TexFloatOp", "sin", float_a=PILLOWS, float_b=3), float3=LINES)),
    ("TexBlendBumpNormal", 0, dict(bumpMap1=node("TexAColorOp", color_a=PILLOWS, mult_a=0.3))),
    ("TexBulge", 0, dict(uvwgen=node("UVWGenPlanarWorld", uvw_transform=scaled(3)))),
    ("TexBulge", 0, dict(uvwgen=node("UVWGenObject", uvw_transform=scaled(3)))),
    ("TexChecker", 0, dict(uvwgen=node("UVWGenEnvironment", mapping_type="screen", uvw_transform=scaled(20)))),
    ("TexSnow", BALL, dict(uvwgen=repeated(1), threshold=0.2)),
    ("TexFalloff", BALL, dict(type=1, color1=BLUE)),
    ("TexFresnel", BALL, dict(white_color=BLUE, black_color=[1, 1, 1, 1], fresnel_ior=2.5)),
    ("TexVectorToColor", BALL, dict(input=node("TexVectorOp", vector_a=node("TexSampler", "normal"), mult_a=0.5,
                                               vector_b=[0.5, 0.5, 0.5]))),
]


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
    ("FloatToTex", 0, dict(input=node(
        "TexMayaFluidTransformed", fluid_tex=node("TexMayaFluidProcedural", type=8, edge_fade_out=0.6), noise_tex_on=True,
        noise_tex=node("TexNoiseMaya", use_3d_mapping=True, uvwgen=placed()), noise_gain=0.7))),
    ("TexMeshVertexColorWithDefault", 0, dict(default_color=PILLOWS, vertex_color=node(
        "TexMeshVertexColor", colors=[[1, 0, 0], [0, 1, 0], [0, 0, 1]], faces=[0, 1, 2, 0, 2, -1]))),
    ("MayaProjectionTex", 0, dict(uvwgen=placed(coverage_u=0.6, rotate_frame=0.5), base_texture=LINES)),
    ("MayaMultiplyDivide", 0, dict(color1=CLOUDS, color2=LINES)),
    ("TexDistanceBetween", 0, dict(point1=node("TexUVWGenToTexture", input=placed()), point2=[0.3, 0.3, 0, 1])),
    ("TexSurfaceLuminance", BALL, {}),
]

SQUARE = node("UVWGenChannel", uvw_channel=1)
SUNSET = dict(uvwgen=SQUARE, positions=[0, 0.4, 0.7, 1],
              colors=[[0.01, 0.02, 0.2, 1], [0.6, 0.03, 0.05, 1], [0.9, 0.4, 0.03, 1], [0.9, 0.85, 0.6, 1]])
BRICKS = dict(uvwgen=SQUARE, color_tiles=[0.35, 0.08, 0.04, 1], horizontal_count=4, vertical_count=10, horizontal_gap=0.6,
              vertical_gap=0.6, color_variance=0.8)
SMOKE = node("TexSmoke", uvwgen=SQUARE, size=0.3, exponent=0.7)


def fractal(**params):
    return ("TexOstrelNoise", 100, dict(noise_color2=[0.8, 0.8, 0.8], uvw_dist=0, fractal_lacunarity=2, fractal_H=0.7) | params)


def wood(**params):
    return ("TexOstrelWood", 60, dict(noise_color1=[0.6, 0.35, 0.14], noise_color2=[0.15, 0.05, 0.015], grain_str=0.4) | params)


def paving(**params):
    return ("TexOstrelTile", 400, dict(noise_color1=[0.4, 0.35, 0.3], noise_color2=[0.03, 0.03, 0.03], soften_rad=0.25) | params)


MAX_LIBRARY = [
    ("TexNoiseMax", 6, dict(type=1, iterations=5, low=0.3, high=0.7)),
    ("TexSmoke", 4, {}),
    ("TexSplat", 6, dict(color1=[0.7, 0.7, 0.6, 1], color2=[0.02, 0.1, 0.3, 1])),
    ("TexStucco", 10, dict(threshold=0.5, thickness=0.1)),
    ("TexSpeckle", 3, {}),
    ("TexMarbleMax", 300, {}),
    ("TexSwirl", 0, dict(uvwgen=SQUARE, color1=[0.8, 0.5, 0.1, 1], color2=[0.05, 0, 0, 1], twist=3, swirl_intensity=4)),
    ("TexGradient", 0, dict(uvwgen=SQUARE, type=1, color2=[0.6, 0.05, 0.02, 1], noise_amount=0.2, noise_size=2, noise_type=1)),
    ("TexGradRamp", 0, SUNSET | dict(gradient_type=7)),
    ("TexGradRamp", 0, SUNSET | dict(gradient_type=10, noise_amount=0.1, noise_type=2)),
    ("TexGradRamp", 0, SUNSET | dict(gradient_type=9, interpolation=4)),
    ("TexOstrelGrad", 0, SUNSET | dict(gradient_type=7)),
    ("TexTiles", 0, BRICKS | dict(pattern_type=1, edge_roughness=6)),
    ("TexTiles", 0, BRICKS | dict(pattern_type=3, holes=8)),
    paving(),
    paving(tile_style=1),
    paving(tile_style=6, tile_width2=60, tile_height2=60, edge_width2=80),
    ("TexLayeredMax", 0, dict(textures=[node("TexTiles", pattern_type=2, **BRICKS), SMOKE], blend_modes=[0, 14])),
    fractal(noise_function=4, fractal_type=3, fractal_levels=5),
    fractal(noise_function=6, noise_size=7, worley_F1=-1, worley_F2=1, worley_spread=1),
    fractal(fractal_type=7, fractal_offset=0.7, fractal_levels=5),
    wood(),
    wood(wood_type=1),
    ("TexOstrelDistortion", 1, dict(map_source=node("TexTiles", **BRICKS), use_dist=True, dist_str=0.05,
                                    dist_map=node("TexNoiseMax", uvwgen=SQUARE, size=0.3))),
]

if __name__ == "__main__":
    os.chdir(os.path.dirname(os.path.abspath(__file__)))
    sheet("textures.klscene", SMALL_LIBRARIES)
    sheet("texture_nodes.klscene", NODES)
    sheet("texture_max.klscene", MAX_LIBRARY)
