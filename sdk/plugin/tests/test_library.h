#pragma once

#include "sdk/plugin/plugin.h"

// How the test looks into a library that it has loaded.
class TestLibrary : public Interface<1, "EXT_TEST_LIBRARY"> {
public:
    virtual int countCall() = 0;
    virtual void tellUnloading(bool* told) = 0;
};
