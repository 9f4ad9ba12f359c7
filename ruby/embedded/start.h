#pragma once

// Starts Python and imports the scripts' callbacks. Afterwards nobody holds its lock.
void initEmbeddedPython();

// Python is never finalised on a good day, but renders and temporary folders have to end.
void runPythonExitFunctions();
