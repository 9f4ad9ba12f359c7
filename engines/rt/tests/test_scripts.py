"""The engine with others around it: a script that edits, a process that watches, a render server."""
import math
import os
import tempfile
import time
import unittest
import weakref

from PyKelo import KUtils

import pictures
import scenes
from pictures import BUCKETS, PROCESSOR, STAGE, Render, blocks, disagreements, mean, wait_for
from scenekit import look, place, write_png
from test_network import Server, free_port


def distance(picture, reference):
    """Between the means of their blocks, relative to the reference."""
    pairs = [(mean(a), mean(b)) for (key, a), (_, b) in zip(blocks(picture), blocks(reference)) if key[2] != "a"]
    return sum(abs(a - b) for a, b in pairs) / sum(b for _, b in pairs)


def parameter(name, value):
    if isinstance(value, dict):
        axes = [KUtils.Vector(*value["matrix"][i:i + 3]) for i in (0, 3, 6)]
        return KUtils.DefTransformParam(name, KUtils.Transform(KUtils.Matrix(*axes), KUtils.Vector(*value["offset"])))
    if isinstance(value, int):
        return KUtils.DefIntParam(name, value)
    if isinstance(value, str):
        return KUtils.DefStringParam(name, value)
    if isinstance(value, float):
        return KUtils.DefRealParam(name, value)
    if isinstance(value, tuple):
        return KUtils.DefVectorParam(name, KUtils.Vector(*value))
    return KUtils.DefColorParam(name, KUtils.Color(*value))


class Editor:
    """Makes each edit twice: in a running render, and in the text of its scene."""

    def __init__(self, test, engine=PROCESSOR, **how):
        self.test, self.scene = test, scenes.Stage()
        self.scene.mesh("/ball", self.scene.shape("/shape", scenes.sphere(0.7, 12)), self.scene.material("/paint"),
                        scenes.moving(place(z=0.75), place(1.2, -1, 0.75)))
        self.scene.add("LightRectangle", "/light", transform=look((-1.5, -1, 3), (0, 0, 0)), intensity=8, subdivs=1)
        self.scene.show_sky()
        self.run = Render(self.scene.complete(), engine, interactive=True, **how)
        self.renderer, self.fresh = self.run.renderer, pictures.render(self.scene, BUCKETS)
        test.addCleanup(self.renderer.cancel_render, True)

    def set(self, name, **params):
        self.scene[name].update(params)
        for key, value in params.items():
            is_link = isinstance(value, dict) and "plugin" in value
            param = KUtils.DefPluginParam(key, self.renderer.find_plugin(value["plugin"])) if is_link else parameter(key, value)
            self.test.assertTrue(self.renderer.set_plugin_parameter(self.renderer.find_plugin(name), param, True))

    def add(self, kind, name, **params):
        self.scene.add(kind, name)
        self.renderer.new_plugin(kind, name)
        self.set(name, **params)

    def delete(self, name):
        self.scene.plugins = [plugin for plugin in self.scene.plugins if plugin["name"] != name]
        self.test.assertEqual(self.renderer.remove_plugins_by_url_portion(name, False), 1)

    def choose_view(self, name):
        """The first one if there is no name. The text says it by leaving out the others."""
        self.renderer.setCameraPlugin(name and self.renderer.find_plugin(name))
        for view in ("/view", "/second"):
            self.scene[view]["dont_affect_settings"] = view != (name or "/view")

    def reload(self, scene):
        for plugin in self.scene.plugins:
            self.renderer.remove_plugins_by_url_portion(plugin["name"], False)
        self.scene = scene
        self.run.read(scene)

    def expect_fresh_picture(self):
        self.renderer.commitChanges()
        before, self.fresh = self.fresh, pictures.render(self.scene, BUCKETS)
        self.test.assertGreater(distance(before, self.fresh), 0.06)
        def is_fresh():
            picture = self.run.try_picture()
            return picture and distance(picture, self.fresh) < 0.015
        wait_for(is_fresh, 60)

    def start(self):
        self.renderer.render()
        wait_for(lambda: "Running RTEngine" in self.run.log.lines)

    def edit_everything(self):
        self.start()
        for edit in (
                lambda: self.set("/output", anim_start=2.0),
                lambda: self.set("/view", transform=look((3, -2, 1.5), (0, 0, 0.6))),
                lambda: self.set("/paint/brdf", diffuse=[0.9, 0.1, 0.1]),
                lambda: self.add("OrlithNode", "/twin", geometry={"plugin": "/shape"}, material={"plugin": "/paint"},
                                 transform=place(0.9, 0.9, 0.7)),
                lambda: self.set("/ball", transform=place(-0.5, -1, 0.7)),
                lambda: self.delete("/twin"),
                lambda: self.add("LightOmni", "/omni", transform=place(2, -2, 2), color=[10, 10, 5]),
                lambda: self.set("/light", transform=look((0, 1, 2), (0, 0, 0))),
                lambda: self.delete("/light"),
                lambda: (self.add("RenderView", "/second", **{**self.scene["/view"], "transform": look((0, -1, 4), (0, 0, 0))}),
                         self.choose_view("/second")),
                lambda: self.choose_view(None),
                lambda: self.set("/output", rgn_left=self.scene["/output"]["img_width"] / 3),
                lambda: self.delete("/sky"),
                lambda: self.reload(scenes.build("linear bitmap"))):
            edit()
            self.expect_fresh_picture()
        self.test.assertEqual(self.run.log.problems, [])


class Edits(unittest.TestCase):
    def test_each_gives_the_picture_of_a_fresh_start(self):
        Editor(self).edit_everything()

    def test_layers_with_helpers_of_their_own(self):
        editor, stage = Editor(self), scenes.Stage()
        stage.show_sky()  # as the render does that takes it over
        layers = [stage.add("BRDFReflection", "/coat", subdivs=1), stage.add("BRDFRefraction", "/glass", subdivs=1),
                  stage.pane()]
        stage.ball(stage.new("MtlMulti", mtls_list=[stage.stack(*layers)], ids_list=[0]), scenes.sphere(1, 12))
        stage.light("LightOmni", intensity=10)  # which no ray finds through the glass: that would be noise
        editor.renderer.render()
        wait_for(lambda: "Running RTEngine" in editor.run.log.lines)
        for edit in (lambda: editor.reload(stage.complete()),
                     lambda: editor.set("/glass", fog_color=[0.05, 0.5, 0.05]),
                     lambda: editor.set("/coat", transparency=[0.8, 0.1, 0.8])):
            edit()
            editor.expect_fresh_picture()
        self.assertEqual(editor.run.log.problems, [])

    def test_a_displaced_surface_follows_its_parameters_and_its_texture(self):
        editor = Editor(self)
        editor.start()
        editor.add("GeomDisplacedMesh", "/displaced", mesh={"plugin": "/shape"}, displacement_shift=-0.3)
        editor.add("UVWGenChannel", "/uvw")
        editor.add("TexChecker", "/checker", uvwgen={"plugin": "/uvw"})
        for edit in (
                lambda: editor.set("/ball", geometry={"plugin": "/displaced"}),
                lambda: editor.set("/displaced", displacement_tex_color={"plugin": "/checker"}),
                lambda: editor.set("/checker", white_color=[0.2] * 3)):
            edit()
            editor.expect_fresh_picture()

    def test_a_plane_comes_moves_and_goes_and_fog_thickens(self):
        editor = Editor(self)
        editor.start()
        editor.add("GeomInfinitePlane", "/plane")
        in_fog = scenes.Stage()
        in_fog["/sky"]["environment_volume"] = [in_fog.add("VolumeFog", "/fog", emission=[0.1] * 3)]
        for edit in (
                lambda: editor.add("OrlithNode", "/ground", geometry={"plugin": "/plane"}, material={"plugin": "/paint"},
                                   transform=place(z=0.9)),
                lambda: editor.set("/ground", transform=place(z=1.7)),
                lambda: editor.set("/plane", origin=(0.0, 0.0, -1.5)),
                lambda: editor.set("/ground", geometry={"plugin": "/shape"}),
                lambda: editor.set("/ground", geometry={"plugin": "/plane"}, transform=place(z=3)),
                lambda: editor.delete("/ground"),
                lambda: editor.reload(in_fog.complete()),
                lambda: editor.set("/fog", color_mult=0.5)):
            edit()
            editor.expect_fresh_picture()
        self.assertEqual(editor.run.log.problems, [])

    def test_replaced_parameters_go_but_stay_good_in_a_script_s_hands(self):
        editor = Editor(self)
        editor.start()
        renderer, paint = editor.renderer, editor.renderer.find_plugin("/paint")
        read_from_file = renderer.find_plugin("/light").getParameter("intensity")
        for name, make in (("/light", lambda: parameter("intensity", 20.0)),
                           ("/ball", lambda: parameter("transform", place(x=1, z=0.75))),
                           ("/ball", lambda: KUtils.DefPluginParam("material", paint))):
            given = []
            for _ in range(3):
                param = make()
                renderer.set_plugin_parameter(renderer.find_plugin(name), param, True)
                given.append(weakref.ref(param))
            del param
            self.assertTrue(all(one() for one in given))
            renderer.commitChanges()
            wait_for(lambda: not given[0]() and not given[1](), 20)
            self.assertTrue(given[2]())
        renderer.set_plugin_parameter(renderer.find_plugin("/light"), read_from_file, True)
        editor.scene["/ball"]["transform"] = place(x=1, z=0.75)
        editor.expect_fresh_picture()

    def test_two_renderers_are_edited_apart(self):
        editors = [Editor(self), Editor(self)]
        for editor in editors:
            editor.start()
        editors[0].set("/paint/brdf", diffuse=[0.9, 0.1, 0.1])
        editors[1].set("/paint/brdf", diffuse=[0.1, 0.1, 0.9])
        for editor in editors:
            editor.expect_fresh_picture()

    def test_without_limits_a_clean_picture_waits_for_edits(self):
        editor = Editor(self)
        editor.start()
        editor.set("/view", transform=look((0, 0, 9), (0, 0, 20)))  # the empty sky
        editor.expect_fresh_picture()
        time.sleep(0.5)
        editor.set("/view", transform=look((3, -2, 1.5), (0, 0, 0.6)))
        editor.expect_fresh_picture()
        editor.renderer.cancel_render(True)
        self.assertRaisesRegex(RuntimeError, "no scene to edit", editor.renderer.commitChanges)

    def test_a_limit_ends_the_render(self):
        for name in "mirror", "harder indirect light of a glow":
            with self.subTest(name):
                run = Render(scenes.build(name), PROCESSOR, interactive=True)
                run.renderer.set_rt_params(0, 0, 64)
                run.renderer.render()
                self.assertEqual(disagreements(run.finish(), pictures.render(scenes.build(name), BUCKETS)), [])
                self.assertIn("Sampling level reached: 64 samples per pixel", run.log.lines)

    def test_an_engine_of_the_scene_s_own_ends_while_the_host_s_is_off(self):
        scene = scenes.build("mirror")
        scene.add("RTEngine", "/own")
        run = Render(scene, BUCKETS)
        run.renderer.setup_rt_engine(None)
        run.renderer.set_rt_engine_mode(0, False)
        run.renderer.render()
        self.assertEqual(disagreements(run.finish(), pictures.render(scenes.build("mirror"), BUCKETS)), [])
        self.assertIn("Running RTEngine", run.log.lines)

    def test_the_host_s_engine_heeds_the_settings_of_the_scene_s_own(self):
        plain = pictures.render(scenes.build("mirror"), PROCESSOR)
        pictures_in_stereo = []
        for name, mode in ("/RTEngine", 1), ("/own", {"keys": [[0, 1], [9, 0]]}):
            scene = scenes.build("mirror")
            scene.add("RTEngine", "/idle", trace_depth=0)
            scene.add("RTEngine", name, stereo_mode=mode, stereo_eye_distance=1.0)
            run = Render(scene, PROCESSOR)
            run.renderer.render()
            pictures_in_stereo.append(run.finish())
        self.assertEqual(disagreements(*pictures_in_stereo), [])
        self.assertNotEqual(disagreements(pictures_in_stereo[1], plain), [])

        live = Render(scene, PROCESSOR, interactive=True)
        self.addCleanup(live.renderer.cancel_render, True)
        live.renderer.render()
        wait_for(lambda: "Running RTEngine" in live.log.lines)
        for edits, expected in [
            ({"/RTEngine": parameter("stereo_mode", 0), "/gi": parameter("saturation", 1.0)}, plain),
            ({"/own": parameter("stereo_mode", 2)}, pictures_in_stereo[1]),
        ]:
            for plugin, param in edits.items():
                live.renderer.set_plugin_parameter(live.renderer.find_plugin(plugin), param, True)
            live.renderer.commitChanges()
            wait_for(lambda: (picture := live.try_picture()) and distance(picture, expected) < 0.015, 60)


class Servers(unittest.TestCase):
    def setUp(self):
        self.server = Server(free_port(self), [f"{STAGE}/keloplugins/kelo_*.so"])
        self.addCleanup(self.server.end)
        os.environ["KELO_DR_HOSTS"] = f"127.0.0.1:{self.server.port}"

    def count_busy_ticks(self):
        with open(f"/proc/{self.server.process.pid}/stat") as status:
            return int(status.read().split()[13])

    def test_a_server_alone_follows_the_edits_until_it_dies(self):
        editor = Editor(self, by_servers=True)
        editor.renderer.setup_dr_client()
        editor.edit_everything()
        self.server.process.kill()
        editor.set("/view", transform=look((3, -2, 1.5), (0, 0, 0.6)))
        editor.expect_fresh_picture()

    def test_a_server_follows_a_view_that_is_chosen_while_the_render_begins(self):
        editor = Editor(self, by_servers=True)
        editor.renderer.setup_dr_client()
        editor.add("RenderView", "/second", **{**editor.scene["/view"], "transform": look((0, -1, 4), (0, 0, 0))})
        editor.renderer.render()
        editor.choose_view("/second")
        editor.expect_fresh_picture()

    def test_only_the_workstation_warns_of_an_edit(self):
        editor = Editor(self, by_servers=True)
        editor.renderer.setup_dr_client()
        editor.renderer.render()
        editor.set("/light", intensity=4.0)
        editor.expect_fresh_picture()
        light = editor.renderer.find_plugin("/light")
        editor.renderer.set_plugin_parameter(light, KUtils.DefRealParam("shadowBias", math.nan), True)
        editor.set("/light", intensity=12.0)
        editor.expect_fresh_picture()
        self.assertRegex("|".join(editor.run.log.problems), '^Parameter "shadowBias"[^|]*$')

    def test_each_render_has_settings_and_a_view_of_its_own(self):
        plain = scenes.Stage()
        plain.plugins = [plugin for plugin in plain.plugins if plugin["type"] not in ("SettingsGI", "SettingsDMCGI")]
        plain.complete()
        lit = scenes.Stage().complete()
        lit.add("RenderView", "/second", **{**lit["/view"], "transform": look((0, -1, 4), (0, 0, 0))})
        lit["/output"].update(img_width=160, img_height=120)  # else the server gets no buckets
        runs = [Render(plain, BUCKETS), Render(plain, BUCKETS)]
        runs[1].renderer.setup_dr_client()
        for scene in (plain, lit, plain):
            for run in runs:
                run.renderer.clear()
                run.read(scene)
                run.renderer.setCameraPlugin(run.renderer.find_plugin("/second"))
                run.renderer.render()
            alone, shared = (run.finish() for run in runs)
            self.assertTrue(alone == shared)

    def test_a_server_shows_the_frame_that_is_asked_for(self):
        scene = scenes.Stage()
        scene.ball(transform=scenes.moving(place(z=0.75), place(1.2, -1, 0.75)))
        scene["/output"].update(anim_start=0.5, frames_per_second=10, frame_start=3, frames={"ints": [8]})
        run = Render(scene.complete(), PROCESSOR, by_servers=True)
        run.renderer.setup_dr_client()
        run.renderer.render()
        self.assertEqual(disagreements(run.finish(), pictures.render(scene, BUCKETS)), [])

    def test_buckets_after_a_progressive_render_are_shared_too(self):
        scene = scenes.build("mirror")
        scene["/output"].update(img_width=160, img_height=120)  # else the server gets no buckets
        run = Render(scene, PROCESSOR, by_servers=True)
        run.renderer.setup_dr_client()
        run.renderer.render()
        run.finish()
        run.read(scene)  # the engine has gone with its scene
        run.renderer.render()
        self.assertEqual(disagreements(run.finish(), pictures.render(scene, BUCKETS)), [])

    def test_no_sample_comes_from_a_server_that_lacks_a_file(self):
        other = tempfile.TemporaryDirectory()
        self.addCleanup(other.cleanup)
        write_png(f"{other.name}/dark.png", 8, 8, lambda x, y: (40, 30, 20))
        scene = scenes.Stage()
        scene.floor(scene.standard(diffuse=scene.bitmap("/dark", f"{other.name}/dark.png")))
        scene.add("SettingsOptions", "/options", misc_transferAssets=False)
        run = Render(scene.complete(), PROCESSOR, by_servers=True)
        run.renderer.setup_dr_client()
        run.renderer.render()
        wait_for(run.renderer.is_render_finished)
        self.assertRegex("".join(run.log.problems), "Missing asset.*is lost")
        self.assertEqual(disagreements(run.picture(), pictures.render(scene, BUCKETS)), [])

    def test_without_servers_the_workstation_renders(self):
        scene = scenes.build("mirror")
        for hosts, problem in (("", "names no render server"), ("127.0.0.1:1", "No render server at"), (None, "There is no render server")):
            os.environ["KELO_DR_HOSTS"] = hosts or ""
            run = Render(scene, PROCESSOR, by_servers=True)
            if hosts is not None:
                run.renderer.setup_dr_client()
            run.renderer.render()
            wait_for(run.renderer.is_render_finished)
            self.assertRegex("".join(run.log.problems), problem)
            self.assertEqual(disagreements(run.picture(), pictures.render(scene, BUCKETS)), [])

    def test_a_killed_server_loses_no_sample(self):
        scene = scenes.build("glass", subdivs=40)
        scene.plugins.reverse()  # references to what comes later
        scene.add("RTEngine", "/RTEngine", progressive_samples_per_pixel=0, samples_per_pixel=16, gi_depth=3, trace_depth=5)
        alone = pictures.render(scene, PROCESSOR)
        run = Render(scene, PROCESSOR)
        run.renderer.setup_dr_client()
        idle = self.count_busy_ticks()
        run.renderer.render()
        wait_for(lambda: self.count_busy_ticks() > idle + 10 or run.renderer.is_render_finished())
        self.server.process.kill()
        wait_for(run.renderer.is_render_finished)
        shared = run.picture()
        self.assertRegex("".join(run.log.problems), "^Render server .* is lost")
        self.assertIn("Sampling level reached: 1600 samples per pixel", run.log.lines)
        worst = max(abs(p - q) for a, b in zip(shared, alone) for x, y in zip(a, b) for p, q in zip(x, y))
        self.assertLess(worst, 1e-3)


if __name__ == "__main__":
    unittest.main()
