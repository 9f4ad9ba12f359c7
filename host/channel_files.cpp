/*
 * Writes channels of a frame buffer to image files, and asks the user for the name. saveChannel
 * does the writing, and the variants for an alias and for all channels come down to it. The image
 * goes into a temporary folder first; each file found there is then moved to its place by
 * replaceFile, so a writer that fails halfway leaves an existing image as it was. The dialogs hang
 * from the frame buffer's window, and the one for names keeps its last folder and filter in the
 * host's settings.
 */
#include "host/channel_files.h"

#include "gui/wnd_link.h"
#include "host/interpreter.h"
#include "host/settings.h"
#include "imageio/files/image_files.h"
#include "imageio/region/pixel_formats.h"
#include "sdk/files/folders.h"
#include "sdk/files/replacement_file.h"

#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QMessageBox>
#include <QPointer>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QWidget>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <set>
#include <vector>

using namespace KUtils;

namespace {

// True also where there is no alpha to look at: an index of 0 or below, an image without pixels,
// or one that cannot be fetched as floats. Values up to 0.001 count as zero.
bool isEmptyAlpha(PixelBufferInterface& pixels, int alpha) {
    const int width = pixels.getWidth(), height = pixels.getHeight();
    if (alpha <= 0 || width <= 0 || height <= 0) return true;
    std::vector<float> values(size_t(width) * size_t(height));
    // Counted in 64 bits because getPixels takes the size as an int: 30000 by 20000 floats are
    // 2400000000 bytes, more than an int holds.
    const int64_t size = int64_t(values.size()) * int64_t(sizeof(float));
    const int whole[6] = {0, 0, width, height, width, height};
    if (size > INT32_MAX ||
        !pixels.getPixels(alpha, -1, whole, pixelGreyFloat, int(size), values.data(), 0, 0, nullptr))
        return true;
    return std::ranges::none_of(values, [](float value) { return value > 0.001f; });
}

// Replaces the file in one step: at any time the old or the new one is there, never a part.
ErrorCode replaceFile(const QString& source, const QString& target) {
    // The copy is made at the replacement's own path, and replace() puts it under the target's
    // name as the last step. The first step that fails ends the work, and its number gives the
    // text of the error.
    ReplacementFile file;
    int error = file.create(target.toUtf8());
    if (!error) {
        std::error_code failed;
        std::filesystem::copy_file(source.toStdString(), file.path(),
                                   std::filesystem::copy_options::overwrite_existing, failed);
        error = failed ? failed.value() : file.replace();
    }
    return error ? ErrorCode(nullptr, error, "%s", std::strerror(error)) : ErrorCode();
}

ErrorCode noImage() { return ErrorCode(nullptr, 1, "There is no image to save"); }

QWidget* getWidget(KeloKFB* frameBuffer) {
    return frameBuffer ? widgetOf(frameBuffer->getWindow()) : nullptr;
}

// "Targa image file (*.tga)" gives "tga".
QString getFirstSuffix(const QString& filter) {
    // The first pattern counts: "(*.jpg *.jpeg)" gives "jpg". "All files (*.*)" gives an empty
    // text, as the second star is not a word character.
    return QRegularExpression(R"(\(\*\.(\w+))").match(filter).captured(1);
}

} // namespace

ErrorCode saveChannel(int channel, PixelBufferInterface* pixels, const std::wstring& fileName,
                      bool dropEmptyAlpha) {
    if (channel < 0 || !pixels) return noImage();
    int alpha = queryInterface<PixelBufferInterface2>(pixels->getPlugin())->findFileAlpha();
    if (dropEmptyAlpha && isEmptyAlpha(*pixels, alpha)) alpha = -1;

    // Writers may add files of their own, whose names go on where this one ends.
    const QString baseName = "keloRenderOutput";
    const QString place = QString::fromStdString(findWritableTempDir()) + "/KeloTempRenderOutputFolder";
    // Qt adds a random ending to this path, so that two saves at the same time do not share a
    // folder.
    QTemporaryDir folder(place);
    const QFileInfo wanted(QString::fromStdWString(fileName));
    const QString written = folder.filePath(baseName + "." + wanted.suffix());
    if (!folder.isValid())
        return ErrorCode(nullptr, 1, "No temporary folder: %s", qUtf8Printable(folder.errorString()));
    ErrorCode error = SaveImageFile(written.toUtf8().constData(), pixels, channel, alpha, -1);
    // Here the folder goes away with whatever was written. It is kept only when the image was
    // written and a move failed.
    if (error.error()) return error;

    for (const QFileInfo& file : QDir(folder.path()).entryInfoList(QDir::Files)) {
        // For "shot.png", a file "keloRenderOutput.x.png" beside the main one becomes
        // "shot.x.png". A failed move does not stop the others, and the last error is the one that
        // is told.
        const QString name = file.completeBaseName().replace(baseName, wanted.completeBaseName());
        const ErrorCode moved =
            replaceFile(file.filePath(), wanted.absolutePath() + "/" + name + "." + wanted.suffix());
        if (moved.error()) error = moved;
    }
    if (!error.error()) return {};
    folder.setAutoRemove(false); // it holds the only copy of the image
    error.addError(nullptr, error.getErrorCode(), "The image is kept in %s", qUtf8Printable(folder.path()));
    return error;
}

// The index found for the alias is passed on as it is; saveChannel answers a negative one with the
// error for a missing image.
ErrorCode saveChannelByAlias(int alias, PixelBufferInterface* pixels, const std::wstring& fileName) {
    return pixels ? saveChannel(pixels->findChannelByAlias(alias), pixels, fileName, false) : noImage();
}

ErrorCode saveAllChannels(PixelBufferInterface* pixels, const std::wstring& fileName) {
    if (!pixels) return noImage();
    const QFileInfo wanted(QString::fromStdWString(fileName));
    std::set<QString> taken;
    for (int i = 0; i < pixels->getNumChannels(); i++) {
        ChannelInfo info = {};
        pixels->getChannelInfo(i, &info);
        // Slashes in a channel's name would lead into other folders. Names must also differ, or
        // one channel would replace another: a second "Extra" at index 5 becomes "Extra5".
        QString name = QString(info.name).replace('/', '_').replace('\\', '_');
        while (!taken.insert(name).second) name += QString::number(i);
        name = wanted.absolutePath() + "/" + wanted.baseName() + "-" + name + "." + wanted.suffix();
        const ErrorCode error =
            saveChannel(i, pixels, info.alias == channelRGBColor ? fileName : name.toStdWString(), false);
        // The first failure ends the loop; files of the channels before it stay.
        if (error.error()) return error;
    }
    return {};
}

// Both dialogs stand on the heap: their parent may go, and take them along.

std::wstring askSaveFileName(KeloKFB* frameBuffer) {
    static const char filters[] =
        "Portable Network Graphics (*.png);;Windows bitmap (*.bmp);;Targa image file (*.tga);;"
        "Radiance High-Dynamic Range image (*.hdr);;Silicon Graphics image (*.sgi *.rgb *.rgba);;"
        "JPEG image file (*.jpg *.jpeg);;OpenEXR image file (*.exr);;SoftImage PICT file (*.pic);;"
        "Tagged image file format (*.tif *.tiff);;All files (*.*)";
    HostSettings settings("KFBSaveDlg");
    QPointer dialog = new QFileDialog(getWidget(frameBuffer), "Choose file",
                                      settings.value("last_folder").toString(), filters);
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    dialog->selectNameFilter(settings.value("last_filter", "JPEG image file (*.jpg *.jpeg)").toString());
    // A name typed without an extension gets that of the chosen filter, since the extension
    // decides the format. The signal tells of later choices only, so the filter selected at the
    // start is handled by a call of its own.
    const auto completeNames = [&](const QString& filter) {
        dialog->setDefaultSuffix(getFirstSuffix(filter));
    };
    completeNames(dialog->selectedNameFilter());
    QObject::connect(dialog, &QFileDialog::filterSelected, dialog, completeNames);

    // exec() runs events until the user answers. The interpreter's lock is given up meanwhile, so
    // that scripts are not held up that long.
    InterpreterUnlock unlock;
    const bool accepted = dialog->exec() == QDialog::Accepted;
    // The QPointer is null by now if the parent went during exec() and took the dialog along.
    // Otherwise the dialog is owned here and deleted on every way out, long before its parent
    // would do it.
    const std::unique_ptr<QFileDialog> answered(dialog);
    if (!accepted || !answered) return {};
    const QString name = answered->selectedFiles().value(0);
    settings.setValue("last_folder", QFileInfo(name).absolutePath());
    settings.setValue("last_filter", answered->selectedNameFilter());
    return name.toStdWString();
}

void showSaveError(KeloKFB* frameBuffer, const std::wstring& fileName, const ErrorCode& error) {
    char reason[1024];
    error.getErrorString(reason, sizeof reason);
    // Both texts go in with one call of arg(): with two calls, a "%2" within the file name would
    // be replaced as well.
    const QString text = QString("Cannot save %1:\n%2").arg(QString::fromStdWString(fileName), reason);
    auto* box = new QMessageBox(QMessageBox::Warning, "The image was not saved", text, QMessageBox::Ok,
                                getWidget(frameBuffer));
    // A "<" in a file name or message could otherwise make Qt read the text as markup.
    box->setTextFormat(Qt::PlainText);
    box->setAttribute(Qt::WA_DeleteOnClose);
    // Returns at once, without waiting for an answer. The box deletes itself when it is closed.
    box->open();
}
