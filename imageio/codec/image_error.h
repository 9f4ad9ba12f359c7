#pragma once

// The codes of the image file library, and how a codec reports them: whatever goes wrong inside is thrown as
// an ImgErrorCode (or as an ErrorCode that tells more); the entry point turns it into its result with
// catchImgErrors.

#include "sdk/text/error_code.h"

#include <new>
#include <stdexcept>

namespace KUtils {

enum class ImgErrorCode { none, open, read, format, memory, unsupported, internal, write };

const char* getImgLibErrorText(int code);

// An empty chain for 0, else one error with the code's text.
ErrorCode imgError(int code);
inline ErrorCode imgError(ImgErrorCode code) { return imgError(int(code)); }

// For a file that could not be opened; reads errno.
ErrorCode makeOpenError();

template<class Work> ErrorCode catchImgErrors(Work&& work) {
    try {
        work();
        return {};
    } catch (const ErrorCode& error) {
        return error;
    } catch (ImgErrorCode code) {
        return imgError(code);
    } catch (const std::bad_alloc&) {
        return imgError(ImgErrorCode::memory);
    } catch (const std::length_error&) {
        return imgError(ImgErrorCode::memory);
    }
}

} // namespace KUtils

using KUtils::catchImgErrors;
using KUtils::imgError;
using KUtils::ImgErrorCode;
using KUtils::makeOpenError;
