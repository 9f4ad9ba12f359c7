#pragma once

#include <QCoreApplication>
#include <QSettings>

// One group of the settings that all users of the program share.
class HostSettings : public QSettings {
public:
    explicit HostSettings(const char* group)
        : QSettings(IniFormat, SystemScope, QCoreApplication::organizationName(),
                    QCoreApplication::applicationName()) {
        beginGroup(group);
    }
};
