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

// Of direct and omni lights. Behind the record stands, for each step of the light's motion, the axis of a
// direct light, against which it shines, or the place of an omni.
typedef struct {
    int type;
    float color[3], one;
    float shadowBias, stepCount;
    float diffuse, specular; // 1 for some lights, whatever their parameters say
} PointRecord;

// Behind the record stand, for each step of the motion, the matrix into the light's space, and then for each
// step the light's place.
typedef struct {
    int type;
    float color[3], one;
    float shadowBias;
    float cosEdge, cosHotSpot; // the edge is soft if cosHotSpot is greater than cosEdge
    float unused8;
    float stepCount, firstMatrix;
    float diffuse, specular;
} SpotRecord;

// Of a light that rays can meet: whether it lights diffuse layers, makes highlights and shows in reflections.
typedef struct {
    float diffuse, specular, reflections;
} LightSwitches;

// Behind the record stand, for each step of the motion, the centre and the radius; then the number of steps,
// and room for the nodes that are the light's surface.
typedef struct {
    int type;
    float nodes; // index of the number of steps, behind which the nodes have their room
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

// Behind the record stand room for the nodes that are the light's surface, a RectangleShape, and the map of
// the light's texture if it has one.
typedef struct {
    int type;
    float nodes; // index of the number of steps, behind which the nodes have their room
    float place[3], color[3];
    float shadowBias, one, flags, stepCount;
} RectangleRecord;
typedef struct {
    float map; // index of the texture's map in the light's list; -1: there is none
    float size[2];
    float mapMult; // the light's intensity, which its colour holds and those of the map do not
    float bitmap;
    LightSwitches switches;
    float diffuse, specular;
} RectangleShape;

// Behind the record stands the map of the light's texture.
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

// Begins the map of a light's texture. Then come, for each row, its sum, the sum of the rows before it, the
// sums before each of its cells, and the colours of the cells.
typedef struct {
    float sum, width, height, unused[3];
} LightMapHeader;

#endif
