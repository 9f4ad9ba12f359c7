/*
 * Runs the installed event handler, if there is one, and then sleeps briefly.
 */
#include "platform/events.h"

#include <atomic>
#include <chrono>
#include <thread>

namespace platform {

static std::atomic<EventPump> pump = nullptr;

void setEventPump(EventPump replacement) { pump = replacement; }

void pumpEvents() {
    // Loaded once: another thread may set null between the test and the call.
    if (EventPump handleEvents = pump) handleEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

} // namespace platform
