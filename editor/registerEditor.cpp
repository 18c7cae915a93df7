#include "editor/registerEditor.h"

#include "editor/EasyPage.h"
#include "editor/MainPage.h"
#include "editor/SetupPage.h"
#include "editor/WavePage.h"
#include "editor/ZelkController.h"
#include "editor/ZelkGUI.h"

void registerEditor() {
    registerPage<EasyPage>("EasyPage");
    registerPage<MainPage>("MainPage");
    registerPage<WavePage>("WavePage");
    registerPage<SetupPage>("SetupPage");
    editorCreators.controller = [](CFenwrightPlugin& plugin, kxDSP& root) -> std::unique_ptr<PluginController> {
        return std::make_unique<ZelkController>(plugin, root);
    };
    editorCreators.editor = [](CFenwrightPlugin& plugin,
                               PluginController* controller) -> std::unique_ptr<PluginEditor> {
        return std::make_unique<ZelkGUI>(plugin, dynamic_cast<ZelkController&>(*controller));
    };
}
