#!/usr/bin/python3
"""Writes the example scenes and their textures beside this file."""
import math
import os
import random

from scenekit import Noise, Scene, box, cage, grid, joined, lathe, look, moved, place, quad, sphere, write_png

os.chdir(os.path.dirname(os.path.abspath(__file__)))
os.makedirs("textures", exist_ok=True)


# --- textures

def mix(a, b, t): return [x * (1 - t) + y * t for x, y in zip(a, b)]


def wood_floor(size=512, boards=6):
    grain = [Noise(i, 3, 64) for i in range(boards)]
    tone = [0.35, 0.8, 0.15, 0.6, 0.95, 0.45]

    def pixel(x, y):
        u, v = x / size, y / size
        board = int(v * boards)
        across = v * boards - board
        along = (u + 0.37 * board) % 1
        streak = grain[board](along * 1.0, v * 2) * 0.35 + grain[(board + 1) % boards](along, v) * 0.2
        colour = mix([112, 74, 44], [166, 120, 76], max(0, min(1, tone[board] * 0.6 + 0.2 + streak)))
        gap = min(across, 1 - across) * size / boards < 1.2 or min(along, 1 - along) * size < 1.2
        return [c * (0.45 if gap else 1) for c in colour]
    write_png("textures/floor.png", size, size, pixel)


def wallpaper(size=256):
    paper = Noise(7, 64, 64)

    def pixel(x, y):
        u, v = x / size, y / size
        stripe = 0.5 + 0.5 * math.cos(2 * math.pi * u * 4)
        leaf = abs(math.sin(2 * math.pi * (v * 2 + 0.12 * math.sin(8 * math.pi * u)))) ** 6 * stripe
        colour = mix([196, 203, 190], [171, 184, 166], 0.55 * (stripe > 0.5) + 0.6 * leaf)
        return [c + 3 * paper(u, v) for c in colour]
    write_png("textures/wallpaper.png", size, size, pixel)


def painting(width=384, height=288):
    hills, sky = Noise(3, 5, 5), Noise(11, 9, 7)

    def pixel(x, y):
        u, v = x / width, y / height
        colour = mix([236, 202, 150], [96, 138, 170], v * 1.5 if v < 0.66 else 1)
        colour = mix([244, 236, 214], colour, min(1, max(0, abs(sky(u, v * 2)) * 2.5 + v * 0.3)))
        sun = math.hypot(u - 0.68, (v - 0.3) * height / width)
        if sun < 0.07: colour = [250, 226, 150]
        for i, ridge in enumerate(([138, 150, 140], [84, 112, 92], [46, 70, 56])):
            if v > 0.5 + 0.14 * i + 0.07 * hills(u * (0.6 + 0.3 * i) + 0.3 * i, 0.21 * i): colour = ridge
        return colour
    write_png("textures/painting.png", width, height, pixel)


def rug(size=256):
    wool = Noise(5, 128, 128)

    def pixel(x, y):
        u, v = abs(2 * x / size - 1), abs(2 * y / size - 1)
        edge = max(u, v)
        colour = [150, 58, 48]
        if edge > 0.9: colour = [60, 52, 66]
        elif edge > 0.84: colour = [214, 190, 150]
        elif (u + v) % 0.5 < 0.06: colour = [206, 168, 118]
        elif abs((u - v) % 0.5 - 0.25) < 0.05: colour = [92, 40, 46]
        return [c * (0.92 + 0.12 * wool(x / size, y / size)) for c in colour]
    write_png("textures/rug.png", size, size, pixel)


def garden(width=320, height=256):
    """What one sees through the window: out of focus, and bright."""
    leaves, trees = Noise(21, 24, 20), Noise(22, 7, 5)

    def pixel(x, y):
        u, v = x / width, y / height
        sky = mix([206, 226, 250], [250, 250, 246], v)
        green = mix([126, 160, 88], [196, 214, 128], 0.5 + 0.3 * leaves(u, v) + 0.3 * trees(u * 2, v))
        edge = 0.42 + 0.13 * trees(u, 0.3) + 0.05 * leaves(u, 0.1)
        colour = mix(sky, green, max(0, min(1, (v - edge) * 8 + 0.5)))
        return mix(colour, [176, 206, 120], max(0, min(1, (v - 0.78) * 12)))
    write_png("textures/garden.png", width, height, pixel)


# --- the room

WALL_X, BACK_Y, FRONT_Y, CEILING = 2.2, 2.1, -3.0, 2.6
WINDOW = (-0.55, 1.15, 0.85, 2.2)  # from and to in y, then in z


def wall_with_window():
    x, (y0, y1, z0, z1) = -WALL_X, WINDOW
    part = lambda a, b, c, d: quad((x, a, c), (0, b - a, 0), (0, 0, d - c), ((b - a) / 0.8, (d - c) / 0.8))
    return joined(part(FRONT_Y, y0, 0, CEILING), part(y1, BACK_Y, 0, CEILING), part(y0, y1, 0, z0), part(y0, y1, z1, CEILING))


def window_frame():
    x, (y0, y1, z0, z1) = -WALL_X - 0.08, WINDOW
    middle = (y0 + y1) / 2
    upright = lambda y, w: moved(box(0.07, w, z1 - z0, 0.008), x, y, z0)
    across = lambda z, h: moved(box(0.07, y1 - y0, h, 0.008), x, middle, z)
    return joined(upright(y0 + 0.03, 0.06), upright(y1 - 0.03, 0.06), upright(middle, 0.05), across(z0, 0.06),
                  across(z1 - 0.06, 0.06), across(z0 + 0.85, 0.035), moved(box(0.3, y1 - y0 + 0.12, 0.035, 0.01), -WALL_X, middle, z0 - 0.035))


def reveal():
    """The thickness of the wall around the window."""
    x, (y0, y1, z0, z1) = -WALL_X, WINDOW
    out = (-0.16, 0, 0)
    return joined(quad((x, y0, z0), (0, 0, z1 - z0), out), quad((x, y1, z0), out, (0, 0, z1 - z0)),
                  quad((x, y0, z1), (0, y1 - y0, 0), out), quad((x, y0, z0), out, (0, y1 - y0, 0)))


def curtain(y, width):
    def point(v, u):
        fold = math.sin(u * math.pi * 9 + 0.5 * math.sin(3 * v)) * (0.035 + 0.02 * (1 - v))
        return [-WALL_X + 0.1 + fold, y + width * (u - 0.5) * (1 + 0.06 * (1 - v)), 0.04 + 2.36 * v]
    return grid(12, 90, point)


def tumbler(radius=0.036, height=0.11):
    """A drinking glass: outside up, over the rim, inside down."""
    wall, foot = 0.0022, 0.011
    outside = [(0, 0), (radius * 0.78, 0), (radius * 0.84, 0.002), (radius * 0.86, 0.006)]
    outside += [(radius * (0.86 + 0.14 * t), 0.006 + (height - 0.006) * t) for t in (0.25, 0.5, 0.75, 0.97)]
    rim = [(radius - wall * 0.2, height), (radius - wall * 0.8, height)]
    inside = [(radius * (0.86 + 0.14 * t) - wall, foot + (height - foot) * t) for t in (0.97, 0.75, 0.5, 0.25, 0.06)]
    return lathe(outside + rim + inside + [(radius * 0.8, foot), (0, foot - 0.001)], 64)


def bowl(radius=0.15, height=0.07):
    outside = [(0, 0), (0.05, 0), (0.055, 0.008)] + [(0.055 + (radius - 0.055) * math.sin(t * math.pi / 2), 0.008 + (height - 0.008) * (1 - math.cos(t * math.pi / 2)))
                                                    for t in (0.2, 0.4, 0.6, 0.8, 1)]
    inside = [(r - 0.006, h + 0.003) for r, h in reversed(outside[3:-1])]
    return lathe(outside + [(radius - 0.003, height + 0.003)] + inside + [(0.045, 0.012), (0, 0.012)], 64)


def armchair():
    parts = [moved(box(0.62, 0.6, 0.2, 0.05, 4), 0, 0, 0.14), moved(box(0.56, 0.54, 0.14, 0.06, 4), 0, -0.03, 0.33),
             moved(box(0.66, 0.17, 0.58, 0.07, 4), 0, 0.3, 0.32)]
    for side in (-1, 1): parts.append(moved(box(0.14, 0.66, 0.46, 0.06, 4), side * 0.38, -0.02, 0.14))
    legs = [moved(lathe([(0, 0), (0.014, 0), (0.022, 0.15), (0, 0.15)], 16), x, y) for x in (-0.36, 0.36) for y in (-0.26, 0.28)]
    return joined(*parts), joined(*legs)


def sideboard():
    body = joined(moved(box(1.5, 0.42, 0.58, 0.006), 0, 0, 0.16), moved(box(1.54, 0.45, 0.03, 0.006), 0, 0, 0.74))
    doors = joined(*[moved(box(0.475, 0.02, 0.52, 0.005), x, -0.215, 0.19) for x in (-0.49, 0, 0.49)])
    knobs = joined(*[moved(sphere(0.013, 16), x, -0.24, 0.46) for x in (-0.3, 0.19, 0.3)])
    legs = joined(*[moved(lathe([(0, 0), (0.012, 0), (0.02, 0.16), (0, 0.16)], 16), x, y) for x in (-0.68, 0.68) for y in (-0.15, 0.15)])
    return body, doors, knobs, legs


def make_room():
    s = Scene()
    s.settings(800, 500)
    s.add("CameraDefault", "/camera")
    s.add("RenderView", "/view", transform=look((1.25, -2.75, 1.42), (-0.28, 0.95, 0.86)), fov=1.08)
    s.add("SettingsUnitsInfo", "/units", meters_scale=1)
    s.add("SettingsGI", "/gi", on=True, primary_engine=2, secondary_engine=2, reflect_caustics=False)
    s.add("SettingsDMCGI", "/gi/samples", subdivs=2, depth=3)
    s.add("SettingsImageSampler", "/sampler", type=1, dmc_minSubdivs=4, dmc_maxSubdivs=12, dmc_threshold=0.019)
    s.add("SettingsImageFilter", "/filter", on=True, type=5, size=1.5)
    s.add("SettingsColorMapping", "/colors", type=6, dark_mult=1, bright_mult=0.35, gamma=2.2, subpixel_mapping=True)
    s.add("SettingsEnvironment", "/sky", bg_color=[1, 1.2, 1.5], gi_color=[0, 0, 0], reflect_color=[1, 1.2, 1.5],
          refract_color=[1, 1.2, 1.5])

    wall = s.material("/mtl/wall", diffuse=s.bitmap("/tex/wallpaper", "textures/wallpaper.png"))
    paint = s.material("/mtl/paint", diffuse=[0.82, 0.81, 0.78, 1])
    floor = s.material("/mtl/floor", diffuse=s.bitmap("/tex/floor", "textures/floor.png"), reflect=[0.5, 0.5, 0.5, 1],
                       reflect_glossiness=0.82, fresnel=True, fresnel_ior=1.45, fresnel_ior_lock=False, reflect_subdivs=1)
    lacquer = s.material("/mtl/lacquer", diffuse=[0.07, 0.028, 0.016, 1], reflect=[1, 1, 1, 1], reflect_glossiness=0.96,
                         fresnel=True, fresnel_ior=1.55, fresnel_ior_lock=False, reflect_subdivs=1)
    oak = s.material("/mtl/oak", diffuse=[0.36, 0.22, 0.12, 1], reflect=[0.6, 0.6, 0.6, 1], reflect_glossiness=0.75,
                     fresnel=True, fresnel_ior=1.4, fresnel_ior_lock=False, reflect_subdivs=1)
    brass = s.material("/mtl/brass", diffuse=[0.05, 0.03, 0.01, 1], reflect=[0.88, 0.66, 0.33, 1], reflect_glossiness=0.88, reflect_subdivs=1)
    cloth = s.material("/mtl/cloth", diffuse=[0.11, 0.22, 0.27, 1], roughness=0.5)
    linen = s.material("/mtl/linen", diffuse=[0.78, 0.74, 0.66, 1], roughness=0.3)
    shade = s.material("/mtl/shade", diffuse=[0.8, 0.7, 0.52, 1], self_illumination=[1.5, 0.92, 0.45, 1])
    ceramic = s.material("/mtl/ceramic", diffuse=[0.72, 0.7, 0.66, 1], reflect=[1, 1, 1, 1], reflect_glossiness=0.95,
                         fresnel=True, fresnel_ior=1.5, fresnel_ior_lock=False, reflect_subdivs=1)
    glaze = s.material("/mtl/glaze", diffuse=[0.05, 0.16, 0.24, 1], reflect=[1, 1, 1, 1], fresnel=True, fresnel_ior=1.5,
                       fresnel_ior_lock=False)
    orange = s.material("/mtl/orange", diffuse=[0.83, 0.31, 0.02, 1], reflect=[0.7, 0.7, 0.7, 1], reflect_glossiness=0.7,
                        fresnel=True, fresnel_ior=1.4, fresnel_ior_lock=False, reflect_subdivs=1)
    glass = s.material("/mtl/glass", diffuse=[0, 0, 0, 1], reflect=[1, 1, 1, 1], refract=[0.98, 0.99, 0.985, 1], fresnel=True,
                       refract_ior=1.52, reflect_depth=8, refract_depth=10, refract_affect_shadows=True)
    book = s.material("/mtl/book", diffuse=[0.42, 0.06, 0.05, 1], roughness=0.2)
    pages = s.material("/mtl/pages", diffuse=[0.8, 0.77, 0.68, 1])

    width, depth = 2 * WALL_X, BACK_Y - FRONT_Y
    s.mesh("/room/floor", quad((-WALL_X, FRONT_Y, 0), (width, 0, 0), (0, depth, 0), (2.4, 5.0)), floor)
    s.mesh("/room/ceiling", quad((-WALL_X, BACK_Y, CEILING), (width, 0, 0), (0, -depth, 0)), paint)
    s.mesh("/room/back", quad((-WALL_X, BACK_Y, 0), (width, 0, 0), (0, 0, CEILING), (width / 0.8, CEILING / 0.8)), wall)
    s.mesh("/room/right", quad((WALL_X, BACK_Y, 0), (0, -depth, 0), (0, 0, CEILING), (depth / 0.8, CEILING / 0.8)), wall)
    s.mesh("/room/front", quad((WALL_X, FRONT_Y, 0), (-width, 0, 0), (0, 0, CEILING), (width / 0.8, CEILING / 0.8)), wall)
    s.mesh("/room/left", wall_with_window(), wall)
    s.mesh("/room/trim", joined(
        moved(box(width, 0.02, 0.1, 0.005), 0, BACK_Y - 0.01, 0),
        *[moved(box(0.02, depth, 0.1, 0.005), side * (WALL_X - 0.01), (BACK_Y + FRONT_Y) / 2, 0) for side in (-1, 1)]), paint)
    s.mesh("/room/window", joined(reveal(), window_frame()), paint,
           lights=[])  # the daylight stands so close that only light from the room may reach the window
    s.mesh("/room/curtains", joined(curtain(WINDOW[0] - 0.2, 0.42), curtain(WINDOW[1] + 0.2, 0.42)), linen)
    s.mesh("/rug", moved(box(2.1, 1.5, 0.012, 0.005), 0.1, 0.35, 0), s.material("/mtl/rug", diffuse=s.bitmap("/tex/rug", "textures/rug.png"), roughness=0.6))

    top, foot = 0.72, lathe([(0, 0), (0.27, 0), (0.28, 0.012), (0.26, 0.025), (0.09, 0.045), (0.045, 0.09), (0.034, 0.25), (0.034, 0.5), (0.05, 0.62), (0.13, 0.69), (0, 0.69)])
    board = lathe([(0, 0), (0.56, 0), (0.573, 0.004), (0.58, 0.015), (0.573, 0.026), (0.56, 0.03), (0, 0.03)], 96)
    table = place(0.2, 0.25, 0.012)
    s.mesh("/table", joined(foot, moved(board, z=0.69)), lacquer, table)
    on_table = lambda x, y, turn=0: place(0.2 + x, 0.25 + y, top + 0.0125, turn)
    s.mesh("/table/glass", tumbler(), glass, on_table(-0.16, -0.26))
    s.mesh("/table/glass2", tumbler(), glass, on_table(-0.3, -0.08))
    s.mesh("/table/bowl", bowl(), ceramic, on_table(0.12, 0.08))
    fruits = [(-0.055, -0.03, 0.052), (0.05, -0.045, 0.05), (0.0, 0.055, 0.052), (0.0, -0.005, 0.118)]
    s.mesh("/table/oranges", joined(*[moved(sphere(0.04, 40), x, y, z + 0.006) for x, y, z in fruits]), orange, on_table(0.12, 0.08))
    s.mesh("/table/book", joined(moved(box(0.15, 0.21, 0.003, 0.001), 0, 0, 0), moved(box(0.15, 0.21, 0.003, 0.001), 0, 0, 0.025),
                                 moved(box(0.004, 0.21, 0.028, 0.0015), -0.074, 0, 0)), book, on_table(0.2, -0.3, 24))
    s.mesh("/table/book/pages", moved(box(0.144, 0.202, 0.022), 0.001, 0, 0.003), pages, on_table(0.2, -0.3, 24))

    seat, legs = armchair()
    chair = place(-1.25, 1.1, 0, 38)
    s.mesh("/chair", seat, cloth, chair)
    s.mesh("/chair/legs", legs, oak, chair)
    s.mesh("/chair/cushion", moved(box(0.36, 0.12, 0.34, 0.06, 6), 0.02, 0.14, 0.48), s.material("/mtl/cushion", diffuse=[0.75, 0.45, 0.12, 1], roughness=0.5), chair)

    body, doors, knobs, feet = sideboard()
    board_at = place(1.1, BACK_Y - 0.26, 0)
    s.mesh("/sideboard", joined(body, feet), oak, board_at)
    s.mesh("/sideboard/doors", doors, paint, board_at)
    s.mesh("/sideboard/knobs", knobs, brass, board_at)
    on_board = lambda x: place(1.1 + x, BACK_Y - 0.26, 0.77)
    s.mesh("/vase", lathe([(0, 0), (0.05, 0), (0.058, 0.01), (0.082, 0.09), (0.086, 0.13), (0.07, 0.2), (0.035, 0.26), (0.028, 0.3), (0.04, 0.34), (0.035, 0.34), (0.024, 0.3), (0.03, 0.26), (0, 0.1)], 64), glaze, on_board(-0.45))

    y0, y1, z0, z1 = WINDOW
    middle = (-WALL_X - 0.17, (y0 + y1) / 2, (z0 + z1) / 2)
    daylight = s.add("LightRectangle", "/window/light", transform=look(middle, (0, middle[1], middle[2])), u_size=(y1 - y0) / 2,
          v_size=(z1 - z0) / 2, color=[0.82, 0.92, 1], intensity=12, invisible=True, subdivs=2)

    lamp = on_board(0.42)
    s.mesh("/lamp", lathe([(0, 0), (0.075, 0), (0.08, 0.012), (0.05, 0.03), (0.03, 0.06), (0.06, 0.13), (0.065, 0.17), (0.04, 0.23), (0.014, 0.26), (0.01, 0.34), (0, 0.34)], 48), brass, lamp)
    s.mesh("/lamp/shade", lathe([(0.155, 0.3), (0.157, 0.3), (0.107, 0.52), (0.105, 0.52), (0.155, 0.3)], 64), shade, lamp,
           lights=[daylight])  # its glow is the material's own: the bulb inside would only add noise
    s.add("LightOmni", "/lamp/light", transform={**lamp, "offset": [lamp["offset"][0], lamp["offset"][1], lamp["offset"][2] + 0.41]},
          color=[1, 0.62, 0.32], intensity=0.55, shadowRadius=0.03, shadowSubdivs=1)

    s.mesh("/painting/frame", joined(moved(box(0.98, 0.035, 0.04, 0.008), 0, 0, -0.04), moved(box(0.98, 0.035, 0.04, 0.008), 0, 0, 0.68),
                                     moved(box(0.04, 0.035, 0.7, 0.008), -0.47, 0, -0.01), moved(box(0.04, 0.035, 0.7, 0.008), 0.47, 0, -0.01)), brass, place(0.15, BACK_Y - 0.018, 1.22))
    s.mesh("/painting", quad((-0.46, 0, 0), (0.92, 0, 0), (0, 0, 0.69)), s.material("/mtl/painting", diffuse=s.bitmap("/tex/painting", "textures/painting.png")),
           place(0.15, BACK_Y - 0.012, 1.22))
    outside = s.material("/mtl/garden", diffuse=[0, 0, 0, 1], self_illumination=s.bitmap("/tex/garden", "textures/garden.png"),
                         self_illumination_gi=False)
    s.mesh("/garden", quad((-7, -6, -1.2), (0, 27, 0), (0, 0, 6.5), (3, 1)), outside, lights=[])
    s.write("room.klscene")


# --- one thing each

def stage(s, width=800, height=450, samples=8, eye=(0, -5.2, 2.0), target=(0, 0, 0.42), fov=0.75):
    """Camera, settings and a floor that bends up into a wall."""
    s.settings(width, height)
    s.add("CameraDefault", "/camera")
    s.add("RenderView", "/view", transform=look(eye, target), fov=fov)
    s.add("SettingsUnitsInfo", "/units", meters_scale=1)
    s.add("SettingsGI", "/gi", on=True, primary_engine=2, secondary_engine=2)
    s.add("SettingsDMCGI", "/gi/samples", subdivs=1, depth=2)
    s.add("SettingsImageSampler", "/sampler", type=0, fixed_subdivs=samples)
    s.add("SettingsImageFilter", "/filter", on=True, type=5, size=1.5)
    s.add("SettingsColorMapping", "/colors", type=6, bright_mult=0.5, gamma=2.2, subpixel_mapping=True)

    def bend(v, u):
        turn = max(0, min(1, (v - 0.6) / 0.15)) * math.pi / 2
        y = -4 + min(v, 0.6) * 10 + 1.2 * math.sin(turn)
        return [12 * (u - 0.5), y, 1.2 * (1 - math.cos(turn)) + max(0, v - 0.75) * 16]
    return grid(60, 2, bend)


def make_spheres():
    s = Scene()
    floor = stage(s, eye=(0.1, -6.0, 2.3), target=(0.06, 0, 0.3), fov=0.72)
    checker = s.add("TexChecker", "/tex/checker", white_color=[0.62, 0.62, 0.6, 1], black_color=[0.3, 0.31, 0.34, 1],
                    uvwgen=s.add("UVWGenChannel", "/tex/checker/uvw", uvw_channel=1, uvw_transform={"matrix": [24, 0, 0, 0, 20, 0, 0, 0, 1], "offset": [0, 0, 0]}))
    s.mesh("/floor", floor, s.material("/mtl/floor", diffuse=checker))
    s.add("LightDome", "/sky", color=[0.8, 0.9, 1], intensity=0.5, invisible=True, subdivs=1)
    s.add("LightRectangle", "/softbox", transform=look((-2.6, -1.8, 3.4), (0, 0, 0.3)), u_size=0.9, v_size=0.9, color=[1, 0.94, 0.85],
          intensity=16, subdivs=1)
    plastic = dict(reflect=[1, 1, 1, 1], fresnel=True, fresnel_ior=1.5, fresnel_ior_lock=False, reflect_subdivs=1)
    glass = dict(diffuse=[0, 0, 0, 1], reflect=[1, 1, 1, 1], fresnel=True, refract=[1, 1, 1, 1], refract_ior=1.5, reflect_depth=8,
                 refract_depth=8, refract_affect_shadows=True, refract_subdivs=1, reflect_subdivs=1)
    looks = [
        ("chalk", dict(diffuse=[0.75, 0.36, 0.24, 1], roughness=0.8)),
        ("plastic", dict(diffuse=[0.05, 0.2, 0.5, 1], **plastic)),
        ("satin", dict(diffuse=[0.1, 0.35, 0.14, 1], **plastic, reflect_glossiness=0.72)),
        ("mirror", dict(diffuse=[0, 0, 0, 1], reflect=[0.92, 0.92, 0.92, 1])),
        ("gold", dict(diffuse=[0.06, 0.03, 0.01, 1], reflect=[0.95, 0.68, 0.3, 1], reflect_glossiness=0.82, reflect_subdivs=1)),
        ("glass", glass),
        ("frosted", dict(glass, refract_glossiness=0.85)),
        ("amber", dict(glass, fog_color=[0.93, 0.62, 0.2], fog_mult=0.05)),
    ]
    ball = s.shape("/ball", sphere(0.4, 96))
    for i, (name, params) in enumerate(looks):
        x, y = (i % 4 - 1.5) * 1.0, 0.55 - (i // 4) * 1.15
        s.mesh("/" + name, ball, s.material("/mtl/" + name, **params), place(x + 0.12 * (i // 4), y, 0.4))
    s.write("spheres.klscene")


def make_lights():
    s = Scene()
    s.mesh("/floor", stage(s, eye=(0, -5.9, 1.7), target=(0, 0.2, 1.05)), s.material("/mtl/floor", diffuse=[0.7, 0.7, 0.7, 1]))
    s.add("LightAmbient", "/ambient", color=[0.012, 0.014, 0.02], ambient_shade=0)
    white = s.material("/mtl/white", diffuse=[0.75, 0.75, 0.75, 1])
    for i, x in enumerate((-1.5, 0, 1.5)):
        s.mesh(f"/block{i}", box(0.34, 0.34, 0.8, 0.03, 4), white, place(x, 0.2, 0, 25))
    s.add("LightOmni", "/point", transform=place(-1.95, -0.5, 1.1), color=[1, 0.45, 0.2], intensity=1.3, shadowRadius=0)
    s.add("LightOmni", "/bulb", transform=place(-0.45, -0.5, 1.1), color=[0.4, 1, 0.5], intensity=0.9, shadowRadius=0.12, shadowSubdivs=1)
    s.add("LightRectangle", "/panel", transform=look((1.0, -0.75, 1.3), (1.5, 0.2, 0.4)), u_size=0.35, v_size=0.2, color=[0.35, 0.55, 1],
          intensity=9, invisible=True, subdivs=1)
    s.add("LightSphere", "/globe", transform=place(0.75, 1.3, 0.12), radius=0.12, color=[1, 0.85, 0.6], intensity=9, subdivs=1)

    # On the wall: barn doors, a slide from a projector, and a penumbra.
    on_wall = lambda x: look((x, 0.2, 3.2), (x, 3.2, 1.95))
    s.add("LightSpot", "/doors", transform=on_wall(-2.2), color=[1, 0.9, 0.7], intensity=9, coneAngle=0.44, penumbraAngle=0.01,
          barnDoor=True, barnDoorLeft=0.25, barnDoorRight=0.14, barnDoorTop=0.12, barnDoorBottom=0.12)
    slide = s.add("TexChecker", "/projector/slide", uvwgen={"plugin": "/projector"}, white_color=[1, 0.8, 0.2, 1], black_color=[0.1, 0.25, 1, 1])
    s.add("LightSpotMax", "/projector", transform=on_wall(0), intensity=0.9, fallsize=0.38, hotspot=0.35, shape_type=1, rect_aspect=1.5,
          projector_map=slide)
    s.add("LightSpot", "/penumbra", transform=on_wall(2.2), color=[1, 0.5, 0.6], intensity=9, coneAngle=0.2, penumbraAngle=0.12, falloffType=1)
    s.write("lights.klscene")


def make_motion():
    s = Scene()
    s.mesh("/floor", stage(s, samples=10, eye=(0, -5.2, 1.5), target=(0, 0, 0.8)), s.material("/mtl/floor", diffuse=[0.6, 0.62, 0.64, 1]))
    s.add("SettingsMotionBlur", "/shutter", on=True, duration=1, interval_center=0.5, geom_samples=9)
    s.add("LightDome", "/sky", color=[0.8, 0.9, 1], intensity=0.6, invisible=True, subdivs=1)
    s.add("LightRectangle", "/softbox", transform=look((-2, -2.4, 3.2), (0, 0, 0.5)), u_size=0.6, v_size=0.6, color=[1, 0.95, 0.88], intensity=22, subdivs=1)
    red, blue = s.material("/mtl/red", diffuse=[0.72, 0.08, 0.05, 1]), s.material("/mtl/blue", diffuse=[0.06, 0.2, 0.55, 1])
    moving = lambda at: {"keys": [[i / 8, at(i / 8)] for i in range(9)]}
    s.mesh("/still", sphere(0.33, 64), red, place(-1.75, 0, 0.33))
    s.mesh("/thrown", sphere(0.33, 64), red, moving(lambda t: place(-0.75 + 0.75 * t, 0, 0.75 + 1.6 * t - 1.9 * t * t)), nsamples=9)
    wing = box(1.3, 0.14, 0.03, 0.01)

    def spin(t):
        c, d = math.cos(0.2 + 0.7 * t), math.sin(0.2 + 0.7 * t)
        return {"matrix": [c, 0, d, 0, 1, 0, -d, 0, c], "offset": [1.35, 0, 0.95]}
    s.mesh("/fan", joined(wing, moved(wing, turn=0), moved(box(0.16, 0.2, 0.16, 0.03), 0, 0, -0.06)), blue, moving(spin), nsamples=9)
    s.mesh("/fan/post", lathe([(0, 0), (0.25, 0), (0.25, 0.02), (0.03, 0.05), (0.03, 0.95), (0, 0.95)], 32), s.material("/mtl/grey", diffuse=[0.2, 0.2, 0.2, 1]),
           place(1.35, 0.18, 0))
    s.write("motion.klscene")


def cobbles():
    """Heights: each stone rises from the joints, which lie halfway between random centres."""
    size, count, rng = 384, 6, random.Random(5)
    centres = [[(rng.uniform(0.15, 0.85), rng.uniform(0.15, 0.85), rng.uniform(0.75, 1)) for _ in range(count)] for _ in range(count)]
    lumps, grain = Noise(8, 20, 20), Noise(9, 70, 70)

    def pixel(x, y):
        u, v = x / size, y / size
        near = []
        for j in range(int(v * count) - 2, int(v * count) + 3):
            for i in range(int(u * count) - 2, int(u * count) + 3):
                du, dv, top = centres[j % count][i % count]
                near.append((math.hypot(i + du - u * count, j + dv - v * count), top))
        own, top = min(near)
        joint = -math.log(sum(math.exp(-9 * (d - own)) for d, _ in sorted(near)[1:])) / 9
        height = top * (1 - math.exp(-7 * max(joint - 0.03, 0)))
        return [20 + 215 * height + 9 * lumps(u, v) + 2.5 * grain(u, v)] * 3
    write_png("textures/cobbles.png", size, size, pixel)


def make_stone():
    s = Scene()
    stage(s, eye=(0.3, -3.6, 1.55), target=(0.05, 0, 0.42), fov=0.72)
    s.add("SettingsRaycaster", "/rays", dynMemLimit=1500)
    s.add("LightDome", "/sky", color=[0.7, 0.82, 1], intensity=0.45, subdivs=1)
    s.add("LightRectangle", "/sun", transform=look((-9, -3.5, 6), (0, 0, 0)), u_size=0.5, v_size=0.5, color=[1, 0.88, 0.7], intensity=900, subdivs=1)
    heights = s.add("TexBitmap", "/tex/cobbles", bitmap=s.add("BitmapBuffer", "/tex/cobbles/buffer", file="textures/cobbles.png", color_space=0),
                    uvwgen=s.add("UVWGenChannel", "/tex/cobbles/uvw", uvw_channel=1))
    stone = s.material("/mtl/stone", diffuse=s.add("TexBitmap", "/tex/stone", bitmap={"plugin": "/tex/cobbles/buffer"},
                                                   uvwgen={"plugin": "/tex/cobbles/uvw"}, color_mult=[0.46, 0.41, 0.36, 1]))
    street = s.shape("/street/flat", quad((-15, -4, 0), (30, 0, 0), (0, 30, 0), repeat=(20, 20)))
    s.mesh("/street", s.add("GeomDisplacedMesh", "/street/mesh", mesh=street, displacement_tex_color=heights, displacement_amount=0.07,
                            displacement_shift=-0.06, keep_continuity=True), stone)

    # A post with a map of heights, which costs no triangles.
    post = lathe([(0.24, 0.1 * i) for i in range(9)], 24)
    post["uvs"] = [[2 * u, v, 0] for u, v, _ in post["uvs"]]
    s.mesh("/post", s.add("GeomDisplacedMesh", "/post/mesh", mesh=s.shape("/post/tube", post), displacement_tex_color=heights,
                          displacement_amount=0.04, displace_2d=True, map_channel=1, resolution=385), stone, place(1.1, 0.7, -0.06))
    s.mesh("/post/cap", box(0.62, 0.62, 0.07, 0.015), s.material("/mtl/slab", diffuse=[0.4, 0.37, 0.33, 1]), place(1.1, 0.7, 0.73, 20))

    # A dog of a few cubes, as they are and smoothed.
    legs = {(x, y, z) for x in (0, 4) for y in (0, 2) for z in (0, 1)}
    body = {(x, y, z) for x in range(5) for y in range(3) for z in (2, 3)}
    head = {(4, 1, 4), (4, 1, 5), (4, 0, 6), (4, 1, 6), (4, 2, 6), (5, 1, 6), (6, 1, 6), (4, 0, 7), (4, 2, 7), (-1, 1, 3), (-2, 1, 3), (-2, 1, 4)}
    dog = s.quads("/dog/cage", cage(legs | body | head, 0.13))
    s.mesh("/blocks", dog, s.material("/mtl/chalk", diffuse=[0.6, 0.62, 0.65, 1]), place(-1.25, 0.75, 0, -30, 0.7))
    glaze = s.material("/mtl/glaze", diffuse=[0.55, 0.06, 0.03, 1], reflect=[1, 1, 1, 1], fresnel=True, fresnel_ior=1.6,
                       fresnel_ior_lock=False, reflect_subdivs=1)
    s.mesh("/dog", s.add("GeomStaticSmoothedMesh", "/dog/mesh", mesh=dog, classic_catmark=1), glaze, place(-0.45, -0.2, -0.03, -30))
    s.write("stone.klscene")


def make_lamp():
    """A street lamp in fog, on a ground without end, seen through an aperture of six blades."""
    s = Scene()
    stage(s, samples=4, eye=(0, -9, 1.5), target=(0, 0, 2), fov=0.95)
    s.plugins = [plugin for plugin in s.plugins if plugin["type"] != "SettingsGI"]
    s.mesh("/ground", s.add("GeomPlane", "/ground/plane"), s.material("/mtl/asphalt", diffuse=[0.2, 0.2, 0.21, 1]))
    fog = s.add("VolumeScatterFog", "/fog", color_mult=0.06, environment_fog=True, scatter_direction=0.5, subdivs=4, thickness=14)
    s.add("SettingsEnvironment", "/night", environment_volume=[fog])
    s.add("LightAmbient", "/town", color=[0.012, 0.018, 0.04], ambient_shade=0)
    iron = s.material("/mtl/iron", diffuse=[0.1, 0.11, 0.1, 1])
    s.mesh("/post", joined(lathe([(0.09, 0), (0.05, 0.9), (0.035, 3.8)], 16), moved(box(1.2, 0.06, 0.06), 0.55, 0, 3.75)), iron, place(-1.6, 0, 0))
    s.mesh("/bulb", sphere(0.035, 24), s.material("/mtl/bulb", diffuse=[0, 0, 0, 1], self_illumination=[900, 720, 450, 1],
                                                  self_illumination_gi=False), place(-0.5, 0, 3.71))
    s.add("LightSpot", "/lamp", transform=place(-0.5, 0, 3.66), color=[1, 0.8, 0.5], intensity=40, coneAngle=0.95, penumbraAngle=0.06)
    s.mesh("/sign", moved(box(1.3, 0.4, 0.04), 0.65, 0, 0), iron, place(-1.6, 0, 2.2))
    s.add("EffectLens", "/lens", bloomOn=True, bloomWeight=8, glareOn=True, glareType=1, glareSize=60, glareWeight=40, glareFNumber=2,
          glareCamRotation=12, glareDiffractionOn=True)
    s.add("SettingsKFBChannels", "/channels", channel_names=["Lighting", "Atmosphere", "Self-illumination", "Shadow", "ZDepth"])
    s.write("lamp.klscene")


if __name__ == "__main__":
    wood_floor()
    wallpaper()
    painting()
    rug()
    garden()
    cobbles()
    make_room()
    make_spheres()
    make_lights()
    make_motion()
    make_stone()
    make_lamp()
