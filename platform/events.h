#pragma once

namespace platform {

// Threads that wait for another call pumpEvents in a loop: it handles the events that came in for them, then
// yields for 1 ms. A window library installs its own event handling here; null removes it.
using EventPump = void (*)();
void setEventPump(EventPump);
void pumpEvents();

} // namespace platform
