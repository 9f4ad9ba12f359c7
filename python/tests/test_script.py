"""What ./render runs: an image, or one line that says why there is none."""
import json
import os
import pathlib
import resource
import shutil
import signal
import struct
import subprocess
import sys
import tempfile
import time
import unittest

from scene import STAGE, wait_for

SCRIPT = os.path.join(os.path.dirname(__file__), "..", "render.py")
EXAMPLES = os.path.abspath(os.path.join(os.path.dirname(__file__), "..", "..", "examples"))


class ScriptTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.path = lambda name: os.path.join(folder.name, name)
        os.makedirs(self.path("stage"))
        os.symlink(f"{STAGE}/keloplugins", self.path("stage/keloplugins"))

    def start(self, scene, image, environment={}, **options):
        return subprocess.Popen([sys.executable, SCRIPT, self.path("stage"), scene, self.path(image)], text=True,
                                stdout=subprocess.PIPE, stderr=subprocess.PIPE, **options,
                                env={**os.environ, **environment, "QT_LOGGING_RULES": "default.warning=false"})

    def write(self, *plugins, subdivs=1, **view):
        with open(self.path("view.klscene"), "w") as file:
            json.dump({"kelo_scene": 1, "plugins": [
                {"type": "SettingsOutput", "name": "/output", "params": view}, {"type": "RenderView"},
                {"type": "SettingsImageSampler", "name": "/sampler", "params": {"type": 0, "fixed_subdivs": subdivs}},
                *plugins]}, file)
        return self.path("view.klscene")

    def test_writes_every_format(self):
        scene = self.write(img_width=16, img_height=12)
        for image in ["a.png", "a.exr", "a.JPG", "a.tif", "a.hdr", "a.bmp", "a.tga", "a.sgi", "a.pic"]:
            with self.subTest(image):
                out, errors = self.start(scene, image).communicate()
                self.assertEqual((errors, out.count("\n")), ("", 1))
                self.assertIn(self.path(image), out)
                self.assertGreater(os.path.getsize(self.path(image)), 0)

    def test_the_progressive_engine_ends_at_a_limit(self):
        lamp = {"type": "LightSphere", "params": {"transform": {"matrix": [1, 0, 0, 0, 1, 0, 0, 0, 1], "offset": [0, 0, -10]}}}
        scene = self.write(lamp, img_width=16, img_height=12, subdivs=4)
        for limits, level in [({}, "16"), ({"KELO_SAMPLES": "40"}, "40"), ({"KELO_MINUTES": "0.005"}, r"[1-9]\d*"),
                              ({"KELO_NOISE": "0.01"}, r"\d{3,}")]:
            with self.subTest(limits):
                process = self.start(scene, "a.png", {"KELO_ENGINE": "progressive", "KELO_NOISE": "0", **limits})
                out, errors = process.communicate()
                self.assertEqual((errors, process.returncode), ("", 0))
                self.assertRegex(out, f", {level} samples per pixel")

    def test_an_engine_in_the_scene_ends_too(self):
        process = self.start(self.write({"type": "RTEngine"}, img_width=16, img_height=12), "a.png")
        self.assertEqual((process.communicate(timeout=60)[1], process.returncode), ("", 0))

    def test_says_what_is_wrong(self):
        broken = self.path("broken.klscene")
        with open(broken, "w") as file:
            file.write('{"kelo_scene": 1, "plugins": [}')
        unknown = self.path("unknown.klscene")
        os.rename(self.write({"type": "TestPaint"}), unknown)
        for scene, image, reason in [
            (self.path("nothing"), "a.png", "there is no scene"), (broken, "a.png", "line 1, column"),
            (unknown, "a.png", 'no plug-in type "TestPaint"'),
            (self.write(), "no/folder.png", "cannot write.*there is no folder"), (self.write(), "a.doc", "use one of"),
            (self.write(), "stage", "use one of"),
        ]:
            with self.subTest(reason):
                process = self.start(scene, image)
                out, errors = process.communicate()
                self.assertEqual((out, errors.count("\n")), ("", 1))
                self.assertRegex(errors, f"^error: .*{reason}")
                self.assertNotEqual(process.returncode, 0)

    def test_tells_what_it_renders_without(self):
        texture = {"type": "BitmapBuffer", "name": "/texture", "params": {"file": "gone.png", "nothing": 1}}
        process = self.start(self.write(texture, img_width=16, img_height=12), "a.png")
        out, errors = process.communicate()
        self.assertRegex(errors, '^warning: .*"nothing"\nwarning: .*"gone.png".*\n$')
        self.assertEqual((process.returncode, out.count("\n")), (0, 1))

    def test_asset_folders_count_from_where_it_is_started(self):
        os.makedirs(self.path("here/maps"))
        shutil.copy(f"{EXAMPLES}/room.jpg", self.path("here/maps"))
        texture = {"type": "BitmapBuffer", "params": {"file": "room.jpg"}}
        process = self.start(self.write(texture, img_width=16, img_height=12), "a.png", {"KELO_ASSETS_PATH": "none; maps"},
                             cwd=self.path("here"))
        self.assertEqual((process.communicate()[1], process.returncode), ("", 0))

    def test_says_what_makes_a_picture_black_or_spoils_it(self):
        here = {"matrix": [1, 0, 0, 0, 1, 0, 0, 0, 1], "offset": [0, 0, -3]}
        mesh = {"type": "GeomStaticMesh", "name": "square", "params": {
            "vertices": [-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0], "faces": [0, 1, 2, 0, 2, 3]}}

        def node(**params): return {"type": "OrlithNode", "params": {"geometry": {"plugin": "square"}, "transform": here, **params}}
        def paint(*color): return {"type": "BRDFKeloMtl", "name": "paint", "params": {"diffuse": color}}
        def lamp(z): return {"type": "LightOmni", "params": {"transform": {**here, "offset": [0, 0, z]}}}

        sky = {"type": "SettingsEnvironment", "params": {"gi_color": [1, 1, 1]}}
        glow = {"type": "BRDFKeloMtl", "name": "glow", "params": {"self_illumination": [1, 1, 1]}}
        dot = node(material={"plugin": "glow"}, transform={"matrix": [0.005, 0, 0, 0, 0.005, 0, 0, 0, 1], "offset": [0.01, 0.01, -2.9]})
        thing, behind = node(material={"plugin": "paint"}), {"transform": {**here, "offset": [0, 0, 4]}}
        for plugins, view, reason in [
            ([mesh, paint(1, 1, 1), thing, lamp(0)], {}, None),
            ([mesh, paint(1, 1, 1), thing], {}, "black: the scene has no light"),
            ([mesh, paint(1, 1, 1), thing, sky], {}, "black: .* the sky, which shines with SettingsGI"),
            ([mesh, paint(1, 1, 1), node(material={"plugin": "paint"}, **behind), lamp(0)], {}, "black: .* sees nothing"),
            ([mesh, paint(1, 1, 1), thing, lamp(-4)], {}, "black: no light reaches"),
            ([mesh, paint(1, 1, 1), thing, lamp(-4), glow, dot], {"img_width": 120, "img_height": 90}, "black: no light"),
            ([mesh, paint(200, 30, 30), thing, lamp(0)], {}, '"paint" gives back 200 times the light'),
            ([mesh, paint(1, 1, 1), thing, lamp(0)], {"img_width": 0}, "cannot be 0 x 12 pixels"),
            ([mesh, paint(1, 1, 1), thing, lamp(0), {"type": "SettingsCameraDof", "params": {"on": True}}], {}, "radius of 5"),
            ([mesh, paint(1, 1, 1), thing, node(), lamp(0)], {}, 'for node "/OrlithNode 2"'),
        ]:
            with self.subTest(reason):
                process = self.start(self.write(*plugins, **{"img_width": 16, "img_height": 12, **view}), "a.png")
                self.assertRegex(process.communicate()[1], f"^warning: .*{reason}.*\n$" if reason else "^$")

    def test_asks_the_render_servers(self):
        process = self.start(self.write(img_width=16, img_height=12), "a.png", {"KELO_DR_HOSTS": "127.0.0.1:1"})
        self.assertRegex(process.communicate()[1], "^warning: No render server at 127.0.0.1:1.*\n$")
        self.assertEqual(process.returncode, 0)

    def test_errors_of_the_render_end_it_with_their_reason(self):
        depth = {"type": "SettingsPNG", "params": {"bits_per_channel": 7}}
        for plugins, output, reason in [
            ([], {"img_file": "no/folder.png", "frames": [[0, 100000]]}, "Cannot save the image.*no/folder.png.: No such file"),
            ([depth], {"img_file": "depth.png"}, "Cannot save the image.*depth.png.*8 or 16 bits"),
            ([], {"frames": {"list": [{"ints": [0, 2 ** 30]}]}}, "Too many frames"),
            ([], {"img_width": 2 ** 31 - 1}, "too large"),
        ]:
            with self.subTest(reason):
                process = self.start(self.write(*plugins, **{"img_width": 4, "img_height": 4, **output}), "a.png")
                out, errors = process.communicate()
                self.assertRegex(errors, f"^error: .*{reason}")
                self.assertEqual((out, process.returncode), ("", 1))

    def test_names_the_lack_of_memory_and_of_room(self):
        with open(self.path("large.tga"), "wb") as file:
            file.write(struct.pack("<BBB9xHHBB", 0, 0, 2, 30000, 30000, 24, 0))
            file.truncate(18 + 3 * 30000 ** 2)  # takes no room on the disk
        texture = {"type": "BitmapBuffer", "params": {"file": "large.tga"}}
        for limit, size, width, plugins, reason in [
            (resource.RLIMIT_DATA, 2 << 30, 30000, [], "Not enough memory"),
            (resource.RLIMIT_DATA, 2 << 30, 100, [texture], "Not enough memory for .*large.tga"),
            (resource.RLIMIT_FSIZE, 20000, 100, [], "a.bmp.: File too large"),
        ]:
            with self.subTest(reason):
                process = self.start(self.write(*plugins, img_width=width, img_height=width), "a.bmp",
                                     preexec_fn=lambda: resource.setrlimit(limit, (size, size)))
                self.assertRegex(process.communicate()[1], f"(?m)^error: .*{reason}")
                self.assertFalse(os.path.exists(self.path("a.bmp")))

    def test_renders_the_frames_of_the_list_and_warns_once(self):
        mesh = {"type": "GeomStaticMesh", "name": "/mesh", "params": {"vertices": [0, 0, 0], "faces": [0, 1, 2]}}
        node = {"type": "OrlithNode", "params": {"geometry": {"plugin": "/mesh"}, "material": {"plugin": "/m"}}}
        scene = self.write(mesh, node, {"type": "MtlSingleBRDF", "name": "/m"}, img_width=4, img_height=4,
                           img_file="f.png", img_file_needFrameNumber=True,
                           frames={"list": [1, {"ints": [5, 7]}, 10]})
        self.assertRegex(self.start(scene, "a.png").communicate()[1],
                         "^warning: .*No BSDF.*\nwarning: Face vertex.*\nwarning: The picture is black.*no light.*\n$")
        self.assertEqual(sorted(name for name in os.listdir(self.path("")) if name.startswith("f.")),
                         [f"f.{frame:04}.png" for frame in [1, 5, 6, 7, 10]])

    def test_a_small_lit_region_is_not_called_black(self):
        glow = [{"type": "BRDFLight", "name": "/glow", "params": {"color": [1, 1, 1]}},
                {"type": "MtlSingleBRDF", "name": "/m", "params": {"brdf": {"plugin": "/glow"}}},
                {"type": "GeomStaticMesh", "name": "/mesh",
                 "params": {"vertices": [-9, -9, -1, 9, -9, -1, 0, 9, -1], "faces": [0, 1, 2]}},
                {"type": "OrlithNode", "params": {"geometry": {"plugin": "/mesh"}, "material": {"plugin": "/m"}}}]
        scene = self.write(*glow, img_width=400, img_height=400, bmp_width=400, bmp_height=400, r_left=200, r_top=200,
                           r_width=4, r_height=4)
        self.assertEqual(self.start(scene, "a.png").communicate()[1], "")

    def test_no_picture_overwrites_another(self):
        channels = [{"type": "RenderChannelColor", "params": {"name": name, "alias": 101 + i}}
                    for i, name in enumerate(["Mask 1", "Mask-1", "Тень", "Тень"])]
        for plugins, view, files in [
            ([], {"frames": [[0, 2]]}, ["a.0000.png", "a.0001.png", "a.0002.png"]),
            ([], {"frames": [[0, 1]], "anim_renumber_on": True, "anim_renumber_start": 10.0}, ["a.0010.png", "a.0011.png"]),
            ([], {"frames": [[137, 137]], "img_file_needFrameNumber": True}, ["a.0137.png"]),
            ([], {"frames": [3, 5], "img_file": "f.png", "anim_frame_padding": 0}, ["a.png", "f.3.png", "f.5.png"]),
            (channels, {"img_file": "f.png"},
             ["a.png", "f.Mask_1.png", "f.Mask_13.png", "f.png", "f.Тень.png", "f.Тень5.png"]),
        ]:
            with self.subTest(view):
                process = self.start(self.write(*plugins, img_width=4, img_height=4, **view), "a.png")
                self.assertEqual((process.communicate()[1], process.returncode), ("", 0))
                found = [name for name in os.listdir(self.path("")) if name.endswith(".png")]
                self.assertEqual(sorted(found), files)
                for name in found:
                    os.remove(self.path(name))

    def test_example_of_the_readme(self):
        os.makedirs(self.path("build"))
        os.symlink(STAGE, self.path("build/stage"))
        os.makedirs(self.path("examples"))
        with open(f"{EXAMPLES}/lights.klscene") as file:
            scene = json.load(file)
        scene["plugins"][0]["params"].update(img_width=16, img_height=9)
        with open(self.path("examples/lights.klscene"), "w") as file:
            json.dump(scene, file)
        done = subprocess.run([sys.executable, f"{EXAMPLES}/change_material.py"], cwd=self.path(""), text=True,
                              capture_output=True, env={**os.environ, "QT_LOGGING_RULES": "default.warning=false"})
        self.assertEqual((done.stderr, done.stdout.count("buckets, finished")), ("", 2))
        self.assertNotEqual(*(pathlib.Path(self.path(name)).read_bytes() for name in ["white.png", "red.png"]))
        self.assertEqual(struct.unpack_from(">II", pathlib.Path(self.path("red.png")).read_bytes(), 16), (16, 9))

    def test_the_command_line_is_judged_before_anything_is_built(self):
        for arguments, status, text in [
            (["-h"], 0, "./render --window [SCENE]"),
            (["a.klscene", "--help"], 0, "--samples N"),
            (["a.klscene", "--quick"], 1, "there is no option --quick"),
            (["", "a.png"], 1, "a file has no name"),
            (["a.klscene", "--samples"], 1, "--samples needs a value"),
            (["a.klscene", "a.png", "--window"], 1, "name no image"),
            (["--engine", "buckets", "--noise", "0.1", "a.klscene"], 1, "--noise is for engines"),
            (["my scene.rb", "--engine", "cuda"], 1, f"there is no scene {self.path('my scene.rb')}"),
        ]:
            with self.subTest(arguments):
                done = subprocess.run([f"{EXAMPLES}/../render", *arguments], cwd=self.path(""), text=True, capture_output=True)
                self.assertEqual(done.returncode, status)
                self.assertIn(text, done.stderr if status else done.stdout)

    def test_interrupt_stops_it(self):
        process = self.start(self.write(img_width=500, img_height=500, subdivs=1000), "a.png")
        log = pathlib.Path(self.path("render.log"))
        wait_for(lambda: log.exists() and "ResourceManager" in log.read_text())  # it renders
        start = time.time()
        process.send_signal(signal.SIGINT)
        self.assertEqual(process.communicate()[1], "error: stopped\n")
        self.assertLess(time.time() - start, 20)

    def test_an_interrupt_keeps_what_has_formed(self):
        process = self.start(self.write(img_width=50, img_height=50, subdivs=10000), "a.png",
                             {"KELO_ENGINE": "progressive", "KELO_NOISE": "0"})
        log = pathlib.Path(self.path("render.log"))
        wait_for(lambda: log.exists() and "ResourceManager" in log.read_text())
        time.sleep(2)
        process.send_signal(signal.SIGINT)
        self.assertRegex(process.communicate()[1], f"^error: stopped: .* {self.path('a.part.png')}\n$")
        self.assertGreater(os.path.getsize(self.path("a.part.png")), 0)
        self.assertFalse(os.path.exists(self.path("a.png")))

    def test_says_when_no_device_can_render(self):
        process = self.start(self.write(img_width=16, img_height=12), "a.png",
                             {"KELO_ENGINE": "opencl", "OCL_ICD_VENDORS": self.path("")})
        self.assertEqual((process.communicate()[1], process.returncode),
                         ("warning: no opencl device can render: the processor does\n", 0))

    def test_second_interrupt_ends_what_does_not_stop(self):
        os.mkfifo(self.path("never.png"))
        process = self.start(self.write({"type": "BitmapBuffer", "params": {"file": "never.png"}}), "a.png")
        with open(self.path("never.png"), "wb"):  # the render reads it now, and gets nothing
            wait_for(lambda: process.send_signal(signal.SIGINT) or process.poll() is not None)
        process.communicate()
        self.assertEqual(process.returncode, -signal.SIGINT)


if __name__ == "__main__":
    unittest.main()
