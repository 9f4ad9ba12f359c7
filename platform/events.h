#pragma once

namespace platform {

// One round of a thread that waits for another: handles what came in for the calling thread, then yields for
// 1 ms. A window library puts its own event handling in; null takes it out again.
using EventPump = void (*)();
void setEventPump(EventPump);
void pumpEvents();

} // namespace platform
