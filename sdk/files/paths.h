#pragma once

// File names and folders. Names may hold '/' or '\'; results end in a terminator whatever their size.

#include <cstdio>
#include <memory>
#include <string>

bool getExeFolder(char* buffer, int size); // with its last separator
bool getModulePath(char* buffer, int size);
int getTempFolder(char* buffer, int size); // with its last separator; the length
FILE* fopenUtf8(const char* name, const char* mode);

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using FileHandle = std::unique_ptr<std::FILE, CloseFile>;

// Replaces every ${NAME} by the variable's value, or by nothing when it is not set.
void expandEnvironmentVariables(char* path, int size);
// References to a variable whose value mayTell refuses stay as they are.
std::string expandEnvironmentVariables(const std::string& text,
                                       bool (*mayTell)(const std::string& value) = nullptr);

namespace KUtils {

// Makes the file's folder the current one, and writes its name into the buffer.
void changeToFileFolder(const char* file, char* buffer, int size);

// The file operations give true when they were done.
bool fileExistsUtf8(const char* path);
bool createDirectoriesUtf8(const char* path); // all but what follows the last separator
bool copyFileByBlocks(const char* source, const char* target);
bool copyFileUtf8(const char* source, const char* target);
bool moveFileUtf8(const char* source, const char* target); // only where no target stands
bool deleteFileUtf8(const char* path);

// "img.png" and "12" give "img12.png", with dot "img.12.png".
std::string insertBeforeExtension(const std::string& name, const std::string& text, bool dot);
void insertBeforeExtension(const char* name, const char* text, char* out, int size, bool dot);
// Replaces every '#' by the number; without a '#' the number goes before the extension. With 0 digits every
// '#' is removed.
std::string insertFrameNumber(std::string name, int digits, int frame, bool dot);
void insertFrameNumber(const char* name, int digits, int frame, char* out, int size, bool dot);

void sanitizeName(const char* text, char* out); // '_' for ASCII characters but letters and digits
void collapseSlashes(char* text);               // of several separators in a row the last one stays

} // namespace KUtils
