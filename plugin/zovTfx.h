// Preset files, ending in ".tfx": a row of chunks, each with a header that names its product.
#pragma once

#include <QtCore/QIODevice>
#include <QtCore/QString>
#include <map>
#include <optional>
#include <vector>

#include "framework/interfaces.h"

struct zovTfxData {
    std::map<int, std::vector<char>> chunks{};  // by id
    std::vector<float> controls{};              // normalised, by parameter index; the file's chunk `elck`
    bool complete = true;                       // false when the file was cut short or is damaged
};

class zovTfxReader {
public:
    explicit zovTfxReader(int product) : product_(product) {}
    std::optional<zovTfxData> read(const QString& path) const;  // nothing when the file can't be opened
    // Leaves out what other products wrote; of several chunks of one id the last stays.
    zovTfxData read(QIODevice& file) const;

private:
    int product_;
};

class zovTfxWriter {
public:
    explicit zovTfxWriter(int product) : product_(product) {}
    bool write(const zovTfxData& data, const QString& path) const;  // on failure the old file stays

private:
    int product_;
};
