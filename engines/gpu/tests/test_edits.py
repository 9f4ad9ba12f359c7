"""What changes between pictures: the scene while devices render it, and the engine's own settings."""
import os
import sys
import unittest

import devices
import pictures
import scenes
from devices import in_fresh_process
from pictures import CUDA, OPENCL, OPENCL_MULTI_KERNEL, PROCESSOR, disagreements
from scenekit import look, place, write_png

sys.path.append(os.path.join(os.path.dirname(__file__), "../../rt/tests"))
from test_scripts import Editor


def write_stripes(name, color):
    write_png(pictures.path(name), 64, 64, lambda x, y: [c * (x < 48) for c in color])
    return pictures.path(name)


class Edits(unittest.TestCase):
    def expect_device_to_the_end(self, editor):
        editor.renderer.cancel_render(True)
        self.assertEqual(editor.run.log.problems, [])
        self.assertTrue(any(devices.work_of_devices(editor.run)))

    def edit_everything(self, engine):
        editor = Editor(self, engine)
        editor.edit_everything()
        self.expect_device_to_the_end(editor)

    def test_of_camera_materials_nodes_and_lights(self):
        for engine in CUDA, OPENCL, OPENCL_MULTI_KERNEL:
            with self.subTest(engine):
                self.edit_everything(engine)

    @in_fresh_process(KELO_OPENCL_MIXED_MODE="1")
    def test_with_the_processor_beside_the_devices(self):
        self.edit_everything(CUDA)

    @in_fresh_process(KELO_OPENCL_MIXED_MODE="2")
    def test_while_devices_trace_for_the_processor(self):
        self.edit_everything(OPENCL)

    def test_after_the_device_is_lost(self):
        self.addCleanup(devices.driver.planFailure, b"", 0, 0, 0)
        editor = Editor(self, CUDA)
        editor.start()
        editor.add("GeomDisplacedMesh", "/displaced", mesh={"plugin": "/shape"}, displacement_shift=-0.3)
        editor.set("/ball", geometry={"plugin": "/displaced"})
        devices.driver.planFailure(b"cuLaunchKernel", 5, 1, 719)
        editor.expect_fresh_picture()
        editor.set("/light", transform=look((0, 1, 2), (0, 0, 0)))
        editor.expect_fresh_picture()

    def test_of_images_and_of_who_has_which_material(self):
        editor, stage = Editor(self, CUDA), scenes.Stage()
        red, blue = write_stripes("red.png", (255, 40, 40)), write_stripes("blue.png", (40, 40, 255))
        image, sky = stage.bitmap("/image", red), stage.bitmap("/panorama", red)
        stage["/panorama"]["uvwgen"] = stage.new("UVWGenEnvironment", mapping_type="spherical")
        stage["/panorama/buffer"]["color_space"] = 0
        plain = stage.add("TexAColor", "/plain", texture=[0.5, 0.2, 0.1, 1])
        checker = stage.add("TexChecker", "/checker", uvwgen=stage.new("UVWGenChannel", uvw_channel=1))
        first, second = stage.material("/first", diffuse=[0.1, 0.9, 0.1]), stage.material("/second", diffuse=image)
        stage.mesh("/ball", stage.shape("/shape", scenes.sphere(1, 12)), first, place(z=1))
        stage["/shape"]["dynamic_geometry"] = True
        stage.floor(stage.material("/third", diffuse=scenes.GREY))
        stage.add("LightRectangle", "/light", transform=look((-1.5, -2, 3), (0, 0, 0)), intensity=8, subdivs=1,
                  use_rect_tex=True)
        editor.start()
        for edit in (
                lambda: editor.reload(stage),
                lambda: editor.set("/ball", material=second),  # one that no triangle had
                lambda: (editor.delete("/first/brdf"), editor.delete("/first"), editor.set("/image/buffer", file=blue)),  # the others move up
                lambda: editor.set("/floor", material=second),
                lambda: editor.set("/second/brdf", diffuse=checker),
                lambda: editor.set("/checker", white_color=[0.9, 0.7, 0.1]),
                lambda: editor.set("/ball", transform=place(1, z=0.5)),
                lambda: editor.set("/light", rect_tex=image),
                lambda: editor.set("/image/buffer", file=red),
                lambda: editor.set("/sky", bg_color=[0.1, 0.8, 0.3]),
                lambda: editor.set("/sky", bg_tex=sky, gi_tex=sky, reflect_tex=sky),
                lambda: editor.set("/panorama/buffer", file=blue),
                lambda: editor.set("/sky", bg_tex=plain, gi_tex=plain),
                lambda: editor.set("/plain", texture=[0.1, 0.5, 0.2]),
                lambda: editor.set("/ball", visible=False),
                lambda: editor.set("/gi", on=False)):
            edit()
            editor.expect_fresh_picture()
        self.expect_device_to_the_end(editor)

    def test_a_film_loads_images_that_stand_still_only_once(self):
        files = [write_stripes(f"{name}.png", color)
                 for name, color in (("still", (90, 200, 90)), ("now", (40, 40, 255)), ("later", (255, 40, 40)))]
        scene = scenes.Stage()
        scene["/output"]["frames"] = {"ints": [0, 1, 2]}
        scene.floor(scene.standard(diffuse=scene.bitmap("/still", files[0])))
        scene.ball(scene.standard(diffuse=scene.bitmap("/changing", files[1])))
        scene["/changing/buffer"]["file"] = {"keys": [[1, files[1]], [2, files[2]]]}
        scene.lamp(use_rect_tex=True, rect_tex=scene.bitmap("/of_lamp", files[0]))
        expected = pictures.render(scene, pictures.BUCKETS)
        for engine in CUDA, OPENCL, OPENCL_MULTI_KERNEL:
            with self.subTest(engine):
                run = devices.start(scene, engine)
                self.assertEqual(disagreements(run.finish(), expected), [])
                loaded = [file for line in run.log.lines for file in files if line == f'Loaded bitmap "{file}"']
                self.assertEqual(sorted(loaded), sorted([files[0], *files]))

    def test_a_second_render_has_nothing_of_the_first(self):
        for engine in CUDA, OPENCL, OPENCL_MULTI_KERNEL:
            with self.subTest(engine):
                run, second = devices.start(scenes.build("mesh on demand"), engine), scenes.build("omni")
                run.finish()
                run.log.lines.clear()
                run.read(second)
                run.choose(engine)
                run.renderer.render()
                self.assertEqual(disagreements(run.finish(), pictures.render(second, pictures.BUCKETS)), [])
                self.assertIn("Sampling level reached: 64 samples per pixel", run.log.lines)
                self.assertEqual(devices.work_of_devices(run)[0], 64 * scenes.WIDTH * scenes.HEIGHT)


class Settings(unittest.TestCase):
    def with_engine(self, scene, **settings):
        scene.add("RTEngine", "/RTEngine", **settings)
        return scene.complete()

    def test_stereo(self):
        for focus in range(3):
            scene = self.with_engine(scenes.Stage(), stereo_mode=1, stereo_eye_distance=0.5, stereo_focus=focus)
            scene["/view"]["focalDistance"] = 3
            self.assertEqual(disagreements(devices.render(scene, CUDA), pictures.render(scene, PROCESSOR)), [], focus)

    def test_size_and_format_of_textures(self):
        """Thin bright lines: few texels blur them, and bytes cannot hold them."""
        def render(engine, **settings):
            scene = scenes.Stage()
            with open(pictures.path("lines.hdr"), "wb") as file:
                file.write(b"#?RADIANCE\n\n-Y 2 +X 64\n" + bytes([128, 128, 128, 131] + [0] * 4) * 64)
            lines = scene.bitmap("/lines", pictures.path("lines.hdr"))
            scene["/lines/buffer"]["color_space"] = 0
            scene["/view"].update(transform=look((0, -0.001, 1), (0, 0, 0)), fov=0.5)
            scene.floor(scene.standard(diffuse=scenes.BLACK, self_illumination=lines))
            scene.ball(visible=False)
            return devices.render(self.with_engine(scene, **settings), engine)[0]

        reds = lambda row: [pixel[0] for pixel in row]
        for engine in CUDA, OPENCL:
            whole = reds(render(engine, opencl_resizeTextures=False, opencl_texsize=32, opencl_textureFormat=0))
            self.assertTrue(min(whole) < 0.5 and max(whole) > 3.5, whole)
            self.assertEqual(reds(render(engine, opencl_texsize=16, opencl_textureFormat=1)), whole)
            self.assertTrue(all(1.5 < red < 2.5 for red in reds(render(engine, opencl_texsize=32))))
        self.assertAlmostEqual(max(reds(render(CUDA, opencl_resizeTextures=False, opencl_textureFormat=2))), 0.95, delta=0.05)


if __name__ == "__main__":
    unittest.main()
