#pragma once

#include "host/interpreter.h"

class BasicKeloRenderer;

// For other extensions of the process: the renderer behind a script's object, or null. It stays its owner's.
BasicKeloRenderer* getNativeRenderer(PyObject*);
std::wstring findModuleFile(); // of PyKelo, on sys.path; empty: there is none
