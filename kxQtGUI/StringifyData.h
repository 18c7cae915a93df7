// Objects whose settings are read from and written as one line of text.
#pragma once

#include <QString>
#include <QTextStream>

// Three kinds of text: "#OBJECT#<class>:key[type]=value;..." holds settings, "#INFO:key[type]=value;..." what only
// matters while designing, "#COMMAND:word;..." orders. In a value "|c" stands for ";" and "||" for "|".
class StringifyData {
public:
    virtual ~StringifyData() = default;
    virtual QString className() const = 0;
    virtual QString toString() const { return "#OBJECT#" + className() + ":"; }

    // Reads what the text names and leaves everything else as it is. Without the header check the text holds settings
    // only. The index after the last item, or -1 when the header isn't one of the three.
    virtual int parse(const QString& text, bool checkHeader);

protected:
    virtual bool readItem(const QString&, const QString&, QTextStream&) { return false; }
    virtual bool readInfo(const QString&, const QString&, QTextStream&) { return false; }
    virtual bool runCommand(const QString&) { return false; }
};

QString escapeValue(QString text);
QString unescapeValue(const QString& text);
