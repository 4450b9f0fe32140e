// Exercises a list that copies items of one size into places of its own, and judges it by its
// order, its counts and the addresses it returns. The fixture gives its tests a fresh list, and
// Keys reads that list from front to back. Calls ending in AndLock can leave the list locked, so
// an Unlock has to follow before another thread can go on. The list is tried by hand, by random
// steps beside a vector, and from several threads at once.
#define OS_UNIT "lnk_test"

#include "os/core/memory/os_coslnk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>
#include <vector>

#include "os/core/memory/os_cosmem.h"

namespace {

struct LnkTestItem {
    int key;
    int order;
    char rest[13];  // makes the size odd
};

int CompareKey(const void* item, const void* key, uint64_t)
{
    return static_cast<const LnkTestItem*>(item)->key - *static_cast<const int*>(key);
}

// Looks at key alone, so items with equal keys count as equal, and a sort has to leave them in
// their former order.
int CompareOrder(const void* a, const void* b)
{
    return static_cast<const LnkTestItem*>(a)->key - static_cast<const LnkTestItem*>(b)->key;
}

class LnkTest : public testing::Test {
protected:
    std::vector<int> Keys()
    {
        std::vector<int> keys;
        for (const LnkTestItem& item : OsLnkItems<LnkTestItem>(m_list, __func__, OS_UNIT, __LINE__))
            keys.push_back(item.key);
        return keys;
    }

    // Built before the list and destroyed after it, as members go by order of declaration.
    COsMem m_memory{OS_MEMMETHOD_GLOBALALLOC, 1};
    COsLnk m_list{sizeof(LnkTestItem), 4, CompareKey};
};

TEST_F(LnkTest, InsertsWhereAsked)
{
    const LnkTestItem one{1}, two{2}, three{3}, four{4}, five{5};
    EXPECT_TRUE(m_list.Add(&two));
    EXPECT_TRUE(m_list.Add(&four));
    EXPECT_TRUE(m_list.Add(&one, nullptr, true));
    void* const second = m_list.GetNext(m_list.GetFirstAndLock(__func__, OS_UNIT, __LINE__, true, true));
    // GetFirstAndLock has left the list locked, so this call passes false where calls on an
    // unlocked list pass true, and one Unlock ends both. The new item goes behind second: 1, 2, 4
    // becomes 1, 2, 3, 4.
    EXPECT_NE(m_list.AddAndLock(&three, second, false, false, true), nullptr);
    m_list.Unlock();
    const LnkTestItem foreign{};
    EXPECT_TRUE(m_list.Add(&five, &foreign));  // not in the list: to the end
    EXPECT_EQ(Keys(), (std::vector{1, 2, 3, 4, 5}));
}

// Thousands of random steps against a plain vector: order, counts, and that no item ever moves.
TEST_F(LnkTest, BehavesLikeAVectorWhoseItemsStay)
{
    struct Expected {
        LnkTestItem item;
        void* place;
    };
    std::vector<Expected> expected;
    // The fixed seed gives the same steps in every run, so a failure can be repeated.
    std::mt19937 random(7);
    for (int step = 0; step < 20000; ++step) {
        const LnkTestItem item{static_cast<int>(random() % 50), step};
        const unsigned action = random() % 100;
        // Phases of 2000 steps take turns, with 60 adds in 100 and then 40, so the list grows and
        // shrinks again. Step 2500 is in the second phase: 2500 / 2000 % 2 is 1, hence 40.
        if (action < (step / 2000 % 2 ? 40 : 60)) {
            void* const place = m_list.AddAndLock(&item, nullptr, true, false, true);
            m_list.Unlock();
            ASSERT_NE(place, nullptr);
            expected.push_back({item, place});
        } else if (action < 99) {
            m_list.Remove(&item.key, false, true);
            // Remove takes the first item with the key, or none if the key is missing, and the
            // vector has to do the same.
            const auto found = std::find_if(expected.begin(), expected.end(),
                                            [&](const Expected& other) { return other.item.key == item.key; });
            if (found != expected.end())
                expected.erase(found);
        } else {
            m_list.Sort(CompareOrder, true);
            std::vector<LnkTestItem> items;
            for (const Expected& other : expected)
                items.push_back(other.item);
            std::stable_sort(items.begin(), items.end(), [](const auto& a, const auto& b) { return a.key < b.key; });
            for (size_t i = 0; i < items.size(); ++i)
                expected[i].item = items[i];  // contents move, places don't
        }
        ASSERT_EQ(m_list.GetCount(true), expected.size());
        if (step % 50)
            continue;
        auto at = expected.begin();
        for (LnkTestItem& stored : OsLnkItems<LnkTestItem>(m_list, __func__, OS_UNIT, __LINE__)) {
            ASSERT_EQ(&stored, at->place);
            ASSERT_EQ(stored.key, at->item.key);
            ASSERT_EQ(stored.order, at->item.order);
            ++at;
        }
        ASSERT_EQ(at, expected.end());
    }
}

TEST_F(LnkTest, TakesUpEmptiedPlacesFromTheFirst)
{
    std::vector<void*> places;
    const auto add = [&] {
        void* const place = m_list.AddAndLock(nullptr, nullptr, true, false, true);
        m_list.Unlock();
        return place;
    };
    for (int i = 0; i < 10; ++i)
        places.push_back(add());
    m_list.Remove(nullptr, true, true);
    EXPECT_TRUE(m_list.IsEmpty());
    // The order counts too: the first new item must get the address that the first of the ten had.
    for (void* const place : places)
        EXPECT_EQ(add(), place);
}

TEST_F(LnkTest, KeepsItsLockAsPromised)
{
    const int key = 5;
    EXPECT_EQ(m_list.GetFirstAndLock("", OS_UNIT, __LINE__, true, true), nullptr);        // refused: not locked
    EXPECT_EQ(m_list.FindAndLock(__func__, OS_UNIT, __LINE__, &key), nullptr);            // not found: not locked
    EXPECT_EQ(m_list.GetFirstAndLock(__func__, OS_UNIT, __LINE__, true, true), nullptr);  // empty, and locked
    std::atomic<bool> added{false};
    std::thread other([&] {
        const LnkTestItem item{key};
        m_list.Add(&item);
        added = true;
    });
    // Add can't finish while the list is locked, so added stays false however the threads are
    // scheduled. Yielding gives a lock that doesn't hold the time to show it.
    for (int i = 0; i < 1000; ++i)
        std::this_thread::yield();
    EXPECT_FALSE(added);
    // Must come before the join, which would otherwise wait for a thread that waits for the lock.
    m_list.Unlock();
    other.join();
    EXPECT_NE(m_list.FindAndLock(__func__, OS_UNIT, __LINE__, &key), nullptr);
    m_list.Unlock();
}

TEST_F(LnkTest, ServesSeveralThreads)
{
    std::vector<std::thread> threads;
    for (int number = 0; number < 4; ++number)
        threads.emplace_back([this, number] {
            // Each thread uses a key of its own and removes one item at each odd i, just after
            // adding one, so there is a match each time: 500 - 250 = 250 stay.
            for (int i = 0; i < 500; ++i) {
                const LnkTestItem item{number};
                m_list.Add(&item);
                if (i % 2)
                    m_list.Remove(&number, false, true);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    std::vector<int> keys = Keys();
    for (int number = 0; number < 4; ++number)
        EXPECT_EQ(std::count(keys.begin(), keys.end(), number), 250);
}

TEST(LnkWithoutSize, StoresNothing)
{
    const COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    // With an item size of zero Add refuses, and the calls after it must cope with a list that has
    // neither items nor a compare function.
    COsLnk list(0, 4);
    EXPECT_FALSE(list.Add("x"));
    EXPECT_TRUE(list.IsEmpty());
    list.Remove(nullptr, true, true);
    list.Sort(CompareOrder, true);
}

}  // namespace
