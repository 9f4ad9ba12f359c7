/*
 * Turns the numbers of ImgErrorCode into texts and ErrorCode values, for catchImgErrors and for
 * code that throws an ErrorCode itself.
 */
#include "imageio/codec/image_error.h"

#include <cerrno>
#include <iterator>

namespace KUtils {

const char* getImgLibErrorText(int code) {
    // Indexed by the value of ImgErrorCode, so the order must follow the enum: 3 is format, 7 is
    // write.
    constexpr const char* texts[] = {"no error",
                                     "cannot open file",
                                     "error reading file",
                                     "error in file format",
                                     "cannot allocate memory",
                                     "format is not supported",
                                     "internal error",
                                     "error writing file"};
    return code >= 0 && size_t(code) < std::size(texts) ? texts[code] : "unknown error";
}

ErrorCode imgError(int code) {
    return code ? ErrorCode(nullptr, code, "%s", getImgLibErrorText(code)) : ErrorCode();
}

ErrorCode makeOpenError() {
    // Copied first, since a later library call may overwrite errno.
    int error = errno;
    return ErrorCode("makeOpenError", int(ImgErrorCode::open), "Failed to open file: %i (%i)", error, error);
}

} // namespace KUtils
