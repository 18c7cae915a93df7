// Makes the files that the engine's modules expect in the shared content folder.
//
//     make_content FOLDER DRUM_TABLE
#include <iostream>

#include "presets/content/content.h"

int main(int count, char** arguments) try {
    if (count != 3) throw std::runtime_error("make_content FOLDER DRUM_TABLE");
    makeCabinet(arguments[1]);
    makeTonewheels(arguments[1]);
    makeDrumWaves(arguments[1]);
    makeDrumSounds(arguments[1], arguments[2]);
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
