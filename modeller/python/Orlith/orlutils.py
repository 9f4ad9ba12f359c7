"""Small services that native code and the other scripts look for by name."""
import atexit
import functools
import os
import shutil
import tempfile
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


class FileFinder:
    _folders = []

    @classmethod
    def addSearchPath(cls, path):
        if path not in cls._folders:
            cls._folders.append(path)

    @classmethod
    def find(cls, name, own_folder=None, model_folder=None):
        """The full path of a file that may have been named on another machine, or None. Files beside the one that names
        them come first, then the current folder, and then the model's."""
        name = name.replace("\\", "/")

        def inside(*folders):
            return [os.path.join(folder, part) for folder in folders if folder for part in (name, os.path.basename(name))]

        candidates = [*inside(own_folder), name, *inside(model_folder, *cls._folders)]
        return next((os.path.abspath(path) for path in candidates if os.path.isfile(path)), None)


def extractPackFileTo(pack, folder):
    """Leaves out whatever would land outside the folder."""
    folder = os.path.realpath(folder)
    with zipfile.ZipFile(pack) as archive:
        for member in archive.namelist():
            if os.path.commonpath([folder, os.path.realpath(os.path.join(folder, member))]) == folder:
                archive.extract(member, folder)
