#pragma once

// For plug-ins that hand out one mesh for each time, however many instances ask for it.

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

namespace KUtils {

inline bool sameTime(double a, double b) { return std::abs(a - b) < 1e-6f; }

// Objects that several users share, with the number of users for each. Only one thread may call at a time.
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
    // Returns the object when nobody uses it any more, and also when it was never added: then the caller
    // deletes it.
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
