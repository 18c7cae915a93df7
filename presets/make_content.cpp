// Makes the files that the engine's modules expect in the shared content folder.
//
//     make_content FOLDER
#include <iostream>

#include "presets/content/content.h"

int main(int count, char** arguments) try {
    if (count != 2) throw std::runtime_error("make_content FOLDER");
    makeCabinet(arguments[1]);
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
