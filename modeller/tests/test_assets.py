"""The asset loader, and the scripts' small services."""
import contextlib
import json
import math
import os
import pathlib
import subprocess
import tempfile
import unittest
import unittest.mock
import zipfile

import PyKelo

from Orlith import orlutils
from Orlith.assets import AssetError, AssetLoader, parse, to_transform
from Orlith.assets.text import AColor, Color, Reference
from Orlith.assets.translation import NONE, Options, Translation

STAGE = os.environ["KELO_STAGE"]


def elements(**values):
    return "".join(f"<{name}>{value}</{name}>" for name, value in values.items())


def parameter(name, value):
    """A name that ends in _ is user data; a text is a reference or a file; a pair is a type with its own text."""
    attributes = f'name="{name.rstrip("_")}"' + (' isUserData="1"' if name.endswith("_") else "")
    if isinstance(value, list):
        kind, text = 'list" listType="plugin', f"<list>{''.join(elements(entry=url) for url in value)}</list>"
    elif isinstance(value, Color):
        kind, text = "color", elements(**value._asdict())
    elif isinstance(value, tuple):
        kind, text = value
    elif isinstance(value, str):
        kind, text = 'string" handler="FileBrowserHandler' if name.endswith("file") else "plugin", value
    else:
        kind, text = {bool: "bool", int: "integer", float: "float"}[type(value)], +value
    return f'<parameter type="{kind}" {attributes}>{elements(value=text) if text != "" else ""}</parameter>'


def asset(type_name, url=None, **values):
    categories = {"Mtl": "material", "BRDF": "BRDF", "Light": "light", "Sun": "light", "Settings": "settings"}
    category = next((word for start, word in categories.items() if type_name.startswith(start)), "texture")
    parameters = "".join(parameter(*item) for item in values.items())
    return (f'<Asset type="{category}" url="{url or "/" + type_name}" ><plugin><keloplugin name="{type_name}">'
            f"<parameters>{parameters}</parameters></keloplugin></plugin></Asset>")


def translate(text, options=None, suns_shine=True):
    """What the last asset becomes, and the warnings."""
    assets, warnings = parse(text), []
    translation = Translation({each.url: each for each in assets}, options or Options(), warnings.append, suns_shine)
    return [translation.translate(each) for each in assets][-1], warnings


def xyz(vector):
    return [round(part, 5) for part in (vector.x, vector.y, vector.z)]


class Text(unittest.TestCase):
    def test_what_is_refused(self):
        for text in ["", "\x01\x02", "plain words", "<Assets></Assets>", "<Asset/>", asset("A")[:-3],
                     asset("A", x=("float", "much")), asset("A", x=("color", "")), asset("A", x=("new", "1")),
                     '<!DOCTYPE a [<!ENTITY e SYSTEM "file:///etc/passwd">]>' + asset("A", file="&e;")]:
            with self.subTest(text), self.assertRaises(AssetError):
                parse(text)

    def test_values(self):
        names = ('list" listType="string', '<list><entry>A &amp; B</entry><string>"C"</string></list>')
        inner = asset("B", on=True, size=1e-05, fov_=3, tex="", names=names,
                      tint=("acolor", elements(r=1, g=2, b=3, a=4)))
        first, second = parse(f'<?xml version="1.0"?>{asset("A")}<orlopt><Assets>{inner}</Assets></orlopt>')
        self.assertEqual((first.url, second.user), ("/A", {"fov": 3}))
        self.assertEqual(second.values,
                         {"on": True, "size": 1e-05, "tex": "", "names": ["A & B", "C"], "tint": (1, 2, 3, 4)})

    def test_component_transforms(self):
        parts = elements(x_rotation=90, y_rotation=0, z_rotation=90, x_scale=2, y_scale=3, z_scale=4, x_offset=5,
                         y_offset=6, z_offset=7, x_mirror=0, y_mirror=1, z_mirror=0)
        placed = parse(asset("A", placed=("componentTransform", parts)))[0].values["placed"]
        # x turns to y, is mirrored and stretched there, and turns on to z.
        self.assertEqual([xyz(axis) for axis in (*placed.m.f, placed.offs)],
                         [[0, 0, -3], [-2, 0, 0], [0, -4, 0], [5, 6, 7]])


class Translations(unittest.TestCase):
    def test_types_and_parameters(self):
        red, grey = Color(1, 0, 0), Color(0.5, 0.5, 0.5)
        sun = asset("SunLight", intensity_multiplier=2.0, size_multiplier=10.0, shadow_subdivs=3,
                    ozone=1.0, enabled=False)
        cases = [  # text, type, parameters, warnings
            (asset("SettingsCamera", fov=45.0, type=1), "SettingsCamera", {"fov": -1, "type": 1}, 0),
            (asset("SettingsCaustics", on=True, auto_save=True, auto_save_file="x"), "SettingsCaustics",
             {"on": True}, 0),
            (asset("SettingsRenderChannels", zdepth_clamp=True), "SettingsKFBChannels", {"zdepth_clamp": True}, 0),
            (asset("SettingsEnvironment", bg_tex="/sky", gi_mult=2.0, gi_tex=""), "SettingsEnvironment",
             {"bg_tex": "/sky", "gi_tex_mult": 2, "gi_tex": NONE, "reflect_tex": NONE, "refract_tex": NONE}, 0),
            (asset("BRDFRefraction", ior_texture="/t"), "BRDFRefraction", {"ior_tex": "/t"}, 0),
            (asset("BRDFLight", color=red, intensity=2.0, color_tex_mult=3.0, color_tex="", transparency_tex="/t"),
             "BRDFLight", {"color": red, "colorMultiplier": 2, "transparency": "/BRDFLight/transparency_over"}, 0),
            (sun, "MayaLightDirect",
             {"color": (1, 1, 1), "intensity": 2, "shadowRadius": 0.047, "shadowSubdivs": 3, "enabled": False}, 1),
            (sun + asset("TexSky", sun="/SunLight"), "TexAColor", {"texture": AColor(0.6, 0.84, 1.2, 1)}, 2),
            (asset("BRDFReflection", color=red), "BRDFReflection",
             {"color": red, "reflectionGlossiness": 1, "hilightGlossiness": 1, "back_side": True}, 0),
            (asset("BRDFReflection", reflectionGlossiness=0.5), "BRDFReflection", {"reflectionGlossiness": 0.5}, 0),
            (asset("LightIES", color=red, filter_color=grey, intensity=4.0, ies_file="a.ies", soft_shadows=True),
             "LightOmni", {"color": (0.5, 0, 0), "intensity": 4, "decay": 2}, 1),
            (asset("LightSpot", barnDoorTop=180.0, coneAngle=1.0), "LightSpot",
             {"barnDoorTop": math.pi, "coneAngle": 1}, 0),
        ]
        for text, type_name, values, warning_count in cases:
            with self.subTest(type_name):
                made, warnings = translate(text)
                self.assertEqual((made.type, made.values, len(warnings)), (type_name, values, warning_count))
        self.assertEqual(translate(sun, suns_shine=False), (None, []))
        self.assertEqual(translate(asset("TexRamp", colors="/c", u_wave=0.0)), (Reference("/c"), []))
        self.assertEqual(len(translate(asset("TexRamp", colors="/c", v_wave=1.0))[1]), 1)

    def test_what_the_options_say(self):
        lens = {"film_width": 36.0, "focal_length": 9.0, "zoom_factor": 2.0, "override_focal_length_": True}
        cases = [
            (asset("SettingsCamera", fov=90.0, override_fov_=True), Options(fov=math.pi / 2), 0),
            (asset("SettingsCamera", fov=90.0, override_fov_=False), Options(), 0),
            (asset("CameraPhysical", on=True, **lens), Options(fov=math.pi / 2), 1),
            (asset("CameraPhysical", on=False, **lens), Options(), 0),
            (asset("SettingsColorMapping", input_gamma_=2.0, gamma_correct_rgb_=True), Options(color_gamma=2), 0),
            (asset("SettingsColorMapping", input_gamma_=2.0, gamma_correct_ldr_textures_=True),
             Options(bitmap_gamma=0.5), 0),
            (asset("SettingsDR", on=True), Options(distributed=True), 1),
            (asset("SettingsCameraDof", override_focal_dist_=True, focal_dist=3.0), Options(), 0),
            (asset("SettingsCameraDof", override_focal_dist_=False), Options(focus_on_target="/SettingsCameraDof"), 0),
            (asset("SettingsOptions", mtl_override_on=True, mtl_override_color=Color(1, 0, 0)),
             Options(material_color=(1, 0, 0)), 0),
            (asset("SettingsOptions", mtl_override_on=False, mtl_override_color=Color(1, 0, 0)), Options(), 0),
            (asset("SettingsOutput", img_width=0, img_height=20), Options(), 1),
        ]
        os.environ.pop("KELO_DR_HOSTS", None)
        for text, expected, warning_count in cases:
            options = Options()
            self.assertEqual((len(translate(text, options)[1]), options), (warning_count, expected), text)

    def test_input_gamma(self):
        options = Options(color_gamma=2, bitmap_gamma=0.5)
        self.assertEqual(translate(asset("BRDFDiffuse", color=Color(0.5, 1, -1)), options)[0].values["color"],
                         (0.25, 1, 0))
        for mapped, expected in (True, 0.25), (False, 0.5):
            text = (asset("SettingsColorMapping", affect_background=mapped)
                    + asset("SettingsEnvironment", bg_color=Color(0.5, 0, 0), gi_color=Color(0.5, 0, 0)))
            values = translate(text, options)[0].values
            self.assertEqual((values["bg_color"].r, values["gi_color"].r), (expected, 0.5))
        color = ("acolor", elements(r=0.5, g=1, b=0, a=0.5))
        textures = asset("TexInvert", texture="/TexAColor") + asset("TexAColor", texture=color)
        for use, expected in [("color_tex", (0.25, 1, 0, 0.5)), ("transparency_tex", (0.5, 1, 0, 0.5))]:
            made, _ = translate(asset("BRDFDiffuse", **{use: "/TexInvert"}) + textures, options)
            self.assertEqual(made.values["texture"], expected, use)
        with tempfile.TemporaryDirectory() as folder:
            for name, settings in [("bytes.tif", ["-depth", "8"]),
                                   ("floats.tif", ["-depth", "32", "-define", "quantum:format=floating-point"])]:
                subprocess.run(["convert", "xc:red", "-type", "TrueColor", *settings,
                                "-compress", "zip", f"{folder}/{name}"], check=True)
            color = "BRDFDiffuse", "color_tex"
            for (user, use), name, stored, gamma in [
                    (color, "a.png", 1.0, 0.5), (color, "a.EXR", 1.0, 1), (color, "bytes.tif", 1.0, 0.5),
                    (color, "floats.tif", 1.0, 1), (color, "a.png", 0.8, 0.8),
                    (("SettingsEnvironment", "bg_tex"), "a.png", 1.0, 0.5),
                    (("BRDFDiffuse", "transparency_tex"), "a.png", 1.0, 1),
                    (("MtlOrlith", "displace_tex"), "a.png", 1.0, 1)]:
                made, _ = translate(asset(user, **{use: "/TexBitmap"}) + asset("TexBitmap", bitmap="/BitmapBuffer")
                                    + asset("BitmapBuffer", file=f"{folder}/{name}", gamma=stored), options)
                self.assertEqual(made.values["gamma"], gamma, (use, name))

    def test_masks_without_their_images_are_left_out(self):
        for file, is_used in ("C:/gone.png", False), ("", False), ("leaf.$U.png", True), (__file__, True):
            made, _ = translate(asset("BitmapBuffer", file=file) + asset("TexBitmap", bitmap="/BitmapBuffer")
                                + asset("TexInvert", texture="/TexBitmap")
                                + asset("BRDFDiffuse", color_tex="/TexInvert", transparency_tex="/TexInvert"))
            self.assertEqual(made.values, {"color_tex": "/TexInvert", "transparency_tex": is_used * "/TexInvert"}, file)


class Loading(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        assert PyKelo.init_kelo("")
        cls.renderer = PyKelo.BasicKeloRenderer()
        assert cls.renderer.load_library(f"{STAGE}/keloplugins/kelo_*.so")

    def setUp(self):
        self.renderer.clear()
        self.warnings = []
        self.loader = AssetLoader(self.renderer, self.warnings.append)

    def scene(self):
        """The parameters of each plug-in, by its name. A reference is the name that it leads to."""
        with tempfile.TemporaryDirectory() as folder:
            self.assertTrue(self.renderer.export_to_klscene(f"{folder}/a.klscene"))
            text = pathlib.Path(f"{folder}/a.klscene").read_text()
        names = {plugin["id"]: plugin["name"] for plugin in json.loads(text)["plugins"]}
        scene = json.loads(text, object_hook=lambda value: names.get(value["plugin"]) if "plugin" in value else value)
        return {plugin["name"]: plugin["params"] for plugin in scene["plugins"]}

    def test_references(self):
        text = (asset("BRDFDiffuse", "/M", color_tex="/ramp", transparency_tex="", back_color="/nowhere")
                + asset("TexRamp", "/ramp", colors="/checker") + asset("TexChecker", "/checker")
                + asset("TexBitmap", "/checker") + asset("MtlSingleBRDF", "/M", brdf="/M"))
        names = [self.loader.load_material(text) for _ in range(2)]
        scene = self.scene()
        self.assertEqual([scene[name] for name in names], [{"brdf": "/1/M"}, {"brdf": "/2/M"}])
        self.assertEqual(scene["/2/M"], {"color_tex": "/2/checker"})
        self.assertEqual((len(scene), self.warnings), (6, ['"/nowhere" is named, but is no asset']))

    def test_what_is_lost(self):
        ring = asset("TexRamp", "/ring", colors="/ring")
        self.loader.load_material(ring + asset("TexNew") + asset("MtlNew")
                                  + asset("BRDFDiffuse", color_tex="/ring", shine=1.0,
                                          transparency_tex="/TexNew", note_=1)
                                  + asset("MtlSingleBRDF", brdf="/MtlNew"))
        self.assertEqual(self.loader.load_material(asset("MtlNew")), self.loader.grey())
        scene = self.scene()
        self.assertEqual((scene["/1/BRDFDiffuse"], scene["/1/MtlSingleBRDF"]),
                         ({}, {"brdf": self.loader.grey()}))
        self.assertEqual(self.warnings, ['there is no plug-in of the type "TexNew"',
                                         'there is no plug-in of the type "MtlNew"',
                                         'BRDFDiffuse has no parameter "shine"'])
        self.assertRaises(AssetError, self.loader.load_material, asset("TexChecker"))

    def test_materials_that_another_lacks_are_grey(self):
        for type_name, part, other in [("MtlSkp2Sided", "front", "back"), ("MtlAngleBlend", "mtl_one", "mtl_two")]:
            name, grey = self.loader.load_material(asset(type_name, **{part: "/nowhere"})), self.loader.grey()
            self.assertEqual(self.scene()[name], {part: grey, other: grey})

    def test_displacement_that_a_multi_material_cannot_show_is_told(self):
        plain, displaced = (self.loader.load_material(asset("MtlOrlith", displace_on=on)) for on in (False, True))
        for slots, warning_count in [({0: plain, 1: None}, 0), ({0: displaced}, 0), ({0: plain, 1: displaced}, 1)]:
            self.loader.add_multi_material(slots)
            self.assertEqual(len(self.warnings), warning_count, slots)

    def test_textures_of_light_layers_lie_over_the_plain_values(self):
        text = (asset("TexInvert", "/t") + asset("BRDFLight", color=Color(1, 0, 0), color_tex="/t", color_tex_mult=3.0,
                                                 intensity=2.0, transparency_tex="/t")
                + asset("MtlOrlith", brdfs=["/BRDFLight"]))
        self.loader.load_material(text)
        scene = self.scene()
        self.assertEqual(scene["/1/BRDFLight"], {"colorMultiplier": 2, "color": "/1/BRDFLight/color_over",
                                                 "transparency": "/1/BRDFLight/transparency_over"})
        for name, plain, multiplier in ("color", [1, 0, 0, 1], 3), ("transparency", [0, 0, 0, 1], 1):
            over = scene[f"/1/BRDFLight/{name}_over"]
            self.assertEqual((over["color_a"], over["composite"], scene[over["color_b"]]),
                             (plain, True, {"color_a": "/1/t", "mult_a": multiplier}))

    def test_options_keep_their_names_and_write_no_files(self):
        self.loader.load_options(asset("SettingsOutput", img_width=30, img_height=20, r_left=5,
                                       img_file="x.png", img_imageAspect=1.5)
                                 + asset("SettingsEnvironment", gi_tex=""))
        output, environment = self.scene()["/SettingsOutput"], self.scene()["/SettingsEnvironment"]
        self.assertEqual([output.get(name) for name in ("bmp_width", "rgn_height", "r_left", "img_file")],
                         [30, 20, 0, None])
        self.assertIn("gi_tex", environment)
        self.assertEqual(self.warnings, [])

    def test_a_light_is_placed_from_where_it_was_stored(self):
        columns = (1, 0, 0), (0, 1, 0), (0, 0, 1), (1, 0, 0)
        axes = "".join(elements(vector=elements(x=x, y=y, z=z)) for x, y, z in columns)
        self.loader.load_lights(asset("LightOmni", transform=("transform", axes)),
                                to_transform([0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 5, 1]))
        self.assertEqual(self.scene()["/1/LightOmni"]["transform"]["offset"], [0, 1, 5])

    def test_the_default_light(self):
        sky = asset("SettingsEnvironment", use_gi=True)
        for options, expected in [(sky, True), (asset("SettingsGI", on=True), True),
                                  (asset("SettingsGI", on=True) + sky, False),
                                  (asset("SettingsOptions", light_doDefaultLights=False), False),
                                  (asset("LightOmni"), False), (asset("BRDFLight"), True),
                                  (asset("SettingsGI", on=True) + asset("BRDFLight"), True),
                                  (asset("SettingsGI", on=True) + asset("BRDFLight", intensity=2.0), False),
                                  (asset("SettingsGI", on=True) + asset("TexChecker")
                                   + asset("BRDFLight", color_tex="/TexChecker", color_tex_mult=2.0), False),
                                  (asset("SettingsGI", on=True) + asset("BitmapBuffer", file="softbox.exr")
                                   + asset("BRDFLight", color_tex="/BitmapBuffer"), False),
                                  (asset("SettingsGI", on=True) + asset("SettingsOptions", mtl_override_on=True)
                                   + asset("BRDFLight", intensity=2.0), True),
                                  (asset("LightOmni", enabled=False), True)]:
            self.renderer.clear()
            loader = AssetLoader(self.renderer, self.fail)
            loader.load_options(options)
            self.assertEqual(loader.needs_default_light(), expected, options)

    def test_an_image_of_the_sky_lights_as_a_dome(self):
        sky = (asset("BitmapBuffer", file="sky.hdr") + asset("UVWGenEnvironment")
               + asset("TexBitmap", bitmap="/BitmapBuffer", uvwgen="/UVWGenEnvironment")
               + asset("SettingsEnvironment", gi_tex="/TexBitmap", gi_mult=3.0))
        gi = asset("SettingsGI", on=True, primary_multiplier=0.5)
        for options, expected in [(gi + sky, ("/TexBitmap", 1.5)),
                                  (sky, (None, None)),
                                  (gi + sky.replace("UVWGenEnvironment", "UVWGenChannel"), (None, None)),
                                  (gi + sky.replace("sky.hdr", "sky.png"), (None, None)),
                                  (gi + asset("SettingsOptions", light_doShadows=False) + sky, (None, None)),
                                  (gi + asset("SettingsOptions", light_onlyGI=True) + sky, (None, None))]:
            self.renderer.clear()
            loader = AssetLoader(self.renderer, self.fail)
            loader.load_options(options)
            dome = self.scene().get("/SettingsEnvironment/dome", {})
            self.assertEqual((dome.get("dome_tex"), dome.get("intensity")), expected, options)
        self.loader.load_options(asset("SettingsGI", on=True) + sky)
        for overrides in False, True:
            self.loader.load_material(asset("MtlOrlith", override_gi=overrides))
            self.assertEqual(self.scene()["/SettingsEnvironment/dome"].get("enabled", True), not overrides)

    def test_files_from_another_machine(self):
        with tempfile.TemporaryDirectory() as folder:
            for name in ("maps/a.png", "b.png", "elsewhere/c.png", "current/b.png", "model/e.png", "Maße [1].png",
                         "Tür.png", "exact.png", "shared/Exact.png"):
                os.makedirs(os.path.dirname(f"{folder}/{name}"), exist_ok=True)
                open(f"{folder}/{name}", "w").close()
            orlutils.FileFinder.addSearchPath(f"{folder}/elsewhere")
            stored = {"maps\\a.png": f"{folder}/maps/a.png", "C:\\maps\\b.png": f"{folder}/b.png",
                      "c.png": f"{folder}/elsewhere/c.png", "D:\\d.png": "D:/d.png",
                      "b.png": f"{folder}/b.png", "e.png": f"{folder}/model/e.png",
                      "C:\\Maps\\B.PNG": f"{folder}/b.png", "MAPS\\A.png": f"{folder}/maps/a.png",
                      "MASSE [1].PNG": f"{folder}/Maße [1].png", "Tu\u0308r.png": f"{folder}/Tür.png", "?.png": "?.png",
                      "Exact.png": f"{folder}/shared/Exact.png", "EXACT.png": f"{folder}/exact.png"}
            text = "".join(asset("BitmapBuffer", f"/{i}", file=name) for i, name in enumerate(stored))
            with (contextlib.chdir(f"{folder}/current"),
                  unittest.mock.patch.dict(os.environ, KELO_ASSETS_PATH=f"/nowhere; {folder}/shared")):
                AssetLoader(self.renderer, self.warnings.append, f"{folder}/model").load_options(text, folder)
            self.assertEqual([bitmap["file"] for bitmap in self.scene().values()], list(stored.values()))


class Packs(unittest.TestCase):
    def test_nothing_lands_outside(self):
        with tempfile.TemporaryDirectory() as top:
            os.mkdir(f"{top}/in")
            os.symlink(top, f"{top}/in/link")
            with zipfile.ZipFile(f"{top}/pack.zip", "w") as pack:
                for name in "maps/a", "../b", "link/c", f"{top}/d":
                    pack.writestr(name, "")
            orlutils.extractPackFileTo(f"{top}/pack.zip", f"{top}/in")
            files = [os.path.relpath(f"{folder}/{name}", top) for folder, _, names in os.walk(top) for name in names]
            self.assertEqual(files, ["pack.zip", "in/maps/a"])


if __name__ == "__main__":
    unittest.main()
