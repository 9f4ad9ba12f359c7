"""Textures and bumps on devices, pixel by pixel beside the processor's: on a floor in the sun, without indirect light,
nothing is left to chance. Every operation of a descriptor has a row.
"""
import math
import os
import subprocess
import unittest

import devices
import pictures
import scenes
from pictures import BUCKETS, CUDA, OPENCL, OPENCL_MULTI_KERNEL, path
from scenekit import look, place, quad, write_png
from scenes import moving

RED, BLUE, GREY = [0.7, 0.2, 0.1, 1], [0.1, 0.3, 0.8, 1], [0.6] * 3
TURNED = {"matrix": [1.2, 0.5, 0, -0.5, 1.2, 0, 0, 0, 1], "offset": [-0.6, -0.7, 0]}


def node(kind, **params):
    """A plug-in yet to be made, as may be its parameters."""
    def make(stage, value):
        return [make(stage, one) for one in value] if isinstance(value, list) else value(stage) if callable(value) else value
    return lambda stage: stage.new(kind, **{name: make(stage, value) for name, value in params.items()})


def channel(**params):
    return node("UVWGenChannel", uvw_channel=1, **params)


def image(color_space=0, gamma=1, **params):
    """Different when it is turned or mirrored."""
    def file(stage):
        write_png(path("waves.png"), 64, 64, lambda x, y: (40 + 6 * min(x, 64 - x), 30 + 12 * min(y, (64 - y) / 3),
                                                           20 + 200 * math.exp(-((x - 20) ** 2 + (y - 40) ** 2) / 150)))
        return path("waves.png")
    bitmap = node("BitmapBuffer", file=file, color_space=color_space, gamma=gamma)
    return node("TexBitmap", **{"bitmap": bitmap, "uvwgen": channel(), **params})


def decal(stage):
    """Invisible on its left, where white is stored, and half transparent at the top."""
    write_png(path("decal.png"), 64, 64, lambda x, y: [255, 255, 255, 0] if x < 32 else [200, 3 * y, 0, 128 if y < 32 else 255])
    return stage.bitmap("/decal", path("decal.png"))


def multiplied_decal(stage):
    """The same in linear colours, which are multiplied by their alpha."""
    decal(stage)
    subprocess.run(["convert", path("decal.png"), "-define", "tiff:alpha=associated", path("decal.tif")], check=True)
    texture = stage.bitmap("/multiplied", path("decal.tif"))
    stage["/multiplied/buffer"]["color_space"] = 0
    return texture


def output(texture, name):
    return lambda stage: {**texture(stage), "output": name}


def noise(**params):
    return node("TexNoiseMax", **{"size": 0.8, "color1": RED, "color2": BLUE, "uvwgen": node("UVWGenObject"), **params})


def standard(**params):
    return node("MtlSingleBRDF", brdf=node("BRDFKeloMtl", **params))


def layers(*brdfs, **params):
    return node("MtlOrlith", brdfs=list(brdfs), **params)


def bumped(texture, **params):
    return layers(node("BRDFDiffuse", color=GREY), bump_on=True, bump_tex=texture, **params)


IMAGE, VEIL = image(), image(alpha_from_intensity=1)
CHECKER = node("TexChecker", white_color=IMAGE, black_color=RED, uvwgen=channel(uvw_transform=TURNED))
FADED = node("TexCombineColor", color=RED[:3], texture=IMAGE, texture_multiplier=0.6)

WITH_CODE = {
    "bitmap": IMAGE,
    "bitmap in sRGB": image(2),
    "bitmap with a gamma": image(1, 0.5),
    "bitmap turned": image(uvwgen=channel(uvw_transform=TURNED)),
    "bitmap turned twice": image(uvwgen=channel(uvw_transform=place(0.2, scale=0.7), tex_transform=TURNED)),
    "bitmap in the object's space": image(uvwgen=node("UVWGenObject", uvw_transform=place(turn=20, scale=0.3))),
    "checker": CHECKER,
    "checker on the border of its squares": node("TexChecker", white_color=RED, black_color=BLUE, uvwgen=node(
        "UVWGenObject", uvw_transform={"matrix": [0, 1, 0, 0, 0, 1, 1, 0, 0], "offset": [1, 0, 0]})),
    **{f"noise {kind}": noise(type=kind, iterations=2.5, phase=0.3) for kind in range(3)},
    "noise between thresholds": noise(low=0.3, high=0.7),
    **{f"falloff {kind}": node("TexFalloff", type=kind, color1=RED, color2=IMAGE) for kind in range(3)},
    "falloff along an axis": node("TexFalloff", type=0, direction_type=9, color1=RED, color2=BLUE),
    "falloff by distance": node("TexFalloff", type=4, dist_near=2, dist_far=5, color1=RED, color2=BLUE),
    "invert": node("TexInvert", texture=IMAGE),
    "plain colour": node("TexAColor", texture=RED),
    "combined": FADED,
    "combined and inverted": node("TexCombineColor", color=RED[:3], texture=IMAGE, texture_multiplier=0.6, result_invert=True),
    "combined twice": node("TexCombineColor", color=BLUE[:3], texture=FADED, texture_multiplier=0.5),
    "combined with a colour": node("TexCombineColor", color=BLUE[:3], texture=node("TexAColor", texture=RED),
                                   texture_multiplier=0.5),
}

TEXTURES = {
    **WITH_CODE,
    "falloff along a direction": node("TexFalloff", direction_type=3, explicit_dir=[1, 0, 0.5], color1=RED, color2=BLUE),
    "bitmap mirrored": image(uvwgen=channel(uvw_transform=TURNED, wrap_u=2, wrap_v=1)),
    "checker over 300 m in millimetres": node("TexChecker", white_color=RED, black_color=BLUE, uvwgen=node(
        "UVWGenObject", uvw_transform=place(0.2, 0.1, scale=1e-5))),
    "bitmap cropped": image(uvwgen=channel(uvw_transform=TURNED, crop_u=1)),
    "noise placed": noise(uvwgen=node("UVWGenMayaPlace2dTexture", uvw_channel=1, repeat_u=2)),
    "bitmap placed": image(uvwgen=node("UVWGenMayaPlace2dTexture", uvw_channel=1, repeat_u=2, rotate_uv=0.4)),
    **{f"modifiers of host {host}": image(compatibility_with=host, invert=True, color_mult=[0.5, 0.7, 0.9, 1],
                                          color_offset=[0.1, 0, 0.05, 0]) for host in (0, 1)},
    "modifiers of noise": noise(invert=True, color_mult=[0.5, 0.7, 0.9, 1], color_offset=[0.1, 0, 0.05, 0]),
    "modifiers of a falloff": node("TexFalloff", type=1, color1=RED, color2=IMAGE, invert=True, color_mult=[0.5, 0.7, 0.9, 1]),
    "modifiers of a mix": node("TexMix", color1=RED, color2=BLUE, mix_map=IMAGE, color_mult=[0.5, 0.7, 0.9, 1], invert=True),
    "modifiers with textures": image(color_mult=noise(), alpha_mult=0.5, alpha_offset=output(IMAGE, "out_intensity")),
    "output": node("TexOutput", texmap=image(invert=True), invert=True, color_mult=BLUE),
    "alpha": node("TexFloatToColor", input=output(image(alpha_mult=0.5, alpha_offset=0.2), "out_alpha")),
    "combined number": node("TexFloatToColor", input=node("TexCombineFloat", value=0.2, texture=IMAGE, texture_multiplier=0.6)),
    "combined for a light": node("TexCombineColorLightMtl", color=RED[:3], texture=VEIL, result_multiplier=0.8),
    "fresnel": node("TexFresnel", white_color=RED, black_color_tex=IMAGE, black_color_tex_mult=0.5, fresnel_ior=6),
    "fresnel inverted": node("TexFresnel", white_color_tex=IMAGE, white_color_tex_mult=2, use_multiplier_as_exponent=True,
                             invert=True),
    "blend": node("TexBlend", color_a=CHECKER, color_b=BLUE, blend_amount=0.3),
    "mix by a curve": node("TexMix", color1=RED, color2=BLUE, mix_map=IMAGE, use_curve=1, transition_lower=0.3,
                           transition_upper=0.6),
    "mask": node("TexMaskMax", texture=CHECKER, mask=IMAGE, invert_mask=True),
    **{f"gamma in space {space}": node("TexMaxGamma", input=IMAGE, color_space=space, gamma=0.5, multiplier=0.7)
       for space in range(3)},
    "gamma twice": node("MayaGamma", input=node("ColorCorrect", texture_map=FADED, preprocess=True, pre_gamma=2),
                        gamma=[1.5, 1.5, 1.5, 1]),
    "correction": node("ColorCorrection", texture_map=FADED, hue_shift=70, saturation=-0.2, brightness=0.1, contrast=1.3,
                       rewire_red=5, hue_tint=BLUE, tint_strength=0.2),
    "correction by curves": node("ColorCorrection", texture_map=IMAGE, lightness_mode=1, adv_brightness=0.8, adv_contrast=1.4,
                                 adv_use_green=True, adv_rgb_offset=[0, 0.2, 0], adv_rgb_contrast=[1, 0.7, 1]),
    **{f"{kind} of a plain colour {how}": node(kind, **{name: [0.6, 0.3, 0.2, 1]}, **params)
       for kind, params in (("ColorCorrection", {"hue_shift": 70, "contrast": 1.3}),
                            ("ColorCorrect", {"preprocess": True, "pre_gamma": 2}))
       for how, name in (("of its own", "source_color"), ("in its input", "texture_map"))},
    "gamma that is off": node("ColorCorrect", texture_map=IMAGE, pre_gamma=3),
    "HSV": node("TexAColorOp", color_a=node("TexRGBToHSV", inRgb=IMAGE), color_b=[1 / 360, 1, 1, 1], mode=2),
    **{f"arithmetic {mode}": node("TexAColorOp", color_a=IMAGE, color_b=[0.9, 0.5, 0.8, 1], mult_a=0.5, mult_b=0.9, mode=mode)
       for mode in (0, 1, 3, 5, 6, 7, 8, 9)},
    "difference": node("TexAColorOp", color_a=[1, 1, 1, 1], color_b=IMAGE, mult_b=0.7, mode=4),
    "channels": node("Float3ToAColor", invert=True, **{f"float{i + 1}": output(node("TexAColorOp", color_a=VEIL, mult_a=0.8), name)
                                                       for i, name in enumerate(("blue", "alpha", "red"))}),
    "more channels": node("Float3ToAColor", **{f"float{i + 1}": output(node("TexAColorOp", color_a=IMAGE), name)
                                               for i, name in enumerate(("green", "intensity"))}),
    "baked": node("TexBulge", uvwgen=channel(uvw_transform=TURNED), color_mult=RED),
}

IN_MOTION = {
    "colour": moving(RED, BLUE),
    "bitmap": image(1, moving(0.5, 1), color_mult=moving([0.5, 0.7, 0.9, 1], [1, 1, 1, 1])),
    "noise": noise(size=moving(0.8, 0.1)),
    "gamma": node("MayaGamma", input=IMAGE, gamma=moving([1.5, 1.5, 1.5, 1], [1, 1, 1, 1])),
    "combination": node("TexCombineColor", color=BLUE[:3], texture=moving(RED, BLUE), texture_multiplier=0.5),
    "mask": node("TexMaskMax", texture=IMAGE, mask=moving([0.6, 0.6, 0.6, 1], [0, 0, 0, 1])),
}

ONLY_CODE = {f"gradient {kind}": standard(diffuse=node("TexGradient", type=kind, color1=RED, color2=IMAGE, color3=BLUE,
                                                       uvwgen=channel(uvw_transform=TURNED))) for kind in range(2)}

MATERIALS = {
    **{name: standard(diffuse=texture) for name, texture in TEXTURES.items()},
    **{f"{name} in motion": standard(diffuse=texture) for name, texture in IN_MOTION.items()},
    "reflectivity in motion": standard(reflect=GREY + [1], fresnel=True, fresnel_ior_lock=False, fresnel_ior=moving(9, 1.1)),
    **{f"paint under {name}": layers(node("BRDFDiffuse", color=BLUE[:3], color_tex=texture, color_tex_mult=0.5))
       for name, texture in (("a veil", VEIL), ("a combination", FADED), ("noise", noise()),
                             ("a colour", node("TexAColor", texture=[1, 0, 0, 0.5])),
                             ("a colour of too much alpha", node("TexAColor", texture=[1, 0, 0, 2])),
                             ("a negative", node("TexInvert", texture=VEIL, invert_alpha=True)), ("a decal", decal))},
    "cut-out": layers(node("BRDFDiffuse", color_tex=decal, use_color_tex_alpha_as_transparency=True)),
    "cut-out through TexAColorOp": layers(node("BRDFDiffuse", color_tex=node("TexAColorOp", color_a=multiplied_decal, mult_a=0.5),
                                               use_color_tex_alpha_as_transparency=True)),
    "cut-out through MayaGamma": layers(node("BRDFDiffuse", color_tex=node("MayaGamma", input=multiplied_decal),
                                             use_color_tex_alpha_as_transparency=True)),
    "highlight without a depth": layers(node("BRDFLight", color=GREY, transparency=[1, 1, 1]),
                                        node("BRDFReflection", transparency=GREY, hilightGlossiness=0.5, trace_depth=0)),
    "paint under too much opacity": layers(node("BRDFKeloMtl", diffuse=RED, opacity=2), node("BRDFDiffuse", color=GREY)),
    "glow": layers(node("BRDFLight", color=IMAGE, colorMultiplier=0.7, transparency=CHECKER, multiplyByOpacity=True)),
    **{f"highlight {kind}": layers(node("BRDFReflection", transparency=GREY, shaderType=kind, reflectionGlossiness=1,
                                        hilightGlossiness_tex=output(IMAGE, "out_intensity"), hilightGlossiness_tex_mult=1.2))
       for kind in range(3)},
    "bump": bumped(image(uvwgen=channel(uvw_transform=TURNED)), bump_tex_mult=0.5),
    "bump of an output": bumped(output(IMAGE, "out_intensity"), bump_tex_mult=0.5),
    "bump of a combination": node("MtlBump", base_mtl=standard(), bump_tex_color=FADED, bump_tex_mult=2),
    "bump of noise": bumped(noise(size=2, color1=[0, 0, 0, 1]), bump_tex_mult=4, bump_tex_mult_tex=output(IMAGE, "out_intensity")),
    "bump by gradients": bumped(IMAGE, map_type=5, bump_tex_mult=15),
    "normal map": bumped(image(uvwgen=channel(uvw_transform=TURNED), color_mult=[1, 1, 0.2, 1], color_offset=[0, 0, 0.8, 0]),
                         map_type=1, bump_tex_mult=0.8, normal_uvwgen=channel(uvw_transform=TURNED)),
}

LAYOUTS = "angular cubic spherical mirror_ball max_spherical spherical_kelo max_cylindrical max_shrink_wrap".split()


def floor(material):
    stage = scenes.Stage(subdivs=5)
    stage["/gi"]["on"] = False
    stage["/sky"]["bg_color"] = scenes.BLACK
    stage["/view"].update(transform=look((0.3, -2, 2.5), (0, -0.3, 0)), fov=1)
    stage.mesh("/floor", quad((-3, -3, 0), (6, 0, 0), (0, 6, 0), repeat=(1.5, 1.5)), material(stage))
    stage.light("MayaLightDirect", intensity=1.2)
    return stage


def sky(layout):
    stage = scenes.Stage(subdivs=5)
    stage["/view"].update(transform=look((0, 0, 0), (1, 2, 0.5)), fov=2.4)
    texture = image(uvwgen=node("UVWGenEnvironment", mapping_type=layout))(stage)
    stage["/sky"].update(bg_tex=texture, gi_tex=texture)
    stage.show_sky()
    stage.ball(transform=place(-9, -9))
    return stage


def distance(picture, reference):
    """The mean difference of the channel that differs most."""
    pairs = [pair for rows in zip(picture, reference) for pair in zip(*rows)]
    return max(pictures.mean([abs(a[i] - b[i]) for a, b in pairs]) for i in range(3))


def pixel_test(engine, materials, layouts):
    class Pixels(unittest.TestCase):
        def check(self, name, scene):
            if any(part in name for part in os.environ.get("KELO_SCENES", "").split(",")):
                with self.subTest(name):
                    picture = devices.render(scene, engine, "is an image of its unit square")
                    self.assertLess(distance(picture, pictures.render(scene, BUCKETS)), 0.011)

        def test_materials(self):
            for name, material in materials.items():
                self.check(name, floor(material))

        def test_skies(self):
            for layout in layouts:
                self.check(f"sky {layout}", sky(layout))

    return Pixels


OnCUDA = pixel_test(CUDA, MATERIALS, LAYOUTS)
if devices.WHOLE_TABLE:
    OnOpenCL = pixel_test(OPENCL, MATERIALS, LAYOUTS)
    WithCode = pixel_test(OPENCL_MULTI_KERNEL, {name: MATERIALS[name] for name in WITH_CODE} | ONLY_CODE, LAYOUTS)
else:
    WithCode = pixel_test(OPENCL_MULTI_KERNEL, {"checker": MATERIALS["checker"]}, ["spherical"])

if __name__ == "__main__":
    unittest.main()
