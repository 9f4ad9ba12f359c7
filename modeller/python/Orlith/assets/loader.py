"""Makes the plug-ins of one scene in a renderer."""
import itertools

import PyKelo
from PyKelo import KUtils

from Orlith.assets.text import AColor, Asset, AssetError, Color, File, Reference, parse
from Orlith.assets.translation import NONE, SKY_DOME, Options, Translation, corrected
from Orlith.orlutils import FileFinder

GREY = Color(0.5, 0.5, 0.5)

# Parts that a material needs to be seen: where one is missing, grey takes its place. Mtl2Sided shows its
# front on both sides if it has no back.
_NEEDED = {"MtlSkp2Sided": ("front", "back"), "Mtl2Sided": ("front",), "MtlAngleBlend": ("mtl_one", "mtl_two"),
           "MtlToon": ("base_mtl",)}

_PARAMETER_TYPES = [
    (int, KUtils.DefIntParam),
    (float, KUtils.DefRealParam),
    (str, KUtils.DefStringParam),
    (Color, lambda name, color: KUtils.DefColorParam(name, KUtils.Color(*color))),
    (AColor, lambda name, color: KUtils.DefAColorParam(name, KUtils.AColor(*color))),
    (KUtils.Vector, KUtils.DefVectorParam),
    (KUtils.Matrix, KUtils.DefMatrixParam),
    (KUtils.Transform, KUtils.DefTransformParam),
]
_LIST_KINDS = [(int, "integer"), (float, "float"), (str, "string"), (KUtils.KeloPlugin, "plugin")]


def _parameter(name, value):
    if isinstance(value, list):
        kind = next(kind for type_, kind in _LIST_KINDS if all(isinstance(item, type_) for item in value))
        table = PyKelo.createListForType(kind, len(value))
        for index, item in enumerate(value):
            table[index] = item
        return PyKelo.createListParam(name, kind, table)
    make = next((make for type_, make in _PARAMETER_TYPES if isinstance(value, type_)), KUtils.DefPluginParam)
    return make(name, None if value is NONE else value)


def _paint(layer, coat, textures, names):
    """Gives the layer these parameters of the coat. A mask goes on cutting it out, and so does the alpha of its picture
    until a new picture comes. Returns the textures that this takes."""
    stored, paint = layer.values, {name: coat.values.get(name, Reference()) for name in names}
    picture, mask = stored.get("color_tex"), stored.get("transparency_tex")
    transparency = coat.values["transparency"]
    opacity = 1 - transparency.r
    product, total = 2, 3  # modes of TexAColorOp; a total has the alpha of color_a
    made = []

    def combine(**values):
        made.append(Asset(f"{layer.url}/paint{len(made)}", "TexAColorOp", "texture", values))
        return Reference(made[-1].url)

    if picture and stored.get("use_color_tex_alpha_as_transparency"):
        if not paint.get("color_tex"):
            if "color" in paint:
                picture = combine(mode=total, color_a=picture, mult_a=0.0, color_b=AColor(*paint["color"], 1))
            if "transparency" in paint:
                picture = combine(mode=product, color_a=picture, color_b=AColor(1, 1, 1, opacity))
            paint |= {"color_tex": picture, "use_color_tex_alpha_as_transparency": True}
    elif mask:
        if paint.get("color_tex"):  # without its alpha, which would take the place of the mask
            whole = next(texture.url for texture in textures if texture.type == "TexBitmap")
            paint |= {"color_tex": Reference(whole), "use_color_tex_alpha_as_transparency": False}
        if "transparency" in paint:
            passing = opacity * stored.get("transparency_tex_mult", 1)
            mask = combine(mode=total, color_a=mask, mult_a=passing, color_b=AColor(*transparency, 1))
            paint |= {"transparency_tex": mask, "transparency_tex_mult": 1.0}
    layer.values |= paint
    return made


class AssetLoader:
    """Load the options first: they have a say in what follows."""

    def __init__(self, renderer, warn, model_folder=None):
        self.renderer = renderer
        self._model_folder = model_folder
        self.options = Options()
        self._tell, self._told = warn, set()
        self._numbers = itertools.count(1)
        self._grey = self._override = None
        self._has_light = False
        self._displacing = set()

    def load_options(self, text, folder=None):
        self._load(parse(text), "", folder, suns_shine=True)  # no prefix: the renderer looks for settings by their urls

    def load_material(self, text, folder=None, origins=None, paint=None):
        """Gives the name of its plug-in. The paint is the text of a plain material, and the names of the parameters
        that the matt layer takes from it."""
        assets, prefix = parse(text), self._new_prefix()
        if paint:
            assets = self._painted(assets, *paint)
        if any(asset.values.get("override_gi") for asset in assets):
            self.change(SKY_DOME, enabled=False)  # materials can replace the environment for themselves, but no light
        material = assets[-1]
        if material.category != "material":
            raise AssetError("there is no material in it")
        while any(part.url == material.url for part in assets[:-1]):
            material.url += "/whole"  # a part of the material has the same url
        plugins = self._load(assets, prefix, folder, suns_shine=False, origins=origins)
        name = prefix + material.url if material.url in plugins else self.grey()
        if material.values.get("displace_on"):
            self._displacing.add(name)
        return name

    def _painted(self, assets, paint, names):
        *textures, coat, _ = parse(paint)
        # reversed: of assets with the same url the first counts
        matt = {asset.url: asset for asset in reversed(assets) if asset.type == "BRDFDiffuse"}
        stacks = [part.values.get("brdfs") or [part.values.get("brdf")] for part in assets]
        topmost = {next(filter(matt.get, stack), None) for stack in stacks}  # both sides of a leaf get the paint
        layers = [layer for url, layer in matt.items() if url in topmost]
        if not layers:
            self._warn(f'"{assets[-1].url[1:]}" looks as it was stored: it has no matt layer that could be painted')
            return assets
        for texture in textures:
            self._find_files(texture)  # they lie beside the model, not beside the stored material
        return textures + [made for layer in layers for made in _paint(layer, coat, textures, names)] + assets

    def add_multi_material(self, names_by_id):
        names = [name or self.grey() for name in names_by_id.values()]
        if len(names) > 1 and self._displacing.intersection(names):
            self._warn("a multi-material displaces all faces alike: as the material in its first slot does, if it does")
        materials = [self.renderer.find_plugin(name) for name in names]
        return self.add("MtlMulti", mtls_list=materials, ids_list=list(names_by_id)) or self.grey()

    def load_lights(self, text, placement, folder=None):
        assets = parse(text)
        for light in assets:
            if light.category == "light":
                stored = light.values.get("transform", KUtils.Transform(1))
                light.values["transform"] = KUtils.multiplyTransformByTransform(placement, stored)
        self._load(assets, self._new_prefix(), folder, suns_shine=True)

    def add(self, type_name, **values):
        """One plug-in with these parameters. Gives its name, or None when there is no such type."""
        name = f"{self._new_prefix()}/{type_name}"
        plugin = self._new_plugin(type_name, name)
        if not plugin:
            return None
        self._set(plugin, type_name, values)
        return name

    def change(self, name, **values):
        """Of a plug-in that may have been loaded."""
        if plugin := self.renderer.find_plugin(name):
            self._set(plugin, name, values)

    def grey(self):
        """The name of the material for whatever has none."""
        self._grey = self._grey or self._plain_material(GREY)
        return self._grey

    def override(self):
        """The name of the material that the options give to every object, or None."""
        if self.options.material_color and not self._override:
            self._override = self._plain_material(corrected(self.options.material_color, self.options.color_gamma))
        return self._override

    def locate(self, name, folder=None):
        """What is not found keeps its name: the renderer has places of its own to look, and tells if it fails."""
        return File(FileFinder.find(name, folder, self._model_folder) or name.replace("\\", "/"))

    def _find_files(self, asset, folder=None):
        asset.values |= {name: self.locate(value, folder) for name, value in asset.values.items()
                         if isinstance(value, File) and value}

    def needs_default_light(self):
        options = self.options
        return options.default_lights and not self._has_light and not (options.gi and options.gi_environment)

    def _plain_material(self, color):
        brdf = self.renderer.find_plugin(self.add("BRDFDiffuse", color=color))
        return self.add("MtlSingleBRDF", brdf=brdf)

    def _warn(self, text):
        if text not in self._told:
            self._told.add(text)
            self._tell(text)

    def _new_prefix(self):
        """Urls repeat between texts."""
        return f"/{next(self._numbers)}"

    def _new_plugin(self, type_name, name):
        plugin = self.renderer.new_plugin(type_name, name)
        if not plugin:
            self._warn(f'there is no plug-in of the type "{type_name}"')
        return plugin

    def _set(self, plugin, type_name, values):
        for name, value in values.items():
            if not self.renderer.set_plugin_parameter(plugin, _parameter(name, value), False):
                self._warn(f'{type_name} has no parameter "{name}"')

    def _load(self, assets, prefix, folder, suns_shine, origins=None):
        """Gives the plug-ins by their urls. All are made before any gets parameters, which may name later ones."""
        stored = {}
        for asset in assets:
            stored.setdefault(asset.url, asset)
            self._find_files(asset, folder)
        translation = Translation(stored, self.options, self._warn, suns_shine, origins)
        translated = {url: translation.translate(asset) for url, asset in stored.items()} | translation.added
        plugins = {url: plugin for url, asset in translated.items()
                   if isinstance(asset, Asset) and (plugin := self._new_plugin(asset.type, prefix + url))}

        def follow(url):
            for _ in translated:  # not for ever: references may lead in a ring
                if not isinstance(translated.get(url), Reference):
                    break
                url = translated[url]
            if url and url not in translated:
                self._warn(f'"{url}" is named, but is no asset')
            elif url in stored and url not in plugins and stored[url].category == "material":
                return self.renderer.find_plugin(self.grey())
            return plugins.get(url)

        def resolved(value):
            if isinstance(value, list):
                return [item for item in map(resolved, value) if item is not None]
            return follow(value) if isinstance(value, Reference) else value

        for url, plugin in plugins.items():
            asset = translated[url]
            values = {name: resolved(value) for name, value in asset.values.items()}
            for part in _NEEDED.get(asset.type, ()):
                values[part] = values.get(part) or self.renderer.find_plugin(self.grey())
            self._set(plugin, asset.type, {name: value for name, value in values.items() if value not in (None, [])})
            # Without GI a surface that glows lights nothing.
            is_lamp = (asset.type == "BRDFLight" and translation.outshines_paper(url) and self.options.gi
                       and not self.options.material_color)
            if is_lamp or (asset.category == "light" and values.get("enabled", True)):
                self._has_light = True
        return plugins
