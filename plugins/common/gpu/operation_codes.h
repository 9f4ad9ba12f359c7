// A texture's descriptor is a postfix program: "bitmap N" with one of these in the place of an image takes
// the textures that were described before it. Plain C, as device code includes it too, and with a guard,
// because there it is pasted into the text.

#ifndef KELO_OPERATION_CODES
#define KELO_OPERATION_CODES

enum TextureOperation {
    // of one texture
    takeIntensity = -973,
    takeAlpha = -974,
    whiteOnBackSide = -976,
    multiplyByLightColor = -978,
    correctColorAdvanced = -985, // the next record is its data
    correctColor = -986,
    convertToHSV = -987,
    invertColor = -999,
    passOn = -1000, // changes nothing: a new step, with room for modifiers

    // of two
    blendByNoise = -977, // the next record is its data
    addColor = -979,
    multiplyColor = -980,
    addAlpha = -981,
    multiplyAlpha = -982,
    takeScaledAlpha = -989, // of a colour times a multiplier
    takeScaledBlue = -990,
    takeScaledGreen = -991,
    takeScaledRed = -992,
    takeScaledIntensity = -994,
    mixAsChecker = -993,
    mixByFalloff = -996,
    takeProduct = -998,

    // of three
    mixByMap = -984,

    // of four
    joinChannels = -975,
    combineScaledColors = -995,
};

#endif
