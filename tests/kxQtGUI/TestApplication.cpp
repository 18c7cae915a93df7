// One application object for all tests of a process.
#include <gtest/gtest.h>

#include <QFont>

#include "kxQtGUI/kxApplication.h"

namespace {

class TestApplication : public testing::Environment {
public:
    void SetUp() override {
        static int count = 1;
        static char name[] = "test";
        static char* arguments[] = {name, nullptr};
        application = std::make_unique<kxApplication>(count, arguments);
    }
    void TearDown() override { application.reset(); }

private:
    std::unique_ptr<kxApplication> application;
};

const auto* const environment = testing::AddGlobalTestEnvironment(new TestApplication);

}  // namespace
