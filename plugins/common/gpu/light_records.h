// What lights tell devices of themselves: a list of floats that begins with one of these records. Plain C, as
// device code includes it too, and with a guard, because there it is pasted into the text.

#ifndef KELO_LIGHT_RECORDS
#define KELO_LIGHT_RECORDS

enum LightRecordType {
    directRecord = 1,
    omniRecord = 2,
    spotRecord = 3,
    sphereRecord = 6,
    rectangleRecord = 64,
    domeRecord = 65
};

// Two lights have it. Behind it, for each step of the light's motion: the axis of a direct one, which it
// shines against, or the place of an omni.
typedef struct {
    int type;
    float color[3], one;
    float shadowBias, stepCount;
    float diffuse, specular; // 1 for some lights, whatever their parameters say
} PointRecord;

// Behind it: for each step the matrix into the light's space, then for each step its place.
typedef struct {
    int type;
    float color[3], one;
    float shadowBias;
    float cosEdge, cosHotSpot; // the edge is hard unless the second is the greater one
    float unused8;
    float stepCount, firstMatrix;
    float diffuse, specular;
} SpotRecord;

// Of a light that rays can meet: whether it lights diffuse layers, makes highlights and shows in reflections.
typedef struct {
    float diffuse, specular, reflections;
} LightSwitches;

// Behind it: for each step the centre and the radius, then the number of steps and room for the nodes that
// are its surface.
typedef struct {
    int type;
    float nodes; // where their room begins, with the number of steps
    float color[3];
    float shadowBias, radius, invisible, stepCount, firstStep;
    LightSwitches switches;
    float diffuse, specular;
} SphereRecord;

enum RectangleFlags {
    rectangleInvisible = 1,
    rectanglePortal = 2,
    rectangleNoDecay = 4,
    rectangleDoubleSided = 8
};

// Behind it: room for the nodes that are its surface, then its shape, and where it has one the map of its
// texture.
typedef struct {
    int type;
    float nodes; // where their room begins, with the number of steps
    float place[3], color[3];
    float shadowBias, one, flags, stepCount;
} RectangleRecord;
typedef struct {
    float map; // where it begins in the light's list; -1: there is none
    float size[2];
    float mapMult; // the colour of a light holds its intensity, those of the map do not
    float bitmap;
    LightSwitches switches;
    float diffuse, specular;
} RectangleShape;

// Behind it: the map of its texture.
typedef struct {
    int type;
    float place[3], color[3], one;
    float shadowBias, adaptivity, map, mapMult, spherical;
    float axes[9];
    float hasMap;
    LightSwitches switches;
    float invisible;
    float diffuse, specular;
} DomeRecord;

// The map of a texture: this, then for each row its sum, the sum before it, the sums before each of its
// cells, and their colours.
typedef struct {
    float sum, width, height, unused[3];
} LightMapHeader;

#endif
