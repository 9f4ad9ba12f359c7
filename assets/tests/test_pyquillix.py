"""The two functions of PyQuillix, as the real Python calls them."""

import hashlib
import os
import random
import struct
import subprocess
import sys
import tempfile
import unittest
from pathlib import Path
from xml.etree import ElementTree

import PyKelo  # both are built from some of the same sources, and must keep them apart
import PyQuillix

# Written in text mode, with line-break bytes inside its numbers.
FIRST_MATERIAL_FILE = bytes.fromhex(
    "00000100010000000300000000000300cdcccc3d00090000000000020000000200030000004d6964000000000101000000"
    "000004000100000002000000000004000000803e0000003f0000403f0000000000000000000000000000803f0000803f00"
    "000000040004000000536b696e010000000d0d0a00000000000001000000010000000000020005000000496e6e65720000"
    "000000000000000000803e000000bf000080400d0a00000001000000010000000000000000000200050000004f75746572"
    "00000000")


def pack(*values):
    """Integers and floats take four bytes, booleans one, texts have their length first."""
    def one(value):
        if isinstance(value, str):
            return pack(len(value.encode()), value.encode())
        return value if isinstance(value, bytes) else struct.pack({bool: "?", int: "<i", float: "<f"}[type(value)], value)
    return b"".join(map(one, values))


def version(number, tag=0):
    return number << 16 | tag


def first_options_file():
    own = pack(False, False, bytes(32), 1, 480, 640, bytes(56), 2, 8, 133, "out & in.png", bytes(36))
    return pack(version(0, 1), version(1), bytes(668), version(1), bytes(336), version(1), bytes(76), own)


def two_sided_file(name):
    """The name is that of a material, a side, a layer and an image, in records that take it as it is."""
    layer = pack(2, version(1), bytes(32), name, "")
    named_layer = pack(2, version(3), bytes(34), version(1), name)
    layered = pack(1, version(2), 2, layer, named_layer, 1, 0, version(1), "Inner")
    side = pack(3, version(2), name, 1.0, False, layered)
    return pack(version(2), 1, 7, version(1), version(1), "Both" + name, True, side, False, False)


def values(asset):
    return {parameter.get("name"): parameter.find("value") for parameter in asset.iter("parameter")}


class Conversions(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))

    def write(self, name, content):
        (self.folder / name).write_bytes(content)
        return str(self.folder / name)

    def material(self, content):
        return PyQuillix.getOrlmatXml(self.write("wände.orlmat", content))

    def options(self, content):
        return PyQuillix.getOrloptXml(self.write("day.orlopt", content))

    def test_the_first_material_file_gives_its_known_text(self):
        text = self.material(FIRST_MATERIAL_FILE).encode()
        self.assertEqual(hashlib.sha1(text).hexdigest(), "f9b2ad3769e6c44af8ef97027cba2b579a8752bd")

    def test_the_first_options_file(self):
        root = ElementTree.fromstring(self.options(first_options_file() + b"what follows is never read"))
        self.assertEqual((root.tag, len(root)), ("orlopt", 22))
        assets = {asset.get("url"): values(asset) for asset in root.iter("Asset")}
        channels = assets["/SettingsRenderChannels"]["channel_names"]
        self.assertEqual([entry.text for entry in channels.iter("entry")], ["RGB color", "Alpha", "Normals"])
        self.assertEqual(assets["/SettingsImageFilter"]["type"].text, "2")
        self.assertEqual(assets["/SettingsCameraDof"]["override_focal_dist"].text, "0")
        self.assertEqual(assets["/SettingsOutput"]["img_width"].text, "640")
        self.assertEqual(assets["/SettingsOutput"]["img_file"].text, "out & in.png")

    def test_every_reference_finds_its_asset_whatever_the_names_hold(self):
        for name in ['"/><Asset url="x', "Tom & Jerry's", "a&amp;b&quot;&#0;", "]]><!--", "tab\tline\r\n",
                     "\x01\x1f\x7f\ufffe\uffff", "ziegel-ü-砖-\U0001f9f1"]:
            with self.subTest(name):
                root = ElementTree.fromstring(self.material(two_sided_file(name)))
                urls = [asset.get("url") for asset in root.iter("Asset")]
                references = [entry.text for entry in root.iter("entry")]
                references += [value.text for value in root.findall(".//parameter[@type='plugin']/value")]
                self.assertEqual(len(urls), 7)
                self.assertCountEqual(references, urls[:-1])

    def test_the_locale_changes_nothing(self):
        subprocess.run(["localedef", "-i", "de_DE", "-f", "ISO-8859-1", self.folder / "de"], check=True)
        path = self.write("a.orlmat", FIRST_MATERIAL_FILE)
        script = ("import locale, sys, PyQuillix; locale.setlocale(locale.LC_ALL, 'de');"
                  "assert locale.str(0.5) == '0,5'; sys.stdout.write(PyQuillix.getOrlmatXml(sys.argv[1]))")
        text = subprocess.check_output([sys.executable, "-c", script, path], text=True,
                                       env={**os.environ, "LOCPATH": str(self.folder)})
        self.assertEqual(text, PyQuillix.getOrlmatXml(path))

    def test_what_is_no_archive_comes_back_as_it_is(self):
        for convert in self.material, self.options:
            self.assertEqual(convert("<orlmat>ü</orlmat>\r\n".encode()), "<orlmat>ü</orlmat>\r\n")
            self.assertEqual(convert(b"caf\xe9 \x80\0rest"), "café €")
            self.assertEqual(convert(b""), "")
        self.assertNotIn("<", self.material(FIRST_MATERIAL_FILE[:-1]))
        self.assertNotIn("<", self.options(first_options_file()[:-1]))

        (self.folder / "folder.orlmat").mkdir()
        os.mkfifo(self.folder / "pipe.KLMat")
        for name in "folder.orlmat", "pipe.KLMat", "missing.ORLMAT":
            self.assertEqual(PyQuillix.getOrlmatXml(str(self.folder / name)), "")
        self.assertEqual(PyQuillix.getOrloptXml("missing.klopt"), "")

    def test_what_is_refused(self):
        for path in "orlmat", "a.orlmat.txt", "a.orlmat/b", "a.orlopt":
            self.assertRaises(PyQuillix.error, PyQuillix.getOrlmatXml, path)
        self.assertRaises(PyQuillix.error, PyQuillix.getOrloptXml, "a.orlmat")
        for arguments in (), (b"a.orlmat",), ("a.orlmat", "b.orlmat"):
            self.assertRaises(TypeError, PyQuillix.getOrlmatXml, *arguments)
        self.assertRaises(ValueError, PyQuillix.getOrlmatXml, "a.txt\0.orlmat")
        self.assertRaisesRegex(PyQuillix.error, "too long", self.material, two_sided_file("n" * 5000))

    def test_a_long_path_that_is_all_escapes(self):
        layer = pack(2, version(1), bytes(32), "&" * 500_000, "")
        self.assertIn("&amp;" * 500_000, self.material(pack(version(2), 1, 1, version(1), 1, layer, 1, 0, "M")))

    def test_damaged_files_give_assets_that_parse_or_none(self):
        chance = random.Random(1)
        for convert, whole in (self.material, two_sided_file("some name")), (self.options, first_options_file()):
            parsed = 0
            for _ in range(200):
                damaged = bytearray(whole)
                for _ in range(3):
                    damaged[chance.randrange(len(damaged))] = chance.choice(b'\0\1\2<&"\xff\x7f')
                if (text := convert(bytes(damaged))).startswith("<orl"):
                    ElementTree.fromstring(text)
                    parsed += 1
            self.assertGreater(parsed, 10)


if __name__ == "__main__":
    unittest.main()
