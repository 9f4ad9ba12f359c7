#pragma once

// The renderer's own records of settings, as they are stored.

#include "assets/record/families.h"

#include <kelo/sequence.h>

#include <array>

namespace OrlKeloCore {

class OrlithOptionsBase : public StoredObject {
public:
    OrlithOptionsBase() = default;
    OrlithOptionsBase(const OrlithOptionsBase&) = delete;
    OrlithOptionsBase& operator=(const OrlithOptionsBase&) = delete;

    std::wstring category() const final { return L"settings"; }
};

class OrlithParams : public OrlithOptionsBase, public KUtils::KeloParams {
public:
    OrlithParams() { reset(); }
    Record record() override;
    void reset() override;
    std::wstring pluginType() const override { return L"OrlithParams"; }

private:
    Field text(const char*& member);

    std::map<const char**, std::string> texts; // owns the texts that the record's char pointers point to
};

// Only the fields of the core's frame data, so that a converter does not need the core.
class OrlithFrameData : public OrlithOptionsBase, public KUtils::FrameFields {
public:
    OrlithFrameData() { reset(); }
    Record record() override;
    void reset() override;
    std::wstring pluginType() const override { return L"FrameData"; }
};

// The line of text on a rendered image. All but the text is only kept.
class OrlithKFBStampInfo : public OrlithOptionsBase {
public:
    OrlithKFBStampInfo() { reset(); }
    Record record() override;
    void reset() override;
    std::wstring pluginType() const override { return L"KFBStampInfo"; }

    std::array<int, 3> values;
    std::wstring text;
    std::array<char, 60> block;

private:
    Field rawBlock();
    Field sizedBlock();
};

} // namespace OrlKeloCore
