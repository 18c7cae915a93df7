#include "kxQtGUI/makerFolders.h"

#include <QDir>
#include <QFileInfo>
#include <vector>

#include "platform/os/system.h"

QString joinFolderPath(const QString& a, const QString& b) {
    return a.isEmpty() || b.isEmpty() ? a + b : a + QDir::separator() + b;
}

QString makerFolderPath(MakerFolder kind, const QString& subPath1, const QString& subPath2, bool writable,
                        const QString& maker) {
    using enum Os::ShellFolder;
    const QString product = joinFolderPath(maker, subPath1), whole = joinFolderPath(product, subPath2);
    const std::vector installed{ProgramFilesX86, ProgramFiles, CommonAppData, AppData, LocalAppData};
    const std::vector documents{Personal, CommonDocuments};
    const auto search = [=](const std::vector<Os::ShellFolder>& places, const QString& path) {
        QString offered;
        if (path.isEmpty()) return offered;
        for (const Os::ShellFolder place : places) {
            const QString base = QString::fromStdString(Os::shellFolder(place));
            if (base.isEmpty()) continue;
            const QString folder = joinFolderPath(base, path);
            if (QDir(folder).exists()) return folder;
            if (offered.isEmpty() && (!writable || QFileInfo(base).isWritable())) offered = folder;
        }
        return offered;
    };
    switch (kind) {
        case MakerFolder::Installed: return search(installed, maker);
        case MakerFolder::Documents: return search(documents, maker);
        case MakerFolder::ProductInstalled: return search(installed, product);
        case MakerFolder::ProductDocuments: return search(documents, product);
        case MakerFolder::SharedData: return search({CommonAppData}, whole);
        case MakerFolder::UserData: return search({LocalAppData}, whole);
        case MakerFolder::Programs: return search({ProgramFilesX86, ProgramFiles}, whole);
    }
    return {};
}
