"""Small scenes that every engine must render as the bucket renderer does: one for each kind of material, light
and geometry. A new kind is one more line in SCENES.

A row is a function that is given a stage; what it leaves unsaid is a grey floor, a grey ball and a lamp.
"""
import math

from pictures import path
from scenekit import Scene, box, lathe, look, place, quad, sphere, write_png

WIDTH, HEIGHT = 32, 24
GREY, RED, WHITE, BLACK = [0.6, 0.6, 0.6], [0.7, 0.2, 0.1], [1, 1, 1], [0, 0, 0]


class Stage(Scene):
    def __init__(self, subdivs=8):
        super().__init__()
        self.expected = None  # the colour of all pixels, where theory knows it
        self.settings(WIDTH, HEIGHT, anim_start=1, anim_end=2)
        self.add("SettingsImageSampler", "/sampler", type=0, fixed_subdivs=subdivs)
        self.add("SettingsGI", "/gi", on=True, primary_engine=2, secondary_engine=2, reflect_caustics=True)
        self.add("SettingsDMCGI", "/bounces", subdivs=1, depth=2)
        self.add("SettingsEnvironment", "/sky", bg_color=[0.1, 0.15, 0.2])
        self.add("RenderView", "/view", transform=look((0.3, -4, 2), (0, 0, 0.6)), fov=0.7)

    def __getitem__(self, name):
        """The parameters of an instance, to be changed."""
        return next(plugin["params"] for plugin in self.plugins if plugin["name"] == name)

    def has(self, prefix):
        return any(plugin["name"].startswith(prefix) for plugin in self.plugins)

    def new(self, kind, prefix="/thing", **params):
        return self.add(kind, f"{prefix}{len(self.plugins)}", **params)

    def single(self, brdf, **params):
        return self.new("MtlSingleBRDF", brdf=brdf, **params)

    def matte(self, color=GREY, **params):
        return self.single(self.new("BRDFDiffuse", color=color, **params))

    def standard(self, **params):
        return self.single(self.new("BRDFKeloMtl", **{"reflect_subdivs": 1, "refract_subdivs": 1, **params}))

    def stack(self, *layers, **params):
        return self.new("MtlOrlith", brdfs=list(layers), **params)

    def paint(self, color=RED, **params):
        return self.new("BRDFDiffuse", color=color, **params)

    def coat(self, glossiness=1, share=0.3, **params):
        return self.new("BRDFReflection", transparency=[share] * 3, hilightGlossiness=glossiness,
                        reflectionGlossiness=glossiness, subdivs=1, **params)

    def pane(self, **params):
        return self.new("BRDFRefraction", **{"glossiness": 1, "subdivs": 1, **params})

    def measured(self):
        """Four tiles, each bright where the half vector is near the normal."""
        write_png(path("measured.png"), 64, 16, lambda x, y: [k * math.exp(-(x % 16 / 4) ** 2) for k in (250, 200, 100)])
        return self.new("BRDFSampled", brdf_bitmap=self.new("BitmapBuffer", file=path("measured.png"), color_space=0),
                        subdivs=1, brdf_importance_sampling_resolution=8)

    def picture(self):
        """A texture that looks different turned or mirrored."""
        write_png(path("corner.png"), 8, 8, lambda x, y: (30 * x, 30 * y, 250 * (x < 2 and y < 4)))
        return self.bitmap(f"/picture{len(self.plugins)}", path("corner.png"))

    def ball(self, material=None, geometry=None, **params):
        params.setdefault("transform", place(z=0.75))
        return self.mesh(f"/ball{len(self.plugins)}", geometry or sphere(0.7, 12), material or self.matte(), **params)

    def floor(self, material=None):
        return self.mesh("/floor", quad((-3, -3, 0), (6, 0, 0), (0, 6, 0)), material or self.matte())

    def light(self, kind, at=(-1.5, -1, 3), to=(0, 0, 0), **params):
        return self.new(kind, "/light", transform=look(at, to), **params)

    def lamp(self, **params):
        return self.light("LightRectangle", **{"u_size": 0.6, "v_size": 0.6, "intensity": 20, "subdivs": 1, **params})

    def show_sky(self):
        """Pictures with alpha leave it out."""
        self["/output"]["img_noAlpha"] = True

    def complete(self):
        if self.expected is None:
            for prefix, make in (("/floor", self.floor), ("/ball", self.ball), ("/light", self.lamp)):
                if not self.has(prefix):
                    make()
        return self


def moving(value, other):
    """Has the value only when the picture is taken, which is at 1."""
    return {"keys": [[0, other], [1, value], [2, other]]}


def glass(stage, **params):
    stage.ball(stage.standard(**{"diffuse": BLACK, "refract": WHITE, "reflect": WHITE, "fresnel": True, **params}))


def furnace(make_material, expected):
    """A floor that fills the view, under a white sky."""
    def build(stage):
        stage["/sky"]["bg_color"] = WHITE
        stage["/view"]["transform"] = look((0, -1, 2), (0, 0, 0))
        stage.floor(make_material(stage))
        stage.expected = expected
    return build


def closed_box(stage):
    """Walls that shine and reflect a half: 1 + 1/2 + 1/4 + 1/8 after three bounces."""
    wall = stage.standard(diffuse=[0.5] * 3, self_illumination=[0.4] * 3, self_illumination_gi=True)
    stage.ball(wall, box(12, 12, 12), transform=place(z=-3))
    stage.expected = [0.4 * 1.875] * 3


def under_glass(shape):
    """A shining floor that glass lies on, without a gap; turned, so that rounding would decide which is in front."""
    def build(stage):
        furnace(lambda s: s.standard(diffuse=BLACK, self_illumination=RED), RED)(stage)
        stage.ball(stage.standard(diffuse=BLACK, refract=WHITE), shape, transform=place(turn=20))
    return build


def window(portal):
    def build(stage):
        stage["/sky"]["bg_color"] = [2, 2, 2]
        stage.lamp(lightPortal=portal, u_size=1, v_size=1)
        stage.lamp(at=(-2.5, -1.7, 5))
    return build


def many_lights(stage):
    for i in range(20):
        stage.light("LightOmni", (2 * math.cos(i), 2 * math.sin(i), 1.5 + i / 20), color=[i / 20, 0.5, 1 - i / 20])


def linked_light(stage):
    lamp = stage.lamp()
    stage.light("LightOmni", (2, -1, 2), color=RED, intensity=8)
    stage.ball(lights=[lamp])


def shadowless_ball(stage):
    stage.add("SettingsLightLinker", "/linker", ignored_shadow_lights={"list": [{"plugins": [stage.lamp(), stage.ball()]}]})


def instances(stage):
    shape, paint = stage.shape("/shape", box(0.8, 0.8, 0.8)), stage.standard(diffuse=linear_picture(stage))
    stage.ball(paint, shape, transform=place(-0.7, turn=20))
    stage.ball(paint, shape, transform={"matrix": [-1, 0, 0, 0, 1, 0, 0, 0, 1.5], "offset": [0.7, 0, 0]})


def on_demand(stage):
    stage.ball(geometry=stage.shape("/shape", sphere(0.7, 12)))
    stage["/shape"]["dynamic_geometry"] = True


def by_faces(on_demand):
    """Stripes with the ids 0 to 4, of which the last two wrap; one part chooses by the id again."""
    def build(stage):
        shape = sphere(1.2, 12)
        inner = stage.new("MtlMulti", mtls_list=[stage.matte(), stage.matte([0.1, 0.2, 0.8])], ids_list=[1, 4])
        parts = [stage.matte(RED), inner, stage.matte([0.1, 0.7, 0.1])]
        stage.ball(stage.new("MtlMulti", mtls_list=parts, ids_list=[2, 1, 0], wrap_id=True), stage.shape("/shape", shape))
        stage["/shape"].update(dynamic_geometry=on_demand, face_mtlIDs=[i // 6 % 5 for i in range(len(shape["faces"]))])
    return build


def displaced(**params):
    def build(stage):
        stage.ball(geometry=stage.new("GeomDisplacedMesh", mesh=stage.shape("/shape", sphere(0.5, 8)),
                                      displacement_tex_color=stage.picture(), displacement_amount=0.4, **params))
    return build


def environment_object(stage):
    """Behind all others, and no part of the alpha."""
    stage["/sky"]["num_environment_objects"] = 1
    stage.mesh("/backdrop", stage.shape("/shape", quad((-4, 5, -1), (8, 0, 0), (0, 0, 6))), stage.matte(RED))
    stage["/shape"]["environment_geometry"] = True


def far_away(stage):
    stage.complete()
    for plugin in stage.plugins:
        if "transform" in plugin["params"]:
            plugin["params"]["transform"]["offset"][0] += 1e5


def camera(kind, **params):
    """Near the ball and askew, so that every side shows something else. None of them has depth of field."""
    def build(stage):
        stage["/view"]["transform"] = look((0.6, -1.3, 0.7), (-0.4, 0, 0.4), up=(0.3, 0, 1))
        stage.add("SettingsCamera", "/camera", type=kind, **params)
        stage.add("SettingsCameraDof", "/lens", on=True, aperture=0.8, focal_dist=3)
        stage.lamp(invisible=True)
    return build


def background_image(stage):
    picture = stage["/sky"]["bg_tex"] = stage.picture()
    stage[picture["plugin"]]["uvwgen"] = stage.new("UVWGenEnvironment", mapping_type="spherical")
    stage.ball(stage.standard(reflect=GREY))


def checker(stage):
    uvw = stage.new("UVWGenChannel", uvw_channel=1)
    return stage.new("TexChecker", white_color=WHITE + [1], black_color=RED + [1], uvwgen=uvw)


def linear_picture(stage, **params):
    """Engines may decode its colours before or after they blend them."""
    picture = stage.picture()
    stage[picture["plugin"] + "/buffer"]["color_space"] = 0
    stage[picture["plugin"]].update(params)
    return picture


def panorama(stage, layout, **mapping):
    return linear_picture(stage, uvwgen=stage.new("UVWGenEnvironment", mapping_type=layout, **mapping))


def sky_image(layout, **mapping):
    def build(stage):
        image = panorama(stage, layout, **mapping)
        stage["/sky"].update(bg_tex=image, gi_tex=image, reflect_tex=image)
        stage.ball(stage.standard(diffuse=BLACK, reflect=WHITE), sphere(1.2, 12))
    return build


def sky_images(*kinds):
    """Each with a texture of its own, as the modeller has them."""
    def build(stage):
        stage["/sky"].update({f"{kind}_tex": panorama(stage, "spherical") for kind in kinds})
        stage.ball(stage.standard(reflect=GREY))
    return build


def painted(kind, **inputs):
    """A ball with such a texture; inputs that are functions make theirs."""
    def build(stage):
        params = {name: value(stage) if callable(value) else value for name, value in inputs.items()}
        stage.ball(stage.standard(diffuse=stage.new(kind, **params)), sphere(1.2, 12))
    return build


def options(**params):
    return lambda s: s.add("SettingsOptions", "/options", **params)


def beam(kind, **params):
    """Slanted, with an edge in the picture that two samples a pixel can tell."""
    return lambda s: s.light(kind, **{"intensity": 2, "fallsize": 0.9, "hotspot": 0.5, **params})


def water_in_glass(stage):
    """The inner faces have a material of their own, and the water reaches behind them."""
    clear = lambda **params: stage.standard(diffuse=BLACK, refract=WHITE, **params)
    stage.ball(stage.new("MtlMulti", mtls_list=[clear(), clear()], ids_list=[0, 1]),
               stage.shape("/shape", lathe([(0, 0), (0.7, 0), (0.7, 1.4), (0.6, 1.4), (0.6, 0.1), (0, 0.1)], 12)), transform=place())
    stage["/shape"].update(face_mtlIDs=[i // 72 for i in range(120)])
    stage.ball(clear(refract_ior=1.3, fog_color=[0.9, 0.5, 0.3], fog_mult=0.02),
               lathe([(0, 0.099), (0.601, 0.099), (0.601, 1), (0, 1)], 12), transform=place())


SCENES = {
    # what theory knows
    "diffuse furnace": furnace(lambda s: s.matte(RED), RED),
    "mirror furnace": furnace(lambda s: s.standard(diffuse=BLACK, reflect=RED), RED),
    "filtered furnace": furnace(lambda s: s.single(s.new("BRDFDiffuse", color=WHITE), filter=RED), RED),
    "closed box": closed_box,
    "under a block of glass": under_glass(box(6, 6, 0.5)),
    "under a sheet of glass": under_glass(quad((-3, -3, 0), (6, 0, 0), (0, 6, 0))),

    # materials
    "rough diffuse": lambda s: s.ball(s.matte(RED, roughness=0.7)),
    "transparent diffuse": lambda s: s.ball(s.matte(RED, transparency=[0.6, 0.4, 0.5])),
    "solid in indirect light": lambda s: s.floor(s.matte(RED, transparency=[0.5] * 3, gi_transparency_cutoff=0.6)),
    "mirror": lambda s: s.ball(s.standard(diffuse=RED, reflect=GREY)),
    **{f"glossy {kind}": lambda s, kind=kind: s.ball(s.standard(reflect=GREY, reflect_glossiness=0.7, brdf_type=kind))
       for kind in range(3)},
    **{f"lamp in a blurred reflection with highlights {glossiness}": lambda s, glossiness=glossiness: (
        s.ball(s.standard(reflect=GREY, reflect_glossiness=0.6, hilight_glossiness_lock=False, hilight_glossiness=glossiness)),
        s.light("LightSphere", at=(-1.2, -1.2, 1.2), radius=0.5, intensity=4, subdivs=1)) for glossiness in (0.8, 1)},
    "large lamp in metal without traced reflections": lambda s: (
        s.ball(s.standard(diffuse=BLACK, reflect=GREY, reflect_glossiness=0.7, reflect_depth=0)),
        s.light("LightSphere", at=(-1.2, -1.2, 1.2), radius=0.5, intensity=4, subdivs=1)),
    "dimmed mirror": lambda s: s.floor(s.standard(reflect=GREY, reflect_dim_distance_on=True, reflect_dim_distance=1,
                                                  reflect_dim_distance_falloff=0.8)),
    "glass": glass,
    "glass with shadow and alpha": lambda s: glass(s, refract_affect_shadows=True, refract_affect_alpha=1),
    "frosted glass": lambda s: glass(s, refract_glossiness=0.8),
    "frosted glass before an invisible lamp": lambda s: (glass(s, refract_glossiness=0.8), s.light(
        "LightSphere", at=(0, 1.5, 0.75), radius=0.4, intensity=8, invisible=True, subdivs=1)),
    "frosted glass with a pale shadow before a lamp": lambda s: (
        glass(s, refract_glossiness=0.6, refract_affect_shadows=True), s.light("LightOmni", at=(0, 1.5, 0.75), intensity=8)),
    "thin glass at a slant": lambda s: (s["/sky"].update(reflect_color=WHITE, refract_color=BLACK), s.floor(s.standard(
        diffuse=BLACK, refract=WHITE, reflect=WHITE, fresnel=True, refract_ior=1, fresnel_ior_lock=False, fresnel_ior=1.5))),
    "coloured glass": lambda s: (glass(s, fog_color=[0.9, 0.5, 0.3]), s.ball(s.matte(), sphere(0.4, 8))),
    "coloured glass in a sheet": lambda s: s.ball(s.new("Mtl2Sided", **dict.fromkeys(
        ("front", "back"), s.standard(diffuse=BLACK, refract=WHITE, fog_color=[0.9, 0.5, 0.3], fog_mult=0.02)))),
    "half opaque with fog": lambda s: s.ball(s.standard(diffuse=RED, opacity=0.5, fog_color=[0.9, 0.5, 0.3])),
    "thin glass in metres": lambda s: (s.add("SettingsUnitsInfo", "/units", meters_scale=1),
                                       s.ball(s.standard(diffuse=BLACK, refract=WHITE, fog_color=[0.9, 0.5, 0.3]),
                                              box(1.5, 1.2, 0.01))),
    "glass in glass": lambda s: [s.ball(s.standard(diffuse=BLACK, refract=WHITE, refract_ior=ior), sphere(size, 12))
                                 for size, ior in ((0.7, 1.5), (0.5, 1.2))],
    "water in glass with two materials": water_in_glass,
    "pale shadow of foggy glass": lambda s: s.ball(s.standard(diffuse=BLACK, refract=WHITE, fog_color=[0.9, 0.5, 0.3],
                                                              refract_affect_shadows=True)),
    "label on foggy glass": lambda s: (s["/sky"].update(bg_color=WHITE), s.ball(s.standard(
        diffuse=WHITE, refract=s.new("TexChecker", uvwgen=s.new("UVWGenChannel", uvw_channel=1)),
        fog_color=[0.7, 0.8, 0.9], fog_unit_scale_on=False, option_double_sided=False))),
    "dispersion": lambda s: glass(s, dispersion_on=True, dispersion=10),
    "translucency": lambda s: glass(s, translucency=2, refract_glossiness=0.8, fog_color=RED),
    "half opaque": lambda s: s.ball(s.standard(diffuse=RED, reflect=[0.3] * 3, opacity=0.5)),
    "self-illumination": lambda s: s.ball(s.standard(self_illumination=[3, 2, 1], self_illumination_gi=True)),

    "matte": lambda s: s.ball(s.new("MayaMtlMatte", base_mtl=s.standard(diffuse=RED, reflect=GREY), mode=0)),
    "fading streak": lambda s: s.ball(s.new("MtlStreakFade", base_mtl=s.matte(RED), fade=0.5)),

    # the modeller's material and its layers
    "layered furnace": furnace(lambda s: s.stack(s.coat(0.8), s.paint(WHITE)), WHITE),
    "layered paint": lambda s: s.ball(s.stack(s.paint())),
    **{f"layered coat {kind}": lambda s, kind=kind: s.ball(s.stack(s.coat(0.7, shaderType=kind), s.paint()))
       for kind in range(3)},
    "layered coat at its last depth, in a mirror": lambda s: (
        s.floor(s.standard(diffuse=BLACK, reflect=WHITE)), s.light("LightOmni", at=(0, -3, 0.2), intensity=40),
        s.ball(s.stack(s.coat(0.4, 0.9, trace_depth=1), s.paint(BLACK)))),
    "layered brushed coat": lambda s: s.ball(s.stack(s.coat(0.7, 0.9, anisotropy=0.6), s.paint())),
    "layered dimmed mirror": lambda s: s.floor(s.stack(s.coat(reflect_dim_distance_on=True, reflect_dim_distance=1,
                                                              reflect_dim_distance_falloff=0.8), s.paint())),
    "layered glass that reflects by a texture": lambda s: (s["/sky"].update(reflect_color=[9, 9, 9]), s.ball(s.stack(
        s.coat(transparency_tex=s.new("TexFresnel", white_color=BLACK + [1], black_color=WHITE + [1])), s.pane()), box(1.4, 1, 1.4))),
    "layered glass of the settings' depth": lambda s: (options(mtl_maxDepth=1)(s), s.ball(s.stack(s.pane()))),
    "layered glass": lambda s: s.ball(s.stack(s.coat(share=0.1), s.pane(fog_color=[0.9, 0.5, 0.3]))),
    "pale shadow of half clear glass": lambda s: s.ball(s.stack(s.pane(affect_shadows=True, transparency=[0.4] * 3))),
    "layered glass with shadow and alpha": lambda s: s.ball(s.stack(s.pane(affect_shadows=True, affect_alpha=True))),
    "layered frosted glass": lambda s: s.ball(s.stack(s.pane(glossiness=0.7))),
    "layered frosted floor": lambda s: s.floor(s.stack(s.pane(glossiness=0.4), s.paint())),
    "layered panes, from behind": lambda s: [
        s.ball(s.stack(s.pane(ior=1.5, glossiness=glossiness)), quad((x + 0.8, 0, -0.7), (-0.8, 0, 0), (0, 0, 1.4)),
               transform=place(z=0.75, turn=20)) for x, glossiness in ((-0.8, 1), (0, 0.8))],
    "layered dispersion": lambda s: s.ball(s.stack(s.pane(dispersion_on=True, dispersion=10))),
    "layered translucency": lambda s: s.ball(s.stack(s.pane(translucency_on=True, glossiness=0.5, fog_color=RED))),
    "layered glow": lambda s: s.ball(s.stack(s.new("BRDFLight", color=[3, 2, 1], transparency=GREY), s.paint())),
    "layered glow from behind": lambda s: s.ball(s.stack(s.new("BRDFLight", color=[3, 2, 1])),
                                                 quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "layered on one side, from behind": lambda s: s.ball(
        s.stack(s.new("BRDFLight", color=[1, 0, 0.5], transparency=[0.5] * 3), s.paint(), double_sided=False),
        quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "coated on its front, from behind": lambda s: s.ball(s.stack(s.coat(0.8), s.paint()), quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "coated all round, from behind": lambda s: s.ball(s.stack(s.coat(0.8, back_side=True), s.paint()),
                                                      quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "layered textured glass": lambda s: s.ball(s.stack(s.pane(color=BLACK, color_tex=linear_picture(s), transparency=[0.3] * 3))),
    "layered thin fog": lambda s: s.ball(s.stack(s.pane(fog_color=RED, fog_color_mult=0.3, transparency=[0.3] * 3))),
    "layered cut-out": lambda s: s.ball(s.stack(s.paint(color_tex=linear_picture(s, alpha_from_intensity=1),
                                                        use_color_tex_alpha_as_transparency=True))),
    "layered in a linear workflow": lambda s: (s.add("SettingsColorMapping", "/mapping", gamma=2.2, linearWorkflow=True),
                                               s.ball(s.stack(s.coat(share=0.5), s.paint(GREY)))),
    "layered Fresnel coat": lambda s: s.ball(s.stack(s.coat(0.9, transparency_tex=s.new("TexFresnel", invert=True),
                                                            transparency_tex_mult=0.5), s.paint())),
    "layered without shadow": lambda s: s.ball(s.stack(s.paint(), cast_shadow=False)),
    "layered seen in mirrors alone": lambda s: (s.ball(s.stack(s.paint(), only_visible_in_secondary=True)),
                                                s.floor(s.standard(reflect=GREY))),
    "layered measured": lambda s: s.ball(s.stack(s.measured(), s.paint())),
    "layered bump": lambda s: s.floor(s.stack(s.paint(), bump_on=True, bump_tex=s.picture(), bump_tex_mult=2)),
    "layered bump of noise": lambda s: s.floor(s.stack(s.paint(), bump_on=True, bump_tex=s.new("TexNoise", uvwgen=s.new("UVWGenObject")))),
    "layered own sky": lambda s: s.ball(s.stack(s.coat(), s.paint(GREY), override_bg=True, bg_color=[0, 2, 0],
                                                override_gi=True, gi_color=[2, 0, 0])),
    "layered alone in its mirror": lambda s: s.floor(s.stack(s.coat(share=0.8), s.paint(), ignore_objects=True)),

    # materials of materials
    "plain layers": lambda s: s.ball(s.new("MtlLayeredBRDF", brdfs=[s.coat(0.8), s.paint()])),
    "multi-material": lambda s: s.ball(s.new("MtlMulti", mtls_list=[s.matte(), s.matte(RED)], ids_list=[5, 0])),
    "materials by face": by_faces(False),
    "materials by face on demand": by_faces(True),
    "bump": lambda s: s.floor(s.new("MtlBump", base_mtl=s.paint(GREY), bump_tex_color=s.picture(), bump_tex_mult=2)),
    "explicit normals": lambda s: s.floor(s.new("MtlBump", base_mtl=s.paint(GREY), bump_tex_color=s.picture(), map_type=6)),
    "round edges": lambda s: s.ball(s.new("MtlRoundEdges", base_mtl=s.matte(), radius=0.3), box(1, 1, 1), transform=place(turn=30)),
    "translucent sheet": lambda s: s.ball(s.new("Mtl2Sided", front=s.matte(), back=s.matte(RED), translucency=[0.4] * 3),
                                          quad((-1, 0, -0.7), (2, 0, 0), (0, 0, 1.4))),
    "transparent sheet": lambda s: s.ball(s.new("Mtl2Sided", front=s.matte(transparency=[0.6, 0.4, 0.5]),
                                                back=s.matte(RED, transparency=[0.3] * 3)),
                                          quad((-1, 0, -0.7), (2, 0, 0), (0, 0, 1.4))),
    "transparent and translucent sheet": lambda s: s.ball(s.new(
        "Mtl2Sided", front=s.matte(transparency=[0.8, 0.4, 0.5]), back=s.matte(RED, transparency=[0.1] * 3),
        translucency=[0.4, 0.5, 0.6]), quad((-1, 0, -0.7), (2, 0, 0), (0, 0, 1.4))),
    "glass behind a translucent sheet": lambda s: [
        s.ball(s.new("Mtl2Sided", front=s.matte(), back=back, translucency=[0.6] * 3), quad((x, 0, -0.7), (1, 0, 0), (0, 0, 1.4)))
        for x, back in ((-1, s.standard(diffuse=BLACK, refract=WHITE)), (0, s.stack(s.pane())))],
    "sheets that some rays pass": lambda s: [
        s.ball(s.new("Mtl2Sided", front=s.stack(s.paint(), **switches), back=s.stack(s.paint(GREY), cast_shadow=False)),
               quad((x, 0, -0.7), (1, 0, 0), (0, 0, 1.4)))
        for x, switches in ((-1, dict(cast_shadow=False)), (0, dict(only_visible_in_secondary=True)))],
    "tinting sheet": lambda s: s.ball(s.new("Mtl2Sided", front=s.stack(s.coat(0.8), s.paint(GREY)), translucency=RED,
                                            translucency_tex=linear_picture(s), translucency_tex_mult=0.5),
                                      quad((-1, 0, -0.7), (2, 0, 0), (0, 0, 1.4))),
    "shining sheet, from behind": lambda s: s.ball(s.new("Mtl2Sided", front=s.standard(reflect=GREY, self_illumination=RED),
                                                         back=s.stack(s.coat(0.8), s.paint()), translucency=[0.4] * 3),
                                                   quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "lamp within a sheet": lambda s: s.ball(s.new("Mtl2Sided", front=s.paint(transparency=[0.5] * 3), back=s.new("BRDFLight", color=RED)),
                                            quad((-1, 0, -0.7), (2, 0, 0), (0, 0, 1.4))),
    "one side, from behind": lambda s: s.ball(s.single(s.new("BRDFKeloMtl"), double_sided=False),
                                              quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "two sides": lambda s: s.ball(s.new("MtlSkp2Sided", front=s.matte(), back=s.matte(RED)),
                                  quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "one side alone, from behind": lambda s: s.ball(s.new("MtlSkp2Sided", front=s.matte()), quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "angle blend": lambda s: s.ball(s.new("MtlAngleBlend", mtl_one=s.matte(), mtl_two=s.matte(RED), flip_view_dir=True)),
    "materials that lack parts": lambda s: (
        s.floor(s.matte(RED, color_tex=s.new("TexChecker", uvwgen=s.new("UVWGenChannel", uvw_channel=1)))),
        s.ball(s.new("MtlBump", bump_tex_color=s.picture()), transform=place(-0.8, 0, 0.75)),
        s.ball(s.new("MtlMulti", mtls_list=[s.matte(RED)], ids_list=[5]), transform=place(0.8, 0, 0.75))),
    "material id": lambda s: s.ball(s.new("MtlMaterialID", base_mtl=s.matte(RED))),
    "wrapper": lambda s: s.ball(s.new("MtlWrapper", base_material=s.matte(RED), generate_gi=3, receive_gi=0.5)),
    "wrapper with switches for mattes": lambda s: s.ball(s.new("MtlWrapper", base_material=s.matte(RED), shadows=True)),
    "matte floor": lambda s: s.floor(s.new("MtlWrapper", base_material=s.matte(), matte_surface=True, shadows=True,
                                           alpha_contribution=-1, affect_alpha=True)),
    "toon": lambda s: s.ball(s.new("MtlToon", base_mtl=s.matte(), lineWidth=2)),

    # textures
    "intensity of a stencil": lambda s: s.floor(s.standard(diffuse={
        **s.new("TexStencil", image=linear_picture(s)), "output": "out_intensity"})),
    "surface luminance": lambda s: s.floor(s.standard(diffuse=s.new("TexSurfaceLuminance"))),
    "bitmap": lambda s: s.floor(s.standard(diffuse=s.picture())),
    "bitmap in its place": lambda s: s.floor(s.standard(diffuse=linear_picture(s, placement_type=2, w=0.5))),
    "bitmap moved by a texture": lambda s: s.floor(s.standard(diffuse=linear_picture(
        s, uvwgen=s.new("UVWGenChannel", uvw_channel=1, uvw_transform_tex=place(0.3, scale=0.5))))),
    "linear bitmap": lambda s: s.floor(s.standard(diffuse=linear_picture(s))),
    "texture noise": painted("TexNoiseMax", size=0.7, type=1, color1=RED + [1], uvwgen=lambda s: s.new("UVWGenObject")),
    "texture noise of varying size": painted("TexNoiseMax", size=linear_picture, uvwgen=lambda s: s.new("UVWGenObject")),
    "texture falloff": painted("TexFalloff", type=1, color1=RED + [1], color2=linear_picture),
    "falloff across a parallel view": lambda s: (
        s["/view"].update(orthographic=True, orthographicWidth=3),
        s.ball(s.matte(color_tex=s.new("TexFalloff", direction_type=1, color1=RED + [1], color2=[0, 0.5, 1, 1])))),
    "falloff from behind": lambda s: s.ball(s.matte(color_tex=s.new("TexFalloff", color1=RED + [1], color2=[0, 0.5, 1, 1])),
                                            quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4))),
    "texture fresnel": painted("TexFresnel", white_color=RED + [1], black_color=[0, 0, 1, 1]),
    "texture inverted": painted("TexInvert", texture=linear_picture),
    "texture mix": painted("TexMix", color1=RED + [1], color2=[0, 0.5, 1, 1], mix_map=linear_picture),
    "texture correction": painted("ColorCorrection", texture_map=linear_picture, hue_shift=70, saturation=-0.2),
    "texture gamma": painted("ColorCorrect", texture_map=linear_picture, preprocess=True, pre_gamma=2),
    "texture arithmetic": painted("TexAColorOp", color_a=linear_picture, color_b=RED + [1], mult_a=0.5, mode=9),
    "sine of a pattern": painted("Float3ToAColor", float1=lambda s: {**s.new("TexFloatOp", float_a=checker(s)), "output": "sin"}),
    "texture as HSV": painted("TexRGBToHSV", inRgb=[0.8, 0.403, 0.4, 1]),
    **{f"sky image {layout}": sky_image(layout) for layout in ("spherical", "cubic", "angular", "max_cylindrical")},
    "sky image mirrored": sky_image("spherical", wrap_u=2),
    "sky image moved": sky_image("spherical", uvw_transform=place(0.3)),
    "sky image in its place": lambda s: s["/sky"].update(bg_tex=linear_picture(
        s, uvwgen=s.new("UVWGenEnvironment", mapping_type="spherical"), placement_type=2, w=0.5)),
    "sky image thrice": sky_images("bg", "gi", "reflect"),
    "sky image for indirect light alone": sky_images("gi"),
    "sky in a mirror behind glass": lambda s: (
        s["/sky"].update(reflect_color=RED, refract_color=WHITE), s.floor(s.stack(s.coat(share=1))),
        s.ball(s.standard(diffuse=BLACK, refract=WHITE, refract_ior=1), quad((-0.7, -0.7, -0.7), (1.4, 0, 0), (0, 0, 1.4)))),
    "sky of a plain texture": lambda s: s["/sky"].update(bg_tex=s.new("TexAColor", texture=RED + [0.5]),
                                                         gi_tex=s.new("TexInvert", texture=RED + [1])),
    "sky in motion": lambda s: s["/sky"].update(bg_tex=moving(RED + [0.5], WHITE + [1])),
    "sky of a pattern": lambda s: s["/sky"].update(gi_tex=s.new("TexFalloff", color1=RED + [1])),
    "checker": lambda s: s.floor(s.standard(diffuse=checker(s))),
    "background image": background_image,

    # lights
    "rectangle": lambda s: None,
    "invisible rectangle in view": lambda s: s.lamp(at=(0.5, -1.5, 1.6), invisible=True, intensity=5),
    "textured rectangle": lambda s: s.lamp(rect_tex=s.picture(), use_rect_tex=True),
    "stored rectangle": lambda s: s.lamp(storeWithIrradianceMap=True),
    "portal": window(1),
    "simple portal": window(2),
    "omni": lambda s: s.light("LightOmni", intensity=20),
    "soft omni with a shadow colour": lambda s: s.light("LightOmni", intensity=20, shadowRadius=0.3, shadowSubdivs=1,
                                                        shadowColor=[0.3, 0, 0.2]),
    "omni with a shadow colour in motion": lambda s: s.light("LightOmni", intensity=20, shadowColor=moving([0.3, 0, 0.2], BLACK)),
    "spot": lambda s: s.light("LightSpot", intensity=20, coneAngle=0.8, startDistance1=2),  # of a region that is off
    **{f"spot with a soft edge {kind}": lambda s, kind=kind: s.light(
        "LightSpot", intensity=20, coneAngle=0.5, penumbraAngle=0.2, falloffType=kind, shadowRadius=0.2, shadowSubdivs=1)
       for kind in range(2)},
    "soft omni": lambda s: s.light("LightOmni", intensity=20, shadowRadius=0.3, shadowSubdivs=1),
    "soft sun": lambda s: s.light("MayaLightDirect", intensity=1.5, shadowRadius=10, shadowRadiusMode=1, shadowSubdivs=1),
    "sun": lambda s: s.light("MayaLightDirect", color=[1, 0.8, 0.6], intensity=1.5),
    "sphere light": lambda s: s.light("LightSphere", at=(-1.2, -0.5, 1.4), radius=0.4, intensity=8, subdivs=1),
    "sphere light without decay": lambda s: s.light("LightSphere", at=(-1.2, -0.5, 1.4), radius=0.4, noDecay=True, subdivs=1),
    "ambient": lambda s: s.light("LightAmbient", intensity=0.5),
    "ambient with a plain texture": lambda s: s.light("LightAmbient", intensity=0.5,
                                                      ambient_shade=s.new("TexAColor", texture=[0.8, 0.8, 0.8, 1])),
    "ambient without its own diffuse light": lambda s: s.light("LightAmbient", intensity=0.5, affectDiffuse=False),
    "dome": lambda s: s.new("LightDome", "/light", color=[1, 0.8, 0.6], subdivs=1),
    "two domes in a mirror": lambda s: ([s.new("LightDome", "/light", color=c, subdivs=1) for c in (RED, GREY)],
                                        s.ball(s.standard(reflect=GREY))),
    "textured dome": lambda s: s.new("LightDome", "/light", dome_tex=panorama(s, "spherical"), use_dome_tex=True,
                                     tex_resolution=64, subdivs=1),
    "mirrored image of a dome": lambda s: (s["/view"].update(transform=look((0.3, -4, 1), (0, 0, 1.5))), s.new(
        "LightDome", "/light", use_dome_tex=True, tex_resolution=8, subdivs=1,
        dome_tex=panorama(s, "spherical", uvw_transform={"matrix": [-1, 0, 0, 0, 1, 0, 0, 0, 1], "offset": [0, 0, 0]}))),
    "lights that are off": lambda s: (s.lamp(), [s.light(kind, enabled=False) for kind in (
        "LightOmni", "LightSpot", "MayaLightDirect", "LightDirectMax", "LightSphere", "LightDome")]),
    "many lights": many_lights,
    "square beam": beam("LightDirectMax", shape_type=1, rect_aspect=2),
    "beam that fades": beam("LightDirectMax", near_attenuation=True, near_attenuation_start=1, near_attenuation_end=3,
                            far_attenuation=True, far_attenuation_start=3.1, far_attenuation_end=4),
    "spot with a pyramid": beam("LightSpotMax", shape_type=1, decay_type=1, decay_start=3),
    "spot that overshoots": beam("LightSpotMax", overshoot=True, decay_type=2, decay_start=2),
    "omni without decay": lambda s: s.light("LightOmniMax", intensity=2),
    "omni with its own decay": lambda s: s.light("LightOmni", intensity=5, decay=1),
    "lights for one kind of layer": lambda s: (
        s.light("LightOmni", intensity=10, affectDiffuse=False), s.light("MayaLightDirect", (2, -1, 2), affectSpecular=False),
        s.ball(s.standard(reflect=GREY, reflect_glossiness=0.7))),
    "lamp without shadow": lambda s: (s.lamp(shadows=False), s.light("LightOmni", (2, -1, 2), intensity=8, shadows=False)),
    "lamp without highlights": lambda s: (s.lamp(affectSpecular=False), s.ball(s.standard(reflect=GREY, reflect_glossiness=0.6))),
    "linked light": linked_light,
    "object without shadow": shadowless_ball,

    # geometry
    "instances, one mirrored": instances,
    "mesh on demand": on_demand,
    "flattened thing": lambda s: s.ball(s.standard(diffuse=s.new("TexNoiseMax", size=0.7, uvwgen=s.new("UVWGenObject"))),
                                        transform={"matrix": [1, 0, 0, 0, 1, 0, 0, 0, 0], "offset": [0.3, 0, 0.75]}),
    "smoothed mesh": lambda s: s.ball(geometry=s.new("GeomStaticSmoothedMesh", mesh=s.shape("/shape", sphere(0.7, 6)))),
    "displaced mesh": displaced(),
    "map of heights": displaced(displace_2d=True, map_channel=1, resolution=17),
    "far from the origin": far_away,
    "object of the environment": environment_object,

    # camera and settings
    "depth of field": lambda s: s.add("SettingsCameraDof", "/lens", on=True, aperture=0.4, focal_dist=2),
    "orthographic": lambda s: s["/view"].update(orthographic=True, orthographicWidth=3),
    "shaped aperture": lambda s: s.add("SettingsCameraDof", "/lens", on=True, aperture=0.8, focal_dist=2, sides_on=True,
                                       sides_num=3, rotation=1, anisotropy=0.5, center_bias=1),
    "clipping planes": lambda s: s["/view"].update(clipping=True, clipping_near=3.8, clipping_far=6, zoom=1.5),
    "far clipping plane in a wide view": lambda s: s["/view"].update(clipping=True, clipping_near=1, clipping_far=2.5, fov=1.8),
    "crop of wide pixels": lambda s: s["/output"].update(
        img_width=64, img_height=48, img_pixelAspect=2, bmp_width=WIDTH, bmp_height=HEIGHT,
        rgn_left=20, rgn_top=8, rgn_width=WIDTH, rgn_height=HEIGHT),
    "spherical camera": camera(1, fov=5),
    "cylindrical camera": camera(2, fov=3),
    "cylindrical ortho camera": camera(3, fov=3, height=3),
    "box camera": camera(4),
    "fish-eye camera": camera(5, curve=0.7),
    "warped spherical camera": camera(6, fov=6),
    "pinhole camera": camera(8, fov=1.5),
    "colour mapping": lambda s: s.add("SettingsColorMapping", "/mapping", type=0, dark_mult=2, bright_mult=2),
    "shining coloured film with a gamma, for a file with alpha": lambda s: (
        s.add("SettingsColorMapping", "/mapping", type=0, gamma=2.2),
        s.floor(s.single(s.new("BRDFLight", color=[0.1] * 3, transparency=[1, 0.5, 0.2])))),
    "no indirect light": lambda s: s["/gi"].update(on=False),
    "lights off": options(light_doLights=False),
    "lamp in view, lights off": lambda s: (options(light_doLights=False)(s), s.lamp(at=(0.5, -1.5, 1.6), intensity=5)),
    "indirect light alone": options(light_onlyGI=True),
    "shadows off": options(light_doShadows=False),
    "culled back faces": lambda s: (options(geom_backfaceCull=True)(s), s.ball(geometry=quad((1, 0, -0.7), (-2, 0, 0), (0, 0, 1.4)))),
    "smooth layers": lambda s: (options(mtl_glossy=False)(s), s.ball(s.stack(s.coat(0.7), s.paint()))),
    "shallow mirrors": lambda s: (options(mtl_limitDepth=True, mtl_maxDepth=1)(s), s.floor(s.standard(reflect=GREY)),
                                  s.ball(s.standard(reflect=WHITE))),
    "dimmed lights": lambda s: (s["/sky"].update(global_light_level=[0.5, 0.3, 1]), s.lamp(rect_tex=s.picture(), use_rect_tex=True),
                                s.light("LightOmni", (2, -1, 2), intensity=8, use_global_light_level=False)),
    "short indirect rays": lambda s: s["/gi"].update(ray_distance_on=True, ray_distance=0.5),
    "ambient occlusion": lambda s: s["/gi"].update(ao_on=True, ao_radius=1),
    "stronger indirect light": lambda s: s["/gi"].update(primary_multiplier=2, secondary_multiplier=1.5),
    "harder indirect light": lambda s: s["/gi"].update(contrast=1.3, contrast_base=0.1),
    "dim glow, exposed for long": lambda s: (
        s["/sky"].update(bg_color=BLACK), s.lamp(enabled=False),
        s.ball(s.stack(s.new("BRDFLight", color=[3.4e-7, 2.2e-7, 1.2e-6]))), s.floor(s.standard(self_illumination=[4.4e-7] * 3)),
        s.add("SettingsColorMapping", "/mapping", type=0, dark_mult=1e6, bright_mult=1e6)),
    "harder indirect light of a glow": lambda s: (
        s["/gi"].update(contrast=1.5), s["/bounces"].update(subdivs=8), s.lamp(enabled=False),
        s.ball(s.stack(s.new("BRDFLight", color=[6] * 3)), sphere(0.5, 8), transform=place(z=1.5))),
    "paler indirect light": lambda s: (s["/gi"].update(saturation=0.2), s.floor(s.matte(RED))),
}


def build(name, subdivs=8):
    stage = Stage(subdivs)
    SCENES[name](stage)
    if {"bg_tex", "num_environment_objects"} & stage["/sky"].keys():
        stage.show_sky()
    return stage.complete()
