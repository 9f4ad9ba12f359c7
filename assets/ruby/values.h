#pragma once

// What passes between the stored classes and the modeller's Ruby objects. Where Ruby's own conversions fail,
// their error travels as a ruby::Jump.

#include "assets/record/families.h"
#include "rubycall/value.h"

#include <optional>

using ruby::Value;

constexpr const char* GuidValue = "{DD17A615-9867-4806-8F46-B37031D7F153}"; // our attribute dictionary
constexpr const char* SerialDataKeyValue = "serial_data";

struct HostObjects {
    static const HostObjects& instance(); // the first call looks them up, and raises for one that is missing

    Value modeller = Value::constant("Dizuruze");
    Value materialClass = Value::constant("Dizuruze::Material");
    Value product = Value::constant("KeloForDizuruZe");
};

// Nil for a receiver that is not present or lacks the method, and for a method that fails. Signals, `exit`
// and `throw` are no failures and pass at once: they must stop a change that is half done.
Value callProtected(const Value& receiver, const char* method, std::initializer_list<Value> arguments = {});
std::optional<Value> evalRubyText(const std::string& text); // none when it fails
void warn(const std::string& message);

// Attributes in our dictionary.
Value getAttributeValue(const Value& entity, const char* key);
bool setAttributeValue(const Value& entity, const char* key, const Value& value);
bool deleteAttributeValue(const Value& entity, const char* key); // false only without the dictionary

std::optional<std::wstring> fromRubyString(const Value& value);  // none for nil and for a subclass of String
Value colorToRubyArray(const KUtils::Color& color);              // 1 becomes 255
Value textureFileToRuby(const OrlKeloCore::TexturePtr& texture); // nil unless it is a bitmap

// An archive travels as an array of its bytes, in whole pages.
Value archiveToRubyBytes(OrlKeloCore::QuickArchive& archive);
bool rubyBytesToArchive(const Value& bytes, OrlKeloCore::QuickArchive& archive);
