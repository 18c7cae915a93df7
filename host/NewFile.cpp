#include "host/NewFile.h"

#include <unistd.h>

#include <stdexcept>

using namespace std::filesystem;

NewFile::NewFile(const path& place, std::string_view beginning)
    : place_(is_regular_file(place) ? canonical(place) : place), written_(place_) {
    bool possible = place.has_filename();
    if (is_regular_file(place_)) {
        std::fstream present(place_, std::ios::in | std::ios::out | std::ios::binary);
        possible = present.is_open();
        std::string start(beginning.size(), 0);
        present.read(start.data(), static_cast<std::streamsize>(start.size()));
        if (present.gcount() > 0 && start != beginning)
            throw std::runtime_error(place.string() + " is a file of another kind and stays as it is.");
    }
    if (is_regular_file(place_) || !exists(place_)) written_ += '.' + std::to_string(getpid()) + ".new";
    if (possible) file_.open(written_, std::ios::binary);
    check(file_.is_open());
}

NewFile::~NewFile() {
    std::error_code error;
    if (written_ != place_) remove(written_, error);
}

void NewFile::write(const char* bytes, std::size_t length) {
    file_.write(bytes, static_cast<std::streamsize>(length));
    check(file_.good());
}

void NewFile::rewind() {
    file_.seekp(0);
}

void NewFile::keep() {
    file_.close();
    check(file_.good());
    if (written_ == place_) return;
    std::error_code error;
    if (exists(place_)) permissions(written_, status(place_).permissions(), error);
    rename(written_, place_, error);
    check(!error);
}

void NewFile::check(bool written) const {
    if (!written) throw std::runtime_error(place_.string() + " can't be written.");
}
