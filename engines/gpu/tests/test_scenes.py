"""The table of scenes on devices."""
import unittest

import devices
import scenes
from agreement import agreement_test
from pictures import CUDA, OPENCL, OPENCL_MULTI_KERNEL

WITHOUT_FORM = (
    # parameters that no descriptor or record tells
    "filtered furnace", "rough diffuse", "glass with shadow and alpha", "layered glass with shadow and alpha",
    "layered translucency", "layered glow", "layered own sky", "layered alone in its mirror", "dimmed mirror",
    "layered dimmed mirror", "dispersion", "layered dispersion", "translucency", "layered brushed coat",
    "soft omni with a shadow colour", "ambient", "linked light", "object without shadow", "paler indirect light",
    # plug-ins that show as grey, as their base or not at all
    "matte", "fading streak", "surface luminance", "layered measured", "plain layers", "round edges", "two sides",
    "angle blend", "wrapper", "matte floor", "toon", "smoothed mesh", "displaced mesh", "map of heights",
    # eight texels across, decoded before they are blended; the rows "sky image" have linear ones
    "background image")
# Each of their materials takes seconds to compile.
WITH_CODE = ("diffuse furnace", "transparent diffuse", "glossy 1", "glass", "linear bitmap", "omni", "dome",
             "mesh on demand", "sky image spherical", "fish-eye camera")

OnCUDA = agreement_test(CUDA, WITHOUT_FORM, devices.render)
OnOpenCL = agreement_test(OPENCL, WITHOUT_FORM, devices.render)
WithCode = agreement_test(OPENCL_MULTI_KERNEL, set(scenes.SCENES) - set(WITH_CODE), devices.render)

if __name__ == "__main__":
    unittest.main()
