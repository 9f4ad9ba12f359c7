"""generate.py FOLDER PARTS   writes the bindings' sources into the folder, with the header of the sip module

sip-build does the same for packages only; PyKelo and sip are modules of their own.
"""
import os
import re
import sys

from sipbuild.code_generator import generateCode, py2c, set_globals
from sipbuild.exceptions import UserException
from sipbuild.generator.parser import parse
from sipbuild.generator.resolver import resolve
from sipbuild.module import copy_sip_h
from sipbuild.version import SIP_VERSION, SIP_VERSION_STR

MAJOR, MINOR = 13, 4
FUNCTION = re.compile(r"^(static (\w+ \*?)(meth|func|slot|init_type|varget|varset)_\w+\([^;\n]*\))\n(\{\n.*?\n\})$",
                      re.MULTILINE | re.DOTALL)
OVERLOAD = re.compile(r"(\n    \{\n(?:        .*;\n)*)(\n        if \(sipParse\w+\(.*\))\)\n")
SETTER = re.compile(r"_KUtils_\w+Param(Interface)?_(set[A-Z]\w*|add[A-Z]\w*|reserve|__iadd__)\(")


def refuse_none(overload):
    """The run-time takes None for any text. Ours do only where they are char* or have a default."""
    texts = re.findall(r"const char\* (a\d+);", overload[1])
    return overload[1] + overload[2] + "".join(f" && requireText({name})" for name in texts) + ")\n"


def make_safe(function):
    """Whatever happens in a function, hand-written parts included, the script gets an exception."""
    head, result, kind, body = function.groups()
    body = OVERLOAD.sub(refuse_none, body)
    if SETTER.search(head):
        body = OVERLOAD.sub(r"\1\2 && requireChangeable(sipCpp))\n", body)
    if kind == "varset":
        body = '{\n    if (!sipPy) throw std::invalid_argument("the attribute cannot be deleted");' + body[1:]
    failure = "nullptr" if "*" in result else "-1"
    return f"{head} try\n{body} catch (...) {{\n    raiseWhatWasThrown();\n    return {failure};\n}}"


folder, parts = sys.argv[1], int(sys.argv[2])
here = os.path.join(os.path.dirname(os.path.abspath(__file__)), "sip")
os.makedirs(folder, exist_ok=True)

try:
    spec, modules, _ = parse(os.path.join(here, "PyKelo.sip"), SIP_VERSION, "UTF-8", f"{MAJOR}.{MINOR}", [], [], False,
                             [here], "sip")
    resolve(spec, modules)
except UserException as error:
    sys.exit(f"{error.text}\n{error.detail or ''}")
set_globals(SIP_VERSION, SIP_VERSION_STR, MAJOR, MINOR, "sip", UserException)
exceptions, tracing, release_gil, docstrings, debug_python = True, False, False, True, False
generateCode(py2c(spec, "UTF-8"), folder, ".cpp", exceptions, tracing, release_gil, parts, [], [], docstrings,
             debug_python)
copy_sip_h(str(MAJOR), folder, "sip")
for part in range(parts):  # the build expects a file for every part
    name = f"{folder}/sipPyKelopart{part}.cpp"
    code = open(name).read() if os.path.exists(name) else ""
    # sipOrigSelf is the class, not null, when a method is called through its class: the run-time has
    # descriptors of its own.
    code = code.replace("if (!sipOrigSelf)", "if (!sipOrigSelf || PyType_Check(sipOrigSelf))")
    code = FUNCTION.sub(make_safe, code)
    code = code.replace("Py_BEGIN_ALLOW_THREADS", "{ std::optional<InterpreterUnlock> unlock(std::in_place);")
    code = code.replace("Py_BLOCK_THREADS", "unlock.reset();").replace("Py_END_ALLOW_THREADS", "}")
    with open(name, "w") as file:
        file.write(code)
