/*
 * Declares the image and the coordinate generators that textures point to. Each generator keeps
 * editable components and a transform or matrix derived from them, and updateTransforms() carries
 * changes from the first to the second.
 */
#pragma once

// The companions of a texture: the image that it samples, and where its coordinates come from.

#include "assets/record/families.h"

namespace OrlKeloCore {

struct BitmapBuffer : Member<BitmapBuffer, BaseBitmap, 0, "BitmapBuffer"> {
    Record record() override;

    std::wstring file;
    int filter_type = 1;
    float filter_blur = 0.15f, gamma = 1;
};

// Generators whose only parameter is where the coordinates lie.
struct PlacedUVW : BaseUVW {
    // Overwrites uvw_transform, so a lasting change has to be made in uvw_components.
    void updateTransforms() override { uvw_transform = uvw_components.toTransform(); }

    Transform uvw_transform = Transform::identity();
    TransformComponents uvw_components;

protected:
    // The field list shared by the records of the derived generators; changing it changes the
    // stored layout of both.
    Fields placement();
};

// Differs from GenObjectUVW in its type number, its plug-in and the start it asks for; the fields
// are the same.
struct GenPlanarWorldUVW : Member<GenPlanarWorldUVW, PlacedUVW, 0, "UVWGenPlanarWorld"> {
    Record record() override { return {Versions(1), placement(), Start::asItIs}; }
};

struct GenObjectUVW : Member<GenObjectUVW, PlacedUVW, 1, "UVWGenObject"> {
    Record record() override { return {Versions(1), placement()}; }
};

struct GenEnvironmentUVW : Member<GenEnvironmentUVW, BaseUVW, 3, "UVWGenEnvironment"> {
    // The values are stored as numbers and index the exported names, so new ones can only go at
    // the end, together with a name.
    enum Mapping { angular, cubic, spherical, mirrorBall };

    Record record() override;
    void updateTransforms() override { uvw_matrix = uvw_components.composeMatrix(); }

    // An int and not a Mapping, because a record may hold a number outside the enumeration.
    int mapping_type = spherical;
    Matrix uvw_matrix = Matrix::identity();
    TransformComponents uvw_components;

private:
    void writeLastParameters(AssetXmlWriter&) override;
};

struct GenChannelUVW : Member<GenChannelUVW, BaseUVW, 4, "UVWGenChannel"> {
    Record record() override;
    void updateTransforms() override;

    Transform uvw_transform = Transform::identity(), tex_transform = Transform::identity();
    TransformComponents uvw_components, tex_components;
    int wrap_u = 0, wrap_v = 0, uvw_channel = 1;
};

} // namespace OrlKeloCore
