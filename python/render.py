"""render.py STAGE SCENE IMAGE   renders a scene file into an image file"""
import os
import shutil
import signal
import sys
import threading
import time

TRACE = "render.log"  # beside the stage: whatever the libraries tell
FORMATS = "png jpg jpeg exr hdr tif tiff bmp tga sgi rgb rgba pic".split()
ENGINES = {"buckets": 0, "progressive": 1, "opencl": 3, "cuda": 5}  # the host's modes
ERROR, WARNING = 9998, 19998  # the highest levels of such messages


def fail(reason):
    sys.exit(f"error: {reason}")


def tell(kind, text):
    over_progress = "\r\033[K" if sys.stderr.isatty() else ""
    sys.stderr.write(f"{over_progress}{kind}: {text}\n")  # one call: print would write the line's end separately


def warn(text):
    if text.startswith("Could not obtain a list of OpenCL"):  # the next message says what follows from this one
        return
    if text == "initDevices() failed.":
        device = f"{os.environ['KELO_ENGINE']} device" if "KELO_ENGINE" in os.environ else "device"
        text = f"no {device} can render: the processor does"
    tell("warning", text)


def check_target(image):
    if os.path.splitext(image)[1][1:].lower() not in FORMATS:
        fail(f"cannot write {image}: use one of .{', .'.join(FORMATS)}")
    folder = os.path.dirname(image)
    if not os.path.isdir(folder):
        fail(f"cannot write {image}: there is no folder {folder}")
    if os.path.isdir(image):
        fail(f"cannot write {image}: it is a folder")
    for place in [folder, image]:
        if os.path.exists(place) and not os.access(place, os.W_OK):
            fail(f"cannot write {image}: {place} is write-protected")


class Progress:
    """A bar that fills in a terminal, elsewhere a line now and then."""
    PAUSE = 20  # seconds

    def __init__(self, callback):
        self.callback, self.start, self.due = callback, time.time(), self.PAUSE

    def show(self):
        total, seconds = self.callback.GetTotal(), time.time() - self.start
        share = min(self.callback.GetProgress() / total, 1) if total > 0 else 0
        step = self.callback.step
        if sys.stdout.isatty():
            line = f"[{'#' * round(30 * share):<30}] {100 * share:3.0f} %  {seconds:.0f} s  {step}"
            print(f"\r{line[:shutil.get_terminal_size().columns - 1]}\033[K", end="", flush=True)
        elif seconds >= self.due:
            print(f"{step.rstrip('.')}: {100 * share:.0f} % after {seconds:.0f} s", file=sys.stderr)
            self.due = seconds + self.PAUSE


def enter(stage, scene):
    """Before the module is loaded. Gives both paths as they are from the scene's folder."""
    if not os.path.isfile(scene):
        fail(f"there is no scene {scene}")
    stage, scene = map(os.path.abspath, (stage, scene))
    trace = os.path.join(os.path.dirname(stage), TRACE)
    try:
        open(trace, "w").close()
        os.environ["KELO_TRACE"] = trace
    except OSError:  # the folder belongs to another user, or is read-only
        pass
    folders = map(str.strip, os.environ.get("KELO_ASSETS_PATH", "").split(";"))
    os.environ["KELO_ASSETS_PATH"] = ";".join(os.path.abspath(folder) for folder in folders if folder)
    os.chdir(os.path.dirname(scene))  # what a scene names without a folder lies beside it
    return stage, scene


def new_log(on_error=lambda line: None):
    import PyKelo

    class Log(PyKelo.SimplifiedProgressCallback):
        """Tells errors and warnings, each once and at once."""

        def __init__(self):
            super().__init__()
            self.errors, self.warnings, self.step = [], [], "Rendering"

        def SetProgTitle(self, step):
            self.step = step or self.step

        def WriteMessage(self, level, text):
            line = " ".join(text.split())
            if level > WARNING or line in self.errors or line in self.warnings:
                return
            if level <= ERROR:
                self.errors.append(line)
                on_error(line)
            else:
                self.warnings.append(line)
                warn(line)

    return Log()


def new_renderer(stage):
    import PyKelo

    if not PyKelo.init_kelo(""):
        fail("the renderer does not start")
    renderer = PyKelo.BasicKeloRenderer()
    problems = new_log()
    if not renderer.load_library(f"{stage}/keloplugins/kelo_*.so", problems):
        fail(f"there are no plug-ins in {stage}/keloplugins")
    for line in problems.errors:  # a scene may do without the plug-ins that do not load
        warn(line)
    if os.environ.get("KELO_DR_HOSTS"):
        renderer.setup_dr_client()
    return renderer


def read_scene(renderer, scene):
    problems = new_log()
    if not renderer.readKLScene(scene, problems):
        reason = problems.errors[-1].partition(scene)[2].lstrip(",: ") if problems.errors else ""
        fail(f"cannot read {scene}: {reason or 'it is no scene file'}")
    if problems.errors:
        fail("\nerror: ".join(problems.errors))
    choose_engine(renderer)


def read_limit(name, kind, default):
    text = os.environ.get(f"KELO_{name.upper()}")
    try:
        value = default if text is None else kind(text)
    except ValueError:
        value = -1
    if not 0 <= value < 2 ** 31:
        fail(f"--{name} cannot be {text}")
    return value


def choose_engine(renderer):
    """For the scene that has just been read."""
    name = os.environ.get("KELO_ENGINE", "buckets")
    if name not in ENGINES:
        fail(f"there is no engine {name}: use {' or '.join(ENGINES)}")
    if not ENGINES[name]:
        return
    renderer.setup_rt_engine(None)
    renderer.configureInteractive(False)
    renderer.set_rt_engine_mode(ENGINES[name], False)
    limits = read_limit("noise", float, 0.001), read_limit("minutes", float, 0), read_limit("samples", int, 0)
    if any(f"KELO_{name}" in os.environ for name in ("NOISE", "MINUTES", "SAMPLES")):  # else the scene's own
        renderer.set_rt_params(*limits)


def render(stage, scene, image):
    renderer = new_renderer(stage)
    stopped = threading.Event()
    log = new_log(lambda line: stopped.is_set() or tell("error", line))
    renderer.setup_kfb(None)
    renderer.set_progress_callback(log)
    renderer.save_frames_as(image)
    read_scene(renderer, scene)

    def stop(*_):
        signal.signal(signal.SIGINT, signal.SIG_DFL)  # the next Ctrl-C ends the process
        stopped.set()
        renderer.cancel_render(False)

    signal.signal(signal.SIGINT, stop)
    progress = Progress(log)
    renderer.render()
    while not renderer.is_render_finished():
        progress.show()
        time.sleep(0.1)
    progress.show()
    if sys.stdout.isatty():
        print()
    finish(renderer, log, image, stopped.is_set(), time.time() - progress.start)


def finish(renderer, log, image, stopped, seconds):
    """What was rendered is kept, also when it was stopped or the scene's own files could not be written."""
    frames, samples = renderer.saved_frames(), renderer.samples_per_pixel()
    if frames:
        folder, name = os.path.split(image)
        name = name.replace("#", "*") if "#" in name else "{}.*{}".format(*os.path.splitext(name))
        image = saved = f"{frames} frame{'s' * (frames > 1)} as {os.path.join(folder, name)}"
    else:
        saved = renderer.save_picture(image)
    part = f"the part that was rendered is in {saved}"
    if stopped:
        fail(f"stopped after {saved}" if frames else f"stopped: {part}" if saved else "stopped")
    if not saved and not log.errors:
        fail(f"no image was written to {image}")
    if log.errors or renderer.render_failed():  # where memory is short, Python may lose the message
        sys.exit(part if saved not in ("", image) else 1)
    print(f"{image} after {seconds:.1f} s{f', {samples} samples per pixel' if samples else ''}")


if __name__ == "__main__":
    signal.signal(signal.SIGINT, signal.SIG_DFL)  # Ctrl-C ends the process until there is a picture to keep
    stage, scene, image = sys.argv[1:]
    check_target(image)
    image = os.path.abspath(image)
    render(*enter(stage, scene), image)
