/*
 * Describes how images and coordinate generators are stored and exported, and creates them from
 * their type numbers. Generators store the finished transform or matrix beside the components that
 * it is built from. updateTransforms() builds the former from the latter, so it has to run after
 * the components change and before the generator is written.
 */
#include "assets/model/uvw.h"

#include "assets/record/asset_xml_writer.h"

namespace OrlKeloCore {

namespace {

// Indexes into the mirror array of the components: x is 0 and z is 2.
enum Axis { x, y, z };

// Indexed by GenEnvironmentUVW::Mapping, so both must keep the same order.
constexpr const char* mappingTypeNames[] = {"angular", "cubic", "spherical", "mirror_ball"};

} // namespace

Record BitmapBuffer::record() {
    Fields fields = {
        field(filter_type).xml("filter_type"),
        field(filter_blur).xml("filter_blur"),
        field(gamma).xml("gamma"),
        field(file).anyCase().xml("file"),
    };
    return {Versions(1), std::move(fields), Start::asItIs};
}

// Both forms are stored, but the XML parameter uvw_transform is taken from the components.
Fields PlacedUVW::placement() {
    return {
        field(uvw_transform),
        field(uvw_components).xml("uvw_transform"),
    };
}

// Version 1 holds only the z and x parts of rotation and mirroring, z first. Version 2 stores the
// whole components in their place.
Record GenEnvironmentUVW::record() {
    Fields fields = {
        field(uvw_matrix),
        field(mapping_type),
        field(uvw_components.rotation.z).only(1),
        field(uvw_components.rotation.x).only(1),
        field(uvw_components.mirror[z]).only(1),
        field(uvw_components.mirror[x]).only(1),
        field(uvw_components).since(2).xml("uvw_matrix", As::componentMatrix),
    };
    return {Versions(1, 2), std::move(fields), Start::asItIs};
}

// A stored number outside 0 to 3, such as 7, is exported as "spherical"; without the test it would
// index past the names.
void GenEnvironmentUVW::writeLastParameters(AssetXmlWriter& writer) {
    const bool isKnown = mapping_type >= angular && mapping_type <= mirrorBall;
    writer.writeStringParameter("mapping_type", mappingTypeNames[isKnown ? mapping_type : spherical]);
}

// The numbers in xml() give the parameters an order of their own: uvw_transform comes first there,
// though its components are stored near the end.
Record GenChannelUVW::record() {
    Fields fields = {
        field(uvw_transform),
        field(tex_transform).xml(2, "tex_transform"),
        field(tex_components.rotation.x).only(1),
        field(tex_components.rotation.y).only(1),
        field(tex_components.mirror[x]).only(1),
        field(tex_components.mirror[y]).only(1),
        field(wrap_u).xml(3, "wrap_u"),
        field(wrap_v).xml(4, "wrap_v"),
        field(uvw_channel).xml(5, "uvw_channel"),
        field(uvw_components).since(2).xml(1, "uvw_transform"),
        field(tex_components).since(2),
    };
    return {Versions(1, 2), std::move(fields), Start::asItIs};
}

// tex_transform is exported as it stands, so stale values here would reach the XML.
void GenChannelUVW::updateTransforms() {
    uvw_transform = uvw_components.toTransform();
    tex_transform = tex_components.toTransform();
}

BitmapPtr createBitmap(int typeId) { return createOneOf<BaseBitmap, BitmapBuffer>(typeId); }

UVWPtr createUVW(int typeId) {
    return createOneOf<BaseUVW, GenPlanarWorldUVW, GenObjectUVW, GenEnvironmentUVW, GenChannelUVW>(typeId);
}

} // namespace OrlKeloCore
