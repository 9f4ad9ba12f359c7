"""A render that a second process on this machine shares."""
import os
import socket
import subprocess
import tempfile
import unittest

import PyKelo
from scene import LIBRARIES, STAGE, Log, new_renderer, wait_for, write_scene

HERE, THERE = 0.25, 0.75  # the blue of who painted the pixel


def free_port():
    with socket.socket() as listener:
        listener.bind(("127.0.0.1", 0))
        return listener.getsockname()[1]


class Server:
    def __init__(self):
        self.port = free_port()
        self.process = subprocess.Popen([f"{STAGE}/../test_plugins/render_server", str(self.port), *LIBRARIES],
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL,
                                        env={**os.environ, "KELO_TEST_BLUE": str(THERE)})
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
        self.server = Server()
        self.addCleanup(self.server.end)
        os.environ["KELO_DR_HOSTS"] = f"127.0.0.1:{self.server.port}"
        os.environ["XDG_CONFIG_HOME"] = folder.name

    def render(self, meanwhile=lambda log: None):
        """The blue of every pixel."""
        renderer, log = new_renderer(), Log()
        renderer.set_progress_callback(log)
        renderer.setup_dr_client()
        self.assertTrue(renderer.readKLScene(
            write_scene(self.path("wall.klscene"), color=(1, 1, HERE), microseconds=20, width=400, height=300)))
        renderer.render()
        meanwhile(log)
        wait_for(renderer.is_render_finished)
        self.assertTrue(renderer.save_kfb_image(self.path("image.exr")))
        bitmap = PyKelo.BitmapWrapper()
        PyKelo.initBitmapWrapper()
        self.assertTrue(bitmap.load(self.path("image.exr")))
        return [bitmap.getColor(x, y).color.b for y in range(bitmap.getHeight()) for x in range(bitmap.getWidth())]

    def test_server_takes_buckets(self):
        pixels = self.render()
        self.assertEqual(len(pixels), 400 * 300)
        self.assertEqual(set(pixels), {HERE, THERE})

    def test_killed_server_loses_no_bucket(self):
        def kill(log):
            wait_for(lambda: log.GetProgress() > 0)
            self.server.process.kill()

        pixels = self.render(kill)
        self.assertLessEqual(set(pixels), {HERE, THERE})

    def test_rubbish_harms_nobody(self):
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
