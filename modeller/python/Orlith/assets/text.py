"""Asset text as a list of assets with Python values."""
import collections
import dataclasses
import math
import re
from xml.etree import ElementTree

from PyKelo import KUtils

Color = collections.namedtuple("Color", "r g b")
AColor = collections.namedtuple("AColor", "r g b a")


class Reference(str):
    """The url of another asset of the same text; empty: none."""


class File(str):
    """A path, as it was on the machine that stored it."""


class AssetError(Exception):
    """Its text is meant for the user."""


@dataclasses.dataclass
class Asset:
    url: str
    type: str  # the plug-in's
    category: str  # "material", "texture", "light", ...
    values: dict  # its parameters
    user: dict = dataclasses.field(default_factory=dict)  # what is meant for scripts, not for the plug-in


def to_transform(numbers):
    """From the modeller's 16: three axes and the offset, each followed by one that is not read."""
    x, y, z, offset = (KUtils.Vector(*numbers[first:first + 3]) for first in range(0, 16, 4))
    return KUtils.Transform(KUtils.Matrix(x, y, z), offset)


def _numbers(element, names):
    return [float(element.findtext(name)) for name in names]


def _vector(element):
    return KUtils.Vector(*_numbers(element, "xyz"))


def _transform(value):
    x, y, z, offset = map(_vector, value.findall("vector"))
    return KUtils.Transform(KUtils.Matrix(x, y, z), offset)


def _component_matrix(value):
    """A texture's placement as its editor shows it: it turns about z first, then y, then x."""
    product = KUtils.Matrix(1)
    turns = {"x": KUtils.makeRotMatrixX, "y": KUtils.makeRotMatrixY, "z": KUtils.makeRotMatrixZ}
    for index, (axis, turn) in enumerate(turns.items()):
        degrees, scale, mirrored = _numbers(value, [f"{axis}_rotation", f"{axis}_scale", f"{axis}_mirror"])
        column = [0, 0, 0]
        column[index] = -scale if mirrored else scale
        factor = turn(-math.radians(degrees))
        factor.setCol(index, KUtils.Vector(*column))
        product = KUtils.multiplyMatrixByMatrix(product, factor)
    return product


def _component_transform(value):
    offset = KUtils.Vector(*_numbers(value, ["x_offset", "y_offset", "z_offset"]))
    return KUtils.Transform(_component_matrix(value), offset)


_READERS = {
    "bool": lambda value: bool(int(value.text)),
    "integer": lambda value: int(value.text),
    "float": lambda value: float(value.text),
    "string": lambda value: value.text or "",
    "plugin": lambda value: Reference(value.text or ""),
    "color": lambda value: Color(*_numbers(value, "rgb")),
    "acolor": lambda value: AColor(*_numbers(value, "rgba")),
    "vector": lambda value: _vector(value.find("vector")),
    "transform": _transform,
    "componentMatrix": _component_matrix,
    "componentTransform": _component_transform,
}


def _entry(kind, entry):
    if entry.tag == "string":
        return (entry.text or "").removeprefix('"').removesuffix('"')
    return _READERS[kind](entry)


def _value(parameter):
    value = parameter.find("value")
    if value is None:
        value = ElementTree.Element("value")
    if parameter.get("type") == "list":
        return [_entry(parameter.get("listType"), entry) for entry in value.findall("list/*")]
    if parameter.get("handler") == "FileBrowserHandler":
        return File(value.text or "")
    return _READERS[parameter.get("type")](value)


def _asset(element):
    url, plugin = element.get("url", ""), element.find("plugin/keloplugin")
    if plugin is None:
        raise AssetError(f'the asset "{url}" names no plug-in')
    asset = Asset(url, plugin.get("name", ""), element.get("type", ""), {})
    for parameter in plugin.findall("parameters/parameter"):
        name = parameter.get("name", "")
        try:
            (asset.user if parameter.get("isUserData") == "1" else asset.values)[name] = _value(parameter)
        except (AttributeError, KeyError, TypeError, ValueError):
            raise AssetError(f'"{name}" of the asset "{url}" cannot be read') from None
    return asset


def _root(text):
    body = re.sub(r"\A\ufeff?\s*<\?xml.*?\?>", "", text, flags=re.DOTALL)
    try:
        return ElementTree.fromstring(f"<text>{body}</text>")  # a light's text has no root element of its own
    except ElementTree.ParseError as error:
        raise AssetError(f"this is no asset text ({error})") from None


def split_materials(text):
    """The materials of a file: each one's name, and the text of all that it is made of. Names may repeat."""
    blocks = [block for block in _root(text).iter("Assets") if len(block)]
    return [(block[-1].get("url", "").removeprefix("/"), ElementTree.tostring(block, "unicode")) for block in blocks]


def parse(text):
    """Every asset at any depth, in the text's order. There is at least one."""
    root = _root(text)
    assets = [_asset(element) for element in root.iter("Asset")]
    if not assets and root.find("orlmat") is not None:
        raise AssetError("it holds no layered material: a multi-material or a single layer alone cannot be loaded")
    if not assets:
        raise AssetError("there is no asset in it")  # for a bad file the converters give back its own text
    return assets
