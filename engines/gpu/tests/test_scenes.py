"""The table of scenes on devices. KELO_WHOLE_TABLE=1 runs all of it in the engine's other two kinds too."""
import unittest

import devices
import pictures
import scenes
from agreement import agreement_test
from pictures import CUDA, OPENCL, OPENCL_MULTI_KERNEL

WITHOUT_FORM = {
    # parameters that no descriptor or record tells
    "filtered furnace", "rough diffuse", "glass with shadow and alpha", "layered glass with shadow and alpha",
    "layered translucency", "layered own sky", "layered alone in its mirror", "dimmed mirror",
    "layered dimmed mirror", "dispersion", "layered dispersion", "translucency", "layered brushed coat",
    "sky of a pattern", "sine of a pattern", "layered bump of noise", "soft omni with a shadow colour", "linked light",
    "sky image mirrored", "sky image moved", "sky image in its place", "bitmap moved by a texture",
    "texture noise of varying size", "explicit normals",
    "omni with a shadow colour in motion", "object without shadow", "ambient occlusion",
    # plug-ins that show as grey, as their base or not at all
    "matte", "fading streak", "surface luminance", "layered measured", "plain layers", "round edges", "two sides",
    "intensity of a stencil", "angle blend", "wrapper", "matte floor", "toon", "smoothed mesh", "displaced mesh", "map of heights",
    "one side alone, from behind", "bitmap in its place", "object of the environment",
    # eight texels across, decoded before they are blended; the rows "sky image" have linear ones
    "background image"}

# With a kernel for each material.
TYPES_WITH_CODE = {"MtlSingleBRDF", "MtlMulti", "MtlMaterialID", "BRDFDiffuse", "BRDFKeloMtl", "TexBitmap", "TexChecker",
                   "TexNoiseMax", "TexFalloff", "TexInvert"}
LOST_IN_CODE = {
    "closed box", "under a block of glass", "under a sheet of glass",
    "self-illumination", "half opaque", "frosted glass", "frosted glass before an invisible lamp",
    "frosted glass with a pale shadow before a lamp",
    "coloured glass", "one side, from behind", "thin glass in metres", "glass in glass", "pale shadow of foggy glass",
    "label on foggy glass", "lamp without highlights", "large lamp in metal without traced reflections", "half opaque with fog",
    "sky image thrice", "shallow mirrors", "culled back faces", "harder indirect light", "paler indirect light",
    # its eight texels keep their size here, and are decoded before they are blended
    "bitmap"}


def has_code(name):
    types = {plugin["type"] for plugin in scenes.build(name).plugins}
    shading = {kind for kind in types if kind.startswith(("Mtl", "BRDF", "Tex", "ColorCorrect"))}
    return shading <= TYPES_WITH_CODE and name not in WITHOUT_FORM | LOST_IN_CODE


def all_but(*usual):
    return set() if devices.WHOLE_TABLE else set(scenes.SCENES) - set(usual)


def trace(scene, engine):
    devices.last = devices.start(scene, engine)
    picture = devices.last.finish()
    assert devices.work_of_devices(devices.last)[1] >= len(picture) * len(picture[0]), devices.last.log.lines
    return picture


OnCUDA = agreement_test(CUDA, WITHOUT_FORM, devices.render)
OnOpenCL = agreement_test(OPENCL, WITHOUT_FORM, devices.render)
WithCode = agreement_test(
    OPENCL_MULTI_KERNEL,
    all_but("diffuse furnace", "transparent diffuse", "glossy 1", "glass", "linear bitmap", "omni", "dome", "mesh on demand",
            "fish-eye camera", "falloff across a parallel view") | {name for name in scenes.SCENES if not has_code(name)},
    devices.render)


class Losses(unittest.TestCase):
    def test_the_user_is_told_what_devices_show_otherwise(self):
        settings = {"shallow mirrors", "culled back faces", "paler indirect light"}
        for name, engine in [(name, CUDA) for name in WITHOUT_FORM - {"background image"}] + [
                (name, OPENCL_MULTI_KERNEL) for name in settings]:
            with self.subTest(name):
                devices.last = devices.start(scenes.build(name, subdivs=1), engine)
                pictures.wait_for(devices.last.renderer.is_render_finished)
                self.assertIn("On devices", " ".join(devices.last.log.problems))


class TracingAlone(agreement_test(OPENCL, all_but("toon", "layered glass", "mesh on demand", "linked light"), trace)):
    @devices.in_fresh_process(KELO_OPENCL_MIXED_MODE="2")
    def test_scenes(self):
        super().test_scenes()


if __name__ == "__main__":
    unittest.main()
