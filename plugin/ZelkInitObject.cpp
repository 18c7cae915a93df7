#include "plugin/ZelkInitObject.h"

#include "engine/core/N4Voice.h"
#include "engine/core/registry.h"
#include "framework/N4File_QT.h"
#include "framework/log.h"
#include "kxQtGUI/kxApplication.h"
#include "kxQtGUI/kxPixmapCache.h"
#include "platform/os/desktop.h"
#include "resources/Resources.h"
#include "resources/config/PluginConfig.h"
#include "synth/Zelk.h"
#include "synth/ZelkFXGroup.h"

namespace {

constexpr int voiceCount = 10;
constexpr int pictureCount = 1024;  // some more than the editor shows

// How the plug-in presents itself when its configuration can't be read.
zovPlugin::PluginDescription unknownProduct() {
    zovPlugin::PluginDescription result;
    result.productId = fourCharCode("FWpl");
    result.vendorId = fourCharCode("Kxlm");
    result.productVersion = 1;
    result.productCategory = zovPlugin::PluginDescription::softwareGenerator;
    result.inputStemFormat = result.outputStemFormat = 1;
    result.sidechainStemFormat = -100;
    result.productNames = "FW unknown\nUnkn";
    result.vendorNames = "Zovantic\nZOV";
    return result;
}

}  // namespace

ZelkInitObject::ZelkInitObject() : description_(unknownProduct()) {
    setId(zov::InterfaceId::PluginInfo);
    registerPluginConfig();
    registerResources();
    if (const auto description = readPluginDescription()) {
        description_ = *description;
        QCoreApplication::setOrganizationName("ZovanticCo");
        QCoreApplication::setApplicationName(QString::fromStdString(description_.settingsProduct));
    }
    (new CFenwrightLoggerRegistry)->renewStreams();  // belongs to the process

    Zov::N4::addModuleCreator("Zelk", &createZelk, Zov::N4::InstrumentModule);
    Zov::N4::addModuleCreator("ZelkFXGroup", &createZelkFXGroup, Zov::N4::GroupModule);
    Zov::N4::N4VoiceManager::voiceCount = voiceCount;
    N4FileOpenHook = &openFileWithQt;

    if (!QCoreApplication::instance()) createApplication();
    if (qobject_cast<QGuiApplication*>(QCoreApplication::instance())) loadFonts();
    kxPixmapCache::instance().reserve(pictureCount);
}

ZelkInitObject::~ZelkInitObject() {
    delete zov::LoggerRegistry::installed();
}

void ZelkInitObject::createApplication() {
    static int count = 1;
    static char name[] = "Example";
    static char* arguments[] = {name, nullptr};
    qputenv("QT_QPA_PLATFORM", Os::qtPlatformName().c_str());
    qputenv("QT_FONT_DPI", "96");  // the captions' boxes are drawn for it
    application_ = std::make_unique<kxApplication>(count, arguments);
    for (const Qt::UIEffect effect : {Qt::UI_AnimateMenu, Qt::UI_FadeMenu, Qt::UI_AnimateCombo, Qt::UI_AnimateTooltip,
                                      Qt::UI_FadeTooltip, Qt::UI_AnimateToolBox})
        QApplication::setEffectEnabled(effect, false);
}
