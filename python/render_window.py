"""render_window.py STAGE SCENE   renders a scene file in a window, and again whenever the user asks"""
import os
import signal
import sys

from render import enter, fail, new_log, new_renderer, read_scene, tell


def render_in_window(stage, scene):
    import PyKelo

    os.environ.setdefault("KELO_KFB_SRGB", "2")  # a button of the window chooses whether it shows sRGB
    if not PyKelo.init_kelo("") or not PyKelo.has_screen():
        fail("there is no display for a window; without --window the image goes to a file")
    renderer = new_renderer(stage)

    def read():
        renderer.set_progress_callback(new_log(lambda line: tell("error", line)))
        read_scene(renderer, scene)

    def render_again():
        if not renderer.is_render_finished():
            return
        try:
            read()  # the renderer forgets its scene at the end of each render
            renderer.render()
        except SystemExit as problem:  # the changed file cannot be read: the image stays
            print(problem, file=sys.stderr)
            renderer.clear()

    renderer.set_render_last_function(render_again)
    renderer.setup_kfb(None)
    renderer.setup_progress_window(None)
    signal.signal(signal.SIGINT, signal.SIG_DFL)  # no handler would run while the windows sleep
    read()
    renderer.show_kfb(True)
    renderer.render()
    while renderer.is_kfb_shown():
        PyKelo.process_events(60)
    renderer.show_progress_window(False)
    renderer.cancel_render(True)


if __name__ == "__main__":
    render_in_window(*enter(*sys.argv[1:]))
