// Where the maker's products keep their files.
#pragma once

#include <QString>

enum class MakerFolder {
    // The maker's own folder: below the program files or the application data, or below the user's documents.
    Installed,
    Documents,
    // With the first sub-path.
    ProductInstalled,
    ProductDocuments,
    // With both sub-paths.
    SharedData,
    UserData,
    Programs,
};

// The first such folder that exists, otherwise the first place where it could be; empty when there is none. With
// `writable` only a place that can be written to is offered for a new folder.
QString makerFolderPath(MakerFolder kind, const QString& subPath1 = {}, const QString& subPath2 = {},
                        bool writable = false, const QString& maker = "Zovantic");

// Without a separator when one of them is empty.
QString joinFolderPath(const QString& a, const QString& b);
