"""Where an asset does not fit the plug-in of its name, or there is none: what is made in its place."""
import dataclasses
import math
import os
import struct

from PyKelo import KUtils

from Orlith.assets.text import AColor, Asset, Color, Reference

NONE = object()  # a reference that is set to nothing; one that is left out may be inherited
SKY_DOME = Reference("/SettingsEnvironment/dome")
WHITE, BLACK = Color(1, 1, 1), Color(0, 0, 0)
SUN_RADIUS = 0.0047  # radians, as seen from here
SKY = Color(0.3, 0.42, 0.6)
WHOLE_TILES = 3600  # the size of most patterns divides this

# Written as parameters, but declared by no plug-in.
_UNDECLARED = {
    "SettingsGI": ["save_maps_per_frame"],
    "SettingsLightCache": ["min_paths_per_sample", "adaptive_dirs_only"],
    "SettingsOptions": ["show_progress_window", "batch_render"],
    "SettingsOutput": ["img_imageAspect", "img_pixelAspectLocked"],
}
# Textures that say how much, how high or how dense, not what colour.
_WEIGHTS = {"transparency_tex", "glossiness_tex", "hilightGlossiness_tex", "reflectionGlossiness_tex", "ior_texture",
            "fresnel_ior_tex", "refract_ior_tex", "alpha_tex", "bump_tex", "displace_tex", "distortTex", "opacityTex",
            "lineWidthTex"}
# Where files are written is for the script that renders to say, not for the stored settings.
_OUTPUT_FILES = ["img_file", "img_rawFile", "auto_save", "auto_save_file"]


@dataclasses.dataclass
class Options:
    """What the render options say about the rest of the scene."""

    fov: float = None  # radians, in place of the modeller's
    focus_on_target: str = None  # url of the depth of field that focuses on the camera's target
    material_color: Color = None  # of every object, in place of its own material
    color_gamma: float = 1
    is_progressive: bool = False  # such renders always map the background
    maps_background: bool = True  # as all else; if not, its colours show as they are
    bitmap_gamma: float = None
    default_lights: bool = True
    lights_are_whole: bool = True  # they cast shadows, and their direct light is shown
    gi: float = 0  # how much of the light from all around arrives
    gi_environment: bool = False
    distributed: bool = False


def corrected(color, gamma):
    """As a user has picked it on a screen of this gamma."""
    r, g, b, *alpha = color
    return type(color)(*(max(part, 0) ** gamma for part in (r, g, b)), *alpha)


def _shown_by(asset):
    """The urls of the assets that it refers to, but for the weights."""
    return [value for name, value in asset.values.items() if isinstance(value, Reference) and name not in _WEIGHTS]


def _with_all_inside(assets, urls):
    found = set()
    while urls:
        if (url := urls.pop()) in assets and url not in found:
            found.add(url)
            urls += _shown_by(assets[url])
    return found


def _pick(values, *names, **renamed):
    """Those that are there; new_name="old_name"."""
    old_names = dict(zip(names, names)) | renamed
    return {new: values[old] for new, old in old_names.items() if old in values}


def _may_exist(path):
    """The renderer alone knows the files of a name with a placeholder, such as <UDIM> or $U."""
    return os.path.isfile(path) or "<" in path or "$" in path


def _has_float_pixels(path):
    extension = os.path.splitext(path)[1].lower()
    if extension not in (".tif", ".tiff"):
        return extension in (".exr", ".hdr", ".klimg")
    sample_format, floats = 339, 3
    try:
        with open(path, "rb") as file:
            order = "<" if file.read(4).startswith(b"II") else ">"

            def read(layout):
                return struct.unpack(order + layout, file.read(struct.calcsize(order + layout)))

            file.seek(*read("I"))
            for tag, _, count, field in [read("HHI4s") for _ in range(*read("H"))]:
                if tag == sample_format:
                    if count > 2:  # the values do not fit into the field, which holds their place in the file
                        file.seek(*struct.unpack(order + "I", field))
                        field = file.read(2)
                    return struct.unpack_from(order + "H", field) == (floats,)
    except (OSError, struct.error):
        pass  # the renderer will report the file
    return False


class Translation:
    """Of one text. A method that is named after an asset type changes the asset, and may answer with the url of
    another that takes its place. An asset that is left without a type makes no plug-in."""

    def __init__(self, stored_assets, options, warn, suns_shine, origins=None):
        self.stored, self.options, self.warn, self.suns_shine = stored_assets, options, warn, suns_shine
        # The points of the model from which the renderer counts places in the world, and in the object.
        self.world_origin, self.object_origin = origins or [(0, 0, 0)] * 2
        self.added = {}  # the translation's own assets, which no text names, by their urls
        users = [asset for asset in stored_assets.values() if asset.category not in ("texture", "bitmap", "uvw")]
        self._shown = _with_all_inside(stored_assets, [url for user in users for url in _shown_by(user)])
        self._layers_colors = _with_all_inside(
            stored_assets, [user.values.get("color_tex") for user in users if user.category == "BRDF"])

    def translate(self, stored):
        """An asset of a type that the renderer may know, a Reference, or None."""
        dropped = _UNDECLARED.get(stored.type, []) + (_OUTPUT_FILES if stored.category == "settings" else [])
        values = {name: value for name, value in stored.values.items() if name not in dropped}
        asset = dataclasses.replace(stored, values=values)
        for name, value in values.items():
            is_layers = stored.url in self._layers_colors or (stored.category, name) == ("BRDF", "color")
            if is_layers and isinstance(value, (Color, AColor)):
                values[name] = corrected(value, self.options.color_gamma)
            if name in _WEIGHTS and self._lacks_image(value):
                values[name] = Reference()
        rule = getattr(self, f"_{asset.type}", None) if asset.type.isalnum() else None
        replacement = rule(asset, values) if rule else None
        if replacement is not None:
            return replacement
        return asset if asset.type else None

    def _lacks_image(self, texture):
        """Such a texture is grey. As a mask that would be half a hole, and as a height half of the displacement."""
        inside = [self.stored[url] for url in _with_all_inside(self.stored, [texture])]
        return any(part.type == "BitmapBuffer" and not _may_exist(part.values.get("file", "")) for part in inside)

    # --- settings

    def _SettingsCamera(self, asset, values):
        if asset.user.get("override_fov") and "fov" in values:
            self.options.fov = math.radians(values["fov"])
        values["fov"] = -1.0  # leaves the field of view to RenderView

    def _CameraPhysical(self, asset, values):
        asset.type = None
        if not values.get("on"):
            return
        self.warn("the physical camera gives only its field of view: no exposure, no lens effects")
        length = values.get("focal_length", 0) * values.get("zoom_factor", 1)
        if asset.user.get("override_focal_length") and length > 0:
            self.options.fov = 2 * math.atan(values.get("film_width", 36) / (2 * length))

    def _SettingsCameraDof(self, asset, values):
        if not asset.user.get("override_focal_dist"):
            self.options.focus_on_target = asset.url

    def _SettingsOutput(self, asset, values):
        width, height = values.get("img_width", 640), values.get("img_height", 480)
        if min(width, height) < 1:
            self.warn(f"a picture cannot be {width} x {height} pixels: it is rendered at 640 x 480")
            width, height = 640, 480
        values.update(img_width=width, img_height=height)
        values.update(rgn_left=0.0, rgn_top=0.0, rgn_width=float(width), rgn_height=float(height), bmp_width=width,
                      bmp_height=height, r_left=0, r_top=0, r_width=width, r_height=height)

    def _SettingsEnvironment(self, asset, values):
        for kind in "bg", "gi", "reflect", "refract":
            if f"{kind}_mult" in values:
                values[f"{kind}_tex_mult"] = values.pop(f"{kind}_mult")
            values[f"{kind}_tex"] = values.get(f"{kind}_tex") or NONE
        if not self.options.maps_background:
            self._show_background_unmapped(asset, values)
        for name in ["reflect_color", "refract_color"] + ["bg_color"] * self.options.maps_background:
            if name in values:
                values[name] = corrected(values[name], self.options.color_gamma)
        self.options.gi_environment = values.get("use_gi", True)
        inside = [self.stored[url] for url in _with_all_inside(self.stored, [values["gi_tex"]])]
        may_hold_sun = any(_has_float_pixels(part.values.get("file", "")) for part in inside)
        lies_around = any(part.type == "UVWGenEnvironment" for part in inside)
        if (self.options.gi and self.options.gi_environment and self.options.lights_are_whole
                and may_hold_sun and lies_around):
            self._light_by_dome(values)

    def _light_by_dome(self, values):
        """Diffuse rays find a small sun in an image by chance. The samples of a light go where it is bright. The
        environment stays for rays that come by mirrors: they pass the dome."""
        self.added[SKY_DOME] = Asset(SKY_DOME, "LightDome", "light", {
            "use_dome_tex": True, "dome_tex": values["gi_tex"], "dome_spherical": True, "invisible": True,
            "affectSpecular": False, "affectReflections": False,
            "intensity": values.get("gi_tex_mult", 1) * self.options.gi})

    def _show_background_unmapped(self, asset, values):
        """The camera sees it in the colours of its file. What mirrors and glass show of it is mapped with them."""
        for kind in "reflect", "refract":
            if not values.get(f"use_{kind}"):
                background = {f"{kind}_{part}": f"bg_{part}" for part in ("color", "tex", "tex_mult")}
                values |= {f"use_{kind}": values.get("use_bg", True)} | _pick(values, **background)
        inside = _with_all_inside(self.stored, [values["bg_tex"]])
        if any(self._is_picked_image(self.stored[url]) for url in inside):
            power, shown = 5, Reference(f"{asset.url}/unmapped")
            self.added[shown] = Asset(shown, "TexAColorOp", "texture", {
                "color_a": values["bg_tex"], "mult_b": self.options.bitmap_gamma, "mode": power})
            values["bg_tex"] = shown

    def _SettingsGI(self, asset, values):
        self.options.gi = values.get("on", False) * values.get("primary_multiplier", 1.0)

    def _SettingsOptions(self, asset, values):
        self.options.default_lights = values.get("light_doDefaultLights", True)
        self.options.lights_are_whole = values.get("light_doShadows", True) and not values.get("light_onlyGI")
        color = values.pop("mtl_override_color", WHITE)
        self.options.material_color = color if values.get("mtl_override_on") else None

    def _SettingsRenderChannels(self, asset, values):
        asset.type = "SettingsKFBChannels"

    def _SettingsColorMapping(self, asset, values):
        self.options.maps_background = values.get("affect_background", True) or self.options.is_progressive
        gamma = asset.user.get("input_gamma", 0)
        if gamma > 0 and asset.user.get("gamma_correct_rgb"):
            self.options.color_gamma = gamma
        if gamma > 0 and asset.user.get("gamma_correct_ldr_textures"):
            self.options.bitmap_gamma = 1 / gamma

    def _SettingsDR(self, asset, values):
        asset.type = None
        self.options.distributed = values.get("on", False)
        if self.options.distributed and not os.environ.get("KELO_DR_HOSTS"):
            self.warn("the options ask for render servers, but KELO_DR_HOSTS names none")

    # --- layers and textures

    def _BRDFLight(self, asset, values):
        asset.values = _pick(values, "doubleSided") | {"colorMultiplier": values.get("intensity", 1.0)}
        for name, plain in ("color", WHITE), ("transparency", BLACK):
            if values.get(f"{name}_tex"):
                asset.values[name] = self._over(values.get(name, plain), values[f"{name}_tex"],
                                                values.get(f"{name}_tex_mult", 1), f"{asset.url}/{name}_over")
            else:
                asset.values |= _pick(values, name)

    def outshines_paper(self, url):
        """Whether this layer is a lamp. A screen is no brighter than lit paper."""
        values = self.stored[url].values
        inside = _with_all_inside(self.stored, [values.get("color_tex")])
        images = [self.stored[part].values.get("file", "") for part in inside]
        brightest = values.get("color_tex_mult", 1) if values.get("color_tex") else max(values.get("color", WHITE))
        return any(map(_has_float_pixels, images)) or values.get("intensity", 1) * brightest > 1

    def _over(self, color, texture, multiplier, url):
        """What other layers make of a plain colour, a texture over it, and the texture's multiplier."""
        scaled = Reference(f"{url}/scaled")
        self.added[scaled] = Asset(scaled, "TexAColorOp", "texture", {"color_a": texture, "mult_a": float(multiplier)})
        self.added[url] = Asset(url, "TexBlend", "texture", {"color_a": AColor(*color, 1), "color_b": scaled,
                                                             "blend_amount": 1.0, "composite": True})
        return Reference(url)

    def _BRDFReflection(self, asset, values):
        if "reflectionGlossiness" not in values:  # a layer without a glossiness is a mirror
            values |= {"reflectionGlossiness": 1.0, "hilightGlossiness": 1.0, "back_side": True}

    def _BRDFRefraction(self, asset, values):
        if "ior_texture" in values:
            values["ior_tex"] = values.pop("ior_texture")

    def _BitmapBuffer(self, asset, values):
        if self._is_picked_image(asset):
            values["gamma"] = self.options.bitmap_gamma

    def _is_picked_image(self, asset):
        """Whether its colours were chosen on a screen, and have to be made linear."""
        return (asset.type == "BitmapBuffer" and self.options.bitmap_gamma and asset.url in self._shown
                and asset.values.get("gamma", 1) == 1 and not _has_float_pixels(asset.values.get("file", "")))

    def _TexRamp(self, asset, values):
        if values.get("u_wave") or values.get("v_wave"):
            self.warn("a ramp texture shows its one colour, without its waves")
        return values.get("colors", Reference())

    def _TexSky(self, asset, values):
        self.warn("a plain blue stands in for the sky")
        sun = self.stored.get(values.get("sun"))
        brightness = sun.values.get("intensity_multiplier", 1) if sun else 1
        asset.type = "TexAColor"
        asset.values = {"texture": AColor(*(part * brightness for part in SKY), 1)}

    def _UVWGenPlanarWorld(self, asset, values):
        self._keep_in_place(values, self.world_origin)

    def _UVWGenObject(self, asset, values):
        self._keep_in_place(values, self.object_origin)

    def _keep_in_place(self, values, origin):
        """Places that count from this origin keep their part of the pattern, though it may come from another tile:
        large coordinates would blur it in single precision."""
        placement = values.get("uvw_transform")
        if placement and any(origin):
            offset = [getattr(placement.offs, part)
                      + sum(getattr(axis, part) * way for axis, way in zip(placement.m.f, origin)) for part in "xyz"]
            offset = KUtils.Vector(*(math.remainder(part, WHOLE_TILES) for part in offset))
            values["uvw_transform"] = KUtils.Transform(placement.m, offset)

    # --- lights

    def _LightSpot(self, asset, values):
        for side in "Left", "Right", "Top", "Bottom":  # in degrees, unlike its other angles
            if f"barnDoor{side}" in values:
                values[f"barnDoor{side}"] = math.radians(values[f"barnDoor{side}"])

    def _SunLight(self, asset, values):
        asset.type = "MayaLightDirect" if self.suns_shine else None
        if self.suns_shine:
            self.warn("a white directional light stands in for the sun")
        asset.values = _pick(values, "transform", "enabled", "shadows", "shadowBias", intensity="intensity_multiplier",
                             shadowSubdivs="shadow_subdivs")
        asset.values |= {"color": WHITE, "shadowRadius": SUN_RADIUS * values.get("size_multiplier", 1)}

    def _LightIES(self, asset, values):
        self.warn("a point light without a profile stands in for an IES light")
        color = (part * passed for part, passed in zip(values.get("color", WHITE), values.get("filter_color", WHITE)))
        asset.type = "LightOmni"
        asset.values = _pick(values, "transform", "intensity", "enabled", "shadows", "shadowColor", "shadowBias",
                             "cutoffThreshold", "photonSubdivs", "causticSubdivs", "affectDiffuse", "affectSpecular",
                             shadowSubdivs="shadow_subdivs")
        asset.values |= {"color": Color(*color), "decay": 2.0}
