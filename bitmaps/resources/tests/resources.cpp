/*
 * Checks the default resource manager with fake blocks that only claim a size. A test typically
 * sets a thread count and a memory limit with init, registers blocks, and uses and releases them
 * between beginAccess and endAccess; then what the blocks recorded is compared with what the
 * manager reports. Expected totals are the sizes of the loaded blocks plus 208 bytes that the
 * manager counts for itself. The last test covers the lock on its own.
 */
#include "sdk/progress/progress_callback.h"
#include "sdk/threads/locks.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/resource.h>

#include <gtest/gtest.h>
#include <memory>
#include <shared_mutex>
#include <vector>

using namespace KUtils;

namespace {

constexpr int64_t megabyte = 1 << 20;

// Holds a number of bytes while it is loaded.
class Block final : public Resource {
public:
    explicit Block(int64_t size = 10 * megabyte, Resource* owner = nullptr) : size(size) { parent = owner; }
    int isManaged() override { return 1; }
    int64_t load(ResourceManager*, int, void*) override {
        // Throws before anything is recorded, so a failed load leaves the block unloaded and
        // uncounted.
        if (fails) throw "no memory";
        loads++;
        loaded = true;
        return size;
    }
    int64_t unload(ResourceManager*, int, void*) override {
        loaded = false;
        return size;
    }

    int64_t size;
    std::atomic<int> loads = 0;
    std::atomic<bool> loaded = false, fails = false;
};

struct Manager : testing::Test {
    // Runs before the members are destroyed, so the manager goes while the blocks it points to
    // still exist.
    ~Manager() override { deleteDefaultResourceManager(manager); }
    void use(Resource& resource, int thread = 0) {
        manager->beginAccess(thread);
        manager->useResource(thread, &resource);
        manager->releaseResource(thread, &resource);
        manager->endAccess(thread);
    }

    Block& add(int64_t size = 10 * megabyte, Resource* owner = nullptr) {
        // The vector holds pointers, so its growth moves no block: the address given to the
        // manager and the returned reference stay valid.
        blocks.push_back(std::make_unique<Block>(size, owner));
        manager->addResource(0, blocks.back().get(), nullptr);
        return *blocks.back();
    }

    ResourceManager* manager = newDefaultResourceManager();
    std::vector<std::unique_ptr<Block>> blocks; // outlive the manager
};

// Ten blocks of ten megabytes under a limit of a hundred; the manager's own bytes are one too many.
struct Purge : Manager {
    int64_t purge() {
        manager->init(1, 100 * megabyte, nullptr, nullptr);
        for (int i = 0; i < 10; i++) use(add());
        // Ten times 10485760 plus 208 is 208 over the limit, yet nothing has gone so far. The
        // empty access that follows gives the manager the occasion to unload.
        EXPECT_EQ(manager->getMemUsage(), 100 * megabyte + 208);
        manager->beginAccess(0);
        manager->endAccess(0);
        for (auto& block : blocks) {
            EXPECT_EQ(manager->isLoaded(block.get()), block->loaded);
            EXPECT_TRUE(manager->wasLoaded(block.get()));
        }
        return manager->getMemUsage();
    }
};

TEST_F(Purge, HalvesTheAgeOfWhatIsLoaded) {
    // The two blocks used last stay: 2 * 10485760 + 208 = 20971728.
    EXPECT_EQ(purge(), 20971728);
    for (size_t i = 0; i < 10; i++) EXPECT_EQ(blocks[i]->loaded, i >= 8) << i;
}

TEST_F(Purge, UnloadsTheOldestWhenToldSo) {
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // the variable is read once a process
    // The threadsafe style starts the program anew for the child, so a value already read here
    // does not carry over, and the other tests keep their environment. Only the exit code comes
    // back: 0 needs four blocks left, 4 * 10485760 + 208 = 41943248.
    EXPECT_EXIT(
        {
            setenv("KELO_PURGE_ALGORITHM", "1", 1);
            std::exit(purge() == 41943248 && !blocks[5]->loaded && blocks[6]->loaded ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
}

TEST_F(Manager, KeepsWhatIsUsedAndTheParentsOfWhatIsLoaded) {
    manager->init(2, 25 * megabyte, nullptr, nullptr);
    Block &parent = add(8 * megabyte), &child = add(8 * megabyte, &parent);
    Block &held = add(8 * megabyte), &idle = add(8 * megabyte);
    use(parent);
    manager->useResource(0, &child);
    use(held);
    manager->useResource(0, &held); // it is loaded already, as what most rays hit
    use(idle);
    // Four blocks of 8 make 32 megabytes against a limit of 25. Only idle can go: child and held
    // are still in use, and parent is kept by its loaded child.
    manager->beginAccess(0);
    EXPECT_TRUE(parent.loaded && child.loaded && held.loaded);
    EXPECT_FALSE(idle.loaded);
    manager->endAccess(0);

    // A loaded child that is taken out no longer keeps its parent.
    manager->releaseResource(0, &child);
    manager->removeResource(0, &child);
    use(idle);
    use(idle);
    EXPECT_FALSE(parent.loaded);
    // Unloads held too, although its second use has not been released.
    manager->freeMemory();
    EXPECT_FALSE(held.loaded || idle.loaded);
    EXPECT_EQ(held.record, nullptr);
    EXPECT_EQ(manager->getMemUsage(), 208);
}

TEST_F(Manager, KeepsAPieceThatIsLargerThanTheLimit) {
    manager->init(1, 25 * megabyte, nullptr, nullptr);
    Block& heavy = add(40 * megabyte);
    for (int i = 0; i < 20; i++) {
        use(heavy);
        use(add(8 * megabyte));
    }
    EXPECT_EQ(heavy.loads, 1);
    // The twenty small blocks add up to 160 megabytes. The bound grants 40 to heavy, 25 to the
    // limit and 9 to one more small block and the manager's own bytes.
    EXPECT_LT(manager->getMemUsage(), (40 + 25 + 9) * megabyte) << "the others keep to their limit";
}

TEST_F(Manager, AFailedLoadLeavesTheResourceUsable) {
    Block& block = add();
    block.fails = true;
    EXPECT_THROW(manager->useResource(0, &block), const char*);
    block.fails = false;
    manager->useResource(0, &block);
    EXPECT_TRUE(manager->isLoaded(&block));
    // Nothing that nobody manages is an error.
    Resource plain;
    manager->addResource(0, &plain, nullptr);
    manager->useResource(0, &plain);
    manager->releaseResource(-1, nullptr);
    EXPECT_FALSE(manager->isLoaded(&plain));
}

TEST_F(Manager, ThreadsNeverSeeAnUnloadedResourceTheyHold) {
    constexpr int threads = 8;
    manager->init(threads / 2, 10 * megabyte, nullptr, nullptr);
    for (int i = 0; i < 100; i++) add(megabyte);
    std::atomic<int> wrong = 0;
    std::vector<std::thread> workers;
    for (int thread = 0; thread < threads; thread++)
        workers.emplace_back([&, thread] {
            int slot = thread / 2; // two threads share it, as nested jobs make them
            for (int i = 0; i < 2000; i++) {
                // 37 has no common factor with 100, so a thread meets each block once in a hundred
                // steps. The 11 sets the threads apart: thread 1 at step 3 takes 122 % 100 = 22.
                Block* block = blocks[size_t((i * 37 + thread * 11) % 100)].get();
                manager->beginAccess(slot);
                if (i % 2) manager->beginAccess(slot); // they nest
                manager->useResource(slot, block);
                if (!block->loaded) wrong++;
                if (i % 2) manager->endAccess(slot);
                if (!block->loaded) wrong++;
                manager->releaseResource(slot, block);
                std::this_thread::yield();
                if (!block->loaded) wrong++; // nothing goes while somebody looks
                manager->endAccess(slot);
            }
        });
    for (std::thread& worker : workers) worker.join();
    EXPECT_EQ(wrong, 0);
    int64_t loaded = 208;
    int loads = 0;
    for (auto& block : blocks) {
        loaded += block->loaded ? megabyte : 0;
        loads += block->loads;
    }
    EXPECT_EQ(manager->getMemUsage(), loaded);
    // A hundred loads would be one for each block; more means that some were loaded again.
    EXPECT_GT(loads, 100) << "nothing was ever unloaded";
}

TEST(RWSpinLock, ReadersAndWriters) {
    RWSpinLock lock;
    lock.unlockRead(); // without a reader nothing happens
    int a = 0, b = 0;
    std::atomic<int> torn = 0;
    std::vector<std::thread> workers;
    for (int thread = 0; thread < 6; thread++)
        workers.emplace_back([&, thread] {
            for (int i = 0; i < 5000; i++) {
                if (thread < 2) {
                    std::lock_guard guard(lock);
                    a++;
                    b++;
                } else {
                    std::shared_lock guard(lock);
                    // The writers change a and then b, so a reader that got in between would find
                    // them unequal.
                    if (a != b) torn++;
                }
            }
        });
    for (std::thread& worker : workers) worker.join();
    EXPECT_EQ(a, 10000);
    EXPECT_EQ(torn, 0);
}

} // namespace
