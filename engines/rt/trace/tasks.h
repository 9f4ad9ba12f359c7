#pragma once

// A render thread's work, depth first. Tasks append records for one another; all that comes of a level's
// records is done, on the levels above it, before those records go. So the packets in flight are few, and a
// ray's sender is there as long as the ray is.

#include <algorithm>
#include <deque>
#include <functional>
#include <span>
#include <vector>

namespace KUtils {

class Task {
public:
    virtual ~Task() = default;
    virtual void pushLevel() = 0;
    virtual void executeLevel(bool first) = 0; // the records below the top
    virtual bool isIdle() const = 0;
    virtual void popLevel() = 0;
};

template<class Record> class SimpleTask : public Task {
public:
    void appendRecord(Record record) {
        levels[top].records.push_back(std::move(record));
        levels[top].pending = true;
    }

    void pushLevel() final {
        if (++top == levels.size()) levels.emplace_back();
    }
    void executeLevel(bool first) final {
        Level& level = levels[top - 1];
        if (level.pending) level.pending = execute(first, level.records);
    }
    bool isIdle() const final { return !levels[top - 1].pending && !levels[top].pending; }
    void popLevel() final {
        levels[top].clear(); // what a run has left that was ended early
        levels[--top].clear();
    }

protected:
    // true: once more, with the same records, when what this call has made is done.
    virtual bool execute(bool first, std::span<Record>) = 0;

private:
    struct Level {
        void clear() {
            records.clear();
            pending = false;
        }
        std::vector<Record> records;
        bool pending = false;
    };

    std::deque<Level> levels{1};
    size_t top = 0;
};

class TaskList {
public:
    void add(Task& task) { tasks.push_back(&task); }

    // Until all are idle. False: stop() has ended it, and the records are dropped.
    bool run(const std::function<bool()>& stop) {
        for (Task* task : tasks) task->pushLevel();
        bool whole = true;
        for (bool first = true; whole; first = false) {
            for (Task* task : tasks) task->executeLevel(first);
            if (std::ranges::all_of(tasks, &Task::isIdle)) break;
            whole = !stop() && run(stop);
        }
        for (Task* task : tasks) task->popLevel();
        return whole;
    }

private:
    std::vector<Task*> tasks;
};

} // namespace KUtils
