"""The modeller's one renderer, and the scene that it is about to render."""
import collections
import math
import os

import PyKelo
from PyKelo import KUtils

from Orlith.assets import AssetLoader, to_transform

ERROR, WARNING = 9998, 19998  # the highest levels of such messages
IMAGE_FORMATS = "png jpg jpeg exr hdr tif tiff bmp tga sgi rgb rgba pic".split()
PLAIN_WORDS = {"initDevices() failed.": "no device can render: the processor does"}


class RenderError(Exception):
    """Its text is meant for the user."""


class Log(PyKelo.SimplifiedProgressCallback):
    """Render threads write here. They cannot call Ruby, which fetches what they have left."""

    def __init__(self, warnings):
        super().__init__()
        self.errors, self.warnings, self.seen = [], warnings, set()

    def reset(self):
        self.errors.clear()
        self.seen.clear()

    def WriteLine(self, text):
        pass

    def WriteMessage(self, level, text):
        if level <= WARNING and text not in self.seen:
            self.seen.add(text)
            line = " ".join(text.split())
            (self.errors if level <= ERROR else self.warnings).append(PLAIN_WORDS.get(line, line))


class Scene:
    """What is made in the renderer for one render. Ruby knows plug-ins by their names."""

    def __init__(self, renderer, warn, model_folder):
        self.assets = AssetLoader(renderer, warn, model_folder)
        self.find = renderer.find_plugin

    def add_proxy(self, file):
        return self.assets.add("GeomMeshFile", file=self.assets.locate(file))

    def add_node(self, geometry, material, transform):
        self.assets.add("OrlithNode", geometry=self.find(geometry),
                        material=self._material(self.assets.override() or material),
                        transform=to_transform(transform))

    def set_camera(self, transform, degrees, target_distance):
        transform = to_transform(transform)
        if self.assets.options.focus_on_target:
            self.assets.change(self.assets.options.focus_on_target, focal_dist=target_distance)
        self.assets.add("CameraDefault")
        self.assets.add("RenderView", transform=transform, fov=self.assets.options.fov or math.radians(degrees))
        if self.assets.needs_default_light():
            self._add_default_lights(transform)

    def _add_default_lights(self, camera):
        """A sun over the viewer's left shoulder, and weak light that passes through walls, so that nothing is black. It
        comes a little from the right and from below: else white walls and ceilings would run into one."""
        self._add_sun(camera, (-0.5, 0.25, 0.6), height=0.85, intensity=0.5, shadowRadius=0.03, shadowSubdivs=3)
        self._add_sun(camera, (0.3, 0.0, 0.9), height=-0.15, intensity=0.25, shadows=False)
        self.assets.add("LightAmbient", intensity=0.15 if self.assets.options.gi else 0.5, decay=0.0, ambient_shade=0.0)

    def _add_sun(self, camera, place, height, **values):
        """The place is one beside the camera, as the viewer sees it. Its height counts in the world: seen from above a
        floor is as bright as seen from the side."""
        aside = KUtils.multiplyMatrixByVector(camera.m, KUtils.Vector(*place))
        turn = KUtils.multiplyMatrixByMatrix(KUtils.makeRotMatrixZ(-math.atan2(aside.y, aside.x)),
                                             KUtils.makeRotMatrixY(-math.atan2(math.hypot(aside.x, aside.y), height)))
        self.assets.add("MayaLightDirect", transform=KUtils.Transform(turn, camera.offs), **values)

    def _material(self, name):
        return self.find(name or self.assets.grey())


class KeloArchiveRenderer:
    _instance = None

    @classmethod
    def getInstance(cls):
        if cls._instance is None:
            cls._instance = cls()
        return cls._instance

    def __init__(self):
        self.kelo_renderer = None
        self.rt_rendering = False
        self.scene = None
        self.warnings = collections.deque()
        self.log = Log(self.warnings)
        self._started_with = None
        self._has_servers = self._has_window = False

    def start(self, plugin_folder, on_finished):
        renderer = PyKelo.BasicKeloRenderer()
        if not renderer.load_library(f"{plugin_folder}/kelo_*.so"):
            raise RenderError(f"there are no plug-ins in {plugin_folder}")
        renderer.setup_kfb(None)
        renderer.setup_rt_engine(None)
        renderer.set_progress_callback(self.log)
        renderer.set_render_finished_callback(on_finished)
        self.kelo_renderer = renderer
        self._started_with = plugin_folder, on_finished
        self._has_servers = False

    def begin_scene(self, image, progressive, model_folder):
        if not self.kelo_renderer:
            raise RenderError("the renderer has not started")
        check_image_path(image)
        if self._has_servers:  # a renderer never lets its render servers go, but the next options may want none
            self.start(*self._started_with)
        self.kelo_renderer.clear()
        self.log.reset()
        self.rt_rendering = progressive
        self.scene = Scene(self.kelo_renderer, self.warnings.append, model_folder)
        self.scene.assets.options.is_progressive = progressive

    def start_render(self, window, script):
        renderer = self.kelo_renderer
        if window:
            if not PyKelo.has_screen():
                raise RenderError("there is no display for a window")
            renderer.setup_progress_window(None)
            renderer.show_kfb(True, script)
        else:
            renderer.cleanup_progress_window()
            renderer.set_progress_callback(self.log)
        if self.scene.assets.options.distributed:
            renderer.setup_dr_client()
            self._has_servers = True
        self.scene = None
        self._has_window = window
        renderer.render()

    def wait_at_window(self):
        """For a second at most, so that Ruby hears signals. False: it has been closed."""
        PyKelo.process_events(1)
        return self.kelo_renderer.is_kfb_shown()

    def poll(self):
        """The share that is done. Closing the window stops the render."""
        if self._has_window and not self.kelo_renderer.is_kfb_shown():
            self.kelo_renderer.cancel_render(False)
        total = self.log.GetTotal()
        return min(self.log.GetProgress() / total, 1) if total > 0 else 0

    def save_image(self, image):
        """The file that holds it, or the part of it that there is; None: the render was stopped before there was any."""
        saved = self.kelo_renderer.save_picture(image)
        if self.log.errors or self.kelo_renderer.render_failed():
            part = [f"the part that was rendered is in {saved}"] if saved not in ("", image) else []
            raise RenderError("; ".join(self.log.errors + part) or f"no image was written to {image}")
        return saved or None


def check_image_path(image):
    """Before the render, not after it."""
    if os.path.splitext(image)[1][1:].lower() not in IMAGE_FORMATS:
        raise RenderError(f"cannot write {image}: use one of .{', .'.join(IMAGE_FORMATS)}")
    if os.path.isdir(image) or not os.access(image if os.path.exists(image) else os.path.dirname(image), os.W_OK):
        raise RenderError(f"cannot write {image}")
