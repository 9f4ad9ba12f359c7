"""Small services that native code and the other scripts look for by name."""
import atexit
import functools
import itertools
import os
import shutil
import tempfile
import unicodedata
import zipfile


def _ask_ruby(method, texts):
    import ToRuby  # only inside the modeller; the rest of this module works in any Python

    return ToRuby.send_direct_message(method, texts)


def BrowseForFile(parent, title, folder, file_filter, name, opens, extension, key):
    """The chosen path; empty when the user chooses none."""
    return _ask_ruby("browse_for_file", [title, file_filter, key, "open" if opens else "save"])


def create_material(kind, name):
    """The name that the new material really has."""
    return _ask_ruby("create_material", [kind, name])


@functools.cache
def getTempDir():
    """This process's own, because the files in it have fixed names."""
    folder = tempfile.mkdtemp(prefix="Kelo")
    atexit.register(shutil.rmtree, folder, ignore_errors=True)
    return folder


def _folded(name):
    """Without capitals, and with "ö" as one character: some machines write it as two."""
    return unicodedata.normalize("NFC", name).casefold()


@functools.lru_cache(maxsize=50)
def _spellings(folder, _changed_at):
    """The names in this folder, by their folded form."""
    return {_folded(name): name for name in sorted(os.listdir(folder), reverse=True)}


def _in_any_case(path):
    """The path as it is spelled on this disk, or None: where the file was named, capitals may not have counted."""
    if os.path.exists(path):
        return path
    folder, name = os.path.split(path)
    folder = _in_any_case(folder) if folder else os.curdir
    if not folder:
        return None
    try:
        spelled = _spellings(os.path.abspath(folder), os.stat(folder).st_mtime_ns).get(_folded(name))
    except OSError:  # no folder, or none that can be read
        return None
    return spelled and os.path.join(folder, spelled)


class FileFinder:
    _folders = []

    @classmethod
    def addSearchPath(cls, path):
        if path not in cls._folders:
            cls._folders.append(path)

    @classmethod
    def find(cls, name, own_folder=None, model_folder=None):
        """The full path of a file that may have been named on another machine, or None. Files beside the one that names
        them come first, then the current folder, the model's, and those of KELO_ASSETS_PATH. A name that differs in
        capitals, or in how its accents are stored, counts only where no folder has the exact one."""
        name = name.replace("\\", "/")

        def inside(*folders):
            return [os.path.join(folder, part) for folder in folders if folder for part in (name, os.path.basename(name))]

        shared = map(str.strip, os.environ.get("KELO_ASSETS_PATH", "").split(";"))
        candidates = [*inside(own_folder), name, *inside(model_folder, *cls._folders, *shared)]
        similar = filter(None, map(_in_any_case, candidates))
        found = filter(os.path.isfile, itertools.chain(candidates, similar))
        return next(map(os.path.abspath, found), None)


def extractPackFileTo(pack, folder):
    """Leaves out whatever would land outside the folder."""
    folder = os.path.realpath(folder)
    with zipfile.ZipFile(pack) as archive:
        for member in archive.namelist():
            if os.path.commonpath([folder, os.path.realpath(os.path.join(folder, member))]) == folder:
                archive.extract(member, folder)
