#pragma once

// Ruby runs one of its threads at a time. One that waits in C++ code for another thread lets the others go
// on.

#include <functional>

namespace ruby {

// Runs the action while Ruby's other threads may run; on the main thread Ruby waits for it as for any other
// call. The action touches Ruby only through inside(). Exceptions pass.
void outside(const std::function<void()>& action);
void inside(const std::function<void()>& action);

} // namespace ruby
