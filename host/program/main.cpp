#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <iostream>
#include <optional>
#include <stdexcept>

#include "host/ComputerKeys.h"
#include "host/Options.h"
#include "host/Player.h"
#include "host/Session.h"
#include "host/View.h"
#include "host/WavFile.h"
#include "host/endSignals.h"
#include "host/presets.h"
#include "host/render.h"

namespace {

constexpr char help[] = R"(zelkhost [SONG.mid] [OUT.wav] [OPTION...]

Plays the instrument live and shows its editor. SONG.mid plays along, without its drums; its program changes step
through the presets. With OUT.wav it renders into that file instead, faster than real time.

  --seconds S      renders for so long; otherwise until the last note has died away
  --view           shows the editor while rendering too
  --shot FILE      writes a picture of the editor as PNG, then ends
  --load FILE      continues a session
  --save FILE      keeps the session at the end
  --variant CODE   "mono" for one channel
  --rate HZ        sample rate
  --block FRAMES   frames in one call while rendering, 1 to 8192
  --plugin FILE    another plug-in
)";

using Clock = std::chrono::steady_clock;

struct Files {
    std::string song, wav;
};

Files filesByKind(const std::vector<std::string>& paths) {
    Files files;
    for (const std::string& path : paths) {
        std::string kind = std::filesystem::path(path).extension().string();
        for (char& c : kind) c = static_cast<char>(std::tolower(c));
        if (kind != ".mid" && kind != ".wav")
            throw std::runtime_error("\"" + path + "\" is neither a .mid nor a .wav file.");
        std::string& file = kind == ".mid" ? files.song : files.wav;
        if (!file.empty()) throw std::runtime_error("Only one " + kind + " file can be named.");
        file = path;
    }
    return files;
}

void renderFile(Instance& instance, const Song& song, RenderOptions options, const std::string& path) {
    WavFile file(path, instance.channelCount(), static_cast<int>(instance.sampleRate()));
    const auto start = Clock::now();
    auto shown = start;
    bool anyShown = false;
    std::int64_t frames = 0;
    options.write = [&](const float* const* channels, int count) {
        if (askedToEnd()) throw std::runtime_error("Ended before " + path + " was complete.");
        file.write(channels, count);
        frames += count;
    };
    options.progress = [&](double part) {
        if (Clock::now() - shown < std::chrono::seconds(1) || !isatty(STDERR_FILENO)) return;
        shown = Clock::now();
        anyShown = true;
        std::fprintf(stderr, "\rRendering: %.0f %%", part * 100);
    };
    renderSong(instance, song, options);
    file.close();
    const double seconds = frames / instance.sampleRate();
    const double taken = std::chrono::duration<double>(Clock::now() - start).count();
    std::printf("%s%s: %.1f s of sound, rendered %.0f times faster than real time\n", anyShown ? "\r" : "",
                path.c_str(), seconds, seconds / taken);
}

// Until the window is closed.
void playLive(Instance& instance, const Song& song, std::optional<View>& view) {
    if (!song.events.empty()) instance.play(song);
    Player player(instance);
    const ComputerKeys keys(view->window(), player.keys);
    view->setTitle(instance.module().names.at(0) + " - the keys A W S E D F T G ... play, A is middle C" +
                   (player.isHeard() ? "" : " - no sound device"));
    std::printf("%s\n", player.report.c_str());
    std::fflush(stdout);
    // From here on the plug-in prints a line for every click. Developers find them by sending the output elsewhere.
    if (isatty(STDOUT_FILENO) && !std::freopen("/dev/null", "w", stdout)) std::clearerr(stdout);
    while (!view->isClosed() && !askedToEnd()) {
        instance.module().handleEvents(50);
        view->idle();
        instance.idle();
        player.idle();
    }
}

void run(const Options& options) {
    // What can be wrong with the user's files is told before anything opens.
    const auto [songFile, wav] = filesByKind(options.files);
    const bool rendersFile = !wav.empty(), takesPicture = options.has("shot");
    RenderOptions rendering;
    rendering.block = static_cast<int>(options.number("block", 512, 1, 8192));
    rendering.seconds = options.number("seconds", 0, 0.001, 24 * 3600);
    const double usualRate = rendersFile || takesPicture ? 44100 : Player::preferredSampleRate();
    const float rate = static_cast<float>(options.number("rate", usualRate, 8000, 384000));
    Song song =
        songFile.empty() ? Song() : readFile(songFile, [rate](Bytes bytes) { return parseMidiFile(bytes, rate); });
    leaveOutDrums(song);
    if (rendersFile && song.events.empty() && !options.has("seconds"))
        throw std::runtime_error("There is nothing to render into " + wav + ": name a song or --seconds.");
    const std::vector<Chunk> session = options.has("load")     ? readFile(options.text("load"), &parseSession)
                                       : options.has("plugin") ? std::vector<Chunk>()
                                                               : openingSession(ZELK_PRESETS);
    if (takesPicture) NewFile(options.text("shot"), View::pictureBeginning);
    if (options.has("save")) NewFile(options.text("save"), sessionBeginning);

    catchEndSignals();
    installPresets(ZELK_PRESETS);
    installContent(ZELK_CONTENT);
    const Module module(options.has("plugin") ? options.text("plugin") : ZELK_PLUGIN);
    const aax::InstrumentSetup* variant = module.variant(options.text("variant"));
    if (!variant) throw std::runtime_error("The plug-in has no variant \"" + options.text("variant") + "\".");
    Instance instance(module, *variant, rate);
    instance.restore(session);
    instance.idle();

    std::optional<View> view;
    if (!rendersFile || takesPicture || options.has("view")) view.emplace(instance);
    if (rendersFile) renderFile(instance, song, rendering, wav);
    if (takesPicture) {
        for (int i = 0; i < 70; ++i) {  // the header greets for three seconds
            module.handleEvents(50);
            view->idle();
        }
        view->writePicture(options.text("shot"));
    }
    if (!rendersFile && !takesPicture) playLive(instance, song, view);
    if (options.has("save")) writeSession(options.text("save"), instance.save());
}

}  // namespace

int main(int count, char** arguments) try {
    if (count == 2 && std::string(arguments[1]) == "--help") {
        std::fputs(help, stdout);
        return 0;
    }
    run(Options(count, arguments, help));
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
