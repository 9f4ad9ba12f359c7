"""What ./render --window runs, on a real X server, with the mouse and keys of a user."""
import ctypes
import os
import struct
import subprocess
import sys
import tempfile
import unittest

from scene import LIBRARIES, wait_for, write_scene

TESTS = os.path.dirname(os.path.abspath(__file__))
SCRIPT = os.path.join(TESTS, "..", "render_window.py")
WIDTH, HEIGHT = 720, 40  # wider than the row of buttons: the image fills the window from side to side
BLUE, RED = bytes((64, 128, 192)), bytes((192, 0, 0))
FRAME_BUFFER, PROGRESS = "Kelo frame buffer", "Kelo progress window"
FROM_RIGHT = {"Stop": 25, "Render": 85, "Save": 250}  # of the buttons' middles


def setUpModule():
    global DISPLAY
    server = subprocess.Popen(["Xvfb", "-displayfd", "1", "-screen", "0", "1600x800x24", "-nolisten", "tcp", "-noreset"],
                              stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True, env=plain_environment())
    unittest.addModuleCleanup(lambda: (server.terminate(), server.communicate()))
    DISPLAY = ":" + server.stdout.readline().strip()


def plain_environment(**more):
    left_out = ("LD_PRELOAD", "DISPLAY", "WAYLAND_DISPLAY", "QT_")
    return {**{name: value for name, value in os.environ.items() if not name.startswith(left_out)}, **more}


def run(*command):
    return subprocess.run(list(map(str, command)), capture_output=True, env=plain_environment(DISPLAY=DISPLAY)).stdout


def find(title):
    return run("xdotool", "search", "--onlyvisible", "--name", title).decode().strip()


def window(title):
    wait_for(lambda: find(title))
    return find(title)


def geometry(title):
    lines = run("xdotool", "getwindowgeometry", "--shell", window(title)).decode().split()
    return {name: int(value) for name, value in (line.split("=") for line in lines)}


def mouse(title, x, y, *action):
    run("xdotool", "mousemove", "--window", window(title), x, y, *action)


def press(button, scale=1):
    right = geometry(FRAME_BUFFER)["WIDTH"]
    mouse(FRAME_BUFFER, int(right - FROM_RIGHT[button] * scale), int(15 * scale), "click", 1)


def ask_to_close(title):
    """As a window manager does."""
    x11, target = ctypes.CDLL("libX11.so.6"), int(window(title))
    x11.XOpenDisplay.restype = ctypes.c_void_p
    display = ctypes.c_void_p(x11.XOpenDisplay(DISPLAY.encode()))
    protocols, delete = (x11.XInternAtom(display, name, False) for name in (b"WM_PROTOCOLS", b"WM_DELETE_WINDOW"))
    client_message = struct.pack("iLiPLLil", 33, 0, 0, 0, target, protocols, 32, delete).ljust(192, b"\0")
    x11.XSendEvent(display, ctypes.c_ulong(target), False, ctypes.c_long(0), client_message)
    x11.XCloseDisplay(display)


def rows_shown():
    data = run("import", "-silent", "-window", window(FRAME_BUFFER), "-depth", 8, "rgb:-")
    return [data[start:start + 3 * WIDTH] for start in range(0, len(data), 3 * WIDTH)]


def count_shown(colour):
    return sum(row[i:i + 3] == colour for row in rows_shown() for i in range(0, len(row), 3))


class WindowTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.path = lambda name: os.path.join(folder.name, name)
        os.makedirs(self.path("stage/keloplugins"))
        for number, library in enumerate(LIBRARIES):
            os.symlink(library, self.path(f"stage/keloplugins/kelo_{number}.so"))

    def write(self, colour, microseconds=0):
        color = [(value + 0.5) / 256 for value in colour]
        return write_scene(self.path("wall"), color=color, microseconds=microseconds, width=WIDTH, height=HEIGHT)

    def start(self, *arguments, **display):
        environment = plain_environment(XDG_CONFIG_HOME=self.path("settings"), KELO_NUM_THREADS="2",
                                        QT_LOGGING_RULES="default.warning=false;qt.qpa.*=false",
                                        LD_PRELOAD=os.environ.get("LD_PRELOAD", ""), **display)
        process = subprocess.Popen([sys.executable, *arguments], stderr=subprocess.PIPE, text=True, env=environment)
        self.addCleanup(lambda: (process.kill(), process.wait(), process.stderr.close()))
        return process

    def open(self, scene):
        process = self.start(SCRIPT, self.path("stage"), scene, DISPLAY=DISPLAY)
        wait_for(lambda: geometry(FRAME_BUFFER)["WIDTH"] == WIDTH)
        return process

    def close(self, process):
        ask_to_close(FRAME_BUFFER)
        self.assertRegex(process.communicate(timeout=60)[1], "^(warning: The scene has no RenderView[^\n]*\n)+$")
        self.assertEqual(process.returncode, 0)

    def save_as(self, name):
        press("Save")
        run("xdotool", "windowfocus", "--sync", window("Choose file"))  # there is no window manager to do it
        run("xdotool", "type", name)
        run("xdotool", "key", "Return")
        wait_for(lambda: not find("Choose file"))

    def test_renders_a_region_again_and_saves_what_it_shows(self):
        process = self.open(self.write(BLUE))
        wait_for(lambda: count_shown(BLUE) == WIDTH * HEIGHT)
        self.assertGreater(geometry(PROGRESS)["X"], geometry(FRAME_BUFFER)["X"] + WIDTH)

        top = rows_shown().index(BLUE * WIDTH)
        mouse(FRAME_BUFFER, 100, top + 10, "mousedown", 1)
        mouse(FRAME_BUFFER, 130, top + 30, "mouseup", 1)
        self.write(RED)
        wait_for(lambda: press("Render") or count_shown(RED) == 28 * 18)  # inside the region's frame
        mouse(FRAME_BUFFER, 300, top + 20, "click", 1)
        wait_for(lambda: count_shown(RED) == 30 * 20)
        picture = b"".join(rows_shown()[top:top + HEIGHT])
        self.assertEqual(picture[3 * WIDTH * 10:][:3 * WIDTH], BLUE * 100 + RED * 30 + BLUE * (WIDTH - 130))

        self.save_as(self.path("shown.png"))
        wait_for(lambda: os.path.exists(self.path("shown.png")))
        self.assertEqual(run("convert", self.path("shown.png"), "-depth", 8, "rgb:-"), picture)
        self.save_as(self.path("shown.doc"))
        ask_to_close("The image was not saved")
        wait_for(lambda: not find("The image was not saved"))
        self.close(process)

    def test_a_film_goes_on_whole_while_the_user_draws_a_region(self):
        colours = {"keys": [[0, [0.251, 0.501, 0.751]], [0.01, [0.751, 0, 0]]]}  # seconds
        scene = write_scene(self.path("wall"), color=colours, microseconds=50, width=WIDTH, height=HEIGHT, frames=2)
        process = self.start("-c", f"""
import sys; sys.path.append({TESTS!r}); import PyKelo, scene
r = scene.new_renderer(); r.readKLScene({scene!r}); r.save_frames_as({self.path("film.png")!r}); r.show_kfb(True); r.render()
while not r.is_render_finished(): PyKelo.process_events(0.01)""", DISPLAY=DISPLAY)
        wait_for(lambda: find(FRAME_BUFFER) and count_shown(BLUE))
        mouse(FRAME_BUFFER, 100, 60, "mousedown", 1)
        mouse(FRAME_BUFFER, 130, 80, "mouseup", 1)
        self.assertEqual(process.wait(timeout=60), 0)
        for number, colour in enumerate([BLUE, RED]):
            picture = run("convert", self.path(f"film.{number:04}.png"), "-depth", 8, "rgb:-")
            self.assertTrue(picture == colour * (WIDTH * HEIGHT), number)

    def test_shows_each_pixel_of_the_image_as_one_of_a_scaled_screen(self):
        for scale in 1.5, 2:
            with self.subTest(scale):
                process = self.start(SCRIPT, self.path("stage"), self.write(BLUE), DISPLAY=DISPLAY,
                                     QT_SCALE_FACTOR=str(scale))
                wait_for(lambda: count_shown(BLUE) == WIDTH * HEIGHT)

                first = b"".join(rows_shown()).index(BLUE) // 3
                top, left = divmod(first, geometry(FRAME_BUFFER)["WIDTH"])
                mouse(FRAME_BUFFER, left + 100, top + 10, "mousedown", 1)
                mouse(FRAME_BUFFER, left + 130, top + 30, "mouseup", 1)
                self.write(RED)
                wait_for(lambda: press("Render", scale) or count_shown(RED))
                mouse(FRAME_BUFFER, left + 300, top + 20, "click", 1)
                wait_for(lambda: abs(count_shown(RED) / (30 * 20) - 1) < 0.1)  # the mouse stands on every second pixel
                self.close(process)

    def test_a_live_render_follows_the_region(self):
        turns_red = self.path("red")
        process = self.start("-c", f"""
import os, sys; sys.path.append({TESTS!r}); import PyKelo, scene
r = scene.new_renderer(); r.load_library(scene.STAGE + "/keloplugins/kelo_RTEngine.so"); r.readKLScene({self.write(BLUE)!r})
r.setup_rt_engine(None); r.configureInteractive(True); r.set_rt_engine_mode(1, False); r.set_rt_params(0, 0, 0)
r.show_kfb(True); r.render()
while r.is_kfb_shown():
    PyKelo.process_events(0.01)
    if os.path.exists({turns_red!r}):
        os.remove({turns_red!r})
        red = PyKelo.KUtils.DefColorParam("color", PyKelo.KUtils.Color(0.752, 0, 0))
        r.set_plugin_parameter(r.find_plugin("/paint"), red, True); r.commitChanges()""", DISPLAY=DISPLAY)
        wait_for(lambda: find(FRAME_BUFFER) and count_shown(BLUE) == WIDTH * HEIGHT)
        top = rows_shown().index(BLUE * WIDTH)
        mouse(FRAME_BUFFER, 100, top + 10, "mousedown", 1)
        mouse(FRAME_BUFFER, 130, top + 30, "mouseup", 1)
        open(turns_red, "w").close()
        wait_for(lambda: count_shown(RED) == 28 * 18)  # inside the region's frame
        mouse(FRAME_BUFFER, 300, top + 20, "click", 1)
        wait_for(lambda: count_shown(RED) == WIDTH * HEIGHT)
        ask_to_close(FRAME_BUFFER)
        self.assertEqual(process.wait(timeout=60), 0)

    def test_stop_and_cancel_end_the_render(self):
        cancel = lambda: mouse(PROGRESS, geometry(PROGRESS)["WIDTH"] - 20, 22, "click", 1)
        for stop in [lambda: press("Stop"), cancel]:
            process = self.open(self.write(BLUE, microseconds=5000))  # more than a minute
            wait_for(lambda: count_shown(BLUE))
            stop()
            self.write(RED)
            wait_for(lambda: press("Render") or count_shown(RED) == WIDTH * HEIGHT, seconds=30)
            self.close(process)

    def test_a_script_may_end_in_the_middle_of_a_render(self):
        scene = self.write(BLUE, microseconds=5000)
        for ending in ["pass", "del r", "r.destroy_kfb(); r.cleanup_progress_window()", "r.show_kfb(False)"]:
            with self.subTest(ending):
                script = (f"import sys; sys.path.append({TESTS!r}); import PyKelo, scene; r = scene.new_renderer();"
                          f"r.show_kfb(True); r.setup_progress_window(r.kfb_handle()); r.readKLScene({scene!r});"
                          f"r.render(); [PyKelo.process_events(0.01) for _ in range(50)];"
                          f"assert not r.is_render_finished(); {ending}")
                process = self.start("-c", script, DISPLAY=DISPLAY)
                self.assertEqual((process.communicate(timeout=60)[1], process.returncode), ("", 0))

    def test_closing_the_window_ends_the_render(self):
        process = self.open(self.write(BLUE, microseconds=5000))
        self.close(process)

    def test_shows_why_a_scene_cannot_be_rendered_again(self):
        process = self.open(self.write(BLUE))
        ask_to_close(PROGRESS)
        wait_for(lambda: not find(PROGRESS))
        with open(self.path("wall"), "w") as file:
            file.write("{")
        wait_for(lambda: press("Render") or find(PROGRESS))
        ask_to_close(FRAME_BUFFER)
        self.assertIn("cannot read", process.communicate(timeout=60)[1])

    def test_says_when_there_is_no_display(self):
        for display in [{}, {"DISPLAY": ":9999"}]:
            process = self.start(SCRIPT, self.path("stage"), self.write(BLUE), **display)
            self.assertRegex(process.communicate()[1], "^error: there is no display[^\n]*\n$")
            self.assertEqual(process.returncode, 1)


if __name__ == "__main__":
    unittest.main()
