#include "editor/registerEditor.h"

#include "editor/ZelkController.h"

void registerEditor() {
    editorCreators.controller = [](CFenwrightPlugin& plugin, kxDSP& root) -> std::unique_ptr<PluginController> {
        return std::make_unique<ZelkController>(plugin, root);
    };
}
