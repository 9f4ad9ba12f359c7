"""What materials do only in whole pictures: with meshes, the camera's footprints, and the host's services."""
import shutil
import unittest

import pictures
from pictures import BUCKETS, path
from scenekit import cage, joined, look, place, quad, sphere, write_png
from scenes import BLACK, GREY, HEIGHT, RED, WHITE, WIDTH, Stage

SKY = [0.1, 0.15, 0.2]
MIDDLE, CORNER = (WIDTH // 2, HEIGHT // 2), (1, HEIGHT - 2)


def render(build, subdivs=2, complete=True):
    stage = Stage(subdivs)
    build(stage)
    return pictures.render(stage.complete() if complete else stage, BUCKETS)


def from_above(stage):
    """A pixel is an eighth wide and high, and the origin lies between the four in the middle."""
    stage["/view"].update(transform=look((0, 0, 5), (0, 0, 0), up=(0, 1, 0)), orthographic=True, orthographicWidth=4)
    stage.add("CameraDefault", "/camera", orthographic=True)


def glow(stage, color=WHITE):
    return stage.stack(stage.new("BRDFLight", color=color))


def count(picture, test):
    return sum(test(pixel) for row in picture for pixel in row)


class Pictures(unittest.TestCase):
    def expect(self, picture, at, color, delta=1e-3):
        for got, wanted in zip(picture[at[1]][at[0]], color):
            self.assertAlmostEqual(got, wanted, delta=delta, msg=(at, picture[at[1]][at[0]]))

    def test_materials_look_the_same_inside_others(self):
        """Also a mere BRDF, a material that displaces its object, and two glasses whose object light enters and leaves."""
        def picture(wrap):
            def build(s):
                glass = lambda: s.stack(s.pane(ior=1.5))
                s.floor(wrap(s, s.new("BRDFKeloMtl", diffuse=GREY)))
                for x, material in ((-1, s.stack(s.coat(0.8), s.paint(transparency=[0.3] * 3), s.pane())),
                                    (0, s.new("MtlSkp2Sided", front=glass(), back=glass())),
                                    (1, s.stack(s.paint(), displace_on=True, displace_tex_mult=0.2,
                                                displace_tex=s.new("TexAColor", texture=[1, 1, 1, 1])))):
                    s.ball(wrap(s, material), sphere(0.4, 12), transform=place(x, z=0.5))
            return render(build)
        plain = picture(lambda s, inner: inner)
        for kind, params in {
                "MtlWrapper": lambda inner: {"base_material": inner},
                "MtlMulti": lambda inner: {"mtls_list": [inner], "ids_list": [0]},
                "MtlSkp2Sided": lambda inner: {"front": inner, "back": inner},
                **dict.fromkeys(("MtlBump", "MtlRoundEdges", "MtlMaterialID", "MtlObjBBox", "MayaMtlMatte", "MtlStreakFade"),
                                lambda inner: {"base_mtl": inner})}.items():
            with self.subTest(kind):
                wrapped = picture(lambda s, inner: s.new(kind, **params(inner)))
                differences = [abs(a - b) for rows in zip(wrapped, plain) for pixels in zip(*rows) for a, b in zip(*pixels)]
                self.assertLess(max(differences), 1e-6)

    def test_materials_may_hold_another_twice_on_each_of_many_levels(self):
        """Whoever asked each of them would never end."""
        for kind, hold in (("MtlMulti", lambda inner: {"mtls_list": [inner, inner], "ids_list": [0, 1]}),
                           *((kind, lambda inner: {"front": inner, "back": inner}) for kind in ("Mtl2Sided", "MtlSkp2Sided"))):
            def build(s):
                material = glow(s, RED)
                for _ in range(40):
                    material = s.new(kind, **hold(material))
                s.floor(material)
            with self.subTest(kind):
                self.expect(render(build), CORNER, RED)

    def test_a_shared_texture_looks_like_copies_of_it(self):
        """A falloff shows the normal. Sheets turn it and bumps tilt it between two questions at one point."""
        def picture(material, shared):
            def build(s):
                falloff = lambda: s.new("TexFalloff", color1=RED + [1], color2=WHITE + [1])
                one = falloff()
                s.ball(material(s, lambda: one if shared else falloff()))
            return render(build)
        paint = lambda s, texture: s.stack(s.paint(color_tex=texture()))
        bumps = lambda s: dict(bump_tex=s.new("TexUVW", uvwgen=s.new("UVWGenChannel", uvw_channel=1)), bump_tex_mult=2)
        for name, material in {
                "sheet": lambda s, t: s.new("Mtl2Sided", front=paint(s, t), back=paint(s, t)),
                "bump": lambda s, t: s.new("MtlBump", base_mtl=paint(s, t), bump_tex_mult_tex=t(), **bumps(s)),
                "alpha": lambda s, t: s.stack(s.paint(color_tex=t()), alpha_tex=t(), bump_on=True, **bumps(s))}.items():
            with self.subTest(name):
                self.assertEqual(picture(material, True), picture(material, False))

    def test_a_dome_that_is_off(self):
        """Several domes let reflected rays pass to each other, which shows in the alpha of a mirror."""
        def alpha(*domes):
            def build(s):
                s.floor(s.stack(s.coat(share=1, affect_alpha=1)))
                for i, on in enumerate(domes):
                    s.new("LightDome", f"/dome{i}", color=GREY, subdivs=1, enabled=on)
            return [pixel[3] for row in render(build) for pixel in row]
        self.assertEqual(alpha(True, False), alpha(True))

    def test_matte_shows_the_shadow_and_nothing_else(self):
        def build(gi, **params):
            def scene(s):
                s["/gi"]["on"] = gi
                from_above(s)
                s.floor(s.new("MtlWrapper", base_material=s.matte(RED), matte_surface=True,
                              **{"shadows": True, "alpha_contribution": -1, "affect_alpha": True, **params}))
                # Out of sight, and far enough to hide next to nothing of the sky.
                s.ball(s.matte(BLACK), sphere(0.5, 12), transform=place(-10, 0, 10))
                s.light("LightOmni", (-20, 0, 20), intensity=0.5, decay=0)
            return render(scene, 4)
        for gi in (False, True):
            with self.subTest(gi=gi):
                picture = build(gi)
                self.expect(picture, CORNER, [0, 0, 0, 0], 0.03 if gi else 1e-4)
                # The sky's own light reaches into the shadow.
                left = [sky / (sky + 0.5 * 0.7071) if gi else 0 for sky in SKY]
                self.expect(picture, MIDDLE, [0, 0, 0, 1 - sum(left) / 3], 0.03)
        self.expect(build(False, shadow_brightness=0), MIDDLE, [0, 0, 0, 0])
        self.expect(build(False, shadow_brightness=0.5, shadow_tint_color=[1, 0, 0]), MIDDLE, [0.5, 0, 0, 0.5])
        self.expect(build(False, affect_alpha=False, alpha_contribution=1), CORNER, SKY + [1])

    def test_own_environment(self):
        green, blue = [0, 1, 0], [0, 0, 1]
        mirror, matt, glass = (lambda s: s.coat(share=1)), (lambda s: s.paint(WHITE)), (lambda s: s.pane())
        background = dict(override_bg=True, bg_color=green, bg_tex_mult=0.5)
        alpha = {"plugin": "/red", "output": "out_alpha"}
        for layer, params, color in (
                (mirror, {}, SKY),
                (mirror, background, [0, 0.5, 0]),
                (glass, background, [0, 0.5, 0]),
                (matt, background, [0, 0.5, 0]),
                (mirror, dict(background, override_reflect=True, reflect_color=blue), blue),
                (glass, dict(override_reflect=True, reflect_color=blue), SKY),
                (glass, dict(background, override_refract=True, refract_color=blue), blue),
                (matt, dict(background, override_gi=True, gi_color=blue), blue),
                (mirror, dict(override_gi=True, gi_color=blue), SKY),
                (mirror, dict(override_bg=True, bg_tex=alpha), [0.3] * 3),
                (mirror, dict(override_reflect=True, reflect_tex=alpha), [0.3] * 3),
                (glass, dict(override_refract=True, refract_tex=alpha), [0.3] * 3),
                (matt, dict(override_gi=True, gi_tex=alpha), [0.3] * 3)):
            def scene(s):
                from_above(s)
                s.add("TexOutput", "/red", texmap=RED + [0.3])
                s.floor(s.stack(layer(s), **params))
            with self.subTest(params=params, color=color):
                self.expect(render(scene, 1, False), MIDDLE, color)

        def under_a_roof(s):
            from_above(s)
            s.floor(s.stack(s.paint(WHITE), override_gi=True, gi_color=BLACK))
            s.mesh("/roof", quad((-3, -3, 6), (0, 6, 0), (6, 0, 0)), s.stack(s.paint(WHITE)))
        self.assertGreater(render(under_a_roof, 4, False)[MIDDLE[1]][MIDDLE[0]][2], 0.01, "the scene's sky lights the roof")

    def test_no_sky_where_the_alpha_is_that_of_traced_rays(self):
        """Half of the light comes from the sky behind a clear or frosted pane, or from a mirror's, and shows when it is laid under."""
        half = [0.5] * 3 + [1]
        for material in (
                lambda s: s.standard(diffuse=BLACK + [1], refract=half, refract_ior=1, refract_affect_alpha=1),
                lambda s: s.standard(diffuse=BLACK + [1], refract=half, refract_ior=1, refract_affect_alpha=1, refract_glossiness=0.8),
                lambda s: s.standard(diffuse=BLACK + [1], reflect=half, reflect_affect_alpha=1),
                lambda s: s.standard(diffuse=BLACK + [1], reflect=half, reflect_affect_alpha=1, reflect_glossiness=0.8),
                lambda s: s.stack(s.pane(ior=1, affect_alpha=True, color=[0.5] * 3)),
                lambda s: s.stack(s.coat(share=1, affect_alpha=1, color=[0.5] * 3))):
            picture = render(lambda s: (from_above(s), s.floor(material(s))), 2, False)
            with self.subTest(material=material):
                self.expect(picture, MIDDLE, BLACK + [0.5])

    def test_each_side_of_a_sheet_has_its_own_environment(self):
        for height, color in ((5, [0, 1, 0]), (-5, SKY)):
            def scene(s):
                from_above(s)
                s["/view"]["transform"] = look((0, 0, height), (0, 0, 0), up=(0, 1, 0))
                s.floor(s.new("Mtl2Sided", front=s.stack(s.coat(share=1), override_reflect=True, reflect_color=[0, 1, 0]),
                              back=s.stack(s.coat(share=1, back_side=True))))
            with self.subTest(height=height):
                self.expect(render(scene, 1, False), MIDDLE, color)

    def test_mirror_that_ignores_objects(self):
        def build(ignores, wrap=lambda s, mirror: mirror, glossiness=1, paint=glow):
            def scene(s):
                from_above(s)
                s.floor(wrap(s, s.stack(s.coat(glossiness, share=1), ignore_objects=ignores)))
                s.ball(paint(s, RED), transform=place(z=7))
            return render(scene, 1, False)
        self.expect(build(False), MIDDLE, RED)
        self.expect(build(True), MIDDLE, SKY)
        self.expect(build(True, glossiness=0.9, paint=Stage.matte), MIDDLE, SKY)
        self.expect(build(True, lambda s, m: s.new("Mtl2Sided", front=m, back=s.stack(s.coat(share=1)))), MIDDLE, SKY)
        self.expect(build(True, lambda s, m: s.new("Mtl2Sided", back=m, front=s.stack(s.coat(share=1)))), MIDDLE, RED)

    def test_short_circuit_ends_deep_rays_with_the_environment(self):
        """Behind two panes that do not bend, half a mirror sees the sky: through a ball, or in its place."""
        def seen(short_circuit):
            def scene(s):
                from_above(s)
                s.floor(s.stack(s.coat(share=1, color=[0.5] * 3), ignore_objects=True, short_circuit=short_circuit))
                for height in (1, 2):
                    s.ball(s.stack(s.pane(ior=1)), quad((-3, -3, height), (6, 0, 0), (0, 6, 0)))
            return render(scene, 1, False)
        self.expect(seen(False), MIDDLE, [sky / 2 for sky in SKY])
        self.expect(seen(True), MIDDLE, [sky / 4 for sky in SKY])

    def test_brushing_follows_a_map_or_an_axis(self):
        coat = lambda s, **params: s.stack(s.coat(0.6, 1, anisotropy=0.5, trace_reflections=False, **params))
        metal = lambda s, **params: s.standard(diffuse=BLACK, reflect=WHITE, reflect_glossiness=0.6, anisotropy=0.5,
                                               reflect_trace=False, **params)
        def stretch(material=coat, **params):
            def lit(light):
                def scene(s):
                    from_above(s)
                    s["/gi"]["on"] = False
                    s.light("LightOmni", light, decay=0)
                    s.floor(material(s, **params))
                    s["/sky"]["bg_color"] = BLACK
                return render(scene, 1, False)[HEIGHT // 2][WIDTH // 2][0]
            return lit((500, 0, 1000)) / lit((0, 500, 1000))
        self.assertGreater(stretch(), 5)
        along = lambda axis, **params: stretch(anisotropy_use_map_channel=False, anisotropy_local_axis=axis, **params)
        self.assertLess(along(0), 0.2)
        self.assertGreater(along(1), 5)
        self.assertGreater(along(0, anisotropy_rotation=0.25), 5)
        self.assertLess(along(2), 0.2, "the axis stands upright on the floor: x takes its place")
        for axis, stretched in enumerate((False, True, False)):
            self.assertEqual(stretch(metal, anisotropy_axis=axis) > 1, stretched, axis)

    def test_displacement_reaches_the_node(self):
        def covered(height=lambda s: s.new("TexAColor", texture=[1, 1, 1, 1]), amount=0.5, **params):
            def scene(s):
                from_above(s)
                s.ball(s.stack(s.paint(), displace_tex=height(s), displace_tex_mult=amount, **params),
                       sphere(0.7, 48))
            return count(render(scene, 1, False), lambda pixel: pixel[3] > 0.5) / 64 / 3.14
        self.assertAlmostEqual(covered(), 0.7 ** 2, delta=0.06)
        self.assertAlmostEqual(covered(displace_on=True), 1.2 ** 2, delta=0.12)
        self.assertEqual(covered(displace_on=True, displace_water_level=2), 0)
        alpha = lambda s: {**s.new("TexOutput", texmap=[1, 1, 1, 0]), "output": "out_alpha"}
        self.assertAlmostEqual(covered(alpha, displace_on=True), 0.7 ** 2, delta=0.06)

        # The range of images that stay on disk is found only when they are read.
        render(lambda s: (s.show_sky(), s["/sky"].update(bg_color=[2, 2, 2])), 1, False)
        shutil.copy(path("picture.exr"), path("high1001.exr"))
        for file, filter_type in (("high1001.exr", 3), ("high<UDIM>.exr", 1)):
            with self.subTest(file):
                image = lambda s: s.new("TexBitmap", uvwgen=s.new("UVWGenChannel", uvw_channel=1), bitmap=s.new(
                    "BitmapBuffer", file=path(file), color_space=0, filter_type=filter_type))
                self.assertAlmostEqual(covered(image, 0.25, displace_on=True), 1.2 ** 2, delta=0.12)
                total = lambda s: s.new("TexAColorOp", mode=3, color_a=image(s), color_b=image(s), mult_a=0.5, mult_b=0.5)
                limited = lambda s: s.new("TexAColorOp", mode=7, color_a=total(s), color_b=[4, 4, 4, 4])
                self.assertAlmostEqual(covered(limited, 0.25, displace_on=True), 1.2 ** 2, delta=0.12)

    def test_toon_lines(self):
        def row(shape, distortion=None, matte=False, **params):
            """The red of a row through the middle, from the middle to the right."""
            def scene(s):
                from_above(s)
                s.show_sky()
                s["/sky"]["bg_color"] = [0.5] * 3
                if distortion:
                    params["distortTex"] = distortion(s)
                base = s.new("MtlWrapper", base_material=glow(s), matte_surface=matte)
                s.ball(s.new("MtlToon", base_mtl=base, **{"lineWidth": 2.83, **params}), shape, transform=place())
            return [round(pixel[0], 2) for pixel in render(scene, 2, False)[HEIGHT // 2][WIDTH // 2:][:10]]
        square = quad((-1, -1, 0), (2, 0, 0), (0, 2, 0))
        self.assertEqual(row(square), [1] * 6 + [0] * 2 + [0.5] * 2)
        self.assertEqual(row(square, matte=True), [0.5] * 6 + [0] * 2 + [0.5] * 2)
        self.assertEqual(row(square, doSilhouetteMult=True), [1] * 5 + [0] * 3 + [0.5] * 2)
        self.assertEqual(row(square, lineColor=[0.25, 0, 0], distort=1), [1] * 5 + [0.25] * 3 + [0.5] * 2)
        self.assertEqual(row(square, opacity=0.5)[5:8], [1, 0.75, 0.75])  # half of the surface, half of the sky
        self.assertEqual(row(square, lineWidthTex=0.25, lineWidthTexMult=2, lineColorTex=WHITE + [1], lineColorTexMult=0.25),
                         [1] * 7 + [0.25] + [0.5] * 2)
        self.assertEqual(row(square, divideByDist=True, lineWidth=0).count(0), 2)  # 16 pixels over a distance of 5
        slope = lambda s: s.new("TexUVW", uvwgen=s.new("UVWGenChannel", uvw_channel=1))
        self.assertEqual(row(square, slope, distortTexMult=0), row(square))
        self.assertGreater(row(square, slope, distortTexMult=1e5).count(0), 4)
        terrace = joined(square, quad((-3, -3, -1), (6, 0, 0), (0, 6, 0)))
        self.assertEqual(row(terrace), [1] * 6 + [0] * 2 + [1] * 2)

    def test_toon_lines_of_no_width_on_moving_meshes(self):
        """These are met in single precision, in which neighbouring points of a face seem to lie at steps."""
        def darkest(width, mesh=sphere(1, 24)):
            def scene(s):
                s.add("SettingsMotionBlur", "/shutter", on=True)
                shape = s.shape("/shape", mesh)
                s["/shape"]["dynamic_geometry"] = True
                s.ball(s.new("MtlToon", base_mtl=glow(s), lineWidth=width), shape,
                       transform={"keys": [[time, place(time / 8, 0, 0.7, turn=20 * time)] for time in (0, 1)]})
            rows = render(scene, 2, False)[MIDDLE[1] - 3:MIDDLE[1] + 3]
            return min(pixel[0] for row in rows for pixel in row[MIDDLE[0] - 3:MIDDLE[0] + 3])
        for width in (0, 1e-5, 1e-4):
            self.assertEqual(darkest(width), 1, width)
        stairs = joined(*(quad((-1, y / 4, -y / 8), (2, 0, 0), (0, 0.25, 0)) for y in range(-4, 4)))
        self.assertLess(darkest(3, stairs), 0.5)

    def test_toon_draws_no_line_around_what_the_camera_does_not_see(self):
        def lines(hidden):
            def scene(s):
                from_above(s)
                s.floor(s.new("MtlToon", base_mtl=glow(s), lineWidth=2.83))
                s.ball(s.stack(s.new("BRDFLight", color=WHITE), only_visible_in_secondary=hidden), transform=place(z=1))
            return count(render(scene, 1, False), lambda pixel: pixel[0] < 0.5)
        self.assertGreater(lines(False), 20)
        self.assertEqual(lines(True), 0)

    def test_round_edges_lean_towards_the_next_face(self):
        def edges(wrap):
            def scene(s):
                from_above(s)
                s["/gi"]["on"] = False
                s.light("LightOmni", (1000, 0, 1000), decay=0, shadows=False)
                s.ball(wrap(s, s.new("MtlRoundEdges", base_mtl=s.matte(WHITE), radius=0.5)),
                       s.quads("/cube", cage({(0, 0, 0)}, 2)), transform=place(-1, -1))
            row = render(scene, 2, False)[HEIGHT // 2]
            return [row[WIDTH // 2 + x][0] for x in (-8, 0, 7)]
        for wrap in (lambda s, m: m, lambda s, m: s.new("MtlSkp2Sided", front=m)):
            left, middle, right = edges(wrap)
            self.assertAlmostEqual(middle, 0.707, delta=0.01)
            self.assertLess(left, 0.2)
            self.assertGreater(right, 0.97)

    def test_heights_tilt_the_surface(self):
        """The height is a third of u + v, and the floor 6 wide: at an amount of 18 it rises by 1 in x and in y. A plane's own
        uvs grow by 1 on a way of 100."""
        def brightness(material, light, below=False, plane=None):
            def scene(s):
                from_above(s)
                s["/gi"]["on"] = False
                if below:
                    s["/view"]["transform"] = look((0, 0, -5), (0, 0, 0), up=(0, 1, 0))
                s.light("LightOmni", [1000 * x for x in light], decay=0, shadows=False)
                generator = s.new("UVWGenChannel", uvw_channel=1, uvw_transform=place(0.5, 0.5, scale=100 / 6) if plane else place())
                floor = material(s, s.new("TexUVW", uvwgen=generator))
                s.ball(floor, s.new(plane), transform=place()) if plane else s.floor(floor)
            return render(scene, 1, False)[HEIGHT // 2][WIDTH // 2][0]
        def as_alpha(s, height):
            return {**s.new("TexMix", color1=[0, 0, 0, 0], color2=[0, 0, 0, 1], mix_map=height), "output": "out_alpha"}
        for material in (lambda s, t: s.stack(s.paint(WHITE), bump_on=True, bump_tex=t, bump_tex_mult=18),
                         lambda s, t: s.stack(s.paint(WHITE), bump_on=True, bump_tex=as_alpha(s, t), bump_tex_mult=18),
                         lambda s, t: s.new("MtlBump", base_mtl=s.matte(WHITE), bump_tex_color=t, bump_tex_mult=18),
                         lambda s, t: s.new("MtlBump", base_mtl=s.standard(diffuse=WHITE), bump_tex=t, bump_tex_mult=18)):
            self.assertAlmostEqual(brightness(material, (-1, -1, 1)), 1, delta=0.01)
            self.assertAlmostEqual(brightness(material, (1, -1, 1)), 1 / 3, delta=0.01)
            self.assertAlmostEqual(brightness(material, (1, 1, -1), below=True), 1, delta=0.01)
            for plane in "GeomPlane", "GeomInfinitePlane":
                self.assertAlmostEqual(brightness(material, (-1, -1, 1), plane=plane), 1, delta=0.01)

    def test_normal_maps(self):
        """The floor is turned, so that its own x, and u, is the world's y; the map leans that way by 45 degrees."""
        for map_type, lean in ((1, (0, 1)), (2, (0, 1)), (3, (1, 0)), (4, (1, 0))):
            for with_generator in (False, True)[:2 if map_type == 1 else 1]:
                def scene(s):
                    from_above(s)
                    s["/gi"]["on"] = False
                    s.light("LightOmni", (1000 * lean[0], 1000 * lean[1], 1000), decay=0, shadows=False)
                    more = {"normal_uvwgen": s.new("UVWGenChannel", uvw_channel=1)} if with_generator else {}
                    s.ball(s.new("MtlBump", base_mtl=s.matte(WHITE), bump_tex_color=[1, 0.5, 1, 1], map_type=map_type, **more),
                           quad((-3, -3, 0), (6, 0, 0), (0, 6, 0)), transform=place(turn=90))
                with self.subTest(map_type=map_type, with_generator=with_generator):
                    self.expect(render(scene, 1, False), MIDDLE, WHITE, 0.01)

    def test_normal_maps_on_a_stretched_floor_from_behind_and_mirrored(self):
        """The map leans towards x by 45 degrees; the light stands where the bumped normal should point."""
        wide = {"matrix": [2, 0, 0, 0, 1, 0, 0, 0, 1], "offset": [0, 0, 0]}
        floor = quad((-3, -3, 0), (6, 0, 0), (0, 6, 0))
        mirrored = {**floor, "uvs": [[1 - u, v, 0] for u, v, _ in floor["uvs"]]}
        for params, mesh, transform, normal in (({"map_type": 2}, floor, wide, (1, 0, 2)),
                                                ({"map_type": 1}, floor, place(), (-1, 0, -1)),
                                                ({"map_type": 1, "maya_compatible": True}, floor, place(), (1, 0, -1)),
                                                ({"map_type": 1}, mirrored, place(), (-1, 0, 1))):
            def scene(s):
                from_above(s)
                s["/gi"]["on"] = False
                s["/view"]["transform"] = look((0, 0, 5 * normal[2]), (0, 0, 0), up=(0, 1, 0))
                s.light("LightOmni", [1000 * x for x in normal], decay=0, shadows=False)
                s.ball(s.new("MtlBump", base_mtl=s.matte(WHITE), bump_tex_color=[1, 0.5, 1, 1], **params),
                       mesh, transform=transform)
            with self.subTest(params=params, normal=normal):
                self.expect(render(scene, 1, False), MIDDLE, WHITE, 0.01)

    def test_relief_of_a_pattern_in_the_space_of_its_object(self):
        """However the pattern gets there, and whatever the uv set looks like."""
        def picture(generator, **params):
            def build(s):
                pattern = s.new("TexNoiseMaya", uvwgen=s.new(generator, **params), use_3d_mapping=generator != "UVWGenObject")
                s.ball(s.new("MtlBump", base_mtl=s.matte(), bump_tex=pattern, map_type=5), transform=place(z=0.75, turn=30))
            return render(build)
        self.assertEqual(picture("UVWGenChannel", uvw_channel=1), picture("UVWGenObject"))

    def test_a_white_picture_chooses_material_1(self):
        write_png(path("white.png"), 7, 7, lambda x, y: (255, 255, 255))
        def scene(s):
            from_above(s)
            s.floor(s.new("MtlMulti", mtls_list=[glow(s), glow(s, [1, 0, 0])], ids_list=[0, 1],
                          mtlid_gen=s.bitmap("/ids", path("white.png"))))
        self.assertEqual(count(render(scene, 2, False), lambda pixel: pixel[2] > 0), 0)

    def test_flattened_things_keep_their_textures(self):
        """As in plans. Where several matrices were multiplied, rounding leaves a trace of height."""
        def picture(generator, matrix, shared):
            def build(s):
                from_above(s)
                image = s.picture()
                s[image["plugin"]]["uvwgen"] = s.new(generator)
                s.ball(glow(s, image), s.shape("/shape", quad((-1, -1, 0), (2, 0, 0), (0, 2, 0))),
                       transform={"matrix": matrix, "offset": [0, 0, 0]})
                s["/shape"]["dynamic_geometry"] = shared
            return [value for row in render(build, 1, False) for pixel in row for value in pixel]
        flat = [0.7, 0.1, 0.2, 0.1, 0.7, 0.3, 0, 0, 0]
        rounded = [0.70446631, 0.52072571, 0.28447375, -0.52742587, 0.706295, 0.38585071, 0.47492018, 0.01196945, 0.00653894]
        for generator, matrix, shared in (("UVWGenChannel", flat, False), ("UVWGenObject", flat, False),
                                          ("UVWGenChannel", rounded, False), ("UVWGenChannel", rounded, True)):
            with self.subTest(generator, matrix=matrix, shared=shared):
                solid = picture(generator, matrix[:6] + [0, 0, 1], shared)
                self.assertLess(pictures.mean([abs(a - b) for a, b in zip(picture(generator, matrix, shared), solid)]), 0.005)

    def test_old_list_of_pairs(self):
        stage = Stage(1)
        from_above(stage)
        pairs = [{"id": 3, "material": glow(stage)}, {"id": 4, "material": glow(stage, RED)}]
        stage.floor(stage.new("MtlMulti", mtls=pairs, mtlid_gen=4))
        run = pictures.Render(stage, BUCKETS)
        run.renderer.render()
        pictures.wait_for(run.renderer.is_render_finished)
        self.assertIn('"mtls" parameter is deprecated', "".join(run.log.problems))
        self.expect(run.picture(), MIDDLE, RED)


if __name__ == "__main__":
    unittest.main()
