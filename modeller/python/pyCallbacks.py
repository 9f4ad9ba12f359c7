"""What Ruby calls by name."""
import functools
import json
import os
import traceback
import warnings

import ToRuby

from Orlith import assets
from Orlith.assets import AssetError
from Orlith.kelorender import KeloArchiveRenderer, RenderError

product = KeloArchiveRenderer.getInstance()


def init_renderer(arguments):
    product.start(arguments[0], lambda: ToRuby.send("finished"))


def save_proxy_klmesh():
    """No path yet; the one export method; `save` answers with its path; the preview finds its own size."""
    return "", 0, 1, 0, 0, 0


def populate_multi_material(arguments):
    name, names_by_id, _ = arguments
    slots = [str(part) for id_and_name in names_by_id.items() for part in id_and_name]
    ToRuby.send_direct_message("fill_multi_material", [name, *slots])


def in_json(function):
    """The bridge carries only texts, and turns an exception into an empty one: so arguments and answer are JSON."""

    @functools.wraps(function)
    def callback(arguments):
        try:
            answer = {"value": function(*map(json.loads, arguments))}
        except (AssetError, RenderError) as error:
            answer = {"error": str(error)}
        except Exception:
            answer = {"error": traceback.format_exc()}
        answer["warnings"] = [product.warnings.popleft() for _ in range(len(product.warnings))]
        return json.dumps(answer)

    return callback


@in_json
def read_asset_file(kind, path, name=None):
    """Of a file with several materials, the one of this name."""
    import PyQuillix  # `init` has told the user if it is missing

    if not os.path.isfile(path):
        raise AssetError(f"cannot read {path}: there is no such file")
    try:
        with warnings.catch_warnings(record=True) as told:
            warnings.simplefilter("always")
            text = {"material": PyQuillix.getOrlmatXml, "options": PyQuillix.getOrloptXml}[kind](path)
        product.warnings.extend(str(warning.message) for warning in told)
        assets.parse(text)
    except (PyQuillix.error, AssetError) as error:
        raise AssetError(f"cannot read {path}: {error}") from None
    return choose_material(path, text, name) if kind == "material" else text


def choose_material(path, text, name):
    materials = assets.split_materials(text)
    if len(materials) < 2:
        return text
    for form in str, str.lower:  # names may differ in case only
        for each, own_text in materials:
            if form(each) == form(name or ""):
                return own_text
    names = ", ".join(each for each, _ in materials)
    product.warnings.append(f"of the materials in {path} ({names}) only the last is loaded: "
                            "load_material(file, name) takes another")
    return materials[-1][1]


@in_json
def begin_scene(image, engine_mode, model_folder=None):
    product.begin_scene(image, engine_mode != 0, model_folder)
    # init_spawner gets mode 0 for every engine: with another mode it would start a session that takes edits,
    # and leave all work to render servers.
    ToRuby.init_spawner(0, 0, 0)
    product.kelo_renderer.set_rt_engine_mode(engine_mode, False)


@in_json
def load_assets(role, text, folder=None, place=None, paint=None):
    """Gives the name of a material. The place is a light's transform, or the origins that Translation has."""
    loader = product.scene.assets
    if role == "options":
        return loader.load_options(text, folder)
    if role == "lights":
        return loader.load_lights(text, assets.to_transform(place))
    return loader.load_material(text, folder, place, paint)


@in_json
def add_multi_material(slots):
    return product.scene.assets.add_multi_material(dict(slots))


@in_json
def add_proxy(file):
    return product.scene.add_proxy(file)


@in_json
def add_node(geometry, material, transform):
    product.scene.add_node(geometry, material, transform)


@in_json
def set_camera(transform, degrees, target_distance):
    product.scene.set_camera(transform, degrees, target_distance)


@in_json
def drop_alpha():
    product.scene.assets.change("/SettingsOutput", img_noAlpha=True)


@in_json
def start_render(window, script):
    product.start_render(window, script)


@in_json
def poll():
    return product.poll()


@in_json
def save_image(image):
    return product.save_image(image)


@in_json
def wait_at_window():
    return product.wait_at_window()
