#pragma once

// A plug-in hands out one mesh for each time, however many ask for it.

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

namespace KUtils {

inline bool sameTime(double a, double b) { return std::abs(a - b) < 1e-6f; }

// Objects that several users share, and how many each has. Callers take turns.
template<class T> class SharedObjects {
public:
    template<class Matches> T* find(const Matches& matches) {
        for (Entry& entry : entries)
            if (matches(*entry.object)) {
                entry.users++;
                return entry.object.get();
            }
        return nullptr;
    }
    T* add(std::unique_ptr<T> object) { return entries.emplace_back(std::move(object)).object.get(); }
    // What nobody uses any more goes to the caller; so does what was never here.
    std::unique_ptr<T> release(T* object) {
        auto entry =
            std::find_if(entries.begin(), entries.end(), [=](Entry& e) { return e.object.get() == object; });
        if (entry == entries.end()) return std::unique_ptr<T>(object);
        if (--entry->users > 0) return nullptr;
        std::unique_ptr<T> last = std::move(entry->object);
        entries.erase(entry);
        return last;
    }
    template<class Visit> void forEach(const Visit& visit) {
        for (Entry& entry : entries) visit(*entry.object);
    }

private:
    struct Entry {
        explicit Entry(std::unique_ptr<T> object) : object(std::move(object)) {}
        std::unique_ptr<T> object;
        int users = 1;
    };
    std::vector<Entry> entries;
};

} // namespace KUtils
