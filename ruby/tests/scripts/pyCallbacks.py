"""Stands in for the plug-in's scripts: the tests say in Python what it shall do."""
import sys
import traceback

import KeloXML
import ToRuby


def run(arguments):
    """Runs statements here, so that functions which they define are callbacks."""
    try:
        exec(arguments[0], globals())
        return "done"
    except BaseException:
        return traceback.format_exc()


def raises(kind, function, *arguments):
    try:
        function(*arguments)
    except kind as error:
        return str(error)
    raise AssertionError(f"no {kind.__name__} from {function.__name__}{arguments}")
