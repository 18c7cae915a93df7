#include "framework/keyedData.h"

#include <gtest/gtest.h>

#include <array>
#include <limits>

#include "framework/kxDSP.h"

namespace {

template <typename T>
concept Answerable = requires(T&& value, int length) {
    answer(std::forward<T>(value), length);
};
static_assert(Answerable<int&> && Answerable<std::string&> && Answerable<std::span<float>>);
static_assert(!Answerable<int> && !Answerable<std::string> && !Answerable<std::vector<char>>, "they would dangle");
static_assert(!Answerable<const char*&> && !Answerable<std::string_view&>, "their own bytes say nothing");

// Answers what it was told last.
struct Echo : kxDSP_Parent {
    Echo() : kxDSP_Parent(nullptr) {}
    bool setData(int, const void* bytes, int length) override {
        const auto given = bytesOf(bytes, length);
        kept.assign(given.begin(), given.end());
        return true;
    }
    const void* getData(int, int& length) override { return answer(kept, length); }
    std::vector<char> kept;
};

TEST(KeyedData, NullShortAndNonFiniteBytesGiveNothing) {
    const char bytes[] = {0, 7, 0, 0, 0, 2};
    for (const int length : {-1, 0, 3}) EXPECT_FALSE(valueOf<std::int32_t>(bytes + 1, length));
    EXPECT_FALSE(valueOf<std::int32_t>(nullptr, 4));
    EXPECT_EQ(valueOf<std::int32_t>(bytes + 1, 5), 7);
    EXPECT_FALSE(exactValueOf<std::int32_t>(bytes + 1, 5));
    EXPECT_EQ(valueOf<bool>(bytes + 5, 1), true);
    const float infinite = std::numeric_limits<float>::infinity();
    EXPECT_FALSE(valueOf<float>(&infinite, 4));

    int seen = 0;
    EXPECT_FALSE(withValue<std::int32_t>(bytes + 1, 3, [&](int value) { seen += value; }));
    EXPECT_TRUE(withValue<std::int32_t>(bytes + 1, 4, [&](int value) { seen += value; }));
    EXPECT_FALSE(withValue<std::int32_t>(bytes + 1, 4, [](int value) { return value < 7; }));
    EXPECT_EQ(seen, 7);

    EXPECT_EQ(textOf("ab\0cd", 5), "ab");
    EXPECT_EQ(textOf("abcd", 3), "abc");
    EXPECT_EQ(textOf("abcd", -1), "");
    EXPECT_EQ(textOf(nullptr, 4), "");
}

TEST(KeyedData, WhatIsToldComesBack) {
    Echo node;
    tell(node, 1, std::array{1.5f, 2.5f});
    EXPECT_EQ((ask<std::array<float, 2>>(node, 1)), (std::array{1.5f, 2.5f}));
    EXPECT_FALSE(ask<float>(node, 1));
    tell(node, 1, std::string("name"));
    EXPECT_EQ(askBytes(node, 1).size(), 5u);
    EXPECT_EQ(askText(node, 1), "name");
    tell(node, 1);
    EXPECT_TRUE(askBytes(node, 1).empty());
}

TEST(KeyedData, ACopyLastsWhileOtherKeysAreAnswered) {
    Answers answers;
    int length = 0;
    const void* const number = answers.copy<float>(1, Relaxed<float>(0.25f), length);
    const void* const text = answers.copy(2, std::string("text"), length);
    EXPECT_EQ(length, 5);
    EXPECT_EQ(answers.copy(3, std::string(), length), nullptr);
    EXPECT_EQ(length, 0);
    EXPECT_EQ(valueOf<float>(number, 4), 0.25f);
    EXPECT_EQ(textOf(text, 5), "text");
}

}  // namespace
