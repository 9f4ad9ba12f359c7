/*
 * Shows a dialog for the stamp's text, on/off switch and alignment, and hands the outcome to a
 * host. open creates the window if it has none, relying on OnCreate to build the controls, and
 * then fills them from the host's settings. accept reads the controls back, saves through the host
 * and calls saved. Cancelling only hides the window, and the next open overwrites whatever was
 * left in the controls.
 */
#include "core/window/stamp_dialog.h"

#include "sdk/text/format.h"

namespace KUtils {

using namespace MN_GUI;

namespace {

// OnCommand acts on the two buttons only, so the controls that hold settings can share one ID.
enum ControlID { idSetting, idOK, idCancel };

} // namespace

void StampDialog::open(GenWnd& owner, KeloKFBNotifyCallback& settingsHost) {
    // Set before Create, because OnCreate builds the tool tip with listVariables, which reads
    // host.
    host = &settingsHost;
    SetClassName("Dialog");
    if (!handle && Create(owner.handler, &owner, "Stamp", 0, 0, 0) != 0) return;
    int ownerWidth, ownerHeight, width, height;
    owner.GetSize(ownerWidth, ownerHeight);
    GetSize(width, height);
    // Centred on the owner: a 400 wide dialog over a 1000 wide owner starts at 300, which
    // ClientToScreen then turns into a screen position.
    Point corner{(ownerWidth - width) / 2, (ownerHeight - height) / 2};
    owner.ClientToScreen(corner);
    Move(corner.x, corner.y);

    StampSettings settings;
    host->loadStampSettings(&settings);
    text.SetWindowTextA(settings.text);
    enabled.SetChecked(settings.enabled);
    // The stored alignments are used as indexes of the three choices, so their order in OnCreate
    // must not change; values outside 0 to 2 go to the nearest end.
    horizontal.choose(std::clamp(settings.horizAlign, 0, 2));
    vertical.choose(std::clamp(settings.vertAlign, 0, 2));
    Show();
}

int StampDialog::OnCreate() {
    enabled.create(*this, "CheckBox", idSetting, "Stamp the image");
    text.create(*this, "EditBox", idSetting, "", listVariables().c_str());
    horizontal.create(*this, "ComboBox", idSetting, "");
    horizontal.setChoices({"Left", "Centre", "Right"});
    vertical.create(*this, "ComboBox", idSetting, "");
    vertical.setChoices({"Top", "Middle", "Bottom"});
    ok.create(*this, "Button", idOK, "OK");
    cancel.create(*this, "Button", idCancel, "Cancel");

    // With 0 the width falls back to the minimum, so the result is the smallest size that holds
    // the controls.
    const Point least = layOut(0);
    SetMinSize(least.x, least.y);
    return Resize(least.x, least.y);
}

int StampDialog::OnSize(int w, int) {
    layOut(w);
    return 0;
}

Point StampDialog::layOut(int dialogWidth) {
    const Measures measures(*this);
    const int margin = 2 * measures.gap, rowHeight = measures.controlHeight;
    const int combo = measures.comboWidth("Bottom"), button = measures.buttonWidth("Cancel");
    // The last row sets the minimum, as it holds both combo boxes and both buttons; the spare
    // button widths leave space between the two groups.
    const int width = std::max(2 * combo + 4 * button, dialogWidth - 2 * margin);
    const auto row = [&](int index) { return margin + index * (rowHeight + measures.gap); };
    enabled.placeAt({margin, row(0), width, rowHeight});
    text.placeAt({margin, row(1), width, rowHeight});
    horizontal.placeAt({margin, row(2), combo, rowHeight});
    vertical.placeAt({margin + combo + measures.gap, row(2), combo, rowHeight});
    ok.placeAt({margin + width - 2 * button - measures.gap, row(2), button, rowHeight});
    cancel.placeAt({margin + width - button, row(2), button, rowHeight});
    return {width + 2 * margin, row(2) + rowHeight + margin};
}

std::string StampDialog::listVariables() const {
    std::string list = "%rendertime: How long the render took\n%kelocore: The renderer's version";
    for (int i = 0; i < host->getNumStampVariables(); i++) {
        StampVariableInfo variable{};
        host->getStampVariable(i, &variable);
        // The length is limited by the array's size, so a name that fills its array without a
        // final zero isn't read past its end.
        list +=
            "\n%" + std::string(variable.name, size_t(boundedLength(variable.name, sizeof variable.name)));
        list += ": " + std::string(variable.description,
                                   size_t(boundedLength(variable.description, sizeof variable.description)));
    }
    return list;
}

int StampDialog::OnKeyDown(int key) {
    if (key == keyReturn) accept();
    if (key == keyEscape) Hide();
    return 0;
}

int StampDialog::OnCommand(int code, int id) {
    if (code == buttonPressed && id == idOK) accept();
    if (code == buttonPressed && id == idCancel) Hide();
    return 0;
}

void StampDialog::accept() {
    char typed[4096] = "";
    text.GetWindowTextA(typed, sizeof typed);
    const StampSettings settings{enabled.IsChecked(), typed, horizontal.getChoice(), vertical.getChoice()};
    // Saved before saved is called, so that a listener loading the settings gets the new ones.
    host->saveStampSettings(&settings);
    Hide();
    saved();
}

} // namespace KUtils
