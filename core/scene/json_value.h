#pragma once

// A part of a scene file in memory. An array of nothing but numbers is kept as plain doubles in list, as
// meshes hold millions of them.

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace KUtils {

struct JsonValue {
    enum Kind { null, boolean, number, text, numbers, array, object };

    JsonValue(Kind kind = null, double value = 0) : kind(kind), value(value) {}

    bool isNumber() const { return kind == number || kind == boolean; }
    bool isArray() const { return kind == numbers || kind == array; }
    const JsonValue* find(std::string_view key) const { // null unless this is an object with that key
        for (size_t i = 0; i < keys.size(); i++)
            if (keys[i] == key) return &items[i];
        return nullptr;
    }
    JsonValue* find(std::string_view key) { return const_cast<JsonValue*>(std::as_const(*this).find(key)); }

    Kind kind;
    double value; // of a number or a boolean
    std::string string;
    std::vector<double> list;
    std::vector<JsonValue> items; // of an array or an object
    std::vector<std::string> keys;
};

} // namespace KUtils
