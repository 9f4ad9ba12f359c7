"""render.py STAGE SCENE IMAGE   renders a scene file into an image file"""
import os
import re
import signal
import sys
import time

TRACE = "render.log"  # beside the stage: whatever the libraries tell
FORMATS = "png jpg jpeg exr hdr tif tiff bmp tga sgi rgb rgba pic".split()
ENGINES = {"buckets": 0, "progressive": 1, "opencl": 3, "cuda": 5}  # the host's modes
ERROR, WARNING = 9998, 19998  # the highest levels of such messages


def fail(reason):
    sys.exit(f"error: {reason}")


def warn(text):
    if text.startswith("Could not obtain a list of OpenCL"):  # the next one says what follows from it
        return
    if text == "initDevices() failed.":
        text = f"no {os.environ.get('KELO_ENGINE')} device can render: the processor does"
    over_progress = "\r\033[K" if sys.stderr.isatty() else ""
    print(f"{over_progress}warning: {text}", file=sys.stderr)


def check_target(image):
    if os.path.splitext(image)[1][1:].lower() not in FORMATS:
        fail(f"cannot write {image}: use one of .{', .'.join(FORMATS)}")
    folder = os.path.dirname(image)
    if not os.path.isdir(folder) or not os.access(folder, os.W_OK) or os.path.isdir(image):
        fail(f"cannot write {image}")
    if os.path.exists(image) and not os.access(image, os.W_OK):
        fail(f"cannot write {image}")


def show_progress(callback, start):
    if not sys.stdout.isatty():
        return
    total = callback.GetTotal()
    share = min(callback.GetProgress() / total, 1) if total > 0 else 0
    print(f"\r[{'#' * round(30 * share):<30}] {100 * share:3.0f} %  {time.time() - start:.0f} s ", end="", flush=True)


def enter(stage, scene):
    """Before the module is loaded. Gives both paths as they are from the scene's folder."""
    if not os.path.isfile(scene):
        fail(f"there is no scene {scene}")
    stage, scene = map(os.path.abspath, (stage, scene))
    os.environ["KELO_TRACE"] = os.path.join(os.path.dirname(stage), TRACE)
    open(os.environ["KELO_TRACE"], "w").close()
    os.chdir(os.path.dirname(scene))  # what a scene names without a folder lies beside it
    return stage, scene


def new_log(on_warning=lambda line: None):
    import PyKelo

    class Log(PyKelo.SimplifiedProgressCallback):
        """Keeps errors and warnings, each once."""

        def __init__(self):
            super().__init__()
            self.errors, self.warnings, self.samples = [], [], ""

        def WriteMessage(self, level, text):
            line = " ".join(text.split())
            if line.startswith("Sampling level reached:"):
                self.samples = "," + line.partition(":")[2]
            if level > WARNING or line in self.errors or line in self.warnings:
                return
            if level <= ERROR:
                self.errors.append(line)
            else:
                self.warnings.append(line)
                on_warning(line)

    return Log()


def new_renderer(stage):
    import PyKelo

    if not PyKelo.init_kelo(""):
        fail("the renderer does not start")
    renderer = PyKelo.BasicKeloRenderer()
    if not renderer.load_library(f"{stage}/keloplugins/kelo_*.so"):
        fail(f"there are no plug-ins in {stage}/keloplugins")
    return renderer


def read_scene(renderer, scene):
    problems = new_log()
    if not renderer.readKLScene(scene, problems):
        reason = problems.errors[-1].partition(scene)[2].lstrip(",: ") if problems.errors else ""
        fail(f"cannot read {scene}: {reason or 'it is no scene file'}")
    unknown = [re.match('Unknown plug-in type "(.*)"', line) for line in problems.warnings]
    if any(unknown):
        fail(f"{scene} needs plug-ins that are not there: {', '.join(match[1] for match in unknown if match)}")
    for line in problems.warnings:
        warn(line)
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
    renderer.set_rt_params(read_limit("noise", float, 0.001), read_limit("minutes", float, 0), read_limit("samples", int, 0))


def render(stage, scene, image):
    renderer = new_renderer(stage)
    log = new_log(warn)
    renderer.setup_kfb(None)
    renderer.set_progress_callback(log)
    read_scene(renderer, scene)

    def stop(*_):
        signal.signal(signal.SIGINT, signal.SIG_DFL)  # the next one ends the process
        renderer.cancel_render(False)

    signal.signal(signal.SIGINT, stop)
    start = time.time()
    renderer.render()
    while not renderer.is_render_finished():
        show_progress(log, start)
        time.sleep(0.1)
    show_progress(log, start)
    if sys.stdout.isatty():
        print()
    # What was rendered is kept, also when the scene's own files could not be written.
    saved = not log.GetAbort() and renderer.save_kfb_image(image)
    if log.errors or not saved:
        fail("\nerror: ".join(log.errors) or ("stopped" if log.GetAbort() else f"no image was written to {image}"))
    print(f"{image} after {time.time() - start:.1f} s{log.samples}")


if __name__ == "__main__":
    stage, scene, image = sys.argv[1:]
    check_target(image)
    image = os.path.abspath(image)
    render(*enter(stage, scene), image)
