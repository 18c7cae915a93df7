// Process-wide tables of creators by name, one for each kind of object, filled while the library is loaded.
#pragma once

#include <map>
#include <string>

namespace zov {

template <typename Object, typename... Arguments>
class CFactoryTable {
public:
    using Creator = Object* (*)(Arguments...);

    static CFactoryTable& instance() {
        static CFactoryTable table;
        return table;
    }

    void add(const std::string& name, Creator creator) { creators_[name] = creator; }  // the last one of a name stays
    Object* create(const std::string& name, Arguments... arguments) const {            // null for an unknown name
        const auto found = creators_.find(name);
        return found == creators_.end() ? nullptr : found->second(arguments...);
    }

private:
    std::map<std::string, Creator> creators_;
};

template <typename Object>
using CFactory = CFactoryTable<Object>;
template <typename Object, typename Argument>
using CFactory1 = CFactoryTable<Object, Argument>;

}  // namespace zov
