// The programs as people start them.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <QImage>
#include <csignal>
#include <cstdio>
#include <map>
#include <set>

#include "engine/content/Sample.h"
#include "framework/N4File.h"
#include "host/Session.h"
#include "presets/content/Wave.h"
#include "tests/support/TemporaryHome.h"
#include "tests/support/signals.h"

namespace {

using namespace std::filesystem;

struct Outcome {
    int code;  // -1 when a signal ended it
    std::string text;
};

// Runs a command of the shell. Sends it the signal once it has printed interruptAt.
Outcome enter(const std::string& command, const char* interruptAt = nullptr, int signal = SIGINT) {
    std::FILE* output = popen(("exec 2>&1; echo $$; " + command).c_str(), "r");
    Outcome outcome{};
    char line[1000];
    const pid_t process = std::fgets(line, sizeof line, output) ? std::atoi(line) : 0;
    while (std::fgets(line, sizeof line, output)) {
        outcome.text += line;
        if (!interruptAt || outcome.text.find(interruptAt) == std::string::npos) continue;
        interruptAt = nullptr;
        kill(process, signal);
    }
    const int status = pclose(output);
    outcome.code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    return outcome;
}

testing::AssertionResult succeeds(const Outcome& outcome) {
    return (outcome.code == 0 ? testing::AssertionSuccess() : testing::AssertionFailure())
           << "exit code " << outcome.code << ": " << outcome.text;
}

struct Sound {
    int channels = 0;
    double seconds = 0;
    std::vector<float> left;
};

Sound soundOf(const char* path) {
    const std::unique_ptr<N4File> file(N4FileOpenHook(path, false));
    const auto sample = file ? Zov::N4::readAudioFile(*file, path) : nullptr;
    if (!sample || !sample->floats()) return {};
    Sound sound{sample->channels, sample->frames / sample->rate, {}};
    for (int i = 0; i < sample->frames; ++i) sound.left.push_back(sample->floats()[i * sample->channels]);
    return sound;
}

// In a folder with a song and with files that nobody wants to lose.
class CommandLine : public testing::Test {
protected:
    CommandLine() {
        // Only test programs know by themselves what Qt and its neighbours leak.
        setenv("LSAN_OPTIONS", ("suppressions='" + (root_ / "tests/support/suppressions/leaks").string() + "'").c_str(),
               1);
        setenv("PATH", (ZELK_PROGRAMS ":" + std::string(std::getenv("PATH"))).c_str(), 1);
        unsetenv("QT_QPA_PLATFORM");
        current_path(home_.path);
        const std::string header("MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0", 21);
        write("song.mid",
              header + std::string("\x0B\x00\x90\x3C\x64\x60\x3C\x00\x00\xFF\x2F\x00", 12));  // half a second
        write("empty.mid", header + std::string("\x04\x00\xFF\x2F\x00", 5));
        write("cut.mid", header);
        write("mine.wav", "RIFF, recorded by hand");
        write("mine.wav.new", "named by hand");
        write("mine.png", "\x89PNG, drawn by hand");
        write("cut.session", "ZovSess1, and then nothing of use");
        write("drum.xml", "<N4Patch><N4Part Type=\"DrumSynth\" id=\"kick\"/></N4Patch>");
        write("organ.xml", "<N4Patch><N4Part Type=\"TonewheelOrgan\"><Content>notes.txt</Content></N4Part></N4Patch>");
        write("notes.txt", "To be done");
        Wave{{0, 0, 0}, 3}.write(home_.path / "three.wav");
    }
    ~CommandLine() override { current_path(root_); }

    static void write(const path& file, const std::string& content) {
        std::ofstream(file, std::ios::binary) << content;
    }

    static std::map<std::string, std::string> files() {
        std::map<std::string, std::string> found;
        for (const auto& entry : directory_iterator("."))
            if (entry.is_regular_file())
                found[entry.path().filename()] =
                    readFile(entry.path(), [](Bytes bytes) { return std::string(bytes.begin(), bytes.end()); });
        return found;
    }

    const path root_ = current_path();

private:
    const TemporaryHome home_;
};

TEST_F(CommandLine, WrongOnesSaySoAndLeaveEveryFileAsItWas) {
    const auto before = files();
    for (const auto& [command, complaint] : std::vector<std::pair<std::string, std::string>>{
             {"zelkhost --sing", "There is no option --sing"},
             {"zelkhost notes.txt", "neither a .mid nor a .wav"},
             {"zelkhost mine.wav", "nothing to render into mine.wav"},
             {"zelkhost empty.mid mine.wav", "nothing to render into mine.wav"},
             {"zelkhost cut.mid mine.wav", "cut.mid is cut short"},
             {"zelkhost none.mid mine.wav", "none.mid can't be opened"},
             {"zelkhost song.mid mine.wav take2.wav", "Only one .wav"},
             {"zelkhost song.mid mine.wav --seconds", "--seconds needs a value"},
             {"zelkhost song.mid mine.wav --seconds 0", "--seconds can't be \"0\""},
             {"zelkhost song.mid mine.wav --block 8193", "--block can't be \"8193\""},
             {"zelkhost song.mid mine.wav --rate high", "--rate can't be \"high\""},
             {"zelkhost song.mid mine.wav --load none", "none can't be opened"},
             {"zelkhost song.mid mine.wav --load notes.txt", "notes.txt is no session"},
             {"zelkhost song.mid mine.wav --load cut.session", "cut.session is damaged"},
             {"zelkhost song.mid mine.wav --variant quad", "no variant \"quad\""},
             {"zelkhost song.mid mine.wav --plugin notes.txt", "notes.txt is no plug-in"},
             {"zelkhost song.mid mine.wav --save song.mid", "song.mid is a file of another kind"},
             {"zelkhost song.mid mine.wav --shot mine.wav", "mine.wav is a file of another kind"},
             {"zelkhost song.mid mine.wav --save no/folder", "no/folder can't be written"},
             {"zelkhost song.mid mine.wav --save ''", "can't be written"},
             {"zelkhost song.mid no/folder.wav", "no/folder.wav can't be written"},
             {"zelkhost --shot no/folder.png", "no/folder.png can't be written"},
             {"hear song.mid mine.wav", "hear PATCH SONG.mid OUT.wav"},
             {"hear drum.xml song.mid mine.wav --sing", "There is no option --sing"},
             {"hear drum.xml song.mid mine.wav --rate 0", "--rate can't be \"0\""},
             {"hear drum.xml cut.mid mine.wav", "cut.mid is cut short"},
             {"hear notes.txt song.mid mine.wav", "notes.txt: "},
             {"hear organ.xml song.mid mine.wav", "Content doesn't take \"notes.txt\""},
             {"hear drum.xml song.mid drum.xml", "drum.xml is a file of another kind"},
             {"hear drum.xml song.mid mine.wav --input notes.txt", "notes.txt can't be read"},
             {"hear drum.xml song.mid mine.wav --input three.wav", "three.wav has more than two channels"},
             {"hear drum.xml song.mid mine.wav --input ./mine.wav", "mine.wav is the input"},
             // A disk that is full halfway
             {"trap '' XFSZ; ulimit -f 100; zelkhost song.mid mine.wav --seconds 10", "mine.wav can't be written"},
         }) {
        const Outcome outcome = enter(command);
        EXPECT_EQ(outcome.code, 1) << command;
        EXPECT_NE(outcome.text.find(complaint), std::string::npos) << command << ": " << outcome.text;
        EXPECT_EQ(files(), before) << command;
    }
}

TEST_F(CommandLine, ExplainThemselvesInAnyFolder) {
    const path link = current_path() / "link";
    current_path(root_ / "host");
    for (const std::string command : {"play", "hear", "test", "fuzz", "bench", ".ci/run"}) {
        const Outcome help = enter("../" + command + " --help");
        EXPECT_TRUE(succeeds(help));
        EXPECT_NE(help.text.find(command), help.text.npos);
        create_symlink(root_ / command, link);
        EXPECT_EQ(enter(link.string() + " --help").text, help.text);
        remove(link);
    }
}

TEST_F(CommandLine, RenderSongs) {
    permissions("mine.wav", perms::owner_read | perms::owner_write);
    ASSERT_TRUE(succeeds(enter("zelkhost song.mid mine.wav & zelkhost song.mid mine.wav && wait $!"))) << "two at once";
    EXPECT_EQ(status("mine.wav").permissions(), perms::owner_read | perms::owner_write) << "still closed to others";
    EXPECT_EQ(files()["mine.wav.new"], "named by hand");
    const Sound whole = soundOf("mine.wav");
    EXPECT_EQ(whole.channels, 2);
    EXPECT_GT(whole.seconds, 1);  // half a second of song, and the silence that tells its end
    EXPECT_LT(whole.seconds, 15);
    EXPECT_GT(levelDb({whole.left.data(), whole.left.size() / 2}), -50);
    EXPECT_LT(levelDb({&whole.left[whole.left.size() - 10000], 10000}), -80);

    ASSERT_TRUE(succeeds(enter("zelkhost song.mid one.wav --variant mono --seconds 0.5 --rate 48000 --block 64")));
    const Sound mono = soundOf("one.wav");
    EXPECT_EQ(mono.channels, 1);
    EXPECT_EQ(mono.left.size(), 24000u);
    EXPECT_GT(levelDb(mono.left), -50);
}

// The drum needs the shared content, which an empty home lacks.
TEST_F(CommandLine, HearPatches) {
    const std::string examples = "'" + (root_ / "host/hear").string() + "'/";
    ASSERT_TRUE(succeeds(enter("hear drum.xml song.mid mine.wav --tail 0.25")));
    EXPECT_TRUE(succeeds(enter("hear drum.xml song.mid /dev/null"))) << "to read the level only";
    ASSERT_TRUE(succeeds(enter("hear " + examples + "echo.xml - echo.wav --input mine.wav --tail 1")));
    ASSERT_TRUE(succeeds(enter("hear " + examples + "band.xml " + examples + "band.mid band.wav")));
    const Sound drum = soundOf("mine.wav"), echo = soundOf("echo.wav"), band = soundOf("band.wav");
    EXPECT_EQ(drum.seconds, 0.75);
    EXPECT_GT(levelDb(drum.left), -40);
    EXPECT_GT(levelDb({&echo.left[36000], 48000}), -60) << "after the end of the input";
    EXPECT_GT(levelDb(band.left), -40);

    std::string parts;
    for (int i = 0; i < 24; ++i) parts += "<N4Part Type=\"TestSynth\"><Level>0.1</Level></N4Part>";
    write("choir.xml", "<N4Patch>" + parts + "</N4Patch>");
    ASSERT_TRUE(succeeds(enter("hear choir.xml song.mid choir.wav --tail 0")));
    EXPECT_NEAR(levelDb(soundOf("choir.wav").left), -11.5, 0.5) << "ten voices reach -19 dB";
}

// Alone, the plug-in starts with another sound than the host gives it.
TEST_F(CommandLine, ContinueSessions) {
    const std::string render = "zelkhost song.mid --seconds 1 ";
    ASSERT_TRUE(succeeds(enter(render + "bare.wav --plugin '" ZELK_PLUGIN "' --save bare.session")));
    ASSERT_TRUE(succeeds(enter(render + "loaded.wav --load bare.session")));
    ASSERT_TRUE(succeeds(enter(render + "usual.wav")));
    const Sound bare = soundOf("bare.wav"), loaded = soundOf("loaded.wav"), usual = soundOf("usual.wav");
    EXPECT_GT(levelDb(bare.left), -50);
    EXPECT_TRUE(soundAlike(loaded.left, bare.left, 44100));
    EXPECT_FALSE(soundAlike(usual.left, bare.left, 44100));
}

// On a display of its own, where no other test's window hides it.
TEST_F(CommandLine, ShowTheEditor) {
    ASSERT_TRUE(succeeds(enter("xvfb-run -a -s '-screen 0 1280x800x24' zelkhost --shot mine.png")));
    const QImage picture("mine.png");
    std::set<QRgb> colours;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x) colours.insert(picture.pixel(x, y));
    EXPECT_GT(colours.size(), 200u);
}

TEST_F(CommandLine, PlayUntilInterruptedAndKeepTheSession) {
    if (!std::getenv("DISPLAY")) GTEST_SKIP() << "without a display";
    for (const int signal : {SIGINT, SIGHUP}) {  // Ctrl+C, and the terminal's window closed
        ASSERT_TRUE(succeeds(enter("exec zelkhost song.mid --save live.session", "device", signal)));
        EXPECT_GE(readFile("live.session", &parseSession).size(), 3u);
        remove("live.session");
    }
}

}  // namespace
