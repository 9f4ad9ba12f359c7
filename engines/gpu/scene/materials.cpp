/*
 * Keeps the materials that devices know and works out which of them triangles and instances show.
 * Each material has an entry, which add fills with either a composed kernel or records, as
 * `asCode` says. bindMaterials asks getNumber for the materials of nodes and placements, and
 * getNumber adds those that are not known yet. So tables, kernels and bitmaps are complete only
 * when they are taken after binding. Adding a new material leaves the numbers already given out as
 * they are. Removing one or describing one anew may shift them, and then the binding must be done
 * again.
 */
#include "engines/gpu/scene/materials.h"

#include "engines/gpu/scene/geometry.h"
#include "plugins/common/gpu/gpu_losses.h"
#include "sdk/params/parameter.h"

#include <kelo/material.h>
#include <kelo/plugin.h>

#include <map>

namespace KUtils::gpu {

void Materials::add(RTMtlInterface& material) {
    Entry entry{&material};
    if (asCode) {
        entry.code = composeMaterialKernel(material, bitmaps);
        if (entry.code)
            entry.bitmaps = entry.code->bitmaps;
        else
            losses.tell(material.getPlugin(), "is plain grey");
    } else {
        OCLData data(&bitmaps);
        entry.description = describeMaterial(material, data);
        entry.bitmaps = getBitmapsOf(data);
        losses.tell(data);
    }
    const auto [place, isNew] = indices.try_emplace(&material, entries.size());
    if (isNew) {
        // A new entry begins where the records of the last one end, so nothing before it moves and
        // no renumbering is needed. If the last entry begins at record 4 and has 2 layers, the new
        // one begins at 6.
        if (!entries.empty())
            entry.firstRecord = entries.back().firstRecord + int(entries.back().description.layers.size());
        entries.push_back(std::move(entry));
    } else {
        // The new description may have more or fewer layers than the old one, which shifts the
        // first records of the entries behind it. The index stays the same.
        entries[place->second] = std::move(entry);
        renumber();
    }
}

bool Materials::remove(RTMtlInterface* material) {
    const auto place = indices.extract(material);
    if (!place) return false;
    // The gap is filled by the last entry, whose index in the map is then outdated until renumber
    // writes it again.
    std::swap(entries[place.mapped()], entries.back());
    entries.pop_back();
    renumber();
    return true;
}

void Materials::describeAll() {
    // The materials here are already known, so add replaces each entry in its place and the vector
    // does not grow under the loop.
    for (const Entry& entry : entries) add(*entry.material);
}

// Restores what depends on the order and size of the entries: the index in the map and the first
// record. Entries with 1, 3 and 2 layers begin at records 0, 1 and 4.
void Materials::renumber() {
    int records = 0;
    for (size_t i = 0; i < entries.size(); i++) {
        indices[entries[i].material] = i;
        entries[i].firstRecord = std::exchange(records, records + int(entries[i].description.layers.size()));
    }
}

int Materials::getNumber(RTMtlInterface* material) {
    if (!material) return noMaterial;
    if (!contains(material)) add(*material);
    const size_t index = indices[material];
    // As code, no entry has layers and all first records are 0, so the index serves as the number,
    // in step with getKernels. An entry whose kernel could not be composed counts as no material.
    return !asCode ? entries[index].firstRecord : entries[index].code ? int(index) : noMaterial;
}

Uploads Materials::getTables() const {
    std::vector<MaterialRecord> records;
    std::vector<TextureSlot> steps;
    for (const Entry& entry : entries) {
        // Slots count steps from the start of their own description, so they are moved by the
        // number of steps packed before. With 3 steps packed, a `next` of 1 becomes 4, while a
        // negative one stays. The offset is captured here, before this entry's own steps are
        // added.
        auto moved = [first = int(steps.size()), count = bitmaps.count()](TextureSlot slot) {
            if (slot.next >= 0) slot.next += first;
            // No slot may point past the end of the bitmap table.
            if (slot.bitmap >= count) slot.bitmap = ownColor;
            return slot;
        };
        for (const MaterialRecord& layer : entry.description.layers)
            std::ranges::transform(layer.slots, records.emplace_back(layer).slots, moved);
        std::ranges::transform(entry.description.steps, std::back_inserter(steps), moved);
        // Only the first record of a material names its parts. Records are packed in the order of
        // the entries, so `firstRecord` leads to it. Nothing is added here: a part that is not
        // known gets noMaterial.
        for (int i = 0; !asCode && i < std::min<int>(entry.material->getNumSubMtls(), mostSubMaterials);
             i++) {
            const auto part = indices.find(entry.material->getSubMtl(i));
            records[size_t(entry.firstRecord)].subMaterials[i] =
                part == indices.end() ? noMaterial : entries[part->second].firstRecord;
        }
    }
    return {{Argument::materials, std::move(records)}, {Argument::textureSlots, std::move(steps)}};
}

// The pointers lead into the entries and hold only until an entry is added, replaced or removed.
std::vector<const KernelCode*> Materials::getKernels() const {
    std::vector<const KernelCode*> kernels;
    for (const Entry& entry : entries) kernels.push_back(entry.code ? &*entry.code : nullptr);
    return kernels;
}

// A bitmap that two materials use stands here twice.
std::vector<int> Materials::getBitmaps() const {
    std::vector<int> used;
    for (const Entry& entry : entries) used.insert(used.end(), entry.bitmaps.begin(), entry.bitmaps.end());
    return used;
}

// --- nodes

namespace {

constexpr InterfaceID materialOfInstance = 0xBAD7832AA903;
constexpr PluginID mtlMulti = 0x7782AD1D;

RTMtlInterface* getGpuForm(PluginInterface* material) {
    return material ? queryInterface<RTMtlInterface>(material->getPlugin()) : nullptr;
}
RTMtlInterface* getMaterial(const GPUInstance& node) {
    return getGpuForm(queryInterface(node.instance, materialOfInstance));
}
RTMtlInterface* getMaterial(const DynamicGeometryRecord& record) {
    return getGpuForm(queryInterface(record.instance, materialOfInstance));
}

// Null gives false, so findPart stops at a missing part, and getNumber turns that into noMaterial.
bool goesByFace(RTMtlInterface* material) {
    return material && getKeloPlugin(material->getPlugin())->getPluginID() == mtlMulti;
}

// For a material that gives each face one of its parts: the part's number by the face's id.
class FaceMaterials {
public:
    FaceMaterials(RTMtlInterface& material, Materials& all) : material(material), all(all) {}
    int operator()(int id) {
        // Each id is resolved once. The kept numbers stay right meanwhile, as getNumber only
        // appends materials.
        const auto [known, isNew] = numbers.try_emplace(id);
        if (isNew) known->second = all.getNumber(findPart(id));
        return known->second;
    }

private:
    // A part that itself goes by face chooses by the same id. The loop ends, because the core lets no
    // material be a part of itself.
    RTMtlInterface* findPart(int id) const {
        RTMtlInterface* part = &material;
        while (goesByFace(part)) part = part->getSubMtlByID(id);
        return part;
    }

    RTMtlInterface& material;
    Materials& all;
    std::unordered_map<int, int> numbers;
};

// Tells of materials without a form for devices, which show them plain grey.
void tellWhatIsMissing(PluginBase* instance, Losses& losses) {
    PluginInterface* material = queryInterface(instance, materialOfInstance);
    RTMtlInterface* known = getGpuForm(material);
    if (material && !known) losses.tell(material->getPlugin(), "is plain grey");
    if (!goesByFace(known)) return;
    KeloPlugin& multi = *getKeloPlugin(known->getPlugin());
    losses.tell(&multi, findIgnoredParameters(multi, [](auto& name) { return name != "mtlid_gen"; }));
    KeloPluginParameter* parts = multi.getParameter("mtls_list");
    for (int i = 0; parts && i < parts->getCount(0); i++)
        if (PluginBase* part = parts->getObject(i, 0); part && !queryInterface<RTMtlInterface>(part))
            losses.tell(part, "is plain grey");
}

void bindNode(const GPUInstance& node, const std::vector<int>& ids, Materials& all, int* numbers,
              const Log& log) {
    tellWhatIsMissing(node.instance, all.losses);
    RTMtlInterface* material = getMaterial(node);
    if (!goesByFace(material)) {
        std::fill_n(numbers + node.firstTriangle, node.triangleCount, all.getNumber(material));
        return;
    }
    auto* faces = queryInterface<RTMeshFaceMtlInterface>(node.instance);
    // The triangles of this node keep the noMaterial that bindMaterials filled in.
    if (!faces) return log.warn("Node plugin doesn't implement EXT_RTMESH_FACE_MTL, skipping");
    FaceMaterials byId(*material, all);
    // The id of a triangle less the first id of its node is the face: with a firstId of 100, id
    // 103 is face 3. A face outside the node's range leaves noMaterial in place.
    for (int i = node.firstTriangle; i < node.firstTriangle + node.triangleCount; i++)
        if (const int face = ids[size_t(i)] - node.firstId; face >= 0 && face < faces->getFaceCount())
            numbers[i] = byId(faces->getFaceMaterialID(face));
}

} // namespace

// Static nodes come first, then moving ones, then the placements. An element is null where the
// instance has no material with a form for devices, and a shared material repeats.
std::vector<RTMtlInterface*> getNodeMaterials(RTRayserver& server) {
    std::vector<RTMtlInterface*> materials;
    for (const auto* nodes : {&server.staticInstances, &server.movingInstances})
        for (const GPUInstance& node : *nodes) materials.push_back(getMaterial(node));
    for (const Placement& placement : getPlacements(*server.dynamicTree))
        materials.push_back(getMaterial(*placement.record));
    return materials;
}

Uploads bindMaterials(RTRayserver& server, const TriangleIds& ids, Materials& all, const Log& log) {
    // The static triangles come first and the moving ones behind them, hence the offset by the
    // size of ids[0] below.
    std::vector<int> numbers(ids[0].size() + ids[1].size(), noMaterial);
    for (const GPUInstance& node : server.staticInstances) bindNode(node, ids[0], all, numbers.data(), log);
    for (const GPUInstance& node : server.movingInstances)
        bindNode(node, ids[1], all, numbers.data() + ids[0].size(), log);

    std::vector<DynamicInstance> instances;
    std::vector<int> faceNumbers;
    // Where the face numbers of a mesh with a material begin: all its instances with that material share
    // them.
    std::map<std::pair<int, RTMtlInterface*>, int> starts;
    for (const Placement& placement : getPlacements(*server.dynamicTree)) {
        DynamicInstance& instance = instances.emplace_back(makeInstance(*server.dynamicTree, placement));
        tellWhatIsMissing(placement.record->instance, all.losses);
        RTMtlInterface* material = getMaterial(*placement.record);
        // Face values can be read only from a stored mesh, so an instance without one takes a
        // single number even if its material goes by face.
        instance.isMulti = instance.mesh >= 0 && goesByFace(material);
        instance.material = instance.isMulti ? noMaterial : all.getNumber(material);
        if (!instance.isMulti) continue;
        // The present end of the list becomes the start only if the pair is new. With 10 numbers
        // stored, a new pair with 4 faces starts at 10 and the next new pair at 14. A second
        // instance of the first pair gets 10 again, and nothing is appended.
        const auto [start, isNew] = starts.try_emplace({instance.mesh, material}, int(faceNumbers.size()));
        instance.faceMaterials = start->second;
        const OCLDynamicMesh& mesh = *server.dynamicTree->meshes[size_t(instance.mesh)];
        FaceMaterials byId(*material, all);
        // A mesh without face values counts as having id 0 on each face.
        for (size_t face = 0; isNew && face < size_t(mesh.faceCount); face++)
            faceNumbers.push_back(byId(mesh.faceValues.empty() ? 0 : mesh.faceValues[face]));
    }
    return {{Argument::triangleMaterials, std::move(numbers)},
            {Argument::instances, std::move(instances)},
            {Argument::dynamicFaceMaterials, std::move(faceNumbers)}};
}

} // namespace KUtils::gpu
