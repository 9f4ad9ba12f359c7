// The Ruby module PythonBridge, and the module KeloForDizuruZe in which Python's calls arrive.

#include "ruby/embedded/render_control.h"
#include "ruby/embedded/scripts.h"
#include "ruby/extension.h"
#include "ruby/modules/modules.h"
#include "ruby/reply.h"
#include "rubycall/threads.h"
#include "sdk/text/format.h"
#include "sdk/text/wide_text.h"

#include <QCoreApplication>
#include <QFile>

#include <algorithm>
#include <bit>

using ruby::Value;

namespace {

// Serves both to define the module and to look it up for each call, so defineReplyModule must run
// before Python's calls can arrive.
const char replyModuleName[] = "KeloForDizuruZe";
// Empty until set_read_handler has been called; until then, texts for the handler are dropped.
std::string readHandlerName;

// The text becomes a C++ string before outside is entered and the answer becomes a Value after it,
// because the action may run without Ruby's lock, when no Ruby object may be touched.
Value sendToPython(Value text) {
    if (text.isNil()) return {};
    const auto message = text.as<std::wstring>();
    std::wstring answer;
    ruby::outside([&] { answer = callReadHandler(message); });
    return answer;
}

void sendError(Value text) {
    if (!text.isNil()) printToPythonStderr(text.as<std::wstring>());
}

// Each element goes over as its to_s, so [1, nil, :a] arrives as "1", "" and "a". One that has no
// to_s is left out and the later ones move up; a list that is not an array means no arguments.
Value directSend(Value name, Value list) {
    if (name.isNil()) return {};
    const auto callback = name.as<std::wstring>();
    std::vector<std::wstring> arguments;
    if (list.isExactly(rb_cArray))
        for (long i = 0; i < list.size(); i++)
            if (const Value element = list[i]; element.respondsTo("to_s"))
                arguments.push_back(element.call("to_s").as<std::wstring>());
    std::wstring answer;
    ruby::outside([&] { answer = callPythonCallback(callback, arguments); });
    return answer;
}

// Success answers nil and a nil name answers false, so the result cannot be tested for truth.
// After a nil name the former handler stays.
Value setReadHandler(Value name) {
    if (name.isNil()) return false;
    readHandlerName = name.as<std::string>();
    return {};
}

Value loadFile(Value name) {
    if (name.isNil()) return false;
    loadPythonModule(name.as<std::string>());
    return {};
}

// The buffer's size includes the closing zero. Through unsigned, -1 gives "ffffffff"; 255 gives
// "000000ff".
std::string intToHex(int number) {
    char digits[sizeof "ffffffff"];
    KUtils::safeSprintf(digits, sizeof digits, "%08x", unsigned(number));
    return digits;
}

// The bits are shown, not the rounded number: 1.0 gives "3f800000".
std::string floatToHex(float number) { return intToHex(std::bit_cast<int>(number)); }

// Cuts the text at its first control character and does not just take that out: "ab\tcd" gives
// "ab". The byte must be unsigned, or the bytes of UTF-8 letters beyond ASCII could be negative
// and end the text too.
Value stripInvalidChars(Value text) {
    if (text.isNil()) return false;
    const auto bytes = text.as<std::string>();
    const auto isControl = [](unsigned char byte) { return byte < ' ' || byte == '\x7f'; };
    return std::string(bytes.begin(), std::ranges::find_if(bytes, isControl));
}

// Answers 1 or nil, never false. Only a path of false is caught early; nil goes on to the
// conversion.
Value doesFileExist(Value path) {
    if (path.isFalse()) return {};
    return QFile::exists(QString::fromStdWString(path.as<std::wstring>())) ? Value(1) : Value();
}

// Away from the main thread, this gives up Ruby's lock while the cancelling lasts.
void cancelRender() { ruby::outside(cancelCurrentRender); }
bool setExportKLScene(Value choose) { return chooseKLSceneExport(choose.isTrue()); }
void startScriptsRenderer(std::wstring pluginFolder) { initRenderer(pluginFolder); }

// Stands in for Qt's event loop, which nobody runs.
void pumpMessage() {
    if (!QCoreApplication::instance()) return;
    QCoreApplication::processEvents();
    // processEvents leaves objects marked by deleteLater alone when no event loop runs, so they
    // would pile up without this line.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

// Only false is false here; nil is not.
void setRTParamsFromRuby(float noiseThreshold, float timeLimit, int sampleLimit, Value showMask, Value stop) {
    setRTParams(noiseThreshold, timeLimit, sampleLimit, !showMask.isFalse(), !stop.isFalse());
}

} // namespace

void defineReplyModule() {
    const ruby::Module replies(replyModuleName);
    // StringIO must be loaded before its class can be looked up by name. Both steps can raise,
    // hence the protect.
    ruby::protect([&] {
        rb_require("stringio");
        rb_define_const(replies.value.raw(), "StringIO", rb_path2class("StringIO"));
        return Qnil;
    });
}

void definePythonBridge() {
    ruby::Module("PythonBridge")
        .function<sendToPython>("send")
        .function<sendError>("send_error")
        .function<directSend>("direct_send")
        .function<setReadHandler>("set_read_handler")
        .function<loadFile>("load_file")
        .function<getKeloPluginFolder>("keloplugin_path")
        .function<floatToHex>("float_to_hex")
        .function<intToHex>("int_to_hex")
        .function<stripInvalidChars>("strip_invalid_chars")
        .function<doesFileExist>("DoesFileExist")
        .function<getBuildVersion>("get_build_version")
        .function<isRTActive>("is_rt_active")
        .function<cancelRender>("cancel_render")
        .function<isRenderingImage>("is_rendering_image")
        .function<setExportKLScene>("set_export_klscene")
        .function<startScriptsRenderer>("init_renderer")
        .function<pumpMessage>("pump_message")
        .function<wasRenderCancelled>("was_render_cancelled")
        .function<setRTParamsFromRuby>("set_rt_params");
}

// Tells whether Ruby knows this thread, not whether the thread holds Ruby's lock.
bool isRubyThread() { return ruby_native_thread_p(); }

void sendToRubyReadHandler(const std::string& text) {
    if (readHandlerName.empty()) return;
    ruby::attempt([&] { Value::constant(replyModuleName).call(readHandlerName.c_str(), {text}); });
}

// The callback gets one array, not separate arguments. An empty answer is ambiguous: the call
// failed, or its result has an empty to_s, as nil has.
std::wstring callRubyCallback(const std::wstring& name, const std::vector<std::wstring>& arguments) {
    std::wstring answer;
    ruby::attempt([&] {
        const Value texts = Value::array();
        for (const std::wstring& argument : arguments) texts.push(argument);
        const Value result = Value::constant(replyModuleName).call(wideToUtf8(name).c_str(), {texts});
        answer = result.call("to_s").as<std::wstring>();
    });
    return answer;
}

// Two separate attempts, so that a failing puts does not keep the message box from opening.
void showRubyMessage(const std::string& text) {
    ruby::attempt([&] { Value().call("puts", {text}); });
    ruby::attempt([&] { Value::constant("UI").call("messagebox", {text}); });
}
