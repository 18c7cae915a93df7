#include "kxQtGUI/StringifyData.h"

QString escapeValue(QString text) {
    return text.replace('|', "||").replace(';', "|c");
}

QString unescapeValue(const QString& text) {
    QString plain;
    plain.reserve(text.size());
    for (int i = 0; i < text.size(); ++i) {
        const QChar next = text[i] == '|' && i + 1 < text.size() ? text[i + 1] : QChar();
        if (next == 'c' || next == '|') ++i;
        plain += next == 'c' ? QChar(';') : text[i];
    }
    return plain;
}

int StringifyData::parse(const QString& text, bool checkHeader) {
    static const QString info = "#INFO:", command = "#COMMAND:";
    enum { Settings, Info, Commands } kind = Settings;
    int position = 0;
    if (checkHeader) {
        const QString header = "#OBJECT#" + className() + ":";
        if (text.startsWith(info)) {
            kind = Info;
            position = info.size();
        } else if (text.startsWith(command)) {
            kind = Commands;
            position = command.size();
        } else if (text.startsWith(header)) {
            position = header.size();
        } else {
            return -1;
        }
    }

    for (int end; (end = text.indexOf(';', position)) >= 0; position = end + 1) {
        const QString item = text.mid(position, end - position);
        if (kind == Commands) {
            runCommand(item);
            continue;
        }
        const int open = item.indexOf('['), close = item.indexOf(']', open + 1);
        if (open < 0 || close < 0) continue;
        int equals = close + 1;
        while (equals < item.size() && item[equals].isSpace()) ++equals;
        if (equals == item.size() || item[equals] != '=') continue;

        const QString key = item.left(open).trimmed(), type = item.mid(open + 1, close - open - 1).trimmed();
        QString value = unescapeValue(item.mid(equals + 1));
        QTextStream stream(&value, QIODevice::ReadOnly);
        kind == Info ? readInfo(key, type, stream) : readItem(key, type, stream);
    }
    return position;
}
