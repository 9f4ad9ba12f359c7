"""A render that a second process on this machine shares."""
import functools
import json
import os
import socket
import subprocess
import tempfile
import unittest

import PyKelo
from scene import LIBRARIES, STAGE, Log, new_renderer, wait_for, wall

SETTINGS = f"{STAGE}/keloplugins/kelo_Settings.so"
HERE, THERE = 0.25, 0.75  # the blue of who painted the pixel


def free_port(test):
    """A server may listen on it. The system gives it to nobody else until the test ends."""
    bound = socket.socket()
    test.addCleanup(bound.close)
    bound.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    bound.bind(("127.0.0.1", 0))
    return bound.getsockname()[1]


class Server:
    def __init__(self, port, libraries=LIBRARIES, **environment):
        self.port = port
        # a server takes two buckets for each of its threads: with many, it would leave none of these small images
        few = {"KELO_NUM_THREADS": "4", "KELO_TEST_BLUE": str(THERE)}
        self.process = subprocess.Popen([f"{STAGE}/../test_plugins/render_server", str(self.port), *libraries],
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL,
                                        env={**os.environ, **few, **environment})
        assert self.process.stdout.readline() == b"serving\n"

    def end(self):
        self.process.stdin.close()
        self.process.stdout.close()
        self.process.wait()


class NetworkTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.path = lambda name: os.path.join(folder.name, name)
        os.environ["XDG_CONFIG_HOME"] = folder.name
        self.renders = 0

    def serve(self, *libraries, **environment):
        self.server = Server(free_port(self), *libraries, **environment)
        self.addCleanup(self.server.end)
        os.environ["KELO_DR_HOSTS"] = f"127.0.0.1:{self.server.port}"

    def render(self, meanwhile=lambda log: None, plugins=(), image=None, refusal=""):
        """The blue of every pixel. image: a file that gives their red. refusal: what a server says that cannot help.

        The workstation paints once it knows what the server does: it would be ready before a server that is late.
        """
        renderer, log = new_renderer(), Log()
        renderer.set_progress_callback(log)
        renderer.setup_dr_client()
        renderer.load_library(SETTINGS)
        scene = wall(color=(1, 1, HERE), microseconds=20, width=200, height=150)
        if image:
            plugins = [*plugins, {"type": "BitmapBuffer", "name": "/file", "params": {"file": image}}]
            scene["plugins"][-2]["params"]["red"] = {"plugin": "/file"}
        self.renders += 1
        scene["plugins"][-2]["params"]["sign"] = sign = self.path(f"sign{self.renders}")
        scene["plugins"][:0] = plugins
        with open(self.path("wall.klscene"), "w") as file:
            json.dump(scene, file)
        self.assertTrue(renderer.readKLScene(self.path("wall.klscene")))
        self.log = log
        renderer.render()
        if refusal:
            wait_for(lambda: refusal in "".join(log.lines))
            open(sign, "w").close()
        meanwhile(log)
        wait_for(renderer.is_render_finished)
        self.assertTrue(renderer.save_kfb_image(self.path("image.exr")))
        bitmap = PyKelo.BitmapWrapper()
        PyKelo.initBitmapWrapper()
        self.assertTrue(bitmap.load(self.path("image.exr")))
        colors = [bitmap.getColor(x, y).color for y in range(bitmap.getHeight()) for x in range(bitmap.getWidth())]
        self.reds = {color.r for color in colors}
        return [color.b for color in colors]

    def write_image(self, name, red):
        """All have one size and one time of change, as files out of an archive may."""
        with open(self.path(name), "wb") as file:
            file.write(b"#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 1 +X 1\n" + bytes([int(red * 128), 0, 0, 129]))
        os.utime(self.path(name), (1e9, 1e9))

    def test_server_takes_buckets(self):
        self.serve()
        pixels = self.render()
        self.assertEqual(len(pixels), 200 * 150)
        self.assertEqual(set(pixels), {HERE, THERE})

    def test_killed_server_loses_no_bucket(self):
        def kill(log):
            wait_for(lambda: log.GetProgress() > 0)
            self.server.process.kill()

        self.serve()
        pixels = self.render(kill)
        self.assertLessEqual(set(pixels), {HERE, THERE})

    def test_a_server_that_cannot_help_is_named(self):
        self.serve(LIBRARIES[:1])
        os.environ["KELO_DR_HOSTS"] += f";; 127.0.0.1:{free_port(self)}"
        self.assertEqual(set(self.render(refusal="no plug-in library")), {HERE})
        self.assertRegex("".join(self.log.lines), f"(?s)No render server at.*{self.server.port}: .*no plug-in library")

    def test_a_server_writes_no_image(self):
        for name in ["here", "there"]:
            os.mkdir(self.path(name))
        os.environ["KELO_TEST_FOLDER"] = self.path("here")
        self.serve([*LIBRARIES, SETTINGS], KELO_TEST_FOLDER=self.path("there"))
        output = {"type": "SettingsOutput", "params": {"img_file": "${KELO_TEST_FOLDER}/out.png"}}
        self.assertEqual(set(self.render(plugins=[output])), {HERE, THERE})
        self.server.end()
        self.assertEqual([os.listdir(self.path(name)) for name in ["here", "there"]], [["out.png"], []])

    def test_a_server_reads_only_its_asset_folders(self):
        os.makedirs(self.path("assets/own"))
        for name in ["secret.hdr", "secret.1001.hdr", "assets/shared.hdr", "assets/own/a.hdr"]:
            self.write_image(name, 0.5)
        os.environ |= {"KELO_TEST_FOLDER": self.path("assets/own"), "KELO_TEST_SECRET": self.path("secret")}
        self.serve([*LIBRARIES, SETTINGS], KELO_ASSETS_PATH=self.path("assets"), KELO_TEST_SECRET="password")
        options = {"misc_transferAssets": False, "misc_abortOnMissingAsset": True}
        for name, painters in [(self.path("secret.hdr"), {HERE}), (self.path("assets/../secret.hdr"), {HERE}),
                               ("${KELO_TEST_SECRET}.<UDIM>.hdr", {HERE}),
                               (self.path("assets/shared.hdr"), {HERE, THERE}),
                               ("${KELO_TEST_FOLDER}/a.hdr", {HERE, THERE})]:
            painted = self.render(plugins=[{"type": "SettingsOptions", "params": options}], image=name,
                                  refusal="" if THERE in painters else "Missing asset")
            self.assertEqual(set(painted), painters, name)
            self.assertEqual("Missing asset" in "".join(self.log.lines), THERE not in painters)
            self.assertNotIn("password", "".join(self.log.lines))

    def test_a_server_is_sent_the_files_of_the_scene(self):
        for name in ["here", "there", "there/tmp", "library"]:
            os.mkdir(self.path(name))
        for name in ["own", "gone"]:
            self.write_image(f"library/{name}.hdr", 0.25)
        os.environ["KELO_TEST_FOLDER"] = self.path("here")
        serve = functools.partial(self.serve, [*LIBRARIES, SETTINGS], KELO_TEST_FOLDER=self.path("there"),
                                  KELO_ASSETS_PATH=self.path("library"), TMP=self.path("there/tmp"))
        serve()
        afresh = [{"type": "SettingsOptions", "params": {"misc_useCachedAssets": False}}]
        for name, file, red, plugins, is_sent in [
            ("a.hdr", "a.hdr", 0.5, [], True),
            ("a.hdr", None, 0.5, [], False),
            ("a.hdr", None, 0.5, afresh, True),
            ("a.hdr", "a.hdr", 0.25, [], True),
            ("../there/tmp/../../here/a.hdr", None, 0.25, [], True),
            ("b.<UDIM>.hdr", "b.1001.hdr", 0.75, [], True),
            ("own.hdr", "own.hdr", 0.5, [], True),
            ("own.hdr", "own.hdr", 0.25, [], False),
            ("gone.hdr", None, 0, [], False),
        ]:
            with self.subTest(name, red=red):
                if file:
                    self.write_image(f"here/{file}", red)
                painters = self.render(plugins=plugins, image="${KELO_TEST_FOLDER}/" + name)
                self.assertEqual((set(painters), self.reds), ({HERE, THERE}, {red}), self.log.lines)
                self.assertEqual(" is sent " in "".join(self.log.lines), is_sent)
        copies = [os.path.relpath(os.path.join(folder, name), self.path("there/tmp"))
                  for folder, _, names in os.walk(self.path("there")) for name in names if name.endswith("hdr")]
        self.assertEqual(len(copies), 6)
        for copy in copies:
            self.assertRegex(copy, r"^KeloDR[^/]*/files/\d\.hdr$")

        first, [folder] = self.server.process, os.listdir(self.path("there/tmp"))
        for killed in [False, True]:
            if killed:
                first.kill()
                first.wait()
            serve()  # removes what no living server owns
            self.assertEqual(os.path.exists(self.path(f"there/tmp/{folder}")), not killed)

    def test_each_renderer_has_its_own_client(self):
        self.serve()
        first = new_renderer()
        first.setup_dr_client()
        self.assertEqual(set(self.render()), {HERE, THERE})
        del first
        self.assertEqual(set(self.render()), {HERE, THERE})

    def test_rubbish_harms_nobody(self):
        self.serve()
        for rubbish in [b"GET / HTTP/1.0\r\n\r\n", os.urandom(5000), b"KLDR" + b"\xff" * 64]:
            with socket.create_connection(("127.0.0.1", self.server.port)) as peer:
                peer.sendall(rubbish)
                peer.settimeout(20)
                try:
                    while peer.recv(1000):
                        pass
                except ConnectionResetError:
                    pass
        self.assertEqual(set(self.render()), {HERE, THERE})


if __name__ == "__main__":
    unittest.main()
