#pragma once

// Numbers in texts that a user wrote: true when the whole text is one.

#include <string_view>

bool parseInt(std::string_view text, int* value);
bool parseFloat(std::string_view text, float* value);
