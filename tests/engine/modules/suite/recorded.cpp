// Stored patches have to go on sounding as they do. recorded.txt has a row for each module and round, of three takes:
// the piece, its tail, and the piece again after half of the values were turned over. A take is four levels in dB:
// left, its highs, right, its highs. The row of a part that plays others ends with three numbers for its events.
#include <gtest/gtest.h>
#include <sys/file.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <iomanip>
#include <iterator>
#include <map>
#include <sstream>

#include "tests/engine/modules/suite/Subject.h"
#include "tests/engine/modules/suite/checks.h"

namespace {

// Means of the levels of short stretches, so that the quiet ones count too. Further channels join the two sides.
void writeLevels(std::ostream& row, const SurroundSignal& sound) {
    constexpr int stretch = 500;
    const int stretches = static_cast<int>(sound[0].size()) / stretch;
    for (int side = 0; side < 2; ++side) {
        double level = 0, highs = 0, before = 0;
        for (int start = 0; start < stretches * stretch; start += stretch) {
            double power = 0, highPower = 0;
            for (int i = start; i < start + stretch; ++i) {
                double x = 0;
                for (int pair = 0; 2 * pair < std::ssize(sound); ++pair) x += sound[2 * pair + side][i] / (1 + pair);
                power += x * x;
                highPower += (x - before) * (x - before);
                before = x;
            }
            level += 10 * std::log10(power / stretch + 1e-9);  // what lies far below -90 dB may be rounding
            highs += 10 * std::log10(highPower / stretch + 1e-9);
        }
        row << ' ' << level / stretches << ' ' << highs / stretches;
    }
}

// Their count, a checksum of their times and whole numbers, and a weighted sum of all that may be rounded.
void writeEvents(std::ostream& row, const std::vector<HeardEvent>& events) {
    std::int64_t checksum = 0;
    double sum = 0;
    const auto mix = [&](auto... wholes) { ((checksum = (checksum * 131 + wholes) % 999983), ...); };
    for (const auto& [frame, listener, e] : events) {
        const bool hasPitch = e.status == MidiEvent::Retune || e.status == MidiEvent::PitchState;
        mix(frame, listener, e.status, e.data1, e.data2, e.data3, e.releaseHeld, e.slice, e.chord, e.alternation,
            hasPitch ? 0 : e.transposition);
        const float reals[] = {hasPitch ? e.pitch : 0, e.finePitch, e.gain, e.pan, e.cutoff, e.decay, e.start};
        for (double weight = 1; const float real : reals) sum += real * weight++;
    }
    row << ' ' << events.size() << ' ' << checksum << ' ' << sum;
}

std::string rowOf(const std::string& type, int round) {
    Subject subject(type, round % 2 ? 44100 : 48000, channelsIn(round));
    subject.setRound(round);
    subject.setTempo(120 + 25 * round);
    std::ostringstream row;
    row << std::fixed << std::setprecision(2);
    const auto play = [&] {
        SurroundSignal sound = subject.play(second).sound;
        // All but effects pass the music on, which would drown what they add.
        for (int channel = 0; channel < channelsIn(round) && !subject.isEffect(); ++channel)
            std::ranges::transform(sound[channel], music()[channel], sound[channel].begin(), std::minus());
        writeLevels(row, sound);
    };
    play();
    writeLevels(row, subject.processAll({std::vector<float>(second / 2)}));
    std::vector<HeardEvent> events = subject.heard;
    for (const int index : subject.free)
        if (index % 2 == round / 2 % 2) subject.setLive(index, 1 - subject->getParameter(index));
    subject.poll();
    play();
    events.insert(events.end(), subject.heard.begin(), subject.heard.end());
    if (subject.playsOthers()) writeEvents(row, events);
    return row.str();
}

// Compilers and their options leave the numbers as they are; a library that rounds otherwise moves them a little.
bool agree(const std::string& a, const std::string& b) {
    std::istringstream first(a), other(b);
    using Numbers = std::istream_iterator<double>;
    return std::equal(Numbers(first), {}, Numbers(other), {},
                      [](double x, double y) { return std::abs(x - y) < 0.025; });
}

}  // namespace

void soundsAsRecorded(const std::string& type) {
    const char* const path = "tests/engine/modules/suite/recorded.txt";
    const bool updates = std::getenv("UPDATE");
    const std::unique_ptr<FILE, int (*)(FILE*)> lock(updates ? std::fopen(path, "a") : nullptr, std::fclose);
    if (lock) flock(fileno(lock.get()), LOCK_EX);  // tests run side by side

    std::map<std::string, std::string> rows;
    std::ifstream in(path);
    for (std::string name, row; std::getline(in, name, ':') && std::getline(in, row);) rows[name] = row;

    std::string differences;
    for (int round = 0; round < 8; ++round) {
        const std::string name = type + ' ' + std::to_string(round), row = rowOf(type, round);
        if (agree(rows[name], row)) continue;
        differences += "was " + name + ':' + rows[name] + "\nis  " + name + ':' + row + '\n';
        rows[name] = row;
    }
    if (updates) {
        std::ofstream out(path);
        for (const auto& [name, row] : rows) out << name << ':' << row << '\n';
        EXPECT_TRUE(out.flush()) << path;
    } else if (!differences.empty()) {
        ADD_FAILURE() << differences << "If the module is new, or stored patches are meant to sound otherwise:\n"
                      << "    UPDATE=1 ./test SoundsAsRecorded/" << type << '$';
    }
}
