"""From the converters' asset text to plug-ins: `text` reads it, `translation` says what each asset becomes, and
`loader` makes that."""
from Orlith.assets.loader import AssetLoader
from Orlith.assets.text import AssetError, parse, split_materials, to_transform
