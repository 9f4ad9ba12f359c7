"""What ./render runs: an image, or one line that says why there is none."""
import json
import os
import pathlib
import signal
import subprocess
import sys
import tempfile
import time
import unittest

from scene import STAGE, wait_for, write_scene

SCRIPT = os.path.join(os.path.dirname(__file__), "..", "render.py")


class ScriptTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.path = lambda name: os.path.join(folder.name, name)
        os.makedirs(self.path("stage"))
        os.symlink(f"{STAGE}/keloplugins", self.path("stage/keloplugins"))

    def start(self, scene, image):
        return subprocess.Popen([sys.executable, SCRIPT, self.path("stage"), scene, self.path(image)], text=True,
                                stdout=subprocess.PIPE, stderr=subprocess.PIPE,
                                env={**os.environ, "QT_LOGGING_RULES": "default.warning=false"})

    def write(self, *plugins, **view):
        with open(self.path("view.klscene"), "w") as file:
            json.dump({"kelo_scene": 1, "plugins": [
                {"type": "SettingsOutput", "name": "/output", "params": view},
                {"type": "SettingsImageSampler", "name": "/sampler", "params": {"type": 0, "fixed_subdivs": 8}},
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

    def test_says_what_is_wrong(self):
        broken = self.path("broken.klscene")
        with open(broken, "w") as file:
            file.write('{"kelo_scene": 1, "plugins": [}')
        for scene, image, reason in [
            (self.path("nothing"), "a.png", "there is no scene"), (broken, "a.png", "line 1, column"),
            (write_scene(self.path("wall")), "a.png", "plug-ins that are not there: TestImage, TestPaint"),
            (self.write(), "no/folder.png", "cannot write"), (self.write(), "a.doc", "cannot write"),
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

    def test_interrupt_stops_it(self):
        process = self.start(self.write(img_width=8000, img_height=8000), "a.png")
        log = pathlib.Path(self.path("render.log"))
        wait_for(lambda: log.exists() and "ResourceManager" in log.read_text())  # it renders
        start = time.time()
        process.send_signal(signal.SIGINT)
        self.assertEqual(process.communicate()[1], "error: stopped\n")
        self.assertLess(time.time() - start, 20)


if __name__ == "__main__":
    unittest.main()
