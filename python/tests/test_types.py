import ctypes
import gc
import io
import math
import os
import sys
import tempfile
import unittest

import PyKelo

K = PyKelo.KUtils


def parts(value):
    """The numbers of a value, however it is built."""
    for names in ["xyz", "rgb", ["color", "alpha"], ["m", "offs"], ["f"]]:
        if hasattr(value, names[0]):
            return tuple(number for name in names for number in parts(getattr(value, name)))
    return tuple(number for part in value for number in parts(part)) if isinstance(value, tuple) else (value,)


def change(value, method, *arguments):
    getattr(value, method)(*arguments)
    return value


class MathTest(unittest.TestCase):
    def test_results(self):
        V, C, M, T = K.Vector, K.Color, K.Matrix, K.Transform
        skewed = M(V(2, 0, 0), V(1, 1, 0), V(0, 0, 3))
        moved = T(M(V(0, 1, 0), V(-1, 0, 0), V(0, 0, 1)), V(1, 2, 3))
        root = math.sqrt(2)
        for result, expected in [
            (V(0, 0, 0).getUnitVector0(), (0, 0, 0)),
            (change(V(0, 0, 0), "makeNormalized0"), (0, 0, 0)),
            (change(V(1e-13, 0, 0), "setSize", 5), (1e-13, 0, 0)),
            (change(V(3, 0, 0), "rotate", V(0, 0, 1)), (1.5 * root, -1.5 * root, 0)),
            (K.rotate(V(3, 0, 0), V(0, 0, 1)), (1.5 * root, 1.5 * root, 0)),
            ((K.minComponent(V(1, -1, 2)), K.maxComponent(V(1, -3, 3)), K.maxRealComponent(V(1, -3, 3))), (0, 1, 2)),
            (change(M(skewed), "makeOrthonormal"), parts(M(1))),
            (change(M(skewed), "makeOrthogonal"), (2, 0, 0, 0, root, 0, 0, 0, 3)),
            (change(M(V(1, 0, 0), V(0, 0, 0), V(0, 0, 1)), "makeInverse0"), (0,) * 9),
            (K.multiplyMatrixByMatrix(change(M(skewed), "makeInverse"), skewed), parts(M(1))),
            (change(M(1), "setRow", 2, V(7, 8, 9)), (1, 0, 7, 0, 1, 8, 0, 0, 9)),
            (K.makeRotMatrixY(math.pi / 2), (0, 0, 1, 0, 1, 0, -1, 0, 0)),
            (K.multiplyTransformByVector(moved, V(1, 0, 0)), (1, 3, 3)),
            (K.multiplyVectorByTransform(V(1, 0, 0), moved), (2, -2, 3)),
            (K.multiplyTransformByTransform(K.inverse(moved), moved), parts(T(1))),
            (change(C(0.5, -1, 2), "clampMinMax"), (0.5, 0, 1)),
            (change(C(0.5, -1, 2), "makeValid"), (0.5, 0, 2)),
            (C(0, -1, 0).isBlack(), (1,)),
            (change(C(), "makeIntColor", 8), (0.25, 0, 0)),
            (change(C(0.75, 0.5, 0.25), "contrast", 2), (1, 0.5, 0)),
            (change(C(0.9, 0.3, 0), "saturate", 0), (0.4, 0.4, 0.4)),
            (K.AColor(0.25, 2, 1, 0.5).whiteComplement(), (0.75, 0, 0, 0.5)),
        ]:
            for got, wanted in zip(parts(result), expected, strict=True):
                self.assertAlmostEqual(got, wanted, 5)

    def test_operators(self):
        color = K.Color(1, 2, 4)
        color *= K.Color(2, 1, 0.5)
        color /= 2
        self.assertEqual(color, K.Color(1, 1, 1))
        self.assertEqual(hash(color), hash(K.Color(1, 1, 1)))
        self.assertNotEqual(K.Vector(1, 2, 3), K.Vector(1, 2, 3), "vectors are compared by identity")
        with self.assertRaises(TypeError):
            color += 5
        self.assertEqual(str(K.Vector(1, 2, 3)), "KUtils::Vector(1, 2, 3) ")
        self.assertEqual(str(K.Matrix(1)), "KUtils::Matrix([ 1, 0, 0 ], [ 0, 1, 0 ], [ 0, 0, 1 ] )")

    def test_attributes_are_views(self):
        color = K.AColor(1, 2, 3, 4)
        color.color.r = 9
        self.assertEqual(parts(color), (9, 2, 3, 4))
        transform = K.Transform(1)
        transform.m.f[1].z = 5
        self.assertEqual(parts(transform.m), (1, 0, 0, 0, 1, 5, 0, 0, 1))
        transform.m.f = (K.Vector(1, 2, 3),) * 3
        self.assertEqual(parts(transform.m), (1, 2, 3) * 3)
        with self.assertRaises(TypeError):
            transform.m.f = (K.Vector(), K.Vector(), 5)
        view = K.Transform(1).m.f[0]
        gc.collect()
        self.assertEqual(parts(view), (1, 0, 0))
        with self.assertRaises(IndexError):
            transform.m.setCol(3, K.Vector())


class ListTest(unittest.TestCase):
    def test_tables(self):
        plugin, channel = PyKelo.Plugin(), K.MapChannel()
        channel.idx = 3
        for kind, value, read in [
            ("integer", 7, lambda v: v), ("float", 0.1, lambda v: round(v, 6)), ("string", "é", lambda v: v),
            ("plugin", plugin, lambda v: v), ("mapChannel", channel, lambda v: v.idx),
            ("color", K.Color(1, 2, 3), parts), ("acolor", K.AColor(1, 2, 3, 4), parts),
            ("vector", K.Vector(1, 2, 3), parts), ("matrix", K.Matrix(1), parts),
            ("transform", K.Transform(1), parts),
        ]:
            with self.subTest(kind):
                table = PyKelo.createListForType(kind, 2)
                table[1] = value
                table.setCount(3)
                self.assertEqual((len(table), read(table[1])), (3, read(value)))
                for outside in [-1, 3]:
                    with self.assertRaises(IndexError):
                        table[outside]
                    with self.assertRaises(IndexError):
                        table[outside] = value
                with self.assertRaisesRegex(TypeError, "object"):
                    table[0] = object()
                with self.assertRaises(ValueError):
                    table.setCount(-1)
                param = PyKelo.createListParam(f"list of {kind}", kind, table)
                self.assertEqual(param.getName(), f"list of {kind}")
        self.assertEqual((K.StringTable(1)[0], K.PluginTable(1)[0]), (None, None))

    def test_lists_share_their_elements(self):
        first = K.FloatRefList(3)
        second = K.FloatRefList(first)
        second[0] = 1.5
        self.assertEqual(first[0], 1.5)
        first.freeMem()
        self.assertEqual((first.size(), len(second), second[0]), (0, 3, 1.5))
        table = K.IntTable(2)
        view = PyKelo.makeIntListFromTable(table)
        table[1] = 8
        self.assertEqual(view[1], 8)
        with self.assertRaises(ValueError):
            K.ColorRefList(-1)

    def test_hexadecimal(self):
        numbers = PyKelo.hex_to_list("ffffffff0000001012", "integer")
        self.assertEqual(list(numbers), [-1, 16])
        vectors = PyKelo.hex_to_list("3f800000c020000000000000" + "0" * 23, "vector")
        self.assertEqual([parts(v) for v in vectors], [(1, -2.5, 0)])
        self.assertEqual((PyKelo.float_to_hex(1.0), PyKelo.hex_to_float("c0200000")), ("3f800000", -2.5))
        self.assertTrue(math.isnan(PyKelo.hex_to_float("123456789")))
        for call, error in [(lambda: PyKelo.hex_to_list("00", "color"), ValueError),
                            (lambda: PyKelo.createListForType("integer", 2.0), TypeError),
                            (lambda: PyKelo.createListForType("Integer", 2), ValueError),
                            (lambda: PyKelo.createListParam("x", "integer", K.FloatTable(1)), TypeError)]:
            with self.assertRaises(error):
                call()


class ParameterTest(unittest.TestCase):
    def test_values(self):
        param = K.DefIntParam("n%d" % 7, 3)
        self.assertEqual((param.getName(), param.getInt(0, 0.0), param.getFloat(0, 0.0)), ("n7", 3, 3.0))
        self.assertEqual(param.getType(0, 0.0), K.paramtype_int)
        self.assertIs(param.getPlugin(), param)
        settable = param.getSettableParamInterface()
        settable.setInt(5)
        K.KeloSettableParamInterface.setInt(settable, 6)  # the interface's own body
        self.assertEqual(param.getInt(0, 0.0), 5)
        self.assertEqual(K.DefRealParam("r", 0.5).getTexFloatBounds(), (0.5, 0.5))
        with self.assertRaises(TypeError):
            K.DefRealParam("r", 0.5).getObject(0, 0.0)
        for empty in [K.DefIntListParam("l").getInt(99, 0.0), K.DefMtlMultiParam("m").getInt(0, 0.0)]:
            self.assertEqual(empty, 0)

    def test_plugin_lists(self):
        plugin, param = PyKelo.Plugin(), K.DefPluginListParam("list")
        param.addPlugin(plugin, "out")
        param.setPlugin(5, plugin)
        self.assertEqual((param.getCount(0.0), param.getObject(1, 0.0), param.getObject(-1, 0.0)), (2, plugin, None))
        param.reserve(10)
        same = param
        param += None
        self.assertIs(param, same)
        with self.assertRaises(TypeError):
            param += 5
        self.assertEqual((param.getCount(0.0), param.getObject(0, 0.0)), (1, None))

    def test_mapping_channels(self):
        channel, param = K.MapChannel(), K.MapChannelParam("channels")
        faces = channel.faces
        faces.setCount(3)
        self.assertEqual(len(channel.faces), 0, "a copy")
        channel.faces, channel.idx = faces, 4
        for wrong in [None, K.VectorTable(1)]:
            with self.assertRaisesRegex(TypeError, f"must be KUtils::IntTable, not .*{type(wrong).__name__}"):
                channel.faces = wrong
        param.addChannel(channel)
        self.assertEqual((len(param.getChannel(4).faces), param.getChannel(5)), (3, None))

    def test_animation(self):
        for kind, incremental, expected in [(K.AnimatedInteger, True, 12), (K.AnimatedInteger, False, 10),
                                            (K.AnimatedFloat, True, 12.5)]:
            value = kind(incremental)
            with self.assertRaisesRegex(RuntimeError, "no key frames given"):
                value.GetValue(0.0)
            for time, frame in [(0.0, 5), (0.0, 10), (1.0, 20)]:
                value.SetValue(frame, time)
            self.assertEqual(value.GetValue(0.25), expected)

        class Shifted(K.DefAnimatedFloatParam):
            def getKeyFrameTime(self, i):
                return K.DefAnimatedFloatParam.getKeyFrameTime(self, i) + 1

        param = Shifted("p", value)
        self.assertEqual((param.getNumKeyFrames(), param.getKeyFrameTime(1)), (2, 2.0))
        self.assertIsNone(param.getSettableParamInterface())

    def test_classes_without_instances(self):
        for kind in [K.KeloPlugin, K.KeloContext, K.KeloSettableParamInterface, K.MyInterpolatingInterface,
                     PyKelo.PluginManager, PyKelo.SimplifiedProgressCallback, PyKelo.PreviewOutputCollector]:
            with self.subTest(kind.__name__), self.assertRaises(TypeError):
                kind()


class CallbackTest(unittest.TestCase):
    def test_lines_and_thinned_progress(self):
        class Log(PyKelo.BufferedUIProgressCallback):
            seen = []

            def WriteLine(self, text):
                self.seen.append(text)

            def OnProgressUpdate(self, progress):
                self.seen.append(progress)

            def OnProgressTotalChanged(self, total):
                self.seen.append(-total)

        log = Log()
        log.DumpMsg(0, 1, "100 %s", 5)
        log.SetTotal(100)
        for progress in [3, 5, 7, 10, 9, 100]:
            log.SetProgress(progress)
        self.assertEqual(log.seen, ["100 %s", -100, 5, 10, 9, 100])
        with self.assertRaisesRegex(TypeError, "abstract"):
            PyKelo.BufferedUIProgressCallback.OnProgressUpdate(log, 3)

    def test_missing_operation_is_reported_once(self):
        class Silent(PyKelo.SimplifiedProgressCallback):
            pass

        silent, errors = Silent(), io.StringIO()
        sys.stderr, old = errors, sys.stderr
        try:
            silent.DumpMsg(0, 0, "one")
            silent.DumpMsg(0, 0, "two")
        finally:
            sys.stderr = old
        self.assertEqual(errors.getvalue().count("WriteLine"), 1)

    def test_light_managers(self):
        manager = K.DefaultGlobalLightManager()
        self.assertEqual(manager.getLightCacheInfo(), (0, 0))
        manager.renderBegin(None)
        progress = PyKelo.PreviewRenderProgressCallback()
        self.assertEqual((progress.GetDone(), progress.GetAbort()), (1, 0))


class ModuleTest(unittest.TestCase):
    def test_plugin_manager(self):
        class Log(PyKelo.SimplifiedProgressCallback):
            lines = []

            def WriteLine(self, text):
                self.lines.append(text)

        manager = PyKelo.newDefaultPluginManager()
        self.assertIsNone(manager.loadLibrary("/nowhere/*.so"))
        with self.assertRaisesRegex(TypeError, "abstract"):
            PyKelo.PluginManager.loadLibrary(manager, "x")
        log, path = Log(), os.path.realpath(os.environ["KELO_STAGE"] + "/../test_plugins/host_test_plugins.so")
        self.assertIsNotNone(manager.loadLibrary(path, None, log))
        self.assertEqual(log.lines, [f"loadLibrary({path})\n", 'Found plugin "TestPaint"\n', 'Found plugin "TestImage"\n',
                                     f'Plugin library "{path}" loaded.\n', "1 plugin(s) loaded successfully\n"])
        plugin = manager.newPlugin("TestPaint", None, 0)
        self.assertIsInstance(PyKelo.getKeloPlugin(plugin), K.KeloPluginInterface)
        self.assertIsNone(PyKelo.getKeloPlugin(None))
        PyKelo.deleteDefaultPluginManager(manager)
        PyKelo.deleteDefaultPluginManager(None)
        with self.assertRaisesRegex(RuntimeError, "deleted"):
            manager.deleteAll()

    def test_renderers_cross_to_native_code(self):
        module = ctypes.PyDLL(PyKelo.__file__)
        to_native, to_python = module.ConvertBasicKeloRendererFromPython, module.ConvertBasicKeloRendererToPython
        to_native.argtypes, to_native.restype = [ctypes.py_object], ctypes.c_void_p
        to_python.argtypes, to_python.restype = [ctypes.c_void_p], ctypes.py_object
        renderer = PyKelo.BasicKeloRenderer()
        self.assertIs(to_python(to_native(renderer)), renderer)
        for other in [None, 5, PyKelo.PreviewRenderer()]:
            self.assertIsNone(to_native(other))


class ManagerTest(unittest.TestCase):
    def setUp(self):
        self.manager = PyKelo.AdvancedPluginManager()
        self.assertTrue(self.manager.load_library(os.environ["KELO_STAGE"] + "/../test_plugins/host_test_plugins.so"))

    def test_names_ignore_case(self):
        first = self.manager.new_plugin("TestPaint", "/Wand")
        second = self.manager.new_plugin("TestPaint", b"/wand")
        self.assertIsNot(first, second)
        self.assertIs(self.manager.find_plugin("/WAND"), first)
        self.assertIsNone(self.manager.new_plugin("Nothing", "/x"))
        self.assertIsNone(self.manager.find_plugin(None))
        url = self.manager.generate_unique_url()
        self.assertRegex(url, "^/___AutogeneratedDummyUrl[0-9]+___$")
        self.assertNotEqual(self.manager.generate_unique_url(), url)
        self.manager.clear()
        self.assertIsNone(self.manager.find_plugin("/wand"))

    def test_copies_and_parameters(self):
        paint = self.manager.new_plugin("TestPaint", "/paint")
        copy = PyKelo.AdvancedPluginManager(self.manager)
        self.assertEqual(copy.set_plugin_parameter(paint, K.DefIntParam("microseconds", 5), False), 1)
        self.assertEqual(copy.set_plugin_parameter(None, K.DefIntParam("microseconds", 5), False), 0)
        self.assertEqual(copy.set_plugin_parameter(paint, None, False), 0)
        del copy
        gc.collect()
        self.assertIsNone(paint.getParameter("nothing"))
        self.assertIsNotNone(paint.getParameter("microseconds").getSettableParamInterface())

    def test_dump(self):
        paint = self.manager.new_plugin("TestPaint", "/paint")
        self.manager.set_plugin_parameter(paint, K.DefColorParam("color", K.Color(0.5, 0, 1)), False)
        with tempfile.TemporaryDirectory() as folder:
            path = os.path.join(folder, "dump")
            self.assertTrue(self.manager.export_plugman_as_xml(path))
            with open(path) as file:
                self.assertEqual(file.read(), '<?xml version="1.0"?>\n<Scene>\n<Plugin type="TestPaint" instanceid="1">\n'
                                 '<Param name="color" type="paramtype_color">\n<value> \n<r> 0.5 </r>\n<g> 0 </g>\n'
                                 '<b> 1 </b>\n</value>\n</Param>\n</Plugin>\n</Scene>\n')
            self.assertTrue(self.manager.enum_libraries(path))
            with open(path) as file:
                self.assertIn("Found library: Test\tDescription: Plug-ins for tests of the host\n"
                              "Enumerating library plugin(s)...\nFound plugin: TestPaint\nFound plugin: TestImage\n"
                              "\nEnumeration complete\n\n", file.read())
            for write in [self.manager.export_plugman_as_xml, self.manager.enum_libraries]:
                self.assertFalse(write(folder + "/no/folder"))


if __name__ == "__main__":
    unittest.main()
