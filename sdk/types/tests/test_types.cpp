/*
 * Pins down how tables, shared arrays and the value functions behave at their edges: growth,
 * self-assignment, zero vectors, malformed hex text and the printed forms. The tests share only
 * expectNear, for results that carry rounding error.
 */
#include "sdk/types/table.h"
#include "sdk/types/value_functions.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace KUtils;

namespace {

TEST(Table, Growth) {
    // A step of 100 rounds up to the next multiple above, so 100 wanted elements give 100 + 100 -
    // 0 = 200 unless exact is set. Step 0 doubles instead: from 3 over 6 to 12.
    struct {
        int step, before, wanted, exact, capacity;
    } cases[] = {{100, 0, 1, 0, 100}, {100, 0, 100, 0, 200}, {100, 0, 100, 1, 100}, {100, 0, 101, 0, 200},
                 {0, 0, 10, 0, 10},   {0, 3, 10, 0, 12},     {100, 300, 5, 0, 300}};
    for (auto [step, before, wanted, exact, capacity] : cases) {
        IntTable table(step);
        table.setCount(before, 1);
        table.setCount(wanted, exact);
        EXPECT_EQ(table.getCapacity(), capacity) << step << ' ' << before << ' ' << wanted;
        EXPECT_EQ(table.count(), wanted);
    }
}

TEST(Table, ElementsSurvive) {
    StringTable table;
    for (int i = 0; i < 100; i++) table.append(std::to_string(i).c_str());
    table.append(table[7]); // lies in the storage that grows
    EXPECT_EQ(table[100], "7");
    EXPECT_EQ(table.getCapacity(), 200);
    table.setCount(1);
    table.setCount(3);
    EXPECT_EQ(table[2], "2") << "a smaller count releases nothing";

    StringTable copy(0);
    copy = table;
    copy[0] = "new";
    EXPECT_EQ(table[0], "0");
    // Self-assignment has to return early: setCount(0) would otherwise empty the source as well.
    table = *&table;
    EXPECT_EQ(table.count(), 3);
    table.freeMem();
    EXPECT_EQ(table.getCapacity(), 0);
    EXPECT_EQ(copy[2], "2");
}

TEST(RefList, ViewsAndSharedArrays) {
    int numbers[] = {1, 2, 3};
    IntRefList view(numbers, 3);
    view[1] = 5;
    view.freeMem();
    EXPECT_FALSE(view);
    EXPECT_EQ(numbers[1], 5);

    RefList<CharString> first;
    first.alloc(3);
    EXPECT_EQ(first[2].c_str(), nullptr);
    first[0] = "shared";
    RefList<CharString> second = first, third;
    third = second;
    third = *&third;
    first.freeMem();
    second.freeMem();
    EXPECT_EQ(third.count(), 3);
    EXPECT_EQ(third[0], "shared");
}

TEST(Table, FromHex) {
    IntTable table;
    table.setCount(2);
    // Two entries take 16 characters, so the trailing 12 is ignored; FFFFFFFF wraps to -1.
    fillIntTableFromHex("0000000aFFFFFFFF12", table);
    EXPECT_EQ(table[0], 10);
    EXPECT_EQ(table[1], -1);
    // Parsing of a group stops at the first character that is no hex digit: 12zz5678 gives 0x12,
    // and a group that begins with several minus signs gives 0.
    fillIntTableFromHex("12zz5678-------1000000030000000400000005", table);
    EXPECT_EQ(table[0], 0x12);
    EXPECT_EQ(table[1], 0);
}

void expectNear(const Vector& a, const Vector& b) { EXPECT_LT((a - b).length(), 1e-5f) << a << b; }

TEST(Vectors, SizesAndTurns) {
    EXPECT_EQ(getUnitVector0({}), Vector());
    EXPECT_EQ(normalize0({}), Vector());
    EXPECT_EQ(setSize({1e-13f, 0, 0}, 5), Vector(1e-13f, 0, 0));
    expectNear(setSize({3, 0, 4}, 10), {6, 0, 8});
    // The cross product is (0, 3, 0), the sum (3, 3, 0), and scaling back to length 3 gives 3 /
    // sqrt(2) = 2.12132.
    expectNear(rotate({3, 0, 0}, {0, 0, 1}), {2.12132f, 2.12132f, 0});
    EXPECT_EQ(minComponent({1, -1, 2}), 0);
    EXPECT_EQ(maxComponent({1, -3, 3}), 1);
    EXPECT_EQ(maxRealComponent({1, -3, 3}), 2);
}

TEST(Matrices, Frames) {
    Matrix skewed({2, 0, 0}, {1, 1, 0}, {0, 0, 3});
    // The direction of the skewed second axis does not count; only its length sqrt(2) returns in
    // makeOrthogonal.
    EXPECT_EQ(makeOrthonormal(skewed), Matrix::identity());
    Matrix straight = makeOrthogonal(skewed);
    expectNear(straight.f[1], {0, std::sqrt(2.0f), 0});
    expectNear(straight.f[2], {0, 0, 3});
    EXPECT_EQ(inverse0(Matrix({1, 0, 0}, {}, {0, 0, 1})), Matrix());
    expectNear((inverse(skewed) * skewed).f[1], {0, 1, 0});

    double quarter = M_PI / 2;
    expectNear(makeRotMatrix(0, quarter).f[1], {0, 0, -1});
    expectNear(makeRotMatrix(1, quarter).f[0], {0, 0, 1});
    expectNear(makeRotMatrix(2, quarter).f[0], {0, -1, 0});

    Transform t(makeRotMatrix(2, 0.3), {1, 2, 3});
    expectNear(inverse(t) * (t * Vector(4, 5, 6)), {4, 5, 6});
}

TEST(Colors, Changes) {
    EXPECT_EQ(clamp({0.5f, -1, 2}, 0, 1), Color(0.5f, 0, 1));
    EXPECT_EQ(makeValid({0.5f, -1, INFINITY}), Color(0.5f, 0, 0));
    EXPECT_TRUE(Color(0, -1, 0).isBlack());
    EXPECT_EQ(makeIntColor(1), Color(0.5f, 0, 0));
    EXPECT_EQ(makeIntColor(2), Color(0, 0.5f, 0));
    // 8 is bit 3, the second bit for red, which lands on 64 of 256.
    EXPECT_EQ(makeIntColor(8), Color(0.25f, 0, 0));
    EXPECT_EQ(contrast({0.75f, 0.5f, 0.25f}, 2), Color(1, 0.5f, 0));
    // Grey is (0.9 + 0.3 + 0) / 3 = 0.4, and factor 0 leaves nothing else.
    EXPECT_NEAR(saturate({0.9f, 0.3f, 0}, 0).g, 0.4f, 1e-6f);
}

TEST(Texts, Values) {
    std::ostringstream text;
    text << Vector(1, 2.5f, 1e-7f) << '|' << Color(1, 2, 3) << '|' << AColor(1, 2, 3, 4) << '|'
         << Matrix::identity() << '|' << Transform(Matrix::identity(), {4, 5, 6}) << '|';
    // The spaces after some of the closing brackets belong to the format.
    EXPECT_EQ(text.str(), "KUtils::Vector(1, 2.5, 1e-07) |KUtils::Color(1, 2, 3)|KUtils::AColor(1, 2, 3, 4) |"
                          "KUtils::Matrix([ 1, 0, 0 ], [ 0, 1, 0 ], [ 0, 0, 1 ] )|"
                          "KUtils::Transform( KUtils::Matrix([ 1, 0, 0 ], [ 0, 1, 0 ], [ 0, 0, 1 ] ), "
                          "KUtils::Vector( [ 4, 5, 6 ] ) ) |");
}

} // namespace
