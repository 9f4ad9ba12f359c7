import unittest

from agreement import agreement_test
from pictures import PROCESSOR
from scenekit import place, sphere
from scenes import BLACK, RED, SCENES, WHITE


def in_fog(kind, **params):
    return lambda s: s["/sky"].update(environment_volume=[s.new(kind, **params)])


# Kinds that no device renders.
SCENES.update({
    "fog": in_fog("VolumeFog", emission=[0.1, 0.05, 0]),
    "scattering fog": in_fog("VolumeScatterFog", subdivs=1, environment_fog=True),
    "fog of a node": lambda s: s.ball(s.standard(diffuse=BLACK, refract=WHITE),
                                      volume=s.new("VolumeFog", color=RED, color_mult=1)),
    **{kind: lambda s, kind=kind: s.mesh("/floor", s.new(kind), s.matte(RED), place(z=0.3))
       for kind in ("GeomPlane", "GeomInfinitePlane")},
    "displacing material": lambda s: s.ball(s.stack(s.paint(), displace_on=True, displace_tex=s.picture(),
                                                    displace_tex_mult=0.4), sphere(0.5, 8)),
    **{kind: lambda s, kind=kind: s.light(kind, intensity=3)
       for kind in ("LightOmniMax", "LightSpotMax", "LightDirectMax")},
    "LightAmbientMax": lambda s: s.new("LightAmbientMax", "/light", color=RED),
})

Agreement = agreement_test(PROCESSOR)

if __name__ == "__main__":
    unittest.main()
