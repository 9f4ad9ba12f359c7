"""What a careless script does: Python raises, it never dies."""
import gc
import json
import os
import subprocess
import sys
import tempfile
import textwrap
import threading
import time
import unittest
import warnings

import PyKelo
from scene import LIBRARIES, Log, new_renderer, wait_for, wall, write_scene

K = PyKelo.KUtils


class Collector(PyKelo.PreviewOutputCollector):
    def __init__(self, on_pixel):
        super().__init__()
        self.on_pixel = on_pixel

    def setPixel(self, x, y, color):
        self.on_pixel(color)

    def updateRect(self, *corners):
        pass


def error_of(call):
    try:
        call()
    except Exception as error:
        return type(error)


class CarelessTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.path = lambda name: os.path.join(folder.name, name)
        self.renderer = new_renderer()

    def read(self, renderer=None, **settings):
        renderer = renderer or self.renderer
        self.assertTrue(renderer.readKLScene(write_scene(self.path("wall.klscene"), **settings)))
        return renderer.find_plugin("/paint")

    def read_slow(self, renderer=None):
        return self.read(renderer, microseconds=2000, width=640, height=480)

    def render(self, renderer=None):
        """The red of the image."""
        renderer, bitmap = renderer or self.renderer, PyKelo.BitmapWrapper()
        renderer.render()
        wait_for(renderer.is_render_finished)
        PyKelo.initBitmapWrapper()
        self.assertTrue(renderer.save_kfb_image(self.path("image.exr")) and bitmap.load(self.path("image.exr")))
        return bitmap.getColor(1, 1).color.r

    def new_preview(self, on_pixel, **settings):
        preview, progress = PyKelo.PreviewRenderer(), PyKelo.PreviewRenderProgressCallback()
        for library in LIBRARIES:
            preview.load_library(library)
        self.read(preview, **settings)
        preview.init(Collector(on_pixel), progress)
        return preview

    def run_script(self, source, **environment):
        prelude = f"import sys; sys.path.insert(0, {os.path.dirname(os.path.abspath(__file__))!r})\n"
        environment = {**os.environ, "QT_LOGGING_RULES": "default.warning=false", **environment}
        done = subprocess.run([sys.executable, "-c", prelude + textwrap.dedent(source)], text=True, timeout=120,
                              env={name: value for name, value in environment.items() if value is not None},
                              capture_output=True, cwd=self.path(""))
        self.assertEqual(done.returncode, 0, done.stderr)
        return done

    def test_a_parameter_serves_many_plugins(self):
        other, red = new_renderer(), K.DefColorParam("color", K.Color(1, 0, 0))
        faces = PyKelo.createListParam("faces", "integer",
                                       PyKelo.hex_to_list("".join(f"{i:08}" for i in [0, 1, 2, 0, 2, 3]), "integer"))
        for _ in range(2):
            for renderer in [self.renderer, other]:
                renderer.set_plugin_parameter(self.read(renderer), red, False)
                renderer.set_plugin_parameter(renderer.find_plugin("/mesh"), faces, False)
            self.assertEqual([self.render(), self.render(other)], [1, 1])

        paint = self.read(color=(0.5, 0, 0))
        self.assertEqual(self.renderer.set_plugin_parameter(paint, paint.getParameter("color"), False), 1)
        other.set_plugin_parameter(self.read(other), paint.getParameter("color"), False)
        with self.assertRaisesRegex(RuntimeError, "another"):
            other.set_plugin_parameter(other.find_plugin("/node"), K.DefPluginParam("material", paint), False)
        self.assertEqual([self.render(), self.render(other)], [0.5, 0.5])

    def test_parts_keep_their_owner(self):
        table, channels = K.IntTable(1000), K.MapChannelParam("c")
        table[999] = 7
        channels.addChannel(K.MapChannel())
        view = K.IntRefList(PyKelo.makeIntListFromTable(table))
        of_list = PyKelo.createListParam("l", "integer", table).getIntList(0.0)
        table.setCount(100000)
        reference = K.DefPluginParam("p", K.DefIntParam("temporary", 5))
        settable = K.DefIntParam("i", 1).getSettableParamInterface()
        lights, channel = new_renderer().get_global_light_manager(), channels.getChannel(0)
        colors = []
        self.new_preview(colors.append).render()
        del table, channels
        gc.collect()
        litter = [K.IntTable(1000) for _ in range(100)]
        settable.setInt(2)
        self.assertEqual((view[999], of_list[999], reference.getObject(0, 0.0).getInt(0, 0.0)), (7, 7, 5))
        self.assertEqual((lights.getLightCacheInfo(), channel.idx, colors[0].b, litter[0][0]), ((0, 0), 0, 0.75, 0))

    def test_useless_parameters_are_told(self):
        paint, give = self.read(), self.renderer.set_plugin_parameter
        node = self.renderer.find_plugin("/node")
        for call, told in [
            (lambda: give(self.renderer.find_plugin("/pain"), K.DefIntParam("color", 1), False), 'no plug-in .* "color"'),
            (lambda: give(paint, K.DefIntParam("colour", 1), False), 'TestPaint has no parameter "colour"'),
            (lambda: give(node, K.DefStringParam("visible", "yes"), False), 'takes a number as "visible", not a text'),
            (lambda: node.setParameter(K.DefPluginParam("visible", paint)), 'takes a number as "visible", not a plug-in'),
            (lambda: give(node, K.DefRealParam("visible", 1), False), "^$"),
            (lambda: give(node, K.DefPluginParam("material", paint), False), "^$"),
        ]:
            with warnings.catch_warnings(record=True) as caught:
                warnings.simplefilter("always")
                call()
            self.assertRegex("".join(str(warning.message) for warning in caught), told)
        with warnings.catch_warnings():
            warnings.simplefilter("error")
            self.assertRaises(RuntimeWarning, give, None, K.DefIntParam("color", 1), False)

    def test_what_went_with_its_scene_raises(self):
        paint, table = self.read(), K.PluginTable(1)
        table[0] = paint
        color, material = paint.getParameter("color"), K.DefPluginParam("material", paint)
        settable, listed = color.getSettableParamInterface(), PyKelo.createListParam("lights", "plugin", table)
        self.renderer.setCameraPlugin(paint)
        self.render()
        self.read()
        node = self.renderer.find_plugin("/node")
        calls = [color.getSettableParamInterface, lambda: settable.setInt(1), lambda: table[0].getParameter("color"),
                 lambda: self.renderer.set_plugin_parameter(node, material, False), lambda: node.setParameter(listed),
                 lambda: PyKelo.createListParam("lights", "plugin", table)]

        for end in ["deleteAll", "unloadAll"]:
            manager = PyKelo.newDefaultPluginManager()
            manager.loadLibrary(LIBRARIES[0])
            plugin = manager.newPlugin("TestPaint", None, 0)
            calls += [lambda p=plugin: PyKelo.getKeloPlugin(p),
                      PyKelo.getKeloPlugin(plugin).getParameter("color").getSettableParamInterface]
            getattr(manager, end)()
        self.assertEqual([error_of(call) for call in calls], [RuntimeError] * len(calls))
        self.assertIsNone(material.getObject(0, 0.0))
        self.assertEqual(self.render(), 0.25)

    def test_a_copy_outlives_its_manager(self):
        paint, copy = self.read(), PyKelo.AdvancedPluginManager(self.renderer)
        self.renderer = None
        gc.collect()
        self.assertIsNone(copy.find_plugin("/paint"))
        own = copy.new_plugin("TestPaint", "/paint")
        self.assertIs(copy.find_plugin("/paint"), own)
        self.assertTrue(copy.export_plugman_as_xml(self.path("dump")))
        del copy
        self.assertEqual([error_of(lambda: p.getParameter("color")) for p in [paint, own]], [RuntimeError] * 2)

    def test_native_errors_are_exceptions(self):
        no_keys = K.DefAnimatedTransformParam("transform", K.AnimatedTransform(True))
        self.read()
        self.renderer.set_plugin_parameter(self.renderer.find_plugin("/node"), no_keys, False)
        for index, (call, error) in enumerate([
            (lambda: no_keys.getTransform(0, 0.0), RuntimeError),
            (lambda: self.renderer.export_to_klscene(self.path("out")), RuntimeError),
            (lambda: self.renderer.export_plugman_as_xml(self.path("out")), RuntimeError),
            (lambda: self.renderer.load_library(None), TypeError), (lambda: PyKelo.hex_to_float(None), TypeError),
            (lambda: PyKelo.hex_to_list("0", None), TypeError), (lambda: K.DefIntParam(None, 1), TypeError),
            (lambda: PyKelo.createListParam(None, "integer", K.IntTable(1)), TypeError),
            (lambda: delattr(K.Matrix(), "f"), TypeError), (lambda: delattr(K.Vector(), "x"), TypeError),
            (lambda: K.DefStringParam("s", None), None),
        ]):
            self.assertIs(error_of(call), error, index)
        log = Log()
        self.renderer.set_progress_callback(log)
        self.renderer.export_klscene_before_render(self.path("out"))
        self.renderer.render()
        wait_for(self.renderer.is_render_finished)
        self.assertRegex("".join(log.lines), "(?s)Cannot export.*no key frames")

        os.environ["XDG_CONFIG_HOME"] = self.path("")
        self.renderer.setup_dr_client()
        self.renderer.export_klscene_before_render("")
        self.read()
        self.renderer.set_plugin_parameter(self.renderer.find_plugin("/node"), no_keys, False)
        self.assertRaisesRegex(RuntimeError, "no key frames", self.renderer.render)
        self.renderer.clear()
        self.read()
        self.assertEqual(self.render(), 0.25)

    @unittest.skipIf("ASAN_OPTIONS" in os.environ, "the sanitizer ends a program that asks for too much")
    def test_lack_of_memory_is_an_exception(self):
        done = self.run_script("""
            import PyKelo, resource
            resource.setrlimit(resource.RLIMIT_DATA, (2 << 30, 2 << 30))
            try:
                PyKelo.KUtils.MatrixTable(2 ** 31 - 1)
            except MemoryError:
                print("no memory")""")
        self.assertEqual(done.stdout, "no memory\n")

    def test_the_scene_is_the_render_s_until_it_is_cancelled(self):
        renderer, errors = self.renderer, []

        class Meddling(Log):
            def WriteLine(self, text):
                errors.extend(error_of(call) for call in [renderer.clear, renderer.destroy_kfb])

        paint, copy = self.read_slow(), PyKelo.AdvancedPluginManager(renderer)
        renderer.set_progress_callback(Meddling())
        renderer.render()
        wait_for(lambda: errors)
        for call in [renderer.clear, renderer.render, lambda: renderer.new_plugin("TestPaint", "/x"),
                     lambda: copy.find_plugin("/paint"), lambda: renderer.export_plugman_as_xml(self.path("out")),
                     lambda: renderer.set_plugin_parameter(paint, K.DefIntParam("microseconds", 0), False)]:
            self.assertRaisesRegex(RuntimeError, "being rendered", call)
        renderer.cancel_render()
        renderer.clear()
        self.assertIsNone(renderer.find_plugin("/paint"))
        self.assertEqual(set(errors), {RuntimeError})
        renderer.set_progress_callback(None)

    def test_parameters_are_the_render_s_too(self):
        renderer, paint = self.renderer, self.read_slow()
        mesh, points = renderer.find_plugin("/mesh"), K.DefVectorListParam("normals")
        mesh.setParameter(points)
        faces = mesh.getParameter("faces").getSettableParamInterface()
        ids, channels = PyKelo.createListParam("face_mtlIDs", "integer", K.IntTable(2)), K.MapChannelParam("map_channels")
        channels.addChannel(K.MapChannel())
        for parameter in [ids, channels]:
            renderer.set_plugin_parameter(mesh, parameter, False)
        renderer.render()
        for call in [lambda: paint.setParameter(K.DefIntParam("microseconds", 0)), lambda: points.setCount(1000),
                     lambda: faces.setInt(7, -1), lambda: ids.getIntList(0.0).__setitem__(0, 7),
                     lambda: setattr(channels.getChannel(0), "faces", K.IntTable(1000))]:
            self.assertRaisesRegex(RuntimeError, "being rendered", call)
        K.DefVectorListParam("normals").setCount(1000)
        renderer.cancel_render()
        self.assertRaisesRegex(RuntimeError, "deleted", renderer.set_plugin_parameter, paint, points, False)
        self.read_slow()
        renderer.render()
        points.setCount(1000)  # its scene is gone
        renderer.cancel_render(True)

    def test_without_an_engine_no_render_takes_edits(self):
        self.renderer.setup_rt_engine(None)
        self.renderer.configureInteractive(True)
        paint = self.read_slow()
        self.renderer.render()
        self.assertRaisesRegex(RuntimeError, "being rendered", self.renderer.setupNewPlugin, None, paint, True)
        self.renderer.cancel_render(True)

    def test_nothing_refers_to_a_removed_plugin(self):
        renderer, other = self.renderer, new_renderer()
        renderer.setup_rt_engine(None)
        for material in [{"plugin": "/paint"}, {"keys": [[0, {"plugin": "/paint"}], [1, {"plugin": "/paint"}]]}]:
            scene = wall()
            scene["plugins"][-1]["params"]["material"] = material
            with open(self.path("scene"), "w") as file:
                json.dump(scene, file)
            renderer.configureInteractive(False)
            self.assertTrue(renderer.readKLScene(self.path("scene")))
            self.assertRaisesRegex(RuntimeError, "another", renderer.setupNewPlugin, None, self.read(other), True)
            paint = renderer.find_plugin("/paint")
            renderer.setCameraPlugin(paint)
            renderer.setupNewPlugin(None, paint, True)
            renderer.new_plugin("TestPaint", "/stranger")  # likely where the other one lay
            self.assertTrue(renderer.export_to_klscene(self.path("out")))
            with open(self.path("out")) as file:
                self.assertNotIn('"/stranger"', json.dumps([p for p in json.load(file)["plugins"] if p["name"] == "/node"]))
            self.assertNotEqual(self.render(), 0.25)

    def test_a_preview_takes_no_second_start(self):
        errors, seen, go_on = [], threading.Event(), threading.Event()

        def meddle():
            errors.extend(error_of(call) for call in [preview.render, lambda: preview.init(None, None)])

        def on_pixel(color):
            if not seen.is_set():
                meddle()
            seen.set()
            go_on.wait()

        preview = self.new_preview(on_pixel)
        thread = threading.Thread(target=preview.render)
        thread.start()
        seen.wait()
        meddle()
        go_on.set()
        thread.join()
        self.assertEqual(set(errors), {RuntimeError})

    def test_frame_buffers_wait_for_a_save(self):
        self.read()
        self.render()
        os.mkfifo(self.path("slow.bmp"))
        results, fifo = [], os.open(self.path("slow.bmp"), os.O_RDWR)
        self.read(width=400, height=300)
        self.render()
        saving = threading.Thread(target=lambda: results.append(self.renderer.save_kfb_image(self.path("slow.bmp"))))
        saving.start()
        left = 54 + 400 * 300 * 3 - len(os.read(fifo, 1))  # more than a pipe holds
        destroying = threading.Thread(target=self.renderer.destroy_kfb)
        destroying.start()
        destroying.join(0.2)
        self.assertTrue(destroying.is_alive())
        while left:
            left -= len(os.read(fifo, left))
        destroying.join()
        saving.join()
        os.close(fifo)
        self.assertEqual(results, [True])

    def test_exit_while_a_daemon_previews(self):
        write_scene(self.path("slow.klscene"), microseconds=2000, width=640, height=480)
        self.run_script("""
            import PyKelo, threading
            from scene import LIBRARIES
            from test_careless import Collector
            PyKelo.init_kelo("")
            preview, seen = PyKelo.PreviewRenderer(), threading.Event()
            for library in LIBRARIES:
                preview.load_library(library)

            def preview_for_ever():
                while preview.readKLScene("slow.klscene"):
                    preview.init(Collector(lambda color: seen.set()), PyKelo.PreviewRenderProgressCallback())
                    preview.render()

            threading.Thread(target=preview_for_ever, daemon=True).start()
            seen.wait()""")

    def test_starts_without_its_display_and_leaves_the_locale(self):
        done = self.run_script("""
            import PyKelo, locale
            print(PyKelo.init_kelo(""), locale.setlocale(locale.LC_NUMERIC))
            PyKelo.BasicKeloRenderer()""", DISPLAY=":4711", QT_QPA_PLATFORM=None, LC_ALL="C.UTF-8")
        self.assertEqual(done.stdout, "True C\n")
        self.assertNotIn("WinThreadManager", done.stderr)

    def test_the_end_reaches_a_script_that_computes_or_waits(self):
        finished = threading.Event()
        self.renderer.set_render_finished_callback(finished.set)
        self.read(microseconds=100)
        self.renderer.render()
        self.assertTrue(finished.wait(30))

        finished.clear()
        self.read(microseconds=100)
        self.renderer.render()
        end = time.time() + 30
        while not finished.is_set():
            self.assertLess(time.time(), end)

    def test_a_second_thread_may_make_windows_while_the_first_waits_or_computes(self):
        def make():
            self.renderer.setup_progress_window(None)
            self.renderer.show_kfb(True)
            self.renderer.show_kfb(False)

        def compute(seconds):
            end = time.time() + seconds
            while thread.is_alive() and time.time() < end:
                pass

        for meanwhile in [lambda seconds: thread.join(seconds), compute]:
            thread = threading.Thread(target=make, daemon=True)
            thread.start()
            meanwhile(30)
            self.assertFalse(thread.is_alive())
        self.assertIsNotNone(self.renderer.progress_handle())
        self.renderer.cleanup_progress_window()

    def test_two_threads_may_be_the_first_to_ask_for_servers(self):
        self.run_script("""
            import threading, time, types
            from scene import new_renderer

            scripts = types.ModuleType("Orlith.orlutils")
            scripts.getTempDir = lambda: time.sleep(0.2) or "."  # other threads run meanwhile
            sys.modules.update({"Orlith": types.ModuleType("Orlith"), "Orlith.orlutils": scripts})
            threads = [threading.Thread(target=new_renderer().setup_dr_client) for _ in range(2)]
            for thread in threads:
                thread.start()
            for thread in threads:
                thread.join()""", XDG_CONFIG_HOME=self.path(""))

    def test_a_message_that_is_cut_in_a_character_arrives(self):
        log = Log()
        log.DumpMsg(0, 0, "é" * 1000)
        self.assertEqual(log.lines, ["é" * 511 + "\ufffd"])


if __name__ == "__main__":
    unittest.main()
