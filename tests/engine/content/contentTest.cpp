#include "engine/content/content.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "engine/content/BeatAnalysis.h"
#include "engine/content/PitchAnalysis.h"
#include "tests/engine/content/contentFiles.h"
#include "tests/engine/content/makeAudio.h"
#include "tests/support/RealTimeGuard.h"

using namespace Zov::N4;

namespace {

double tone(int frame, int) {
    return 0.5 * std::sin(frame * 0.05);
}

struct CountedNode : content::RetireNode {
    explicit CountedNode(int& count) : count(count) {}
    ~CountedNode() override { ++count; }
    int& count;
    content::Ref<N4ContentItem> item;
};

}  // namespace

TEST(ContentStore, SharesItemsByPathUntilNobodyUsesThem) {
    const std::string path = writeContent("tones/tone.wav", makeAudio({}, tone));
    content::Store store;
    auto first = content::load(&store, "tones\\tone.wav", true);
    ASSERT_TRUE(first && first->loaded() && first->sample());
    EXPECT_STREQ(first->path(), "tones/tone.wav");
    EXPECT_EQ(content::load(&store, "tones/tone.wav", true), first);
    EXPECT_NE(content::load(&store, path.c_str(), true), first) << "another name";

    // An item without references lives until the next sweep, and can be taken up again before.
    N4ContentItem* const known = first.get();
    first.reset();
    first = content::load(&store, "tones/tone.wav", true);
    EXPECT_EQ(first.get(), known);
    content::sweep(&store);
    EXPECT_EQ(content::load(&store, "tones/tone.wav", true).get(), known);

    EXPECT_TRUE(store.rename("tones/tone.wav", "moved.wav"));
    EXPECT_EQ(content::load(&store, "moved.wav", true).get(), known);
    EXPECT_TRUE(content::load(&store, path.c_str(), true));
    EXPECT_FALSE(store.rename(path.c_str(), "moved.wav")) << "two under one name";

    // Replaced content: what the audio thread parts with goes in the next sweep, then the item itself.
    int deleted = 0;
    auto* node = new CountedNode(deleted);
    node->item = std::move(first);
    {
        RealTimeGuard guard;
        content::retire(&store, node);
    }
    content::sweep(&store);
    EXPECT_EQ(deleted, 1);
    content::sweep(&store);
    std::filesystem::remove(path);
    EXPECT_FALSE(content::load(&store, "moved.wav", true));
    EXPECT_FALSE(content::load(&store, "tones/tone.wav", true));
}

TEST(ContentStore, TellsMissingFromDamagedFiles) {
    content::Store store;
    EXPECT_FALSE(content::load(&store, "", true));
    EXPECT_FALSE(content::load(&store, nullptr, true));
    EXPECT_FALSE(content::load(&store, "missing.wav", true));

    writeContent("damaged.wav", "RIFF");
    const auto damaged = content::load(&store, "damaged.wav", true);
    ASSERT_TRUE(damaged);
    EXPECT_FALSE(damaged->loaded());
    EXPECT_FALSE(damaged->sample());
    EXPECT_FALSE(content::loadUsable(&store, "damaged.wav", content::Kind::sample));

    // Once mended, the file is read again although the damaged item still has a user.
    writeContent("damaged.wav", makeAudio({}, tone));
    EXPECT_TRUE(content::loadUsable(&store, "damaged.wav", content::Kind::map)) << "a sample is a map of one zone";
    EXPECT_FALSE(content::loadUsable(&store, "damaged.wav", content::Kind::tuning));
}

TEST(ContentStore, TellsWhenAnAuditionIsKept) {
    writeContent("audition.wav", makeAudio({}, tone));
    content::Store store;
    std::vector<const N4ContentItem*> kept;
    store.auditionKept = [&](N4ContentItem& item) { kept.push_back(&item); };
    const auto item = content::load(&store, "audition.wav", true, true);
    EXPECT_TRUE(item->isAudition());
    content::load(&store, "audition.wav", true, true);
    EXPECT_TRUE(kept.empty());
    content::load(&store, "audition.wav", true);
    content::load(&store, "audition.wav", true);
    EXPECT_EQ(kept, std::vector<const N4ContentItem*>{item.get()});
    EXPECT_FALSE(item->isAudition());
}

TEST(ContentStore, ItemsMayOutliveIt) {
    writeContent("survivor.wav", makeAudio({}, tone));
    auto store = std::make_unique<content::Store>();
    const auto item = content::load(store.get(), "survivor.wav", true);
    const auto unregistered = content::load(store.get(), "survivor.wav", false);
    EXPECT_EQ(unregistered, item);
    store.reset();
    EXPECT_EQ(item->sample()->frames, 1000);
}

TEST(ContentStore, ServesThreadsSideBySide) {
    writeContent("shared.wav", makeAudio({.frames = 5000}, tone));
    content::Store store;
    std::atomic<bool> done = false;
    std::atomic<int> failures = 0, deleted = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] {
            for (int turn = 0; turn < 200; ++turn) {
                const auto item = content::load(&store, "shared.wav", true);
                Sample* const sample = item ? item->sample() : nullptr;
                // Both threads see the same analysis, whoever made it.
                if (!sample || &sample->analysis<BeatAnalysis>() != sample->find(BeatAnalysis::tag) ||
                    sample->analysis<BeatAnalysis>().positions.size() < 2 ||
                    sample->analysis<PitchAnalysis>().pitchAt(0) <= 0)
                    ++failures;
                struct Node : content::RetireNode {
                    explicit Node(std::atomic<int>& count) : count(count) {}
                    ~Node() override { ++count; }
                    std::atomic<int>& count;
                };
                content::retire(&store, new Node(deleted));
            }
        });
    std::thread sweeper([&] {
        while (!done) content::sweep(&store);
    });
    for (auto& thread : threads) thread.join();
    done = true;
    sweeper.join();
    content::sweep(&store);
    EXPECT_EQ(failures, 0);
    EXPECT_EQ(deleted, 600);
}

TEST(ContentStore, GivesOtherFilesAsTheirBytes) {
    writeContent("wheels.bin", "abc");
    const auto item = content::loadUsable(nullptr, "wheels.bin", content::Kind::raw);
    ASSERT_TRUE(item);
    EXPECT_EQ(std::string(static_cast<const char*>(item->data()), item->size()), "abc");
}
