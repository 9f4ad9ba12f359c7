#include "scenedata/values/stored_params.h"

#include "sdk/text/wide_text.h"

using namespace KUtils;

namespace OrlKeloCore {

namespace {

// What openList returns when it has selected an element.
const auto openPair = ListHandle(uintptr_t(1));
const auto openMaterial = ListHandle(uintptr_t(0xDEADBEEF));
const auto openChannel = ListHandle(uintptr_t(0xDEAFBABE));

// The first version of a transform parameter held bare keys, not a whole keyed value.
template<class Keyed> constexpr int animParamVersion = std::is_same_v<Keyed, AnimatedTransform> ? 2 : 1;

template<class Param> std::shared_ptr<Param> copyOf(const std::shared_ptr<Param>& param) {
    return param ? std::make_shared<Param>(*param) : nullptr;
}

} // namespace

template<class Keyed> bool DefAnimParam<Keyed>::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(animParamVersion<Keyed>));
    archive.writeString(name);
    return value.serialize(archive);
}

template<class Keyed> bool DefAnimParam<Keyed>::deserialize(QuickArchive& archive) {
    const auto word = archive.take<uint32_t>();
    value.clear();
    const bool isNewest = word == versionWord(animParamVersion<Keyed>);
    if (!isNewest && word != versionWord(1)) return !archive.ranOut();
    archive.readString(name);
    return isNewest ? value.deserialize(archive) : value.readKeys(archive);
}

template class DefAnimParam<AnimatedTransform>;
template class DefAnimParam<AnimatedReal>;
template class DefAnimParam<AnimatedInt>;

template<class T> bool DefSerialListParam<T>::serialize(QuickArchive& archive) {
    const size_t length = size_t(table().count()) * sizeof(T);
    if (length > UINT32_MAX) return false;
    archive.writeUInt(versionWord(1));
    archive.writeInt(table().count());
    archive.writeUInt(sizeof(T));
    archive.writeSizedBlock(table().data(), length);
    archive.writeString(name);
    return true;
}

template<class T> bool DefSerialListParam<T>::deserialize(QuickArchive& archive) {
    if (archive.take<uint32_t>() != versionWord(1)) return false;
    const auto count = archive.take<uint32_t>();
    if (archive.take<uint32_t>() != sizeof(T)) return false;
    const uint64_t length = count * sizeof(T);
    if (length > archive.bytesLeft() || length > UINT32_MAX) return false;

    this->setCount(int(count), 0);
    if (archive.readSizedBlock(table().data(), uint32_t(length), false) < length) return false;
    archive.readString(name);
    return !archive.ranOut();
}

template class DefSerialListParam<Vector>;
template class DefSerialListParam<int>;

GeomMapChannel::GeomMapChannel(int number, std::shared_ptr<DefSerialIntListParam> faces,
                               std::shared_ptr<DefSerialVectorListParam> tverts)
    : number(number),
      faces(faces ? faces : std::make_shared<DefSerialIntListParam>("faces")),
      tverts(tverts ? tverts : std::make_shared<DefSerialVectorListParam>("tverts")) {}

std::shared_ptr<GeomMapChannel> GeomMapChannel::clone() const {
    return std::make_shared<GeomMapChannel>(number, copyOf(faces), copyOf(tverts));
}

bool GeomMapChannel::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(1));
    archive.writeInt(number);
    return writeOptionalParam(archive, faces) && writeOptionalParam(archive, tverts);
}

bool GeomMapChannel::deserialize(QuickArchive& archive) {
    if (archive.take<uint32_t>() != versionWord(1)) return false;
    faces = nullptr;
    tverts = nullptr;
    archive.readInt(number);
    return readOptionalParam(archive, faces, "faces") && readOptionalParam(archive, tverts, "tverts");
}

int DefGeomMapChannel::add(std::shared_ptr<GeomMapChannel> channel) {
    channels.push_back(std::move(channel));
    return int(channels.size()) - 1;
}

std::shared_ptr<GeomMapChannel> DefGeomMapChannel::getChannel(int index) const {
    return size_t(index) < channels.size() ? channels[index] : nullptr;
}

std::shared_ptr<GeomMapChannel> DefGeomMapChannel::findChannel(int number) const {
    const auto found = std::ranges::find(channels, number, &GeomMapChannel::number);
    return found == channels.end() ? nullptr : *found;
}

void DefGeomMapChannel::clear() {
    name.clear();
    channels.clear();
    openLists.clear();
    selected = -1;
}

int DefGeomMapChannel::getCount(double time) {
    if (openLists.empty()) return int(channels.size());
    if (openLists.back() == vertexList) return getVectorList(time).count();
    return openLists.back() == faceList ? getIntList(time).count() : 0;
}

ListHandle DefGeomMapChannel::openList(int index) {
    if (openLists.empty()) selected = index;
    openLists.push_back(openLists.empty() ? channelItself : index);
    return openChannel;
}

void DefGeomMapChannel::closeList(ListHandle) {
    if (!openLists.empty()) openLists.pop_back();
}

int DefGeomMapChannel::getInt(int, double) {
    const auto channel = getChannel(selected);
    return channel ? channel->number : 0;
}

IntList DefGeomMapChannel::getIntList(double time) {
    const auto channel = getChannel(selected);
    return channel && channel->faces ? channel->faces->getIntList(time) : IntList();
}

VectorList DefGeomMapChannel::getVectorList(double time) {
    const auto channel = getChannel(selected);
    return channel && channel->tverts ? channel->tverts->getVectorList(time) : VectorList();
}

bool DefGeomMapChannel::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(1));
    archive.writeString(name);
    archive.writeUInt(uint32_t(channels.size()));
    return std::ranges::all_of(channels, [&](const auto& channel) { return channel->serialize(archive); });
}

bool DefGeomMapChannel::deserialize(QuickArchive& archive) {
    if (archive.take<uint32_t>() != versionWord(1)) return false;
    clear();
    archive.readString(name);
    for (auto left = archive.take<uint32_t>(); left > 0; left--) {
        auto channel = std::make_shared<GeomMapChannel>(1);
        if (!channel->deserialize(archive)) return false;
        add(std::move(channel));
    }
    return !archive.ranOut();
}

DefStringListParam::DefStringListParam(const char* name, const std::vector<std::wstring>& texts)
    : DefListParamBase(name) {
    for (const std::wstring& text : texts) add(text);
}

void DefStringListParam::add(const std::wstring& text) { add(wideToUtf8(text)); }

const char* DefStringListParam::getString(int index, double) {
    return size_t(index) < strings.size() ? strings[index].c_str() : nullptr;
}

PluginBase* DefPluginPairListParam::find(const std::string& name) const {
    const std::wstring wanted = narrowToWide(name);
    for (const Pair& pair : pairs)
        if (equalIgnoringCase(narrowToWide(pair.key), wanted)) return pair.plugin;
    return nullptr;
}

ListHandle DefPluginPairListParam::openList(int index) {
    if (level++ != 0) return nullptr;
    selected = index;
    return openPair;
}

const char* DefPluginPairListParam::getString(int index, double) {
    return level == 1 && index == 0 && selectedPair() ? selectedPair()->key.c_str() : nullptr;
}

PluginBase* DefPluginPairListParam::getObject(int index, double, const char**) {
    return level == 1 && index == 1 && selectedPair() ? selectedPair()->plugin : nullptr;
}

KeloParameterType DefPluginPairListParam::getType(int index, double) {
    if (index == -1) return paramtype_list;
    if (index == 0) return paramtype_string;
    return index == 1 ? paramtype_object : paramtype_unspecified;
}

bool DefMultiMtlParam::add(PluginBase* material, int id) {
    if (!material || id < 0) return false;
    pairs.push_back({id, material});
    return true;
}

ListHandle DefMultiMtlParam::openList(int index) {
    if (level++ != 0) return nullptr;
    selected = index;
    return openMaterial;
}

void DefMultiMtlParam::closeList(ListHandle handle) {
    if (level > 0) level--;
    if (handle == openMaterial) selected = -1;
}

int DefMultiMtlParam::getInt(int index, double) {
    return index == 0 && selectedPair() ? selectedPair()->key : -1;
}

PluginBase* DefMultiMtlParam::getObject(int index, double, const char**) {
    return index == 1 && selectedPair() ? selectedPair()->plugin : nullptr;
}

} // namespace OrlKeloCore
