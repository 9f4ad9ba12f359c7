// The operations by which textures combine colours on devices. A texture describes itself there as a small
// program, in lines of text, that works on a stack of colours: "bitmap 5" puts the colour of image 5 on it,
// and "bitmap -999", with one of these codes, takes its inputs from the stack and puts its result there. The
// first input is the one that was put there first.
//
// Host and device code both include this file. So it is plain C, and has a guard in place of a pragma: device
// code is pasted into one text before it is compiled.

#ifndef KELO_OPERATION_CODES
#define KELO_OPERATION_CODES

enum TextureOperation {
    // with one input
    takeIntensity = -973,        // the mean of red, green and blue, as a grey
    takeAlpha = -974,            // the alpha, as a grey
    whiteOnBackSide = -976,      // the input, but white on faces that are seen from behind
    multiplyByLightColor = -978, // the input over the step's own colour, as far as its alpha covers that
    correctColorAdvanced = -985, // as correctColor, with curves for each channel in the step that follows
    correctColor = -986,         // changes hue, saturation and brightness
    convertToHSV = -987,
    invertColor = -999, // keeps the alpha
    passOn = -1000,     // changes nothing: a new step, with room for modifiers
    multiplyByAlpha = -972,
    divideByAlpha = -971,

    // with two inputs
    blendByNoise = -977, // the step that follows holds the noise's numbers
    addColor = -979,     // keeps the alpha of the first, as multiplyColor does
    multiplyColor = -980,
    addAlpha = -981, // adds the intensity of the second to the alpha of the first
    multiplyAlpha = -982,
    takeScaledAlpha = -989, // this and the next four: a channel of the first, times the second's intensity
    takeScaledBlue = -990,
    takeScaledGreen = -991,
    takeScaledRed = -992,
    takeScaledIntensity = -994,
    mixAsChecker = -993,
    mixByFalloff = -996,
    takeProduct = -998, // also of the alphas

    // with three inputs
    mixByMap = -984, // the first two, by the intensity of the third

    // with four inputs
    joinChannels = -975, // red, green, blue and alpha
    combineScaledColors =
        -995, // a colour and its multiplier, twice; texacolorop_mode tells how to combine them
};

#endif
