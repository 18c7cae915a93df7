// All checks for all registered modules: a new one joins by itself.
#include <gtest/gtest.h>

#include "engine/core/registry.h"
#include "tests/engine/modules/suite/checks.h"

namespace {

std::vector<std::string> moduleNames() {
    std::vector<std::string> names;
    for (const auto& type : Zov::N4::moduleTypes()) names.push_back(type.name);
    return names;
}

class EveryModule : public testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(, EveryModule, testing::ValuesIn(moduleNames()), [](const auto& test) { return test.param; });

// clang-format off
TEST_P(EveryModule, HasASoundTable) { hasASoundTable(GetParam()); }
TEST_P(EveryModule, SoundsAsRecorded) { soundsAsRecorded(GetParam()); }
TEST_P(EveryModule, StaysFinite) { staysFinite(GetParam()); }
TEST_P(EveryModule, IgnoresHowBlocksAreCut) { ignoresHowBlocksAreCut(GetParam()); }
TEST_P(EveryModule, ForgetsAllButItsValues) { forgetsAllButItsValues(GetParam()); }
TEST_P(EveryModule, UsesEveryParameter) { usesEveryParameter(GetParam()); }
TEST_P(EveryModule, UsesBothChannels) { usesBothChannels(GetParam()); }
TEST_P(EveryModule, RestsAndWakes) { restsAndWakes(GetParam()); }
TEST_P(EveryModule, LeavesNoNoteHanging) { leavesNoNoteHanging(GetParam()); }
TEST_P(EveryModule, IsSavedAndLoaded) { isSavedAndLoaded(GetParam()); }
TEST_P(EveryModule, SurvivesDamagedData) { survivesDamagedData(GetParam()); }
TEST_P(EveryModule, NeitherAllocatesNorPrints) { neitherAllocatesNorPrints(GetParam()); }
TEST_P(EveryModule, IsEditedWhileItRendersByOtherThreads) { isEditedWhileItRenders(GetParam()); }
// clang-format on

}  // namespace
