/*
 * Carries values between the stored classes and Ruby: attributes, strings, colours, file names and
 * archives as arrays of bytes. Calls that may fail go through unlessItFails, which turns an
 * ordinary Ruby error into no value, so the attribute functions can hand one call's nil on to the
 * next. The conversions have no such guard and let a ruby::Jump reach the caller.
 */
#include "assets/ruby/values.h"

#include "assets/model/textures.h"

#include <cmath>

using namespace OrlKeloCore;

namespace {

template<class Action> std::optional<Value> unlessItFails(const Action& action) {
    try {
        return action();
    } catch (const ruby::Jump& jump) {
        if (!jump.isOrdinaryError()) throw;
        return std::nullopt;
    }
}

Value dictionaryOf(const Value& entity, bool create) {
    return callProtected(entity, "attribute_dictionary", {GuidValue, create});
}

// Rounds half up: 0.5 gives 127.5 and so 128. Negative shares and NaN fail the comparison and give
// 0. Shares above 1 are not cut at 255, so 2 gives 510; the cap only keeps the conversion to int
// in range.
Value toChannelNumber(float share) {
    constexpr double largest = INT32_MAX;
    const double rounded = std::floor(double(share * 255.0f) + 0.5);
    return rounded > 0 ? int(std::min(rounded, largest)) : 0;
}

} // namespace

// Where a lookup raises, the static stays unconstructed and the next call tries again.
const HostObjects& HostObjects::instance() {
    static const HostObjects objects;
    return objects;
}

Value callProtected(const Value& receiver, const char* method, std::initializer_list<Value> arguments) {
    if (!receiver.isPresent()) return {};
    const auto call = [&] {
        return receiver.respondsTo(method) ? receiver.call(method, arguments) : Value();
    };
    return unlessItFails(call).value_or(Value());
}

std::optional<Value> evalRubyText(const std::string& text) {
    return unlessItFails([&] { return ruby::protect([&] { return rb_eval_string(text.c_str()); }); });
}

void warn(const std::string& message) {
    ruby::protect([&] {
        // The fixed format keeps a percent sign in the message from being read as a directive.
        rb_warn("%s", message.c_str());
        return Qnil;
    });
}

Value getAttributeValue(const Value& entity, const char* key) {
    return callProtected(dictionaryOf(entity, false), "[]", {key});
}

bool setAttributeValue(const Value& entity, const char* key, const Value& value) {
    const Value dictionary = dictionaryOf(entity, true);
    return dictionary.isPresent() && callProtected(dictionary, "[]=", {key, value}) == dictionary;
}

bool deleteAttributeValue(const Value& entity, const char* key) {
    const Value dictionary = dictionaryOf(entity, false);
    callProtected(dictionary, "delete_key", {key});
    return dictionary.isPresent();
}

std::optional<std::wstring> fromRubyString(const Value& value) {
    // Nil has to go first, because rb_str_to_str raises for a value without to_str.
    if (value.isNil()) return std::nullopt;
    const Value text = ruby::protect([&] { return rb_str_to_str(value.raw()); });
    if (!text.isExactly(rb_cString)) return std::nullopt;
    return text.as<std::wstring>();
}

Value colorToRubyArray(const Color& color) {
    return Value::array({toChannelNumber(color.r), toChannelNumber(color.g), toChannelNumber(color.b)});
}

Value textureFileToRuby(const TexturePtr& texture) {
    const auto* bitmap = dynamic_cast<BitmapTexture*>(texture.get());
    const auto* buffer = bitmap ? dynamic_cast<BitmapBuffer*>(bitmap->bitmap.get()) : nullptr;
    return buffer ? Value(buffer->file) : Value();
}

Value archiveToRubyBytes(QuickArchive& archive) {
    std::vector<unsigned char> bytes(archive.getPageCount() * QuickArchive::pageSize);
    if (bytes.empty()) return {};
    archive.readBytes(bytes.data(), bytes.size());
    return ruby::protect([&] {
        const VALUE array = rb_ary_new_capa(long(bytes.size()));
        for (unsigned char byte : bytes) rb_ary_push(array, INT2FIX(byte));
        return array;
    });
}

bool rubyBytesToArchive(const Value& bytes, QuickArchive& archive) {
    if (!bytes.isExactly(rb_cArray) || bytes.size() == 0) return false;
    std::vector<unsigned char> content(size_t(bytes.size()));
    // An element's conversion may run Ruby code that shortens the array: what is gone is nil, and raises.
    ruby::protect([&] {
        // The cast keeps the low eight bits: 256 becomes 0 and -1 becomes 255.
        for (size_t i = 0; i < content.size(); i++)
            content[i] = static_cast<unsigned char>(NUM2ULONG(rb_ary_entry(bytes.raw(), long(i))));
        return Qnil;
    });
    // Reached only when every element was converted, so a failing one leaves the archive
    // untouched.
    archive.writeBytes(content.data(), content.size());
    return true;
}
