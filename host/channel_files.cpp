#include "host/channel_files.h"

#include "host/settings.h"
#include "imageio/files/image_files.h"
#include "imageio/region/pixel_formats.h"
#include "sdk/files/folders.h"
#include "sdk/files/replacement_file.h"

#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QTemporaryDir>
#include <QWidget>

#include <algorithm>
#include <filesystem>
#include <vector>

using namespace KUtils;

namespace {

bool isEmptyAlpha(PixelBufferInterface& pixels, int alpha) {
    const int width = pixels.getWidth(), height = pixels.getHeight();
    if (alpha <= 0 || width <= 0 || height <= 0) return true;
    std::vector<float> values(size_t(width) * size_t(height));
    const int64_t size = int64_t(values.size()) * int64_t(sizeof(float));
    const int whole[6] = {0, 0, width, height, width, height};
    if (size > INT32_MAX ||
        !pixels.getPixels(alpha, -1, whole, pixelGreyFloat, int(size), values.data(), 0, 0, nullptr))
        return true;
    return std::ranges::none_of(values, [](float value) { return value > 0.001f; });
}

// The old file or the new one is there, never a part.
bool replaceFile(const QString& source, const QString& target) {
    ReplacementFile file;
    std::error_code failed;
    return file.create(target.toUtf8()) == 0 &&
           std::filesystem::copy_file(source.toStdString(), file.path(),
                                      std::filesystem::copy_options::overwrite_existing, failed) &&
           file.replace() == 0;
}

} // namespace

bool saveChannel(int channel, PixelBufferInterface* pixels, const std::wstring& fileName,
                 bool dropEmptyAlpha) {
    if (channel < 0 || !pixels) return false;
    int alpha = pixels->findChannelByAlias(channelAlphaElement);
    if (dropEmptyAlpha && isEmptyAlpha(*pixels, alpha)) alpha = -1;

    // Writers may add files of their own, whose names go on where this one ends.
    const QString baseName = "keloRenderOutput";
    const QString place = QString::fromStdString(findWritableTempDir()) + "/KeloTempRenderOutputFolder";
    QTemporaryDir folder(place);
    const QFileInfo wanted(QString::fromStdWString(fileName));
    const QString written = folder.filePath(baseName + "." + wanted.suffix());
    if (!folder.isValid() || SaveImageFile(written.toUtf8().constData(), pixels, channel, alpha, -1).error())
        return false;

    bool moved = true;
    for (const QFileInfo& file : QDir(folder.path()).entryInfoList(QDir::Files)) {
        const QString name = file.completeBaseName().replace(baseName, wanted.completeBaseName());
        moved &= replaceFile(file.filePath(), wanted.absolutePath() + "/" + name + "." + wanted.suffix());
    }
    if (!moved) folder.setAutoRemove(false); // the only copy
    return moved;
}

bool saveChannelByAlias(int alias, PixelBufferInterface* pixels, const std::wstring& fileName) {
    return pixels && saveChannel(pixels->findChannelByAlias(alias), pixels, fileName, false);
}

bool saveAllChannels(PixelBufferInterface* pixels, const std::wstring& fileName) {
    if (!pixels) return false;
    const QFileInfo wanted(QString::fromStdWString(fileName));
    for (int i = 0; i < pixels->getNumChannels(); i++) {
        ChannelInfo info = {};
        pixels->getChannelInfo(i, &info);
        QString name = QString(info.name).replace('/', '_').replace('\\', '_');
        name = wanted.absolutePath() + "/" + wanted.baseName() + "-" + name + "." + wanted.suffix();
        if (!saveChannel(i, pixels, info.alias == channelRGBColor ? fileName : name.toStdWString(), false))
            return false;
    }
    return true;
}

std::wstring askSaveFileName(KeloKFB* frameBuffer) {
    static const char filters[] =
        "Portable Network Graphics (*.png);;Windows bitmap (*.bmp);;Targa image file (*.tga);;"
        "Radiance High-Dynamic Range image (*.hdr);;Silicon Graphics image (*.sgi *.rgb *.rgba);;"
        "JPEG image file (*.jpg *.jpeg);;OpenEXR image file (*.exr);;SoftImage PICT file (*.pic);;"
        "Tagged image file format (*.tif *.tiff);;All files (*.*)";
    MN_GUI::GenWnd* window = frameBuffer ? frameBuffer->getWindow() : nullptr;
    QWidget* parent = window ? QWidget::find(WId(window->handle)) : nullptr;
    HostSettings settings("KFBSaveDlg");
    const QString folder = settings.value("last_folder").toString();
    QString filter = settings.value("last_filter", "JPEG image file (*.jpg *.jpeg)").toString();
    const QString name = QFileDialog::getSaveFileName(parent, "Choose file", folder, filters, &filter);
    if (name.isEmpty()) return {};
    settings.setValue("last_folder", QFileInfo(name).absolutePath());
    settings.setValue("last_filter", filter);
    return name.toStdWString();
}
