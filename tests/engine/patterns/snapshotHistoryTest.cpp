#include "engine/patterns/SnapshotHistory.h"

#include <gtest/gtest.h>

#include "engine/patterns/EditStateBuffer.h"

using namespace Zov::N4;

namespace {

// A state is told by its length.
Image state(int length) {
    return Image(length, std::byte{1});
}
int lengthOf(const Image* image) {
    return image ? static_cast<int>(image->size()) : -1;
}

}  // namespace

TEST(SnapshotHistory, StepsThroughASeries) {
    SnapshotHistory history(30);
    EXPECT_FALSE(history.undo() || history.redo());
    for (int length : {1, 2, 3}) history.push(state(length));
    EXPECT_EQ(lengthOf(history.undo()), 2);
    EXPECT_EQ(lengthOf(history.undo()), 1);
    EXPECT_EQ(lengthOf(history.undo()), -1);
    EXPECT_EQ(history.redoSteps(), 2);
    EXPECT_EQ(lengthOf(history.redo()), 2);

    history.push(state(4));
    EXPECT_EQ(lengthOf(history.redo()), -1);
    EXPECT_EQ(lengthOf(history.undo()), 2);

    history.restart(state(5));
    EXPECT_EQ(history.undoSteps() + history.redoSteps(), 0);
    EXPECT_EQ(history.base(), state(5));
}

TEST(SnapshotHistory, WhenFullNeverComesRoundToTheNewest) {
    SnapshotHistory history(10);
    history.restart(state(100));
    for (int length = 1; length <= 14; ++length) history.push(state(length));
    EXPECT_EQ(history.undoSteps(), 9);
    for (int length = 13; length >= 5; --length) EXPECT_EQ(lengthOf(history.undo()), length);
    EXPECT_FALSE(history.undo());
    EXPECT_EQ(history.base(), state(100));
}

TEST(EditStateBuffer, KeepsTheNewestBytesOfEachKey) {
    EditStateBuffer buffer;
    buffer.store(7, "abc", 3);
    buffer.store(7, "de", 2);
    buffer.store(7, "f", -1);
    buffer.store(8, nullptr, 0);
    EXPECT_EQ(*buffer.find(7), (Image{std::byte{'d'}, std::byte{'e'}}));
    EXPECT_EQ(lengthOf(buffer.find(8)), 0);
    EXPECT_FALSE(buffer.find(9));
}
