#include "host/NewFile.h"

#include <stdexcept>

using namespace std::filesystem;

NewFile::NewFile(const path& place, std::string_view beginning)
    : place_(weakly_canonical(place)), beside_(place_.string() + ".new") {
    bool possible = place.has_filename();
    if (exists(place_)) {
        std::fstream present(place_, std::ios::in | std::ios::out | std::ios::binary);
        possible = is_regular_file(place_) && present;
        std::string start(beginning.size(), 0);
        if (possible) present.read(start.data(), static_cast<std::streamsize>(start.size()));
        if (present.gcount() > 0 && start != beginning)
            throw std::runtime_error(place.string() + " is a file of another kind and stays as it is.");
    }
    if (possible) file_.open(beside_, std::ios::binary);
    check(file_.is_open());
}

NewFile::~NewFile() {
    std::error_code error;
    remove(beside_, error);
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
    std::error_code error;
    rename(beside_, place_, error);
    check(!error);
}

void NewFile::check(bool written) const {
    if (!written) throw std::runtime_error(place_.string() + " can't be written.");
}
