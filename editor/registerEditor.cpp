#include "editor/registerEditor.h"

#include "editor/EasyPage.h"
#include "editor/MainPage.h"
#include "editor/MissingContentPage.h"
#include "editor/SetupPage.h"
#include "editor/ShowAlertAction.h"
#include "editor/WavePage.h"
#include "editor/ZelkController.h"
#include "editor/ZelkGUI.h"

void registerEditor() {
    registerPage<EasyPage>("EasyPage");
    registerPage<MainPage>("MainPage");
    registerPage<WavePage>("WavePage");
    registerPage<SetupPage>("SetupPage");
    registerPage<MissingContentPage>("MissingContentPage");
    editorCreators.controller = [](CFenwrightPlugin& plugin, kxDSP& root) -> std::unique_ptr<PluginController> {
        return std::make_unique<ZelkController>(plugin, root);
    };
    editorCreators.editor = [](CFenwrightPlugin& plugin,
                               PluginController* controller) -> std::unique_ptr<PluginEditor> {
        return std::make_unique<ZelkGUI>(plugin, dynamic_cast<ZelkController&>(*controller));
    };
    editorCreators.alert = [](const QString& title, const QString& text) -> std::unique_ptr<Action> {
        return std::make_unique<ShowAlertAction>(title, text);
    };
}
