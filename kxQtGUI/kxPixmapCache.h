// Every skin image loaded so far, by name; shared by all instances. User-interface thread only.
#pragma once

#include <boost/container/flat_map.hpp>

#include "kxQtGUI/kxPixmap.h"

class kxPixmapCache {
public:
    static kxPixmapCache& instance() {
        static kxPixmapCache cache;
        return cache;
    }

    const kxPixmap* find(const QString& name) const {  // null when it isn't there
        const auto found = images_.find(name);
        return found == images_.end() ? nullptr : &found->second;
    }
    kxPixmap& operator[](const QString& name) { return images_[name]; }
    void reserve(std::size_t count) { images_.reserve(count); }
    void clear() { images_.clear(); }  // keeps its capacity

private:
    boost::container::flat_map<QString, kxPixmap> images_;
};
