#pragma once

// The extension's Ruby modules, and the conversions that they share.

#include "rubycall/define.h"
#include "sdk/types/vector.h"

#include <QString>

void defineReplyModule();
void definePythonBridge();
void defineKeloXML();

void defineKelo();
void defineLists(const ruby::Module& kelo);
void defineProxyMeshes(const ruby::Module& kelo);
void defineNodeGraph(const ruby::Module& kelo);
void defineImages(const ruby::Module& kelo);

// From 16 numbers: the three axes and the offset, each followed by one that is not read.
template<> struct ruby::From<KUtils::Transform> { static KUtils::Transform convert(VALUE); };

template<> struct ruby::From<QString> {
    static QString convert(VALUE text) { return QString::fromStdString(From<std::string>::convert(text)); }
};
