// What holds for every module, whichever it is. Each check takes a registered type and fails the running test.
#pragma once

#include <string>

void hasASoundTable(const std::string& type);
void soundsAsRecorded(const std::string& type);
void staysFinite(const std::string& type);
void ignoresHowBlocksAreCut(const std::string& type);
void forgetsAllButItsValues(const std::string& type);
void usesEveryParameter(const std::string& type);
void usesBothChannels(const std::string& type);
void restsAndWakes(const std::string& type);
void leavesNoNoteHanging(const std::string& type);
void isSavedAndLoaded(const std::string& type);
void survivesDamagedData(const std::string& type);
void neitherAllocatesNorPrints(const std::string& type);
void isEditedWhileItRenders(const std::string& type);
