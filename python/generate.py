"""generate.py FOLDER PARTS   writes the bindings' sources into the folder, with the header of the sip module

sip-build does the same for packages only; PyKelo and sip are modules of their own.
"""
import os
import sys

from sipbuild.code_generator import generateCode, py2c, set_globals
from sipbuild.exceptions import UserException
from sipbuild.generator.parser import parse
from sipbuild.generator.resolver import resolve
from sipbuild.module import copy_sip_h
from sipbuild.version import SIP_VERSION, SIP_VERSION_STR

MAJOR, MINOR = 13, 4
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
for part in range(parts):  # the build expects them all
    name = f"{folder}/sipPyKelopart{part}.cpp"
    code = open(name).read() if os.path.exists(name) else ""
    # A call through the class passes the class, not null, since the run-time has descriptors of its own.
    code = code.replace("if (!sipOrigSelf)", "if (!sipOrigSelf || PyType_Check(sipOrigSelf))")
    with open(name, "w") as file:
        file.write(code)
