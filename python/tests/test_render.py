import gc
import os
import pathlib
import sys
import tempfile
import threading
import time
import unittest

import PyKelo
from scene import LIBRARIES, STAGE, Log, new_renderer, wait_for, write_scene


class RenderTest(unittest.TestCase):
    def setUp(self):
        self.folder = tempfile.TemporaryDirectory()
        self.addCleanup(self.folder.cleanup)
        self.renderer = new_renderer()

    def path(self, name):
        return os.path.join(self.folder.name, name)

    def read(self, **settings):
        self.assertTrue(self.renderer.readKLScene(write_scene(self.path("wall.klscene"), **settings)))

    def render(self):
        self.renderer.render()
        wait_for(self.renderer.is_render_finished)

    def pixel(self, renderer=None):
        image = self.path("image.exr")
        self.assertTrue((renderer or self.renderer).save_kfb_image(image))
        PyKelo.initBitmapWrapper()
        bitmap = PyKelo.BitmapWrapper()
        self.assertTrue(bitmap.load(image))
        color = bitmap.getColor(10, 10).color
        PyKelo.shutdownBitmapWrapper()
        return color.r, color.g, color.b

    def test_renders_changes_and_renders_again(self):
        log, finished = Log(), []
        self.renderer.set_progress_callback(log)
        self.renderer.set_render_finished_callback(lambda: finished.append(threading.current_thread()))
        self.assertTrue(self.renderer.is_render_finished())
        self.read()
        paint = self.renderer.find_plugin("/paint")
        self.render()
        self.assertEqual(log.lines[:3], ["", "", "-" * 40])
        self.assertEqual(finished, [threading.main_thread()])
        self.assertEqual(self.pixel(), (0.25, 0.5, 0.75))
        self.assertIsNone(self.renderer.find_plugin("/paint"), "a render ends with its scene")
        with self.assertRaisesRegex(RuntimeError, "deleted"):
            paint.getParameter("color")

        self.read()
        paint = self.renderer.find_plugin("/PAINT")
        red = PyKelo.KUtils.DefColorParam("color", PyKelo.KUtils.Color(1, 0, 0))
        self.assertEqual(self.renderer.set_plugin_parameter(paint, red, False), 1)
        self.render()
        self.assertEqual(self.pixel(), (1, 0, 0))
        self.assertEqual(len(finished), 2)

    def test_cancel_returns_within_a_bucket(self):
        for cancelling_thread in ["main", "other", "at once"]:
            with self.subTest(cancelling_thread):
                log, finished = Log(), []
                self.renderer.set_progress_callback(log)
                self.renderer.set_render_finished_callback(lambda: finished.append(1))
                self.read(microseconds=2000, width=640, height=480)
                self.renderer.render()
                if cancelling_thread != "at once":
                    wait_for(lambda: log.GetProgress() > 0)
                start = time.time()
                if cancelling_thread == "other":
                    thread = threading.Thread(target=self.renderer.cancel_render, args=(True,))
                    thread.start()
                    thread.join()
                else:
                    self.renderer.cancel_render(True)
                self.assertLess(time.time() - start, 10)
                self.assertTrue(self.renderer.is_render_finished())
                self.assertEqual((log.GetAbort(), finished), (1, [1]))

    def test_a_callback_serves_the_next_render_from_its_start(self):
        log = Log()
        self.renderer.set_progress_callback(log)
        self.read()
        self.render()
        self.assertEqual(log.GetDone(), 1)
        self.read(microseconds=2000, width=640, height=480)
        self.renderer.render()
        self.assertEqual((log.GetDone(), log.GetAbort()), (0, 0))
        log.SetAbort(1)
        wait_for(self.renderer.is_render_finished, 10)
        self.assertEqual((log.GetDone(), log.GetAbort()), (1, 1))

    def test_only_what_a_render_has_made_is_saved(self):
        older, image, part = (pathlib.Path(self.path(name)) for name in ["older.png", "image.png", "image.part.png"])
        self.read()
        self.render()
        self.assertEqual(self.renderer.save_picture(str(image)), str(image))
        picture = image.read_bytes()

        self.read(width=2 ** 20, height=2 ** 20)
        self.render()
        self.assertTrue(self.renderer.render_failed())
        self.assertEqual((self.renderer.save_kfb_image(str(older)), self.renderer.save_picture(str(image))), (False, ""))
        self.assertFalse(older.exists() or part.exists())

        for name in ["image.part.png", "image.part2.png"]:
            log = Log()
            self.renderer.set_progress_callback(log)
            self.read(microseconds=2000, width=640, height=480)
            self.renderer.render()
            wait_for(lambda: log.GetProgress() > 0)
            self.renderer.cancel_render(True)
            self.assertFalse(self.renderer.render_failed())
            self.assertEqual(self.renderer.save_picture(str(image)), self.path(name))
        self.assertTrue(part.exists())
        self.assertEqual(image.read_bytes(), picture)

    def test_a_picture_that_lacks_its_effects_is_a_part(self):
        class Stop(Log):
            def SetProgTitle(self, title):
                if title == "Applying bloom...":
                    self.SetAbort(1)

        self.assertTrue(self.renderer.load_library(f"{STAGE}/keloplugins/kelo_lenseffects.so"))
        self.renderer.save_frames_as(self.path("frame.png"))
        for frames, part in [(1, "image.part.png"), (2, "image.part2.png")]:
            log = Stop()
            self.renderer.set_progress_callback(log)
            self.read(frames=frames)
            effects = self.renderer.new_plugin("EffectLens", "/effects")
            effects.setParameter(PyKelo.KUtils.DefIntParam("bloomOn", 1))
            self.render()
            self.assertEqual(log.GetAbort(), 1)
            self.assertEqual(self.renderer.saved_frames(), 0)
            self.assertEqual(self.renderer.save_picture(self.path("image.png")), self.path(part))

    def test_failing_callbacks_do_not_stop_the_render(self):
        class Failing(PyKelo.SimplifiedProgressCallback):
            def WriteLine(self, text):
                raise SystemExit("not from here")

        failing = Failing()
        self.renderer.set_progress_callback(failing)
        self.renderer.set_render_finished_callback(lambda: 1 / 0)
        self.read()
        errors, sys.stderr = sys.stderr, open(self.path("errors"), "w+")
        try:
            self.render()
        finally:
            errors, sys.stderr = sys.stderr, errors
        errors.seek(0)
        text = errors.read()
        errors.close()
        self.assertIn("not from here", text)
        self.assertIn("ZeroDivisionError", text)
        self.assertEqual(self.pixel(), (0.25, 0.5, 0.75))

    def test_finished_callback_starts_the_next_render(self):
        count = 0

        def next_render():
            nonlocal count
            count += 1
            if count < 200:
                self.read()
                self.renderer.render()

        self.renderer.set_render_finished_callback(next_render)
        self.read()
        self.renderer.render()
        wait_for(lambda: count == 200, 600)
        wait_for(self.renderer.is_render_finished)
        self.assertEqual(self.pixel(), (0.25, 0.5, 0.75))

    def test_objects_may_go_while_a_render_uses_them(self):
        self.read(microseconds=2000, width=640, height=480)
        log = Log()
        self.renderer.set_progress_callback(log)
        self.renderer.render()
        wait_for(lambda: log.GetProgress() > 0)
        self.assertRaises(RuntimeError, self.renderer.render)
        self.renderer.set_progress_callback(None)
        del log
        gc.collect()
        self.renderer = None
        gc.collect()

    def test_preview_hands_out_every_pixel_once(self):
        class Collector(PyKelo.PreviewOutputCollector):
            def __init__(self):
                super().__init__()
                self.pixels, self.areas = [], set()

            def setPixel(self, x, y, color):
                self.pixels.append((x, y, color.r, color.g, color.b))

            def updateRect(self, left, top, right, bottom):
                self.areas.add((left, top, right, bottom))

        preview, collector, progress = PyKelo.PreviewRenderer(), Collector(), PyKelo.PreviewRenderProgressCallback()
        for library in LIBRARIES:
            preview.load_library(library)
        preview.render()  # without init nothing happens
        preview.init(None, progress)
        preview.render()
        for _ in range(2):
            collector.__init__()
            self.assertTrue(preview.readKLScene(write_scene(self.path("wall.klscene"), width=20, height=9)))
            preview.init(collector, progress)
            self.assertEqual(progress.GetDone(), 0)
            preview.render()
            self.assertEqual(progress.GetDone(), 1)
            self.assertEqual(sorted(collector.pixels), [(x, y, 0.25, 0.5, 0.75) for x in range(20) for y in range(9)])
            self.assertEqual(sum((r - l) * (b - t) for l, t, r, b in collector.areas), 20 * 9)

    def test_scene_goes_to_a_file_and_back(self):
        exported = self.path("exported.klscene")
        self.read(color=(0, 1, 0))
        self.assertTrue(self.renderer.export_to_klscene(exported))
        self.renderer.clear()
        self.renderer.export_klscene_before_render(self.path("before.klscene"))
        self.assertTrue(self.renderer.readKLScene(exported))
        self.render()
        self.assertEqual(self.pixel(), (0, 1, 0))
        self.assertTrue(os.path.exists(self.path("before.klscene")))
        self.assertFalse(self.renderer.readKLScene(self.path("nothing.klscene")))

    def test_bitmaps(self):
        bitmap = PyKelo.BitmapWrapper()
        self.assertFalse(bitmap.load(self.path("nothing.png")))  # also without initBitmapWrapper
        self.assertEqual((bitmap.isValid(), bitmap.getWidth(), bitmap.getColor(0, 0).alpha), (False, 0, 0))
        self.read(width=20, height=9)
        self.render()
        self.renderer.save_kfb_image(self.path("image.png"))
        PyKelo.initBitmapWrapper()
        self.assertFalse(bitmap.load(self.path("nothing.png")))
        self.assertTrue(bitmap.load(self.path("image.png")))
        copy = PyKelo.BitmapWrapper(bitmap)
        bitmap.freeMem()
        self.assertEqual((copy.getWidth(), copy.getHeight(), bitmap.isValid()), (20, 9, False))
        self.assertEqual([copy.getColor(x, y).alpha for x, y in [(19, 8), (20, 8), (19, 9), (-1, 0)]], [1, 0, 0, 0])
        PyKelo.shutdownBitmapWrapper()

    def test_set_finished_callback_ignores_other_objects(self):
        calls = []
        self.renderer.set_render_finished_callback(lambda: calls.append(1))
        self.renderer.set_render_finished_callback(5)
        self.render()
        self.assertEqual(calls, [1])


if __name__ == "__main__":
    unittest.main()
