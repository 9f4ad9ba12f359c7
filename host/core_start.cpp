#include "host/core_start.h"

#include "host/windows.h"
#include "platform/environment.h"

#include <kelo/core.h>

#include <clocale>
#include <mutex>
#include <set>
#include <sstream>
#include <strings.h>

#include <QApplication>
#include <QSettings>
#include <QStandardPaths>

namespace {

bool startPending = true, stopPending = true;
std::stringstream logStream;
OStreamProgressCallback logCallback(logStream);
QtMessageHandler usualMessageHandler;

// Qt takes the first that works, and ends the process when none does: a display may be named and not be
// there.
std::string listPlatforms() {
    const auto get = [](const char* name) { return platform::getEnvironment(name).value_or(""); };
    if (const std::string chosen = get("QT_QPA_PLATFORM"); !chosen.empty()) return chosen + ";offscreen";
    const std::string x11 = get("DISPLAY").empty() ? "" : "xcb;";
    return x11 + (get("WAYLAND_DISPLAY").empty() ? "" : "wayland;") + "offscreen";
}

// Qt makes a folder for itself where the session has none, which is no news to whoever runs a script.
void tellNoFolders(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    if (!text.startsWith("QStandardPaths:")) usualMessageHandler(type, context, text);
}

// A program without windows has none: events and settings want one all the same.
void makeApplication() {
    if (QCoreApplication::instance()) return;
    static std::string platforms = listPlatforms();
    static int argumentCount = 3;
    static char name[] = "kelo", option[] = "-platform",
                *arguments[] = {name, option, platforms.data(), nullptr};
    usualMessageHandler = qInstallMessageHandler(tellNoFolders);
    new QApplication(argumentCount, arguments); // its windows may outlive the interpreter: never deleted
    std::setlocale(LC_NUMERIC, "C");            // Qt has set the user's, in which a half may be written 0,5
    QCoreApplication::setOrganizationName("Orlith");
    QCoreApplication::setApplicationName("Kelo");
}

// Settings for all users go into the user's own folder too: only root may write into the system's.
void placeSettings() {
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation);
    QSettings::setPath(QSettings::IniFormat, QSettings::SystemScope, folder);
}

} // namespace

bool initKelo(const char*) {
    if (!startPending) return true;
    createProcessLog();
    makeApplication();
    placeSettings();
    if (!KUtils::keloInit(0, &getGuiHandler())) return false;
    startPending = false;
    return true;
}

void doneKelo(const char*) {
    if (stopPending) KUtils::keloDone();
    stopPending = false;
}

void createProcessLog() {
    auto lock = logCallback.lockStream();
    logStream.str({});
}

std::string getProcessLog() {
    auto lock = logCallback.lockStream();
    return logStream.str();
}

void ProcessLogCallback::WriteLine(const char* text) {
    logCallback.WriteLine((GetIndentText() + text).c_str());
}

void ProcessLogCallback::WriteMessage(int level, const char* text) {
    if (level <= KUtils::messageWarning) std::fputs(PrepareLine(text).c_str(), stderr);
    WriteLine(text);
}

void addAssetsFolder(const std::string& folder) {
    struct IgnoringCase {
        bool operator()(const std::string& a, const std::string& b) const {
            return strcasecmp(a.c_str(), b.c_str()) < 0;
        }
    };
    const auto old = platform::getEnvironment("KELO_ASSETS_PATH");
    std::set<std::string, IgnoringCase> folders;
    std::istringstream parts(old.value_or(""));
    for (std::string part; std::getline(parts, part, ';');)
        if (!part.empty()) folders.insert(part);
    folders.insert(folder);
    std::string joined;
    for (const std::string& part : folders) joined += (joined.empty() ? "" : ";") + part;
    if (!old || strcasecmp(old->c_str(), joined.c_str()) != 0)
        platform::setEnvironment("KELO_ASSETS_PATH", joined.c_str());
}
