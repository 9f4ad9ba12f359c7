"""Two scenes that must look alike: what is true of one thing alone must stay true where several meet."""
import unittest

import pictures
from mesh_files import write_mesh_file
from pictures import BUCKETS, OPENCL, PROCESSOR
from scenekit import box, look, moved, place, quad, sphere, write_png
from scenes import BLACK, GREY, RED, WHITE, Stage

STILL = dict(on=False)


# --- things that move: how far they have gone at a time is told in frames

def goes(at, rate=1):
    """A placement that follows the frames: at(frame) places it."""
    return {"keys": [[frame / rate, at(frame)] for frame in range(-1, 6)]}


def path_of_ball(frame):
    return place(0.25 * frame - 0.8, 0, 0.3)


def path_of_camera(frame):
    return look((0.3 + 0.2 * frame, -4, 2), (0.2 * frame, 0, 0.6))


def play(stage, frame, rate=1, frames=None, **shutter):
    """Renders one frame, or those given, of which the last one stays."""
    stage["/output"].update(anim_start=0, anim_end=5, frame_start=0, frames_per_second=rate, frames={"ints": frames or [frame]})
    stage.add("SettingsMotionBlur", "/shutter", **(shutter or STILL))


def rolling(as_proxy, smooth, frame, rate=1, frames=None, **shutter):
    """A box on the path of the ball: by its node, or as a file of four frames."""
    def build(stage):
        play(stage, frame, rate, frames, **shutter)
        shape, transform = box(0.9, 0.7, 0.8), goes(path_of_ball, rate)
        if as_proxy:
            velocities, transform = [[0.25, 0, 0]] * len(shape["vertices"]), place()
            write_mesh_file(pictures.path("rolling.klmesh"), [
                [{**moved(shape, *path_of_ball(i)["offset"]), "velocities": velocities}] for i in range(4)])
            geometry = stage.new("GeomMeshFile", file=pictures.path("rolling.klmesh"))
        else:
            geometry = stage.shape("/rolling", shape)
            stage["/rolling"]["weld_threshold"] = 0  # as a proxy joins its pieces
        if smooth:
            geometry = stage.new("GeomStaticSmoothedMesh", mesh=geometry, use_globals=False, max_subdivs=8)
        stage.ball(geometry=geometry, transform=transform)
    return build


def with_current_frame(build, frame):
    def with_settings(stage):
        build(stage)
        stage.add("SettingsCurrentFrame", "/frame", current_frame=frame)
    return with_settings


def rolling_camera(at, **shutter):
    def build(stage):
        play(stage, 2, **shutter)
        stage["/view"]["transform"] = at
        stage.ball()
    return build


# --- things that stand still

def textured(kind, uvw="UVWGenChannel", **mapping):
    """A box with a picture on it, as a mesh or as a proxy."""
    def build(stage):
        shape, picture = box(1, 0.8, 1), stage.picture()
        stage[picture["plugin"]]["uvwgen"] = stage.new(uvw, **mapping)
        if kind == "proxy":
            write_mesh_file(pictures.path("box.klmesh"), [[shape]])
            geometry = stage.new("GeomMeshFile", file=pictures.path("box.klmesh"))
        else:
            geometry = stage.shape("/box", shape)
            stage["/box"]["map_channels_names"] = ["skin"]
        stage.ball(stage.matte(color_tex=picture), geometry, transform=place(turn=25))
    return build


def tagged(stage, texture, attributes):
    shape = {**sphere(0.7, 12), "attributes": attributes}
    write_mesh_file(pictures.path("tagged.klmesh"), [[shape]])
    stage.ball(stage.matte(color_tex=stage.bitmap("/tag", pictures.path(texture))),
               stage.new("GeomMeshFile", file=pictures.path("tagged.klmesh")))


def by_attribute(texture):
    def build(stage):
        write_png(pictures.path("tile_brick.png"), 8, 8, lambda x, y: (200, 20 * x, 20 * y))
        tagged(stage, texture, "tile=brick")
    return build


def one_sided(mirrored):
    """A box whose back faces are hidden: mirrored in the mesh and by its node, it is the same one."""
    def build(stage):
        shape, transform = box(1, 0.8, 1.2), place(turn=25)
        if mirrored:
            shape["vertices"] = [[-x, y, z] for x, y, z in shape["vertices"]]
            shape["normals"] = [[-x, y, z] for x, y, z in shape["normals"]]
            shape["faces"] = [[a, c, b] for a, b, c in shape["faces"]]
            transform["matrix"][:3] = [-x for x in transform["matrix"][:3]]
        stage.add("SettingsOptions", "/options", geom_backfaceCull=True)
        stage.ball(geometry=shape, transform=transform)
    return build


def from_afar(**lens):
    def build(stage):
        stage["/view"].update(orthographic=True, orthographicWidth=4)
        if lens:
            stage.add("SettingsCameraDof", "/lens", **lens)
    return build


SHORT = dict(on=True, duration=0.001)
RELATIONS = [
    ("a proxy and the same mesh", textured("proxy", uvw_channel=1), textured("mesh", uvw_channel=1)),
    ("a mapping channel by its name and by its number", textured("mesh", "UVWGenMayaPlace2dTexture", uv_set_name="skin"),
     textured("mesh", "UVWGenMayaPlace2dTexture", uvw_channel=1)),
    ("a texture chosen by an attribute and by its name", by_attribute("tile_<tile>.png"), by_attribute("tile_brick.png")),
    ("a mirrored box without back faces", one_sided(True), one_sided(False)),
    ("a lens that is off", from_afar(on=False), from_afar()),
    ("a camera that moves, in a moment, and one that stands there", rolling_camera(goes(path_of_camera), **SHORT),
     rolling_camera(path_of_camera(2.5))),
]
for smooth in (False, True):
    thing = "smoothed proxy" if smooth else "proxy"
    RELATIONS += [
        (f"a {thing} and a node that moves", rolling(True, smooth, 2), rolling(False, smooth, 2)),
        (f"a {thing} and a node that moves, blurred", rolling(True, smooth, 2, on=True, duration=0.5),
         rolling(False, smooth, 2, on=True, duration=0.5)),
        (f"a {thing} at 24 frames a second", rolling(True, smooth, 2, 24, on=True), rolling(True, smooth, 2, on=True)),
        (f"a {thing} at a frame that the settings choose", with_current_frame(rolling(True, smooth, 0), 2), rolling(True, smooth, 2)),
        (f"a {thing} after other frames and alone", rolling(True, smooth, 2, frames=[0, 1, 2]), rolling(True, smooth, 2)),
    ]


# --- what lets the sky show through, in part or here and there

def caught_shadow(stage):
    stage["/gi"]["on"] = False
    stage.floor(stage.new("MtlWrapper", base_material=stage.matte(), matte_surface=True, shadows=True, affect_alpha=True,
                          alpha_contribution=-1, matte_for_secondary_rays=1))


def blurred(stage):
    play(stage, 2, on=True, duration=0.5)
    stage.ball(transform=goes(path_of_ball))


def on_nothing(*materials):
    def build(stage):
        stage.mesh("/floor", quad((0, 0, -9), (0.1, 0, 0), (0, 0.1, 0)), stage.matte())
        for i, material in enumerate(materials):
            stage.ball(material(stage), transform=place(0.5 * i, 0.8 * i, 0.75))
    return build


def unmapped_sky(build):
    def build_all(stage):
        stage.add("SettingsColorMapping", "/mapping", affect_background=False)
        build(stage)
    return build_all


def clear_pane(stage):
    return stage.standard(diffuse=BLACK, refract=WHITE, refract_ior=1, refract_affect_alpha=1)


def mirror(stage):
    return stage.standard(diffuse=BLACK, reflect=WHITE, reflect_affect_alpha=1)


HALF, ENGINES = [0.5] * 3, [BUCKETS, PROCESSOR, OPENCL]
CUT_OUTS = [
    ("soft edges", lambda s: None, ENGINES),
    ("depth of field", lambda s: s.add("SettingsCameraDof", "/lens", on=True, aperture=0.4, focal_dist=2), ENGINES),
    ("motion blur", blurred, [BUCKETS]),
    ("half transparent things", on_nothing(lambda s: s.matte(transparency=HALF), lambda s: s.matte(RED, transparency=HALF)),
     ENGINES),
    ("a glowing veil", on_nothing(lambda s: s.standard(opacity=0.5, self_illumination=GREY)), ENGINES),
    ("a caught shadow", caught_shadow, [BUCKETS, PROCESSOR]),
    ("a caught shadow behind a clear ball", lambda s: (
        caught_shadow(s), s.ball(s.standard(diffuse=BLACK, refract=WHITE, refract_ior=1, refract_affect_alpha=2))), [BUCKETS, PROCESSOR]),
    ("a matte that shows the alpha behind it", lambda s: s.ball(s.new("MayaMtlMatte", mode=3, base_mtl=s.matte())), [BUCKETS, PROCESSOR]),
    ("a clear pane and a mirror, before a sky that is not mapped", unmapped_sky(on_nothing(clear_pane, mirror)), [BUCKETS]),
]


def unlike(one, other):
    """The share of pixels that are not the same but for some noise."""
    pairs = [pair for rows in zip(one, other) for pair in zip(*rows)]
    return sum(max(abs(a - b) for a, b in zip(*pair)) > 0.1 for pair in pairs) / len(pairs)


class Relations(unittest.TestCase):
    def test_scenes_look_alike(self):
        for name, one, other in RELATIONS:
            with self.subTest(name):
                seen = []
                for build in (one, other):
                    stage = Stage(4)
                    build(stage)
                    seen.append(pictures.render(stage.complete(), BUCKETS))
                self.assertLess(unlike(*seen), 0.01)

    def test_cut_outs_before_their_own_sky_are_the_picture(self):
        for name, build, engines in CUT_OUTS:
            for engine in engines:
                with self.subTest(name, engine=engine):
                    seen = []
                    for opaque in False, True:
                        stage = Stage(4)
                        stage["/output"]["img_noAlpha"] = opaque
                        build(stage)
                        seen.append(pictures.render(stage.complete(), engine))
                    cut_out, picture = ([pixel for row in rows for pixel in row] for rows in seen)
                    sky = stage["/sky"]["bg_color"]
                    self.assertEqual(cut_out[0], (0, 0, 0, 0))
                    for (*color, alpha), shown in zip(cut_out, picture):
                        for part, behind, whole in zip(color, sky, shown):
                            self.assertAlmostEqual(part + (1 - alpha) * behind, whole, delta=2e-3)


if __name__ == "__main__":
    unittest.main()
