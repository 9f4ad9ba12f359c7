#pragma once

// The files that come with a workstation's scene, and the folder in which they and the scene are kept.

#include "sdk/archive/quick_archive.h"

#include <iosfwd>
#include <optional>
#include <string>

class DRPackFile : public OrlKeloCore::OrlithSerializable {
public:
    bool serialize(OrlKeloCore::QuickArchive&) override;
    bool deserialize(OrlKeloCore::QuickArchive&) override;
};

// One block of a file that an archive holds in blocks: its length, or nothing where there is no such block.
std::optional<uint32_t> copyBlock(OrlKeloCore::QuickArchive&, std::ostream&, uint32_t longest);

// The temporary folder of the product's scripts; without scripts, one of this process.
const std::wstring& getDRTempFolder();
