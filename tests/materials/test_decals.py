"""Pictures with transparent parts: laid over a colour, and cut out. Each format stores the same picture in its own
way, and all have to look alike."""
import struct
import subprocess
import unittest

import pictures
from pictures import BUCKETS, path
from scenekit import look, quad, write_png
from scenes import BLACK, WHITE, Stage

RED, BLUE = [1, 0, 0], [0, 0, 1]
# What a picture of an invisible, a half transparent and an opaque red part shows over blue.
OVER_BLUE = [BLUE, [0.5, 0, 0.5], RED]
PART = 3  # pixels of a render that show a part

# Made by another program, with white in the invisible part, and by a render of our own.
STRAIGHT = ["decal.png", "decal.tga", "decal.tif", "rendered.png", "rendered.tga"]
MULTIPLIED = ["multiplied.tif", "rendered.exr", "rendered.sgi", "rendered.pic"]


def write_pictures():
    write_png(path("decal.png"), 96, 32, lambda x, y: ((255, 255, 255, 0), (255, 0, 0, 128), (255, 0, 0, 255))[x // 32])
    for name in "decal.tga", "decal.tif", "multiplied.tif":
        kind = "associated" if name in MULTIPLIED else "unassociated"
        subprocess.run(["convert", path("decal.png"), "-define", f"tiff:alpha={kind}", path(name)], check=True)

    stage = flat_stage(96, 32)
    for x, transparency in ((32, 0.5), (64, 0)):
        stage.mesh(f"/part{x}", quad((x, 0, 0), (32, 0, 0), (0, 32, 0)), stage.single(stage.new(
            "BRDFLight", color=RED, transparency=[transparency] * 3, multiplyByOpacity=True)))
    run = pictures.Render(stage, BUCKETS)
    run.renderer.render()
    run.finish()
    for name in STRAIGHT + MULTIPLIED:
        if name.startswith("rendered"):
            assert run.renderer.save_kfb_image(path(name))


def flat_stage(width, height, sky=BLACK):
    """Seen from above, a pixel is one wide and high; the first one lies at the origin."""
    stage = Stage(1)
    stage["/output"].update(img_width=width, img_height=height)
    stage["/sky"]["bg_color"] = sky
    stage["/view"].update(transform=look((width / 2, height / 2, 5), (width / 2, height / 2, 0), up=(0, 1, 0)),
                          orthographic=True, orthographicWidth=width)
    stage.add("CameraDefault", "/camera", orthographic=True)
    return stage


def output(texture, name):
    return {**texture, "output": name}


def blue(stage):
    return stage.new("TexAColor", texture=BLUE + [1])


def passed_on(stage, texture):
    """Through all textures that can leave a colour as it is."""
    alpha, place = output(texture, "out_alpha"), stage.new("UVWGenChannel", uvw_channel=1)
    for kind, name, params in (("TexOutput", "texmap", {}), ("TexAColor", "texture", {}), ("TexInvert", "texture", {}),
                               ("TexStencil", "image", {}), ("TexOstrelDistortion", "map_source", {"uvwgen": place}),
                               ("TexCondition2", "color_if_true", {}), ("TexAColorOp", "color_a", {}),
                               ("TexRGBToHSV", "inRgb", {}), ("TexHSVToRGB", "inHsv", {}),
                               ("TexColorAndAlpha", "color_input", {"alpha_input": alpha}),
                               ("TexInvert", "texture", {}), ("ColorCorrect", "texture_map", {}), ("ColorCorrection", "texture_map", {}),
                               ("TexRGBTintMax", "texture", {}), ("TexRGBMultiplyMax", "color_a", {}), ("TexMaxGamma", "input", {}),
                               ("TexMayaContrast", "value", {"contrast": [1, 1, 1, 1]}), ("MayaProjectionTex", "base_texture", {"uvwgen": place}),
                               ("MayaGamma", "input", {}), ("MayaMultiplyDivide", "color1", {}),
                               ("MayaMultiplyDivide", "color1", {"operation": 0, "color2": texture}),
                               ("TexFresnel", "white_color_tex", {"fresnel_ior": 1.0}),
                               ("TexMeshVertexColorChannel", "default_color", {"channelIndex": 99}),
                               ("TexMeshVertexColorWithDefault", "default_color", {"vertex_color": stage.new("TexMeshVertexColor")})):
        texture = stage.new(kind, **{name: texture}, **params)
    for kind, *names in (("TexChecker", "white_color", "black_color"), ("TexGrid", "line_color", "fill_color"),
                         ("TexCloth", "gap_color", "u_color", "v_color"), ("TexMarble", "filler_color_tex", "vein_color_tex"),
                         ("TexTiles", "color_mortar", "color_tiles"), ("TexGradient", "color1", "color2", "color3"),
                         ("TexSwirl", "color1", "color2"), ("TexCellular", "center_color", "edge_color", "bg_color"),
                         ("TexGranite", "color1_tex", "color2_tex", "color3_tex", "filler_color_tex"),
                         ("TexRock", "color1_tex", "color2_tex"), ("TexSnow", "snow_tex", "surface_tex"),
                         ("TexWood", "filler_color_tex", "vein_color_tex", "grain_color_tex"),
                         ("TexOstrelNoise", "noise_map1", "noise_map2"),
                         ("TexOstrelTile", "noise_map1", "noise_map2", "noise_map3"),
                         ("TexOstrelWood", "noise_map1", "noise_map2", "noise_map3")):
        texture = stage.new(kind, uvwgen=place, **dict.fromkeys(names, texture))
    for kind in "TexGradRamp", "TexOstrelGrad":
        texture = stage.new(kind, uvwgen=place, positions=[0.0, 1.0], colors=[texture, texture])
    texture = stage.new("TexMeshVertexColorWithDefault", vertex_color=texture)
    return stage.new("TexNormalMapFlip", texmap=stage.new("TexUserColor", default_color=stage.new(
        "TexCompMax", operator=6, sourceA=texture, sourceB=texture)))


def changed(stage, texture):
    """Through steps that leave pure colours as they are, but no others."""
    for kind, name, params in (("TexOutput", "texmap", {"color_offset": [-1, 1, 1, 0], "invert": True, "invert_alpha": False}),
                               ("TexInvert", "texture", {}), ("ColorCorrection", "texture_map", {"contrast": 3}),
                               ("TexMayaContrast", "value", {}), ("TexMaxGamma", "input", {"color_space": 2}),
                               ("ColorCorrect", "texture_map", {"postprocess": True, "post_invert": True}),
                               ("TexOutput", "texmap", {"alpha_mult": 0.5}), ("TexOutput", "texmap", {"alpha_mult": 2.0})):
        texture = stage.new(kind, **{name: texture}, **params)
    return texture


LAID_OVER = {
    "a plain colour": lambda s, t: s.matte(BLUE, color_tex=t),
    "the colour of a layer": lambda s, t: s.stack(s.paint(BLUE, color_tex=t)),
    "a texture": lambda s, t: s.matte(color_tex=s.new("TexBlend", color_a=blue(s), color_b=t, blend_amount=1.0, composite=True)),
    "a texture, mixed by its own alpha": lambda s, t: s.standard(diffuse=s.new(
        "TexMix", color1=blue(s), color2=t, mix_map=output(t, "out_alpha"))),
    "a texture, mixed by its own transparency": lambda s, t: s.matte(color_tex=s.new(
        "TexMix", color1=t, color2=blue(s), mix_map=output(t, "out_transparency"))),
    "a texture, blended by its own alpha": lambda s, t: s.matte(color_tex=s.new(
        "TexBlend", color_a=blue(s), color_b=t, blend_amount=output(t, "out_alpha"))),
    "a texture, under another by its own transparency": lambda s, t: s.matte(color_tex=s.new(
        "TexBlend", color_a=t, color_b=blue(s), blend_amount=output(t, "out_transparency"), composite=True)),
    "a plain colour, under an invisible texture": lambda s, t: s.matte(BLUE, color_tex=s.new(
        "TexBlend", color_a=t, color_b=[0, 0, 0, 0], blend_amount=output(t, "out_transparency"), composite=True)),
    "the colour of a combination": lambda s, t: s.matte(color_tex=s.new("TexCombineColor", color=BLUE, texture=t)),
    "another layer": lambda s, t: s.matte(color_tex=s.new("TexLayeredMax", textures=[blue(s), t], blend_modes=[0, 0])),
    "a plain colour, through a mix": lambda s, t: s.matte(BLUE, color_tex=s.new("TexMix", mix_amount=0.5, color1=t, color2=t)),
    "a plain colour, through a mask": lambda s, t: s.matte(BLUE, color_tex=s.new("TexMaskMax", texture=t)),
    "a plain colour, through others": lambda s, t: s.matte(BLUE, color_tex=passed_on(s, t)),
    "a plain colour, changed": lambda s, t: s.matte(BLUE, color_tex=changed(s, t)),
}
CUT_OUT = {
    "its own alpha": lambda s, t: s.matte(color_tex=t, use_color_tex_alpha_as_transparency=True),
    "its own alpha, through others": lambda s, t: s.matte(color_tex=passed_on(s, t), use_color_tex_alpha_as_transparency=True),
    "its own alpha, changed": lambda s, t: s.matte(color_tex=changed(s, t), use_color_tex_alpha_as_transparency=True),
    "an opacity": lambda s, t: s.standard(diffuse=t, opacity=output(t, "out_alpha")),
    "the opacity of a glow": lambda s, t: s.standard(diffuse=BLACK, self_illumination=t, opacity=output(t, "out_alpha")),
    "the opacity of a mirror": lambda s, t: s.standard(diffuse=BLACK, reflect=t, opacity=output(t, "out_alpha")),
    "the transparency of a light": lambda s, t: s.single(s.new(
        "BRDFLight", color=t, transparency=output(t, "out_transparency"), multiplyByOpacity=True)),
}
# Shows the picture's colour, whatever its alpha is for.
ALONE = {
    "the colour of a surface": lambda s, t: s.standard(diffuse=t),
    "the colour of a surface, through others": lambda s, t: s.standard(diffuse=passed_on(s, t)),
    "the colour of a surface, through a mix": lambda s, t: s.standard(diffuse=s.new("TexMix", mix_amount=0.5, color1=t, color2=t)),
    "the colour of a surface, through a blend": lambda s, t: s.standard(diffuse=s.new("TexBlend", blend_amount=0.5, color_a=t, color_b=t)),
    "the colour of a surface, through a mask": lambda s, t: s.standard(diffuse=s.new("TexMaskMax", texture=t)),
    "a plain colour, but forced to be opaque": lambda s, t: s.matte(BLUE, color_tex=s.new("TexOutput", texmap=t, alpha_from_intensity=2)),
}


def render(names, uses, repeat=1):
    """A row for each picture, a column for each use, on a floor that shines blue."""
    width, height = 3 * PART * len(uses), PART * len(names)
    stage = flat_stage(width, height, WHITE)
    stage.mesh("/floor", quad((-9, -9, -1), (width + 18, 0, 0), (0, height + 18, 0)),
               stage.single(stage.new("BRDFLight", color=BLUE)))
    for row, name in enumerate(names):
        for column, use in enumerate(uses):
            texture = stage.bitmap(f"/{name}{column}", path(name))
            stage.mesh(f"/quad{row}{column}", quad((3 * PART * column, height - PART * (row + 1), 0), (3 * PART, 0, 0), (0, PART, 0),
                                                           (repeat, repeat)), use(stage, texture))
    return pictures.render(stage, BUCKETS)


class Decals(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        write_pictures()

    def compare(self, names, uses, expected, repeat=1):
        picture = render(names, uses.values(), repeat)
        for row, name in enumerate(names):
            for column, use in enumerate(uses):
                middle = picture[PART * row + PART // 2][3 * PART * column + PART // 2:][:3 * PART:PART]
                with self.subTest(name=name, use=use):
                    for found, wanted in zip(middle, expected):
                        for a, b in zip(found, wanted):
                            self.assertAlmostEqual(a, b, delta=0.01, msg=str(middle))

    def test_laid_over(self):
        self.compare(STRAIGHT + MULTIPLIED, LAID_OVER, OVER_BLUE)
        twice = lambda s, t: s.new("TexBlend", color_a=blue(s), color_b=t, blend_amount=output(t, "out_alpha"), composite=True)
        self.compare(STRAIGHT + MULTIPLIED, {"a color": lambda s, t: s.matte(color_tex=twice(s, t)),
                                             "a standard color": lambda s, t: s.standard(diffuse=twice(s, t))},
                     [BLUE, [0.25, 0, 0.75], RED])

    def test_cut_out(self):
        self.compare(STRAIGHT + MULTIPLIED, CUT_OUT, OVER_BLUE)

    def test_far_away(self):
        """A pixel shows many pictures, half of them red and the other half invisible."""
        write_png(path("far.png"), 32, 32, lambda x, y: (255, 0, 0, 255) if x < 16 else (255, 255, 255, 0))
        subprocess.run(["convert", path("far.png"), "-define", "tiff:alpha=associated", path("far.tif")], check=True)
        self.compare(["far.png", "far.tif"], {**LAID_OVER, **CUT_OUT}, [[0.5, 0, 0.5]] * 3, repeat=1000)
        self.compare(["far.png"], ALONE, [[1, 0.5, 0.5]] * 3, repeat=1000)
        self.compare(["far.tif"], ALONE, [[0.5, 0, 0]] * 3, repeat=1000)

    def test_a_mask_far_away(self):
        """Half of it is white and the other half invisible. As nothing of it is shown, its own alpha does not count."""
        write_png(path("mask.png"), 32, 32, lambda x, y: (255,) * 4 if x < 16 else (0,) * 4)
        write_png(path("red.png"), 1, 1, lambda x, y: (255, 0, 0, 254))
        green, red = [0, 1, 0, 1], lambda s: s.bitmap(f"/red{len(s.plugins)}", path("red.png"))
        self.compare(["mask.png"], {
            "a mix": lambda s, t: s.matte(BLUE, color_tex=s.new("TexMix", color1=green, color2=red(s), mix_map=t)),
            "a blend": lambda s, t: s.matte(BLUE, color_tex=s.new(
                "TexBlend", color_a=green, color_b=red(s), blend_amount=output(t, "out_intensity"))),
            "a grid": lambda s, t: s.matte(BLUE, color_tex=s.new(
                "TexGrid", uvwgen=s.new("UVWGenChannel", uvw_channel=1), line_color=green, fill_color=red(s),
                u_width=output(t, "out_intensity"), v_width=0.0)),
        }, [[0.5, 0.5, 0]] * 3, repeat=1000)

    def test_a_leaf_from_behind(self):
        """Light that comes through is cut out as the light on its front is."""
        write_png(path("far.png"), 32, 32, lambda x, y: (255, 0, 0, 255) if x < 16 else (255, 255, 255, 0))
        for behind in (False, True):
            stage = flat_stage(3, 3)
            leaf = stage.bitmap("/leaf", path("far.png"))
            corner, side = ((0, 3, 0), (0, -3, 0)) if behind else ((0, 0, 0), (0, 3, 0))
            stage.mesh("/quad", quad(corner, (3, 0, 0), side, (1000, 1000)), stage.standard(
                diffuse=BLACK if behind else leaf, translucency=int(behind), translucency_color=leaf,
                option_double_sided=False, opacity=output(leaf, "out_alpha")))
            stage.add("MayaLightDirect", "/sun", transform=look((0, 0, -5 if behind else 5), (0, 0, 0), up=(0, 1, 0)))
            for found, wanted in zip(pictures.render(stage, BUCKETS)[1][1], [0.5, 0, 0]):
                self.assertAlmostEqual(found, wanted, delta=0.01, msg=f"from behind: {behind}")

    def test_light_without_a_surface(self):
        """Red light over any alpha: a sky that the alpha leaves out, or a mask for something else."""
        header = struct.pack(">hBBHHHH", 474, 0, 1, 3, 96, 32, 4).ljust(512, b"\0")
        planes = [[255] * 96, [0] * 96, [0] * 96, [0] * 32 + [64] * 32 + [255] * 32]
        with open(path("light.sgi"), "wb") as file:
            file.write(header + b"".join(bytes(plane) * 32 for plane in planes))
        self.compare(["light.sgi"], {**ALONE, "changed": lambda s, t: s.standard(diffuse=changed(s, t))}, [RED] * 3)
        self.compare(["light.sgi"], {name: LAID_OVER[name] for name in (
            "a plain colour", "a plain colour, changed")}, [[1, 0, 1], [1, 0, 0.75], RED])


if __name__ == "__main__":
    unittest.main()
