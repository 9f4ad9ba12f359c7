"""Renders a scene, paints one of its things anew and renders again.

PYTHONPATH=build/stage/python /usr/bin/python3 examples/change_material.py
"""
import time

import PyKelo
from PyKelo import KUtils


class Progress(PyKelo.BufferedUIProgressCallback):
    def OnProgressTotalChanged(self, total):
        pass

    def OnProgressUpdate(self, done):
        print(f"\r{done} of {self.GetTotal()} buckets", end="", flush=True)

    def WriteLine(self, text):
        pass  # the renderer's messages


def render(image, color=None):
    renderer.readKLScene("examples/lights.klscene")  # the renderer forgets its scene at the end of each render
    if color:
        paint = KUtils.DefColorParam("diffuse", color)
        renderer.set_plugin_parameter(renderer.find_plugin("/mtl/white/brdf"), paint, False)
    renderer.render()
    while not renderer.is_render_finished():
        time.sleep(0.1)
    renderer.save_kfb_image(image)


PyKelo.init_kelo("")
renderer = PyKelo.BasicKeloRenderer()
renderer.load_library("build/stage/keloplugins/kelo_*.so")
renderer.setup_kfb(None)
progress = Progress()
renderer.set_progress_callback(progress)
renderer.set_render_finished_callback(lambda: print(", finished"))
render("white.png")
render("red.png", KUtils.Color(0.7, 0.05, 0.03))
PyKelo.done_kelo("")
